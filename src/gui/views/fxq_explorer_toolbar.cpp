/*
 * Shows toolbars side by side in a panel that scrolls sideways when they don't fit. The panel
 * places the toolbars, and each toolbar places its own children. The panel also keeps the view
 * mode, one word for icon size and labels: a change is sent round as a refresh, on which the
 * buttons have dressButton() set their icon and text, and then everything is measured again. Right
 * clicks go the other way, from button to toolbar to panel, which opens the menu. A toolbar
 * reports to its listener when it is created and destroyed.
 */
#include "gui/views/fxq_explorer_toolbar.h"

#include <numeric>

#include "platform/toolkit/fx_app.h"
#include "platform/toolkit/fx_dc.h"
#include "platform/toolkit/fx_group_box.h"
#include "platform/toolkit/fx_image.h"
#include "platform/toolkit/fx_settings.h"
#include "platform/toolkit/fx_shell.h"
#include "platform/toolkit/fx_window_settings.h"
#include "texts/menus.h"

namespace {

constexpr int scrollStep = 20;
// The panel never asks for more than this as its minimal width, since the rest can be scrolled.
constexpr int smallestStrip = 100;
constexpr int wrapWidth = 100;
constexpr const char* viewModeKey = "ViewMode";

using Panel = FXQExplorerToolbarPanel;

constexpr FXMapEntry panelMap[] = {
    fxMap<&Panel::onUpdIcons>(SEL_UPDATE, Panel::ID_ICONS_1, Panel::ID_ICONS_3),
    fxMap<&Panel::onCmdIcons>(SEL_COMMAND, Panel::ID_ICONS_1, Panel::ID_ICONS_3),
    fxMap<&Panel::onUpdLabels>(SEL_UPDATE, Panel::ID_LABELS),
    fxMap<&Panel::onCmdLabels>(SEL_COMMAND, Panel::ID_LABELS),
    fxMap<&Panel::onCmdScroll>(SEL_COMMAND, Panel::ID_SHOW_RIGHT, Panel::ID_SHOW_LEFT),
    fxMap<&Panel::onSwallow>(SEL_RIGHTBUTTONPRESS, 0),
    fxMap<&Panel::onRightBtnRelease>(SEL_RIGHTBUTTONRELEASE, 0),
    fxMap<&Panel::onKeyPress>(SEL_KEYPRESS, 0),
};

constexpr FXMapEntry toolbarMap[] = {
    fxMap<&FXQExplorerToolbar::onSwallow>(SEL_RIGHTBUTTONPRESS, 0),
    fxMap<&FXQExplorerToolbar::onRightBtnRelease>(SEL_RIGHTBUTTONRELEASE, 0),
    fxMap<&FXQExplorerToolbar::onCmdGetText>(SEL_COMMAND, ID_GETSTRINGVALUE),
    fxMap<&FXQExplorerToolbar::onUpdToggleShown>(SEL_UPDATE, ID_TOGGLESHOWN),
};

constexpr FXMapEntry buttonMap[] = {
    fxMap<&FXQExplorerButton::onFocusIn>(SEL_FOCUSIN, 0),
    fxMap<&FXQExplorerButton::onSwallow>(SEL_RIGHTBUTTONPRESS, 0),
    fxMap<&FXQExplorerButton::onRightBtnRelease>(SEL_RIGHTBUTTONRELEASE, 0),
    fxMap<&FXQExplorerButton::onCmdSetText>(SEL_COMMAND, ID_SETSTRINGVALUE),
};

/// For the mouse only: the focus brings what it reaches into view.
class ScrollArrow : public FXArrowButton {
 public:
  using FXArrowButton::FXArrowButton;
  bool canFocus() const override { return false; }
  FXAccessibleRole accessibleRole() const override { return FXAccessibleRole::none; }
};

void check(FXObject* sender, FXObject* from, bool on) {
  sender->handle(from, fxSelector(SEL_COMMAND, on ? ID_CHECK : ID_UNCHECK), nullptr);
}

}  // namespace

FXIMPLEMENT(FXQExplorerToolbarPanel, FXHorizontalFrame, panelMap)
FXIMPLEMENT(FXQExplorerToolbar, FXToolbar, toolbarMap)
FXIMPLEMENT(FXQExplorerButton, FXButton, buttonMap)

