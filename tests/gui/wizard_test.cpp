// The wizard's frame: pages, buttons, keys and choices.
#include "gui/wizard/fxq_wizard_button.h"
#include "gui/wizard/fxq_wizard_dialog.h"
#include "gui/wizard/fxq_wizard_items.h"
#include "gui/wizard/my_gradient_frame.h"
#include "platform/toolkit/fx_button.h"
#include "platform/toolkit/fx_dc.h"
#include "platform/toolkit/fx_label.h"
#include "platform/toolkit/fx_progress_bar.h"
#include "toolkit/listener.h"
#include "toolkit/window_test.h"

namespace {

// A wizard whose decisions the tests steer through plain fields. It has pages 0, 1, 2 and 5, and
// the gap lets the tests see missing numbers passed over or fill them with pages of their own. The
// overridden methods answer from stayAt, redirected and mayClose, and record in heard and
// commandFrom what the page reports.
class Wizard : public FXQWizardDialog {
 public:
  explicit Wizard(FXApp* app)
      : FXQWizardDialog(app, u"Test", nullptr,
                        WIZARD_BACK | WIZARD_NEXT | WIZARD_CANCEL | DECOR_TITLE | DECOR_CLOSE | DECOR_STRETCHABLE) {
    const std::map<int, std::uint32_t> pages = {{0, WIZARDPAGE_WELCOME}, {1, 0}, {2, 0}, {5, WIZARDPAGE_FINISH}};
    for (const auto& [id, pageFlags] : pages) {
      auto content = std::make_unique<FXQWizardVerticalItem>();
      if (id == 1) {
        // The choice works directly on the member chosen. It already holds 14 here, as members are
        // initialised before the constructor's body runs, so "First" is chosen at the start. The
        // radio buttons' ids are the values that get stored.
        auto* choice = content->addSubitem(std::make_unique<FXQWizardChooseItem>(u"Which?", &chosen));
        choice->addSubitem(std::make_unique<FXQWizardRadio>(14, u"First", u"What the first does"));
        choice->addSubitem(std::make_unique<FXQWizardRadio>(15, u"Second", u"What the second does"));
      }
      content->addSubitem(std::make_unique<FXQWizardTextView>(u"Page"));
      addPage(HistoryEntry(id, pageFlags, std::move(content)));
    }
  }

  // Number 30 is shown with the record of page 1, so two numbers share one page while the current
  // number stays 30.
  int getPageRecordId(int id) const override { return id == 30 ? 1 : id; }
  int getNextPage(int id) override {
    ++asked;
    return id == stayAt ? STAY : FXQWizardDialog::getNextPage(id);
  }
  // A negative answer names another page to go to, here 50, which doesn't exist. Every other page
  // may be entered.
  int canEnterPage(int id) override { return id == redirected ? -50 : 1; }
  bool canClose() override { return mayClose; }
  // The comma appends to the record first and then gives 1 as the answer.
  long onPageChanged(FXObject*, int, void*) override { return heard += "changed ", 1; }
  long onPageCommand(FXObject*, int id, void*) override {
    commandFrom = id;
    // The value is read while the command is being reported, so the record also shows that the
    // choice was stored before.
    return heard += "command to " + std::to_string(chosen), 1;
  }

