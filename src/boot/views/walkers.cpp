/*
 * Walks partitions at three levels, from a workspace through its computers and disks, and shows
 * each one to a visitor until that says stop. One status variable, made by the visit function that
 * was called, is passed by reference through the nested walks, so a stop inside a disk also ends
 * the loops over disks and computers. Errors of the walk come back as return values, while the
 * outcome of a search stays in the visitor.
 */
#include "boot/views/walkers.h"

#include "boot/views/errors.h"
#include "fdisk/gpt_types.h"
#include "resizer/fs_type.h"

namespace kel {

namespace {

bool isFat(std::uint32_t type) { return type == resizer::FSType::fat16 || type == resizer::FSType::fat32; }

// The status is a reference to the variable that the step changes; taken by value, it would never
// end the loop early. After a stop the iterator still advances once before the status is tested.
// An empty iterator or element ends the walk with an error.
template <class T, class Step>
Common::Error walk(const IteratorPtr<T>& iterator, const Walk& status, Step step) {
  if (!iterator) return Common::ErrorRecord::create(DetectionError::missing);
  for (; iterator->isValid() && status != Walk::stop; iterator->next()) {
    const std::shared_ptr<T> element = iterator->current();
    if (!element) return Common::ErrorRecord::create(DetectionError::missing);
    if (Common::Error error = step(element); error.failed()) return error;
  }
  return {};
}

}  // namespace

FindPartitionFunctor::FindPartitionFunctor() { result_ = Common::ErrorRecord::create(DetectionError::notFound); }

Walk FindPartitionFunctor::visit(const PartitionPtr& partition) {
  if (!accepts(*partition)) return Walk::goOn;
  // Cleared before the call, so that onFound can still store an error of its own.
  result_ = {};
  return onFound(partition);
}

bool isEfiSystemPartition(const partition_info& partition) {
  return isFat(partition.getFileSystemType()) && partition.getEngineFlag131();
}

bool FindEfiSystemPartitionFunctor::accepts(const partition_info& partition) const {
  return isEfiSystemPartition(partition);
}

// The cheap tests on the partition come first; its disk is asked for only once flag and file
// system fit.
bool FindActiveFatOrNtfsPartition::accepts(const partition_info& partition) const {
  if (!partition.getEngineFlag2()) return false;
  const std::uint32_t type = partition.getFileSystemType();
  if (!isFat(type) && type != resizer::FSType::ntfs) return false;
  const DiskPtr disk = partition.getDisk();
  if (!disk || disk->getEngineValue266() != Scheme::mbr) return false;
  // Without the restriction, a disk that has no BIOS number passes too.
  return !onFirstBiosDiskOnly_ || disk->getBiosNumber() == firstBiosDisk;
}

bool FindBiosBootPartitionFunctor::accepts(const partition_info& partition) const {
  return partition.getTypeGuid() == Fdisk::GptType::biosBoot;
}

Common::Error walkDiskPartitions(const DiskPtr& disk, PartitionVisitor& visitor, Walk& status) {
  return walk(disk ? disk->getPartitions() : nullptr, status, [&](const PartitionPtr& partition) {
    status = visitor.visit(partition);
    return Common::Error();
  });
}

Common::Error walkComputerPartitions(const ComputerPtr& computer, PartitionVisitor& visitor, Walk& status) {
  // A missing computer becomes an empty iterator, which walk reports as an error.
  return walk(computer ? computer->getDisks() : nullptr, status,
              [&](const DiskPtr& disk) { return walkDiskPartitions(disk, visitor, status); });
}

Common::Error visitDiskPartitions(const DiskPtr& disk, PartitionVisitor& visitor) {
  Walk status = Walk::goOn;
  return walkDiskPartitions(disk, visitor, status);
}

Common::Error visitComputerPartitions(const ComputerPtr& computer, PartitionVisitor& visitor) {
  Walk status = Walk::goOn;
  return walkComputerPartitions(computer, visitor, status);
}

Common::Error visitWorkspacePartitions(const WorkspacePtr& workspace, PartitionVisitor& visitor) {
  Walk status = Walk::goOn;
  return walk(workspace ? workspace->getComputers() : nullptr, status,
              [&](const ComputerPtr& computer) { return walkComputerPartitions(computer, visitor, status); });
}

}  // namespace kel
