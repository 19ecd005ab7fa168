/*
 * Runs a wizard in one window whose page area is refilled at each step. The buttons report to the
 * wizard that built them, which asks the page in view and then works from the innermost nested
 * wizard outwards: findNext() picks a target, goNext() notes the way in history_, and
 * setCurrentPage() takes the old page down before it builds the new one. Nested wizards borrow the
 * frames and buttons of their parent but keep their own pages_, history_ and current_. What the
 * controls of a page report comes back through onPageNotice(), which works out the page from the
 * message number.
 */
#include "gui/wizard/fxq_wizard_dialog.h"

#include <algorithm>

#include "gui/wizard/fxq_wizard_button.h"
#include "gui/wizard/fxq_wizard_choose_page.h"
#include "gui/wizard/my_gradient_frame.h"
#include "platform/toolkit/fx_app.h"
#include "platform/toolkit/fx_font.h"
#include "platform/toolkit/fx_group_box.h"
#include "platform/toolkit/fx_image.h"
#include "platform/toolkit/fx_scroll_area.h"
#include "texts/buttons.h"

namespace {

// The constructors take these bits out of the options before the rest goes to FXDialogBox; build()
// still gets them all.
constexpr std::uint32_t wizardOptions = WIZARD_HELP | WIZARD_BACK | WIZARD_NEXT | WIZARD_CANCEL | WIZARD_NO_SEPARATOR;
constexpr int smallestWidth = 500, smallestHeight = 400, usualWidth = 780, usualHeight = 540;
constexpr int smallestColumns = 36, smallestLines = 32;  // in letters: large ones need a larger window

/// It takes the room that the header and the buttons leave, however long its page is.
class PageView : public FXScrollWindow {
 public:
  using FXScrollWindow::FXScrollWindow;
  int getDefaultHeight(int) override { return 1; }
};

}  // namespace

// The three ranges hold the numbers 10079 to 20079, which is room for the pages 0 to 10000. A
// control of page 3 reports as 10079 + 3 = 10082.
constexpr FXMapEntry wizardMap[] = {
    fxMap<&FXQWizardDialog::onQueryHeader>(SEL_COMMAND, FXQWizardDialog::ID_TITLE),
    fxMap<&FXQWizardDialog::onQueryHeader>(SEL_COMMAND, FXQWizardDialog::ID_SUBTITLE),
    fxMap<&FXQWizardDialog::onPageNotice>(SEL_UPDATE, FXQWizardDialog::firstNotification,
                                          FXQWizardDialog::lastNotification),
    fxMap<&FXQWizardDialog::onPageNotice>(SEL_COMMAND, FXQWizardDialog::firstNotification,
                                          FXQWizardDialog::lastNotification),
    fxMap<&FXQWizardDialog::onPageNotice>(SEL_CHANGED, FXQWizardDialog::firstNotification,
                                          FXQWizardDialog::lastNotification),
    fxMap<&FXQWizardDialog::onQueryHelpId>(SEL_COMMAND, ID_HELP_ID),
    fxMap<&FXQWizardDialog::onQueryHelpText>(SEL_COMMAND, ID_HELP_TEXT),
    fxMap<&FXQWizardDialog::onCmdNext>(SEL_COMMAND, FXQWizardDialog::ID_NEXT),
    fxMap<&FXQWizardDialog::onCmdBack>(SEL_COMMAND, FXQWizardDialog::ID_BACK),
    fxMap<&FXQWizardDialog::onCmdCancel>(SEL_COMMAND, ID_CANCEL),
    fxMap<&FXQWizardDialog::onCmdHelp>(SEL_COMMAND, ID_HELP),
    fxMap<&FXQWizardDialog::onClose>(SEL_CLOSE, 0),
    fxMap<&FXQWizardDialog::onKeyPress>(SEL_KEYPRESS, 0),
};
FXIMPLEMENT(FXQWizardDialog, FXDialogBox, wizardMap)

