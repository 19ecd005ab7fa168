// Marked-up texts in real windows: links, selection and scrolling by mouse and keyboard.
#include "gui/text/fxq_text_view.h"

#include "gui/text/fxq_text_layout.h"
#include "platform/linux/linux_layer.h"
#include "platform/toolkit/fx_button.h"
#include "platform/toolkit/fx_dialog_box.h"
#include "platform/toolkit/fx_packer.h"
#include "toolkit/listener.h"
#include "toolkit/window_test.h"

namespace {

/// Takes the links that the test wants it to take.
class Target : public FXId {
  // The target map routes only SEL_COMMAND with ID_TEXT to onLink. A view has to be given this id
  // along with the target, or its links are not recorded here.
  FXDECLARE(Target)

 public:
  static constexpr unsigned ID_TEXT = 100;
  std::vector<std::string> links;
  // This is the answer that onLink gives the view. With false the link is still recorded, but the
  // view goes on to what it can do itself: run a verb, jump to an anchor or ask the system.
  bool takes = true;

  long onLink(FXObject*, FXSelector, void* data) {
    // The text is converted into a string of its own at once, so the recorded link doesn't depend
    // on how long the view keeps data.
    links.push_back(Common::toUtf8(static_cast<const char16_t*>(data)));
    return takes;
  }
};
constexpr FXMapEntry targetMap[] = {fxMap<&Target::onLink>(SEL_COMMAND, Target::ID_TEXT)};
FXIMPLEMENT(Target, FXId, targetMap)

struct RecordingLayer : LinuxLayer {
  std::vector<std::string> opened;
  // Recording in place of opening lets a test follow web links without starting another program.
  std::uint32_t ShellExecuteW(const char16_t* link) override {
    opened.push_back(Common::toUtf8(link));
    return 0;
  }
};

}  // namespace

// The fixture puts one selectable view in a window of 400 by 200, with Target as the listener for
// its links. Members are destroyed in reverse order, so target outlives the window and view that
// refer to it. The view is made with new as a child of the window, and the fixture doesn't delete
// it itself.
class TextView : public WindowTest {
 protected:
  Target target;
  FXTopWindow window{&app, u"Texts", DECOR_TITLE, {0, 0, 400, 200}};
  FXQTextView* view = new FXQTextView(&window, &target, Target::ID_TEXT, LAYOUT_FILL | TEXTVIEW_SELECTABLE);

  // The text is set before the window is opened. A test may call this a second time to go on with
  // another text in the same window.
  void show(Common::WStringView text) {
    view->setText(text);
    open(window);
  }
  /// The middle of a link, in the window.
  QPoint middleOf(int link) {
    // Links are counted from 0 in the order of the text, and the accessible items follow the same
    // count, so one index serves both.
    const FXAccessibleItem item = view->accessibleItem(link);
    return {item.x + item.width / 2, item.y + item.height / 2};
  }
  void clickLink(int link) {
    TestMouse::click(*view, middleOf(link).x(), middleOf(link).y());
    // The click's events have to be worked off before a test looks at what the target heard.
    pump();
  }
};

TEST_F(TextView, FollowsLinksByMouseKeyboardAndScreenReader) {
  RecordingLayer system;
  // The replacement is declared after the layer it refers to, so it ends before that layer does.
  const Windows::LayerNT::Replace replace(system);
  show(
      u"Close the <a href=\"programs\">programs</a>, read <a href=\"https://example.org/\">more</a> or run "
      u"<a href=\"execute:///bin/sh\">this</a>.");
  ASSERT_EQ(view->accessibleItemCount(), 3);
  EXPECT_EQ(view->accessibleItem(1).text, u"more");

  clickLink(0);
  EXPECT_EQ(target.links, std::vector<std::string>{"programs"});

  target.takes = false;
  clickLink(1);
  // Comparing the whole list also shows that "programs", which the target took, was not handed to
  // the system.
  EXPECT_EQ(system.opened, std::vector<std::string>{"https://example.org/"});
  EXPECT_FALSE(view->openLink(u"execute:///bin/sh")) << "only a text of the program's own may run something";

  // The record is emptied so that the counts below start at zero, whatever the refused links have
  // left in it.
  target.links.clear();
  target.takes = true;
  view->setFocus();
  pump();
  key(Qt::Key_Tab);
  // The first Tab comes to link 0 and the second to link 1, which Return then follows.
  key(Qt::Key_Tab);
  key(Qt::Key_Return);
  EXPECT_EQ(target.links, std::vector<std::string>{"https://example.org/"});
  key(Qt::Key_Backtab, Qt::ShiftModifier);
  key(Qt::Key_Return);
  EXPECT_EQ(target.links.back(), "programs");
  // From link 0 the three steps lead to 1, 2 and 0 again. Return then adds the third entry since
  // the list was cleared.
  for (int i = 0; i < 3; ++i) key(Qt::Key_Tab);
  key(Qt::Key_Return);
  EXPECT_EQ(target.links.size(), 3u);
  EXPECT_EQ(target.links.back(), "programs") << "behind the last one it is the first one's turn again";
  view->accessiblePress(2);
  EXPECT_EQ(target.links.back(), "execute:///bin/sh");

  // A drag that ends on a link selects, and follows nothing.
  target.links.clear();
  // The press is near the left edge, on the height of the first link, and the release is in the
  // middle of that link. Only the press keeps this from being a click on it.
  TestMouse::press(*view, 6, middleOf(0).y());
  TestMouse::move(*view, middleOf(0).x(), middleOf(0).y());
  TestMouse::release(*view, middleOf(0).x(), middleOf(0).y());
  pump();
  EXPECT_TRUE(target.links.empty());
  EXPECT_TRUE(view->textLayout()->hasSelection());
}

