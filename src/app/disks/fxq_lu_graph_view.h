// The map of the disks: a line for each, with a block for everything that lies on it.
#pragma once

#include "app/disks/fxq_lu_browser.h"
#include "gui/views/fxq_browser_view.h"

class FXQLuGraphViewItem;

inline constexpr std::uint32_t GRAPHVIEW_CROSSES = 0x80000000;  // mark what is checked: it will go

/// A checked block has a sign, a selected one a frame and a bar below. What can't be selected isn't reached by the
/// keys.
class FXQLuGraphView : public FXQBrowserView {
  FXDECLARE(FXQLuGraphView)

 public:
  FXQLuGraphView() = default;
  FXQLuGraphView(FXComposite* parent, Processor::CountedPtr<FXQLuBrowser> browser, std::uint32_t options);

  const FXQLuBrowser& browser() const { return static_cast<const FXQLuBrowser&>(*getBrowser().get()); }
  /// All lines of all maps begin alike: the boxes of the disks are as wide as the widest so far.
  static int getDiskBoxWidth() { return diskBoxWidth_; }
  /// For all but the names, which are bold.
  virtual const FXFont& getFont() const { return *getApp()->getStockFont(FXFONT_NORMAL); }

  /// Of the longest line.
  int getDefaultWidth() override;
  /// Of all lines.
  int getDefaultHeight(int width = 0) override;
  int getMinimalHeight(int width = 0) override { return getDefaultHeight(width); }
  int getContentHeight() override;
  void layout() override;
  void refresh(std::uint32_t updates) override;
  void paint(FXDC& dc, const FXRectangle& area) override;
  /// One that only shows takes the keys when there is something to scroll.
  bool canFocus() const override;
  /// Only once the user goes by keys: before that, the frame looks like a choice.
  bool marksCursor() const { return usesKeys_; }

  long onKeyPress(FXObject*, FXSelector, void*);
  long onKeyRelease(FXObject*, FXSelector, void*);
  long onMotion(FXObject*, FXSelector, void*);

 protected:
  bool isRecursive() const override { return true; }
  bool acceptsItem(const FXQBrowserItem& item) const override;
  std::uint32_t getGroupKey(const FXQBrowserItem& item) const override;
  std::unique_ptr<FXQBrowserViewGroup> createGroup(std::uint32_t key, const FXQBrowserItem& first) override;
  std::unique_ptr<FXQBrowserViewItem> createItem(FXQBrowserItemPtr item) override;
  Common::WString getItemTip(const FXQBrowserViewItem& item) const override;
  Common::WString getItemText(const FXQBrowserViewItem& item) const override;

 private:
  void noteKeys();
  void measureDisks();
  bool moveCursor(std::uint32_t key, std::uint32_t state);
  bool scrollByKey(std::uint32_t key);

  static inline int diskBoxWidth_ = 132;
  bool usesKeys_ = false;
};
