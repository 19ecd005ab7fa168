// Toolbars in a panel: their looks, and how they move where they have no room.
#include "gui/views/fxq_explorer_toolbar.h"

#include "gui/app_test.h"
#include "gui/open_menu.h"
#include "platform/toolkit/fx_group_box.h"
#include "platform/toolkit/fx_image.h"
#include "toolkit/listener.h"

using Panel = FXQExplorerToolbarPanel;

// A toolbar too wide for its window has to stay usable, and its look has to follow what the user
// picks. Strip puts a panel, a toolbar and its buttons into a window 200 wide; clicks and keys are
// sent to them, and target records the commands that the buttons send. The checks then look at
// where the strip stands, which arrows show, and what texts, icons and widths the buttons have.
class ExplorerToolbar : public AppTestOf<FXQuorvexApp> {
 protected:
  struct Strip {
    explicit Strip(FXComposite* parent, std::uint32_t options = LAYOUT_FILL_X) : panel(new Panel(parent, options)) {}

    Panel* panel;
    // Members are initialised in the order of their declaration, so panel has to stay above: it is
    // the parent here.
    FXQExplorerToolbar* toolbar = new FXQExplorerToolbar(panel, 0, 0, 0);
    std::vector<FXQExplorerButton*> buttons;
  };

  void addButtons(Strip& strip, int count) {
    const FXQExplorerButton::Icons icons = {app.loadIcon("copy"), app.loadIcon("disk"), app.loadIcon("disk_48")};
    for (int i = 0; i < count; ++i) {
      strip.buttons.push_back(new FXQExplorerButton(strip.toolbar, u"⎂Copy", icons, &target, i + 1));
    }
  }

  // Declared ahead of window, and so destroyed after it: the buttons were given its address.
  Listener target;
  FXTopWindow window{&app, u"Toolbars", DECOR_TITLE, {0, 0, 200, 200}};
};

TEST_F(ExplorerToolbar, MovesWhatHasNoRoom) {
  Strip strip(&window);
  addButtons(strip, 5);
  open(window);
  FXWindow *left = strip.panel->children()[0], *right = strip.panel->children()[1];
  const int hidden = strip.toolbar->getDefaultWidth() - strip.panel->getWidth();
  ASSERT_GT(hidden, 0);
  EXPECT_FALSE(left->shown());
  const auto pressUntilGone = [&](const FXWindow& arrow) {
    int presses = 0;
    for (; arrow.shown() && presses < 100; ++presses) click(arrow);
    return presses;
  };
  // A click moves the strip by 20, and the last one just by what is left, so the count is rounded
  // up: with 45 hidden, (45 + 19) / 20 = 3 clicks, to 20, 40 and 45.
  EXPECT_EQ(pressUntilGone(*right), (hidden + 19) / 20);
  EXPECT_EQ(strip.panel->getStripOffset(), -hidden);
  pressUntilGone(*left);
  EXPECT_EQ(strip.panel->getStripOffset(), 0);

  // The focus brings buttons into view, in front of the arrow that would lie over them.
  strip.buttons[0]->setFocus();
  pump();
  key(Qt::Key_Tab);
  key(Qt::Key_Tab);
  const FXQExplorerButton& third = *strip.buttons[2];
  ASSERT_TRUE(third.hasFocus());
  // Button positions count from the toolbar, whose x moves with the strip; the sum is in the
  // panel's coordinates, like the arrow's.
  EXPECT_LE(strip.toolbar->getX() + third.getX() + third.getWidth(), right->getX());
  key(Qt::Key_Space);
  EXPECT_EQ(std::ranges::count(target.heard, std::pair(unsigned{SEL_COMMAND}, 3u)), 1);

  window.resize(strip.toolbar->getDefaultWidth() + 50, 200);
  pump();
  EXPECT_EQ(strip.panel->getStripOffset(), 0);
  EXPECT_FALSE(left->shown() || right->shown());
}

TEST_F(ExplorerToolbar, ChangesItsLookByMouseAndKeyboard) {
  Strip strip(&window), without(&window, LAYOUT_FILL_X | TOOLBARPANEL_NO_MENU);
  addButtons(strip, 1);
  addButtons(without, 1);
  strip.toolbar->setName(u"Edit");
  FXQExplorerButton& button = *strip.buttons[0];
  open(window);
  EXPECT_EQ(button.getText(), u"");
  EXPECT_EQ(button.accessibleName(), u"Copy");
  EXPECT_EQ(button.getTipText(), u"Copy");
  EXPECT_EQ(button.getIcon()->getWidth(), 48);

  TestMouse::click(button, 5, 5, Qt::RightButton);
  pump();
  chooseInMenu(u"Small icons", window);
  EXPECT_EQ(button.getIcon(), app.loadIcon("copy"));
  button.setFocus();
  pump();
  key(Qt::Key_Menu);
  chooseInMenu(u"Show texts", window);
  EXPECT_EQ(button.getText(), u"Copy");
  EXPECT_EQ(button.getTipText(), u"");
  // Two pixels from the right edge, past the single button, so that the panel itself gets the
  // click.
  TestMouse::click(*strip.panel, strip.panel->getWidth() - 2, 5, Qt::RightButton);
  pump();
  chooseInMenu(u"Edit", window);
  EXPECT_FALSE(strip.toolbar->shown());

  TestMouse::click(*without.buttons[0], 5, 5, Qt::RightButton);
  pump();
  EXPECT_EQ(QApplication::activePopupWidget(), nullptr);

  // The next window looks the same.
  FXTopWindow next(&app, u"Toolbars", DECOR_TITLE, {0, 0, 200, 200});
  Strip again(&next);
  next.create();
  // The small icons and the texts chosen above, taken over by a panel made later in another
  // window.
  EXPECT_EQ(again.panel->getViewMode(), 1 | Panel::showsLabels);
}

TEST_F(ExplorerToolbar, MakesItsButtonsEquallyWide) {
  Strip strip(&window);
  const FXQExplorerButton::Icons none{};
  const auto add = [&](Common::WStringView text, std::uint32_t optionsEx) {
    return new FXQExplorerButton(strip.toolbar, text, none, &target, 1, FRAME_RAISED, optionsEx);
  };
  strip.panel->setViewMode(Panel::showsLabels | 1);
  const FXWindow *small = add(u"A", FXQExplorerButton::WRAPS_TEXT),
                 *wrapped = add(u"A text of many short words", FXQExplorerButton::WRAPS_TEXT);
  auto* line = new FXVerticalSeparator(strip.toolbar, 0, {}, 2);
  open(window);
  // The long text is wrapped at 100, and the short one takes over that width; the separator isn't
  // stretched with them.
  EXPECT_EQ(wrapped->getWidth(), 100);
  EXPECT_EQ(small->getWidth(), 100);
  EXPECT_EQ(line->getWidth(), 5);
  EXPECT_GT(wrapped->getHeight(), 2 * app.getStockFont(FXFONT_NORMAL)->getFontHeight());
}