FXQExplorerToolbarPanel::FXQExplorerToolbarPanel(FXComposite* parent, std::uint32_t options)
    : FXHorizontalFrame(parent, options, 0, 0),
      leftArrow_(new ScrollArrow(this, this, ID_SHOW_LEFT, FRAME_RAISED | ARROW_LEFT)),
      rightArrow_(new ScrollArrow(this, this, ID_SHOW_RIGHT, FRAME_RAISED | ARROW_RIGHT)) {
  // Hidden until place() finds something beyond the edge on their side.
  leftArrow_->hide();
  rightArrow_->hide();
}

void FXQExplorerToolbarPanel::create() {
  // Before the base class creates the window, so that the stored mode holds from the start. A
  // second call doesn't read it again.
  if (!created()) readSettings();
  FXHorizontalFrame::create();
}

void FXQExplorerToolbarPanel::setViewMode(std::uint32_t mode) {
  if (mode == viewMode_) return;
  viewMode_ = mode;
  // The buttons must have their new icons and texts before recalc() has them measured.
  refresh(viewModeChanged);
  recalc();
}

// The arrows are children too, but they lie over the strip and take no room in it.
std::vector<FXWindow*> FXQExplorerToolbarPanel::shownContent() const {
  std::vector<FXWindow*> content = shownChildren();
  std::erase(content, leftArrow_);
  std::erase(content, rightArrow_);
  return content;
}

int FXQExplorerToolbarPanel::contentWidth(bool minimal) {
  int width = 0;
  for (FXWindow* child : shownContent()) width += child->getDefaultWidth();
  return minimal ? std::min(width, smallestStrip) : width;
}

int FXQExplorerToolbarPanel::contentHeight(int) {
  int height = 0;
  for (FXWindow* child : shownContent()) height = std::max(height, child->getDefaultHeight());
  return height;
}

void FXQExplorerToolbarPanel::place(const FXRectangle& inner) {
  const int strip = contentWidth(false);
  // With 300 to fill and a strip of 500, the offset may run from -200 to 0. When the strip fits,
  // both limits are 0 and the offset is dropped.
  stripOffset_ = std::clamp(stripOffset_, std::min(inner.w - strip, 0), 0);
  int left = inner.x + stripOffset_, right = left + std::max(inner.w, strip);
  const std::vector<FXWindow*> content = shownContent();
  for (FXWindow* child : content) {
    // The last one takes what the others leave.
    const int width = child == content.back() ? right - left : child->getDefaultWidth();
    // Toolbars with LAYOUT_RIGHT are set from the right end inwards, the others from the left;
    // left and right close in on what remains.
    const bool fromRight = (child->getOptions() & LAYOUT_FIX_X) == LAYOUT_RIGHT;
    if (fromRight) right -= width;
    child->position(fromRight ? right : left, inner.y, width, inner.h);
    if (!fromRight) left += width;
  }
  if (!leftArrow_) return;
  const int arrow = rightArrow_->getDefaultWidth();
  leftArrow_->position(0, 0, arrow, getHeight());
  rightArrow_->position(getWidth() - arrow, 0, arrow, getHeight());
  const auto showIf = [](FXWindow& window, bool needed) {
    needed ? window.show() : window.hide();
    // The arrows must lie above the toolbars, whose ends they cover.
    window.raise();
  };
  // At an offset of -50, a strip of 500 in 300 shows both arrows: -50 < 0, and 500 - 50 = 450 >
  // 300.
  showIf(*leftArrow_, stripOffset_ < 0);
  showIf(*rightArrow_, strip + stripOffset_ > inner.w);
}

// Any offset may be passed, as place() brings it into range during the layout.
void FXQExplorerToolbarPanel::setStripOffset(int offset) {
  stripOffset_ = offset;
  layout();
}

void FXQExplorerToolbarPanel::makeVisible(const FXWindow& button) {
  int x = 0;
  // Adds up the positions from the button to the panel. The button must lie somewhere inside the
  // panel, because the walk ends only there.
  for (const FXWindow* window = &button; window != this; window = window->getParent()) x += window->getX();
  // Both ends are reckoned without the width of an arrow, which might cover the button. In a panel
  // of 300 with arrows of 15, a button of 40 at 290 reaches 330 - 285 = 45 too far, and the strip
  // moves left by that much.
  const int arrow = rightArrow_->getDefaultWidth();
  const int hiddenRight = x + button.getWidth() - (getWidth() - arrow);
  if (x < arrow) {
    setStripOffset(stripOffset_ + arrow - x);
  } else if (hiddenRight > 0) {
    setStripOffset(stripOffset_ - hiddenRight);
  }
}

