#include "gui/text/fxq_text_view.h"

#include <QProcess>
#include <algorithm>

#include "gui/text/fxq_text_layout.h"
#include "platform/linux/programs.h"
#include "platform/toolkit/fx_dc.h"
#include "platform/toolkit/fx_menu.h"
#include "platform/windows/layer.h"
#include "processor/resource_string.h"
#include "texts/menus.h"

namespace {

// Stands above and below the text in all views, but at the sides only where side() grants it.
constexpr int margin = 4;

// A message is matched by type and id together: SEL_KEYPRESS with 0 is an ordinary key, with
// ID_HOTKEY the text's hot key, whose release is swallowed.
constexpr FXMapEntry textViewMap[] = {
    fxMap<&FXQTextView::onMotion>(SEL_MOTION, 0),
    fxMap<&FXQTextView::onLeave>(SEL_LEAVE, 0),
    fxMap<&FXWindow::onUpdate>(SEL_UPDATE, 0),
    fxMap<&FXQTextView::onFocusIn>(SEL_FOCUSIN, 0),
    fxMap<&FXQTextView::onFocusOut>(SEL_FOCUSOUT, 0),
    fxMap<&FXQTextView::onLeftBtnPress>(SEL_LEFTBUTTONPRESS, 0),
    fxMap<&FXQTextView::onLeftBtnRelease>(SEL_LEFTBUTTONRELEASE, 0),
    fxMap<&FXQTextView::onCmdOpenLink>(SEL_COMMAND, FXQTextView::ID_OPEN_LINK),
    fxMap<&FXQTextView::onKeyPress>(SEL_KEYPRESS, 0),
    fxMap<&FXQTextView::onKeyRelease>(SEL_KEYRELEASE, 0),
    fxMap<&FXQTextView::onHotKeyPress>(SEL_KEYPRESS, ID_HOTKEY),
    fxMap<&FXObject::onSwallow>(SEL_KEYRELEASE, ID_HOTKEY),
    fxMap<&FXQTextView::onDisplayChanged>(SEL_DISPLAY_CHANGED, 0),
    fxMap<&FXQTextView::onSettingChanged>(SEL_SETTING_CHANGED, 0),
    fxMap<&FXQTextView::onQueryTip>(SEL_UPDATE, ID_QUERY_TIP),
    fxMap<&FXQTextView::onCmdCopySelection>(SEL_COMMAND, FXQTextView::ID_COPY_SELECTION),
    fxMap<&FXQTextView::onClipboardLost>(SEL_CLIPBOARD_LOST, 0),
    fxMap<&FXWindow::onClipboardGained>(SEL_CLIPBOARD_GAINED, 0),
    fxMap<&FXQTextView::onClipboardRequest>(SEL_CLIPBOARD_REQUEST, 0),
    fxMap<&FXWindow::onSelectionLost>(SEL_SELECTION_LOST, 0),
    fxMap<&FXWindow::onSelectionGained>(SEL_SELECTION_GAINED, 0),
    fxMap<&FXQTextView::onSelectionRequest>(SEL_SELECTION_REQUEST, 0),
    fxMap<&FXQTextView::onUngrabbed>(SEL_UNGRABBED, 0),
    fxMap<&FXQTextView::onCmdSelectAll>(SEL_COMMAND, FXQTextView::ID_SELECT_ALL),
    fxMap<&FXQTextView::onAutoScroll>(SEL_TIMEOUT, ID_AUTOSCROLL),
    fxMap<&FXQTextView::onRightBtnPress>(SEL_RIGHTBUTTONPRESS, 0),
    fxMap<&FXQTextView::onCmdCopyAll>(SEL_COMMAND, FXQTextView::ID_COPY_ALL),
};

/// Knows where in the window its text stands.
class FXQTextLayoutView : public FXQTextLayout {
 public:
  FXQTextLayoutView(FXQTextView* view, bool justified) : FXQTextLayout(view, justified), view_(view) {}

  // The layout reports damage in text coordinates; the window needs it in its own, so the corner
  // is moved by margins and scroll position while the size stays.
  void updateRect(const FXRectangle& area) override {
    // The layout is reference counted and can outlast the window. The watch then gives null and
    // there is nothing to redraw.
    const auto* view = static_cast<FXQTextView*>(static_cast<FXWindow*>(view_));
    if (!view) return;
    const FXPoint corner = view->toView(area.x, area.y);
    view_->update(corner.x, corner.y, area.w, area.h);
  }

