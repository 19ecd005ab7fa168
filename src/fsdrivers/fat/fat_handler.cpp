#include "fsdrivers/fat/fat_handler.h"

using Handler = FATDriver::FATHandler;

namespace {

constexpr std::uint32_t windowBytes = 4096;
/// Whoever wants the beginning of a large file shouldn't wait for all of its chain.
constexpr std::uint32_t longestRun = 4096;

std::uint64_t sectorsInUse(const resizer::Fat::Geometry& volume) {
  const std::uint64_t bytes = (std::uint64_t{volume.endCluster()} * volume.entryWidth + 7) / 8;
  return (bytes + volume.sectorSize - 1) / volume.sectorSize;
}

}  // namespace

Handler::FATHandler(FATDriver& driver)
    : driver_(driver),
      volume_(driver.geometry()),
      mask_(volume_.isFat32() ? endOfChain : (1u << volume_.entryWidth) - 1),
      usedSectors_(sectorsInUse(volume_)),
      // Entries of 12 bits lie across the borders of sectors, and there are few of them.
      windowSectors_(volume_.entryWidth == 12 ? usedSectors_ : std::max(windowBytes / volume_.sectorSize, 1u)) {}

std::size_t Handler::locate(std::uint32_t cluster) {
  const std::uint64_t place = std::uint64_t{cluster} * volume_.entryWidth / 8;
  if (place - windowStart_ >= windowSize_) {
    const std::uint64_t sector = place / volume_.sectorSize / windowSectors_ * windowSectors_;
    window_ = driver_.GetBlocks(volume_.tableStart(volume_.activeTable) + sector,
                                static_cast<std::uint32_t>(std::min(windowSectors_, usedSectors_ - sector)));
    windowStart_ = sector * volume_.sectorSize;
    windowSize_ = window_.bytes().size();
  }
  return place - windowStart_;
}

std::uint32_t Handler::wordAt(std::size_t offset) const {
  return volume_.isFat32() ? window_.load<resizer::Fat::u32>(offset).value()
                           : window_.load<resizer::Fat::u16>(offset).value();
}

std::uint32_t Handler::GetEntry(std::uint32_t cluster) { return wordAt(locate(cluster)) >> shiftOf(cluster) & mask_; }

void Handler::SetEntry(std::uint32_t cluster, std::uint32_t value) {
  driver_.PrepareBlockWrite();  // may move the window
  const std::size_t offset = locate(cluster);
  // The other bits are the neighbour's on FAT12, and reserved on FAT32.
  const std::uint32_t word = (wordAt(offset) & ~(mask_ << shiftOf(cluster))) | (value & mask_) << shiftOf(cluster);
  if (volume_.isFat32()) {
    window_.store(offset, resizer::Fat::u32(word), WritePhase::allocation);
  } else {
    window_.store(offset, resizer::Fat::u16(static_cast<std::uint16_t>(word)), WritePhase::allocation);
  }
}

bool Handler::GetRun(ClusterRun& run) {
  if (!volume_.isCluster(run.next)) return false;
  run.first = run.end = run.next;
  while (run.next == run.end && volume_.isCluster(run.next) && run.count() < longestRun) run.next = GetEntry(run.end++);
  return true;
}

bool Handler::FindFreeRun(ClusterRun& run, std::uint32_t limit, std::uint32_t most) {
  run.first = run.next;
  while (run.first < limit && GetEntry(run.first) != free) ++run.first;
  if (run.first >= limit) return false;
  run.end = run.first + 1;
  while (run.count() < most && run.end < volume_.endCluster() && GetEntry(run.end) == free) ++run.end;
  run.next = run.end;
  return true;
}

std::uint32_t Handler::CountFree() {
  std::uint32_t count = 0;
  for (std::uint32_t cluster = volume_.firstCluster; cluster < volume_.endCluster(); ++cluster) {
    count += GetEntry(cluster) == free;
  }
  return count;
}

bool Handler::SetCheckMark(bool marked) {
  if (volume_.entryWidth == 12) return false;
  const std::uint32_t wasShutDown = (mask_ + 1) / 2, entry = GetEntry(1);
  SetEntry(1, marked ? entry & ~wasShutDown : entry | wasShutDown);
  return !(entry & wasShutDown);
}
