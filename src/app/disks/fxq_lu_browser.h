// The computer's disks and what lies on them, for the lists and maps of the window.
#pragma once

#include <array>
#include <cstdint>
#include <set>

#include "app/disks/fxq_browser_wrap.h"
#include "app/recovery/foreign_volume.h"
#include "operations/lu_browser.h"
#include "platform/toolkit/fx_stock_color.h"

/// Answers for an item of the model.
class FXQBrowserWrapItem : public FXQBrowserItem {
  FXDECLARE(FXQBrowserWrapItem)

 public:
  using Model = Processor::CountedPtr<LuProcessor::Holder>;

  explicit FXQBrowserWrapItem(Model model) : model_(std::move(model)) {}

  /// Null in an item without one, which has no texts and no children.
  LuProcessor::Holder* findModel() const { return model_.get(); }
  LuProcessor::Holder& model() const { return *model_; }
  /// A column of LuProcessor::TextColumn; empty where the item shows nothing.
  Common::WString getText(std::uint32_t column) const;

  Relation compare(const FXQBrowserItem& other) const override;
  std::uint32_t getKind() const override { return model_->getKind(); }
  bool hasChildren() const override { return findModel() && findModel()->hasChildren(); }

 private:
  Model model_;
};

/// A disk, or a space on it. It was read from the engine before, and is asked at any time.
class FXQLuBrowserItem final : public FXQBrowserWrapItem {
  FXDECLARE(FXQLuBrowserItem)

 public:
  using Computer = Processor::CountedPtr<LuProcessor::Computer>;
  using Browser = Processor::CountedPtr<LuProcessor::LuBrowser>;

  FXQLuBrowserItem(Browser browser, const Processor::CountedPtr<Processor::Interface>& model)
      : FXQBrowserWrapItem(Processor::query<LuProcessor::Holder>(model)), browser_(std::move(browser)) {}

  /// As a Disk, a DiskSpace or a Partition, which is a space too; null when it is none.
  template <class T>
  const T* as() const {
    return dynamic_cast<const T*>(findModel());
  }
  bool isComputer() const { return as<LuProcessor::Computer>(); }
  bool isDisk() const { return as<LuProcessor::Disk>(); }
  bool isDiskSpace() const { return as<LuProcessor::DiskSpace>(); }
  bool isPartition() const {
    return getKind() >= LuProcessor::primaryPartition && getKind() <= LuProcessor::volumePartition;
  }
  bool isFreeSpace() const { return getKind() == LuProcessor::freeSpace; }
  bool isMbr() const { return getKind() == LuProcessor::mbrSpace; }
  /// Of a disk that belongs to something else as a whole.
  bool isListedDiskSpace() const {
    const auto* space = as<LuProcessor::DiskSpace>();
    return space && space->kind != LuProcessor::tableSpace && space->coveringType != 0;
  }
  FXQBrowserItemPtr getParent() const override;

 private:
  Browser browser_;
};

/// Nothing in it asks the engine but load(), readComputer() and the update of everything.
class FXQLuBrowser : public FXQBrowserWrap<LuProcessor::LuBrowser, FXQLuBrowserItem> {
  FXDECLARE(FXQLuBrowser)

 public:
  enum Color : unsigned { primaryColor, logicalColor, freeColor, unsupportedColor, volumeColor, colorCount };

  FXQLuBrowser();
  ~FXQLuBrowser() override;

  /// Reads the disks anew, with all that is queued. False when the user gave up waiting: the items stay as they were.
  bool load(Common::WStringView waitText);
  /// For the engine's thread.
  static FXQLuBrowserItem::Computer readComputer();
  void setComputer(FXQLuBrowserItem::Computer computer);
  /// Shows the places of these as taken, whenever the disks are read: who makes a partition there destroys them.
  void setLostVolumes(std::vector<ForeignVolume> volumes) { lostVolumes_ = std::move(volumes); }
  /// Null before the first.
  FXQLuBrowserItem::Computer getComputer() const { return getModel() ? getModel()->computer() : nullptr; }
  /// The space of a disk, by the engine's number, that begins at this sector; null when none does.
  FXQBrowserItemPtr findSpace(std::uint64_t disk, std::uint64_t first) const;

  /// Kinds of LuProcessor::ItemKind that can't be selected: at first none. foreignSpace stands for everything that lies
  /// on disks.
  void setKindSelectable(std::uint32_t kind, bool selectable, bool notify = true);
  /// But for disks that hold volumes or a GPT that can't be read.
  void setAllKindsSelectable(bool selectable, bool notify = true);

  bool isEnabled(const FXQBrowserItem* item) const override;
  bool isItemHidden(const FXQBrowserItem* item) const { return !isVisible(item); }
  /// Marked up: what it is, its model and its size.
  Common::WString getItemDescription(const FXQBrowserItem* item) const override;
  Common::WString getItemTip(const FXQBrowserItem* item) const override;

  /// Another window of the program has chosen an item.
  long onItemChosen(FXObject*, FXSelector, void*);
  FXIcon* getItemIcon(const FXQBrowserItem* item, unsigned size) const override;
  FXIcon* getItemOpenIcon(const FXQBrowserItem* item, unsigned size) const override { return getItemIcon(item, size); }
  unsigned getItemOverlayCount(const FXQBrowserItem* item) const override;
  FXIcon* getItemOverlayIcon(const FXQBrowserItem* item, unsigned position, unsigned size) const override;
  FXColor getItemColor(const FXQBrowserItem* item) const;

  // The user's colours. All browsers share them: the first reads them from the settings, the last writes them back
  /// colorCount stands for what has none.
  static FXColor getColor(unsigned index) { return index == colorCount ? 0 : colorTable_.at(index); }
  /// It is shown at once wherever there is a browser.
  static void setColor(unsigned index, FXColor color);
  static void readColors();
  static void writeColors();

 protected:
  /// Who asks for everything gets the disks as they are by now.
  void update(std::uint32_t updates) override;

 private:
  static inline std::array<FXColor, colorCount> colorTable_{};
  static inline unsigned browserCount_ = 0;

  std::set<std::uint32_t> unselectableKinds_;
  std::vector<ForeignVolume> lostVolumes_;
};
