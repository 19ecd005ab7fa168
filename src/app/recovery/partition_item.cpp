/*
 * Copies the engine's answers about its current place into a plain item, which can then be
 * compared without the engine. The queries refer to that place, so it has to be chosen before fill
 * and stay the same until it returns.
 */
#include "app/recovery/partition_item.h"

#include <algorithm>

#include "common/escape_markup.h"
#include "engine/lu_api.h"
#include "resizer/fs_type.h"

namespace Ask = EngineQuery;

namespace {

Common::WString textOf(std::uint32_t query) {
  // The answer is an address in an integer; 0 becomes an empty text.
  const auto* text = reinterpret_cast<const char16_t*>(lu_api_get(query));
  return text ? withoutControls(text) : Common::WString();
}

}  // namespace

bool FXQPartitionItem::isSameVolume(const FXQPartitionItem& other) const {
  const bool isSameKind =
      fileSystem == other.fileSystem || (resizer::IsExtFamily(fileSystem) && resizer::IsExtFamily(other.fileSystem));
  // All zeros is also what an item without a serial number keeps, so it matches nothing.
  return isSameKind && serialNumber == other.serialNumber && serialNumber != decltype(serialNumber){};
}

void FXQPartitionItem::fill(bool asPlaced) {
  *this = {};
  id = lu_api_get(Ask::holder);
  disk = lu_api_get(Ask::disk);
  diskName = textOf(Ask::diskDeviceName);
  sectorSize = static_cast<std::uint32_t>(lu_api_get(Ask::sectorSize));
  start = lu_api_get(asPlaced ? Ask::placedStart : Ask::firstSector);
  length = lu_api_get(asPlaced ? Ask::placedLength : Ask::sectorCount);
  maximumSize = lu_api_get(Ask::maximumSize);
  minimumSize = lu_api_get(Ask::minimumSize);
  hasState = lu_api_get(Ask::holderChanged) || lu_api_get(Ask::partitionValue);

  const auto flag = [this](std::uint32_t query, Flag bit) {
    if (lu_api_get(query)) flags |= bit;
  };
  flag(Ask::isPartition, isPartition);
  flag(Ask::isPrimary, isPrimary);
  if (id) {
    flag(Ask::isFreeSpace, isFreeSpace);
    flag(Ask::isRootTable, isRootTable);
    flag(Ask::isContainer, isContainer);
  }
  type = static_cast<std::uint8_t>(lu_api_get(Ask::partitionType));
  // For a holder that is no partition, the rest keeps its defaults; without a holder, the
  // partition being prepared is read on.
  if (id && !has(isPartition)) {
    scheme = static_cast<std::uint8_t>(lu_api_get(Ask::coveringType));
    return;
  }

  flag(Ask::isActive, isActive);
  flag(Ask::hiddenValue, isHidden);
  flag(Ask::verified, isVerified);
  flag(Ask::hasFreeSpace, hasFreeSpace);
  number = static_cast<std::uint32_t>(lu_api_get(Ask::partitionNumber));
  holderId = id ? static_cast<std::uint32_t>(lu_api_get(Ask::holderId)) : 0;
  const std::uint64_t asked = lu_api_get(Ask::letter);
  if (asked >= 'A' && asked <= 'Z') letter = static_cast<char16_t>(asked);
  // Keeps usedSectors from wrapping below zero.
  free = std::min(lu_api_get(Ask::freeSectors), length);
  const std::uint64_t size = lu_api_get(Ask::fileSystemSize);
  // As if all data lay in front: of 1000 sectors with 50 free blocks of 8, it is 600; too large a
  // count gives 0.
  firstFree = size - std::min(lu_api_get(Ask::freeBlocks) * lu_api_get(Ask::sectorsPerBlock), size);
  fileSystem = static_cast<std::uint32_t>(lu_api_get(Ask::fileSystem));
  fatWidth = static_cast<std::uint32_t>(lu_api_get(Ask::fatWidth));
  label = textOf(Ask::label);
  if (id) foreignKind = textOf(Ask::foreignKind);
  if (id) name = textOf(Ask::deviceName);
  if (const auto* serial = reinterpret_cast<const std::uint8_t*>(lu_api_get(Ask::serialNumber))) {
    // The length depends on fileSystem, read above; bytes behind it stay zero, so isSameVolume can
    // compare whole arrays.
    std::copy_n(serial, resizer::SerialNumberLength(fileSystem), serialNumber.begin());
  }
  lu_api_getLastError(error);
}
