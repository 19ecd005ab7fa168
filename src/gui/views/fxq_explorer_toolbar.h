// Strips of commands in a panel that says for all of them how large their icons are and whether they show their texts.
#pragma once

#include <array>

#include "platform/toolkit/fx_menu.h"
#include "platform/toolkit/fx_toolbar.h"

// Options of the panel and of its toolbars, beside those of all windows
inline constexpr std::uint32_t TOOLBARPANEL_NO_MENU = 0x00800000;
inline constexpr std::uint32_t TOOLBAR_NOT_IN_MENU = 0x01000000;
inline constexpr std::uint32_t TOOLBAR_OWN_WIDTHS = 0x02000000;  // else all buttons are as wide as the widest

/// Toolbars beside each other. Where they have no room, arrows at the ends move them, and so does the focus. A menu
/// chooses the look of the buttons, which is kept in the settings, and hides toolbars that have a name.
class FXQExplorerToolbarPanel : public FXHorizontalFrame {
  FXDECLARE(FXQExplorerToolbarPanel)

 public:
  enum { ID_ICONS_1 = 64, ID_ICONS_2, ID_ICONS_3, ID_LABELS, ID_SHOW_RIGHT, ID_SHOW_LEFT };
  /// The view mode: which of its three icons a button shows, from 1 to 3, and whether its text as well.
  static constexpr std::uint32_t iconsMask = 0xF, showsLabels = 0x10;
  /// Refresh flag: the buttons read the mode again.
  static constexpr std::uint32_t viewModeChanged = 0x10000000;

  FXQExplorerToolbarPanel() = default;
  explicit FXQExplorerToolbarPanel(FXComposite* parent, std::uint32_t options = LAYOUT_FILL_X);

  std::uint32_t getViewMode() const { return viewMode_; }
  void setViewMode(std::uint32_t mode);
  /// Gives a button the icon and the text of the view mode. Whether it shows its text; else it is the tip.
  bool dressButton(FXLabel& button, const std::array<FXIcon*, 3>& icons, const FXWString& text, bool alwaysText) const;
  /// How far the toolbars are moved: 0 or negative.
  int getStripOffset() const { return stripOffset_; }
  virtual void setStripOffset(int offset);
  void makeVisible(const FXWindow& button);

  void create() override;
  bool readSettings() override;
  void writeSettings() override;

  long onRightBtnRelease(FXObject*, FXSelector, void*);
  long onKeyPress(FXObject*, FXSelector, void*);
  long onCmdIcons(FXObject*, FXSelector, void*);
  long onUpdIcons(FXObject*, FXSelector, void*);
  long onCmdLabels(FXObject*, FXSelector, void*);
  long onUpdLabels(FXObject*, FXSelector, void*);
  long onCmdScroll(FXObject*, FXSelector, void*);

 protected:
  /// Whether there is a menu at all.
  virtual bool fillMenu(FXMenuPane& menu);
  int contentWidth(bool minimal) override;
  int contentHeight(int width) override;
  void place(const FXRectangle& inner) override;

 private:
  /// What is shown, without the arrows.
  std::vector<FXWindow*> shownContent() const;
  /// Opens the menu at a place on the screen.
  long postMenu(int x, int y);

  FXArrowButton* leftArrow_ = nullptr;
  FXArrowButton* rightArrow_ = nullptr;
  int stripOffset_ = 0;
  std::uint32_t viewMode_ = 3;
  std::unique_ptr<FXMenuPane> popup_;
};

inline constexpr std::uint32_t TOOLBAR_EDGES = 0x4000;

/// Buttons beside each other. A listener hears of its window's beginning and end by SEL_ATTACH and SEL_DETACH.
class FXQExplorerToolbar : public FXToolbar {
  FXDECLARE(FXQExplorerToolbar)

 public:
  FXQExplorerToolbar() = default;
  explicit FXQExplorerToolbar(FXQExplorerToolbarPanel* panel, std::uint32_t options = 0, FXPadding padding = 2,
                              FXSpacing spacing = 2)
      : FXToolbar(panel, options, padding, spacing) {
    setFlag(FLAG_TOOLBAR);
  }
  ~FXQExplorerToolbar() override;

  /// Its entry in the panel's menu.
  void setName(Common::WStringView name) { name_ = name; }
  /// It must outlive the toolbar.
  void setListener(FXObject* listener) { listener_ = listener; }

  void create() override;
  void destroy() override;
  void paint(FXDC& dc, const FXRectangle& area) override;

  long onRightBtnRelease(FXObject*, FXSelector, void*);
  long onCmdGetText(FXObject*, FXSelector, void*);
  long onUpdToggleShown(FXObject*, FXSelector, void*);

 protected:
  int contentWidth(bool minimal) override;
  int contentHeight(int width) override;
  void place(const FXRectangle& inner) override;

 private:
  /// Of those that are shown, in their order.
  std::vector<int> childWidths() const;

  Common::WString name_;
  FXObject* listener_ = nullptr;
};

/// Looks as the panel wants it. Without its text it is named by the tip.
class FXQExplorerButton : public FXButton {
  FXDECLARE(FXQExplorerButton)

 public:
  /// Extended options.
  enum : std::uint32_t {
    WRAPS_TEXT = 0x2,   // rather than growing wide
    NO_TOOLBAR = 0x20,  // without FLAG_TOOLBAR
    ALWAYS_TEXT = 0x40,
    OWN_PADDING = 0x80
  };
  using Icons = std::array<FXIcon*, 3>;

  FXQExplorerButton() = default;
  FXQExplorerButton(FXQExplorerToolbar* toolbar, Common::WStringView text, const Icons& icons, FXObject* target,
                    unsigned selector, std::uint32_t options = FRAME_RAISED | BUTTON_TOOLBAR,
                    std::uint32_t optionsEx = WRAPS_TEXT, FXPadding padding = 2);

  void setOptionsEx(std::uint32_t options) override;
  int getMaxWidth() override;
  void refresh(std::uint32_t flags) override;

  long onFocusIn(FXObject*, FXSelector, void*);
  long onRightBtnRelease(FXObject*, FXSelector, void*);
  long onCmdSetText(FXObject*, FXSelector, void*);

 private:
  FXQExplorerToolbarPanel* panel() const;
  void followViewMode();

  FXWString fullText_;  // with the tip behind a tab
  Icons icons_{};
};
