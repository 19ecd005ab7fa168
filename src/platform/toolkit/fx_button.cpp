/*
 * Draws push, check and radio buttons with Qt's style and turns mouse, key and hot key input into
 * SEL_COMMAND for the target. A press only sets FLAG_PRESSED; the matching release clears it and
 * ends in the virtual clicked(), where the check and radio kinds change their state, so they share
 * the handling of the press. Losing the focus in between cancels the press. Painting reads the
 * same flag together with hovered(), so a change of either asks for a repaint.
 */
#include "platform/toolkit/fx_button.h"

#include <QApplication>
#include <QPainter>
#include <QStyleOptionButton>

#include "platform/toolkit/fx_app.h"
#include "platform/toolkit/fx_dc.h"
#include "platform/toolkit/fx_shell.h"

namespace {

constexpr FXMapEntry buttonMap[] = {
    fxMap<&FXButton::onLeftBtnPress>(SEL_LEFTBUTTONPRESS, 0),
    fxMap<&FXButton::onLeftBtnRelease>(SEL_LEFTBUTTONRELEASE, 0),
    fxMap<&FXButton::onMotion>(SEL_MOTION, 0),
    fxMap<&FXButton::onEnter>(SEL_ENTER, 0),
    fxMap<&FXButton::onLeave>(SEL_LEAVE, 0),
    fxMap<&FXButton::onFocusOut>(SEL_FOCUSOUT, 0),
    fxMap<&FXButton::onKeyPress>(SEL_KEYPRESS, 0),
    fxMap<&FXButton::onKeyRelease>(SEL_KEYRELEASE, 0),
    fxMap<&FXButton::onHotKeyPress>(SEL_KEYPRESS, ID_HOTKEY),
    fxMap<&FXButton::onHotKeyRelease>(SEL_KEYRELEASE, ID_HOTKEY),
};

// Leaving the third state means off, whatever the state was before it, so ID_THIRDSTATE_OFF shares
// the handler of ID_UNCHECK.
constexpr FXMapEntry checkMap[] = {
    fxMap<&FXCheckButton::onCmdCheck>(SEL_COMMAND, ID_CHECK),
    fxMap<&FXCheckButton::onCmdUncheck>(SEL_COMMAND, ID_UNCHECK),
    fxMap<&FXCheckButton::onCmdUncheck>(SEL_COMMAND, ID_THIRDSTATE_OFF),
    fxMap<&FXCheckButton::onCmdThirdState>(SEL_COMMAND, ID_THIRDSTATE_ON),
    fxMap<&FXCheckButton::onCmdSetIntValue>(SEL_COMMAND, ID_SETINTVALUE),
    fxMap<&FXCheckButton::onCmdGetIntValue>(SEL_COMMAND, ID_GETINTVALUE),
};

constexpr FXMapEntry radioMap[] = {fxMap<&FXRadioButton::onKeyPress>(SEL_KEYPRESS, 0)};

/// Fusion's buttons need this much around their text to look like buttons.
constexpr int bevelWidth = 12, bevelHeight = 6;
constexpr int indicatorGap = 6;
constexpr int focusGap = 2;  // between the end of the text and the frame of the focus

}  // namespace

FXIMPLEMENT(FXButton, FXLabel, buttonMap)
FXIMPLEMENT(FXCheckButton, FXButton, checkMap)
FXIMPLEMENT(FXRadioButton, FXCheckButton, radioMap)

FXButton::FXButton(FXComposite* parent, Common::WStringView text, FXIcon* icon, FXObject* target, unsigned selector,
                   std::uint32_t options, FXPadding padding, const FXRectangle& place)
    : FXLabel(parent, text, icon, options, padding, place) {
  setTarget(target);
  setSelector(selector);
}

void FXButton::create() {
  FXLabel::create();
  if (getOptions() & BUTTON_INITIAL && getShell()) getShell()->setInitialWindow(this);
}

bool FXButton::isDefault() const { return hasFocus() || getOptions() & BUTTON_DEFAULT; }