FXQWizardDialog::HistoryEntry::HistoryEntry(int pageId, std::uint32_t pageFlags,
                                            std::unique_ptr<FXQWizardBaseItem> content)
    : id(pageId), flags(pageFlags), items(std::move(content)) {}
FXQWizardDialog::HistoryEntry::HistoryEntry(int pageId, std::unique_ptr<FXQWizardDialog> wizard)
    : id(pageId), flags(0), nested(std::move(wizard)) {}
// The move and the destructor are defined here because the header only declares FXQWizardBaseItem,
// and a unique_ptr can destroy its object only where the type is complete.
FXQWizardDialog::HistoryEntry::HistoryEntry(HistoryEntry&&) noexcept = default;
FXQWizardDialog::HistoryEntry::~HistoryEntry() = default;

/// While the wizard goes to another page its buttons do nothing. The focus comes back to where it was, if that is
/// still there.
class FXQWizardDialog::Transition {
 public:
  explicit Transition(FXQWizardDialog& wizard) : wizard_(wizard.outermost()), focus_(wizard_.getFocusWindow()) {
    for (FXQWizardButton* button : wizard_.buttons()) button->setBlocked(true);
    FXApp::instance()->beginWaitCursor();
  }
  ~Transition() {
    FXApp::instance()->endWaitCursor();
    for (FXQWizardButton* button : wizard_.buttons()) button->setBlocked(false);
    // A window that the new page names wins over the one that had the focus before. Next is the
    // last resort, for when the old window is gone, disabled or hidden.
    if (wizard_.focusInitial()) return;
    if (focus_ && focus_->isEnabled() && focus_->isVisible()) {
      focus_->setFocus();
    } else if (wizard_.next_ && wizard_.next_->isEnabled()) {
      wizard_.next_->setFocus();
    }
  }
  Transition(const Transition&) = delete;
  Transition& operator=(const Transition&) = delete;

 private:
  // Must stay declared before focus_, which is initialised from it.
  FXQWizardDialog& wizard_;
  // A watch and not a bare pointer, since setCurrentPage() may delete the window that had the
  // focus.
  FXWatch focus_;
};

FXQWizardDialog::FXQWizardDialog(FXApp* app, Common::WStringView title, FXIcon* logo, std::uint32_t options,
                                 const FXRectangle& place)
    : FXDialogBox(app, title, options & ~wizardOptions, place, 0, 0) {
  build(logo, options, place);
  app->setMainWindow(this);
}

FXQWizardDialog::FXQWizardDialog(FXWindow* owner, Common::WStringView title, FXIcon* logo, std::uint32_t options,
                                 const FXRectangle& place)
    : FXDialogBox(owner, title, options & ~wizardOptions, place, 0, 0) {
  build(logo, options, place);
}

void FXQWizardDialog::build(FXIcon* logo, std::uint32_t options, const FXRectangle& place) {
  const int letter = getApp()->getStockFont(FXFONT_NORMAL)->getTextWidth(u"M");
  // A width or height of 0 stands for the usual one. With a letter 20 wide the columns need 36 *
  // 20 = 720, so 780 stays, while the lines need 32 * 20 = 640 and raise the height from 540 to
  // 640.
  resize(std::max(place.w ? place.w : usualWidth, smallestColumns * letter),
         std::max(place.h ? place.h : usualHeight, smallestLines * letter));
  auto* all = new FXVerticalFrame(this, LAYOUT_FILL, 0, 0);
  makeHeader(all, logo);
  if (!(options & WIZARD_NO_SEPARATOR)) new FXHorizontalSeparator(all, LAYOUT_FILL_X, {}, 0);
  makeButtons(all, options);
  if (options & DECOR_SHRINKABLE) grip_ = new FXResizeGrip(this, LAYOUT_RIGHT | LAYOUT_BOTTOM);
}

