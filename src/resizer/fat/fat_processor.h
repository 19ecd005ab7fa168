// FAT12, FAT16 and FAT32. Its work is spread over files by subject: each group below names its own.
#pragma once

#include "resizer/fat/boot_code.h"
#include "resizer/fat/chains.h"
#include "resizer/fat/directory.h"
#include "resizer/fat/fat_source_processor.h"

namespace resizer {

class FATProcessor : public FATSourceProcessor {
 public:
  enum Flag : std::uint32_t { NeedsCheck = 0x1, TablesDiffer = 0x2, InvalidLongName = 0x4, TableTooShort = 0x40 };

  std::uint32_t GetType() const override { return type_; }
  void ReadSuperblock() override;
  void ReadControlStructures(CheckLevel level, const GenericPartitionInfo* known) override;
  void ReadAll() override;
  /// A bit for each cluster. What lies in front of them is in use, too.
  void GetBitmap(Bitmap& used) override;
  bool HasRootFolder() const override;
  std::optional<FilePlace> FindFileAt(std::uint64_t sector) override;
  std::optional<FileBirths> ReadFileBirths() const override;
  std::optional<std::uint64_t> ReadLastWrite() const override;
  /// The type values: reserved sectors, 1 for FAT12, sectors of a table, sectors of the fixed root directory, root
  /// entries in use. The type byte is the number of tables.
  void GetPartitionInfo(GenericPartitionInfo& info) const override;
  void SetPartitionInfo(const GenericPartitionInfo& info) override;
  const Fat::Geometry& geometry() const { return geometry_; }

  // volume_label.cpp
  void SetVolumeLabel(const DestinationOptions& options) override;
  void MarkUnsound() override;

  // new_volume.cpp
  void CalculateParameters(const DestinationOptions& options, const FSProcessor* source) override;
  void Format() override;

  // copy.cpp
  void Resize(FSProcessor& source) override;

  // merge.cpp
  std::unique_ptr<FSProcessor> Merge(FSProcessor& second, const char16_t* folderName) override;
  /// Makes room in the root directory of a copy.
  void reserveRootEntries(std::uint32_t count);
  /// The same for "." and "..", in place of the label.
  void turnRootIntoDirectory();
  std::uint32_t rootEntriesInUse() const { return rootEntriesInUse_; }
  /// The cluster by which the directories in the root directory of a copy name it: 0, unless it is none any more.
  std::uint32_t rootReference = 0;

  // source.cpp
  FATProcessor& GetFATProcessor() override { return *this; }
  Fat::ClusterNeeds clusterNeeds() const override { return clusterNeeds_; }
  void SetDestination(const FATProcessor& destination) override;
  std::uint32_t blocksPerCluster() const override { return blocks_.inTheirCluster; }
  std::uint64_t GetUsedBlockCount() const override { return (blockCount_ - freeBlocks_) * blocks_.inOurCluster; }
  std::uint64_t GetRootDirectoryBlocks() const override;
  void InvertFAT() override;
  std::uint64_t firstBlockCount() const override;
  std::uint64_t GetFirstBlockIndex(Fat::Block block) const override;
  Fat::Block GetBlockPosition(std::uint64_t index) const override;
  Fat::Block GetNextBlock(Fat::Block block) const override;
  Fat::Block GetRootFirstBlock() const override;
  std::vector<std::uint32_t> GetDataAlignments(std::uint32_t unit) const override;
  unsigned GetSectorState(std::uint64_t sector, std::uint64_t count) const override;
  void StartCoping(const FATProcessor* destination) override;
  Fat::Block GetExactBlock(std::uint64_t sector) override;
  std::size_t GetBlocks(std::span<Fat::Block> list) override;
  bool isHandedOut() const override { return handing_.isRootOut && handing_.passed == chains_.size(); }
  std::uint64_t GetSourceSector() const override;
  void ReadBlocks(std::span<std::byte> buffer, std::span<const Fat::Block> list, const Fat::BlockMap& map) override;

 protected:
  explicit FATProcessor(std::uint32_t type) : type_(type) {}

 private:
  class Check;
  class Copy;

  /// What a full check notes for a copy, by rank. The root directory isn't among it: that one stays in memory.
  struct Contents {
    Bitmap heads;                  // of files, directories and lost chains
    Bitmap directories;            // all their clusters
    Fat::RunArray usedSectors{0};  // a directory's as if its entries were packed
  };
  /// How the volume is cut for a destination.
  struct Blocks {
    std::uint32_t sectors = 1;
    std::uint32_t inOurCluster = 1, inTheirCluster = 1;  // at least one of them is 1
    bool isForFat32 = false;
    Fat::RunArray owners;  // by rank: the one that it is handed out with, and that begins its directory or new cluster
    Bitmap firsts;         // by rank: it begins a new cluster
    std::optional<CountedBitmap> firstIndex;
  };
  struct Handing {
    Bitmap out;  // by block
    bool isRootOut = false;
    std::uint64_t firstRank = 0, passed = 0;  // it goes round all ranks
  };