 private:
  const FXWatch view_;
};

// Only for messages that carry an FXEvent. The data of SEL_COMMAND is a link's text or null and
// must not come here.
const FXEvent& eventOf(const void* data) { return *static_cast<const FXEvent*>(data); }

}  // namespace

FXIMPLEMENT(FXQTextView, FXScrollArea, textViewMap)

FXQTextView::FXQTextView() = default;

// Only this constructor makes a layout. The default one leaves layout_ null, which is why the
// methods test it before use.
FXQTextView::FXQTextView(FXComposite* parent, FXObject* target, unsigned selector, std::uint32_t options, int x, int y,
                         int width, int height)
    : FXScrollArea(parent, options, x, y, width, height),
      layout_(Processor::makeCounted<FXQTextLayoutView>(this, (options & TEXTVIEW_JUSTIFY) != 0)) {
  setTarget(target);
  setSelector(selector);
  // The layout exists by now, so setBackColor() reaches it too. The parent is read only if the
  // option asks for its colour.
  setBackColor(options & TEXTVIEW_PARENT_BACKCOLOR ? parent->getBackColor() : FXStockColor::follow(FXCOLOR_WINDOW));
}

FXQTextView::~FXQTextView() = default;

// Returns false, and changes nothing, in a view without a layout.
bool FXQTextView::setText(Common::WStringView markup) {
  if (!layout_) return false;
  layout_->readMarkup(markup);
  newText_ = true;
  // hotKey_ is the only record of the key that was added, so the old one is removed before the new
  // document's key replaces it.
  if (hotKey_) removeHotKey(hotKey_);
  hotKey_ = layout_->document().hotKey;
  // Before the window is created the key is only remembered; create() adds it then.
  if (hotKey_ && created()) addHotKey(hotKey_);
  // The old scroll position means nothing in the new text. If the text names a scroll target, the
  // next layout() moves there.
  setPosition(0, 0);
  recalc();
  update();
  return true;
}

Common::WString FXQTextView::getText() const { return layout_ ? layout_->getText() : Common::WString(); }

void FXQTextView::setTextColor(const FXStockColor& color) {
  if (!layout_) return;
  layout_->setTextColor(color);
  update();
}

// An empty colour is ignored. Otherwise window and layout both get it, so that they agree on the
// background.
void FXQTextView::setBackColor(const FXStockColor& color) {
  if (!color) return;
  FXScrollArea::setBackColor(color);
  if (layout_) layout_->setBackColor(color);
}

// Life and sizes

void FXQTextView::create() {
  FXScrollArea::create();
  if (hotKey_) addHotKey(hotKey_);
  if (layout_) layout_->create();
}

void FXQTextView::destroy() {
  closePopup();
  // The key is removed but hotKey_ keeps its value, so that another create() adds it again.
  if (hotKey_) removeHotKey(hotKey_);
  FXScrollArea::destroy();
}

void FXQTextView::hide() {
  closePopup();
  FXScrollArea::hide();
}

// Affects left and right only; the heights count the margin above and below in either case.
int FXQTextView::side() const { return getOptions() & TEXTVIEW_PARENT_BACKCOLOR ? 0 : margin; }

int FXQTextView::getDefaultWidth() { return layout_ ? layout_->maximumWidth() + 2 * side() : 1; }
int FXQTextView::getMinimalWidth() { return layout_ ? layout_->minimumWidth() + 2 * side() : 1; }
// A width of 0 or less stands for the default width. With sides of 4, a width of 200 leaves 192 to
// the text, and 8 is added to the height found for it.
int FXQTextView::getDefaultHeight(int width) {
  if (!layout_) return 1;
  return layout_->heightForWidth(std::max((width > 0 ? width : getDefaultWidth()) - 2 * side(), 0)) + 2 * margin;
}
// Never narrower than the viewport. Text in columns is also measured against the height in view,
// since its width depends on how much fits below each other.
int FXQTextView::getContentWidth() {
  const int width = std::max(getMinimalWidth(), getViewportWidth());
  if (!layout_ || !layout_->document().hasColumns) return width;
  return std::max(width, layout_->measure(availableWidth(getWidth()), getViewportHeight() - 2 * margin).w + 2 * side());
}
int FXQTextView::getContentHeight() {
  if (!layout_) return 1;
  return layout_->heightForWidth(availableWidth(getWidth()), getViewportHeight() - 2 * margin) + 2 * margin;
}

