#include "fsdrivers/fat/fat_handler.h"

#include "common/rounding.h"

using resizer::Fat::u16;
using resizer::Fat::u32;
using Handler = FATDriver::FATHandler;

namespace {

constexpr std::uint32_t windowBytes = 4096;
/// Whoever wants the beginning of a large file shouldn't wait for all of its chain.
constexpr std::uint32_t longestRun = 4096;

std::uint64_t sectorsInUse(const resizer::Fat::Geometry& volume) {
  const std::uint64_t bytes = Common::divideUp(std::uint64_t{volume.endCluster()} * volume.entryWidth, 8);
  return Common::divideUp(bytes, volume.sectorSize);
}

/// Two entries share three bytes. They lie across the borders of sectors, and there are few: the window holds all.
class FAT12Handler final : public Handler {
 public:
  explicit FAT12Handler(FATDriver& driver) : Handler(driver, sectorsInUse(driver.geometry())) {}

  std::uint32_t GetEntry(std::uint32_t cluster) override { return loadWord<u16>(cluster) >> shiftOf(cluster) & mask; }
  void SetEntry(std::uint32_t cluster, std::uint32_t value) override {
    storeBits<u16>(cluster, mask << shiftOf(cluster), value << shiftOf(cluster));
  }
  // The table has no place for it.
  bool HasCheckMark() override { return false; }
  void SetCheckMark(bool) override {}

 private:
  static constexpr std::uint32_t mask = 0xFFF;
  static unsigned shiftOf(std::uint32_t cluster) { return cluster % 2 * 4; }
};

/// FAT16 and FAT32, whose four highest bits are reserved.
template <class Word, std::uint32_t mask>
class FATXXHandler final : public Handler {
 public:
  explicit FATXXHandler(FATDriver& driver) : Handler(driver, std::max(windowBytes / driver.GetBlockSize(), 1u)) {}

  std::uint32_t GetEntry(std::uint32_t cluster) override { return loadWord<Word>(cluster) & mask; }
  void SetEntry(std::uint32_t cluster, std::uint32_t value) override { storeBits<Word>(cluster, mask, value); }
  bool HasCheckMark() override { return !(GetEntry(1) & wasShutDown); }
  void SetCheckMark(bool marked) override { storeBits<Word>(1, wasShutDown, marked ? 0 : wasShutDown); }

 private:
  static constexpr std::uint32_t wasShutDown = (mask + 1) / 2;
};

}  // namespace

std::unique_ptr<Handler> Handler::Create(FATDriver& driver) {
  if (driver.geometry().isFat32()) return std::make_unique<FATXXHandler<u32, endOfChain>>(driver);
  if (driver.geometry().entryWidth == 12) return std::make_unique<FAT12Handler>(driver);
  return std::make_unique<FATXXHandler<u16, 0xFFFF>>(driver);
}

Handler::FATHandler(FATDriver& driver, std::uint64_t windowSectors)
    : driver_(driver), volume_(driver.geometry()), usedSectors_(sectorsInUse(volume_)), windowSectors_(windowSectors) {}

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
