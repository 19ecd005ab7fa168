// What the user sees while changes are written to the disks: the running step, how much is done and how long it takes.
#pragma once

#include <memory>

#include "gui/dialogs/dialog_parts.h"
#include "platform/toolkit/fx_wstring.h"
#include "processor/progress.h"

class FXCheckButton;
class FXLabel;
class FXProgressBar;
class FXQMessageBoxImpl;
class FXQTextView;

enum FXQPendingDialogOption : std::uint32_t {
  PENDING_NO_ESTIMATE = 0x08000000,
  PENDING_OPTION_CHECK = 0x10000000,  // a choice below the bars; optionChanged() hears of it
  PENDING_HELP = 0x20000000,
  PENDING_CLOSE = 0x40000000  // a button that ends the dialog's modal loop with 0, as the close box then does
};

/// GUI thread only, but for send… and post…; FXQProgressCommit brings the progress over from others. Cancel, Escape and
/// the close box ask first.
class FXQPendingDialog : public FXDialogBox {
  FXDECLARE(FXQPendingDialog)

 public:
  enum {
    ID_TEXT = 72,  // data: const FXWString*, mark-up
    ID_CURRENT = 73,
    ID_TOTAL = 74,
    ID_SUBTEXT = 75,  // const FXWString*
    ID_STATE = 76,
    ID_OVERALL_VALUE = 77,
    ID_OVERALL_TOTAL = 78,
    ID_ELAPSED = 79,
    ID_ENABLE_CANCEL = 80,
    ID_ANSWER = 81,
    ID_CLEAR_ESTIMATE = 82,
    ID_CLOSE = 83,
    ID_OPTION = 84,
    ID_APPEAR = 85
  };

  FXQPendingDialog();
  explicit FXQPendingDialog(FXWindow* owner, std::uint32_t options = 0);
  ~FXQPendingDialog() override;

  /// Holds all input back at once, and comes into view after half a second: most commits are done by then.
  void open();
  /// Comes into view now, without its own question: somebody else wants to ask something over it.
  void makeRoom();
  void close();

  // From any thread, while the dialog is there. A text is shown when this comes back, a number soon, and on the
  // GUI thread at once.
  static void sendText(FXQPendingDialog* dialog, const FXWString& markup) { send(dialog, ID_TEXT, markup); }
  static void sendSubText(FXQPendingDialog* dialog, const FXWString& text) { send(dialog, ID_SUBTEXT, text); }
  static void postCurrent(FXQPendingDialog* dialog, std::uint32_t value) { post(dialog, ID_CURRENT, value); }
  static void postTotal(FXQPendingDialog* dialog, std::uint32_t value) { post(dialog, ID_TOTAL, value); }
  static void postState(FXQPendingDialog* dialog, std::uint32_t value) { post(dialog, ID_STATE, value); }
  static void postOverallValue(FXQPendingDialog* dialog, std::uint32_t value) { post(dialog, ID_OVERALL_VALUE, value); }
  static void postOverallTotal(FXQPendingDialog* dialog, std::uint32_t value) { post(dialog, ID_OVERALL_TOTAL, value); }
  static void postElapsed(FXQPendingDialog* dialog, std::uint32_t seconds) { post(dialog, ID_ELAPSED, seconds); }
  static void postEnableCancel(FXQPendingDialog* dialog, bool enable) { post(dialog, ID_ENABLE_CANCEL, enable); }

  /// Takes over what the record names.
  void showProgress(const Processor::ProgressState& state);
  void setText(Common::WStringView markup);
  void setSubText(Common::WStringView text);
  void enableCancel(bool enable);
  virtual void setOverallProgress(std::uint32_t value);
  /// Works out the time left from the seconds that have passed.
  virtual void updateEstimate(std::uint64_t elapsed);

  /// The user has confirmed it.
  virtual void cancel() { cancelled_ = true; }
  bool isCancelled() const { return cancelled_; }
  virtual void optionChanged(FXObject*, FXSelector, void*) {}
  /// Behind the picture at the side.
  void setBannerColor(FXColor color);
  /// The open question whether to stop, or null.
  FXQMessageBoxImpl* getQuestion() const { return question_.get(); }

  void create() override;
  int getDefaultWidth() override;

  long onKeyPress(FXObject*, FXSelector, void*);
  long onClose(FXObject*, FXSelector, void*);
  long onCommand(FXObject*, FXSelector, void*);
  long onPosted(FXObject*, FXSelector, void*);
  long onCmdOption(FXObject*, FXSelector, void*);
  long onCmdCancel(FXObject*, FXSelector, void*);
  long onCmdAnswer(FXObject*, FXSelector, void*);
  long onAnswer(FXObject*, FXSelector, void*);
  long onAppear(FXObject*, FXSelector, void*);

 protected:
  /// Called once, before anything is shown.
  virtual void createContents();
  virtual void createButtons(FXQButtonRow& row);
  virtual void closeQuestion();
  /// Not each time when it goes up.
  virtual void showEstimate(std::uint64_t secondsLeft);

 private:
  static void send(FXQPendingDialog* dialog, unsigned command, const FXWString& text);
  static void post(FXQPendingDialog* dialog, unsigned command, std::uint32_t value);
  void needContents() {
    if (!text_ && getApp()) createContents();
  }

  FXButton* cancelButton_ = nullptr;
  FXCheckButton* option_ = nullptr;
  FXLabel* banner_ = nullptr;
  FXColor bannerColor_ = 0;  // none: the dialog's own
  FXQTextView* text_ = nullptr;
  FXLabel *subText_ = nullptr, *estimate_ = nullptr;
  FXProgressBar *operationBar_ = nullptr, *overallBar_ = nullptr;
  std::unique_ptr<FXQMessageBoxImpl> question_;
  std::uint64_t start_ = 0;         // milliseconds; 0 before the first progress
  std::uint64_t estimateTime_ = 0;  // when the time left was shown last
  std::uint64_t secondsLeft_ = 0;
  bool cancelled_ = false;
  bool stopping_ = false;
};