bool FXQExplorerToolbarPanel::dressButton(FXLabel& button, const std::array<FXIcon*, 3>& icons, const FXWString& text,
                                          bool alwaysText) const {
  // 0, from damaged settings, stands for the last one too.
  button.setIcon(icons[std::min((viewMode_ & iconsMask) - 1, 2U)]);
  // The old tip goes first. Further down, an empty tip means that this text brought none, and one
  // left from the last mode would be mistaken for its own.
  button.setTipText({});
  button.setText(text);
  // Taken while the text is there, so that a button showing only its icon still has a name.
  button.setAccessibleName(button.getText());
  if (alwaysText || viewMode_ & showsLabels) return true;
  if (button.getTipText().empty()) button.setTipText(button.getText());
  button.setText({});
  return false;
}

bool FXQExplorerToolbarPanel::readSettings() {
  const FXWindowSettings settings(this);
  if (!FXHorizontalFrame::readSettings() || !settings.registry) return false;
  const auto mode = settings.registry->readIntEntry(settings.section, viewModeKey, static_cast<int>(viewMode_));
  // Keeps only the bits that are known here, whatever the settings hold.
  setViewMode(static_cast<std::uint32_t>(mode) & (iconsMask | showsLabels));
  return true;
}

void FXQExplorerToolbarPanel::writeSettings() {
  const FXWindowSettings settings(this);
  if (!settings.registry) return;
  settings.registry->writeIntEntry(settings.section, viewModeKey, static_cast<int>(viewMode_));
}

bool FXQExplorerToolbarPanel::fillMenu(FXMenuPane& menu) {
  if (getOptions() & TOOLBARPANEL_NO_MENU) return false;
  for (FXWindow* child : children()) {
    Common::WString name;
    // Each child is asked for its name, and one that is disabled, doesn't answer or has an empty
    // name gets no entry.
    if (!child->isEnabled() || !child->handle(this, fxSelector(SEL_COMMAND, ID_GETSTRINGVALUE), &name)) continue;
    if (name.empty()) continue;
    // The entry's target is the toolbar itself, which shows or hides itself on ID_TOGGLESHOWN.
    new FXMenuCommand(&menu, name, nullptr, child, ID_TOGGLESHOWN);
  }
  if (!menu.children().empty()) new FXMenuSeparator(&menu);
  new FXMenuCommand(&menu, catalogueTexts[Text::smallIcons], nullptr, this, ID_ICONS_1);
  new FXMenuCommand(&menu, catalogueTexts[Text::mediumIcons], nullptr, this, ID_ICONS_2);
  new FXMenuCommand(&menu, catalogueTexts[Text::largeIcons], nullptr, this, ID_ICONS_3);
  new FXMenuSeparator(&menu);
  new FXMenuCommand(&menu, catalogueTexts[Text::showButtonTexts], nullptr, this, ID_LABELS);
  return true;
}

long FXQExplorerToolbarPanel::postMenu(int x, int y) {
  // Held in a member, so the menu outlives this call; it goes when the next one takes its place.
  popup_ = std::make_unique<FXMenuPane>(this);
  if (!fillMenu(*popup_)) return 0;
  popup_->popup(x, y);
  return 1;
}

// Not at the press: Qt would take the release for a choice in the menu.
long FXQExplorerToolbarPanel::onRightBtnRelease(FXObject*, FXSelector, void*) {
  // The event may have been passed on by a button or a toolbar, so the place is asked of the root
  // window instead.
  int x = 0, y = 0;
  std::uint32_t state = 0;
  getRoot()->getCursorPosition(x, y, state);
  return postMenu(x, y);
}

long FXQExplorerToolbarPanel::onKeyPress(FXObject* sender, FXSelector selector, void* data) {
  if (static_cast<const FXEvent*>(data)->code != KEY_Menu) return FXHorizontalFrame::onKeyPress(sender, selector, data);
  const FXWindow* button = getShell()->getFocusWindow();
  // The menu opens at the lower left corner of the window that has the focus, or at the panel's
  // upper left one when there is none.
  int x = 0, y = button ? button->getHeight() : 0;
  (button ? button : this)->clientToScreen(x, y);
  return postMenu(x, y);
}

