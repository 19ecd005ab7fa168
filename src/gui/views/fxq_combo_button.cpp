/*
 * Draws and drives a button of two parts that share one window and one state. A mouse press is
 * sorted by its x against the right padding: on the wide part it is followed here until the
 * release, which ends in press(), and on the arrow it goes to FXMenuButton. Keys open and close
 * the menu through ID_POST and ID_UNPOST. The variety for toolbars keeps its full text and icons,
 * and has the panel dress it anew whenever the view mode changes.
 */
#include "gui/views/fxq_combo_button.h"

#include "platform/toolkit/fx_app.h"
#include "platform/toolkit/fx_dc.h"
#include "platform/toolkit/fx_theme.h"

constexpr FXMapEntry comboButtonMap[] = {
    fxMap<&FXQComboButton::onEnter>(SEL_ENTER, 0),
    fxMap<&FXQComboButton::onLeave>(SEL_LEAVE, 0),
    fxMap<&FXQComboButton::onLeftBtnPress>(SEL_LEFTBUTTONPRESS, 0),
    fxMap<&FXQComboButton::onLeftBtnRelease>(SEL_LEFTBUTTONRELEASE, 0),
    fxMap<&FXQComboButton::onKeyPress>(SEL_KEYPRESS, 0),
    fxMap<&FXQComboButton::onKeyRelease>(SEL_KEYRELEASE, 0),
    fxMap<&FXQComboButton::onHotKeyPress>(SEL_KEYPRESS, ID_HOTKEY),
    fxMap<&FXQComboButton::onCmdPost>(SEL_COMMAND, ID_POST),
    fxMap<&FXQComboButton::onCmdUnpost>(SEL_COMMAND, ID_UNPOST),
    fxMap<&FXQComboButton::onCommand>(SEL_COMMAND, 0),
};
constexpr FXMapEntry explorerComboMap[] = {
    fxMap<&FXQExplorerComboButton::onSwallow>(SEL_RIGHTBUTTONPRESS, 0),
    fxMap<&FXQExplorerComboButton::onRightBtnRelease>(SEL_RIGHTBUTTONRELEASE, 0),
};
FXIMPLEMENT(FXQComboButton, FXMenuButton, comboButtonMap)
FXIMPLEMENT(FXQExplorerComboButton, FXQComboButton, explorerComboMap)

namespace {

constexpr int arrowRoom = 15, arrowWidth = 9;
// The pictures of both parts are strips: nothing, under the pointer, pressed.
constexpr int hoveredBand = 1, pressedBand = 2, bandHeight = 23;

bool isPressKey(std::uint32_t key) { return key == KEY_space || key == KEY_Return || key == KEY_KP_Enter; }

}  // namespace

FXQComboButton::FXQComboButton(FXComposite* parent, Common::WStringView text, FXIcon* icon, FXMenuPane* menu,
                               FXObject* target, unsigned selector, std::uint32_t options)
    : FXMenuButton(parent, text, icon, menu, options | ICON_BEFORE_TEXT) {
  setTarget(target);
  setSelector(selector);
  setPadding(4);
}

// Counts from the padding given, not from the present one, so repeated calls don't add up. A
// padding of 4 all round becomes 5 on three sides and 4 + 15 = 19 on the right.
void FXQComboButton::setPadding(const FXPadding& padding) {
  FXMenuButton::setPadding({padding.left + 1, padding.right + arrowRoom, padding.top + 1, padding.bottom + 1});
}

// Clicks, the access key and accessiblePress() all end here, so the test for a disabled button
// covers the three of them.
void FXQComboButton::press() {
  if (isEnabled()) tellTarget(SEL_COMMAND, fxData(1));
}

