// What all items have that windows show of the disks: computers, disks, and what lies on them.
//
// An item is read whole when it is made and never changes. Any thread may keep it and ask it, while the engine goes on.
#pragma once

#include <cstdint>
#include <optional>
#include <set>

#include "processor/browser.h"

namespace LuProcessor {

enum ItemKind : std::uint32_t {
  computerItem = 1,
  plainDisk = 2,
  managedDisk = 3,  // an old disk manager stands before its partitions
  dynamicDisk = 4,
  volumeDisk = 5,  // holds volumes, which may span disks
  gptDisk = 6,     // with a GPT that can't be read
  tableSpace = 7,
  foreignSpace = 8,  // belongs to a disk manager, a dynamic disk, an unreadable GPT or a lost volume
  unknownSpace = 9,
  freeSpace = 10,
  primaryPartition = 11,
  logicalPartition = 12,
  volumePartition = 13,
  mbrSpace = 14
};

/// What getText is asked for.
enum TextColumn : std::uint32_t {
  nameColumn = 0,
  typeColumn = 5,  // 6 and 7 are the same
  capacityColumn = 8,
  numberColumn = 9,
  deviceColumn = 10,
  modelColumn = 11,
  interfaceColumn = 12,
  positionColumn = 13,  // on the old ATA cables
  dynamicColumn = 14,
  labelColumn = 15,
  letterColumn = 16,
  typeNumberColumn = 17,
  fileSystemColumn = 18,
  flagsColumn = 19,
  freeColumn = 20,
  freePercentColumn = 21,
  usedColumn = 22,
  usedPercentColumn = 23,
  firstSectorColumn = 24,
  lastSectorColumn = 25,
  letter95Column = 26,
  letter9xColumn = 27,
  biosNameColumn = 28,  // and 29
  linuxNameColumn = 30,
  linuxNameOrPlaceColumn = 31,
  dataSizeColumn = 33,
  volumePathColumn = 34
};

class BrowserItem : public Processor::DefineInterface<0x1F658064, Processor::BrowserItem> {
 public:
  // On the engine's thread
  /// Makes the engine stand at what the item was read from. False when that is gone.
  virtual bool select() = 0;
  /// Whether it stands there.
  virtual bool isSelected() const = 0;

  /// The engine's own name for it; false, and out unchanged, when there is none.
  virtual bool getName(Processor::String& out) const = 0;
  virtual ItemKind getKind() const = 0;
  virtual bool hasChildren() const { return false; }
};

class Holder : public Processor::DefineInterface<0x20672864, BrowserItem, Processor::TextInterface,
                                                 Processor::ColorInterface, Processor::IconInterface> {
 public:
  /// Of what the engine stands at.
  Holder();

  bool getName(Processor::String& out) const override;
  bool isKindIn(const std::set<std::uint32_t>& kinds) const { return kinds.contains(getKind()); }
  // How the item's computer names its partitions
  bool isNamingStyle1() const { return namingStyle_ == 1; }
  bool isNamingStyle2() const { return namingStyle_ == 2; }
  bool isNamingStyle3() const { return namingStyle_ == 3; }  // by device
  /// Nothing when the item shows nothing there.
  virtual std::optional<Processor::String> textOf(std::uint32_t column) const = 0;

  /// The item itself: there is nothing in it that could change.
  Processor::CountedPtr<Processor::BrowserItem> clone() override;
  bool getText(std::uint32_t column, Processor::String& out, std::uint32_t options) override;
  std::uint32_t getStateIcon() override { return 0; }

 private:
  const std::uint64_t namingStyle_;
  const Processor::String name_;
};

/// Base of an item that can be asked for as T.
template <class T, class Base>
class DefineItem : public Base {
 public:
  Processor::InterfaceRef queryInterface(std::uint32_t id) override {
    return Processor::findInterface<T>(static_cast<T*>(this), id);
  }
  const Processor::MetaClass& getMetaClass() const override {
    return Processor::InterfaceMetaClass<Holder>::instance();
  }
};

}  // namespace LuProcessor
