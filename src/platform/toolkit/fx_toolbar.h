// Strips of buttons, and the buttons that stand there.
#pragma once

#include "platform/toolkit/fx_button.h"
#include "platform/toolkit/fx_packer.h"

class FXMenuPane;

class FXToolbar : public FXHorizontalFrame {
  FXDECLARE(FXToolbar)

 public:
  using FXHorizontalFrame::FXHorizontalFrame;
  FXToolbar() = default;
};

/// A button with an arrow instead of a text. One of the ARROW_ options gives its direction.
class FXArrowButton : public FXButton {
  FXDECLARE(FXArrowButton)

 public:
  FXArrowButton() = default;
  FXArrowButton(FXComposite* parent, FXObject* target, unsigned selector, std::uint32_t options, FXPadding padding = 2,
                const FXRectangle& place = {})
      : FXButton(parent, {}, nullptr, target, selector, options, padding, place) {}

  int getDefaultWidth() override;
  int getDefaultHeight(int width = 0) override;
  void paint(FXDC& dc, const FXRectangle& area) override;
};

/// A button that opens a menu below itself. Its state is 0 when the menu is closed; derived classes have others.
class FXMenuButton : public FXLabel {
  FXDECLARE(FXMenuButton)

 public:
  FXMenuButton() = default;
  FXMenuButton(FXComposite* parent, Common::WStringView text, FXIcon* icon, FXMenuPane* menu, std::uint32_t options = 0,
               FXPadding padding = 4, const FXRectangle& place = {});

  FXMenuPane* getMenu() const { return menu_; }
  void setMenu(FXMenuPane* menu) { menu_ = menu; }
  std::uint32_t getState() const { return state_; }
  void setState(std::uint32_t state);

  bool canFocus() const override { return true; }
  void paint(FXDC& dc, const FXRectangle& area) override;
  FXAccessibleRole accessibleRole() const override { return FXAccessibleRole::button; }
  void accessiblePress(int) override;

  long onLeftBtnPress(FXObject*, FXSelector, void*);
  long onLeftBtnRelease(FXObject*, FXSelector, void*);
  long onEnter(FXObject*, FXSelector, void*);
  long onLeave(FXObject*, FXSelector, void*);
  long onKeyPress(FXObject*, FXSelector, void*);
  long onUpdate(FXObject*, FXSelector, void*);
  long onCmdPost(FXObject*, FXSelector, void*);
  long onCmdUnpost(FXObject*, FXSelector, void*);

 private:
  FXMenuPane* menu_ = nullptr;
  std::uint32_t state_ = 0;
  bool isPosted_ = false;
};
