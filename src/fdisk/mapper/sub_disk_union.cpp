/*
 * Presents the extents of one column as a single run of sectors, and splits each request at their
 * borders. The transfer of a piece refuses a sub-disk that is already marked as failed, and
 * otherwise goes to the disk at the extent's offset. The caller gets the first failure. Errors of
 * a disk are also told to the listeners, once per sub-disk.
 */
#include "fdisk/mapper/sub_disk_union.h"

#include <algorithm>

#include "fdisk/core_errors.h"

namespace Fdisk::DM {

std::uint64_t SubDiskUnion::length() const {
  std::uint64_t sum = 0;
  for (const ExtentRecord& extent : extents_) {
    if (extent.column == column_) sum += std::min(extent.length, ~sum);
  }
  return sum;
}

/// Of a sector that the column has.
SubDiskUnion::Place SubDiskUnion::locate(std::uint64_t sector) const {
  for (std::size_t index = 0;; ++index) {
    if (extents_[index].column != column_) continue;
    if (sector < extents_[index].length) return {index, sector};
    sector -= extents_[index].length;
  }
}

Common::Error SubDiskUnion::io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) {
  if (count == 0) return {};
  // The test of first comes before the subtraction, which could wrap otherwise.
  if (first >= length() || count > length() - first) return coreError(ErrorCode::beyondColumn);
  Common::Error firstFailure;
  auto* bytes = static_cast<std::byte*>(buffer);
  // With extents of 100 and 50 sectors, 20 sectors from sector 90 on become a piece of 10 in each.
  for (Place place = locate(first); count != 0; place = {place.extent + 1, 0}) {
    ExtentRecord& extent = extents_[place.extent];
    const std::uint64_t piece = std::min(extent.length - place.sector, count);
    // An empty extent counts as done without a call to its disk.
    const Common::Error error = piece ? transfer(operation, extent, place.sector, bytes, piece) : Common::Error();
    if (firstFailure.ok()) firstFailure = error;
    if (error.failed() && operation != IoOp::Write) break;
    bytes += piece * sectorSize;
    count -= piece;
  }
  return firstFailure;
}

Common::Error SubDiskUnion::transfer(IoOp operation, ExtentRecord& extent, std::uint64_t first, void* buffer,
                                     std::uint64_t count) {
  if (std::atomic_ref(extent.failed).load()) return coreError(ErrorCode::subDiskFailed);
  const auto found = disks_.find(extent.diskId);
  if (found == disks_.end() || !found->second) return coreError(ErrorCode::noDisk);
  SimpleDisk& disk = *found->second;

  Common::Error error;
  // Once the extent's end fits into 64 bits, the additions of first below can't wrap.
  if (disk.sectorSize() != sectorSize || extent.length > ~extent.diskOffset) {
    error = coreError(ErrorCode::outsideWindow);
  } else if (operation == IoOp::Read) {
    error = disk.readExactly(extent.diskOffset + first, buffer, count);
  } else {
    error = disk.io(operation, extent.diskOffset + first, buffer, count);
  }
  if (error.ok()) return {};
  // Where nothing else knows what belongs there, a bad sector must not take the good ones with it.
  if (hasParity_ && operation == IoOp::Write) std::atomic_ref(extent.failed).store(1);
  reportFailure(extent, error);
  return coreError(ErrorCode::subDiskFailed);
}

void SubDiskUnion::reportFailure(ExtentRecord& extent, const Common::Error& error) {
  // The exchange lets just one thread report, and later failures of this sub-disk stay silent.
  if (std::atomic_ref(extent.reported).exchange(1)) return;
  // The copy is marked as failed even where the shared record is not, as after a read.
  const SubDiskErrorMessage message({extent.column, extent.diskOffset, extent.length, extent.diskId, 1}, error);
  for (const std::weak_ptr<Listener>& known : listeners_) {
    if (const std::shared_ptr<Listener> listener = known.lock()) listener->onMessage(message);
  }
}

}  // namespace Fdisk::DM
