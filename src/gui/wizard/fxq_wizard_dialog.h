// The wizard's window: a header, the page, and the buttons that lead from one page to the next.
#pragma once

#include <map>
#include <memory>
#include <vector>

#include "common/catalogue.h"
#include "gui/wizard/fxq_wizard_page.h"
#include "platform/toolkit/fx_dialog_box.h"

class FXIcon;
class FXQWizardBaseItem;
class FXQWizardButton;

enum FXQWizardPageFlag : std::uint32_t {
  WIZARDPAGE_WELCOME = 0x1,  // with the side panel, without a banner
  WIZARDPAGE_KEEP = 0x2,     // its windows stay when it is left
  WIZARDPAGE_GROUP_START = 0x4,
  WIZARDPAGE_GROUP = 0x8,             // Back passes over it from the start of the next group
  WIZARDPAGE_PROCEED = 0x10,          // what follows can't be taken back
  WIZARDPAGE_FINISH = 0x20,           // other captions of Next
  WIZARDPAGE_FRAME = 0x20000,         // its groups lie in a frame, not in a matrix: they may fill the page as they like
  WIZARDPAGE_SHARED_ITEMS = 0x40000,  // its groups belong to somebody else
  WIZARDPAGE_KEEP_CAPTION = 0x100000,  // Next is called as on the page before
  WIZARDPAGE_OWN_COLOR = 0x200000      // behind the banner or beside the page
};

enum FXQWizardOption : std::uint32_t {
  WIZARD_NO_SEPARATOR = 0x04000000,  // over the buttons
  WIZARD_HELP = 0x10000000,
  WIZARD_BACK = 0x20000000,
  WIZARD_NEXT = 0x40000000,
  WIZARD_CANCEL = 0x80000000
};

/// A derived class decides which page follows which, and what happens on the way. A page is made when it is entered.
///
/// A whole wizard may stand in the place of a page. It shows its own pages in the window of the other, with the same
/// buttons.
class FXQWizardDialog : public FXDialogBox {
  FXDECLARE(FXQWizardDialog)

 public:
  enum : unsigned { ID_BACK = 72, ID_NEXT = 73, ID_TITLE = 76, ID_SUBTITLE = 77 };
  /// What the controls of a page report comes with the page's number behind this one.
  static constexpr unsigned firstNotification = 10079, lastNotification = 20079;
  /// The numbers of the buttons' explanations.
  enum HelpId : std::uint32_t { helpOfCancel = 1, helpOfNext = 2, helpOfBack = 3, helpOfHelp = 4 };
  static constexpr int noPage = -1;
  static constexpr int END = 0x7FFFFFFF;    // past the last page: the wizard ends
  static constexpr int STAY = -0x7FFFFFFD;  // don't move
  /// A title or subtitle that the page is asked for each time it is shown.
  static constexpr Common::WStringView askPage = u"\uFFFF";

  /// A page as the wizard knows it.
  struct HistoryEntry {
    HistoryEntry(int page, std::uint32_t pageFlags, std::unique_ptr<FXQWizardBaseItem> content);
    HistoryEntry(int page, std::unique_ptr<FXQWizardDialog> wizard);
    HistoryEntry(HistoryEntry&&) noexcept;
    ~HistoryEntry();

    int id;
    std::uint32_t flags;
    Common::WString title, subtitle;
    std::unique_ptr<FXQWizardBaseItem> items;
    FXQWizardBaseItem* sharedItems = nullptr;            // with WIZARDPAGE_SHARED_ITEMS
    const FXMetaClass* pageClass = nullptr;              // of another page than the usual one
    FXStockColor color;                                  // with WIZARDPAGE_OWN_COLOR
    std::uint32_t helpId = 0;                            // the topic of the help file; 0: the wizard's
    std::map<std::uint32_t, Common::WString> helpTexts;  // by the page's own numbers of its controls
    std::intptr_t userWord = 0;                          // both for the page
    std::shared_ptr<void> userObject;
    std::unique_ptr<FXQWizardDialog> nested;

    FXWindow* view = nullptr;  // both while the page is built
    FXPagePacker* packer = nullptr;
    std::unique_ptr<FXQWizardPage> page;
  };

  FXQWizardDialog() = default;
  FXQWizardDialog(FXApp* app, Common::WStringView title, FXIcon* logo, std::uint32_t options,
                  const FXRectangle& place = {});
  /// One over another window: it answers 1 when it was gone through to its end. Finish and Cancel end it without asking
  /// canClose().
  FXQWizardDialog(FXWindow* owner, Common::WStringView title, FXIcon* logo, std::uint32_t options,
                  const FXRectangle& place = {});
  /// One to be nested in a page of the other.
  explicit FXQWizardDialog(FXQWizardDialog* parent);
  ~FXQWizardDialog() override;

  int addPage(HistoryEntry page);
  void setCurrentPage(int id);
  int getCurrentPage() const { return current_; }
  virtual bool isNested() const { return parent_; }