// A nested wizard makes no frames or buttons; it copies the parent's pointers as they are now. The
// parent must therefore have built its window already and has to outlive this one.
FXQWizardDialog::FXQWizardDialog(FXQWizardDialog* parent)
    : FXDialogBox(parent, {}, 0),
      parent_(parent),
      header_(parent->header_),
      welcomeArea_(parent->welcomeArea_),
      pageArea_(parent->pageArea_),
      side_(parent->side_),
      banner_(parent->banner_),
      title_(parent->title_),
      subtitle_(parent->subtitle_),
      help_(parent->help_),
      back_(parent->back_),
      next_(parent->next_),
      cancel_(parent->cancel_) {}

// The pages are told ID_DESTROY while their windows still exist. Virtual calls from here no longer
// reach a derived class, so one that must act on the end of its pages has to do so earlier.
FXQWizardDialog::~FXQWizardDialog() { destroyPages(); }

void FXQWizardDialog::makeHeader(FXComposite* parent, FXIcon* logo) {
  // The order of the two children counts: updateHeader() selects the welcome side as 0 and the
  // side with the banner as 1.
  header_ = new FXSwitcher(parent, LAYOUT_FILL);

  auto* welcome = new FXHorizontalFrame(header_, LAYOUT_FILL, 0, 0);
  side_ = new FXVerticalFrame(welcome, LAYOUT_FILL_Y, FXPadding(28, 20, 28, 20), 0);
  new FXLabel(side_, {}, logo, LAYOUT_CENTER_X);
  welcomeArea_ = new FXVerticalFrame(welcome, LAYOUT_FILL, FXPadding(4, 20, 20, 8), 0);

  auto* inner = new FXVerticalFrame(header_, LAYOUT_FILL, 0, 0);
  banner_ = new MyGradientFrame(inner, LAYOUT_FILL_X, FXPadding(20, 20, 12, 12), 2);
  const auto addLine = [this](int font, int color) {
    auto* label = new FXLabel(banner_, {}, nullptr, JUSTIFY_LEFT | LAYOUT_FILL_X, 0);
    label->setFont(FXApp::instance()->getStockFont(font));
    label->setTextColor(FXStockColor::follow(color));
    return label;
  };
  title_ = addLine(FXFONT_BOLD, FXCOLOR_ACCENT_TITLE);
  subtitle_ = addLine(FXFONT_NORMAL, FXCOLOR_ACCENT_TEXT);
  pageArea_ = new FXVerticalFrame(inner, LAYOUT_FILL, FXPadding(16, 16, 12, 8), 0);
}

void FXQWizardDialog::makeButtons(FXComposite* parent, std::uint32_t options) {
  auto* row = new FXHorizontalFrame(parent, LAYOUT_FILL_X, FXPadding(20, 20, 10, 10), 8);
  const auto add = [&](std::uint32_t option, TextId text, unsigned id, std::uint32_t style) {
    if (!(options & option)) return static_cast<FXQWizardButton*>(nullptr);
    return new FXQWizardButton(row, catalogueTexts[text], nullptr, this, id, FRAME_RAISED | FRAME_THICK | style);
  };
  if (FXApp::instance()->hasHelp()) help_ = add(WIZARD_HELP, Text::help, ID_HELP, 0);
  // This empty frame takes the spare width, so that Help stays on the left and the other buttons
  // move to the right.
  new FXFrame(row, LAYOUT_FILL_X);
  back_ = add(WIZARD_BACK, Text::back, ID_BACK, 0);
  next_ = add(WIZARD_NEXT, Text::next, ID_NEXT, BUTTON_DEFAULT | BUTTON_INITIAL);
  cancel_ = add(WIZARD_CANCEL, Text::cancel, ID_CANCEL, 0);
  const std::pair<HelpId, FXQWizardButton*> explained[] = {
      {helpOfCancel, cancel_}, {helpOfNext, next_}, {helpOfBack, back_}, {helpOfHelp, help_}};
  for (const auto& [id, button] : explained) {
    if (button) appendHelpAssoc(id, button, button->getTipText());
  }
}

