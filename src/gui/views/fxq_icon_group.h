// A group of an icon list: a heading that can be checked and collapsed, and the items below it.
#pragma once

#include <map>
#include <optional>

#include "gui/views/fxq_browser_view.h"
#include "platform/toolkit/fx_wstring.h"

class FXFont;
class FXIcon;
class FXQIconItem;
class FXQIconList;

/// Without a caption there is no heading. A group may lie in another: it is shown below it, a little to the right, and
/// not at all while the other is collapsed.
///
/// With a theme, the caption has the accent's colour and a line beside it, and the expander is at the right edge of the
/// view. Without one, and in other groups, the expander stands in front of the caption.
class FXQIconGroup : public FXQBrowserViewGroup {
  FXDECLARE(FXQIconGroup)

 public:
  enum class Collapse { expanded, collapsed, none };  // none: it has no expander
  /// Parts of the heading under the pointer.
  enum Hit : unsigned { inHeader = 0x1, inCheck = 0x2, inExpanderBand = 0x4, inExpander = 0x8 };

  FXQIconGroup() = default;
  FXQIconGroup(std::uint32_t key, FXQBrowserItemPtr heading, FXQIconGroup* parentGroup = nullptr);
  ~FXQIconGroup() override;

  const FXWString& getCaption() const { return caption_; }
  void setCaption(const FXWString& caption);
  const FXWString& getSubText() const { return subText_; }
  void setSubText(const FXWString& text);
  void setIcon(FXIcon* icon);
  /// For all styles of the list, or for one.
  void setFont(const FXFont* font) { font_ = font; }
  void setStyleFont(int viewStyle, const FXFont* font) { styleFonts_[viewStyle] = font; }

  FXQBrowser::CheckState getCheckState() const { return checkState_; }
  void setCheckState(FXQBrowser::CheckState state);
  Collapse getCollapseState() const { return collapse_; }
  void setCollapsed(Collapse collapse, bool animate);
  bool isCollapsed() const { return collapse_ == Collapse::collapsed; }

  FXQIconGroup* getParentGroup() const { return parentGroup_; }
  const std::vector<FXQIconGroup*>& getSubGroups() const { return subGroups_; }
  /// A group above it is collapsed.
  bool isFoldedAway() const;

  /// A set of Hit, for a point that counts from its corner.
  unsigned hitTest(FXPoint point) const;
  void setHovered(unsigned hits);
  bool hasHeading() const { return !caption_.empty() || !subText_.empty(); }
  int captionHeight() const;
  int headerHeight() const;
  int itemWidth(int width) const;
  int maxChildWidth() const;
  int maxChildHeight(int width) const;
  /// Gives the current item of the large styles the room that it needs now.
  void placeItem(FXQIconItem& item) const;

  /// The place of a column in this group.
  virtual int getColumnOffset(std::uint32_t column) const;
  virtual int getColumnWidth(std::uint32_t column) const;
  void setColumnShift(std::uint32_t column, int shift) { columnShift_[column] = shift; }
  virtual void columnChanged(std::uint32_t column);
  virtual void repaintColumn(std::uint32_t column);

  void itemChanged() override;
  int getDefaultWidth() override;
  int getHeightForWidth(int width) override;
  void layout() override;
  void paint(FXDC& dc, const FXRectangle& area) override;

  /// The next picture of the animation. False after the last one.
  bool animate();

 protected:
  virtual int animationTime() const { return 400; }
  /// Between the lines of the heading.
  virtual int textGap() const { return isThemed_ ? 0 : 2; }
  void fillBackground(FXDC& dc, const FXRectangle& area) override;

 private:
  /// The list of a group that is in none yet is null.
  FXQIconList* list() const;
  const FXFont& captionFont() const;
  int fullHeight(int width);
  int columnsFor(int width) const;
  std::vector<FXQIconItem*> shownItems() const;
  /// Of the tiles and icons.
  std::vector<int> rowHeights(int width) const;
  void layoutHeader();
  void layoutItems();
  /// It stays in view when the list scrolls sideways.
  FXRectangle expanderPlace() const;
  void drawExpander(FXDC& dc) const;

  FXWString caption_, subText_;
  FXIcon* icon_ = nullptr;
  const FXFont* font_ = nullptr;
  std::map<int, const FXFont*> styleFonts_;
  FXRectangle headerRect_, expanderRect_, checkRect_, iconRect_, captionRect_, subTextRect_;
  FXQBrowser::CheckState checkState_ = FXQBrowser::unchecked;
  Collapse collapse_ = Collapse::none;
  unsigned hovered_ = 0;
  int indent_ = 0;
  bool isThemed_ = false;
  FXQIconGroup* parentGroup_ = nullptr;
  std::vector<FXQIconGroup*> subGroups_;
  std::map<std::uint32_t, int> columnShift_;

  struct Animation {
    std::uint64_t start;
    int from, to, height;
  };
  std::optional<Animation> animation_;
};