void FXQTextView::layout() {
  if (!layout_) return FXScrollArea::layout();
  // The arrow keys scroll by this same step, which they read back from the bars.
  verticalScrollBar()->setLine(layout_->lineHeight());
  horizontalScrollBar()->setLine(layout_->lineHeight());
  FXScrollArea::layout();
  // Works from the viewport's size, so it follows the base class's layout.
  relayout();
  // A window that opens may get its size in several steps.
  if (newText_ || !painted_) {
    // Until the first paint each layout scrolls to the target again; after it, only the first
    // layout of a new text does, so that a later resize leaves the reader's place alone.
    newText_ = false;
    if (const auto target = layout_->getScrollTarget()) makeRectVisible(*target);
  }
}

void FXQTextView::relayout() {
  if (!layout_) return;
  layout_->layout(availableWidth(getWidth()), getViewportHeight() - 2 * margin);
  updateViewport();
  update();
}

// What the window has beyond its viewport is taken by the scroll bars and comes off as well. A
// window of 300 with a viewport of 285 and sides of 4 leaves 300 - 8 - 15 = 277.
int FXQTextView::availableWidth(int width) {
  return std::max(width - 2 * side() - (getWidth() - getViewportWidth()), 0);
}

// The layout keeps its own copy of margins, viewport and scroll position. Whatever changes one of
// them must call this, or the layout works with an outdated view.
void FXQTextView::updateViewport() {
  if (!layout_) return;
  layout_->setMargins(side(), margin);
  layout_->setViewport(getViewportWidth(), getViewportHeight());
  layout_->setOrigin(getXPosition(), getYPosition());
}

void FXQTextView::moveContents(int x, int y) {
  // The base class goes first, so that updateViewport() passes on the new position.
  FXScrollArea::moveContents(x, y);
  updateViewport();
}

void FXQTextView::paint(FXDC& dc, const FXRectangle& area) {
  FXScrollArea::paint(dc, area);
  // Ends the repeated scrolling to the target in layout().
  painted_ = true;
  if (!layout_) return;
  // Scroll positions are zero or negative. At -100 with a margin of 4, y is -96, so the window's
  // top row is row 96 of the text.
  const int x = side() + getXPosition(), y = margin + getYPosition();
  dc.moveOrigin(x, y);
  layout_->paint(dc, area.offset(-x, -y),
                 FXQTextLayout::transparent | (getOptions() & TEXTVIEW_PAINTFLAG ? FXQTextLayout::ellipsis : 0u));
  // The focus rectangle below is in window coordinates, so the shift is undone first. It frames
  // the whole view only while no link has the focus.
  dc.moveOrigin(-x, -y);
  if (hasFocus() && layout_->focusedLink() < 0) {
    dc.setForeground(FXStockColor::follow(FXCOLOR_ACCENT_LINE));
    dc.drawFocusRectangle(0, 0, getViewportWidth(), getViewportHeight());
  }
}

void FXQTextView::doPrint(FXDC& dc) {
  if (layout_) layout_->print(dc);
}

// Places

bool FXQTextView::isSelectable() const {
  // True only with a layout, so callers may use layout_ after this test without another one.
  return layout_ && (getOptions() & TEXTVIEW_SELECTABLE) && !isTransparent() && isEnabled();
}

// The focus needs something for the keys to do: text to select, links to walk or a bar to scroll.
// A short plain text is passed over.
bool FXQTextView::canFocus() const {
  return layout_ &&
         (isSelectable() || layout_->hasLinks() || verticalScrollBar()->shown() || horizontalScrollBar()->shown());
}

// The inverse of toView(); the two must change together. With a margin of 4 and a scroll position
// of -100, window row 10 is text row 10 - 4 + 100 = 106.
FXPoint FXQTextView::toDocument(int x, int y) const {
  return {x - side() - getXPosition(), y - margin - getYPosition()};
}

FXPoint FXQTextView::toView(int x, int y) const { return {x + side() + getXPosition(), y + margin + getYPosition()}; }

void FXQTextView::makePointVisible(int x, int y) { makeRectVisible({x, y, 1, 1}); }

void FXQTextView::makeRectVisible(const FXRectangle& rect) {
  // The near edge wins when there is no room for all.
  const auto shift = [](int position, int start, int size, int room) {
    // Start 300, size 20 and position 0 in a room of 200 end at 320, so the position becomes 200 -
    // 300 - 20 = -120. With size 250 it would be -350, which puts the start at -50, so -300 is
    // taken and the start stands at the edge.
    if (start + size + position > room) position = room - start - size;
    return start + position < 0 ? -start : position;
  };
  // The size grows by both margins because a text coordinate lacks the leading one; this way the
  // margins come into view too.
  setPosition(shift(getXPosition(), rect.x, rect.w + 2 * side(), getViewportWidth()),
              shift(getYPosition(), rect.y, rect.h + 2 * margin, getViewportHeight()));
}