void FXQComboButton::paint(FXDC& dc, const FXRectangle& area) {
  FXWindow::paint(dc, area);
  if (!getApp()) return;
  const auto drawBand = [&](const char* name, const FXRectangle& place, int band) {
    const FXImage* strip = getApp()->loadImage(name);
    // A disabled button gets no bands at all, only its contents and the triangle in the colour of
    // disabled text.
    if (!strip || !isEnabled()) return;
    // The bands lie one below the other, 23 pixels each: the pressed one starts at y = 46 of the
    // strip.
    FXTheme::DrawBorder(dc, place, *strip, {0, band * bandHeight, strip->getWidth(), bandHeight},
                        FXTheme::BORDER_SIDES | FXTheme::BORDER_MIDDLE | FXTheme::BORDER_ALPHA);
  };
  const std::uint32_t state = getState();
  // Without pointer, focus or a press the button stays flat. While the menu is open (posted), the
  // wide part looks hovered and only the arrow looks pressed.
  if (hovered() || hasFocus() || state == pressed || state == posted) {
    drawBand("combo_main", {0, 0, mainWidth(), getHeight()}, state == pressed ? pressedBand : hoveredBand);
    drawBand("combo_arrow", {mainWidth(), 0, getWidth() - mainWidth(), getHeight()},
             state == normal || state == held ? hoveredBand : pressedBand);
  }
  paintContents(dc, inner());
  // With a padding of 4 and a width of 100, mainWidth() is 100 - 19 + 4 = 85. The arrow's part is
  // then 15 wide, and the triangle starts at 85 + (15 - 9) / 2 = 88.
  const int x = mainWidth() + (getWidth() - mainWidth() - arrowWidth) / 2, y = (getHeight() - 5) / 2;
  const FXPoint triangle[] = {{x, y}, {x + arrowWidth, y}, {x + arrowWidth / 2, y + 5}};
  dc.setForeground(FXStockColor::follow(isEnabled() ? FXCOLOR_TEXT : FXCOLOR_DISABLED_TEXT));
  dc.fillPolygon(triangle);
  fxPaintFocus(dc, *this);
}

long FXQComboButton::onEnter(FXObject* sender, FXSelector selector, void* data) {
  return FXMenuButton::onEnter(sender, selector, data);
}

long FXQComboButton::onLeave(FXObject* sender, FXSelector selector, void* data) {
  return FXMenuButton::onLeave(sender, selector, data);
}

long FXQComboButton::onLeftBtnPress(FXObject* sender, FXSelector selector, void* data) {
  // While the menu is open, a press anywhere belongs to the base class, whatever its x.
  const bool isMain = getState() != posted && static_cast<const FXEvent*>(data)->x < getWidth() - getPadding().right;
  if (!isMain) return FXMenuButton::onLeftBtnPress(sender, selector, data);
  // FLAG_PRESSED stops a second press from starting before the first one has ended.
  if (FXLabel::onLeftBtnPress(sender, selector, data) || !isEnabled() || hasFlag(FLAG_PRESSED)) return 1;
  // A held button keeps its state. Its release then fails the test for pressed in
  // onLeftBtnRelease() and goes to the base class.
  if (getState() != held) setState(pressed);
  // The target must not change a button under the user's finger.
  setFlag(FLAG_UPDATE, false);
  setFlag(FLAG_PRESSED);
  return 1;
}

long FXQComboButton::onLeftBtnRelease(FXObject* sender, FXSelector selector, void* data) {
  // Has to be worked out before the flag is cleared below. Updates are let in again on every path,
  // also when the press was not a click on the wide part.
  const bool isReleased = isEnabled() && getState() == pressed && hasFlag(FLAG_PRESSED);
  setFlag(FLAG_PRESSED, false);
  setFlag(FLAG_UPDATE);
  if (!isReleased) return FXMenuButton::onLeftBtnRelease(sender, selector, data);
  setState(normal);
  if (FXLabel::onLeftBtnRelease(sender, selector, data)) return 1;
  const auto& event = *static_cast<const FXEvent*>(data);
  // Letting go outside the button cancels the click; letting go over the arrow still counts.
  // press() comes last, after the state is back to normal, so nothing here touches the button once
  // the target has acted.
  if (event.x >= 0 && event.y >= 0 && event.x < getWidth() && event.y < getHeight()) press();
  return 1;
}

