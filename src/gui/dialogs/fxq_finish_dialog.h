// The last window of a recovery: what is back.
#pragma once

#include "gui/dialogs/dialog_parts.h"
#include "platform/toolkit/fx_image.h"

class FXQTextView;

class FXQFinishDialog : public FXDialogBox {
  FXDECLARE(FXQFinishDialog)

 public:
  FXQFinishDialog() = default;
  /// The text is mark-up; a long one scrolls. Without a banner the program's own is shown. The button says OK or Close.
  FXQFinishDialog(FXWindow* owner, Common::WStringView title, Common::WStringView text, FXIcon* banner = nullptr,
                  bool saysOk = false);

  /// Of the panel with the pictures.
  void setBackColor(const FXStockColor& color) override;
  int getDefaultWidth() override;

  long onCmdCancel(FXObject*, FXSelector, void*);

 private:
  FXVerticalFrame* panel_ = nullptr;
  FXQButtonRow* buttons_ = nullptr;
};
