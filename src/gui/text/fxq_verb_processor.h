// Widgets that run named operations: their messages carry the number of a verb.
#pragma once

#include "platform/toolkit/fx_object.h"
#include "processor/verb_processor.h"

/// The target of such widgets. Their SEL_COMMAND runs the verb; their SEL_UPDATE lets it enable, check, show or name
/// them, and disables those whose verb nobody knows.
class FXQVerbProcessorCore : public FXObject {
  FXDECLARE(FXQVerbProcessorCore)

 public:
  FXQVerbProcessorCore();

  Processor::VerbProcessor& verbs() { return *verbs_; }

  long onCmdVerb(FXObject*, FXSelector, void*);
  long onUpdVerb(FXObject*, FXSelector, void*);

 private:
  Processor::CountedPtr<Processor::VerbProcessorImpl> verbs_;
};
