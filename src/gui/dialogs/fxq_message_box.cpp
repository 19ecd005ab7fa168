#include "gui/dialogs/fxq_message_box.h"

#include "common/escape_markup.h"
#include "gui/frame/fx_quorvex_app.h"
#include "gui/text/fxq_text_view.h"
#include "platform/toolkit/fx_image.h"
#include "platform/toolkit/fx_settings.h"
#include "processor/message_format.h"
#include "texts/buttons.h"
#include "texts/dialogs.h"

namespace {

constexpr int wrapWidth = 470, smallestWidth = 260;
constexpr unsigned second = 1000;
constexpr std::uint32_t usualCountdown = 15;

struct ButtonText {
  std::uint32_t bit;
  TextId text;
};
/// From left to right.
constexpr ButtonText buttonOrder[] = {
    {FXQMessageBox::buttonOk, Text::ok},
    {FXQMessageBox::buttonYes, Text::yes},
    {FXQMessageBox::buttonQuit, Text::quit},
    {FXQMessageBox::buttonGoOn, Text::goOn},
    {FXQMessageBox::buttonDetails, Text::messageDetails},
    {FXQMessageBox::buttonTryAgain, Text::tryAgain},
    {FXQMessageBox::buttonContinue, Text::continueOnce},
    {FXQMessageBox::buttonAlwaysContinue, Text::alwaysContinue},
    {FXQMessageBox::buttonNo, Text::no},
    {FXQMessageBox::buttonCancel, Text::cancel},
};

constexpr TextId kindCaptions[] = {Text::errorCaption, Text::informationCaption, Text::questionCaption,
                                   Text::warningCaption};
constexpr const char* kindIcons[] = {nullptr, "message_error", "message_information", "message_question",
                                     "message_warning"};

constexpr FXMapEntry messageBoxMap[] = {
    fxMap<&FXQMessageBoxImpl::onCmdCheck>(SEL_COMMAND, FXQMessageBoxImpl::ID_CHECK),
    fxMap<&FXQMessageBoxImpl::onCmdButton>(SEL_COMMAND, ID_CANCEL),
    fxMap<&FXQMessageBoxImpl::onCmdButton>(SEL_COMMAND, 74, 32841),
    fxMap<&FXQMessageBoxImpl::onCountdown>(SEL_TIMEOUT, FXQMessageBoxImpl::ID_COUNTDOWN),
};

/// Plain text with its line breaks.
Common::WString escapeLines(const FXWString& text) {
  Common::WString out;
  std::size_t start = 0;
  while (true) {
    const std::size_t end = std::min(text.find(u'\n', start), text.size());
    out += escapeMarkup(Common::WStringView(text).substr(start, end - start));
    if (end == text.size()) return out;
    out += u'\n';
    start = end + 1;
  }
}

}  // namespace

FXIMPLEMENT_ABSTRACT(FXQMessageBox, FXDialogBox, {})
FXIMPLEMENT_ABSTRACT(FXQMessageBoxImpl, FXQMessageBox, messageBoxMap)

std::uint32_t FXQMessageBox::show(const Description& description) {
  FXQuorvexApp* app = FXQuorvexApp::instance();
  return app->executeChore([&]() -> std::uint32_t {
    const bool remembered = description.flags & offerDontShow || description.buttons & dontShowAgain;
    if (remembered && isSuppressed(app, description.registryKey)) return buttonOk;
    const std::uint32_t answer = makeDialog(description)->execute(PLACEMENT_SCREEN);
    rememberAnswer(app, description.registryKey, answer);
    return answer;
  });
}

bool FXQMessageBox::confirm(FXWindow* owner, Common::WStringView text) {
  return show({.owner = owner,
               .flags = kindQuestion,
               .text = Common::WString(text),
               .buttons = buttonYes | buttonNo | secondIsDefault}) == buttonYes;
}

std::unique_ptr<FXQMessageBoxImpl> FXQMessageBox::makeDialog(Description description) {
  FXQuorvexApp* app = FXQuorvexApp::instance();
  const std::uint32_t kind = description.flags & kindMask;
  description.owner = dialogOwner(app, description.owner);
  if (kind >= kindError && kind <= kindWarning) {
    if (!description.icon && !(description.flags & hasNoIcon)) description.icon = app->loadIcon(kindIcons[kind]);
    if (description.caption.empty()) description.caption = catalogueTexts[kindCaptions[kind - kindError]];
    if (!(description.buttons & (buttonDetails * 2 - 1) & ~std::uint32_t{dontShowAgain})) {
      description.buttons |= kind == kindQuestion ? buttonYes | buttonNo : std::uint32_t{buttonOk};
    }
  }
  if (description.flags & hasCountdown && description.countdown == 0) description.countdown = usualCountdown;
  if (description.buttons & dontShowAgain) description.flags |= offerDontShow;
  return std::make_unique<FXQMessageBoxImpl>(description);
}

Common::WString FXQMessageBox::formatMessageText(std::uint32_t kind, std::uint32_t codeHigh, std::uint32_t codeLow,
                                                 Common::WStringView text, Common::WStringView details) {
  constexpr const char16_t* letters[] = {u"", u"E", u"I", u"C", u"W"};
  const FXWString code = codeLow ? FXWString::format(u"%08X", codeHigh << 16 | codeLow) : FXWString();
  return FXWString(
      Processor::formatMessage(catalogueTexts[Text::messageWithCode],
                               {!code.empty(), Common::WStringView(code), escapeLines(text), !details.empty(),
                                escapeLines(details), kind < std::size(letters) ? letters[kind] : u""}));
}