  bool isFat32() const { return type_ == FSType::fat32; }
  /// From the volume's start.
  std::uint64_t sectorOfPosition(std::uint64_t position) const;
  std::uint64_t sectorOfRank(std::uint64_t rank) const { return sectorOfPosition(chains_.positionOf(rank)); }
  /// Throws unless a used cluster has that number.
  std::uint64_t rankOfCluster(std::uint32_t cluster) const;
  /// 0 for an empty file, and for the root directory as seen from the directories in it.
  std::uint32_t GetFirstCluster(const Fat::DirectoryEntry& entry) const { return entry.cluster(isFat32()); }
  std::uint32_t rootSectorsInUse() const;

  void takeGeometry(const Fat::Geometry& geometry);
  void takeMeasurement(const GenericPartitionInfo& info);
  void UpdateMinimumSize();
  Fat::Directory readDirectory(std::uint64_t firstRank) const;
  /// Without a look at the tables: as far as it lies in one piece, and no farther than that many sectors.
  Fat::Directory readStartOfRoot(std::uint64_t most) const;
  void ReadRootDirectory();

  // volume_label.cpp
  static Fat::ShortName encodeLabel(std::u16string_view label);
  void takeLabel(const Fat::ShortName& label);
  /// The boot sector has a text for none.
  Fat::ShortName labelOfBootSector() const;
  std::size_t findPlaceForLabel() const;
  std::uint64_t placeInRoot(std::size_t index) const;
  void WriteRootDirectory();
  void extendRoot(const Fat::DirectoryEntry& entry);
  void writeTableEntry(std::uint32_t cluster, std::uint32_t value);
  void takeFromFreeCount();
  void updateBootSectors(const std::function<void(Fat::BootSector::Description&)>& change);

  // new_volume.cpp
  /// Answers the source's record.
  GenericPartitionInfo takeOver(FATSourceProcessor& source);
  void keepOffBadClusters(const FATSourceProcessor& source);
  void writeRoot(std::uint64_t sector, std::uint32_t count);
  void PrepareBootArea(const FATProcessor* source);
  template <class Sector>
  void putInBootArea(std::uint32_t sector, const Sector& contents);
  void describeVolume(Fat::BootSector& boot) const;
  void WriteSystemArea();

  // source.cpp
  std::uint64_t rankOfBlock(Fat::Block block) const { return static_cast<std::uint64_t>(block) / blocks_.inOurCluster; }
  Fat::Block blockOfRank(std::uint64_t rank) const { return static_cast<Fat::Block>(rank * blocks_.inOurCluster); }
  std::uint64_t sectorOfBlock(Fat::Block block) const;
  std::uint32_t usedBlocksOf(std::uint64_t rank) const;
  /// The first block that begins at a sector of the drive.
  Fat::Block firstBlockAt(std::uint64_t sector) const;
  Fat::Block blockThatStaysAt(std::uint64_t sector) const;
  unsigned stateOfCluster(std::uint64_t position, std::uint64_t first, std::uint64_t end) const;
  template <class Function>
  void forEachRankWith(std::uint64_t owner, Function function) const;
  void listBlocks(std::uint64_t owner, std::vector<Fat::Block>& list) const;
  void markHandedOut(std::uint64_t owner);
  std::size_t readDirectoryBlocks(std::span<std::byte> buffer, std::uint64_t rank, const Fat::BlockMap& map) const;
  std::size_t readFileBlocks(std::span<std::byte> buffer, std::span<const Fat::Block> list) const;
  Fat::Directory ConvertDirectory(const Fat::Directory& entries, const Fat::BlockMap& map, bool isRoot) const;

  const std::uint32_t type_;
  Fat::Geometry geometry_;
  Fat::BootCode bootCode_;
  Fat::ShortName volumeLabel_ = Fat::noLabel;
  Fat::Chains chains_;
  Fat::Directory root_;
  std::uint32_t rootEntriesInUse_ = 1;  // with one for the label, whether there is one or not
  Fat::ClusterNeeds clusterNeeds_ = Fat::ClusterNeeds::of(1);
  /// Windows NT and its recovery console start the system that was there before from a copy of its boot sector.
  std::array<std::uint64_t, 2> bootSectorFiles_{};  // sectors on the drive; 0: none

  // As a source.
  Contents contents_;
  Blocks blocks_;
  Handing handing_;

  // As a destination.
  std::optional<Fdisk::AlignedBuffer> bootArea_;  // the reserved sectors
  Fat::BootSector boot_{};
  std::uint32_t hiddenSectors_ = 0;
  bool keepsPlacement_ = false;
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
