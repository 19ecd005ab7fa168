// One of the two copies of the volume header, and the format's dates.
#pragma once

#include "fsdrivers/framework/driver.h"
#include "fsdrivers/hfsplus/layout.h"

namespace hfsplus {

// Seconds since 1904, UTC. Those before 1970 stand for the years after 2040, as Linux reads them.
std::uint32_t CurrentHFSDate();
std::uint32_t UnixMillisecondsToHFSDate(std::int64_t milliseconds);
std::uint64_t HFSDateToUnixMilliseconds(std::uint32_t date);

class HFSPlusVolumeHeader : public VolumeHeader {
 public:
  /// Reads the one at that byte of the volume, whatever it holds.
  HFSPlusVolumeHeader(FileSystemDriver& driver, std::uint64_t position);

  std::uint64_t position() const { return position_; }
  /// The sector with that byte of it. FileCorrupt past its end and inside a sector.
  SectorRun GetBlockArea(std::uint64_t position = 0) const;
  bool IsBadSignature() const;
  bool IsBadBlockSize() const;
  bool ExceedsVolume() const;
  bool HasBadForkData() const;
  bool isSound() const { return !IsBadSignature() && !IsBadBlockSize() && !ExceedsVolume() && !HasBadForkData(); }
  bool IsJournalInfoBlockOutside() const {
    return BlocksToDeviceBlocks(journalInfoBlock.value()) >= driver_.GetBlockCount();
  }
  bool isLocked() const { return has(hardwareLock | softwareLock); }
  bool WasNotUnmounted() const { return !has(unmounted) && has(inconsistent); }
  std::uint64_t BlocksToDeviceBlocks(std::uint64_t blocks) const {
    return blocks * (blockSize.value() / driver_.GetBlockSize());
  }
  std::uint64_t volumeBytes() const { return std::uint64_t{totalBlocks.value()} * blockSize.value(); }

  // These change only what is in memory.

  /// Signed by us: a Mac checks a journaled volume only if another system had it last.
  void MarkMounted();
  void MarkUnmounted();
  /// This one date is in local time.
  void TouchModifyDate();
  /// All that changes while the volume is used, but for the marks.
  void CopyFrom(const VolumeHeader& other);

  /// Into the cache, unless it is there already.
  void Flush(WritePhase phase);

 private:
  bool IsForkDataValid(const ForkData& fork, std::uint32_t id) const;

  FileSystemDriver& driver_;
  const std::uint64_t position_;
};

}  // namespace hfsplus
