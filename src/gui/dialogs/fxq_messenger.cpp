#include "gui/dialogs/fxq_messenger.h"

#include "gui/dialogs/fxq_message_box.h"
#include "gui/frame/fx_quorvex_app.h"
#include "texts/dialogs.h"

namespace {

using Box = FXQMessageBox;
using Processor::Messenger;

struct ButtonFlag {
  std::uint32_t message, box;
};
constexpr ButtonFlag buttons[] = {
    {Messenger::okButton, Box::buttonOk},
    {Messenger::yesButton, Box::buttonYes},
    {Messenger::noButton, Box::buttonNo},
    {Messenger::goOnButton, Box::buttonGoOn},
    {Messenger::tryAgainButton, Box::buttonTryAgain},
    {Messenger::continueButton, Box::buttonContinue},
    {Messenger::alwaysContinueButton, Box::buttonAlwaysContinue},
    {Messenger::customButton1, Box::buttonCustom1},
    {Messenger::customButton2, Box::buttonCustom2},
    {Messenger::customButton3, Box::buttonCustom3},
    {Messenger::customButton4, Box::buttonCustom4},
    {Messenger::quitButton, Box::buttonQuit},
    {Messenger::cancelButton, Box::buttonCancel},
    {Messenger::detailsButton, Box::buttonDetails},
};

Box::Description describe(const Messenger::Message& message) {
  Box::Description box;
  const std::uint32_t kind = message.flags & Messenger::kindMask;
  box.flags = kind;
  box.text = Box::formatMessageText(kind, message.code >> 16, message.code & 0xFFFF, message.text, message.details);
  box.details = message.details.toWString();
  box.caption = message.caption.toWString();
  box.customButtons = message.customButtons.toWString();
  box.registryKey = FXWString::format(u"%X", message.code);
  // It is remembered for the code. Without one, it would be for all messages that have none.
  if (message.flags & Messenger::offerDontShowAgain && message.code != 0) box.flags |= Box::offerDontShow;
  for (const ButtonFlag& button : buttons) {
    if (message.flags & button.message) box.buttons |= button.box;
  }
  box.buttons |=
      (message.flags & Messenger::fourthButtonIsDefault) / Messenger::secondButtonIsDefault * Box::secondIsDefault;
  if (message.flags & Messenger::countdown) {
    box.flags |= Box::hasCountdown;
    if (const auto seconds = message.parameters.find("countdown_interval"); seconds != message.parameters.end()) {
      box.countdown = FXWString(seconds->second).getUnsignedValue();
    }
  }
  if (message.flags & Messenger::countdownText) box.countdownText = catalogueTexts[Text::windowClosesIn];
  return box;
}

}  // namespace

FXQMessenger::FXQMessenger(FXQuorvexApp* app, FXWindow* owner, bool hasMediumIcon)
    : app_(app), owner_(owner), hasMediumIcon_(hasMediumIcon), core_(std::make_unique<Core>(*this)) {}
FXQMessenger::~FXQMessenger() = default;

std::uint32_t FXQMessenger::askUser(const Message& message) {
  if (message.flags & writeToLog) logMessage(message);
  if (!hasApp()) return 0;
  return app_->executeChore([&] { return showBox(message); });
}

std::uint32_t FXQMessenger::showBox(const Message& message) {
  Box::Description description = describe(message);
  description.owner = owner_ ? owner_ : app_->getMainWindow();
  if (description.flags & Box::offerDontShow && Box::isSuppressed(app_, description.registryKey)) return okButton;
  const std::unique_ptr<FXQMessageBoxImpl> box = Box::makeDialog(description);
  if (hasMediumIcon_) box->setIcon(app_->loadIcon("icon_mkstart_single"));
  const auto entry = open_.emplace(message.identifier, box.get());
  std::uint32_t answer = 0;
  try {
    answer = static_cast<std::uint32_t>(box->execute(PLACEMENT_SCREEN));
  } catch (...) {
    open_.erase(entry);
    throw;
  }
  open_.erase(entry);
  Box::rememberAnswer(app_, description.registryKey, answer);
  answer &= ~std::uint32_t{Box::dontShowAgain};
  for (const ButtonFlag& button : buttons) {
    if (answer == button.box) return button.message;
  }
  return 0;
}

void FXQMessenger::cancel(std::uint32_t identifier) {
  if (hasApp()) app_->postChore(core_.get(), Core::ID_CLOSE, identifier);
}

void FXQMessenger::cancelAll() {
  if (hasApp()) app_->postChore(core_.get(), Core::ID_CLOSE_ALL);
}

bool FXQMessenger::hasApp() const { return FXApp::instance() == app_; }

constexpr FXMapEntry coreMap[] = {
    fxMap<&FXQMessenger::Core::onClose>(SEL_CHORE, FXQMessenger::Core::ID_CLOSE),
    fxMap<&FXQMessenger::Core::onCloseAll>(SEL_CHORE, FXQMessenger::Core::ID_CLOSE_ALL),
};
constinit const FXMetaClass FXQMessenger::Core::metaClass{"FXQMessenger::Core", &FXId::metaClass, coreMap};
static const FXMetaClassEntry entryOfMessengerCore(FXQMessenger::Core::metaClass);

FXQMessenger::Core::Core(FXQMessenger& messenger) : FXId(messenger.app_), messenger_(messenger) {}

long FXQMessenger::Core::onClose(FXObject*, FXSelector, void* data) {
  const auto [first, last] = messenger_.open_.equal_range(static_cast<std::uint32_t>(fxValue(data)));
  for (auto box = first; box != last; ++box) getApp()->stopModal(box->second, 0);
  return 1;
}

long FXQMessenger::Core::onCloseAll(FXObject*, FXSelector, void*) {
  for (const auto& [identifier, box] : messenger_.open_) getApp()->stopModal(box, 0);
  return 1;
}
