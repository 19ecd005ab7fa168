// The window that says what the program is busy with.
#pragma once

#include "gui/frame/fxq_progress_base.h"
#include "platform/toolkit/fx_dialog_box.h"

class FXButton;

/// It grows with its text, and doesn't shrink while it is shown.
class FXQProgressDialog : public FXDialogBox, public FXQProgressBase {
  FXDECLARE(FXQProgressDialog)

 public:
  static constexpr std::uint32_t standardOptions = DECOR_TITLE | DECOR_BORDER;

  FXQProgressDialog(FXWindow* owner, Common::WStringView title, std::uint32_t options = standardOptions,
                    int width = 360);

  /// Gives it a button that sends the command; closing the window and Escape do the same.
  void setCancel(FXObject* target, unsigned selector);
  void enableCancel(bool enable);

  Common::WString getWaitText() const;

  void setTitle(Common::WStringView title) override { FXDialogBox::setTitle(title); }
  void setText(Common::WStringView text) override;
  void setWindowIcon(FXIcon* icon) override { FXDialogBox::setIcon(icon); }
  void setIcon(FXIcon* icon) override { FXDialogBox::setIcon(icon); }
  void recalc() override;
  void create() override;
  void show() override { FXDialogBox::show(); }
  void hide() override { FXDialogBox::hide(); }
  bool isShown() const override { return shown(); }
  bool isEnabled() const override { return FXDialogBox::isEnabled(); }
  void layout() override;

  long onCmdCancel(FXObject*, FXSelector, void*);

 private:
  FXButton* cancel_ = nullptr;
};