void FXQWizardDialog::layout() {
  FXDialogBox::layout();
  if (!grip_) return;
  const int size = grip_->getDefaultWidth();
  // The grip is a child of the dialog itself, beside the frame that fills it. It is put into the
  // corner after the base class has laid out everything, and raised so that the frame doesn't
  // cover it.
  grip_->position(getWidth() - size, getHeight() - size, size, size);
  grip_->raise();
}

void FXQWizardDialog::setHelpPopupText(std::uint32_t id, Common::WStringView text) {
  parent_ ? parent_->setHelpPopupText(id, text) : FXDialogBox::setHelpPopupText(id, text);
}

Common::WString FXQWizardDialog::getHelpPopupText(std::uint32_t id) const {
  return parent_ ? parent_->getHelpPopupText(id) : FXDialogBox::getHelpPopupText(id);
}

std::vector<FXQWizardButton*> FXQWizardDialog::buttons() const {
  std::vector<FXQWizardButton*> all = {help_, back_, next_, cancel_};
  std::erase(all, nullptr);
  return all;
}

int FXQWizardDialog::getMinimalWidth() { return std::max(smallestWidth, FXDialogBox::getMinimalWidth()); }
int FXQWizardDialog::getMinimalHeight(int) { return smallestHeight; }

int FXQWizardDialog::addPage(HistoryEntry page) {
  // Each entry has its own place on the heap, so a HistoryEntry pointer stays valid when pages_
  // grows. setCurrentPage() holds such pointers across calls into derived classes.
  pages_.push_back(std::make_unique<HistoryEntry>(std::move(page)));
  return pages_.back()->id;
}

FXQWizardDialog::HistoryEntry* FXQWizardDialog::findPage(int id) {
  // Several numbers may lead to one entry here. history_ and current_ keep the number that was
  // asked for, not that of the entry.
  const int served = getPageRecordId(id);
  const auto found = std::ranges::find_if(pages_, [served](const auto& page) { return page->id == served; });
  return found == pages_.end() ? nullptr : found->get();
}

FXQWizardDialog& FXQWizardDialog::innermost() {
  const HistoryEntry* page = findPage(current_);
  return page && page->nested ? page->nested->innermost() : *this;
}

FXQWizardDialog::HistoryEntry* FXQWizardDialog::shownPage() {
  FXQWizardDialog& wizard = innermost();
  return wizard.findPage(wizard.current_);
}

bool FXQWizardDialog::focusInitial() {
  const HistoryEntry* page = shownPage();
  FXWindow* initial = page && page->packer ? page->packer->getInitialWindow() : nullptr;
  if (initial) initial->setFocus();
  return initial;
}

void FXQWizardDialog::create() {
  if (isNested()) return;
  const bool isNew = !created();
  // The widths are taken once, before the windows exist. Text::next comes last in the loop, so
  // Next is left with its ordinary caption.
  if (isNew && next_) {
    // All buttons are as wide as the widest, whatever Next will be called.
    int width = 90;
    for (const TextId text : {Text::finish, Text::proceed, Text::next}) {
      next_->setText(catalogueTexts[text]);
      width = std::max(width, next_->getDefaultWidth());
    }
    for (FXQWizardButton* button : buttons()) width = std::max(width, button->getDefaultWidth());
    for (FXQWizardButton* button : buttons()) {
      button->setOptions(button->getOptions() | LAYOUT_FIX_WIDTH);
      button->resize(width, button->getDefaultHeight(width));
    }
  }
  FXDialogBox::create();
  // The first page comes only now, since its windows need those of the dialog. A page that was set
  // before create() is kept.
  if (isNew && current_ == noPage) goNext();
}

void FXQWizardDialog::destroy() {
  if (created()) {
    // Set first, so that no page counts as shown while they are all taken down.
    current_ = END;
    destroyPages();
  }
  FXDialogBox::destroy();
}

void FXQWizardDialog::buildPage(HistoryEntry& page) {
  FXComposite* area = page.flags & WIZARDPAGE_WELCOME ? welcomeArea_ : pageArea_;
  auto* view = new PageView(area, LAYOUT_FILL);
  page.view = view;
  // The packer has to be there before createPage(), which hands it to the page as the place for
  // its controls. The page may turn out null, and then the packer has no target.
  page.packer = new FXPagePacker(view, LAYOUT_FILL, 4, 4);
  page.page = createPage(page);
  page.packer->setTarget(page.page.get());
}

