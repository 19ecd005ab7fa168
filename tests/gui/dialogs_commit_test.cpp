// The window over a running commit.
#include <thread>

#include "gui/dialogs/fxq_progress_commit.h"
#include "gui/dialogs_test.h"
#include "platform/toolkit/fx_progress_bar.h"

namespace {

// Runs the window of a commit without an engine: tests feed progress to the commit, post commands
// to the dialog or press keys as a user would. The handler makes the dialog in showDialog() and
// takes it away in closeDialog(), while run() does both around a function. Outside of that
// getDialog() may be null, so dialog() and overall() need a dialog that is open. It appears with a
// delay, which is why tests wait for shown() before they send keys.
class CommitDialogTest : public DialogsTest {
 protected:
  using State = Processor::ProgressState;

  FXQPendingDialog* dialog() const { return handler->getDialog(); }
  std::uint32_t overall() const { return findBar(*dialog())->getProgress(); }
  // Goes through the children and all below them and keeps the last bar it meets, which overall()
  // takes for that of the whole commit. The order of the children therefore matters. Null if there
  // is no bar.
  static FXProgressBar* findBar(const FXWindow& window) {
    FXProgressBar* last = nullptr;
    for (FXWindow* child : window.children()) {
      if (auto* bar = dynamic_cast<FXProgressBar*>(child)) last = bar;
      if (FXProgressBar* inside = findBar(*child)) last = inside;
    }
    return last;
  }

  Processor::CountedPtr<Processor::CommitImpl> commit = Processor::makeCounted<Processor::CommitImpl>();
  Processor::CountedPtr<FXQProgressCommit> handler = Processor::makeCounted<FXQProgressCommit>(&app, commit);
};

TEST_F(CommitDialogTest, HoldsInputBackAtOnceAndAppearsLaterOrWithAQuestion) {
  handler->showDialog();
  EXPECT_EQ(app.getModalWindow(), dialog());
  EXPECT_FALSE(dialog()->shown());

  // A question brings the hidden dialog up without the usual delay and belongs to it. The step
  // runs while show() is still waiting for its answer.
  answer([] { return FXQMessageBox::show({.flags = FXQMessageBox::kindError}); }, {[this] {
           EXPECT_TRUE(dialog()->shown());
           EXPECT_EQ(app.getModalWindow()->getOwner(), dialog());
           press(Qt::Key_Return);
         }});
  handler->closeDialog();
  EXPECT_EQ(app.getModalWindow(), nullptr);

  handler->showDialog();
  waitFor([this] { return dialog()->shown(); });
}

TEST_F(CommitDialogTest, CancelAsksFirstAndEnterGoesOn) {
  handler->showDialog();
  waitFor([this] { return dialog()->shown(); });
  pump();
  key(Qt::Key_Return);
  EXPECT_EQ(dialog()->getQuestion(), nullptr) << "a key that was meant for Proceed";
  key(Qt::Key_Escape);
  ASSERT_NE(dialog()->getQuestion(), nullptr);
  EXPECT_EQ(app.getModalWindow(), dialog()->getQuestion());
  // Enter picks the answer that lets the commit go on; it takes Alt+Y, further below, to cancel
  // it.
  key(Qt::Key_Return);
  EXPECT_EQ(dialog()->getQuestion(), nullptr);
  EXPECT_FALSE(commit->isCancelled());

  QWidget* frame = dialog()->widget();
  frame->close();  // the close box
  pump();
  ASSERT_NE(dialog()->getQuestion(), nullptr);
  key(Qt::Key_Y, Qt::AltModifier);
  EXPECT_TRUE(commit->isCancelled());
  EXPECT_TRUE(dialog()->shown());
  key(Qt::Key_Escape);  // once is enough
  EXPECT_EQ(dialog()->getQuestion(), nullptr);
}

TEST_F(CommitDialogTest, ACommitMayEndWhileItsQuestionIsOpen) {
  FXTopWindow main(&app, u"Main", DECOR_TITLE, {0, 0, 300, 200});
  Listener pressed;
  auto* button = new FXButton(&main, u"Press", nullptr, &pressed, 1);
  main.create();
  main.show(PLACEMENT_SCREEN);
  handler->run([&] {
    // The engine's thread goes on while the user thinks.
    app.executeChore([&] {
      dialog()->makeRoom();
      pump();
      key(Qt::Key_Escape);
      EXPECT_NE(dialog()->getQuestion(), nullptr);
    });
  });
  // The chore left the question open, so run() has to take down both windows when its function
  // returns.
  EXPECT_EQ(dialog(), nullptr);
  EXPECT_EQ(app.getModalWindow(), nullptr);
  // A modal window left behind would keep this click from the button.
  click(*button);
  EXPECT_EQ(pressed.commands(), 1);

  // The dialog goes away on an exception too, and the exception still reaches the caller.
  EXPECT_THROW(handler->run([] { throw std::runtime_error("x"); }), std::runtime_error);
  EXPECT_EQ(app.getModalWindow(), nullptr);
}

TEST_F(CommitDialogTest, ProgressComesFromAnyThread) {
  commit->addListener(handler);
  handler->showDialog();
  State total;
  total.flags = State::hasOverallTotal;
  total.overallTotal = 4000;
  commit->setProgress(total);
  std::vector<std::thread> threads;
  std::atomic<std::uint32_t> done = 0;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] {
      for (int n = 0; n < 500; ++n) {
        State state;
        // The flags say which fields count. These states don't mention the total, so the 4000 sent
        // before stays in force.
        state.flags = State::hasText | State::hasValue;
        state.text = u"Working";
        // Four threads with 500 reports each use the values 1 to 2000 once, though they may arrive
        // out of order.
        state.value = ++done;
        commit->setProgress(state);
      }
    });
  }
  // Pumping before the join lets reports be handled while others may still be coming in.
  pump();
  for (std::thread& thread : threads) thread.join();
  State last;
  last.flags = State::hasOverallValue;
  last.overallValue = 3999;
  commit->setProgress(last);
  waitFor([this] { return overall() == 3999; });

  handler->closeDialog();
  commit->setProgress(last);  // nobody shows it any more
  pump();
  commit->removeListener(handler.get());
}

