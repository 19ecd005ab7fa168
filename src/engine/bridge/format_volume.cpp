/*
 * Translates the core's parameters into resizer options, then has the resizer either check a
 * planned file system or write it. Both entry points share optionsOf, so a check and a format with
 * the same parameters ask for the same thing. Each keeps the merge directory's name in a local
 * string until the resizer returns.
 */
#include "engine/bridge/format_volume.h"

#include "resizer/driver.h"

namespace Fdisk {

/// The options point into the name.
static resizer::DestinationOptions optionsOf(const Parameters& parameters, Common::WString& mergeDirName) {
  resizer::DestinationOptions options;
  options.type = parameters.getOr(Keys::fs, resizer::FSType::fat16);
  options.sectorsPerBlock = parameters.getOr(Keys::blockSize, 0);
  options.reservedSectors = parameters.getOr(Keys::reservedSectors, 0);
  options.fatCount = parameters.getOr(Keys::fatCount, 0);
  options.rootDirectorySectors = parameters.getOr(Keys::rootSize, 0);
  options.allowLargeClusters = parameters.getOr(Keys::enable64KClusters, false);
  options.bytesPerInode = parameters.getOr(Keys::bytesPerInode, 0);
  options.extFeatures = parameters.getOr(Keys::fsOptions, 0);
  options.extFeatureMask = parameters.getOr(Keys::fsOptionsMask, 0);
  options.keepStart = parameters.getOr(Keys::disableFitting, false);
  options.minimumSize = parameters.getOr(Keys::minimizeSize, false);
  options.newVolumeId = parameters.getOr(Keys::newSerialNumber, false);
  options.hiddenSectorBase = parameters.getOr(Keys::extPartitionStart, 0);
  options.keepPlacement = parameters.getOr(Keys::doNotFixGeometry, false);
  mergeDirName = parameters.getOr(Keys::mergeDirName, u"");
  // Must follow the assignment above, which may move the string's buffer.
  options.mergeDirectoryName = mergeDirName.c_str();
  options.callback = parameters.getOr(Keys::callback, nullptr);
  return options;
}

// No drive is set, so the check rests on the numbers and options alone and can be made for a
// volume that doesn't exist yet.
Common::Error checkVolumeFormat(std::uint32_t sectorSize, std::uint64_t sectors, const Parameters& parameters) {
  Common::WString mergeDirName;
  resizer::GenericPartitionInfo destination;
  destination.sectorSize = sectorSize;
  destination.size = sectors;
  return resizer::CalculateDestination(destination, optionsOf(parameters, mergeDirName));
}

Common::Error formatVolume(const FormatTarget& target, const Parameters& parameters) {
  Common::WString mergeDirName;
  const resizer::DestinationOptions options = optionsOf(parameters, mergeDirName);
  resizer::GenericPartitionInfo destination;
  destination.drive = &target.disk;
  destination.sectorSize = target.disk.sectorSize();
  // Unlike the options, the size has no default.
  destination.size = target.properties.getRequired(Keys::size);
  return resizer::FormatDestination(destination, options);
}

}  // namespace Fdisk