  FXQWizardButton* getNextButton() const { return next_; }
  FXQWizardButton* getBackButton() const { return back_; }
  /// Another caption than the page's own, such as Finish.
  void setNextCaption(TextId text);

  // The flow
  virtual int getNextPage(int id);
  virtual int getPrevPage(int id);
  /// Which page serves for a number that has none of its own.
  virtual int getPageRecordId(int id) const { return id; }
  /// 0 keeps the page that is shown; a negative answer leads to the page of its amount.
  virtual int canEnterPage(int /*id*/) { return 1; }
  virtual bool canGoBack(int /*id*/) { return true; }
  virtual bool canClose() { return true; }
  virtual void onPageEntering(int /*id*/) {}
  virtual void onPageEntered(int /*id*/) {}
  virtual void onPageLeaving(int /*id*/) {}
  virtual void onFinished() {}
  // What the controls of the page report
  virtual long onPageUpdate(FXObject*, int /*id*/, void*) { return 1; }
  virtual long onPageCommand(FXObject*, int /*id*/, void*) { return 1; }
  virtual long onPageChanged(FXObject*, int /*id*/, void*) { return 1; }

  void create() override;
  void destroy() override;
  using FXDialogBox::show;
  // A nested one is in view with the other
  void show() override { parent_ ? parent_->show() : FXDialogBox::show(); }
  void hide() override { parent_ ? parent_->hide() : FXDialogBox::hide(); }
  void layout() override;
  void setHelpPopupText(std::uint32_t id, Common::WStringView text) override;
  Common::WString getHelpPopupText(std::uint32_t id) const override;
  int getMinimalWidth() override;
  int getMinimalHeight(int width = 0) override;

  /// Answers END when the wizard has ended, and -1 when it stays where it is.
  long onCmdNext(FXObject*, FXSelector, void*);
  /// Answers 0 when there is nothing to go back to.
  long onCmdBack(FXObject*, FXSelector, void*);
  long onCmdCancel(FXObject*, FXSelector, void*);
  long onCmdHelp(FXObject*, FXSelector, void*);
  long onClose(FXObject*, FXSelector, void*);
  long onKeyPress(FXObject*, FXSelector, void*);
  long onPageNotice(FXObject*, FXSelector, void*);
  long onQueryHeader(FXObject*, FXSelector, void*);
  long onQueryHelpId(FXObject*, FXSelector, void*);
  long onQueryHelpText(FXObject*, FXSelector, void*);

 protected:
  /// Null leaves the page empty.
  virtual std::unique_ptr<FXQWizardPage> createPage(HistoryEntry& page);
  virtual void updateHeader(const HistoryEntry& page);
  HistoryEntry* findPage(int id);
  /// Goes on as Next does, without asking the page.
  int goNext();

 private:
  class Transition;

  void build(FXIcon* logo, std::uint32_t options, const FXRectangle& place);
  void makeHeader(FXComposite* parent, FXIcon* logo);
  void makeButtons(FXComposite* parent, std::uint32_t options);
  void buildPage(HistoryEntry& page);
  void destroyPage(HistoryEntry& page);
  void destroyPages();
  /// Whether the page in view agrees to a button, or has nothing to say.
  bool agrees(unsigned button);
  int resolve(int id);
  /// The page after this one that may be entered, END, or STAY.
  int findNext();
  /// False when there is no page to go back to.
  bool goBack();

  // Nested wizards
  FXQWizardDialog& outermost() { return parent_ ? parent_->outermost() : *this; }
  /// The one whose page is in view.
  FXQWizardDialog& innermost();
  HistoryEntry* shownPage();
  /// Whether the page in view says what gets the focus.
  bool focusInitial();
  bool hasHistory() const { return !history_.empty() || (parent_ && parent_->hasHistory()); }
  /// The page that a nested wizard opens with, END, or STAY.
  int findOpening();
  /// Forgets which way the user went.
  void restart();
  bool isOwned() const { return getOwner() && getOwner() != getRoot(); }
  void close();
  std::vector<FXQWizardButton*> buttons() const;

  std::vector<std::unique_ptr<HistoryEntry>> pages_;
  std::vector<int> history_;
  int current_ = noPage;
  FXQWizardDialog* parent_ = nullptr;
  int opening_ = noPage;  // of a nested wizard: where it was left, or its first page
  FXSwitcher* header_ = nullptr;
  FXComposite* welcomeArea_ = nullptr;
  FXComposite* pageArea_ = nullptr;
  FXComposite *side_ = nullptr, *banner_ = nullptr;
  FXWindow* grip_ = nullptr;
  class FXLabel* title_ = nullptr;
  class FXLabel* subtitle_ = nullptr;
  FXQWizardButton *help_ = nullptr, *back_ = nullptr, *next_ = nullptr, *cancel_ = nullptr;
};