long FXQExplorerToolbarPanel::onCmdIcons(FXObject*, FXSelector selector, void*) {
  // The identifiers must follow one another: ID_ICONS_1 gives 1 and ID_ICONS_3 gives 3, the values
  // kept under iconsMask.
  const std::uint32_t icons = fxSelectorId(selector) - ID_ICONS_1 + 1;
  if ((viewMode_ & iconsMask) == icons) return 1;
  // Other icons change every width, so the strip starts again from its beginning. Choosing the
  // present size returns above and leaves it where it is.
  stripOffset_ = 0;
  setViewMode((viewMode_ & ~iconsMask) | icons);
  writeSettings();
  return 1;
}

long FXQExplorerToolbarPanel::onUpdIcons(FXObject* sender, FXSelector selector, void*) {
  check(sender, this, (viewMode_ & iconsMask) == fxSelectorId(selector) - ID_ICONS_1 + 1);
  return 1;
}

long FXQExplorerToolbarPanel::onCmdLabels(FXObject*, FXSelector, void*) {
  setViewMode(viewMode_ ^ showsLabels);
  writeSettings();
  return 1;
}

long FXQExplorerToolbarPanel::onUpdLabels(FXObject* sender, FXSelector, void*) {
  check(sender, this, (viewMode_ & showsLabels) != 0);
  return 1;
}

long FXQExplorerToolbarPanel::onCmdScroll(FXObject*, FXSelector selector, void*) {
  // The left arrow raises the offset, which moves the strip to the right and uncovers what lies
  // before it.
  setStripOffset(stripOffset_ + (fxSelectorId(selector) == ID_SHOW_LEFT ? scrollStep : -scrollStep));
  return 1;
}

// The one source of widths for measuring and placing, so that the two agree. A child gets its
// default width up to its maximum, but the limit is never below its minimum: 140 with a maximum of
// 100 and a minimum of 60 gives 100.
std::vector<int> FXQExplorerToolbar::childWidths() const {
  const std::vector<FXWindow*> shown = shownChildren();
  std::vector<int> widths;
  for (FXWindow* child : shown) {
    widths.push_back(std::min(child->getDefaultWidth(), std::max(child->getMaxWidth(), child->getMinimalWidth())));
  }
  if (getOptions() & TOOLBAR_OWN_WIDTHS || widths.empty()) return widths;
  // Unless TOOLBAR_OWN_WIDTHS is set, all become as wide as the widest: 40 and 70 turn into 70 and
  // 70. Separators keep their own width.
  const int widest = std::ranges::max(widths);
  for (std::size_t i = 0; i < shown.size(); ++i) {
    if (!dynamic_cast<FXVerticalSeparator*>(shown[i])) widths[i] = widest;
  }
  return widths;
}

int FXQExplorerToolbar::contentWidth(bool) {
  const std::vector<int> widths = childWidths();
  // The sum starts with one spacing for each child, the last included: three of 50 with a spacing
  // of 4 make 162.
  return std::accumulate(widths.begin(), widths.end(), static_cast<int>(widths.size()) * getSpacing().horizontal);
}

int FXQExplorerToolbar::contentHeight(int) {
  const std::vector<FXWindow*> shown = shownChildren();
  const std::vector<int> widths = childWidths();
  int height = 0;
  // Asks for the height at the width the child will really get, as text that wraps grows taller
  // when narrower.
  for (std::size_t i = 0; i < shown.size(); ++i) height = std::max(height, shown[i]->getDefaultHeight(widths[i]));
  return height;
}

void FXQExplorerToolbar::place(const FXRectangle& inner) {
  const std::vector<FXWindow*> shown = shownChildren();
  const std::vector<int> widths = childWidths();
  int x = inner.x;
  for (std::size_t i = 0; i < shown.size(); ++i) {
    shown[i]->position(x, inner.y, widths[i], inner.h);
    x += widths[i] + getSpacing().horizontal;
  }
}

FXQExplorerToolbar::~FXQExplorerToolbar() {
  // For a toolbar deleted while still created, so that its listener doesn't keep a pointer to it.
  if (created() && listener_) listener_->handle(this, fxSelector(SEL_DETACH, 0), nullptr);
}

void FXQExplorerToolbar::create() {
  if (created()) return;
  FXToolbar::create();
  // Attached after the window is created and detached before it is destroyed, so the listener
  // deals only with a toolbar that has its window.
  if (listener_) listener_->handle(this, fxSelector(SEL_ATTACH, 0), nullptr);
}

void FXQExplorerToolbar::destroy() {
  if (created() && listener_) listener_->handle(this, fxSelector(SEL_DETACH, 0), nullptr);
  FXToolbar::destroy();
}

