// A disk that shows a volume as it will be once its journal is replayed, without writing anything.
#pragma once

#include "fdisk/simple_disk.h"
#include "resizer/framework/remap_table.h"

class JournalReplayDisk : public Fdisk::SimpleDisk {
 public:
  /// Makes the disk below what this one shows.
  [[nodiscard]] virtual Common::Error Apply() = 0;
  /// Undoes what the journal changed in a block to keep it.
  virtual void Unescape(std::byte* block) const = 0;
};

namespace resizer {

/// Its sectors have the numbers of the drive's. It can only be read, by one thread at a time.
class BlockRemapDisk : public JournalReplayDisk {
 public:
  /// The table's blocks count from start.
  BlockRemapDisk(Fdisk::SimpleDisk& drive, std::uint64_t start, std::uint32_t sectorsPerBlock, RemapTable table);

  [[nodiscard]] Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override;
  /// After a failure the view stays as it was, and Apply may be tried again.
  [[nodiscard]] Common::Error Apply() override;
  void Unescape(std::byte* block) const override;

 protected:
  std::uint32_t blockSize() const { return sectorsPerBlock_ * sectorSize_; }
  /// On the drive, counting from the volume's start. Both throw.
  void RawTransfer(IoOp operation, std::uint64_t sector, std::uint64_t count, std::byte* buffer);
  void syncDrive();

 private:
  void Transfer(std::uint64_t sector, std::uint64_t count, std::byte* buffer);
  void readRemapped(const RemapTable::Entry& entry, std::uint64_t offset, std::uint64_t count, std::byte* buffer);
  void TransferEntries(IoOp operation, std::span<const RemapTable::Entry> entries, std::byte* buffer);

  Fdisk::SimpleDisk& drive_;
  const std::uint64_t start_;
  const std::uint32_t sectorsPerBlock_;
  RemapTable table_;
};

}  // namespace resizer