  std::uint32_t chosen = 14;
  std::string heard;
  // No page has the number 100, so nothing is held back or redirected until a test sets these.
  int asked = 0, stayAt = 100, redirected = 100, commandFrom = FXQWizardDialog::noPage;
  bool mayClose = true;
};

class WizardTest : public WindowTest {
 protected:
  // The wizard is already made when this body runs, so each test begins with it on the screen at
  // its first page.
  WizardTest() {
    wizard.create();
    wizard.show(PLACEMENT_SCREEN);
    pump();
  }
  Wizard wizard{&app};
};

TEST_F(WizardTest, GoesForthAndBack) {
  EXPECT_EQ(wizard.getCurrentPage(), 0);
  EXPECT_FALSE(wizard.getBackButton()->isEnabled());
  EXPECT_NE(wizard.getHelpText(wizard.getNextButton()), u"");
  key(Qt::Key_Return);
  EXPECT_EQ(wizard.getCurrentPage(), 1);
  // Alt+N leads from 1 to 2 and the click from 2 to 5, as there is nothing at 3 and 4.
  key(Qt::Key_N, Qt::AltModifier);
  click(*wizard.getNextButton());
  EXPECT_EQ(wizard.getCurrentPage(), 5) << "numbers without a page are passed over";
  EXPECT_EQ(wizard.getNextButton()->getText(), u"Finish");
  EXPECT_EQ(wizard.getNextButton()->getTipText(), u"Close Salvadex");
  key(Qt::Key_N, Qt::AltModifier);
  EXPECT_EQ(wizard.getCurrentPage(), 5) << "nobody who only wants to go on ends the wizard";
  key(Qt::Key_B, Qt::AltModifier);
  EXPECT_EQ(wizard.getCurrentPage(), 2);

  wizard.stayAt = 2;
  click(*wizard.getNextButton());
  EXPECT_EQ(wizard.getCurrentPage(), 2);
  EXPECT_TRUE(wizard.getNextButton()->isEnabled()) << "the buttons work again";
  // The way from 2 leads to 5, which answers -50. As there is no page 50 either, the wizard has to
  // stay where it is.
  wizard.stayAt = 50;
  wizard.redirected = 5;
  click(*wizard.getNextButton());
  EXPECT_EQ(wizard.getCurrentPage(), 2) << "nobody is led to a page that doesn't exist";
}

TEST_F(WizardTest, ChoicesFollowTheKeysAndStay) {
  key(Qt::Key_Return);
  key(Qt::Key_Down);
  EXPECT_EQ(wizard.chosen, 15u);
  // The exact text fixes both the order, the change before the command, and that each is reported
  // once.
  EXPECT_EQ(wizard.heard, "changed command to 15");
  EXPECT_EQ(wizard.commandFrom, 1);
  key(Qt::Key_Return);
  EXPECT_EQ(wizard.getCurrentPage(), 2) << "Enter presses Next from everywhere";
  // Going back builds the page's controls around the stored value, and this must not set it to the
  // first choice again.
  click(*wizard.getBackButton());
  EXPECT_EQ(wizard.chosen, 15u);
  wizard.setCurrentPage(30);
  pump();
  key(Qt::Key_Up);
  EXPECT_EQ(wizard.chosen, 14u);
  EXPECT_EQ(wizard.commandFrom, 30) << "one page may serve for several numbers";
}

TEST_F(WizardTest, ClosesOnlyWhenItMay) {
  wizard.mayClose = false;
  key(Qt::Key_Escape);
  EXPECT_TRUE(wizard.shown());
  wizard.mayClose = true;
  Listener user;
  // Only the close message is answered as dealt with. The wizard then leaves closing to its target
  // and stays open, although mayClose allows it.
  user.answer = [](unsigned type, unsigned, void*) { return type == SEL_CLOSE; };
  wizard.setTarget(&user);
  key(Qt::Key_Escape);
  EXPECT_TRUE(wizard.shown()) << "somebody else has taken care of it";
  // Without a target the same key closes the wizard. The listener is also a local, so it shouldn't
  // stay registered beyond the test.
  wizard.setTarget(nullptr);
  key(Qt::Key_Escape);
  EXPECT_FALSE(wizard.shown());
}

/// Says in the banner how often it was shown.
class CountingPage : public FXQWizardPage {
  FXDECLARE(CountingPage)

