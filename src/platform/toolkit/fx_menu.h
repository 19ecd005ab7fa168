// Menus. The pane is Qt's once it is open; before that its entries are asked for by SEL_UPDATE, like all controls.
#pragma once

#include "platform/toolkit/fx_label.h"
#include "platform/toolkit/fx_popup.h"

class FXIcon;
class FXMenuPane;
class QAction;
class QMenu;

/// An entry that sends SEL_COMMAND. Its text is "label<tab>shortcut<tab>help".
class FXMenuCommand : public FXWindow {
  FXDECLARE(FXMenuCommand)

 public:
  FXMenuCommand() = default;
  FXMenuCommand(FXComposite* pane, Common::WStringView text, FXIcon* icon = nullptr, FXObject* target = nullptr,
                unsigned selector = 0, std::uint32_t options = 0);

  Common::WString getText() const override { return text_; }
  void setText(Common::WStringView text) { text_ = text; }
  bool isChecked() const { return mark_ != Mark::none; }
  void check() { mark_ = Mark::check; }
  void checkRadio() { mark_ = Mark::radio; }
  void uncheck() { mark_ = Mark::none; }
  /// Goes with SEL_COMMAND. It must live as long as the entry.
  void setData(void* data) { data_ = data; }

  void create() override {}

  long onCmdCheck(FXObject*, FXSelector, void*);
  long onCmdUncheck(FXObject*, FXSelector, void*);
  long onCmdSetText(FXObject*, FXSelector, void*);

 protected:
  friend class FXMenuPane;
  virtual void addTo(QMenu& menu);

 private:
  enum class Mark { none, check, radio };

  Common::WString text_;
  FXIcon* icon_ = nullptr;
  void* data_ = fxData(1);
  Mark mark_ = Mark::none;
};

/// An entry that opens another pane.
class FXMenuCascade : public FXMenuCommand {
  FXDECLARE(FXMenuCascade)

 public:
  FXMenuCascade() = default;
  FXMenuCascade(FXComposite* pane, Common::WStringView text, FXIcon* icon, FXMenuPane* popup, std::uint32_t options = 0)
      : FXMenuCommand(pane, text, icon, nullptr, 0, options), popup_(popup) {}

 protected:
  void addTo(QMenu& menu) override;

 private:
  FXMenuPane* popup_ = nullptr;
};

class FXMenuSeparator : public FXMenuCommand {
  FXDECLARE(FXMenuSeparator)

 public:
  FXMenuSeparator() = default;
  explicit FXMenuSeparator(FXComposite* pane) : FXMenuCommand(pane, {}) {}

 protected:
  void addTo(QMenu& menu) override;
};

class FXMenuPane : public FXPopup {
  FXDECLARE(FXMenuPane)

 public:
  FXMenuPane() = default;
  explicit FXMenuPane(FXWindow* owner, std::uint32_t options = 0) : FXPopup(owner, options) {}

  void popup(int x, int y, int width = 0, int height = 0) override;
  void popdown() override;
  void show() override;
  /// The entries are asked and the menu is built anew.
  QMenu* fill();

  long onKeyPress(FXObject*, FXSelector, void*);

 protected:
  std::unique_ptr<QWidget> makeWidget() override;
  /// Qt opens and closes it.
  bool frameEvent(QEvent*) override { return false; }
};
