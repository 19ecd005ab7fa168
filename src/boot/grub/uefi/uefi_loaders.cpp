#include "boot/grub/uefi/uefi_loaders.h"

#include <algorithm>

#include "boot/grub/device_names.h"
#include "boot/grub/grub2/embedded_grub_loader.h"
#include "boot/grub/grub2/search_command.h"
#include "boot/grub/grub2/volume_names.h"
#include "boot/grub/grub_messages.h"
#include "boot/grub/partition_root.h"
#include "boot/grub/uefi/grub2_uefi_image.h"
#include "boot/grub/uefi/linux_esp_fixers.h"
#include "boot/views/finders.h"
#include "common/error_codes.h"
#include "texts/grub.h"

namespace kel {
namespace {

using Common::Error;
using Common::WString;

Error asFailureOf(const GrubLoader& loader, TextId text, const PartitionPtr& partition, const Error& cause) {
  return cause.ok() ? cause : grubError(text, {loader.disk(), partition}).setCause(cause);
}

bool namesPlainPartition(const std::string& device) {
  constexpr std::uint64_t mostGptPartitions = 128;
  std::uint64_t disk = 0, number = 0;
  return parseGrubDevice(device, disk, number) && number >= 1 && number <= mostGptPartitions &&
         (disk == grubOwnDisk || disk < firstBiosDisk);
}

PartitionPtr findPartitionOf(const Grub2::Grub2UefiImage& image, const GrubLayout& layout, const PartitionPtr& esp) {
  const std::string device = grubDeviceOf(image.getPrefix());
  if (device.empty()) {
    const PartitionPtr searched = Grub2::findSearchedPartition(image.builtInCommands(), layout.disk());
    return searched ? searched : esp;
  }
  if (PartitionPtr volume = Grub2::findPartitionByGrubPath(image.getPrefix(), layout)) return volume;
  if (!namesPlainPartition(device))
    throw makeFormattedError(Common::ErrorCode::fileNotSupported, Text::grubPrefixUnknown, {});
  return findNumberedPartition(device, layout, layout.disk());
}

/// A prefix without a device means the image's own partition, or one that it searches for.
bool leadsTo(const PartitionPtr& partition, const Grub2::Grub2UefiImage& image, const PartitionPtr& esp) {
  return grubDeviceOf(image.getPrefix()).empty() &&
         samePartition(findPartitionOf(image, *GrubLayout::createRegular(esp->getDisk(), nullptr), esp), partition);
}

}  // namespace

EspMenuLoader::EspMenuLoader(LayoutPtr layout, PartitionPtr esp, const WString& configFilePath)
    : CommonUefiLoader(std::move(layout)), esp_(std::move(esp)), configPath_(Common::toUtf8(configFilePath)) {
  std::ranges::replace(configPath_, '\\', '/');
  configPath_ = stripLeadingSlash(configPath_);
}

Error Grub1::Grub1UefiActivator::activate(const PartitionPtr& esp) {
  return asFailureOf(*this, Text::grub1UefiNotActivated, esp, RhelEspFixer(esp).fix().error);
}

Error Lilo::ELiloUefiActivator::activate(const PartitionPtr& esp) {
  ELiloEspFixer fixer(esp, toFirmwarePath(Common::fromUtf8(configPath())));
  return asFailureOf(*this, Text::eliloNotActivated, esp, fixer.fix().error);
}

Grub2::Grub2UefiLoader::Grub2UefiLoader(LayoutPtr layout, const PartitionPtr& esp, const WString& loaderPath)
    : CommonUefiLoader(std::move(layout)) {
  const Grub2UefiImage image = Grub2UefiImage::create(esp, loaderPath);
  configPartition_ = findPartitionOf(image, *layout_, esp);
  if (!configPartition_) return;
  configPath_ = grubCfgPathOf(image.getPrefix());
  if (!holdsPath(configPartition_, configPath_)) throw Common::ErrorRecord::create(GrubError::menuMissing);
}

std::string Grub2::prefixDeviceFor(const PartitionPtr& esp, const PartitionPtr& partition, std::string_view old) {
  const DiskPtr own = esp->getDisk(), disk = partition->getDisk();
  if (!own || !disk || !own->getIdentifier() || !disk->getIdentifier()) throw grubError(Text::grubPartitionNotNamed);
  if (samePartitionLocation(own, disk)) return grubDeviceLike(old, grubOwnDisk, *partition);
  if (std::string volume; grubDeviceOfPartition(partition, volume, DeviceNames::all)) return volume;
  if (disk->getBiosNumber() < firstBiosDisk) throw grubError(Text::grubPartitionNotNamed);
  return grubDeviceLike(old, disk->getBiosNumber() - firstBiosDisk, *partition);
}

Error Grub2::Grub2UefiActivator::redirect(const PartitionPtr& partition) {
  try {
    Grub2UefiImage image = Grub2UefiImage::create(esp_, loaderPath_);
    if (leadsTo(partition, image, esp_)) return {};
    const std::string old = image.getPrefix(), folder = grubPathOf(old);
    // The field can't grow. Without the kind of table, a longer number always fits.
    if (!image.setPrefix(prefixDeviceFor(esp_, partition, grubDeviceOf(old)) + folder) &&
        !image.setPrefix(prefixDeviceFor(esp_, partition) + folder)) {
      throw grubError(Text::grubPrefixHasNoRoom, {folder});
    }
    image.save();
    return {};
  } catch (const Error& error) {
    return asFailureOf(*this, Text::grub2UefiNotActivated, partition, error);
  }
}

Error Grub2::Grub2UefiActivator::activate(const PartitionPtr& partition) {
  if (Error error = redirect(partition); error.failed()) return error;
  Grub2EspFixer fixer(esp_, toFirmwarePath(loaderPath_));
  return asFailureOf(*this, Text::grub2UefiNotActivated, partition, fixer.fix().error);
}

ActivatorPtr makeGrub1UefiActivator(LayoutPtr layout, const PartitionPtr& esp, const WString& configFilePath) {
  return std::make_shared<Grub1::Grub1UefiActivator>(
      std::make_shared<Grub1::Grub1UefiLoader>(std::move(layout), esp, configFilePath));
}

ActivatorPtr makeELiloUefiActivator(LayoutPtr layout, const PartitionPtr& esp, const WString& configFilePath) {
  return std::make_shared<Lilo::ELiloUefiActivator>(
      std::make_shared<Lilo::ELiloUefiLoader>(std::move(layout), esp, configFilePath));
}

ActivatorPtr makeGrub2UefiActivator(LayoutPtr layout, const PartitionPtr& esp, const WString& loaderPath) {
  return std::make_shared<Grub2::Grub2UefiActivator>(
      std::make_shared<Grub2::Grub2UefiLoader>(std::move(layout), esp, loaderPath), esp, loaderPath);
}

}  // namespace kel
