// Lets the user choose the columns of a list, and their order.
#pragma once

#include "gui/views/fxq_header.h"
#include "platform/toolkit/fx_dialog_box.h"

class FXButton;
class FXQIconItem;
class FXQSimpleList;

/// The header changes when the user accepts.
class FXQChooseDetailsDialog : public FXDialogBox {
  FXDECLARE(FXQChooseDetailsDialog)

 public:
  enum { ID_UP = 73, ID_DOWN = 74 };

  FXQChooseDetailsDialog() = default;
  FXQChooseDetailsDialog(FXWindow* owner, FXQHeader* header);
  /// Whether any column is the user's to choose.
  static bool hasChoice(const FXQHeader& header);

  int getMinimalWidth() override { return 300; }
  int getMinimalHeight(int = 0) override { return 350; }

  long onCmdMove(FXObject*, FXSelector, void*);
  long onUpdMove(FXObject*, FXSelector, void*);
  long onCmdAccept(FXObject*, FXSelector, void*);
  long onHelpTopic(FXObject*, FXSelector, void*);

 private:
  /// The row that the current one changes places with; null when there is none in that direction.
  FXQIconItem* findOther(unsigned command) const;

  FXQHeader* header_ = nullptr;
  FXQSimpleList* columns_ = nullptr;
  FXButton *up_ = nullptr, *down_ = nullptr;
};