void FXQExplorerToolbar::paint(FXDC& dc, const FXRectangle& area) {
  FXToolbar::paint(dc, area);
  if (!(getOptions() & TOOLBAR_EDGES)) return;
  dc.setForeground(FXStockColor::follow(FXCOLOR_BORDER));
  dc.drawRectangle(0, 0, getWidth() - 1, getHeight() - 1);
}

// The menu's entry asks whether it is to be there at all.
long FXQExplorerToolbar::onUpdToggleShown(FXObject* sender, FXSelector selector, void* data) {
  if (!(getOptions() & TOOLBAR_NOT_IN_MENU)) return FXToolbar::onUpdToggleShown(sender, selector, data);
  sender->handle(this, fxSelector(SEL_COMMAND, ID_HIDE), nullptr);
  return 1;
}

long FXQExplorerToolbar::onRightBtnRelease(FXObject* sender, FXSelector selector, void* data) {
  return getOwner()->handle(sender, selector, data);
}

long FXQExplorerToolbar::onCmdGetText(FXObject*, FXSelector, void* data) {
  // Unanswered, the question makes fillMenu() leave this toolbar out.
  if (getOptions() & TOOLBAR_NOT_IN_MENU) return 0;
  *static_cast<Common::WString*>(data) = name_;
  return 1;
}

FXQExplorerButton::FXQExplorerButton(FXQExplorerToolbar* toolbar, Common::WStringView text, const Icons& icons,
                                     FXObject* target, unsigned selector, std::uint32_t options,
                                     std::uint32_t optionsEx, FXPadding padding)
    : FXButton(toolbar, {}, nullptr, target, selector, options, padding), fullText_(text), icons_(icons) {
  // Also gives the button its text and icon, which the base class was not given, so fullText_ and
  // icons_ have to be set by now.
  FXQExplorerButton::setOptionsEx(optionsEx);
}

FXQExplorerToolbarPanel* FXQExplorerButton::panel() const {
  return getParent() ? dynamic_cast<FXQExplorerToolbarPanel*>(getParent()->getParent()) : nullptr;
}

void FXQExplorerButton::setOptionsEx(std::uint32_t options) {
  setFlag(FLAG_TOOLBAR, !(options & NO_TOOLBAR));
  if (options & ALWAYS_TEXT) {
    // Text that is always shown stands beside the icon and doesn't wrap, even if both options are
    // passed.
    options &= ~std::uint32_t{WRAPS_TEXT};
    setOptions(getOptions() | JUSTIFY_LEFT | ICON_BEFORE_TEXT);
  }
  FXButton::setOptionsEx(options);
  // Comes after the options are stored, because it reads ALWAYS_TEXT and OWN_PADDING from them.
  followViewMode();
}

int FXQExplorerButton::getMaxWidth() { return getOptionsEx() & WRAPS_TEXT ? wrapWidth : FXButton::getMaxWidth(); }

void FXQExplorerButton::refresh(std::uint32_t flags) {
  // The base class's refresh might end the button's life; its members are used only if it is still
  // there.
  const FXWatch self(this);
  FXButton::refresh(flags);
  if (self && flags & FXQExplorerToolbarPanel::viewModeChanged) followViewMode();
}

void FXQExplorerButton::followViewMode() {
  if (!panel()) return;
  const bool labelled = panel()->dressButton(*this, icons_, fullText_, getOptionsEx() & ALWAYS_TEXT);
  // Such a button takes icon and text from the panel, but keeps the padding it was built with.
  if (getOptionsEx() & OWN_PADDING) return;
  setPadding(!labelled && getIcon() ? getIcon()->getIconHeight() / 4 : 2);
}

long FXQExplorerButton::onFocusIn(FXObject* sender, FXSelector selector, void* data) {
  // A button reached by keyboard may lie beyond the edge or under an arrow; the strip is scrolled
  // before the focus is handled.
  if (panel()) panel()->makeVisible(*this);
  return FXButton::onFocusIn(sender, selector, data);
}

long FXQExplorerButton::onRightBtnRelease(FXObject* sender, FXSelector selector, void* data) {
  return getOwner()->handle(sender, selector, data);
}

long FXQExplorerButton::onCmdSetText(FXObject*, FXSelector, void* data) {
  // Changes the full text and not the one on show, which may be empty in this mode and is set
  // afresh from the full one at each change.
  fullText_ = *static_cast<const Common::WString*>(data);
  followViewMode();
  return 1;
}
