// A text beside the pointer. The window under it is asked for one whenever something has happened.
#pragma once

#include "platform/toolkit/fx_app.h"
#include "platform/toolkit/fx_shell.h"
#include "platform/toolkit/fx_wstring.h"

class FXTooltip : public FXShell {
  FXDECLARE(FXTooltip)

 public:
  enum { ID_TIP_SHOW = 64, ID_TIP_HIDE = 65 };

  FXTooltip() = default;
  explicit FXTooltip(FXApp* app, std::uint32_t options = 0);

  Common::WString getText() const override { return text_; }
  virtual void setText(Common::WStringView text);
  const FXFont* getFont() const { return font_; }
  void setFont(const FXFont* font) { font_ = font; }
  const FXStockColor& getTextColor() const { return textColor_; }
  void setTextColor(const FXStockColor& color) { textColor_ = color; }
  /// Lays the text over a place on the screen, where a cut one stands. For a window that is asked for its tip.
  void coverText(int x, int y) { covered_ = {x, y}; }
  /// How long it stays, in milliseconds.
  unsigned getTipTime() const;

  int getDefaultWidth() override;
  int getDefaultHeight(int width = 0) override;
  void paint(FXDC& dc, const FXRectangle& area) override;
  void hide() override;

  long onUpdate(FXObject*, FXSelector, void*);
  long onTipShow(FXObject*, FXSelector, void*);
  long onTipHide(FXObject*, FXSelector, void*);
  long onCmdSetText(FXObject*, FXSelector, void*);

 protected:
  int windowFlags() const override;
  bool wantsUpdate() const override { return created(); }
  /// The window under the pointer; null when there is none, or when its tips are off for now.
  virtual FXWindow* tippedWindow() const;

 private:
  void placeAtPointer();
  void placeOverText();

  FXWString text_;
  const FXFont* font_ = nullptr;
  FXStockColor textColor_ = FXStockColor::follow(FXCOLOR_TIP_TEXT);
  std::optional<FXPoint> covered_;
  FXWatch asked_{nullptr};
  FXTimeout showTimer_ = 0, hideTimer_ = 0;
};
