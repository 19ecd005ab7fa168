/*
 * Two text controls that keep their text in text_ and let a Qt editor, built by makeWidget, do the
 * editing. Without a widget, text_ is all there is; once there is one, setText writes to both, and
 * Qt's textChanged brings the user's changes back and tells the target SEL_CHANGED. Keys arrive as
 * toolkit messages and are offered to FXFrame first, and what neither it nor the control claims
 * goes on to Qt through passToQt.
 */
#include "platform/toolkit/fx_text_field.h"

#include <QLineEdit>
#include <QPlainTextEdit>

#include "common/secret.h"
#include "platform/toolkit/fx_app.h"
#include "platform/toolkit/fx_font.h"
#include "platform/toolkit/fx_widget.h"

namespace {

constexpr int smallestWidth = 100;
/// Around the text of a QLineEdit in our style.
constexpr int fieldMargin = 4, fieldWidth = 8 + 2 * fieldMargin, fieldHeight = 6;

// Ties messages to the methods that handle them. The two string messages let a sender set or read
// the text without knowing the class.
constexpr FXMapEntry fieldMap[] = {
    fxMap<&FXTextField::onKeyPress>(SEL_KEYPRESS, 0),
    fxMap<&FXTextField::onKeyRelease>(SEL_KEYRELEASE, 0),
    fxMap<&FXTextField::onFocusIn>(SEL_FOCUSIN, 0),
    fxMap<&FXTextField::onCmdSetText>(SEL_COMMAND, ID_SETSTRINGVALUE),
    fxMap<&FXTextField::onCmdGetText>(SEL_COMMAND, ID_GETSTRINGVALUE),
};

constexpr FXMapEntry textMap[] = {
    fxMap<&FXText::onKeyPress>(SEL_KEYPRESS, 0),
    fxMap<&FXText::onKeyRelease>(SEL_KEYRELEASE, 0),
};

}  // namespace

FXIMPLEMENT(FXTextField, FXFrame, fieldMap)
FXIMPLEMENT(FXText, FXFrame, textMap)

FXTextField::FXTextField(FXComposite* parent, int columns, FXObject* target, unsigned selector, std::uint32_t options,
                         FXPadding padding, const FXRectangle& place)
    : FXFrame(parent, options, place, padding), columns_(columns) {
  setTarget(target);
  setSelector(selector);
}

// Must happen here, while text_ still holds its buffer. It is done for each field, whether or not
// it shows a password.
FXTextField::~FXTextField() { Common::wipe(text_); }

// The cast relies on makeWidget below creating exactly this type. Callers test widget() before
// they use the result.
QLineEdit* FXTextField::line() const { return static_cast<FXWidget<QLineEdit>*>(widget()); }

std::unique_ptr<QWidget> FXTextField::makeWidget() {
  auto widget = std::make_unique<FXWidget<QLineEdit>>(this);
  if (getOptions() & TEXTFIELD_PASSWD) widget->setEchoMode(QLineEdit::Password);
  widget->setTextMargins(fieldMargin, 0, fieldMargin, 0);
  // Set before the signal is connected, so filling in the initial text tells the target nothing.
  widget->setText(FXWString(text_).toQString());
  widget->setEnabled(isEnabled());
  QObject::connect(widget.get(), &QLineEdit::textChanged, [this](const QString& text) {
    // setText changes text_ before it changes the widget, so its own signal finds both equal and
    // stops here. The target hears only of changes that didn't come from there.
    if (FXWString written(text); written != text_) {
      // After the swap, written holds the former text, and that is what gets wiped.
      text_.swap(written);
      Common::wipe(written);
      callFromQt([this] { tellTarget(SEL_CHANGED, &text_); });
    }
  });
  return widget;
}

void FXTextField::create() {
  // Has to be asked before the base class creates the control, as the answer changes with that.
  const bool first = !created();
  FXFrame::create();
  if (first && widget()) widget()->setAccessibleName(FXWString(accessibleName()).toQString());
}

// Without a widget the text waits in text_ until makeWidget picks it up.
void FXTextField::setText(Common::WStringView text) {
  text_ = text;
  if (widget()) line()->setText(FXWString(text_).toQString());
}

void FXTextField::selectAll() {
  if (widget()) line()->selectAll();
}

void FXTextField::enable() {
  FXFrame::enable();
  if (widget()) widget()->setEnabled(true);
}

void FXTextField::disable() {
  FXFrame::disable();
  // Before there is a widget the base class alone keeps the state, and makeWidget reads it through
  // isEnabled.
  if (widget()) widget()->setEnabled(false);
}

