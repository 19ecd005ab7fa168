/*
 * Shows a picture with the progress dialog's widgets over its lower edge, and takes its size from
 * the picture. Without one, size, layout and painting are the dialog's.
 */
#include "gui/frame/fxq_splash_dialog.h"

#include "platform/toolkit/fx_dc.h"

FXIMPLEMENT_ABSTRACT(FXQSplashDialog, FXQProgressDialog, {})

FXQSplashDialog::FXQSplashDialog(FXWindow* owner, Common::WStringView title, const FXImage* image)
    : FXQProgressDialog(owner, title, 0, 0), image_(image) {}

void FXQSplashDialog::create() {
  // Before the dialog's create(), which may ask for the default size and so for the picture's.
  if (!image_) image_ = getApp()->loadImage("splash");
  FXQProgressDialog::create();
}

int FXQSplashDialog::getDefaultWidth() { return image_ ? image_->getWidth() : FXQProgressDialog::getDefaultWidth(); }

int FXQSplashDialog::getDefaultHeight(int width) {
  return image_ ? image_->getHeight() : FXQProgressDialog::getDefaultHeight(width);
}

void FXQSplashDialog::layout() {
  if (!image_) return FXQProgressDialog::layout();
  FXWindow::layout();
  const int height = getFirst()->getDefaultHeight(getWidth());
  // In a window 300 high, a frame that needs 40 goes to y 260.
  getFirst()->position(0, getHeight() - height, getWidth(), height);
}

void FXQSplashDialog::paint(FXDC& dc, const FXRectangle& area) {
  image_ ? dc.drawImage(*image_, 0, 0) : FXQProgressDialog::paint(dc, area);
}
