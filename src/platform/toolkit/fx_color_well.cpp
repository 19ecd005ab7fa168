/*
 * Shows a colour as a framed area and lets the user change it in a Qt colour dialog. A click opens
 * the dialog without waiting for it; its finished signal later brings the result back, and the
 * target hears of it only when the user accepted. dialog_ is set while the dialog is open and
 * decides where the focus goes. A colour set by the program through setRGBA() is repainted but not
 * told to the target.
 */
#include "platform/toolkit/fx_color_well.h"

#include <QColorDialog>

#include "platform/toolkit/fx_app.h"
#include "platform/toolkit/fx_dc.h"

FXIMPLEMENT(FXColorWell, FXButton, {})

FXColorWell::FXColorWell(FXComposite* parent, FXColor color, FXObject* target, unsigned selector, std::uint32_t options,
                         const FXRectangle& place)
    : FXButton(parent, {}, nullptr, target, selector, options, 4, place), color_(color) {}

void FXColorWell::setRGBA(FXColor color) {
  if (color == color_) return;
  color_ = color;
  update();
  accessibleValueChanged();
}

int FXColorWell::getDefaultWidth() { return 48; }
int FXColorWell::getDefaultHeight(int) { return 24; }

void FXColorWell::paint(FXDC& dc, const FXRectangle& area) {
  FXWindow::paint(dc, area);
  dc.setForeground(isEnabled() ? color_ : fxMix(color_, getBackColor(), 128));
  dc.fillRectangle(inner());
  dc.setForeground(FXStockColor::follow(FXCOLOR_BORDER));
  const FXRectangle well = inner();
  // One less each way, because drawRectangle() takes in column x + w: a well 48 wide from 0 has
  // its right side in column 47.
  dc.drawRectangle(well.x, well.y, well.w - 1, well.h - 1);
  fxPaintFocus(dc, *this);
}

Common::WString FXColorWell::accessibleValue() const { return FXWString(toQColor(color_).name()); }

void FXColorWell::setFocus() {
  if (dialog_) {
    dialog_->activateWindow();
  } else {
    FXButton::setFocus();
  }
}

void FXColorWell::clicked() {
  // A click while the dialog is open brings that one forward; there is never a second.
  if (dialog_) return setFocus();
  // It belongs to this widget, so that it has the input when this window has, and it goes with it.
  auto* dialog = new QColorDialog(toQColor(color_), widget());
  dialog_ = dialog;
  dialog->setAttribute(Qt::WA_DeleteOnClose);
  dialog->setOption(QColorDialog::DontUseNativeDialog);
  QObject::connect(dialog, &QColorDialog::finished, dialog, [this, dialog](int result) {
    callFromQt([&] {
      // Both are undone before the target is told, so its handler finds this window without a
      // dialog and no longer modal for it.
      dialog_ = nullptr;
      FXApp::instance()->doneModal(this);
      if (result != QDialog::Accepted) return;
      setRGBA(fxColor(dialog->selectedColor()));
      tellTarget(SEL_COMMAND, fxData(color_));
    });
  });
  FXApp::instance()->makeModal(this);
  dialog->show();
}