std::unique_ptr<FXQWizardPage> FXQWizardDialog::createPage(HistoryEntry& page) {
  std::unique_ptr<FXObject> made = (page.pageClass ? *page.pageClass : FXQWizardChoosePage::metaClass).make();
  // An object of another class is deleted with its pointer, and the page stays empty. The same
  // happens below to a page that answers 0 to ID_CREATE.
  if (!made || !made->isMemberOf(FXQWizardPage::metaClass)) return nullptr;
  std::unique_ptr<FXQWizardPage> filled(static_cast<FXQWizardPage*>(made.release()));
  filled->setItems(page.flags & WIZARDPAGE_SHARED_ITEMS ? page.sharedItems : page.items.get());
  filled->setUserObject(page.userObject);
  filled->setUserValue(page.userWord);
  // The message number is made from current_, not from the id of the entry, so current_ must
  // already be that of the new page.
  FXQWizardPage::Creation creation{this,       current_,     page.packer, this, firstNotification + current_,
                                   page.flags, page.userWord};
  if (!filled->handle(this, fxSelector(SEL_COMMAND, FXQWizardPage::ID_CREATE), &creation)) return nullptr;
  for (const auto& [id, text] : page.helpTexts) filled->setHelpPopupText(id, text);
  return filled;
}

/// The page's answer.
static long tell(FXQWizardPage& page, unsigned message, void* data = nullptr) {
  return page.handle(nullptr, fxSelector(SEL_COMMAND, message), data);
}

void FXQWizardDialog::destroyPages() {
  for (const auto& page : pages_) destroyPage(*page);
}

void FXQWizardDialog::destroyPage(HistoryEntry& page) {
  // A nested wizard's pages stand in the same borrowed frames, so they have to go as well. The
  // page hears ID_DESTROY before its windows are deleted, and its object goes last because the
  // packer has it as target.
  if (page.nested) page.nested->destroyPages();
  if (page.page) tell(*page.page, FXQWizardPage::ID_DESTROY);
  delete std::exchange(page.view, nullptr);
  page.packer = nullptr;
  page.page.reset();
}

void FXQWizardDialog::setCurrentPage(int id) {
  if (id == current_) return;
  HistoryEntry* const old = findPage(current_);
  if (old && old->nested) {
    // Remembered before the nested wizard is emptied, so that entering it again opens the page
    // where it was left.
    old->nested->opening_ = old->nested->current_;
    old->nested->setCurrentPage(noPage);
  }
  if (old && old->page) {
    onPageLeaving(current_);
    tell(*old->page, FXQWizardPage::ID_DEACTIVATE);
  }
  // Before the next one is built: they may share their items. A nested wizard sees to its pages itself.
  if (old && !old->nested && !(old->flags & WIZARDPAGE_KEEP)) destroyPage(*old);
  // Set before anything is built or asked: createPage(), onQueryHeader() and onPageNotice() all go
  // by current_.
  current_ = id;
  HistoryEntry* const page = findPage(id);
  if (page && page->nested) {
    if (const int opening = page->nested->findOpening(); opening != STAY) page->nested->setCurrentPage(opening);
  } else if (page) {
    if (!page->view) buildPage(*page);
    page->view->show();
    // Called before the header is drawn, so a derived class can still change the entry's title,
    // colour or flags here. onPageEntered() follows once the windows are created.
    onPageEntering(id);
    updateHeader(*page);
    page->view->create();
    onPageEntered(id);
    if (page->page) tell(*page->page, FXQWizardPage::ID_ACTIVATE);
  }
  // Only a page with WIZARDPAGE_KEEP still has a view here. If both numbers share one entry, that
  // view is the one just shown and must not be hidden.
  if (old && old != page && old->view) old->view->hide();
  outermost().focusInitial();
  recalc();
}

