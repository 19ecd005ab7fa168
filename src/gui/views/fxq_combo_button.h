// A button with a menu beside it: the wide part does the usual thing, the arrow offers the others.
#pragma once

#include "gui/views/fxq_explorer_toolbar.h"

/// A click on the wide part sends SEL_COMMAND, as its access key does. The arrow and the keys open the menu.
class FXQComboButton : public FXMenuButton {
  FXDECLARE(FXQComboButton)

 public:
  enum State : std::uint32_t { normal = 0, pressed = 1, held = 2, posted = 3 };  // held: from outside, not by clicks

  FXQComboButton() = default;
  FXQComboButton(FXComposite* parent, Common::WStringView text, FXIcon* icon, FXMenuPane* menu, FXObject* target,
                 unsigned selector, std::uint32_t options = 0);

  /// The arrow gets its room besides.
  void setPadding(const FXPadding& padding);

  void paint(FXDC& dc, const FXRectangle& area) override;
  void accessiblePress(int) override { press(); }

  long onEnter(FXObject*, FXSelector, void*);
  long onLeave(FXObject*, FXSelector, void*);
  long onLeftBtnPress(FXObject*, FXSelector, void*);
  long onLeftBtnRelease(FXObject*, FXSelector, void*);
  long onKeyPress(FXObject*, FXSelector, void*);
  long onKeyRelease(FXObject*, FXSelector, void*);
  long onHotKeyPress(FXObject*, FXSelector, void*);
  long onCmdPost(FXObject*, FXSelector, void*);
  long onCmdUnpost(FXObject*, FXSelector, void*);
  long onCommand(FXObject*, FXSelector, void*);

 private:
  int mainWidth() const { return getWidth() - getPadding().right + 4; }
  void press();
};

/// One in a toolbar, that looks as the toolbar's panel wants it.
class FXQExplorerComboButton : public FXQComboButton {
  FXDECLARE(FXQExplorerComboButton)

 public:
  FXQExplorerComboButton() = default;
  FXQExplorerComboButton(FXQExplorerToolbar* toolbar, Common::WStringView text, const FXQExplorerButton::Icons& icons,
                         FXMenuPane* menu, FXObject* target, unsigned selector);

  int getMaxWidth() override { return 100; }
  void refresh(std::uint32_t flags) override;

  long onRightBtnRelease(FXObject*, FXSelector, void*);

 private:
  void followViewMode();

  FXWString fullText_;
  FXQExplorerButton::Icons icons_{};
};
