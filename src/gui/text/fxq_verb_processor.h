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

/// Verbs with a target for widgets. A widget is bound by getMessageTarget() and the number from getVerbId().
class FXQVerbProcessor : public Processor::Implement<Processor::VerbProcessor> {
 public:
  FXObject* getMessageTarget() { return &core_; }

  /// A link's text as the name of a verb.
  virtual std::string toVerbString(const char16_t* text) const { return Common::toUtf8(text); }
  virtual int executeVerb(unsigned verb) { return core_.verbs().execute(verb, {}); }
  virtual void updateVerb(unsigned verb, Processor::VerbControl& control) { core_.verbs().update(verb, control); }

  /// What is handed out is the processor that the widgets reach.
  Processor::InterfaceRef queryInterface(std::uint32_t id) override { return core_.verbs().queryInterface(id); }
  unsigned addVerb(const std::string& name, std::unique_ptr<Processor::VerbHandler> handler) override {
    return core_.verbs().addVerb(name, std::move(handler));
  }
  unsigned getVerbId(const std::string& name) override { return core_.verbs().getVerbId(name); }
  /// By number a verb runs as a widget runs it, without a parameter.
  int execute(unsigned verb, const Processor::String&) override { return executeVerb(verb); }
  int execute(const std::string& name, const Processor::String& parameter) override {
    return core_.verbs().execute(name, parameter);
  }
  void update(unsigned verb, Processor::VerbControl& control) override { updateVerb(verb, control); }
  void update(const std::string& name, Processor::VerbControl& control) override {
    core_.verbs().update(name, control);
  }
  void setDelegate(Processor::CountedPtr<Processor::VerbProcessor> delegate) override {
    core_.verbs().setDelegate(std::move(delegate));
  }

 private:
  FXQVerbProcessorCore core_;
};
