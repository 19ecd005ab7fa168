/*
 * Fills a panel with details of the browser's current item. A refresh asks the browser for the
 * factory that suits the item, and the panel builds a new pane only when that factory differs from
 * the last one. The pane then gets the item at once or after a delay, through a timer that reads
 * the current item again. The panel is attached to the browser from create() until destroy() or
 * the destructor. With PREVIEW_HIDES_PARENT it also shows and hides its parent, depending on
 * whether there is a pane.
 */
#include "gui/views/fxq_preview.h"

#include "gui/text/fxq_text_view.h"
#include "platform/toolkit/fx_label.h"

constexpr FXMapEntry simplePreviewMap[] = {fxMap<&FXQSimplePreview::onCmdLink>(SEL_COMMAND, FXQSimplePreview::ID_LINK)};
constexpr FXMapEntry previewPanelMap[] = {
    fxMap<&FXQPreviewPanel::onDelayed>(SEL_TIMEOUT, FXQPreviewPanel::ID_DELAYED),
    fxMap<&FXQPreviewPanel::onParentShown>(SEL_COMMAND, ID_PARENTSHOWN),
    fxMap<&FXQPreviewPanel::onDocumentChanged>(SEL_CHANGED, ID_DOCUMENT),
};
FXIMPLEMENT_ABSTRACT(FXQPreview, FXPacker, {})
FXIMPLEMENT(FXQSimplePreview, FXQPreview, simplePreviewMap)
FXIMPLEMENT(FXQPreviewPanel, FXComposite, previewPanelMap)

// Panes

FXQPreview::FXQPreview(FXComposite* parent, FXQBrowser* browser, std::uint32_t options)
    : FXPacker(parent, options, 8, 8), browser_(Processor::CountedPtr<FXQBrowser>::share(browser)) {
  setBackColor(parent->getBackColor());
}

FXQPreview* FXQSimplePreview::createSimplePreview(FXComposite* parent, FXQBrowser* browser) {
  auto* pane = new FXQSimplePreview(parent, browser, LAYOUT_FILL_X);
  // Virtual, so it can't be left to the constructor, where an override in a derived class wouldn't
  // be reached.
  pane->createContent();
  return pane;
}

void FXQSimplePreview::createContent() {
  auto* row = new FXHorizontalFrame(this, LAYOUT_FILL_X, 0, 8);
  icon_ = new FXLabel(row, {}, nullptr, LAYOUT_CENTER_Y, 0);
  name_ = new FXLabel(row, {}, nullptr, JUSTIFY_LEFT | LAYOUT_FILL_X | LAYOUT_CENTER_Y, 0);
  name_->setFont(getApp()->getStockFont(FXFONT_BOLD));
  description_ = new FXQTextView(this, this, ID_LINK, LAYOUT_FILL);
  for (FXWindow* part : std::initializer_list<FXWindow*>{row, icon_, name_, description_}) {
    part->setBackColor(getBackColor());
  }
}

void FXQSimplePreview::setItem(const FXQBrowserItem* item) {
  if (!item) return hide();
  // The parts are null until createContent() has run, and an override of it may leave some out.
  if (name_) name_->setText(browser_->getItemName(item));
  if (icon_) icon_->setIcon(browser_->getItemIcon(item, 1));
  if (description_) description_->setText(browser_->getItemDescription(item));
  show();
  recalc();
}

long FXQSimplePreview::onCmdLink(FXObject*, FXSelector, void* data) { return tellTarget(SEL_COMMAND, data); }

// The panel

FXQPreviewPanel::FXQPreviewPanel(FXComposite* parent, Processor::CountedPtr<FXQBrowser> browser, std::uint32_t options,
                                 unsigned delay)
    : FXComposite(parent, options), browser_(std::move(browser)), delay_(delay) {
  setBackColor(FXStockColor::follow(FXCOLOR_WINDOW));
}

FXQPreviewPanel::~FXQPreviewPanel() {
  // Detaches a panel that was never destroyed; after destroy() there is no window and this does
  // nothing.
  if (created()) browser_->handle(this, fxSelector(SEL_DETACH, 0), nullptr);
}