int FXTextField::getDefaultWidth() {
  if (!getApp()) return FXFrame::getDefaultWidth();
  // Room for so many letters x: 10 columns of 7 pixels make 70, plus 16 for the field and whatever
  // the frame adds.
  return columns_ * getApp()->getStockFont(FXFONT_NORMAL)->getTextWidth(u"x") + fieldWidth + FXFrame::getDefaultWidth();
}

// A wide field may shrink to 100, while one that is narrower by default doesn't shrink at all.
int FXTextField::getMinimalWidth() { return std::min(getDefaultWidth(), smallestWidth); }

int FXTextField::getDefaultHeight(int) {
  if (!getApp()) return FXFrame::getDefaultHeight();
  return getApp()->getStockFont(FXFONT_NORMAL)->getFontHeight() + fieldHeight + FXFrame::getDefaultHeight();
}

// What is written in it is its value, not its name.
Common::WString FXTextField::accessibleName() const { return captionName(); }

long FXTextField::onKeyPress(FXObject* sender, FXSelector selector, void* data) {
  if (FXFrame::onKeyPress(sender, selector, data)) return 1;
  const auto& event = *static_cast<const FXEvent*>(data);
  // Left unhandled and kept from Qt, so that it can still serve to move between controls.
  if (event.code == KEY_Tab) return 0;
  // The answer is the target's own, so an Enter that it doesn't handle counts as unhandled.
  if (event.code == KEY_Return || event.code == KEY_KP_Enter) return tellTarget(SEL_COMMAND, &text_);
  return passToQt(&event);
}

long FXTextField::onKeyRelease(FXObject* sender, FXSelector selector, void* data) {
  return FXFrame::onKeyRelease(sender, selector, data) || passToQt(static_cast<const FXEvent*>(data));
}

long FXTextField::onFocusIn(FXObject* sender, FXSelector selector, void* data) {
  // Typing after the field gets the focus thus replaces the old text.
  selectAll();
  return FXFrame::onFocusIn(sender, selector, data);
}

long FXTextField::onCmdSetText(FXObject*, FXSelector, void* data) {
  // The data must point to a string. Going through setText keeps the widget in step and sends no
  // SEL_CHANGED.
  setText(*static_cast<const Common::WString*>(data));
  return 1;
}

long FXTextField::onCmdGetText(FXObject*, FXSelector, void* data) {
  *static_cast<Common::WString*>(data) = text_;
  return 1;
}

FXText::FXText(FXComposite* parent, FXObject* target, unsigned selector, std::uint32_t options, FXPadding padding,
               const FXRectangle& place)
    : FXFrame(parent, options, place, padding) {
  setTarget(target);
  setSelector(selector);
}

QPlainTextEdit* FXText::edit() const { return static_cast<FXWidget<QPlainTextEdit>*>(widget()); }

std::unique_ptr<QWidget> FXText::makeWidget() {
  auto widget = std::make_unique<FXWidget<QPlainTextEdit>>(this);
  widget->setPlainText(FXWString(text_).toQString());
  // In a field that is hardly larger than a bar, Qt would show and hide them for ever.
  if (getOptions() & HSCROLLER_NEVER) widget->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  if (getOptions() & VSCROLLER_NEVER) widget->setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  // Connected after the first text is in place. Unlike the single line, this handler doesn't
  // compare with text_, so a setText on an existing widget passes through it too.
  QObject::connect(widget.get(), &QPlainTextEdit::textChanged, [this, edit = widget.get()] {
    text_ = FXWString(edit->toPlainText());
    callFromQt([this] { tellTarget(SEL_CHANGED, &text_); });
  });
  return widget;
}

void FXText::create() {
  FXFrame::create();
  if (widget()) widget()->setAccessibleName(FXWString(captionName()).toQString());
}

Common::WString FXText::getText() const { return text_; }

void FXText::setText(Common::WStringView text) {
  text_ = text;
  if (widget()) edit()->setPlainText(FXWString(text_).toQString());
}

void FXText::selectAll() {
  if (widget()) edit()->selectAll();
}

long FXText::onKeyPress(FXObject* sender, FXSelector selector, void* data) {
  if (FXFrame::onKeyPress(sender, selector, data)) return 1;
  const auto& event = *static_cast<const FXEvent*>(data);
  // Enter has no special meaning here and reaches Qt as a line break; Tab is held back as in the
  // single line.
  return event.code == KEY_Tab ? 0 : passToQt(&event);
}

long FXText::onKeyRelease(FXObject* sender, FXSelector selector, void* data) {
  return FXFrame::onKeyRelease(sender, selector, data) || passToQt(static_cast<const FXEvent*>(data));
}