// Links

long FXQTextView::followLink(int link) {
  // A copy: whoever is told may set another text, or end this window.
  const FXQTextLayout::linkrecord record = layout_->document().links[link];
  // The index is not checked here; callers pass only links that were found, never a negative one.
  const FXWString& href = record.href;
  // An action given with the link goes before all else: the target hears nothing of it.
  if (record.linkAction) return record.linkAction->execute(layout_->toVerbString(href.c_str()), {});
  const FXWatch self(this);
  if (tellTarget(SEL_COMMAND, const_cast<char16_t*>(href.c_str()))) return 1;
  // Sent as a message rather than called, so that a derived class's map can take it. If the window
  // is gone, the link counts as handled.
  return self ? handle(this, fxSelector(SEL_COMMAND, ID_OPEN_LINK), const_cast<char16_t*>(href.c_str())) : 1;
}

// True means that the link was passed on. False lets onCmdOpenLink() try it as a verb and then as
// an anchor.
bool FXQTextView::openLink(Common::WStringView link) {
  constexpr Common::WStringView ownText = u"string:", program = u"execute://";
  FXWString text(link);
  bool isOurs = false;
  if (text.starts_with(ownText)) {
    const std::string name = Common::toUtf8(text.substr(ownText.size()));
    // The resource strings are asked first and the catalogue second; a name that neither knows is
    // no link to open.
    const char16_t* own = Processor::loadResourceString(name.c_str());
    if (!own) own = lookupCatalogueText(name.c_str());
    if (!own) return false;
    text = own;
    isOurs = true;
  }
  Windows::LayerNT& system = Windows::LayerNT::instance();
  // Variables are expanded before the prefixes are tested, so the tests see the final text.
  text = system.ExpandEnvironmentStringsW(text);
  for (const Common::WStringView scheme : {u"http://", u"https://", u"mailto:", u"file:"}) {
    if (text.starts_with(scheme)) {
      system.ShellExecuteW(text.c_str());
      return true;
    }
  }
  // The execute prefix counts only in a text found by its "string:" name. Written directly in a
  // link it is refused here.
  if (!isOurs || !text.starts_with(program)) return false;
  // The program, a blank, "@" and the parameters.
  text.erase(0, program.size());
  const std::size_t at = text.find(u" @");
  std::vector<std::string> command = {Common::toUtf8(text.substr(0, at))};
  const QString parameters = at == text.npos ? QString() : FXWString(text.substr(at + 2)).toQString();
  // splitCommand() parts the text at blanks and keeps what stands in double quotes together as one
  // parameter.
  for (const QString& parameter : QProcess::splitCommand(parameters)) command.push_back(parameter.toStdString());
  if (command[0].empty()) return false;
  startAsDesktopUser(command);
  return true;
}

long FXQTextView::onCmdOpenLink(FXObject*, FXSelector, void* data) {
  const FXWString link(static_cast<const char16_t*>(data));
  if (!layout_ || link.empty() || openLink(link)) return 1;
  const FXWatch self(this);
  // A verb goes before an anchor of the same name. It may end the window, so self is tested before
  // layout_ is touched again.
  if (layout_->executeVerb(layout_->getVerbId(layout_->toVerbString(link.c_str()))) || !self) return 1;
  const FXQTextAnchor* anchor = layout_->findAnchor(link);
  // The end is exclusive: a hidden block from 10 to 20 hides an anchor at 10 but not one at 20.
  // The lambda reads anchor, so the null test below must come first.
  const auto hides = [&](const FXQTextFrame& block) {
    return block.hidden && block.start <= anchor->start && anchor->start < block.end;
  };
  if (!anchor || std::ranges::any_of(layout_->document().frames, hides)) return 1;
  // A block that it names, or stands in, is shown with it, as far as there is room.
  const FXPoint first = layout_->pointOfPosition(anchor->start);
  if (const int block = layout_->linkFrameAt(first.x, first.y); block > 0) {
    // The block is scrolled to first and the letters after it, so that the letters win when the
    // block is taller than the view.
    makeRectVisible(layout_->placement().frames[block]);
  }
  // An anchor without text of its own gets a range of one letter, so that there is something to
  // measure.
  const auto letters = layout_->rangeBounds(anchor->start, std::max(anchor->end, anchor->start + 1));
  // If the range has no bounds, a strip one pixel wide and one line high at the anchor's place is
  // shown instead.
  makeRectVisible(letters.value_or(FXRectangle{first.x, first.y, 1, layout_->lineHeight()}));
  return 1;
}