// Both options change together: with BUTTON_INITIAL set, create() tells the shell as well, which
// covers a button that has no shell yet.
void FXButton::setDefault(bool on) {
  setOptions(on ? getOptions() | BUTTON_DEFAULT | BUTTON_INITIAL : getOptions() & ~(BUTTON_DEFAULT | BUTTON_INITIAL));
  if (on && getShell()) getShell()->setInitialWindow(this);
}

int FXButton::getDefaultWidth() { return FXLabel::getDefaultWidth() + (framed() ? bevelWidth : 0); }

int FXButton::getMinimalWidth() { return FXLabel::getMinimalWidth() + (framed() ? bevelWidth : 0); }

// The label wraps its text in what the bevel leaves over: a framed button asked for width 100
// passes on 88 and adds 6 to the height. A width of 12 or less becomes 0, never a negative number.
int FXButton::getDefaultHeight(int width) {
  const int bevel = framed() ? bevelWidth : 0;
  return FXLabel::getDefaultHeight(width > bevel ? width - bevel : 0) + (framed() ? bevelHeight : 0);
}

void FXButton::paint(FXDC& dc, const FXRectangle& area) {
  FXWindow::paint(dc, area);
  if (!widget()) return;
  QStyleOptionButton option;
  option.initFrom(widget());
  // The toolkit keeps its own enabled, hover and focus states, so what initFrom() took from the
  // widget is dropped and set anew.
  option.state &= ~(QStyle::State_HasFocus | QStyle::State_MouseOver | QStyle::State_Enabled);
  if (isEnabled()) option.state |= QStyle::State_Enabled;
  if (isEnabled() && hovered()) option.state |= QStyle::State_MouseOver;
  if (hasFocus()) option.state |= QStyle::State_HasFocus | QStyle::State_KeyboardFocusChange;
  // Sunken only while the pointer is over it: dragging off raises the button again and shows that
  // letting go there does nothing.
  option.state |= isPressed() && hovered() ? QStyle::State_Sunken : QStyle::State_Raised;
  if (getOptions() & BUTTON_DEFAULT) option.features |= QStyleOptionButton::DefaultButton;
  const bool flat = !framed() || getOptions() & BUTTON_TOOLBAR;
  // A flat button gets its bevel only while it is hovered, held down or focused.
  const bool active = option.state & (QStyle::State_MouseOver | QStyle::State_Sunken | QStyle::State_HasFocus);
  if (!flat || active) QApplication::style()->drawControl(QStyle::CE_PushButtonBevel, &option, &dc.painter());
  FXRectangle place = inner();
  // Half the bevel goes to each side: an inner width of 100 at x 0 leaves 88 at x 6.
  if (framed()) place = {place.x + bevelWidth / 2, place.y, place.w - bevelWidth, place.h};
  paintContents(dc, place);
}

// Each way out of a press must come back here with false, or FLAG_UPDATE stays off.
void FXButton::setPressed(bool pressed) {
  setFlag(FLAG_PRESSED, pressed);
  // The target must not change a button under the user's finger.
  setFlag(FLAG_UPDATE, !pressed);
  update();
}

bool FXButton::isPressKey(const FXEvent& event) const {
  // Enter belongs to the dialog, unless the button looks like one that Enter presses.
  return event.code == KEY_space || (framed() && (event.code == KEY_Return || event.code == KEY_KP_Enter));
}

void FXButton::clicked() { tellTarget(SEL_COMMAND, fxData(1)); }

// Goes through the virtual clicked(), so a check button toggles here too.
void FXButton::press() {
  if (isEnabled()) clicked();
}

// A disabled button still answers 1: it uses up the press without being pressed.
long FXButton::onLeftBtnPress(FXObject* sender, FXSelector selector, void* data) {
  if (FXLabel::onLeftBtnPress(sender, selector, data)) return 1;
  if (isEnabled()) setPressed(true);
  return 1;
}

