// The wait window of a program that has no other window yet.
#pragma once

#include "gui/frame/fxq_progress_dialog.h"

/// A picture, with what the program is busy with along its lower edge.
class FXQSplashDialog : public FXQProgressDialog {
  FXDECLARE(FXQSplashDialog)

 public:
  /// The picture must outlive the window. Without one it is the program's own, as far as there is any.
  FXQSplashDialog(FXWindow* owner, Common::WStringView title, const FXImage* image = nullptr);

  FXImage* createDefaultAnimation() override { return nullptr; }
  void create() override;
  int getDefaultWidth() override;
  int getDefaultHeight(int width = 0) override;
  void layout() override;
  void paint(FXDC& dc, const FXRectangle& area) override;

 private:
  const FXImage* image_;
};
