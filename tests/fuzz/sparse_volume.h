// What fuzzers feed to the recognisers, and what must hold whatever they feed.
#pragma once

#include <algorithm>
#include <cstring>
#include <span>
#include <stdexcept>
#include <vector>

#include "resizer/candidates.h"
#include "resizer/driver.h"
#include "resizer/foreign/foreign_notes.h"
#include "resizer/recognition.h"

/// A disk of zeros but for a few sectors. As bytes it is a list of them: a number of 32 bits, then the sector's
/// content.
class SparseVolume : public Fdisk::SimpleDisk {
 public:
  static constexpr std::size_t sectorBytes = 512;

  explicit SparseVolume(std::span<const std::uint8_t> list, std::uint64_t bytes = std::uint64_t{8} << 30) {
    sectorSize_ = sectorBytes;
    lastSector_ = bytes / sectorBytes - 1;
    for (; list.size() > sizeof(std::uint32_t); list = list.subspan(std::min(list.size(), sectors_.back().size()))) {
      sectors_.emplace_back(list.begin(),
                            list.begin() + static_cast<std::ptrdiff_t>(std::min(list.size(), recordBytes)));
    }
  }

  /// Keeps nothing that is written.
  [[nodiscard]] Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override {
    if (first > lastSector_ || count > lastSector_ + 1 - first) throw std::logic_error("a transfer leaves the disk");
    if (operation != IoOp::Read) return {};
    if (++reads_ > mostReads) throw std::logic_error("it reads without end");
    std::memset(buffer, 0, count * sectorBytes);
    for (const auto& sector : sectors_) {
      std::uint32_t number;
      std::memcpy(&number, sector.data(), sizeof number);
      if (number < first || number - first >= count) continue;
      std::copy(sector.begin() + sizeof number, sector.end(),
                static_cast<std::uint8_t*>(buffer) + (number - first) * sectorBytes);
    }
    return {};
  }

  std::uint64_t nextWritten(std::uint64_t from) override {
    std::uint64_t next = lastSector_ + 1;
    for (const auto& sector : sectors_) {
      std::uint32_t number;
      std::memcpy(&number, sector.data(), sizeof number);
      if (number >= from) next = std::min<std::uint64_t>(next, number);
    }
    return next;
  }

 private:
  static constexpr std::size_t recordBytes = sizeof(std::uint32_t) + sectorBytes;
  static constexpr std::size_t mostReads = 1 << 20;
  std::vector<std::vector<std::uint8_t>> sectors_;
  std::size_t reads_ = 0;
};

inline void require(bool condition, const char* what) {
  if (!condition) throw std::logic_error(what);
}

/// Recognises the volume as the type, measures and labels it, and looks for it as a search does.
inline void examine(Fdisk::SimpleDisk& disk, std::uint32_t type) {
  using namespace resizer;
  GenericPartitionInfo partition;
  partition.drive = &disk;
  partition.size = disk.lastSector() + 1;
  partition.candidates = 1u << type;
  const Common::Error error = ProbePartition(partition);
  if (partition.type != FSType::none) {
    require(partition.type == type, "a type that wasn't asked for");
    const bool fits = partition.bootSectorSize <= partition.size && partition.fileSystemSize <= partition.size;
    require(fits || error.code() == ErrorCode::invalidPartitionSize, "larger than its room, without an error");
    require(partition.freeBlocks <= partition.blockCount || error.failed(), "more free blocks than blocks");
  }
  if (QuickCheckPartition(partition).ok()) {
    require(partition.freeBlocks <= partition.blockCount, "more free blocks than blocks after measuring");
  }
  (void)CheckPartition(partition);
  (void)HasLostItsFolders(partition);
  DestinationOptions label;
  label.labelPresent = true;
  label.label[0] = u'A';
  bool changed = false;
  (void)SetPartitionLabel(partition, label, changed);
  nextCandidate(disk, 0, 64);  // a whole disk takes too long for one of many inputs
}

/// Looks at the list as a search does that keeps off foreign volumes and images of disks. Those at the end of a small
/// disk are cut off.
inline void examineForeign(std::span<const std::uint8_t> list) {
  for (const std::uint64_t bytes : {std::uint64_t{8} << 30, std::uint64_t{3} << 19}) {
    SparseVolume disk(list, bytes);
    const std::uint64_t end = disk.lastSector() + 1;
    resizer::ForeignNotes notes;
    resizer::noteForeignVolumes(disk, 0, std::min<std::uint64_t>(end, 512), notes);
    notes.examineWholeDisk(disk, list.size() % 2 != 0);
    notes.examineNextBoundary(disk, 1);
    for (const resizer::ForeignNotes::Volume& volume : notes.volumes) {
      require(volume.start < end && volume.length <= end - volume.start, "a volume leaves the disk");
      require(!volume.kind.empty(), "a volume without a kind");
    }
    for (const resizer::ForeignNotes::Volume& volume : notes.formerVolumes) {
      require(volume.length <= end, "a former volume leaves the disk");
      if (volume.findFileAt) volume.findFileAt(end / 2);
    }
  }
}