long FXButton::onLeftBtnRelease(FXObject* sender, FXSelector selector, void* data) {
  // Remembered first, because the flag is cleared before the target hears of the click and may
  // want to change the button.
  const bool pressed = isPressed();
  if (pressed) setPressed(false);
  if (FXLabel::onLeftBtnRelease(sender, selector, data) || !pressed || !isEnabled()) return 1;
  const auto& event = *static_cast<const FXEvent*>(data);
  // The position counts from the button's own corner, with the far edges outside: at width 80, x
  // 79 is a click and x 80 is not.
  if (event.x >= 0 && event.y >= 0 && event.x < getWidth() && event.y < getHeight()) clicked();
  return 1;
}

long FXButton::onMotion(FXObject* sender, FXSelector selector, void* data) {
  // A held button looks sunken or raised depending on where the pointer is.
  if (isPressed()) update();
  return FXLabel::onMotion(sender, selector, data);
}

long FXButton::onEnter(FXObject* sender, FXSelector selector, void* data) {
  update();
  return FXLabel::onEnter(sender, selector, data);
}

long FXButton::onLeave(FXObject* sender, FXSelector selector, void* data) {
  update();
  return FXLabel::onLeave(sender, selector, data);
}

// What is still held down will be let go elsewhere.
long FXButton::onFocusOut(FXObject* sender, FXSelector selector, void* data) {
  if (isPressed()) setPressed(false);
  return FXLabel::onFocusOut(sender, selector, data);
}

long FXButton::onKeyPress(FXObject* sender, FXSelector selector, void* data) {
  if (FXLabel::onKeyPress(sender, selector, data)) return 1;
  if (!isEnabled() || !isPressKey(*static_cast<const FXEvent*>(data))) return 0;
  setPressed(true);
  return 1;
}

long FXButton::onKeyRelease(FXObject* sender, FXSelector selector, void* data) {
  if (FXLabel::onKeyRelease(sender, selector, data)) return 1;
  // A release counts only after a press that arrived here; a key that went down while another
  // window had the focus clicks nothing.
  if (!isPressed() || !isPressKey(*static_cast<const FXEvent*>(data))) return 0;
  setPressed(false);
  press();
  return 1;
}

long FXButton::onHotKeyPress(FXObject*, FXSelector, void* data) {
  handle(this, fxSelector(SEL_FOCUS_SELF, 0), data);
  setPressed(true);
  return 1;
}

long FXButton::onHotKeyRelease(FXObject*, FXSelector, void*) {
  // The press may have been cancelled by a loss of focus; the key is used up all the same.
  if (!isPressed()) return 1;
  setPressed(false);
  press();
  return 1;
}

// Without the frame bits framed() is false: no bevel is added, and Space presses it but Enter
// doesn't.
FXCheckButton::FXCheckButton(FXComposite* parent, Common::WStringView text, FXObject* target, unsigned selector,
                             std::uint32_t options, FXPadding padding, const FXRectangle& place)
    : FXButton(parent, text, nullptr, target, selector, options & ~std::uint32_t{FRAME_RIDGE}, padding, place) {}

int FXCheckButton::indicatorRoom() const {
  const QStyle::PixelMetric metric = isRadio() ? QStyle::PM_ExclusiveIndicatorWidth : QStyle::PM_IndicatorWidth;
  return QApplication::style()->pixelMetric(metric) + indicatorGap;
}

int FXCheckButton::getDefaultWidth() { return FXLabel::getDefaultWidth() + indicatorRoom() + focusGap; }
int FXCheckButton::getMinimalWidth() { return FXLabel::getMinimalWidth() + indicatorRoom() + focusGap; }

// With an indicator of 14, the room is 20 and 22 lie beside the text: width 100 leaves the label
// 78, and the height is at least 20.
int FXCheckButton::getDefaultHeight(int width) {
  const int beside = indicatorRoom() + focusGap;
  return std::max(FXLabel::getDefaultHeight(width > beside ? width - beside : 0), indicatorRoom());
}