TEST_F(TextView, LinksAreReachedByTabAndKeepEnterFromTheDefaultButton) {
  // The target refuses the links on purpose. Even then Return must not fall through to the
  // dialog's default button, which the count of 0 commands shows at the end.
  target.takes = false;
  Listener pressed;
  FXDialogBox dialog(&app, u"Texts", DECOR_TITLE);
  auto* text = new FXQTextView(&dialog, &target, Target::ID_TEXT, LAYOUT_FILL_X);
  new FXButton(&dialog, u"Go on", nullptr, &pressed, 1, FRAME_RAISED | BUTTON_DEFAULT | BUTTON_INITIAL);
  text->setText(u"<a href=\"one\">nobody</a> takes <a href=\"two\">these</a>");
  open(dialog);
  // The button has the focus at first, so Tab goes round to the text and comes in at its first
  // link.
  key(Qt::Key_Tab);
  key(Qt::Key_Return);
  EXPECT_EQ(target.links, std::vector<std::string>{"one"});
  // The first step back leaves the text from its first link and reaches the button. The second
  // comes into the text from behind, so it stops at the last link, "two".
  key(Qt::Key_Backtab, Qt::ShiftModifier);
  key(Qt::Key_Backtab, Qt::ShiftModifier);
  key(Qt::Key_Return);
  EXPECT_EQ(target.links.back(), "two");
  EXPECT_EQ(pressed.commands(), 0);

  text->setText(u"<hotkey>T</hotkey>hese <a href=\"three\">links</a>");
  pump();
  key(Qt::Key_T, Qt::AltModifier);
  EXPECT_TRUE(text->hasFocus());
}

TEST_F(TextView, KeysGoOnFromTheBlockUnderThePointer) {
  Common::WString rows;
  for (const Common::WStringView name : {u"one", u"two", u"three", u"four"}) {
    const Common::WString row(name);
    // Each link encloses a whole cell, so the rows are links 0 to 3, and "three", at which the
    // pointer is put, has index 2.
    rows += u"<tr><a href=" + row + u" format=flat><td>" + row + u"</td></a></tr>";
  }
  show(u"<table>" + rows + u"</table>");
  const struct {
    Qt::Key key;
    Qt::KeyboardModifiers modifiers;
    std::string link;
  } cases[] = {
      {Qt::Key_Tab, {}, "four"},
      {Qt::Key_Backtab, Qt::ShiftModifier, "two"},
      {Qt::Key_Down, {}, "four"},
      {Qt::Key_Up, {}, "two"},
  };
  view->setFocus();
  pump();
  const auto pointAtThree = [this] {
    // Without this the keys would go on from the link that the round before has left focused, and
    // not from the pointer.
    view->textLayout()->setFocusedLink(-1);
    // The pointer still rests on "three" from the last round. Moving it away first makes the next
    // move a real arrival there.
    TestMouse::move(*view, 300, 150);
    TestMouse::move(*view, middleOf(2).x(), middleOf(2).y());
    pump();
  };
  for (const auto& expected : cases) {
    pointAtThree();
    key(expected.key, expected.modifiers);
    key(Qt::Key_Return);
    // This has to be an ASSERT, as back() on an empty vector is undefined.
    ASSERT_FALSE(target.links.empty());
    EXPECT_EQ(target.links.back(), expected.link);
  }

  // With no link focused, Return follows the one under the pointer without any step before it.
  pointAtThree();
  key(Qt::Key_Return);
  EXPECT_EQ(target.links.back(), "three");

  pointAtThree();
  // Coming in by false is coming in forwards, so the first link gets the focus although the
  // pointer is on "three".
  view->tabbedInto(false);
  key(Qt::Key_Return);
  EXPECT_EQ(target.links.back(), "one") << "the keys come in at the edge";

  // Fifty empty lines make the text higher than the window. Coming in then focuses no link yet:
  // had it already chosen "one", the Tab below would lead on to "two".
  show(u"<table>" + rows + u"</table>" + Common::WString(50, u'\n'));
  pointAtThree();
  view->tabbedInto(false);
  key(Qt::Key_Tab);
  key(Qt::Key_Return);
  EXPECT_EQ(target.links.back(), "one") << "also in a long text, which is to be read first";
}

