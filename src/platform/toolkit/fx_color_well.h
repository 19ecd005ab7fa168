// A colour that the user can change.
#pragma once

#include <QPointer>
#include <QWidget>

#include "platform/toolkit/fx_button.h"

/// SEL_COMMAND carries the new colour, as data itself.
class FXColorWell : public FXButton {
  FXDECLARE(FXColorWell)

 public:
  FXColorWell() = default;
  FXColorWell(FXComposite* parent, FXColor color, FXObject* target = nullptr, unsigned selector = 0,
              std::uint32_t options = 0, const FXRectangle& place = {});

  FXColor getRGBA() const { return color_; }
  void setRGBA(FXColor color);

  /// While the colour is being chosen, the dialog for it has the input of this window.
  void setFocus() override;
  int getDefaultWidth() override;
  int getDefaultHeight(int width = 0) override;
  void paint(FXDC& dc, const FXRectangle& area) override;
  Common::WString accessibleName() const override { return captionName(); }
  Common::WString accessibleValue() const override;

 protected:
  void clicked() override;

 private:
  FXColor color_ = 0;
  QPointer<QWidget> dialog_;
};
