// The journal of an HFS+ volume. What waits in it is read through, and replayed before the first change. The driver's
// own changes go straight to their places.
#pragma once

#include "fsdrivers/hfsplus/journal/transactions.h"

namespace hfsplus {

struct JournalInfoBlock {
  enum Flag : std::uint32_t { isInVolume = 1, isOnOtherDevice = 2, needsInitialization = 4 };

  u32 flags;
  std::array<std::byte, 32> device;
  u64 offset, size;  // in bytes
};

/// Behind it the transactions go round.
struct JournalHeader {
  static constexpr std::uint32_t ownMagic = 0x4A4E4C78, ownEndian = 0x12345678;

  le32 magic, endian;
  le64 start, end;  // of those that wait, in bytes from the journal's start
  le64 size;
  le32 blockListSize, checksum, headerSize;
};
static_assert(sizeof(JournalHeader) == 44);

class HFSPlusJournal {
 public:
  /// Writes nothing. The device is the volume as it lies on the disk.
  HFSPlusJournal(Fdisk::SimpleDisk& device, const VolumeHeader& volume);

  /// False while something waits, or while it isn't set up.
  bool IsClean() const { return !needsInitialization() && header_.start.value() == header_.end.value(); }
  const HFSPlusReplayItemsMap& replayItems() const { return replayItems_; }
  /// The volume as it is after the replay.
  std::unique_ptr<resizer::BlockRemapDisk> createView() const;
  /// Leaves it clean. The blocks are on the disk before it is emptied.
  void Replay();

  /// In bytes of the volume: its info block, and itself.
  std::uint64_t infoPosition() const { return infoPosition_; }
  std::uint64_t offset() const { return info_.offset.value(); }
  std::uint64_t size() const { return info_.size.value(); }

 private:
  bool needsInitialization() const { return info_.flags.value() & JournalInfoBlock::needsInitialization; }
  void checkInfoBlock(const VolumeHeader& volume) const;
  void checkHeader() const;

  void overwrite(std::uint64_t position, std::span<const std::byte> start, bool clearsRest = false);

  void readTransactions();
  void Initialize();
  void MarkEmpty(bool isNew);

  Fdisk::SimpleDisk& device_;
  const std::uint32_t sectorSize_;
  const std::uint64_t infoPosition_;
  JournalInfoBlock info_{};
  JournalHeader header_{};
  HFSPlusReplayItemsMap replayItems_;
};

}  // namespace hfsplus