void FXQWizardDialog::updateHeader(const HistoryEntry& page) {
  Common::WString title = page.title, subtitle = page.subtitle;
  const auto ask = [&](Common::WString& text, unsigned message) {
    // Only the placeholder is replaced. The question goes through the wizard's own map to
    // onQueryHeader() and on to the page, so the page must be built by now; without an answer the
    // text stays empty.
    if (text != askPage) return;
    text.clear();
    handle(this, fxSelector(SEL_COMMAND, message), &text);
  };
  ask(title, ID_TITLE);
  ask(subtitle, ID_SUBTITLE);
  const bool hasColor = page.flags & WIZARDPAGE_OWN_COLOR;
  side_->setBackColor(hasColor ? page.color : FXStockColor::follow(FXCOLOR_FACE));
  // The children have background colours of their own and would stand out as patches if only the
  // frame changed.
  for (FXWindow* picture : side_->children()) picture->setBackColor(side_->getBackColor());
  banner_->setBackColor(hasColor ? page.color : FXStockColor::follow(FXCOLOR_ACCENT));
  for (FXWindow* line : banner_->children()) line->setBackColor(banner_->getBackColor());
  title_->setText(title);
  subtitle_->setText(subtitle);
  subtitle.empty() ? subtitle_->hide() : subtitle_->show();
  header_->setCurrent(page.flags & WIZARDPAGE_WELCOME ? 0 : 1);
  if (!(page.flags & WIZARDPAGE_KEEP_CAPTION)) {
    // Finish goes before proceed when a page has both flags.
    setNextCaption(page.flags & WIZARDPAGE_FINISH    ? Text::finish
                   : page.flags & WIZARDPAGE_PROCEED ? Text::proceed
                                                     : Text::next);
  }
  if (next_) next_->setGuarded(page.flags & (WIZARDPAGE_PROCEED | WIZARDPAGE_FINISH));
  // Counts the parent's history too: on the first page of a nested wizard Back leads out of it.
  // history_ must be up to date before this runs.
  if (back_) hasHistory() ? back_->enable() : back_->disable();
  // Finish does the same there.
  if (cancel_) page.flags& WIZARDPAGE_FINISH ? cancel_->disable() : cancel_->enable();
}

void FXQWizardDialog::setNextCaption(TextId text) {
  if (!next_) return;
  next_->setTipText({});  // a text without a tip of its own leaves the one that is there
  next_->setText(catalogueTexts[text]);
  setHelpPopupText(helpOfNext, next_->getTipText());
}

int FXQWizardDialog::getNextPage(int id) {
  // Starting from 0 makes the page after noPage number 0, even without any pages. With the pages
  // 0, 2 and 5, page 2 leads to 3, which resolve() then moves on to 5, and 5 leads to END.
  int last = 0;
  for (const auto& page : pages_) last = std::max(last, page->id);
  return id < last ? id + 1 : END;
}

int FXQWizardDialog::getPrevPage(int id) {
  if (history_.empty()) return noPage;
  const HistoryEntry* page = findPage(id);
  if (!page || !(page->flags & WIZARDPAGE_GROUP_START)) return history_.back();
  // From the start of a group Back skips the inner pages of the group before. With 1, 2 and 3
  // visited, where 2 starts a group and 3 belongs to it, Back from the group start 4 passes over 3
  // and answers 2.
  for (auto visited = history_.rbegin(); visited != history_.rend(); ++visited) {
    const std::uint32_t flags = findPage(*visited)->flags;
    if (!(flags & WIZARDPAGE_GROUP) || (flags & WIZARDPAGE_GROUP_START && *visited != id)) return *visited;
  }
  return history_.front();
}

// Moves past numbers without a page. A negative number that has a page keeps its sign, and
// findNext() then takes it as STAY.
int FXQWizardDialog::resolve(int id) {
  while (id != STAY && id != END && !findPage(std::abs(id))) id = getNextPage(std::abs(id));
  return id;
}

