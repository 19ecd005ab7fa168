// An error that nobody has handled: what happened, and a report that can be copied.
#pragma once

#include "common/error.h"
#include "gui/dialogs/dialog_parts.h"

class FXQTextView;

class FXQErrorDialog : public FXDialogBox {
  FXDECLARE(FXQErrorDialog)

 public:
  enum { ID_DETAILS = 72, ID_COPY = 73, ID_QUIT = 74 };

  FXQErrorDialog() = default;
  FXQErrorDialog(FXWindow* owner, const Common::Error& error, std::uint32_t options = dialogDecorations);

  const Common::WString& getReport() const { return report_; }

  int getDefaultWidth() override;
  int getMinimalWidth() override;
  int getMinimalHeight(int width = 0) override;

  long onCmdCancel(FXObject*, FXSelector, void*);
  long onCmdDetails(FXObject*, FXSelector, void*);
  long onCmdCopy(FXObject*, FXSelector, void*);
  long onCmdQuit(FXObject*, FXSelector, void*);
  long onClipboardRequest(FXObject*, FXSelector, void*);

 private:
  Common::WString report_;
  FXQButtonRow* buttons_ = nullptr;
  FXButton* toggle_ = nullptr;
  FXVerticalFrame* details_ = nullptr;
};

/// Whether the program goes on: false when the user chose to quit.
bool showErrorDialog(const Common::Error& error, FXApp* app);
