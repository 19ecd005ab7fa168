// A partition of the model, as a file-system driver reads and writes it.
#pragma once

#include "engine/model/holder.h"
#include "engine/model/vol_handler.h"

/// Counts from the partition's start. A sector that can't be read is an error, never zeros: those would pass for free
/// space. It outlives holders and disks, which every rescan may replace.
class PartitionDevice final : public Fdisk::SimpleDisk {
 public:
  explicit PartitionDevice(const holder& partition);
  ~PartitionDevice() override;

  /// Keeps the system from mounting it while this lives. Nobody is asked, and nothing is dismounted.
  [[nodiscard]] Common::Error lock();

  [[nodiscard]] Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override;
  [[nodiscard]] Common::Error sync() override;
  void reportChanged(std::uint64_t first, std::uint64_t count) override;

 private:
  stddisk* findDisk() const;

  const std::uint32_t diskNumber_;
  const std::uint64_t first_;
  const VolHandlerPtr volume_;  // null where the system shows none
  bool hasLocked_ = false;
};

/// The volume that the system shows in the partition's place; null without one.
vol_handler* systemVolumeOf(const holder& partition);