int FXQWizardDialog::findNext() {
  int target = resolve(getNextPage(current_));
  // A nested wizard is asked before it is left as well, but not when it looks for the page that it opens with.
  const bool isLeft = isNested() && current_ != noPage;
  while (target != END || isLeft) {
    if (target < 0) return STAY;
    // A derived class may refuse or redirect: with -7 the search goes on at page 7, which is asked
    // in turn. Page 0 can't be named this way, since 0 means stay.
    const int answer = canEnterPage(target);
    if (answer == 0 || answer == STAY) return STAY;
    if (answer < 0) {
      target = resolve(-answer);
      continue;
    }
    if (target == END) break;
    const HistoryEntry* page = findPage(target);
    // The nested wizard is asked for its first page before it is entered. The answer stays in its
    // opening_, so setCurrentPage() opens that same page.
    const int opening = page && page->nested ? page->nested->findOpening() : target;
    if (opening == STAY) return STAY;
    if (opening != END) break;
    // A nested wizard without anything to show is passed over.
    target = resolve(getNextPage(target));
  }
  return target;
}

int FXQWizardDialog::findOpening() {
  // A remembered page is used as it is. END and STAY have no page, so after them the search is
  // made afresh each time.
  if (!findPage(opening_)) opening_ = findNext();
  return opening_;
}

// goBack() calls this after setCurrentPage(), which stores opening_ when it leaves a nested
// wizard; the other way round the old page would come back.
void FXQWizardDialog::restart() {
  opening_ = noPage;
  history_.clear();
  for (const auto& page : pages_) {
    if (page->nested) page->nested->restart();
  }
}

int FXQWizardDialog::goNext() {
  const Transition transition(*this);
  const int target = findNext();
  if (target != END && target != STAY) {
    // Noted before the move, because updateHeader() enables Back by the history. On the very first
    // step current_ has no page, and nothing is noted.
    if (findPage(current_)) history_.push_back(current_);
    setCurrentPage(target);
  }
  return target;
}

bool FXQWizardDialog::goBack() {
  // A nested wizard at its first page asks whether it may be left. If not, the answer is true,
  // which tells onCmdBack() that the matter is settled and the parent need not try.
  if (history_.empty()) return isNested() && !canGoBack(noPage);
  const Transition transition(*this);
  const int previous = getPrevPage(current_);
  if (!canGoBack(previous)) return true;
  while (!history_.empty() && history_.back() != previous) history_.pop_back();
  // The page gone back to becomes the current one and leaves the history. With 1, 2, 3 visited and
  // 2 as the target, only 1 remains.
  if (!history_.empty()) history_.pop_back();
  // The page being left may have disabled Next. This comes before the move, so that the page being
  // entered can still disable it.
  if (next_) next_->enable();
  const HistoryEntry* left = findPage(current_);
  setCurrentPage(previous);
  // The user may choose something else now that leads to another first page.
  if (left && left->nested) left->nested->restart();
  return true;
}

bool FXQWizardDialog::agrees(unsigned button) {
  const HistoryEntry* page = shownPage();
  // A page that answers 0 refuses the button. An empty page, or none at all, agrees.
  return !page || !page->page || tell(*page->page, button);
}

long FXQWizardDialog::onCmdNext(FXObject*, FXSelector, void*) {
  if (!agrees(FXQWizardPage::ID_PAGE_NEXT)) return 1;
  FXQWizardDialog* wizard = &innermost();
  int target = wizard->goNext();
  // A nested wizard that has reached its end hands the step on to its parent, whose current page
  // is that wizard. The page in view isn't asked again on the way.
  while (target == END && wizard->isNested()) {
    wizard = wizard->parent_;
    target = wizard->goNext();
  }
  if (target != END) return target == STAY ? -1 : 1;
  // The last page is left, and its ID_DEACTIVATE sent, before onFinished() runs.
  wizard->setCurrentPage(END);
  wizard->onFinished();
  if (wizard->isOwned()) {
    wizard->onCmdAccept(this, fxSelector(SEL_COMMAND, ID_ACCEPT), nullptr);
  } else {
    wizard->close();
  }
  return END;
}