TEST_F(TextView, LetsALinkReplaceItsOwnText) {
  struct Replacing : Target {
    FXQTextView* view = nullptr;
    long handle(FXObject* sender, FXSelector selector, void* data) override {
      if (fxSelectorType(selector) != SEL_COMMAND) return 0;
      // The text is replaced before the link is handed on, so data must still be readable when the
      // text it came from is gone.
      view->setText(u"other");
      return FXId::handle(sender, selector, data);
    }
  } replacing;
  replacing.view = view;
  view->setTarget(&replacing);
  // The link is too long for a string's built-in buffer. If it were not kept during the call, its
  // characters would lie in freed memory instead of surviving by chance.
  show(u"<a href=\"a link that is long enough for the heap\">x</a>");
  clickLink(0);
  EXPECT_EQ(view->getText(), u"other");
}

TEST_F(TextView, LetsAVerbEndItsWindow) {
  struct Verb : Processor::VerbHandler {
    // The verb refers to the fixture's own pointer, so that the test can see from outside that the
    // view is gone.
    explicit Verb(FXQTextView*& text) : view(text) {}
    int execute(const Processor::String&) override {
      // The pointer is cleared before the delete runs. The verb belongs to the layout of the view
      // being deleted, so nothing after this line may use a member.
      delete std::exchange(view, nullptr);
      return 0;
    }
    FXQTextView*& view;
  };
  // A refusing target lets the link get as far as the verb.
  target.takes = false;
  view->textLayout()->addVerb("close", std::make_unique<Verb>(view));
  // The anchor has the same name as the verb. If the view looked for a place after running the
  // verb, it would do so in a deleted object.
  show(u"<a href=close>x</a> <anchor id=close>there is a place of this name</anchor>");
  view->accessiblePress(0);
  EXPECT_FALSE(view);
}

TEST_F(TextView, SelectsAndCopies) {
  show(u"One <b>two</b> three\n<table><tr><td>four</td><td>five</td></tr></table>");
  view->setFocus();
  pump();
  key(Qt::Key_A, Qt::ControlModifier);
  key(Qt::Key_C, Qt::ControlModifier);
  EXPECT_EQ(QGuiApplication::clipboard()->text().toStdString(), "One two three\nfour five");

  // The range is counted in characters without the markup: "One " takes 0 to 3 and "two" 4 to 6,
  // with 7 as the end behind it.
  const FXRectangle two = *view->textLayout()->rangeBounds(4, 7);
  // The bounds are those of the layout, which starts 4 pixels inside the view on each side, so the
  // margin is added to reach the middle of the word.
  const QPoint at(two.x + 4 + two.w / 2, two.y + 4 + two.h / 2);
  QTest::mouseDClick(TestMouse::frame(*view), Qt::LeftButton, {}, TestMouse::place(*view, at.x(), at.y()));
  pump();
  key(Qt::Key_Insert, Qt::ControlModifier);
  EXPECT_EQ(QGuiApplication::clipboard()->text().toStdString(), "two");
}

