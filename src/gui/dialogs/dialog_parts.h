// What the program's dialogs have in common: the row of buttons, the width at which texts wrap, the window that a
// dialog belongs to.
#pragma once

#include "platform/toolkit/fx_button.h"
#include "platform/toolkit/fx_dialog_box.h"

constexpr std::uint32_t dialogDecorations = DECOR_TITLE | DECOR_CLOSE | DECOR_BORDER;

/// Between the picture of a dialog and its text.
inline constexpr int pictureGap = 16;
/// Around labels that begin where the texts over and under them do.
inline constexpr FXPadding flushLabel(0, 0, 2, 2);
/// For so many milliseconds a press may still be meant for what was there before. Longer than a double click.
inline constexpr unsigned guardTime = 600;

/// At the bottom of a dialog, to the right. Make it before what fills the dialog: on a small screen the texts give way
/// and scroll, and the buttons stay. All of them are as wide as the widest.
class FXQButtonRow : public FXHorizontalFrame {
  FXDECLARE(FXQButtonRow)

 public:
  FXQButtonRow() = default;
  explicit FXQButtonRow(FXComposite* parent, std::uint32_t options = LAYOUT_SIDE_BOTTOM | LAYOUT_RIGHT);

  FXButton* addButton(Common::WStringView text, FXObject* target, unsigned command, bool isDefault = false);
  /// For a dialog that comes unasked: its buttons are off for a moment, so that nobody closes it unread. It shall take
  /// no Escape as long.
  void guard();
  bool isGuarding() const { return guarding_; }

  long onGuardOver(FXObject*, FXSelector, void*);

 private:
  bool guarding_ = false;
};

/// The width of a dialog whose texts wrap: the natural one up to the limit, or what its buttons need.
int wrappedWidth(const FXPacker& dialog, int naturalWidth, int limit, FXWindow* buttons);

/// The dialog of the commit that is running, or null.
class FXQPendingDialog* runningCommit(const FXApp* app);

/// Whom a new dialog belongs to: the modal window in front, else the first one in view from the wanted one upwards,
/// else the screen.
FXWindow* dialogOwner(FXApp* app, FXWindow* wanted = nullptr);