void FXCheckButton::paint(FXDC& dc, const FXRectangle& area) {
  FXFrame::paint(dc, area);
  QStyleOptionButton option;
  option.initFrom(widget());
  option.state = QStyle::State_None;
  if (isEnabled()) option.state |= QStyle::State_Enabled;
  if (isEnabled() && hovered()) option.state |= QStyle::State_MouseOver;
  if (isPressed() && hovered()) option.state |= QStyle::State_Sunken;
  option.state |= check_ == on ? QStyle::State_On : check_ == off ? QStyle::State_Off : QStyle::State_NoChange;
  FXRectangle place = inner();
  const int size = indicatorRoom() - indicatorGap;
  // Centred in the height: a size of 14 in a height of 20 starts 3 down.
  option.rect = QRect(place.x, place.y + (place.h - size) / 2, size, size);
  QApplication::style()->drawPrimitive(isRadio() ? QStyle::PE_IndicatorRadioButton : QStyle::PE_IndicatorCheckBox,
                                       &option, &dc.painter());
  place.x += indicatorRoom();
  place.w -= indicatorRoom() + focusGap;
  paintContents(dc, place);
  fxPaintFocus(dc, *this);
}

// Tells the target nothing, so a handler may call it without setting off another command.
void FXCheckButton::setCheck(State check) {
  if (check == check_) return;
  check_ = check;
  update();
}

// A click never leads to the third state: off and maybe both become on. The target gets the new
// state.
void FXCheckButton::clicked() {
  setCheck(check_ == on ? off : on);
  tellTarget(SEL_COMMAND, fxData(check_));
}

FXAccessibleItem FXCheckButton::accessibleItem(int) const {
  FXAccessibleItem item;
  item.checkable = true;
  item.checked = check_ == on;
  return item;
}

long FXCheckButton::onCmdCheck(FXObject*, FXSelector, void*) {
  setCheck(on);
  return 1;
}

long FXCheckButton::onCmdUncheck(FXObject*, FXSelector, void*) {
  setCheck(off);
  return 1;
}

long FXCheckButton::onCmdThirdState(FXObject*, FXSelector, void*) {
  setCheck(maybe);
  return 1;
}

// Any number but 0 means on, 2 included.
long FXCheckButton::onCmdSetIntValue(FXObject*, FXSelector, void* data) {
  setCheck(*static_cast<const std::int32_t*>(data) ? on : off);
  return 1;
}

long FXCheckButton::onCmdGetIntValue(FXObject*, FXSelector, void* data) {
  *static_cast<std::int32_t*>(data) = check_;
  return 1;
}

// The others go off silently, so only the chosen button sends a command. Clicking one that is on
// leaves it on and sends the command again.
void FXRadioButton::clicked() {
  for (FXWindow* other : getParent()->children()) {
    if (auto* radio = dynamic_cast<FXRadioButton*>(other); radio && radio != this) radio->setCheck(off);
  }
  setCheck(on);
  tellTarget(SEL_COMMAND, fxData(1));
}

// Tab stops once in a group: at the checked button or, when none is checked, at the first that is
// shown and enabled. With three unchecked buttons, the first of them disabled, that is the second.
bool FXRadioButton::isTabStop() const {
  if (getCheck() == on) return true;
  const FXRadioButton* first = nullptr;
  for (const FXWindow* other : getParent()->children()) {
    const auto* radio = dynamic_cast<const FXRadioButton*>(other);
    if (!radio || !radio->shown() || !radio->isEnabled()) continue;
    if (radio->getCheck() == on) return false;
    if (!first) first = radio;
  }
  return first == this;
}

long FXRadioButton::onKeyPress(FXObject* sender, FXSelector selector, void* data) {
  int step = 0;
  switch (static_cast<const FXEvent*>(data)->code) {
    case KEY_Up:
    case KEY_Left:
      step = -1;
      break;
    case KEY_Down:
    case KEY_Right:
      step = 1;
      break;
    default:
      return FXCheckButton::onKeyPress(sender, selector, data);
  }
  FXWindow* other = this;
  // Passes over siblings that are no radio buttons, hidden or disabled. At either end it stops
  // without wrapping round: the cast of a null pointer gives null, and the loop ends with nothing
  // changed.
  do {
    other = step > 0 ? other->getNext() : other->getPrev();
    if (auto* radio = dynamic_cast<FXRadioButton*>(other); radio && radio->shown() && radio->isEnabled()) {
      radio->setFocus();
      radio->press();
      break;
    }
  } while (other);
  return 1;
}
