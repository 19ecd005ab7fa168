// The loader's files, as its boot code finds them: blocks of the image's file system, scattered over a partition, that
// three levels of maps put in order. There are one or two copies of it all.
#pragma once

#include <limits>
#include <vector>

#include "boot/maker_loader/activator_header.h"
#include "boot/views/views.h"

namespace LoaderActivator {

/// One sector. Block numbers count from the start of the data area.
struct AreaDescriptor {
  static constexpr std::size_t mostIndexBlocks = 122;

  std::array<char, 4> magic;  // "TKN1"
  le32 dataStart;             // a sector of the disk
  le32 blockLimit;            // one more than the highest block in the maps
  le32 mapEntries;
  le32 firstDirectoryBlock;  // a logical block
  le16 sectorsPerBlock;
  le16 directoryBlocks;
  std::array<le32, mostIndexBlocks> mapIndex;

  bool isValid() const;
};
static_assert(sizeof(AreaDescriptor) == 512);
inline constexpr std::array<char, 4> areaMagic = {'T', 'K', 'N', '1'};

/// As a short entry of FAT, with other fields between.
struct LoaderDirEntry {
  std::array<char, 11> name;
  std::array<std::uint8_t, 9> notUsed;
  le16 clusterHigh;
  std::array<std::uint8_t, 4> notUsedEither;
  le16 clusterLow;
  le32 size;
};
static_assert(sizeof(LoaderDirEntry) == 32);

/// The entry's first logical block.
std::uint32_t directoryEntryCluster(const LoaderDirEntry& entry);
/// It ends the directory.
inline bool isEndEntry(const LoaderDirEntry& entry) { return entry.name[0] == '\0'; }

/// The sector that the master boot record leads to. Copies share the partition's device.
class LoaderBootSector {
 public:
  /// Finds and reads that of the computer's active loader. Throws.
  void locate(const kel::ComputerPtr& computer);
  void readSector();
  /// Throws ActivationError::invalidBootSector.
  PatchArea patchArea() const;
  /// Reads the sector of a descriptor, and answers its place from the partition's start. Throws.
  std::uint32_t readSlotSector(std::span<std::byte, bootSectorSize> buffer, Slot slot) const;
  /// Where there are two copies, the other becomes the first.
  void reverseCopyLists();
  /// Throws only if it is told to.
  Common::Error write(bool throwsErrors);

  const std::shared_ptr<Fdisk::SimpleDisk>& device() const { return device_; }
  std::uint32_t partitionStart() const { return partitionStart_; }

 private:
  std::shared_ptr<Fdisk::SimpleDisk> device_;
  std::uint32_t partitionStart_ = 0, offset_ = 0;  // the offset from there
  std::vector<std::byte> sector_;
  bool areListsReversed_ = false;
};

/// One copy. Copies of the object take its caches with them.
class LoaderArea {
 public:
  /// Throws for an area that can't be one. Position 0 is the first copy, 8 the second.
  void open(const LoaderBootSector& bootSector, unsigned position);
  bool isOpen() const { return device_ != nullptr; }
  /// Where its descriptor stands now. False when it stands nowhere, and the slot stays.
  bool slotOf(const LoaderBootSector& bootSector, Slot& slot) const;

  std::uint32_t blockSize() const { return sectorsPerBlock_ * static_cast<std::uint32_t>(bootSectorSize); }

  // Blocks are logical ones; the buffer has room for all of them. These end with the first error.
  [[nodiscard]] Common::Error mapBlock(std::uint32_t block, std::uint64_t& sector);
  [[nodiscard]] Common::Error readBlocks(std::byte* buffer, std::uint32_t first, std::uint32_t count);
  [[nodiscard]] Common::Error writeBlocks(const std::byte* buffer, std::uint32_t first, std::uint32_t count);

  /// Appends all up to the end. What was read before an error stays.
  [[nodiscard]] Common::Error readDirectory(std::vector<LoaderDirEntry>& entries);
  static constexpr std::uint32_t notFound = std::numeric_limits<std::uint32_t>::max();
  /// The block with the entry, which is read into `entries`, and the entry's index there or notFound.
  [[nodiscard]] Common::Error findEntryByCluster(std::vector<LoaderDirEntry>& entries, std::uint32_t cluster,
                                                 std::uint32_t& block, std::uint32_t& index);
  /// Nothing for a file that isn't listed.
  [[nodiscard]] Common::Error setEntrySize(std::uint32_t cluster, std::uint32_t size);

 private:
  /// A map block, and which one it is.
  struct MapCache {
    std::vector<le32> entries;
    std::uint32_t key = notFound;
  };

  std::uint32_t entriesPerBlock() const { return blockSize() / sizeof(le32); }
  [[nodiscard]] Common::Error locate(std::uint32_t blockNumber, std::uint64_t& sector) const;
  [[nodiscard]] Common::Error load(MapCache& cache, std::uint32_t key, std::uint32_t blockNumber);

  std::shared_ptr<Fdisk::SimpleDisk> device_;
  std::uint32_t partitionStart_ = 0, descriptorOffset_ = 0, sectorsPerBlock_ = 0;
  AreaDescriptor descriptor_{};
  MapCache index_, map_;
};

}  // namespace LoaderActivator
