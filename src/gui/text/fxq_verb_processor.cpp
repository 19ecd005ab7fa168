/*
 * Connects toolkit widgets to numbered verbs: the id in a widget's message is the number of its
 * verb, so two map entries cover the whole range of ids. A command runs the verb without a
 * parameter; an update wraps the sender in a short-lived control, and what the verb says of its
 * state goes back to the widget as ordinary commands.
 */
#include "gui/text/fxq_verb_processor.h"

#include "platform/toolkit/fx_label.h"

namespace {

constexpr unsigned lastVerb = 10000;
constexpr FXMapEntry verbMap[] = {
    fxMap<&FXQVerbProcessorCore::onUpdVerb>(SEL_UPDATE, 1, lastVerb),
    fxMap<&FXQVerbProcessorCore::onCmdVerb>(SEL_COMMAND, 1, lastVerb),
};

/// The widget that asked for its state.
class FXQVerbControl : public Processor::VerbControl {
 public:
  explicit FXQVerbControl(FXObject* widget) : widget_(widget) {}

  int enable(bool on) override { return send(on ? ID_ENABLE : ID_DISABLE); }
  int check(bool on) override { return send(on ? ID_CHECK : ID_UNCHECK); }
  int setThirdState(bool on) override { return send(on ? ID_THIRDSTATE_ON : ID_THIRDSTATE_OFF); }
  int show(bool on) override { return send(on ? ID_SHOW : ID_HIDE); }
  int setText(const char16_t* text) override {
    // Only a label takes a text. For other widgets, or none, the cast gives null and the result is
    // 0.
    auto* label = dynamic_cast<FXLabel*>(widget_);
    if (label && text) label->setText(text);
    return label != nullptr;
  }

 private:
  int send(unsigned id) {
    return widget_ ? static_cast<int>(widget_->handle(nullptr, fxSelector(SEL_COMMAND, id), nullptr)) : 0;
  }

  FXObject* widget_;
};

}  // namespace

FXIMPLEMENT(FXQVerbProcessorCore, FXObject, verbMap)

FXQVerbProcessorCore::FXQVerbProcessorCore()
    : verbs_(Processor::CountedPtr<Processor::VerbProcessorImpl>::adopt(new Processor::VerbProcessorImpl)) {}

long FXQVerbProcessorCore::onCmdVerb(FXObject* sender, FXSelector selector, void*) {
  return sender ? verbs_->execute(fxSelectorId(selector), {}) : 0;
}

long FXQVerbProcessorCore::onUpdVerb(FXObject* sender, FXSelector selector, void*) {
  FXQVerbControl control(sender);
  verbs_->update(fxSelectorId(selector), control);
  return 1;
}