void FXQPreviewPanel::create() {
  if (created()) return;
  FXQBrowser& browser = *browser_;  // throws while there is no window yet that would have to be detached
  FXComposite::create();
  browser.handle(this, fxSelector(SEL_ATTACH, 0), nullptr);
  addRefreshFlags(FXQBrowser::itemsListed);
  expectPreview();
}

void FXQPreviewPanel::destroy() {
  timer_ = getApp() ? getApp()->removeTimeout(timer_) : 0;
  // Has to come before the base class gives up the window, since created() decides whether there
  // is something to detach.
  if (created()) browser_->handle(this, fxSelector(SEL_DETACH, 0), nullptr);
  FXComposite::destroy();
}

void FXQPreviewPanel::layout() {
  if (pane_) pane_->position(0, 0, getWidth(), getHeight());
  FXComposite::layout();
}

FXQBrowser::PreviewFactory FXQPreviewPanel::getPreviewFactory(const FXQBrowserItem* item) const {
  return browser_->getPreviewFactory(item);
}

// What is hidden isn't refreshed: its parent is shown as soon as there is an item with a preview.
void FXQPreviewPanel::expectPreview() {
  const FXQBrowserItem* item = browser_->getCurrentItem();
  if (item && getPreviewFactory(item)) showParent(true);
}

void FXQPreviewPanel::showParent(bool isShown) {
  if (!hidesParent() || getParent()->shown() == isShown) return;
  isShown ? getParent()->show() : getParent()->hide();
  getParent()->recalc();
}

void FXQPreviewPanel::setPane(FXQBrowser::PreviewFactory factory) {
  // The member is cleared before the old pane is deleted, so layout() and the default sizes never
  // meet a dying pane.
  delete std::exchange(pane_, nullptr);
  factory_ = factory;
  if (factory) pane_ = factory(this, browser_.get());
  if (pane_) {
    pane_->setTarget(getTarget());
    pane_->setSelector(getSelector());
    // A pane made after the panel's own create() needs its window made here.
    if (created()) pane_->create();
  }
  recalc();
}

void FXQPreviewPanel::refresh(std::uint32_t updates) {
  FXComposite::refresh(updates);
  if (!browser_) return;
  const FXQBrowserItemPtr item = browser_->cloneCurrent();
  const auto factory = item ? getPreviewFactory(item.get()) : nullptr;
  // Two items with the same factory share one pane, which is only filled again.
  const bool isNew = factory != factory_;
  if (isNew) setPane(factory);
  showParent(pane_ != nullptr);
  constexpr std::uint32_t shows = FXQBrowser::currentRefreshed | FXQBrowser::currentChanged | FXQBrowser::itemsListed;
  // A new pane is still empty, so it gets its item whatever the flags say.
  if (!pane_ || (!isNew && !(updates & shows))) return;  // an item that waits to be shown still comes
  timer_ = getApp()->removeTimeout(timer_);
  if (delay_ == 0 || updates & FXQBrowser::itemsListed) {
    if (updates & FXQBrowser::currentRefreshed) pane_->setItem(nullptr);  // it may keep what it knows of the item
    pane_->setItem(item.get());
  } else {
    // Each change starts the wait anew: with a delay of 300, changes at 0 and 200 ms fill the pane
    // once, at 500 ms.
    timer_ = getApp()->addTimeout(this, ID_DELAYED, delay_);
  }
}

long FXQPreviewPanel::onDelayed(FXObject*, FXSelector, void*) {
  timer_ = 0;
  const FXQBrowserItemPtr item = browser_->cloneCurrent();
  // The item or the pane may have gone during the wait, as refresh() leaves the timer running when
  // there is no pane.
  if (!pane_ || !item) return 0;
  const FXWaitCursor cursor(getApp());
  pane_->setItem(item.get());
  return 0;
}

long FXQPreviewPanel::onDocumentChanged(FXObject* sender, FXSelector selector, void* data) {
  // Comes first, so that a hidden parent is visible again before the base class handles the
  // change.
  expectPreview();
  return FXComposite::onDocumentChanged(sender, selector, data);
}

long FXQPreviewPanel::onParentShown(FXObject* sender, FXSelector selector, void* data) {
  return hidesParent() ? 0 : FXComposite::onParentShown(sender, selector, data);
}
