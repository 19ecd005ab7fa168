// Texts that the user writes. Qt does the editing.
#pragma once

#include "platform/toolkit/fx_frame.h"

// Declared only, so that users of these classes don't need the Qt headers.
class QLineEdit;
class QPlainTextEdit;

/// One line. SEL_CHANGED tells of every change, SEL_COMMAND of Enter.
class FXTextField : public FXFrame {
  FXDECLARE(FXTextField)

 public:
  FXTextField() = default;
  FXTextField(FXComposite* parent, int columns, FXObject* target = nullptr, unsigned selector = 0,
              std::uint32_t options = FRAME_NORMAL, FXPadding padding = 2, const FXRectangle& place = {});
  /// Passwords don't stay in memory.
  ~FXTextField() override;

  Common::WString getText() const override { return text_; }
  // Works with or without a widget and doesn't report the change to the target.
  void setText(Common::WStringView text);
  // Does nothing while there is no widget.
  void selectAll();

  bool canFocus() const override { return true; }
  void create() override;
  void enable() override;
  void disable() override;
  int getDefaultWidth() override;
  int getMinimalWidth() override;
  int getDefaultHeight(int width = 0) override;
  Common::WString accessibleName() const override;

  long onKeyPress(FXObject*, FXSelector, void*);
  long onKeyRelease(FXObject*, FXSelector, void*);
  long onFocusIn(FXObject*, FXSelector, void*);
  // Expects a pointer to a Common::WString to read from, and onCmdGetText one to write to.
  long onCmdSetText(FXObject*, FXSelector, void*);
  long onCmdGetText(FXObject*, FXSelector, void*);

 protected:
  std::unique_ptr<QWidget> makeWidget() override;

 private:
  // Null as long as there is no widget.
  QLineEdit* line() const;

  // The valid text at any time, with or without a widget. Messages to the target carry a pointer
  // to it, so a receiver that wants to keep the text must copy it.
  Common::WString text_;
  // The wished width in letters x of the normal font; it doesn't limit the length of the text.
  int columns_ = 10;
};

/// Several lines.
class FXText : public FXFrame {
  FXDECLARE(FXText)

 public:
  FXText() = default;
  FXText(FXComposite* parent, FXObject* target = nullptr, unsigned selector = 0, std::uint32_t options = 0,
         FXPadding padding = 2, const FXRectangle& place = {});

  Common::WString getText() const override;
  // Replaces the whole text, in the widget too if there is one.
  void setText(Common::WStringView text);
  void selectAll();

  bool canFocus() const override { return true; }
  void create() override;

  long onKeyPress(FXObject*, FXSelector, void*);
  long onKeyRelease(FXObject*, FXSelector, void*);

 protected:
  std::unique_ptr<QWidget> makeWidget() override;

 private:
  QPlainTextEdit* edit() const;

  Common::WString text_;  // before and after the time of the widget
};