// Needs a layout. It redraws even when no link has the focus, since the frame around the view then
// appears or goes.
bool FXQTextView::showFocusedLink() {
  update();
  const int link = layout_->focusedLink();
  if (link < 0) return false;
  if (const auto bounds = layout_->getFocusRect()) makeRectVisible(*bounds);
  // Accessible items are counted in the order of nextLink(), not by link index: if it visits links
  // 0, 2 and 5, link 5 is item 2.
  int item = 0;
  for (int i = layout_->nextLink(-1, 1); i >= 0 && i != link; i = layout_->nextLink(i, 1)) ++item;
  accessibleFocus(item);
  return true;
}

int FXQTextView::accessibleItemCount() const {
  int count = 0;
  if (!layout_) return count;
  // The same walk as in accessibleItem() and accessiblePress(), so that an index means the same
  // link in all three.
  for (int i = layout_->nextLink(-1, 1); i >= 0; i = layout_->nextLink(i, 1)) ++count;
  return count;
}

FXAccessibleItem FXQTextView::accessibleItem(int index) const {
  if (!layout_ || index < 0) return FXScrollArea::accessibleItem(index);
  int link = layout_->nextLink(-1, 1);
  while (index-- > 0 && link >= 0) link = layout_->nextLink(link, 1);
  FXAccessibleItem item;
  // An index past the last link gives an empty item.
  if (link < 0) return item;
  item.text = layout_->rangeText(layout_->document().links[link].start, layout_->document().links[link].end);
  // Bounds are in text coordinates and are moved into the window's. A link without bounds keeps
  // the item's default place and size.
  if (const auto bounds = layout_->linkBounds(link)) {
    item.x = bounds->x + side() + getXPosition();
    item.y = bounds->y + margin + getYPosition();
    item.width = bounds->w;
    item.height = bounds->h;
  }
  item.focused = link == layout_->focusedLink();
  return item;
}

void FXQTextView::accessiblePress(int index) {
  int link = layout_ ? layout_->nextLink(-1, 1) : -1;
  while (index-- > 0 && link >= 0) link = layout_->nextLink(link, 1);
  // Takes the same way as a click; an index past the last link does nothing.
  if (link >= 0) followLink(link);
}

// Mouse

long FXQTextView::onLeftBtnPress(FXObject* sender, FXSelector selector, void* data) {
  const FXEvent& event = eventOf(data);
  // Set before the base class is called, since that may already run foreign code. Release and lost
  // grab clear it.
  pressed_ = true;
  const FXWatch self(this);
  const long result = FXScrollArea::onLeftBtnPress(sender, selector, data);
  if (result || !self || !isSelectable()) return result;
  const FXPoint point = toDocument(event.x, event.y);
  // Shift goes before the rest and keeps the selection's start. Control or a third click takes the
  // block, a second click the word, and a plain click sets a new start.
  if (event.state & SHIFTMASK) {
    layout_->extendSelectionTo(point.x, point.y);
  } else if ((event.state & CONTROLMASK) || event.clickCount >= 3) {
    layout_->selectFrameAt(point.x, point.y);
  } else if (event.clickCount == 2) {
    layout_->selectWordAt(point.x, point.y);
  } else {
    layout_->selectAt(point.x, point.y);
  }
  selectionChanged();
  return 1;
}

long FXQTextView::onLeftBtnRelease(FXObject* sender, FXSelector selector, void* data) {
  const FXEvent& event = eventOf(data);
  // Cleared before any early return, so that no later motion is taken for a drag.
  const bool wasPressed = std::exchange(pressed_, false);
  const FXWatch self(this);
  const long result = FXScrollArea::onLeftBtnRelease(sender, selector, data);
  if (result || !self || !layout_ || !isEnabled()) return result;
  if (isSelectable()) {
    stopAutoScroll();
    // Motion extends the selection without telling the window system; the drag's result is
    // announced here.
    selectionChanged();
  }
  // A drag that marked text is no click, even if it began and ended on the same link.
  if (!wasPressed || layout_->hasSelection()) return result;
  const FXPoint point = toDocument(event.x, event.y), start = toDocument(event.clickX, event.clickY);
  const int link = layout_->linkAt(point.x, point.y);
  // A press that began elsewhere was no click on the link.
  return link >= 0 && link == layout_->linkAt(start.x, start.y) ? followLink(link) : result;
}

