// What several views show: it knows them, and tells them what has changed.
#pragma once

#include <set>

#include "platform/toolkit/fx_document.h"

/// Views come and go by SEL_ATTACH and SEL_DETACH with identifier 0.
class FXQDocument : public FXDocument {
  FXDECLARE(FXQDocument)

 public:
  /// Sends every view a message of this type with ID_DOCUMENT. Views may come and go while it does.
  void notifyViews(unsigned type, void* data);

  long onAttach(FXObject*, FXSelector, void*);
  long onDetach(FXObject*, FXSelector, void*);

 private:
  std::set<FXObject*> views_;
};