long FXQWizardDialog::onCmdBack(FXObject*, FXSelector, void*) {
  FXQWizardDialog* wizard = &innermost();
  if (!wizard->hasHistory()) return 0;
  if (!agrees(FXQWizardPage::ID_PAGE_BACK)) return 1;
  while (wizard && !wizard->goBack()) wizard = wizard->parent_;
  return 1;
}

long FXQWizardDialog::onCmdCancel(FXObject* sender, FXSelector selector, void* data) {
  if (!agrees(FXQWizardPage::ID_PAGE_CANCEL)) return 1;
  // Over another window the base class ends the dialog at once; otherwise close() asks the target
  // and canClose() first.
  if (outermost().isOwned()) return outermost().FXDialogBox::onCmdCancel(sender, selector, data);
  close();
  return 1;
}

long FXQWizardDialog::onClose(FXObject*, FXSelector, void*) {
  close();
  return 1;
}

long FXQWizardDialog::onKeyPress(FXObject* sender, FXSelector selector, void* data) {
  const std::uint32_t key = static_cast<const FXEvent*>(data)->code;
  const HistoryEntry* page = shownPage();
  if (!page || !page->view || (key != KEY_Page_Down && key != KEY_Page_Up)) {
    return FXDialogBox::onKeyPress(sender, selector, data);
  }
  auto& view = static_cast<PageView&>(*page->view);
  // A quarter of the view stays in sight: at a height of 400 the step is 300. The position is that
  // of the contents, so Page Up adds to it and moves them down.
  const int step = view.getViewportHeight() * 3 / 4;
  view.setPosition(0, view.getYPosition() + (key == KEY_Page_Up ? step : -step));
  return 1;
}

void FXQWizardDialog::close() {
  if (isNested()) return parent_->close();
  // A target that answers the message takes the closing over, and canClose() isn't asked then.
  // Otherwise a modal run ends with 0.
  if (tellTarget(SEL_CLOSE) || !canClose()) return;
  FXApp::instance()->stopModal(this, 0);
  hide();
}

long FXQWizardDialog::onCmdHelp(FXObject* sender, FXSelector selector, void* data) {
  return agrees(FXQWizardPage::ID_PAGE_HELP) ? FXDialogBox::onCmdHelp(sender, selector, data) : 1;
}

long FXQWizardDialog::onPageNotice(FXObject* sender, FXSelector selector, void* data) {
  // If pages 4 and 5 share one entry that stays built, its controls still send 10083, which gives
  // 4. While 5 is shown the notice is passed on as 5.
  int id = static_cast<int>(fxSelectorId(selector) - firstNotification);
  // A page that stays may be in view for another number than the one that it was made for.
  if (const HistoryEntry* page = findPage(id); page && page == findPage(current_)) id = current_;
  switch (fxSelectorType(selector)) {
    case SEL_UPDATE:
      return onPageUpdate(sender, id, data);
    case SEL_COMMAND:
      return onPageCommand(sender, id, data);
    default:
      return onPageChanged(sender, id, data);
  }
}

long FXQWizardDialog::onQueryHeader(FXObject*, FXSelector selector, void* data) {
  const HistoryEntry* page = shownPage();
  // The number goes on unchanged, so the page has to know the title and subtitle messages under
  // the same numbers as the wizard.
  return page && page->page ? tell(*page->page, fxSelectorId(selector), data) : 0;
}

long FXQWizardDialog::onQueryHelpId(FXObject*, FXSelector, void* data) {
  const HistoryEntry* page = shownPage();
  if (!page || !page->helpId) return 0;
  *static_cast<std::uint32_t*>(data) = page->helpId;
  return 1;
}

long FXQWizardDialog::onQueryHelpText(FXObject* sender, FXSelector selector, void* data) {
  return parent_ ? parent_->onQueryHelpText(sender, selector, data)
                 : FXDialogBox::onQueryHelpText(sender, selector, data);
}
