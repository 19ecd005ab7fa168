// The window that shows the program's marked-up texts: pages, captions, message boxes, dialogs.
#pragma once

#include <memory>

#include "platform/toolkit/fx_rectangle.h"
#include "platform/toolkit/fx_scroll_area.h"
#include "processor/ref_object.h"

class FXMenuPane;
class FXQTextLayout;

// Options of the view, beside those of all windows
inline constexpr std::uint32_t TEXTVIEW_PARENT_BACKCOLOR = 0x00100000;  // else that of lists and fields
inline constexpr std::uint32_t TEXTVIEW_JUSTIFY = 0x00200000;
inline constexpr std::uint32_t TEXTVIEW_SELECTABLE = 0x00400000;
inline constexpr std::uint32_t TEXTVIEW_PAINTFLAG = 0x00800000;  // "..." where lines have no room

/// Wraps its text to its width: ask getDefaultHeight(width). getDefaultWidth() is the width without wrapping.
///
/// A link that is followed goes to the target as SEL_COMMAND with the view's selector; the data is the link's text, a
/// const char16_t* that ends with a NUL. A target that answers 0 leaves it to the view, which opens web and mail
/// addresses, runs the verb of that name, or jumps to the anchor.
class FXQTextView : public FXScrollArea {
  FXDECLARE(FXQTextView)

 public:
  enum { ID_OPEN_LINK = 63, ID_COPY_SELECTION = 64, ID_COPY_ALL = 65, ID_SELECT_ALL = 66 };

  FXQTextView();
  FXQTextView(FXComposite* parent, FXObject* target, unsigned selector, std::uint32_t options = 0, int x = 0, int y = 0,
              int width = 0, int height = 0);
  ~FXQTextView() override;

  /// The text is mark-up. Foreign text in it must have gone through escapeMarkup().
  bool setText(Common::WStringView markup);
  /// What is read, without the mark-up.
  Common::WString getText() const override;
  void setTextColor(const FXStockColor& color);
  void setBackColor(const FXStockColor& color) override;
  /// Opens web and mail addresses and files. "string:" and a name stand for one of the program's own texts; only such a
  /// text may run a program: "execute://program @parameters".
  virtual bool openLink(Common::WStringView link);

  /// Lays the text out again, to the window's size.
  virtual void relayout();
  /// What a window of this width leaves to its text.
  virtual int availableWidth(int width);
  /// A place in the window, counted from the text's corner.
  virtual FXPoint toDocument(int x, int y) const;
  virtual FXPoint toView(int x, int y) const;
  /// Scrolls as little as it must. The places count from the text's corner.
  virtual void makeRectVisible(const FXRectangle& rect);
  virtual void makePointVisible(int x, int y);

  /// Null in a view that was made by its class's name.
  FXQTextLayout* textLayout() const { return layout_.get(); }

  void create() override;
  void destroy() override;
  void hide() override;
  int getDefaultWidth() override;
  int getDefaultHeight(int width = 0) override;
  int getMinimalWidth() override;
  /// The room beside the text. One without a background of its own is flush with what stands over and under it.
  int side() const;
  int getMinimalHeight(int width = 0) override { return getDefaultHeight(width); }
  int getContentWidth() override;
  int getContentHeight() override;
  void layout() override;
  void moveContents(int x, int y) override;
  void paint(FXDC& dc, const FXRectangle& area) override;
  void doPrint(FXDC& dc) override;
  bool canFocus() const override;
  void tabbedInto(bool backward) override;

  FXAccessibleRole accessibleRole() const override { return FXAccessibleRole::text; }
  Common::WString accessibleName() const override { return getText(); }
  /// The links.
  int accessibleItemCount() const override;
  FXAccessibleItem accessibleItem(int index) const override;
  void accessiblePress(int index) override;

  long onMotion(FXObject*, FXSelector, void*);
  long onLeave(FXObject*, FXSelector, void*);
  long onFocusIn(FXObject*, FXSelector, void*);
  long onFocusOut(FXObject*, FXSelector, void*);
  long onLeftBtnPress(FXObject*, FXSelector, void*);
  long onLeftBtnRelease(FXObject*, FXSelector, void*);
  long onRightBtnPress(FXObject*, FXSelector, void*);
  long onUngrabbed(FXObject*, FXSelector, void*);
  long onAutoScroll(FXObject*, FXSelector, void*);
  long onKeyPress(FXObject*, FXSelector, void*);
  long onKeyRelease(FXObject*, FXSelector, void*);
  long onHotKeyPress(FXObject*, FXSelector, void*);
  long onCmdOpenLink(FXObject*, FXSelector, void*);
  long onCmdCopySelection(FXObject*, FXSelector, void*);
  long onCmdCopyAll(FXObject*, FXSelector, void*);
  long onCmdSelectAll(FXObject*, FXSelector, void*);
  long onClipboardLost(FXObject*, FXSelector, void*);
  long onClipboardRequest(FXObject*, FXSelector, void*);
  long onSelectionRequest(FXObject*, FXSelector, void*);
  long onDisplayChanged(FXObject*, FXSelector, void*);
  long onSettingChanged(FXObject*, FXSelector, void*);
  long onQueryTip(FXObject*, FXSelector, void*);

 protected:
  /// Tells the text what of it is in view.
  virtual void updateViewport();
  /// What a right click offers.
  virtual void fillContextMenu(FXMenuPane& menu);

 private:
  bool isSelectable() const;
  long followLink(int link);
  /// Whether a link has the focus.
  bool showFocusedLink();
  void copy(Common::WString text);
  void selectionChanged();
  void showMenu(int x, int y);
  void closePopup();
  void fontsChanged();

  Processor::CountedPtr<FXQTextLayout> layout_;
  std::unique_ptr<FXMenuPane> popup_;
  Common::WString clipText_;
  std::uint32_t hotKey_ = 0;
  bool pressed_ = false;  // the left button is down in the text
  bool newText_ = false;  // waits for its first layout
  bool painted_ = false;
};
