// Which clusters of a volume may be taken, also where its bitmap has been lost.

#include "fsdrivers/ntfs/ntfs_driver.h"

namespace ntfs {

namespace {

constexpr std::uint64_t bootCodeSize = 8 << 10;
constexpr std::size_t smallestSector = 512;
constexpr std::uint64_t clustersOfSector = 8 * smallestSector;

}  // namespace

NTFSDriver::ClusterAllocator::ClusterAllocator(NTFSDriver& driver)
    : Bitmap(driver.records().Get(disk::BitmapFile)->FindAttribute(AttributeType::Data),
             driver.geometry().clusterCount),
      driver_(driver),
      bootClusters_(divideUp(bootCodeSize, driver.geometry().clusterSize())) {}

bool NTFSDriver::ClusterAllocator::IsExcluded(std::uint64_t bit) const {
  if (bit < bootClusters_) return true;
  const std::uint64_t sector = bit / clustersOfSector;
  if (!hasFiles_.empty() && !hasFiles_[sector]) return false;
  if (std::exchange(lastSector_, sector) != sector) isLastEmpty_ = IsSectorEmpty(sector);
  return isLastEmpty_;
}

std::uint64_t NTFSDriver::ClusterAllocator::EndOfExcluded(std::uint64_t bit) const {
  return bit < bootClusters_ ? bootClusters_ : (bit / clustersOfSector + 1) * clustersOfSector;
}

bool NTFSDriver::ClusterAllocator::IsSectorEmpty(std::uint64_t sector) const {
  return IsClear(sector * smallestSector, smallestSector);
}

/// A sector that is emptied here was sound, and may be used again.
void NTFSDriver::ClusterAllocator::Free(std::uint64_t first, std::uint64_t count) {
  std::vector<std::uint64_t> sectors;
  for (std::uint64_t sector = first / clustersOfSector; sector * clustersOfSector < first + count; ++sector) {
    if (!hasFiles_.empty() && !IsSectorEmpty(sector)) sectors.push_back(sector);
  }
  Bitmap::Free(first, count);
  for (const std::uint64_t sector : sectors) hasFiles_[sector] = !IsSectorEmpty(sector);
  lastSector_ = noSector;
}

bool NTFSDriver::ClusterAllocator::OpenEmptySectors() {
  if (!hasFiles_.empty()) return false;
  hasFiles_.resize(divideUp(driver_.geometry().clusterCount, clustersOfSector));
  constexpr std::uint64_t atOnce = 256;
  const std::uint64_t records = driver_.mft().recordCount();
  for (std::uint64_t first = 0; first < records; first += atOnce) noteFilesOf(first, std::min(atOnce, records - first));
  Rewind();
  return true;
}

/// Whatever is damaged has nothing to tell.
void NTFSDriver::ClusterAllocator::noteFilesOf(std::uint64_t firstRecord, std::uint64_t count) {
  const std::uint32_t size = driver_.geometry().recordSize;
  Bytes records(count * size);
  const Common::Error error = NewHandlerGuard::run(
      [&] { driver_.mft().ownRecord()->GetAttribute(AttributeType::Data)->ReadExactly(firstRecord * size, records); });
  for (std::uint64_t i = 0; i < count; ++i) {
    if (error.failed()) {
      if (count > 1) noteFilesOf(firstRecord + i, 1);
      continue;
    }
    const ByteSpan record = ByteSpan(records).subspan(i * size, size);
    if (!disk::isRecordInUse(Common::ByteView(record))) continue;
    static_cast<void>(NewHandlerGuard::run([&] {
      const disk::FileRecord file(firstRecord + i, joined({record}));
      for (const disk::Attribute& attribute : file.attributes()) {
        if (attribute.isResident) continue;
        disk::RunlistReader runs(attribute.content, driver_.geometry().clusterCount);
        for (disk::Run run; runs.Next(run);) {
          if (run.isHole()) continue;
          const auto sectorOf = [&](std::uint64_t cluster) {
            return hasFiles_.begin() + static_cast<std::ptrdiff_t>(cluster / clustersOfSector);
          };
          std::fill(sectorOf(run.cluster), sectorOf(run.cluster + run.length - 1) + 1, true);
        }
      }
    }));
  }
}

}  // namespace ntfs
