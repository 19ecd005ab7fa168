// The transactions of a journal. Each has lists of blocks with their places on the volume, and behind each list its
// blocks. They go round in the journal, behind its header.
#pragma once

#include "fsdrivers/hfsplus/layout.h"
#include "resizer/framework/block_remap_disk.h"

namespace hfsplus {

// The journal itself is in the byte order of the machine that wrote it. Only that of today's is read.

/// Its entries follow.
struct BlockListHeader {
  enum Flag : std::uint32_t { hasChecksums = 1, beginsTransaction = 2 };

  le16 capacity, entryCount;  // the rest of this header counts as one
  le32 bytesUsed, checksum, flags;
  le64 next;  // where a Mac had the transaction's next list in its memory
  std::array<std::byte, 4> unused;
  le32 sequence;
};
static_assert(sizeof(BlockListHeader) == 32);

struct BlockEntry {
  static constexpr std::uint64_t cancelled = ~std::uint64_t{0};

  le64 sector;
  le32 size, checksum;
};

std::uint32_t journalChecksum(std::span<const std::byte> bytes);

/// Of a header, which says its checksum itself.
template <class Header>
std::uint32_t checksumOfHeader(Header header) {
  header.checksum = 0;
  return journalChecksum(bytesOf(header));
}
bool isValidChecksum(std::uint32_t stored, std::uint32_t right);

/// From each sector of the volume to the one that has its latest copy.
using HFSPlusReplayItemsMap = resizer::RemapTable;

/// Sectors of the volume.
Bytes readSectors(Fdisk::SimpleDisk& device, std::uint64_t position, std::uint64_t length);

/// The part of the journal that transactions go round in. Places count from the journal's start.
class HFSPlusJournalCircularBuffer {
 public:
  HFSPlusJournalCircularBuffer(Fdisk::SimpleDisk& device, std::uint64_t offset, std::uint64_t size)
      : device_(device), sectorSize_(device.sectorSize()), offset_(offset), size_(size) {}

  std::uint32_t sectorSize() const { return sectorSize_; }
  std::uint64_t advance(std::uint64_t place, std::uint64_t distance) const;
  Bytes Read(std::uint64_t place, std::uint64_t length) const;
  /// On the volume.
  std::uint64_t sectorAt(std::uint64_t place) const { return (offset_ + place) / sectorSize_; }
  /// Whether the sectors are on the volume, and none is the journal's.
  bool mayBeTarget(std::uint64_t sector, std::uint64_t count) const;
  /// Of all that goes round.
  std::uint64_t length() const { return size_ - sectorSize_; }

 private:
  Fdisk::SimpleDisk& device_;
  const std::uint32_t sectorSize_;
  const std::uint64_t offset_, size_;
};

/// One list, which may be only a part of a transaction.
class HFSPlusTransaction {
 public:
  /// Nothing where none begins.
  static std::optional<HFSPlusTransaction> read(const HFSPlusJournalCircularBuffer& journal, std::uint64_t place,
                                                std::uint32_t listSize);

  bool isFirstPart() const { return header_.flags.value() & header_.beginsTransaction; }
  bool isContinued() const { return header_.next.value() != 0; }
  /// 0 for a list without checksums: those are older than the numbers.
  std::uint32_t sequence() const { return hasChecksums() ? header_.sequence.value() : 0; }
  std::uint32_t length() const { return header_.bytesUsed.value(); }

  /// Adds its blocks to those that the map has still to take over. False when one isn't what its checksum says.
  bool Apply(HFSPlusReplayItemsMap& items) const;

 private:
  HFSPlusTransaction(const HFSPlusJournalCircularBuffer& journal, std::uint64_t place, std::uint32_t listSize,
                     const BlockListHeader& header)
      : journal_(journal), place_(place), listSize_(listSize), header_(header) {}

  bool hasChecksums() const { return header_.flags.value() & header_.hasChecksums; }

  const HFSPlusJournalCircularBuffer& journal_;
  std::uint64_t place_;
  std::uint32_t listSize_;
  BlockListHeader header_;
};

/// All lists from a place to the end, and on: a Mac writes the journal's header late.
class HFSPlusTransactionIterator {
 public:
  HFSPlusTransactionIterator(const HFSPlusJournalCircularBuffer& journal, std::uint64_t start, std::uint64_t end,
                             std::uint32_t listSize)
      : journal_(journal), place_(start), end_(end), listSize_(listSize) {}

  /// Null behind the last one. Throws FileCorrupt for none in front of the end.
  const HFSPlusTransaction* Next();

  /// Behind the one that Next answered last.
  std::uint64_t place() const { return place_; }
  bool isPastEnd() const { return isPastEnd_; }

 private:
  const HFSPlusJournalCircularBuffer journal_;
  std::uint64_t place_, passed_ = 0;
  const std::uint64_t end_;
  const std::uint32_t listSize_;
  std::uint32_t sequence_ = 0;
  bool isPastEnd_ = false;
  std::optional<HFSPlusTransaction> current_;
};

}  // namespace hfsplus
