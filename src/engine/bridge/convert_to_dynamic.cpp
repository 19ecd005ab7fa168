#include "common/trace.h"
#include "engine/bridge/core_computer.h"
#include "engine/model/computer.h"
#include "engine/model/layout.h"
#include "fdisk/core_errors.h"
#include "fdisk/operations/change_disks.h"
#include "fdisk/operations/clear_disk.h"

namespace Fdisk {

namespace {

/// An answer of the driver that is no failure.
constexpr std::uint32_t conversionLeftToSystem = 0x100C0E;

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

void passIdsOn(const stddisk& converted, const std::vector<FormerPartition>& partitions) {
  for (stddisk* disk = converted.getComputer()->firstDisk; disk; disk = disk->next) {
    if (!disk->isDynamicVolumeDisk() || disk->getLayoutStyle(0) != layoutDynamic) continue;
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

PortionMap tablePortionsOn(const PortionMap& layer, std::uint32_t diskId) {
  PortionMap portions;
  for (const std::uint32_t id : Operation::LayerByDiskCuller().cull(layer, diskId)) {
    const PSPortion& portion = layer.at(id);
    if (portion.locationAs<MbrLocation>() || portion.locationAs<GptLocation>()) addPortion(portions, portion);
  }
  return portions;
}

void convert(Computer& core, std::uint32_t diskId, const Common::Guid& group) {
  core.refresh();
  if (!core.disks().contains(diskId)) throw Error(ErrorCode::noDisk);
  PSDriverFactory& factory = core.driverFactory();
  const PortionMap& head = core.psManager().getHeadLayer();
  Utility::DiskLocker locker(core);
  locker.addDisk(diskId);
  if (auto* known = dynamic_cast<DiskGroupDriver*>(factory.findDriver(Scheme::ldm))) {
    for (const auto& [groupId, members] : known->GetDiskGroups()) {
      for (const std::uint32_t member : members) locker.addDisk(member);
    }
  }

  Operation::changeDisks(locker, [&] {
    PSDriver* driver = factory.findDriver(Scheme::ldm);
    const std::unique_ptr<PSDriver> temporary = driver ? nullptr : factory.makeDriver(Scheme::ldm);
    if (temporary) {
      driver = temporary.get();
      driver->ProcessRawDisks(core.disks(), head);
    }
    Parameters parameters;
    parameters.set(Keys::groupGuid, group);
    throwIfFailed(driver->ConvertDisks(&factory, core.disks(), tablePortionsOn(head, diskId), parameters));
  });
}

}  // namespace

Common::Error convertToDynamic(stddisk& disk, const Common::Guid& group) {
  auto* computer = dynamic_cast<plain_computer*>(disk.getComputer());
  if (!computer) return coreError(ErrorCode::noComputer);
  const std::vector<FormerPartition> partitions = partitionsOf(disk);
  const Common::Error error = resultOf([&] { convert(*computer->coreComputer(), disk.getNumber(), group); });
  if (error.code() == conversionLeftToSystem) {
    computer->disksUsable = true;
    return {};
  }
  std::uint32_t flags = 0;
  traceText(3, rescanComputer(*computer, flags));
  passIdsOn(disk, partitions);
  return error;
}

}  // namespace Fdisk