long FXQTextView::onMotion(FXObject* sender, FXSelector selector, void* data) {
  const FXEvent& event = eventOf(data);
  if (layout_ && isEnabled()) {
    const FXPoint point = toDocument(event.x, event.y);
    if (pressed_ && isSelectable()) {
      // While startAutoScroll() takes the motion, onAutoScroll() extends the selection instead.
      // During such a drag links are not hovered.
      if (!startAutoScroll(event)) layout_->extendSelectionTo(point.x, point.y);
    } else if (layout_->hoverAt(point.x, point.y)) {
      // Both cursors are set, so that the shape stays the same while a button is held.
      setDefaultCursor(CURSOR_LINK);
      setDragCursor(CURSOR_LINK);
      FXScrollArea::onMotion(sender, selector, data);
      return 1;
    }
  }
  setDefaultCursor(CURSOR_ARROW);
  setDragCursor(CURSOR_ARROW);
  return FXScrollArea::onMotion(sender, selector, data);
}

long FXQTextView::onLeave(FXObject* sender, FXSelector selector, void* data) {
  if (layout_) layout_->clearHover();
  setDefaultCursor(CURSOR_ARROW);
  setDragCursor(CURSOR_ARROW);
  return FXScrollArea::onLeave(sender, selector, data);
}

long FXQTextView::onAutoScroll(FXObject* sender, FXSelector selector, void* data) {
  // Scrolls first: the pointer may stand still while other text moves under it, so its place must
  // be worked out from the new position.
  FXScrollArea::onAutoScroll(sender, selector, data);
  if (pressed_ && isSelectable() && data) {
    const FXPoint point = toDocument(eventOf(data).x, eventOf(data).y);
    layout_->extendSelectionTo(point.x, point.y);
  }
  return 1;
}

long FXQTextView::onUngrabbed(FXObject* sender, FXSelector selector, void* data) {
  // A lost grab can mean that no release follows, so the drag ends here.
  pressed_ = false;
  if (isSelectable()) stopAutoScroll();
  return FXScrollArea::onUngrabbed(sender, selector, data);
}

long FXQTextView::onRightBtnPress(FXObject* sender, FXSelector selector, void* data) {
  const FXWatch self(this);
  const long result = FXScrollArea::onRightBtnPress(sender, selector, data);
  // The menu opens even if the base class reports the press as handled; only a lost window or text
  // that can't be selected prevents it.
  if (!self || !isSelectable()) return result;
  showMenu(eventOf(data).x, eventOf(data).y);
  return 1;
}

void FXQTextView::showMenu(int x, int y) {
  // One menu at a time: the old pane goes before popup_ takes the new one, which it owns until
  // closePopup().
  closePopup();
  popup_ = std::make_unique<FXMenuPane>(this);
  fillContextMenu(*popup_);
  clientToScreen(x, y);
  popup_->popup(x, y);
}

// The pane owns the commands made here. They send to this view, so the pane must not outlive it. A
// selection is required only for the first entry.
void FXQTextView::fillContextMenu(FXMenuPane& menu) {
  if (layout_->hasSelection())
    new FXMenuCommand(&menu, catalogueTexts[Text::copySelection], nullptr, this, ID_COPY_SELECTION);
  new FXMenuCommand(&menu, catalogueTexts[Text::copyEverything], nullptr, this, ID_COPY_ALL);
  new FXMenuCommand(&menu, catalogueTexts[Text::selectEverything], nullptr, this, ID_SELECT_ALL);
}

void FXQTextView::closePopup() {
  if (popup_) popup_->popdown();
  popup_.reset();
}

long FXQTextView::onQueryTip(FXObject* sender, FXSelector selector, void* data) {
  if (layout_ && hasFlag(FLAG_TIP) && created()) {
    int x = 0, y = 0;
    std::uint32_t state = 0;
    // The pointer is asked for directly, as the message brings no place in the text.
    getCursorPosition(x, y, state);
    const FXPoint point = toDocument(x, y);
    FXWString tip = layout_->tooltipAt(point.x, point.y);
    // The tip goes back to the sender, which asked for it. Without one under the pointer the base
    // class answers.
    if (!tip.empty()) return sender->handle(this, fxSelector(SEL_COMMAND, ID_SETSTRINGVALUE), &tip);
  }
  return FXScrollArea::onQueryTip(sender, selector, data);
}

// Keys

long FXQTextView::onFocusIn(FXObject* sender, FXSelector selector, void* data) {
  update();
  return FXScrollArea::onFocusIn(sender, selector, data);
}

