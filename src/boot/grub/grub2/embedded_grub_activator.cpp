#include "boot/grub/grub2/embedded_grub_activator.h"

#include <algorithm>

#include "boot/grub/device_names.h"
#include "boot/grub/grub2/volume_names.h"
#include "boot/grub/grub_messages.h"
#include "boot/grub/partition_root.h"
#include "boot/views/finders.h"
#include "boot/views/trace.h"
#include "texts/grub.h"

namespace kel {
namespace {

/// Real mode has no room for a larger image.
constexpr std::uint64_t mostCoreSectors = 1024;

bool isEmptySector(disk_info& disk, std::uint64_t sector) {
  try {
    return readDiskExtents(disk, {{sector, 1}}).find_first_not_of('\0') == std::string::npos;
  } catch (const Common::Error&) {
    return false;  // what can't be read may be somebody's
  }
}

/// Those that follow the sector within the area, as far as they are nobody's.
DiskExtent findEmptySectors(disk_info& disk, std::uint64_t first, const DiskExtent& area) {
  const std::uint64_t end = std::min(area.end(), first + mostCoreSectors);
  std::uint64_t next = first;
  while (next < end && isEmptySector(disk, next)) ++next;
  return {first, next - first};
}

}  // namespace

void EmbeddedGrubMbr::setBootDrive(const DiskPtr& disk) {
  auto pointer = pointerIn<CorePointer>(working_);
  const bool isOwn = samePartitionLocation(disk, layout_->disk());
  changeDrive(pointer.drive, isOwn ? startingDrive : driveNumberOf(disk, layout_->disk()));
  storeAt(working_, CorePointer::offset, pointer);
}

void EmbeddedGrubMbr::pointToImage(const EmbeddedCoreImage& image) {
  const BlockListEntry& first = image.blockList().front();
  auto pointer = pointerIn<CorePointer>(working_);
  pointer.loadAddress = loadAddressOf(first.segment.value(), pointer.loadAddress);
  pointer.sector = first.start;
  storeAt(working_, CorePointer::offset, pointer);
}

EmbeddedCoreImage readCoreImageFile(const DiskPtr& disk, const PartitionPtr& partition, const DiskExtents& room,
                                    const std::string& prefix) {
  const std::string& name = coreImageName;
  const auto file = findCoreImageFile(partition, prefix);
  if (!file) throw grubError(Text::loaderFileMissing, {name});
  const std::uint64_t size = file->getSize(), sectorSize = disk->getSectorSize();
  if (size < 2 * sectorSize) throw grubError(Text::loaderFileDamaged, {name});
  if (size > std::min(countSectors(room), mostCoreSectors) * sectorSize)
    throw grubError(Text::loaderFileHasNoRoom, {name, size});
  return EmbeddedCoreImage::fromExtents(disk, room, readContents(*file));
}

std::string findGrubDirectory(const PartitionPtr& partition) {
  PartitionRoot root(partition);
  std::string path;
  if (!findGrubFile(root, grubCfgName(), path)) throw grubError(Text::grubPartitionNotNamed);
  path.insert(0, 1, '/');
  return path.substr(0, path.rfind('/'));
}

void setBootLocation(Grub2::BootInformation& information, const PartitionPtr& partition, const std::string& oldPrefix) {
  const bool keepsFolder =
      !oldPrefix.empty() && (holdsPath(partition, grubCfgPathOf(oldPrefix)) || mayHoldUnreadFiles(partition));
  const std::string folder = keepsFolder ? grubPathOf(oldPrefix) : findGrubDirectory(partition);
  std::string device;
  if (!Grub2::grubDeviceOfPartition(partition, device, information.deviceNameFlags()) && information.deviceInPrefix())
    device = Grub2::grubDeviceLike(grubDeviceOf(oldPrefix), grubOwnDisk, *partition);
  if (!information.setPrefix(device + folder)) throw grubError(Text::grubPrefixHasNoRoom, {device + folder});
  information.setInstallPartition(device.empty() ? grubPartitionIndex(*partition) : Grub2::installPartitionInPrefix);
}

EmbeddedGrubActivator::EmbeddedGrubActivator(LayoutPtr layout, EmbeddedGrubMbr mbr, EmbeddedCoreImage installed)
    : DelegatedGrubActivator(std::make_shared<EmbeddedGrubLoader>(*layout, installed, true)),
      layout_(std::move(layout)),
      mbr_(std::move(mbr)),
      installed_(std::move(installed)) {}

/// The sectors of the old image, which its installer has chosen to spare those of other programs, and empty ones.
DiskExtents EmbeddedGrubActivator::findRoom(const DiskPtr& disk) const {
  const DiskExtent area = findCoreImageArea(*layout_, disk);
  DiskExtents room = samePartitionLocation(disk, installed_.disk()) ? installed_.extents() : DiskExtents();
  std::uint64_t next = area.first;
  for (const DiskExtent& extent : room) {
    if (extent.first < next || !area.holds(extent.first) || extent.end() > area.end()) return {};
    next = extent.end();
  }
  room.push_back(findEmptySectors(*disk, next, area));
  return room;
}

/// The partition's own copy, for only that surely fits its modules; where it can't be read, the one that is installed.
EmbeddedCoreImage EmbeddedGrubActivator::takeImageFor(const PartitionPtr& target, const DiskPtr& disk,
                                                      const std::string& prefix) {
  const bool isOnItsDisk = samePartitionLocation(disk, installed_.disk());
  if (!isOnItsDisk || !mayHoldUnreadFiles(target)) {
    try {
      return readCoreImageFile(disk, target, findRoom(disk), prefix);
    } catch (const Common::Error& error) {
      if (!isOnItsDisk || !layout_->hasLedTo(target)) throw;
      traceFailure(error);
    }
  }
  return EmbeddedCoreImage::fromExtents(installed_.disk(), installed_.extents(), installed_.load());
}

Common::Error EmbeddedGrubActivator::activate(const PartitionPtr& target) {
  traceMessage2(Text::embeddedGrubActivating, delegate_->disk(), target);
  DiskPtr disk = layout_->diskOfPartition(target);
  if (!disk || disk->getEngineValue266() == Scheme::lvm) disk = delegate_->disk();

  const std::string oldPrefix = readBootInformation(installed_)->prefix();
  EmbeddedCoreImage image = takeImageFor(target, disk, oldPrefix);
  setBootLocation(image.bootInformation(), target, oldPrefix);
  image.save();
  mbr_.setBootDrive(disk);
  mbr_.pointToImage(image);
  mbr_.save();

  installed_ = std::move(image);
  // The image names the partition as it is now, whatever our layout makes of old numbers.
  delegate_ =
      std::make_shared<EmbeddedGrubLoader>(*GrubLayout::createRegular(layout_->disk(), nullptr), installed_, true);
  return {};
}

ActivatorPtr makeEmbeddedGrubActivator(LayoutPtr layout, EmbeddedGrubMbr mbr, EmbeddedCoreImage installed) {
  return std::make_shared<EmbeddedGrubActivator>(std::move(layout), std::move(mbr), std::move(installed));
}

ActivatorPtr createEmbeddedGrubActivator(std::string_view bootSector, const LayoutPtr& layout) {
  return makeEmbeddedGrubActivator(layout, {layout, std::string(bootSector)},
                                   EmbeddedGrubProbe(bootSector, layout).readImage());
}

}  // namespace kel
