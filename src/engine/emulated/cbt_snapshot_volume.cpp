/*
 * Reads one volume straight from its emulated disk and tells which of its sectors changed since a
 * baseline. Callers count from the volume's start, so start_ is added on the way to the disk and
 * taken off the results. The constructor picks the route for change tracking: a mapper for a
 * composite volume, otherwise a lookup of the disk by name. The two routes form ids differently,
 * so a baseline must come from the route that reads it.
 */
#include "engine/emulated/cbt_snapshot_volume.h"

#include <algorithm>

#include "common/trace.h"
#include "engine/local/local_failure.h"

using Common::Error;
using Fdisk::SectorExtent;

CBTSnapshotVolume::CBTSnapshotVolume(EmulationSource& source, stddisk& disk, std::uint64_t start,
                                     std::uint64_t lastSector)
    : source_(source), disk_(disk), start_(start) {
  sectorSize_ = disk.sectorSize();
  lastSector_ = lastSector;
  geometry_ = disk.geometry();
  bool isComposite = false;
  if (disk.isCompositeVolume(isComposite).failed() || !isComposite) return;
  if (const CompositeLayout* layout = disk.getCompositeLayout()) {
    // A failure is only traced and leaves mapper_ null; both tracking methods then look the disk
    // up by name.
    traceText(3, CompositeVolumeMapperImpl::create(*layout, source, mapper_));
  }
}

Error CBTSnapshotVolume::io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) {
  if (operation != IoOp::Read) return fail({0x102009});
  return buffer ? disk_.io(operation, first + start_, buffer, count) : Error();
}

Error CBTSnapshotVolume::readExactly(std::uint64_t first, void* buffer, std::uint64_t count) {
  return buffer ? disk_.readExactly(first + start_, buffer, count) : Error();
}

Error CBTSnapshotVolume::nextPendingRead(Fdisk::SnapshotVolume*& volume, std::uint64_t& sector) {
  volume = nullptr;
  sector = ~std::uint64_t{0};
  return {};
}

Error CBTSnapshotVolume::getOpenedFileIds(std::vector<std::uint64_t>& ids) {
  ids.clear();
  return {};
}

Error CBTSnapshotVolume::getVolumeStat(std::uint64_t& stamp) {
  stamp = 0;
  return {};
}

// The result points into trackingId_, so it lasts only until the next call or the end of this
// object.
const char* CBTSnapshotVolume::getTrackingId() {
  trackingId_.clear();
  if (mapper_) {
    mapper_->getTrackingId(trackingId_);
  } else {
    std::unique_ptr<ProvidedDisk> disk;
    if (source_.lookupDiskByName(disk_.getName(), disk).ok() && disk) trackingId_ = disk->getTrackingName();
  }
  return trackingId_.empty() ? nullptr : trackingId_.c_str();
}

Error CBTSnapshotVolume::getChangedExtents(const char* baseline, SectorExtent range,
                                           std::vector<SectorExtent>& changed) {
  const std::string since = baseline ? baseline : "";
  const SectorExtent onDisk{range.first + start_, range.count};
  changed.clear();
  if (mapper_) {
    Error error = mapper_->getChangedExtents(since, onDisk, changed);
    // The mapper counts from the start of the range: for a range from 1000, {50, 8} becomes {1050,
    // 8}.
    for (SectorExtent& extent : changed) extent.first += range.first;
    return error;
  }
  std::unique_ptr<ProvidedDisk> disk;
  if (Error error = source_.lookupDiskByName(disk_.getName(), disk); error.failed()) return error;
  if (!disk) return fail({0x101C06});
  std::vector<SectorExtent> found;
  if (Error error = disk->getChangedExtents(since, onDisk, found); error.failed()) return error;
  for (const SectorExtent& extent : found) {
    const std::uint64_t end = extent.first + extent.count;
    // With start_ at 2048, {2000, 100} becomes {0, 52}. An extent that ends before the volume is
    // dropped, as the subtraction would wrap.
    const std::uint64_t first = std::max(extent.first, start_);
    if (first < end) changed.push_back({first - start_, end - first});
  }
  return {};
}

std::unique_ptr<CBTSnapshotVolume> createCBTSnapshotVolume(EmulationSource& source, stddisk& disk, std::uint64_t start,
                                                           std::uint64_t lastSector) {
  return std::make_unique<CBTSnapshotVolume>(source, disk, start, lastSector);
}
