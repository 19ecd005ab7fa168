/*
 * Makes a disk dynamic at once, has the engine scan the computer again, and gives the new volumes
 * the ids of the partitions that lay in the same places. The list of partitions therefore has to
 * be taken before the conversion.
 */
#include "common/trace.h"
#include "engine/bridge/core_computer.h"
#include "engine/bridge/easy_volumes.h"
#include "engine/model/computer.h"
#include "engine/model/layout.h"
#include "fdisk/core_errors.h"
#include "fdisk/ldm/errors.h"
#include "fdisk/operations/change_disks.h"

namespace Fdisk {

namespace {

struct FormerPartition {
  std::uint32_t id;
  std::uint64_t first, count;
};

std::vector<FormerPartition> partitionsOf(const stddisk& disk) {
  std::vector<FormerPartition> partitions;
  for (const holder* item = disk.holders.head; item; item = item->link.next) {
    if (item->isPartition()) partitions.push_back({item->getId(), item->first, item->count});
  }
  return partitions;
}

// Only a volume with a single extent on the converted disk can inherit an id, and only if start
// and length are the same. A partition of 1000 sectors at 2048 passes its id to the volume of 1000
// sectors at 2048; other volumes keep their own.
void passIdsOn(const stddisk& converted, const std::vector<FormerPartition>& partitions) {
  for (stddisk* disk = converted.getComputer()->firstDisk; disk; disk = disk->next) {
    if (!disk->isDynamicVolumeDisk() || disk->getLayoutStyle() != layoutDynamic) continue;
    for (holder* volume = disk->holders.head; volume; volume = volume->link.next) {
      const std::span<const VolumeExtent> extents = volume->getExtents();
      if (extents.size() != 1 || extents[0].diskId != converted.getNumber()) continue;
      const auto former = std::ranges::find_if(partitions, [&](const FormerPartition& partition) {
        return partition.first == extents[0].first && partition.count == extents[0].count;
      });
      if (former != partitions.end()) volume->setId(former->id);
    }
  }
}

}  // namespace

Common::Error convertToDynamic(stddisk& disk, const Common::Guid& group) {
  auto* computer = dynamic_cast<plain_computer*>(disk.getComputer());
  if (!computer) return coreError(ErrorCode::noComputer);
  const std::vector<FormerPartition> partitions = partitionsOf(disk);
  const Common::Error error = resultOf([&] {
    Computer& core = *computer->coreComputer();
    core.refresh();
    Operation::makeDiskDynamic(core, disk.getNumber(), group);
  });
  // A needed restart counts as success. The scan and the passing on of ids are left out then.
  if (error.code() == ErrorCode::windowsNeedsRestart) {
    computer->restartRequired = true;
    return {};
  }
  std::uint32_t flags = 0;
  // This happens after a failed conversion too. A failure of the scan is only traced, and the
  // caller gets the error of the conversion.
  traceText(3, rescanComputer(*computer, flags));
  if (computer->compositeFlag) detectEasyVolumes(*computer);
  passIdsOn(disk, partitions);
  return error;
}

}  // namespace Fdisk
