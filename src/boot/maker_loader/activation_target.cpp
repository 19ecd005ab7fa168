#include "boot/maker_loader/activation_target.h"

#include <bit>
#include <limits>

#include "boot/files/file_sector.h"
#include "boot/files/files.h"
#include "boot/maker_loader/activation_errors.h"
#include "boot/maker_loader/boot_sector_info.h"
#include "boot/views/trace.h"
#include "common/error_codes.h"
#include "resizer/fs_type.h"

namespace LoaderActivator {
namespace {

using Common::Error;
using kel::DiskPtr, kel::LocationPtr, kel::PartitionPtr;

constexpr std::uint64_t leastFreeBytes = 300 << 20, fewestSectors = 1'000'000;
constexpr std::uint64_t lastReachableSector = std::numeric_limits<std::uint32_t>::max();

std::uint64_t freeBytesOf(i_dir& folder) {
  std::uint64_t total = 0, free = 0, available = 0;
  folder.sizes(total, free, available);
  return available;
}

std::uint32_t typeOfFileSystem(file_object& folder) {
  FileSystemNameRequest request;
  folder.control(request);
  folder.takeError();
  if (request.name == u"FAT") return resizer::FSType::fat16;
  if (request.name == u"FAT32") return resizer::FSType::fat32;
  return request.name == u"NTFS" ? resizer::FSType::ntfs : resizer::FSType::none;
}

bool mayHoldLoader(const kel::disk_info& disk, std::uint32_t mode) {
  if (mode == PlacementMode::bios) return disk.getBiosNumber() != 0 && disk.getEngineValue266() == kel::Scheme::mbr;
  return disk.getEngineValue266() == kel::Scheme::gpt && disk.getEngineValue271() == 0;
}

/// The EFI system partition is the firmware's.
bool mayHoldLoader(const kel::partition_info& partition, bool onlyWindowsFamily) {
  const std::uint32_t type = partition.getFileSystemType();
  return partition.getSectorCount() >= fewestSectors && (!onlyWindowsFamily || resizer::IsWindowsFamily(type)) &&
         !(resizer::IsFATFamily(type) && partition.getEngineFlag131());
}

}  // namespace

Error checkTargetFolder(const kel::ComputerPtr& computer, i_dir* folder, LocationPtr& location, std::uint32_t mode) {
  location = folder && !folder->hasError() ? computer->locateFileObject(*folder) : nullptr;
  if (!location) throw activationError(ActivationError::noTarget);
  const std::uint64_t end = location->getStartSector() + location->getSectorCount();
  if (mode == PlacementMode::bios && end > lastReachableSector + 1)
    throw activationError(ActivationError::partitionOutOfReach);
  return freeBytesOf(*folder) >= leastFreeBytes ? Error() : Common::ErrorRecord::create(Common::ErrorCode::fileNoSpace);
}

std::unique_ptr<rio_dir> searchTarget(const kel::ComputerPtr& computer, LocationPtr& location, std::uint32_t mode) {
  for (const bool onlyWindowsFamily : {true, false}) {
    for (const DiskPtr& disk : all(computer->getDisks())) {
      if (!mayHoldLoader(*disk, mode)) continue;
      for (const PartitionPtr& partition : all(disk->getPartitions())) {
        const auto root = mayHoldLoader(*partition, onlyWindowsFamily) ? partition->openRootDirectory() : nullptr;
        auto folder = root ? root->openSelf() : nullptr;
        if (!folder) continue;
        try {
          if (checkTargetFolder(computer, folder.get(), location, mode).ok()) return folder;
        } catch (const Error& error) {
          kel::traceFailure(error);  // the next may do
        }
      }
    }
  }
  throw activationError(ActivationError::noTarget);
}

void ActivationTarget::bind(const kel::ComputerPtr& ofComputer, i_dir* loaderFolder) {
  computer = ofComputer;
  folder = loaderFolder ? loaderFolder->openSelf() : nullptr;
  // Any other place would be none of this loader's.
  if (loaderFolder && !folder) throw activationError(ActivationError::noTarget, {}, loaderFolder->takeError());
  resolveTarget();
  readHostFileSystem();
}

void ActivationTarget::resolveTarget() {
  LocationPtr location;
  if (folder) {
    const Error error = checkTargetFolder(computer, folder.get(), location, mode);
    // Next to nothing is added to a loader that lies there already.
    if (error.failed() && error.code() != Common::ErrorCode::fileNoSpace) throw error;
  } else {
    openLoaderFolder(searchTarget(computer, location, mode));
  }
  hostDisk = location->getDisk();
  partStart = dataStart = static_cast<std::uint32_t>(location->getStartSector());
}

void ActivationTarget::openLoaderFolder(std::unique_ptr<rio_dir> root) {
  const auto orThrow = [&](bool isDone) {
    const std::string path = root->path() ? Common::toUtf8(root->path()) : "";
    if (!isDone) throw activationError(ActivationError::directoryNotChanged, {path}, root->takeError());
  };
  const auto entry = root->findByName(folderName.c_str());
  if (!entry || entry->hasError()) {
    root->makeDir(folderName.c_str());
    orThrow(!root->hasError());
    root->setAttributes(folderName.c_str(), FileAttribute::readOnly | FileAttribute::hidden | FileAttribute::system);
    orThrow(!root->hasError());
  }
  folder = root->openDir(folderName.c_str());
  orThrow(folder != nullptr);
}

void ActivationTarget::readHostFileSystem() {
  sectorSize = hostDisk->getSectorSize();
  PartitionPtr view;
  if (const std::uint32_t type = typeOfFileSystem(*folder); type != resizer::FSType::none) {
    std::shared_ptr<bootsect_info> info;
    kel::traceFailure(readBootSectorInfo(*hostDisk, partStart, type, info));
    // NTFS has another way to write large clusters, which the partition's own view knows.
    if (info && std::has_single_bit(info->getSectorsPerCluster())) view = info;
  }
  if (!view) kel::traceFailure(computer->findPartitionOfFileObject(*folder, view));
  const std::uint64_t size = view ? std::uint64_t{view->getSectorsPerCluster()} * sectorSize : 0;
  constexpr std::uint64_t largestBlock = 2 << 20;
  if (!std::has_single_bit(size) || size > largestBlock) throw activationError(ActivationError::noTarget);
  blockSize = static_cast<std::uint32_t>(size);
  dataStart = static_cast<std::uint32_t>(partStart + view->getFirstDataSector());
}

std::uint32_t ActivationTarget::sectorOf(std::uint64_t offset) const {
  std::uint64_t sector = 0;
  const Error error = kel::fileSector(partStart, dataStart, *imageFile, offset, sector);
  if (error.failed() || sector < dataStart || sector > lastReachableSector)
    throw activationError(ActivationError::sectorOfFileUnknown, {}, imageFile->takeError());
  return static_cast<std::uint32_t>(sector);
}

}  // namespace LoaderActivator