TEST_F(TextView, ScrollsAndJumpsToAnchors) {
  Common::WString text = u"<a href=\"end\">to the end</a>\n";
  for (int i = 0; i < 100; ++i) text += u"line\n";
  // The target has to refuse the links, or the view wouldn't look for anchors of their names.
  target.takes = false;
  show(text + u"<anchor id=end>end</anchor> <a href=gone>x</a><div visible=false><anchor id=gone>y</anchor></div>");
  EXPECT_TRUE(view->verticalScrollBar()->shown());
  EXPECT_FALSE(view->horizontalScrollBar()->shown());
  view->setFocus();
  pump();
  key(Qt::Key_Down);
  // The position is that of the content against the viewport: 0 at the top, and negative once the
  // content has moved up.
  EXPECT_LT(view->getYPosition(), 0);
  key(Qt::Key_Home);
  EXPECT_EQ(view->getYPosition(), 0);
  // The release is given to the view directly, and an answer other than 0 means that it keeps the
  // key. It keeps those of a direction in which it can scroll, which here is only up and down.
  const auto keepsRelease = [this](std::uint32_t code) {
    FXEvent event;
    event.code = code;
    return view->handle(nullptr, fxSelector(SEL_KEYRELEASE, 0), &event) != 0;
  };
  EXPECT_TRUE(keepsRelease(KEY_Down));
  EXPECT_FALSE(keepsRelease(KEY_Left)) << "nothing to scroll there";
  clickLink(0);
  // The anchor is in the last line and can't be brought to the top, so the view stops at its
  // lowest position. With a viewport of 190 and a content of 1500, for instance, that would be
  // -1310.
  EXPECT_EQ(view->getYPosition(), view->getViewportHeight() - view->getContentHeight());
  // This link is in the last line too, so it can be clicked only because the jump before has
  // brought it into view. A position of 0 would mean that the hidden anchor was taken for the top.
  clickLink(1);
  EXPECT_LT(view->getYPosition(), 0) << "what is hidden can't be shown";

  view->setText(u"short");
  pump();
  EXPECT_FALSE(view->verticalScrollBar()->shown());
  EXPECT_EQ(view->getYPosition(), 0);
}

TEST_F(TextView, ScrollsLongTexts) {
  // Whole sentences are added until there are at least 65,536 characters, so no tag is cut in two.
  Common::WString text;
  while (text.size() < 64 * 1024) text += u"A <b>long</b> text with <a href=x>links</a> in it, and many, many lines; ";
  show(text);
  view->setFocus();
  pump();
  key(Qt::Key_Down);
  // One step is measured and not assumed, as its height depends on the font.
  const int line = view->getYPosition();
  EXPECT_LT(line, 0);
  for (int i = 1; i < 50; ++i) key(Qt::Key_Down);
  // One step and 49 more make 50. If a step were -16, the position would have to be -800, so no
  // step may be lost or rounded.
  EXPECT_EQ(view->getYPosition(), 50 * line);
}

TEST_F(TextView, BeginsWhereItsTextSays) {
  Common::WString text;
  for (int i = 0; i < 300; ++i) text += u"words ";
  // There are 1,800 characters before the table and as many behind it, so it is neither in view at
  // the top nor at the end of the content.
  view->setText(text + u"<table make-visible=true><tr><td>Begin here</td></tr></table>" + text);
  window.create();
  // Another width breaks the lines anew and moves the table, so a position worked out for the
  // first size would be wrong afterwards.
  window.resize(200, 200);  // the window gets its size in several steps
  open(window);
  // The sum is the table's place in the viewport: a target at 900 with a position of -850 is 50
  // pixels below its upper edge.
  const int y = view->textLayout()->getScrollTarget()->y + view->getYPosition();
  EXPECT_TRUE(y >= 0 && y < view->getViewportHeight()) << y;
}

TEST_F(TextView, HoldsButtonsThatRunVerbs) {
  /// Its text, and with it the button, is replaced while the button is pressed.
  struct Verb : Processor::VerbHandler {
    explicit Verb(FXQTextView* text) : view(text) {}
    int execute(const Processor::String&) override { return view->setText(u"gone"); }
    FXQTextView* view;
  };
  view->textLayout()->verbs().addVerb("again", std::make_unique<Verb>(view));
  show(
      u"Try <control class=button title=\"Once more\" verb=again></control> or "
      u"<control class=checkbox title=\"Nobody\" verb=unknown></control>"
      u"<div visible=false><control class=button title=Hidden verb=again></control></div>");
  std::vector<FXWindow*> controls;
  // The scroll bars are children of the view as well, so the controls are picked out by their
  // names.
  for (FXWindow* child : view->children()) {
    if (child->accessibleName() == u"Once more" || child->accessibleName() == u"Nobody") controls.push_back(child);
    EXPECT_FALSE(child->accessibleName() == u"Hidden" && child->shown()) << "the keys would reach it";
  }
  ASSERT_EQ(controls.size(), 2u);
  // The refresh brings the controls in line with their verbs. The one whose verb nobody knows is
  // disabled by then.
  app.forceRefresh();
  pump();
  EXPECT_TRUE(controls[0]->isEnabled());
  EXPECT_FALSE(controls[1]->isEnabled());
  click(*controls[0]);
  EXPECT_EQ(view->getText(), u"gone");
  EXPECT_EQ(view->children().size(), 2u) << "the scroll bars";
}

