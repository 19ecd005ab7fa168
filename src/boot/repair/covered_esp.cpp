#include "boot/repair/covered_esp.h"

#include "boot/engine_views/lu1_object_creator.h"
#include "boot/files/files.h"
#include "engine/model/model.h"
#include "engine/model/stddisk.h"
#include "fdisk/gpt_types.h"
#include "fsdrivers/driver_factory.h"

namespace kel {
namespace {

bool isReserved(const holder& item) {
  const Common::Guid* type = item.isPartition() ? item.getGptTypeGuid() : nullptr;
  return type && *type == Fdisk::GptType::microsoftReserved;
}

/// A volume that reaches into the next partition is older than that, and no driver opens it.
std::uint64_t endOfRoomBehind(const stddisk& disk, const holder& reserved) {
  const holder* next = reserved.link.next;
  while (next && !next->isPartition()) next = next->link.next;
  return next ? next->first : disk.lastSector() + 1;
}

bool holdsEfiFolder(stddisk& disk, std::uint64_t first, std::uint64_t end) {
  Common::Error why;
  const DriverPtr driver = FileSystemDriverFactory::Probe({disk, first, end - first}, why);
  const auto root = driver ? driver->OpenRootDirectory() : nullptr;
  return root && openSubdirectory(*root, u"EFI");
}

}  // namespace

bool hasCoveredEsp(const DiskPtr& view) {
  stddisk* disk = findDiskByNumber(engineNumberOf(view->getIdentifier()));
  if (!disk) return false;
  const std::uint64_t mebibyte = (1 << 20) / disk->sectorSize();
  for (const holder* item = disk->holders.head; item; item = item->link.next) {
    if (!isReserved(*item)) continue;
    // In front of it there may be a small partition for the loader that a BIOS starts.
    for (const std::uint64_t first : {mebibyte, 2 * mebibyte}) {
      const bool isCovered = first > item->first && first < item->first + item->count;
      if (isCovered && holdsEfiFolder(*disk, first, endOfRoomBehind(*disk, *item))) return true;
    }
  }
  return false;
}

}  // namespace kel
