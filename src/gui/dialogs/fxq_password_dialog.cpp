#include "gui/dialogs/fxq_password_dialog.h"

#include "gui/dialogs/fxq_message_box.h"
#include "platform/toolkit/fx_app.h"
#include "platform/toolkit/fx_text_field.h"
#include "texts/buttons.h"
#include "texts/dialogs.h"

namespace {

constexpr int wrapWidth = 470, columns = 24;

constexpr FXMapEntry passwordMap[] = {fxMap<&FXQPasswordDialog::onCmdAccept>(SEL_COMMAND, ID_ACCEPT)};

Common::WString textOf(const FXTextField* field) { return field ? field->getText() : Common::WString(); }

}  // namespace

FXIMPLEMENT(FXQPasswordDialog, FXDialogBox, passwordMap)

FXQPasswordDialog::FXQPasswordDialog(FXWindow* owner, Common::WStringView title, Common::WStringView prompt,
                                     std::uint32_t options)
    : FXDialogBox(dialogOwner(owner->getApp(), owner), title, dialogDecorations | options, {}, {16, 16, 16, 12}, 8) {
  buttons_ = new FXQButtonRow(this);
  FXButton* ok = buttons_->addButton(catalogueTexts[Text::ok], this, ID_ACCEPT);
  ok->setOptions(FRAME_RAISED | FRAME_THICK | BUTTON_DEFAULT);
  appendHelpAssoc(ID_ACCEPT, ok, catalogueTexts[Text::acceptPasswordHelp]);
  appendHelpAssoc(ID_CANCEL, buttons_->addButton(catalogueTexts[Text::cancel], this, ID_CANCEL),
                  catalogueTexts[Text::cancelPasswordHelp]);

  auto* row = new FXHorizontalFrame(this, LAYOUT_FILL, 0, pictureGap);
  new FXLabel(row, {}, getApp()->loadIcon("message_question"), 0, 0);
  auto* column = new FXVerticalFrame(row, LAYOUT_FILL, 0, 8);
  new FXLabel(column, prompt, nullptr, JUSTIFY_LEFT | LAYOUT_FILL_X, flushLabel);
  auto* rows = new FXMatrix(column, 2, MATRIX_BY_COLUMNS | LAYOUT_FILL_X, 0, 8);
  const auto add = [&](TextId text, TextId help, std::uint32_t kind) {
    new FXLabel(rows, catalogueTexts[text], nullptr, LAYOUT_CENTER_Y | JUSTIFY_LEFT, flushLabel);
    auto* field = new FXTextField(rows, columns, nullptr, 0, FRAME_NORMAL | LAYOUT_FILL_X | LAYOUT_FILL_COLUMN | kind);
    appendHelpAssoc(static_cast<std::uint32_t>(rows->children().size()), field, catalogueTexts[help]);
    return field;
  };
  const bool changes = options & asksNewPassword;
  if (options & asksUserName) userName_ = add(Text::userName, Text::userNameHelp, 0);
  if (!changes || !(options & hasNoOldPassword))
    password_ = changes ? add(Text::oldPassword, Text::oldPasswordHelp, TEXTFIELD_PASSWD)
                        : add(Text::password, Text::passwordHelp, TEXTFIELD_PASSWD);
  if (changes) {
    newPassword_ = add(Text::newPassword, Text::newPasswordHelp, TEXTFIELD_PASSWD);
    repeated_ = add(Text::repeatPassword, Text::repeatPasswordHelp, TEXTFIELD_PASSWD);
  }
  setInitialWindow(userName_ ? userName_ : password_ ? password_ : newPassword_);
}

Common::WString FXQPasswordDialog::getUserName() const { return textOf(userName_); }
Common::WString FXQPasswordDialog::getPassword() const { return textOf(password_); }
Common::WString FXQPasswordDialog::getNewPassword() const { return textOf(newPassword_); }

void FXQPasswordDialog::setUserName(Common::WStringView name) {
  if (!userName_) return;
  userName_->setText(name);
  if (name.empty()) return;
  if (created()) {
    userName_->setFocus();
  } else if (password_) {
    // What is known needn't be typed, and nobody shall type the password where it can be read.
    setInitialWindow(password_);
  }
}

int FXQPasswordDialog::getDefaultWidth() {
  return wrappedWidth(*this, FXDialogBox::getDefaultWidth(), wrapWidth, buttons_);
}

long FXQPasswordDialog::onCmdAccept(FXObject* sender, FXSelector selector, void* data) {
  if (newPassword_ && newPassword_->getText() != repeated_->getText()) {
    FXQMessageBox::show(
        {.owner = this, .flags = FXQMessageBox::kindError, .text = catalogueTexts[Text::passwordsDiffer]});
    return 1;
  }
  return FXDialogBox::onCmdAccept(sender, selector, data);
}