bool FXQMessageBox::isSuppressed(FXApp* app, Common::WStringView key) {
  return !key.empty() && app->reg().readIntEntry(Common::toUtf8(key), "DontShow") == 1;
}

void FXQMessageBox::rememberAnswer(FXApp* app, Common::WStringView key, std::uint32_t answer) {
  if (key.empty() || !(answer & dontShowAgain) || !(answer & buttonOk)) return;
  app->reg().writeIntEntry(Common::toUtf8(key), "DontShow", 1);
}

FXQMessageBoxImpl::FXQMessageBoxImpl(const Description& description)
    : FXQMessageBox(description.owner, description.caption, dialogDecorations, {}, {16, 16, 16, 12}, 8),
      seconds_(description.countdown),
      countdownText_(description.countdownText) {
  if (!(description.flags & hasNoButtons)) makeButtons(description);
  // Below the text, not below the icon.
  const FXPadding indent(description.icon ? description.icon->getWidth() + pictureGap : 0, 0, 2, 2);
  if (description.flags & offerDontShow && buttons_) {
    new FXCheckButton(this, description.checkText.empty() ? catalogueTexts[Text::dontShowAgain] : description.checkText,
                      this, ID_CHECK, LAYOUT_SIDE_BOTTOM | LAYOUT_FILL_X | JUSTIFY_LEFT, indent);
  }
  if (seconds_ > 0) {
    if (countdownText_.empty())
      countdownText_ = catalogueTexts[buttons_ ? Text::buttonPressedIn : Text::windowClosesIn];
    countdown_ = new FXLabel(this, {}, nullptr, LAYOUT_SIDE_BOTTOM | LAYOUT_FILL_X | JUSTIFY_LEFT, indent);
    showSeconds();
  }
  auto* row = new FXHorizontalFrame(this, LAYOUT_FILL, 0, pictureGap);
  if (description.icon) new FXLabel(row, {}, description.icon, 0, 0);
  auto* text =
      new FXQTextView(row, nullptr, 0, std::uint32_t{TEXTVIEW_PARENT_BACKCOLOR} | LAYOUT_FILL_X | LAYOUT_CENTER_Y);
  text->setText(description.text);
}

void FXQMessageBoxImpl::makeButtons(const Description& description) {
  buttons_ = new FXQButtonRow(this);
  const auto add = [&](std::uint32_t bit, Common::WStringView text) {
    if (description.buttons & bit) buttons_->addButton(text, this, ID_BUTTON + bit);
  };
  for (const auto& [bit, text] : buttonOrder) add(bit, catalogueTexts[text]);
  const FXWString custom(description.customButtons);
  for (unsigned i = 0; i < 4; ++i) add(buttonCustom1 << i, custom.extractPart(i));
  const auto& all = buttons_->children();
  if (all.empty()) return;
  static_cast<FXButton*>(all[std::min<std::size_t>(description.buttons >> 28, all.size() - 1)])->setDefault();
  if (description.flags & comesUnasked) buttons_->guard();
}

void FXQMessageBoxImpl::create() {
  const bool first = !created();
  FXQMessageBox::create();
  if (first && seconds_ > 0) getApp()->addTimeout(this, ID_COUNTDOWN, second);
}

int FXQMessageBoxImpl::execute(std::uint32_t placement) {
  const int answer = FXQMessageBox::execute(placement);
  return checked_ ? answer | dontShowAgain : answer;
}

int FXQMessageBoxImpl::getDefaultWidth() {
  return wrappedWidth(*this, std::max(FXQMessageBox::getDefaultWidth(), smallestWidth), wrapWidth, buttons_);
}

void FXQMessageBoxImpl::showSeconds() {
  countdown_->setText(FXWString(Processor::formatMessageArg(countdownText_, seconds_)));
}

void FXQMessageBoxImpl::end(std::uint32_t answer) {
  if (tellTarget(SEL_COMMAND, fxData(answer))) return;
  getApp()->stopModal(this, static_cast<int>(answer));
  hide();
}

long FXQMessageBoxImpl::onCmdCheck(FXObject*, FXSelector, void* data) {
  checked_ = fxValue(data) != 0;
  return 1;
}

long FXQMessageBoxImpl::onCmdButton(FXObject*, FXSelector selector, void*) {
  if (buttons_ ? buttons_->isGuarding() : seconds_ > 0) return 1;
  const unsigned id = fxSelectorId(selector);
  end(id == ::ID_CANCEL ? std::uint32_t{buttonCancel} : id - ID_BUTTON);
  return 1;
}

long FXQMessageBoxImpl::onCountdown(FXObject*, FXSelector, void*) {
  if (--seconds_ > 0) {
    showSeconds();
    getApp()->addTimeout(this, ID_COUNTDOWN, second);
    return 1;
  }
  if (!buttons_) {
    end(0);
    return 1;
  }
  for (FXWindow* child : buttons_->children()) {
    auto* button = static_cast<FXButton*>(child);
    if (button->getOptions() & BUTTON_DEFAULT) {
      button->press();
      break;
    }
  }
  return 1;
}
