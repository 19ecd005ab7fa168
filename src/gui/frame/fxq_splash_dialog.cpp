#include "gui/frame/fxq_splash_dialog.h"

#include "platform/toolkit/fx_dc.h"

FXIMPLEMENT_ABSTRACT(FXQSplashDialog, FXQProgressDialog, {})

FXQSplashDialog::FXQSplashDialog(FXWindow* owner, Common::WStringView title, const FXImage& image)
    : FXQProgressDialog(owner, title, 0, image.getWidth()), image_(image) {}

int FXQSplashDialog::getDefaultHeight(int) { return image_.getHeight(); }

void FXQSplashDialog::layout() {
  FXWindow::layout();
  const int height = getFirst()->getDefaultHeight(getWidth());
  getFirst()->position(0, getHeight() - height, getWidth(), height);
}

void FXQSplashDialog::paint(FXDC& dc, const FXRectangle&) { dc.drawImage(image_, 0, 0); }
