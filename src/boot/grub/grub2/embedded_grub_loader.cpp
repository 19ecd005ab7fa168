#include "boot/grub/grub2/embedded_grub_loader.h"

#include "boot/grub/boot_sector.h"
#include "boot/grub/device_names.h"
#include "boot/grub/grub2/search_command.h"
#include "boot/grub/grub2/volume_names.h"
#include "boot/grub/grub_messages.h"
#include "boot/grub/partition_root.h"
#include "boot/views/finders.h"
#include "texts/grub.h"

namespace kel {
namespace {

PartitionPtr findPartitionOf(const Grub2::BootInformation& information, const GrubLayout& layout, const DiskPtr& disk) {
  const std::string prefix = information.prefix();
  const auto installedFor = static_cast<std::int32_t>(information.installPartition());
  PartitionPtr partition = Grub2::findPartitionByGrubPath(prefix, layout);
  if (!partition) partition = findNumberedPartition(grubDeviceOf(prefix), layout, disk);
  if (!partition && installedFor >= 0) partition = layout.partitionByIndex(disk, installedFor);
  if (!partition) partition = Grub2::findSearchedPartition(information.builtInCommands(), disk);
  return partition ? partition : findFirst(disk->getPartitions(), [](const PartitionPtr&) { return true; });
}

}  // namespace

DiskExtent findCoreImageArea(const GrubLayout& layout, const DiskPtr& disk) {
  const PartitionPtr partition =
      samePartitionLocation(disk, layout.disk()) ? layout.biosBootPartition() : findBiosBootPartition(*disk);
  return partition ? singleDiskExtent(*partition) : embeddingArea(*disk);
}

PartitionPtr findNumberedPartition(const std::string& device, const GrubLayout& layout, const DiskPtr& ownDisk) {
  std::uint64_t diskNumber = 0, number = 0;
  if (!parseGrubDevice(device, diskNumber, number) || number == 0 || number >= grubNoNumber) return nullptr;
  DiskPtr disk = diskNumber == grubOwnDisk ? ownDisk : nullptr;
  if (diskNumber < firstBiosDisk) disk = layout.diskByBiosNumber(static_cast<std::uint8_t>(firstBiosDisk + diskNumber));
  return disk ? layout.partitionByIndex(disk, static_cast<std::uint32_t>(number - 1)) : nullptr;
}

EmbeddedGrubProbe::EmbeddedGrubProbe(std::string_view bootSector, LayoutPtr layout)
    : bootSector_(bootSector), layout_(std::move(layout)) {
  const std::uint8_t drive = pointerIn<CorePointer>(bootSector).drive;
  if (drive < firstBiosDisk) throw grubError(Text::coreDriveIsNoDisk);
  disk_ = layout_->diskByBiosNumber(drive);
  if (!disk_) throw grubError(Text::coreDriveMissing, {drive});
}

bool EmbeddedGrubProbe::isCoreImageInEmbeddingArea() const {
  const std::uint64_t sector = pointerIn<CorePointer>(bootSector_).sector.value();
  // A BIOS boot partition has no file system, so no search brings it back. GRUB starts without its entry all the same.
  if (disk_->getEngineValue266() == Scheme::gpt && !findBiosBootPartition(*disk_))
    return sector != 0 && !disk_->findPartitionContaining(sector);
  return findCoreImageArea(*layout_, disk_).holds(sector);
}

EmbeddedCoreImage EmbeddedGrubProbe::readImage() const {
  if (!isCoreImageInEmbeddingArea()) throw grubError(Text::coreImageOutsideArea);
  return EmbeddedCoreImage::readFromDisk(bootSector_, disk_);
}

EmbeddedGrubLoader::EmbeddedGrubLoader(const GrubLayout& layout, const EmbeddedCoreImage& image, bool isInstalling)
    : KnownGrubLoader(image.disk()) {
  const auto information = readBootInformation(image);
  configPartition_ = findPartitionOf(*information, layout, disk_);
  if (!configPartition_) {
    traceText(Text::embeddedGrubWithoutMenu, {disk_});
    return;
  }
  PartitionRoot root(configPartition_);
  configPath_ = grubCfgPathOf(information->prefix());
  const bool isBelieved = isInstalling && mayHoldUnreadFiles(configPartition_);
  if (!isBelieved && !openPartitionPath(root, configPath_) && !openConfigFile(root, configPath_))
    throw Common::ErrorRecord::create(GrubError::menuMissing);
  traceMessage2(Text::embeddedGrubFound, disk_, configPartition_);
}

LoaderPtr makeEmbeddedGrubLoader(const GrubLayout& layout, const EmbeddedCoreImage& image) {
  return std::make_shared<EmbeddedGrubLoader>(layout, image);
}

LoaderPtr createEmbeddedGrubLoader(std::string_view bootSector, const LayoutPtr& layout) {
  return makeEmbeddedGrubLoader(*layout, EmbeddedGrubProbe(bootSector, layout).readImage());
}

}  // namespace kel
