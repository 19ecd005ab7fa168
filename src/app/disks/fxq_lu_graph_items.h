// The parts of the disk map, which measure and paint themselves.
#pragma once

#include "app/disks/fxq_lu_graph_view.h"
#include "operations/disk_space.h"

class FXQLuGraphViewItem : public FXQBrowserViewItem {
 public:
  FXQLuGraphViewItem(const FXQLuGraphView& view, FXQBrowserItemPtr item)
      : FXQBrowserViewItem(std::move(item)), view_(view) {}

  virtual Common::WString getTooltipText() const = 0;
  /// One line, for screen readers.
  virtual Common::WString getAccessibleText() const = 0;

 protected:
  const FXQLuBrowserItem& item() const { return static_cast<const FXQLuBrowserItem&>(*getItem()); }
  /// The bar of a selected one, and the cursor below the top.
  void paintChoice(FXDC& dc, int top) const;

  const FXQLuGraphView& view_;
};

/// The disk, at the beginning of its line.
class FXQLuGraphDiskItem : public FXQLuGraphViewItem {
 public:
  using FXQLuGraphViewItem::FXQLuGraphViewItem;

  int getDefaultWidth() override;
  void paint(FXDC& dc, const FXRectangle& area) override;
  Common::WString getTooltipText() const override;
  Common::WString getAccessibleText() const override;
  /// "sda", where the system has such names, else its number.
  static Common::WString nameOf(const FXQLuBrowserItem& disk);

 private:
  bool hasChosenArea() const;
  FXIcon* icon() const { return view_.browser().getItemIcon(getItem(), 1); }
};

/// A partition, or space without one.
class FXQLuGraphHolderItem : public FXQLuGraphViewItem {
 public:
  using FXQLuGraphViewItem::FXQLuGraphViewItem;

  double getWeight() const { return static_cast<double>(item().as<LuProcessor::DiskSpace>()->count); }
  /// Enough for its size.
  int getDefaultWidth() override;
  void paint(FXDC& dc, const FXRectangle& area) override;
  Common::WString getTooltipText() const override;
  Common::WString getAccessibleText() const override;

 private:
  void paintTexts(FXDC& dc, bool isChecked) const;
  /// What stands in bold.
  Common::WString nameOf() const;
  Common::WString diskName() const;
};

/// A disk and its blocks, which share the width by their sizes.
class FXQLuGraphViewLine : public FXQBrowserViewGroup {
  FXDECLARE(FXQLuGraphViewLine)

 public:
  FXQLuGraphViewLine() = default;
  explicit FXQLuGraphViewLine(std::uint32_t disk) : FXQBrowserViewGroup(disk) {}

  int getDefaultWidth() override;
  int getHeightForWidth(int width) override;
  void layout() override;

 private:
  FXQLuGraphView& view() const { return static_cast<FXQLuGraphView&>(*getView()); }
};