/// A text that is longer than the view is to be read first.
void FXQTextView::tabbedInto(bool backward) {
  if (!layout_) return;
  layout_->clearHover();  // wherever the pointer is, the keys come in at the edge
  // Coming forwards into a long text, no link is focused yet, so the arrow and page keys scroll
  // from where it stands.
  if (!backward && verticalScrollBar()->shown()) return;
  layout_->moveLinkFocus(backward ? FXQTextLayout::previousInText : FXQTextLayout::nextInText);
  showFocusedLink();
}

long FXQTextView::onFocusOut(FXObject* sender, FXSelector selector, void* data) {
  if (layout_) {
    // Dropped so that the keys start afresh when the focus returns.
    layout_->setFocusedLink(-1);
    layout_->clearHover();
  }
  update();
  return FXScrollArea::onFocusOut(sender, selector, data);
}

long FXQTextView::onKeyPress(FXObject* sender, FXSelector selector, void* data) {
  const FXWatch self(this);
  // The base class has the first say. A result of 0 here and below lets the key go on to others.
  if (const long result = FXScrollArea::onKeyPress(sender, selector, data); result || !self || !layout_ || !isEnabled())
    return result;
  const FXEvent& event = eventOf(data);
  // Reports 1 only if the position really changed. A key that meets the end of the text is thus
  // left to others.
  const auto scrollBy = [this](int dx, int dy) {
    const int x = getXPosition(), y = getYPosition();
    setPosition(x + dx, y + dy);
    return x != getXPosition() || y != getYPosition() ? 1L : 0L;
  };
  // dx and dy are signs for the scroll position, which falls as the view moves right or down:
  // hence 1 for left and -1 for right.
  const auto step = [&](FXQTextLayout::Direction direction, int dx, int dy) {
    const int next = layout_->linkInDirection(direction);
    if (next >= 0) {
      // Far links are reached by scrolling, so that nothing is passed over unread.
      const FXRectangle bounds = layout_->linkBounds(next)->offset(side() + getXPosition(), margin + getYPosition());
      // Any overlap with the viewport is enough to focus the link; showFocusedLink() then scrolls
      // the rest of it into view.
      if (!bounds.intersect({0, 0, getViewportWidth(), getViewportHeight()}).isEmpty()) {
        layout_->moveFocus(direction);
        return showFocusedLink() ? 1L : 0L;
      }
    }
    return scrollBy(dx * horizontalScrollBar()->getLine(), dy * verticalScrollBar()->getLine());
  };
  switch (event.code) {
    case KEY_Return:
    case KEY_KP_Enter: {
      const int link = layout_->chosenLink();
      if (link < 0) return 0;
      followLink(link);
      return 1;  // else a link that nobody takes would press the window's default button
    }
    case KEY_Tab: {
      const bool back = event.state & SHIFTMASK;
      // Behind the last link the focus goes on.
      if (layout_->currentLink() < 0 && back) return 0;
      // Once there is no further link, showFocusedLink() answers false and the Tab is free to
      // leave the view.
      layout_->moveLinkFocus(back ? FXQTextLayout::previousInText : FXQTextLayout::nextInText);
      return showFocusedLink();
    }
    case KEY_Left:
    case KEY_KP_Left:
      return step(FXQTextLayout::left, 1, 0);
    case KEY_Right:
    case KEY_KP_Right:
      return step(FXQTextLayout::right, -1, 0);
    case KEY_Up:
    case KEY_KP_Up:
      return step(FXQTextLayout::up, 0, 1);
    case KEY_Down:
    case KEY_KP_Down:
      return step(FXQTextLayout::down, 0, -1);
    case KEY_Page_Up:
    case KEY_KP_Page_Up:
      return scrollBy(0, verticalScrollBar()->getPage());
    case KEY_Page_Down:
    case KEY_KP_Page_Down:
      return scrollBy(0, -verticalScrollBar()->getPage());
    case KEY_Home:
    case KEY_KP_Home:
      // The content's full height is more than can be scrolled; setPosition() is relied on to stop
      // at the edge.
      return scrollBy(0, getContentHeight());
    case KEY_End:
    case KEY_KP_End:
      return scrollBy(0, -getContentHeight());
    case 'c':
    case KEY_Insert:
    case KEY_KP_Insert:
      if (!(event.state & CONTROLMASK) || !isSelectable()) return 0;
      // Sent as a message, so that key and menu run the same handler.
      return handle(this, fxSelector(SEL_COMMAND, ID_COPY_SELECTION), nullptr);
    case 'a':
      if (!(event.state & CONTROLMASK) || !isSelectable()) return 0;
      return handle(this, fxSelector(SEL_COMMAND, ID_SELECT_ALL), nullptr);
    case KEY_Menu:
      if (!isSelectable()) return 0;
      showMenu(margin, margin);
      return 1;
    default:
      return 0;
  }
}

