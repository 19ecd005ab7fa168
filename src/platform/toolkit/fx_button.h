// A label that sends SEL_COMMAND when it is pressed.
#pragma once

#include "platform/toolkit/fx_label.h"

class FXButton : public FXLabel {
  FXDECLARE(FXButton)

 public:
  FXButton() = default;
  FXButton(FXComposite* parent, Common::WStringView text, FXIcon* icon = nullptr, FXObject* target = nullptr,
           unsigned selector = 0, std::uint32_t options = FRAME_RAISED | FRAME_THICK, FXPadding padding = 2,
           const FXRectangle& place = {});

  /// As a click does.
  void press();
  bool canFocus() const override { return true; }
  /// Whether Enter presses it: it has the focus, or no other button has and this one is the dialog's default.
  bool isDefault() const;
  void setDefault(bool on = true);

  int getDefaultWidth() override;
  int getDefaultHeight(int width = 0) override;
  int getMinimalWidth() override;
  void create() override;
  void paint(FXDC& dc, const FXRectangle& area) override;
  FXAccessibleRole accessibleRole() const override { return FXAccessibleRole::button; }
  void accessiblePress(int) override { press(); }

  long onLeftBtnPress(FXObject*, FXSelector, void*);
  long onLeftBtnRelease(FXObject*, FXSelector, void*);
  long onMotion(FXObject*, FXSelector, void*);
  long onEnter(FXObject*, FXSelector, void*);
  long onLeave(FXObject*, FXSelector, void*);
  long onFocusOut(FXObject*, FXSelector, void*);
  long onKeyPress(FXObject*, FXSelector, void*);
  long onKeyRelease(FXObject*, FXSelector, void*);
  long onHotKeyPress(FXObject*, FXSelector, void*);
  long onHotKeyRelease(FXObject*, FXSelector, void*);

 protected:
  /// A press that ended on the button. Tells the target.
  virtual void clicked();
  bool isPressed() const { return hasFlag(FLAG_PRESSED); }

 private:
  void setPressed(bool pressed);
  bool isPressKey(const FXEvent& event) const;
  bool framed() const { return (getOptions() & FRAME_RIDGE) != 0; }
};

/// On, off, or neither.
class FXCheckButton : public FXButton {
  FXDECLARE(FXCheckButton)

 public:
  enum State { off = 0, on = 1, maybe = 2 };

  FXCheckButton() = default;
  FXCheckButton(FXComposite* parent, Common::WStringView text, FXObject* target = nullptr, unsigned selector = 0,
                std::uint32_t options = JUSTIFY_LEFT | ICON_BEFORE_TEXT, FXPadding padding = 2,
                const FXRectangle& place = {});

  State getCheck() const { return check_; }
  virtual void setCheck(State check);

  int getDefaultWidth() override;
  int getDefaultHeight(int width = 0) override;
  int getMinimalWidth() override;
  void paint(FXDC& dc, const FXRectangle& area) override;
  FXAccessibleRole accessibleRole() const override { return FXAccessibleRole::checkBox; }
  FXAccessibleItem accessibleItem(int index) const override;

  long onCmdCheck(FXObject*, FXSelector, void*);
  long onCmdUncheck(FXObject*, FXSelector, void*);
  long onCmdThirdState(FXObject*, FXSelector, void*);
  long onCmdSetIntValue(FXObject*, FXSelector, void*);
  long onCmdGetIntValue(FXObject*, FXSelector, void*);

 protected:
  void clicked() override;
  virtual bool isRadio() const { return false; }

 private:
  int indicatorRoom() const;

  State check_ = off;
};

/// One of its group, the radio buttons with the same parent. The arrow keys choose another; its target checks it.
class FXRadioButton : public FXCheckButton {
  FXDECLARE(FXRadioButton)

 public:
  using FXCheckButton::FXCheckButton;
  FXRadioButton() = default;

  bool isTabStop() const override;
  FXAccessibleRole accessibleRole() const override { return FXAccessibleRole::radioButton; }

  long onKeyPress(FXObject*, FXSelector, void*);

 protected:
  void clicked() override;
  bool isRadio() const override { return true; }
};
