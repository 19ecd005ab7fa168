// Asks for a name and a password, or for a new password.
#pragma once

#include "gui/dialogs/dialog_parts.h"

class FXTextField;

class FXQPasswordDialog : public FXDialogBox {
  FXDECLARE(FXQPasswordDialog)

 public:
  enum Field : std::uint32_t {
    asksUserName = 0x10000000,
    asksNewPassword = 0x20000000,  // twice, after the old one
    hasNoOldPassword = 0x40000000
  };

  FXQPasswordDialog() = default;
  /// The options are the fields, and decorations beside the usual ones.
  FXQPasswordDialog(FXWindow* owner, Common::WStringView title, Common::WStringView prompt, std::uint32_t options);

  Common::WString getUserName() const;
  void setUserName(Common::WStringView name);
  /// The old one where a new one is asked for.
  Common::WString getPassword() const;
  Common::WString getNewPassword() const;

  int getDefaultWidth() override;

  long onCmdAccept(FXObject*, FXSelector, void*);

 private:
  FXQButtonRow* buttons_ = nullptr;
  FXTextField *userName_ = nullptr, *password_ = nullptr, *newPassword_ = nullptr, *repeated_ = nullptr;
};
