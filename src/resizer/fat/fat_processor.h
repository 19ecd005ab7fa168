// FAT12, FAT16 and FAT32.
#pragma once

#include <functional>

#include "resizer/fat/layout.h"
#include "resizer/fat/table.h"
#include "resizer/framework/fs_processor.h"

namespace resizer {

class FATProcessor : public FSProcessor {
 public:
  enum Flag : std::uint32_t { NeedsCheck = 0x1, TablesDiffer = 0x2, InvalidLongName = 0x4, TableTooShort = 0x40 };

  std::uint32_t GetType() const override { return type_; }
  void ReadSuperblock() override;
  void ReadControlStructures(CheckLevel level, const GenericPartitionInfo* known) override;
  /// The first type values: reserved sectors, 1 for FAT12, sectors of a table, sectors of the fixed root directory. The
  /// type byte is the number of tables.
  void GetPartitionInfo(GenericPartitionInfo& info) const override;
  bool HasRootFolder() const override;
  void SetVolumeLabel(const DestinationOptions& options) override;

 protected:
  explicit FATProcessor(std::uint32_t type) : type_(type) {}

 private:
  class Check;

  std::uint64_t dataStart() const;
  std::uint64_t sectorOf(std::uint32_t cluster) const;
  Fat::Table openTable(std::uint32_t number) const;
  std::uint32_t clusterOf(const Fat::DirectoryEntry& entry) const;
  std::vector<Fat::DirectoryEntry> readDirectory(Fat::Table& table, std::uint32_t cluster) const;
  void readRootDirectory(Fat::Table& table);
  std::uint64_t placeInRoot(Fat::Table& table, std::size_t index) const;
  void writeLabelEntry(Fat::Table& table, std::string_view name);
  void updateBootSectors(const std::function<void(Fat::BootSector::Description&)>& change);

  const std::uint32_t type_;
  std::uint64_t sectorCount_ = 0;  // as the boot sector states it
  std::uint32_t reservedSectors_ = 0, tableSectors_ = 0, tableCount_ = 0, activeTable_ = 0;
  bool keepsAllTables_ = true;
  std::uint32_t rootSectors_ = 0;  // of the fixed root directory
  std::uint32_t rootCluster_ = 0;  // 0: the root directory is the fixed one
  unsigned entryWidth_ = 32;
};

/// FAT12 as well: the number of clusters alone tells them apart.
class FAT16Processor : public FATProcessor {
 public:
  FAT16Processor() : FATProcessor(FSType::fat16) {}
};

class FAT32Processor : public FATProcessor {
 public:
  FAT32Processor() : FATProcessor(FSType::fat32) {}
};

}  // namespace resizer