long FXQComboButton::onKeyPress(FXObject* sender, FXSelector selector, void* data) {
  if (FXLabel::onKeyPress(sender, selector, data)) return 1;
  const std::uint32_t key = static_cast<const FXEvent*>(data)->code;
  if (!isEnabled() || (!isPressKey(key) && key != KEY_Down)) return 0;
  // Any state but normal, held included, leads to ID_UNPOST.
  return handle(this, fxSelector(SEL_COMMAND, getState() == normal ? ID_POST : ID_UNPOST), nullptr);
}

// Takes the releases of the keys that press, so that they go no further. The release of KEY_Down
// is not among them.
long FXQComboButton::onKeyRelease(FXObject* sender, FXSelector selector, void* data) {
  return FXLabel::onKeyRelease(sender, selector, data) ||
         (isEnabled() && isPressKey(static_cast<const FXEvent*>(data)->code));
}

long FXQComboButton::onHotKeyPress(FXObject*, FXSelector, void*) {
  press();
  return 1;
}

long FXQComboButton::onCmdPost(FXObject* sender, FXSelector selector, void* data) {
  FXMenuButton::onCmdPost(sender, selector, data);
  // If the base class has left the state at normal, no menu counts as open, and the state stays
  // so.
  if (getState() != normal) setState(posted);
  return 1;
}

long FXQComboButton::onCmdUnpost(FXObject* sender, FXSelector selector, void* data) {
  FXMenuButton::onCmdUnpost(sender, selector, data);
  // Forgets a press that was under way. Otherwise the flag would make onLeftBtnPress() ignore the
  // next one.
  setFlag(FLAG_PRESSED, false);
  return 1;
}

// An entry of its menu may stand for the button.
long FXQComboButton::onCommand(FXObject*, FXSelector, void* data) {
  // Passes on the data as it came, where press() sends 1.
  tellTarget(SEL_COMMAND, data);
  return 0;
}

// In a toolbar

FXQExplorerComboButton::FXQExplorerComboButton(FXQExplorerToolbar* toolbar, Common::WStringView text,
                                               const FXQExplorerButton::Icons& icons, FXMenuPane* menu,
                                               FXObject* target, unsigned selector)
    : FXQComboButton(toolbar, {}, nullptr, menu, target, selector), fullText_(text), icons_(icons) {
  // The base class was given neither text nor icon; both come from here, which needs fullText_ and
  // icons_ to be set already.
  followViewMode();
}

void FXQExplorerComboButton::refresh(std::uint32_t flags) {
  // Tells whether the button still exists after the base class's refresh, before its members are
  // used again.
  const FXWatch self(this);
  FXQComboButton::refresh(flags);
  if (self && flags & FXQExplorerToolbarPanel::viewModeChanged) followViewMode();
}

void FXQExplorerComboButton::followViewMode() {
  // The panel is the grandparent: the button lies in a toolbar, and the toolbar in the panel.
  // Elsewhere the button is left as it is.
  const auto* panel = getParent() ? dynamic_cast<FXQExplorerToolbarPanel*>(getParent()->getParent()) : nullptr;
  if (!panel) return;
  const bool isLabelled = panel->dressButton(*this, icons_, fullText_, false);
  // An icon alone gets a quarter of its height around it, 6 for one of 24; with a label 2 will do.
  // The room for the arrow is added by setPadding().
  setPadding(!isLabelled && getIcon() ? getIcon()->getIconHeight() / 4 : 2);
  recalc();
}

long FXQExplorerComboButton::onRightBtnRelease(FXObject* sender, FXSelector selector, void* data) {
  return getOwner()->handle(sender, selector, data);
}
