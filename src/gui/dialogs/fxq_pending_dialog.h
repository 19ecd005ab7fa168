// What the user sees while changes are written to the disks: the running step, how much is done and how long it takes.
#pragma once

#include <memory>

#include "gui/dialogs/dialog_parts.h"
#include "platform/toolkit/fx_wstring.h"
#include "processor/progress.h"

class FXLabel;
class FXProgressBar;
class FXQMessageBoxImpl;
class FXQTextView;

/// GUI thread only; FXQProgressCommit brings the progress over from others. Cancel, Escape and the close box ask first.
class FXQPendingDialog : public FXDialogBox {
  FXDECLARE(FXQPendingDialog)

 public:
  enum { ID_ANSWER = 81, ID_APPEAR = 85 };

  FXQPendingDialog();
  explicit FXQPendingDialog(FXWindow* owner);
  ~FXQPendingDialog() override;

  /// Holds all input back at once, and comes into view after half a second: most commits are done by then.
  void open();
  /// Comes into view now, without its own question: somebody else wants to ask something over it.
  void makeRoom();
  void close();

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
  /// The open question whether to stop, or null.
  FXQMessageBoxImpl* getQuestion() const { return question_.get(); }

  int getDefaultWidth() override;

  long onCmdCancel(FXObject*, FXSelector, void*);
  long onCmdAnswer(FXObject*, FXSelector, void*);
  long onAnswer(FXObject*, FXSelector, void*);
  long onAppear(FXObject*, FXSelector, void*);

 private:
  void closeQuestion();
  void showEstimate(std::uint64_t secondsLeft);

  FXButton* cancelButton_ = nullptr;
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
