// A volume between two neighbours, on a disk that remembers its writes and fails on demand.
#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "fsdrivers/framework/driver.h"
#include "support/disk_image.h"

/// A transfer that touches a neighbour fails the test.
class TestDisk : public Fdisk::SimpleDisk {
 public:
  explicit TestDisk(DiskImage& volume);

  VolumeSource source() { return {*this, neighbourSectors, volume_.lastSector() + 1}; }
  [[nodiscard]] Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override;
  [[nodiscard]] Common::Error sync() override;

  struct Write {
    std::uint64_t sector;  // of the volume
    std::vector<std::byte> before, after;
    std::size_t synced;  // so many writes were safe when it began
  };
  /// Unless keepsWrites is off. A failed one isn't among them.
  const std::vector<Write>& log() const { return log_; }
  /// Puts the volume back to where it was before all of them.
  void undo();
  void redo(const Write& write) { volume_.setSector(write.sector, write.after); }

  bool keepsWrites = true;
  std::uint64_t reads = 0, writes = 0, syncs = 0;
  /// The one with this number fails, counted from 1. A sync loses the writes that it was for, if they are kept.
  std::uint64_t failingRead = 0, failingWrite = 0, failingSync = 0;
  std::function<bool()> losesSync;  // for one that is known by what was written
  bool isWriteProtected = false;
  /// Of the volume. Each write that touches it fails.
  std::optional<std::uint64_t> badSector;
  /// Of the volume. Each read that touches it fails, until it is written.
  std::optional<std::uint64_t> unreadableSector;

 private:
  static constexpr std::uint64_t neighbourSectors = 63;

  DiskImage& volume_;
  std::vector<Write> log_;
  std::size_t synced_ = 0;
};

/// Checks the volume as a power cut leaves it at each write. Between two syncs a disk writes in any order, so the last
/// write may also be the only one that arrived.
void atEveryCut(TestDisk& disk, const std::function<void()>& check);