/// The release of a key belongs to whoever took its press.
long FXQTextView::onKeyRelease(FXObject* sender, FXSelector selector, void* data) {
  const FXWatch self(this);
  if (const long result = FXScrollArea::onKeyRelease(sender, selector, data);
      result || !self || !layout_ || !isEnabled())
    return result;
  // The focused link and the shown bars stand in for what the press could do; Enter and the copy
  // keys are not claimed here.
  switch (eventOf(data).code) {
    case KEY_Tab:
      return layout_->focusedLink() >= 0;
    case KEY_Left:
    case KEY_KP_Left:
    case KEY_Right:
    case KEY_KP_Right:
      return horizontalScrollBar()->shown();
    case KEY_Up:
    case KEY_KP_Up:
    case KEY_Down:
    case KEY_KP_Down:
    case KEY_Page_Up:
    case KEY_KP_Page_Up:
    case KEY_Page_Down:
    case KEY_KP_Page_Down:
      return verticalScrollBar()->shown();
    default:
      return 0;
  }
}

long FXQTextView::onHotKeyPress(FXObject*, FXSelector, void* data) {
  // A text that can't take the focus, such as a plain caption, leaves the key to focusBehind().
  return canFocus() ? handle(this, fxSelector(SEL_FOCUS_SELF, 0), data) : focusBehind(data);
}

// Selection and clipboard

void FXQTextView::selectionChanged() {
  // The layout knows whether text is marked, the window whether it owns the system's selection.
  // Ownership is taken or given up only where the two differ.
  if (layout_->hasSelection() && !hasSelection()) acquireSelection();
  if (!layout_->hasSelection() && hasSelection()) releaseSelection();
}

void FXQTextView::copy(Common::WString text) {
  // The clipboard gets a copy made now, so a later setText() does not change what is pasted.
  clipText_ = std::move(text);
  acquireClipboard();
}

long FXQTextView::onCmdCopySelection(FXObject*, FXSelector, void*) {
  // With nothing selected the clipboard keeps what it has.
  if (layout_ && layout_->hasSelection()) copy(layout_->selectedText());
  return 1;
}

long FXQTextView::onCmdCopyAll(FXObject*, FXSelector, void*) {
  if (layout_) copy(layout_->documentText());
  return 1;
}

long FXQTextView::onCmdSelectAll(FXObject*, FXSelector, void*) {
  if (!layout_) return 1;
  layout_->selectAll();
  selectionChanged();
  return 1;
}

long FXQTextView::onClipboardLost(FXObject* sender, FXSelector selector, void* data) {
  FXScrollArea::onClipboardLost(sender, selector, data);
  // Another owner has the clipboard, so the copy is no longer needed.
  clipText_.clear();
  return 1;
}

long FXQTextView::onClipboardRequest(FXObject* sender, FXSelector selector, void* data) {
  if (FXScrollArea::onClipboardRequest(sender, selector, data)) return 1;
  // Text is the only format added to those of the base class.
  if (eventOf(data).code != stringType) return 0;
  setDNDText(DNDOrigin::clipboard, clipText_);
  return 1;
}

long FXQTextView::onSelectionRequest(FXObject* sender, FXSelector selector, void* data) {
  if (FXScrollArea::onSelectionRequest(sender, selector, data)) return 1;
  if (eventOf(data).code != stringType || !layout_) return 0;
  // Read at the time of the request, unlike the clipboard's stored copy, so it follows the present
  // selection.
  setDNDText(DNDOrigin::selection, layout_->selectedText());
  return 1;
}

// Fonts

void FXQTextView::fontsChanged() {
  // Measurements made with the old fonts must go before the new layout is asked for, or it would
  // reuse them.
  if (layout_) layout_->dropSizeCaches();
  recalc();
}

long FXQTextView::onDisplayChanged(FXObject* sender, FXSelector selector, void* data) {
  fontsChanged();
  return FXScrollArea::onDisplayChanged(sender, selector, data);
}

long FXQTextView::onSettingChanged(FXObject* sender, FXSelector selector, void* data) {
  fontsChanged();
  return FXScrollArea::onSettingChanged(sender, selector, data);
}