TEST_F(CommitDialogTest, OtherThreadsDriveItByCommands) {
  handler->showDialog();
  std::atomic<bool> sent = false;
  std::thread thread([&] {
    FXQPendingDialog::sendText(dialog(), u"Copying");
    FXQPendingDialog::postOverallTotal(dialog(), 500);
    FXQPendingDialog::postOverallValue(dialog(), 250);
    FXQPendingDialog::postEnableCancel(dialog(), false);
    sent = true;
  });
  FXButton* cancel = findButton(*dialog(), u"Cancel");
  // That the commands are sent doesn't mean they have been handled. Disabling Cancel is the last
  // of them, so its effect shows that the bar's numbers have arrived too.
  waitFor([&] { return sent && !cancel->isEnabled(); });
  thread.join();
  EXPECT_EQ(std::pair(overall(), findBar(*dialog())->getTotal()), std::pair(250u, 500u));
  handler->closeDialog();
}

TEST_F(CommitDialogTest, ADialogMayHaveNoCancelButton) {
  struct Plain : FXQPendingDialog {
    using FXQPendingDialog::FXQPendingDialog;
    void createButtons(FXQButtonRow&) override {}
  } plain(app.getRootWindow());
  plain.open();
  waitFor([&] { return plain.shown(); });
  // There is no Cancel button to enable here, and the command has to cope with that.
  FXQPendingDialog::postEnableCancel(&plain, true);
  pump();
  key(Qt::Key_Escape);
  EXPECT_NE(plain.getQuestion(), nullptr);
}

}  // namespace