 public:
  CountingPage() { ++made; }
  void onQueryTitle(Common::WString& title) override {
    // Each question for the title counts as one showing. The counter goes up before it is written,
    // so the first title says 1.
    title = u"Shown " + Common::wideDup(std::to_string(++shown).c_str());
  }
  // The pages are made through their class record and not by the test, so the counts are static. A
  // test has to reset them before it relies on them.
  static inline int made = 0, shown = 0;
};
FXIMPLEMENT(CountingPage, FXQWizardPage, {})

bool shows(const FXWindow& window, Common::WStringView text) {
  // The search goes down through all the children but doesn't look at the window it is given. A
  // label counts only if its whole text is equal.
  return std::ranges::any_of(window.children(), [text](const FXWindow* child) {
    const auto* label = dynamic_cast<const FXLabel*>(child);
    return (label && label->getText() == text) || shows(*child, text);
  });
}

TEST_F(WizardTest, AWizardStandsInThePlaceOfAPage) {
  struct Inner : FXQWizardDialog {
    using FXQWizardDialog::FXQWizardDialog;
    // Going on from the last page asks whether END may be entered, so refusing it keeps the inner
    // wizard on that page.
    int canEnterPage(int id) override { return id != END || mayBeLeft; }
    bool mayBeLeft = true;
  };
  auto made = std::make_unique<Inner>(&wizard);
  // The reference stays good after made is moved into the page below, as only the ownership passes
  // on and not the object.
  Inner& inner = *made;
  for (const int id : {0, 1}) {
    // Both pages are made from a class instead of items. Page 1 is kept once it has been made,
    // page 0 is not, and askPage lets the page itself give the title.
    FXQWizardDialog::HistoryEntry page(id, id == 1 ? WIZARDPAGE_KEEP : 0u, nullptr);
    page.pageClass = &CountingPage::metaClass;
    page.title = FXQWizardDialog::askPage;
    inner.addPage(std::move(page));
  }
  // An empty wizard has nothing to show, so the way from 2 leads past 3 to 4, and the way back as
  // well.
  wizard.addPage({3, std::make_unique<FXQWizardDialog>(&wizard)});  // without pages
  wizard.addPage({4, std::move(made)});
  const auto where = [&] { return std::pair(wizard.getCurrentPage(), inner.getCurrentPage()); };
  constexpr int none = FXQWizardDialog::noPage;

  wizard.setCurrentPage(2);
  CountingPage::made = CountingPage::shown = 0;
  key(Qt::Key_Return);
  EXPECT_EQ(where(), std::pair(4, 0));
  EXPECT_TRUE(shows(wizard, u"Shown 1"));
  key(Qt::Key_Return);
  EXPECT_EQ(where(), std::pair(4, 1));
  wizard.stayAt = 4;
  key(Qt::Key_Return);
  EXPECT_EQ(where(), std::pair(4, 1)) << "it stays in view when the other wizard refuses to go on";
  wizard.stayAt = 100;
  inner.mayBeLeft = false;
  key(Qt::Key_Return);
  EXPECT_EQ(where(), std::pair(4, 1)) << "or when it refuses itself";
  inner.mayBeLeft = true;
  key(Qt::Key_Return);
  // Once the outer wizard has moved on, the inner one has no current page at all.
  EXPECT_EQ(where(), std::pair(5, none));
  // Space presses whatever has the focus, so the focus on the button turns each Space below into a
  // step back.
  wizard.getBackButton()->setFocus();
  const auto back = [&] {
    key(Qt::Key_Space);
    return where();
  };
  // Coming from behind, the inner wizard opens at its last page and not at its first.
  EXPECT_EQ(back(), std::pair(4, 1));
  EXPECT_EQ(CountingPage::made, 2) << "the page was kept";
  EXPECT_EQ(back(), std::pair(4, 0));
  // The showings so far are page 0, page 1, page 1 again on the way back and now page 0, which
  // makes four.
  EXPECT_TRUE(shows(wizard, u"Shown 4"));
  EXPECT_EQ(back(), std::pair(2, none));
  EXPECT_FALSE(wizard.getBackButton()->isEnabled());
  inner.hide();
  EXPECT_FALSE(wizard.shown()) << "they are one window";
}

TEST_F(WizardTest, PagesMayShareTheirItems) {
  FXQWizardChooseItem choice(u"Which?", &wizard.chosen);
  for (const std::uint32_t id : {14, 15}) choice.addSubitem(std::make_unique<FXQWizardRadio>(id, u"One", u""));
  for (const int id : {6, 7}) {
    FXQWizardDialog::HistoryEntry page(id, WIZARDPAGE_SHARED_ITEMS, nullptr);
    // This is a plain pointer, so the items stay the test's own and both pages use the same ones.
    page.sharedItems = &choice;
    wizard.addPage(std::move(page));
    wizard.setCurrentPage(id);
    pump();
  }
  key(Qt::Key_Down);
  EXPECT_EQ(wizard.chosen, 15u);
  // The items are a local of this test and end before the wizard does, so a page that doesn't use
  // them must be in view by then.
  wizard.setCurrentPage(0);
}

TEST_F(WizardTest, BackPassesOverThePagesOfAGroup) {
  for (const auto& [id, flags] : std::map<int, std::uint32_t>{
           {6, WIZARDPAGE_GROUP_START}, {7, WIZARDPAGE_GROUP}, {8, WIZARDPAGE_GROUP}, {9, WIZARDPAGE_GROUP_START}}) {
    wizard.addPage({id, flags, std::make_unique<FXQWizardVerticalItem>()});
  }
  wizard.setCurrentPage(6);
  // The three clicks go through 7 and 8 to 9. The step back from there passes over both and stops
  // at 6, where the group began.
  for (int i = 0; i < 3; ++i) click(*wizard.getNextButton());
  EXPECT_EQ(wizard.getCurrentPage(), 9);
  click(*wizard.getBackButton());
  EXPECT_EQ(wizard.getCurrentPage(), 6);
}

struct CheckItem : FXQWizardChoose {
  using FXQWizardChoose::FXQWizardChoose;
  void createControl(FXComposite* parent, FXObject* target, unsigned selector) override {
    // The control has to be put into control_, as getControl and the base's updates work on that.
    // Passing on target and selector lets its commands reach the item.
    control_ = new FXCheckButton(parent, u"Check", target, selector);
  }
};

TEST_F(WizardTest, GroupsFollowEachOtherAndTheirControlsShowTheValues) {
  std::uint32_t done = 40, checked = 1;
  auto first = std::make_unique<FXQWizardHorizontalItem>(u"How far?");
  auto* bar = first->addSubitem(std::make_unique<FXQWizardProgressBar>(LAYOUT_FILL_X, &done));
  bar->setLabel(u"Copied");
  bar->setHelpText(u"What is on the new disk");
  // Setting the next group gives a plain pointer back, while first holds the whole chain. All such
  // pointers are taken before first is moved into the page, and they stay good after it.
  auto* second = first->setNext(std::make_unique<FXQWizardVerticalItem>());
  second->addSubitem(std::make_unique<FXQWizardRadio>(7, u"Seven", u"All of them"))->setHelpText(u"Seven");
  const auto* check = second->addSubitem(std::make_unique<CheckItem>(0, &checked));
  second->setHelpText(u"A group");
  FXQWizardBaseItem* group = first.get();
  FXQWizardDialog::HistoryEntry page(6, 0, std::move(first));
  page.helpId = 99;
  // The number is 10000 plus the item's id times 256 plus the group's index from 0: 10000 + 1792 +
  // 1 = 11793 is the radio button 7 in the second group. Without an id, 10001 is that group
  // itself.
  page.helpTexts[10000 + 7 * 256 + 1] = u"Seven of the second group";
  page.helpTexts[10001] = u"The second group";
  wizard.addPage(std::move(page));
  wizard.setCurrentPage(6);
  pump();

  EXPECT_EQ(bar->getBar()->getProgress(), 40u);
  done = 60;
  // The items read their values through the pointers they were given, but only when asked to.
  // Changing done alone leaves the bar at 40.
  group->updateControls();
  EXPECT_EQ(bar->getBar()->getProgress(), 60u);
  EXPECT_TRUE(shows(wizard, u"Copied"));
  EXPECT_EQ(wizard.getHelpText(bar->getControl()), u"What is on the new disk");
  FXQWizardBaseSubitem* radio = second->findSubitem(7);
  ASSERT_NE(radio, nullptr);
  EXPECT_EQ(radio->getText(), u"All of them");
  // The page's text goes before the "Seven" that the item was given, whereas the bar, for which
  // the page has none, keeps its own.
  EXPECT_EQ(wizard.getHelpText(radio->getControl()), u"Seven of the second group");
  EXPECT_EQ(wizard.getHelpText(second->getControl()), u"The second group");
  EXPECT_EQ(static_cast<FXCheckButton*>(check->getControl())->getCheck(), FXCheckButton::on);
  EXPECT_GT(radio->getControl()->getParent()->getY(), bar->getControl()->getParent()->getY())
      << "below the other group";
  second->disable();
  EXPECT_FALSE(radio->getControl()->isEnabled());
  std::uint32_t topic = 0;
  // The wizard answers by writing the current page's help number into the variable that is passed.
  wizard.handle(nullptr, fxSelector(SEL_COMMAND, ID_HELP_ID), &topic);
  EXPECT_EQ(topic, 99u);
}

TEST_F(WizardTest, OneOverAnotherWindowSaysWhetherItWasGoneThrough) {
  for (const auto& [code, answer] : {std::pair(Qt::Key_Return, 1), std::pair(Qt::Key_Escape, 0)}) {
    struct Small : FXQWizardDialog {
      using FXQWizardDialog::FXQWizardDialog;
      // Both keys end the loop even though closing is refused here, so the answer depends only on
      // which key it was.
      bool canClose() override { return false; }
    } small(&wizard, u"Small", nullptr, WIZARD_NEXT | WIZARD_CANCEL | DECOR_TITLE | DECOR_CLOSE);
    small.addPage({0, 0, std::make_unique<FXQWizardVerticalItem>()});
    Listener user;
    // The code gets a name of its own in the capture, as a structured binding can't be captured
    // directly in every version of the language. The key is pressed from a timer because execute
    // doesn't return until the wizard is done.
    user.answer = [&, pressed = code](unsigned, unsigned, void*) { return key(pressed), 1; };
    app.addTimeout(&user, 1, 50);
    EXPECT_EQ(small.execute(PLACEMENT_OWNER), answer);
  }
}

}  // namespace

TEST_F(WizardTest, AFrameMayRunFromColourToColour) {
  FXTopWindow window(&app, u"Frame", DECOR_TITLE, {0, 0, 20, 100});
  auto* frame = new MyGradientFrame(&window, LAYOUT_FILL);
  frame->position(0, 0, 20, 100);
  // The frame is painted into an image of its own size, so the window needn't be opened to read a
  // colour.
  const auto redAt = [&](int y) {
    QImage image(20, 100, QImage::Format_ARGB32_Premultiplied);
    FXDC dc(image, FXRectangle{0, 0, 20, 100});
    frame->paint(dc, {0, 0, 20, 100});
    return image.pixelColor(10, y).red();
  };
  frame->setBackColor(fxColor(0, 0, 0));
  EXPECT_EQ(redAt(95), 0) << "flat";
  // Over 100 rows red runs from 0 to 200, so row 5 has about 10 and row 95 about 190. The limits
  // leave room for rounding.
  frame->setSecondColor(fxColor(200, 0, 0));
  EXPECT_LT(redAt(5), 20);
  EXPECT_GT(redAt(95), 180);
}
