// The computer's disks and what lies on them, for the lists and maps of the window.
#pragma once

#include <cstdint>
#include <set>

#include "gui/views/fxq_browser.h"
#include "operations/computer.h"
#include "platform/toolkit/fx_stock_color.h"

/// Answers for an item of the model.
class FXQBrowserWrapItem : public FXQBrowserItem {
  FXDECLARE(FXQBrowserWrapItem)

 public:
  using Model = Processor::CountedPtr<LuProcessor::Holder>;

  explicit FXQBrowserWrapItem(Model model) : model_(std::move(model)) {}

  LuProcessor::Holder& model() const { return *model_.get(); }
  /// A column of LuProcessor::TextColumn; empty where the item shows nothing.
  Common::WString getText(std::uint32_t column) const;

  Relation compare(const FXQBrowserItem& other) const override;
  std::uint32_t getKind() const override { return model_->getKind(); }
  bool hasChildren() const override { return model_->hasChildren(); }

 private:
  Model model_;
};

/// A disk, or a space on it. It was read from the engine before, and is asked at any time.
class FXQLuBrowserItem final : public FXQBrowserWrapItem {
  FXDECLARE(FXQLuBrowserItem)

 public:
  using Computer = Processor::CountedPtr<LuProcessor::Computer>;

  FXQLuBrowserItem(Computer computer, Model model)
      : FXQBrowserWrapItem(std::move(model)), computer_(std::move(computer)) {}

  /// As a Disk, a DiskSpace or a Partition, which is a space too; null when it is none.
  template <class T>
  const T* as() const {
    return dynamic_cast<const T*>(&model());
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
  Computer computer_;
};

/// Nothing in it asks the engine but load() and readComputer().
class FXQLuBrowser : public FXQBrowser {
  FXDECLARE(FXQLuBrowser)

 public:
  enum Color : unsigned { primaryColor, logicalColor, freeColor, unsupportedColor, volumeColor, colorCount };

  /// Reads the disks anew, with all that is queued. False when the user gave up waiting: the items stay as they were.
  bool load(Common::WStringView waitText);
  /// For the engine's thread.
  static FXQLuBrowserItem::Computer readComputer();
  void setComputer(FXQLuBrowserItem::Computer computer);
  const FXQLuBrowserItem::Computer& getComputer() const { return computer_; }
  /// The space of a disk, by the engine's number, that begins at this sector; null when none does.
  FXQBrowserItemPtr findSpace(std::uint64_t disk, std::uint64_t first) const;

  /// Kinds of LuProcessor::ItemKind that can't be selected: at first none. foreignSpace stands for everything that lies
  /// on disks.
  void setKindSelectable(std::uint32_t kind, bool selectable);
  /// But for disks that hold volumes or a GPT that can't be read.
  void setAllKindsSelectable(bool selectable);

  std::unique_ptr<FXQBrowserIterator> createIterator(FXQBrowserItem* parent) override;
  bool isEnabled(const FXQBrowserItem* item) const override;
  Common::WString getItemName(const FXQBrowserItem* item) const override;
  Common::WString getItemText(const FXQBrowserItem* item) const override { return getItemName(item); }
  bool isItemHidden(const FXQBrowserItem* item) const { return !isVisible(item); }
  /// Marked up: what it is, how large, and how much of it is free.
  Common::WString getItemDescription(const FXQBrowserItem* item) const override;
  Common::WString getItemTip(const FXQBrowserItem* item) const override;

  /// Another window of the program has chosen an item.
  long onItemChosen(FXObject*, FXSelector, void*);
  FXIcon* getItemIcon(const FXQBrowserItem* item, unsigned size) const override;
  unsigned getItemOverlayCount(const FXQBrowserItem* item) const override;
  FXIcon* getItemOverlayIcon(const FXQBrowserItem* item, unsigned position, unsigned size) const override;
  FXColor getItemColor(const FXQBrowserItem* item) const;

  /// The user's colours, kept in the settings. A new one is shown at once wherever there is a browser.
  static FXColor getColor(unsigned index);
  static void setColor(unsigned index, FXColor color);

 private:
  FXQLuBrowserItem::Computer computer_;
  std::set<std::uint32_t> unselectableKinds_;
};