TEST_F(TextView, MakesRoomForWhatAVerbWritesOnItsButton) {
  struct Verb : Processor::VerbHandler {
    int execute(const Processor::String&) override { return 1; }
    // The verb's words are much longer than the "Go" for which the text was first laid out, so the
    // button has to grow afterwards.
    void update(Processor::VerbControl& control) override { control.setText(u"Stop the search now"); }
  };
  view->textLayout()->addVerb("search", std::make_unique<Verb>());
  show(u"<table><tr><td><control class=button title=Go verb=search/></td><td>beside</td></tr></table>");
  // Only the refresh lets the verb write on the button, so the placement must be looked at after
  // it.
  app.forceRefresh();
  pump();
  const FXQTextPlacement& shown = view->textLayout()->placement();
  // The button's right edge, x + w, may touch the left edge of the other frame but not go past it.
  EXPECT_LE(shown.objects[0].x + shown.objects[0].w, shown.frames[4].x);
}

TEST_F(TextView, RunsAVerbByTheTextOfItsControl) {
  struct Verb : Processor::VerbHandler {
    explicit Verb(int& count) : runs(count) {}
    int execute(const Processor::String&) override { return ++runs; }
    int& runs;
  };
  int runs = 0;
  target.takes = false;
  view->textLayout()->addVerb("again", std::make_unique<Verb>(runs));
  show(
      u"<table><tr height=90px><td><control class=checkbox valign=height verb=again>once "
      u"more</control></td></tr></table>"
      u"<control class=button verb=again/><control class=none>no link</control>");
  // Only the control that has a text and is shown as a checkbox counts as a link. The button has
  // no text, and the class none makes nothing that can be pressed.
  ASSERT_EQ(view->accessibleItemCount(), 1);
  clickLink(0);
  EXPECT_EQ(runs, 1);
  // With valign=height the control takes the height of its row, which the markup sets to 90
  // pixels.
  EXPECT_EQ(view->textLayout()->placement().objects[0].h, 90);
}

TEST_F(TextView, GivesItsLinksToWhoeverCarriesThem) {
  struct Verb : Processor::VerbHandler {
    explicit Verb(int& count) : runs(count) {}
    int execute(const Processor::String&) override { return ++runs; }
    int& runs;
  };
  int runs = 0;
  const auto carrier = Processor::makeCounted<Processor::VerbProcessorImpl>();
  carrier->addVerb("again", std::make_unique<Verb>(runs));
  // The fixture's target would take every link by default. That it hears nothing shows that the
  // carrier is asked first and its verb settles the matter.
  view->textLayout()->setVerbTarget(carrier);
  show(u"<a href=again>once more</a>");
  clickLink(0);
  EXPECT_EQ(runs, 1);
  EXPECT_TRUE(target.links.empty()) << "nobody else hears of it";
}

TEST_F(TextView, GoesOnInColumnsWhereItsWindowEnds) {
  Common::WString blocks;
  for (int i = 0; i < 30; ++i) blocks += u"<div>block</div>";
  show(u"<div vertical=true>" + blocks + u"</div>");
  EXPECT_FALSE(view->verticalScrollBar()->shown());
  EXPECT_LE(view->textLayout()->placement().height, view->getViewportHeight());
  EXPECT_FALSE(view->horizontalScrollBar()->shown());
  // Doubling four times makes 16 times 30, or 480 blocks. These are too many for the columns that
  // fit beside each other, so the view has to scroll sideways and still not downwards.
  for (int i = 0; i < 4; ++i) blocks += blocks;
  view->setText(u"<div vertical=true>" + blocks + u"</div>");
  pump();
  EXPECT_TRUE(view->horizontalScrollBar()->shown());
  EXPECT_FALSE(view->verticalScrollBar()->shown());
  EXPECT_EQ(view->getContentWidth(), view->textLayout()->placement().width + 8) << "with the margins";
}

TEST(TextViewByName, LivesWithoutAWindow) {
  // The object comes from its class record alone, without parent or layout. Setting a text must
  // then fail quietly, and asking for it must give an empty one.
  const std::unique_ptr<FXObject> made = FXQTextView::metaClass.make();
  auto& view = dynamic_cast<FXQTextView&>(*made);
  EXPECT_FALSE(view.setText(u"x"));
  EXPECT_EQ(view.getText(), u"");
  EXPECT_FALSE(view.canFocus());
}
