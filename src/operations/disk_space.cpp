/*
 * Reads one stretch of a disk, the engine's current holder, into fields, and gives its kind,
 * texts, colour and icon from them. Nothing is read again later; select() finds the place anew by
 * walking the disk's holders and comparing first sectors. The constructor also serves partitions,
 * which select() here passes over.
 */
#include "operations/disk_space.h"

#include "engine/lu_api.h"
#include "operations/number_text.h"
#include "operations/type_names.h"
#include "texts/disks.h"

using Processor::String;
namespace Ask = EngineQuery;

namespace LuProcessor {

// The order matters and matches that of makeCurrentDiskSpaceItem, so that an item's class and its
// kind agree; change both together. Free space is split last: with a covering type of 0 it is
// free, while on a disk covered by 0xEE it is foreign.
static ItemKind kindOfCurrentHolder() {
  if (lu_api_get(Ask::isPartition)) {
    if (lu_api_get(Ask::isVolumeDisk)) return volumePartition;
    return lu_api_get(Ask::isPrimary) ? primaryPartition : logicalPartition;
  }
  if (lu_api_get(Ask::isRootTable)) return mbrSpace;
  if (lu_api_get(Ask::isContainer)) return tableSpace;
  if (!lu_api_get(Ask::isFreeSpace)) return unknownSpace;
  return lu_api_get(Ask::coveringType) ? foreignSpace : freeSpace;
}

DiskSpace::DiskSpace()
    : kind(kindOfCurrentHolder()),
      disk(static_cast<std::uint32_t>(lu_api_get(Ask::holderDisk))),
      first(lu_api_get(Ask::firstSector)),
      count(lu_api_get(Ask::sectorCount)),
      sectorSize(static_cast<std::uint32_t>(lu_api_get(Ask::sectorSize))),
      coveringType(static_cast<std::uint8_t>(lu_api_get(Ask::coveringType))),
      isUsable(lu_api_get(Ask::diskOpen) != 0),
      isOnVolumeDisk(lu_api_get(Ask::isVolumeDisk) != 0),
      computer(static_cast<std::uint32_t>(lu_api_get(Ask::computer))) {}

bool DiskSpace::select() {
  namespace Do = EngineCommand;
  // Selects the computer only if it is another one, since selecting an archive again would leave
  // its current backup.
  if (lu_api_get(EngineQuery::computer) != computer) lu_api_set(Do::selectComputer, computer);
  lu_api_set(Do::selectDisk, disk);
  lu_api_set(Do::filterDisk, disk);
  lu_api_set(Do::selectHolder, 0);
  for (lu_api_set(Do::nextHolderOfDisk, 0); lu_api_get(Ask::holder); lu_api_set(Do::nextHolderOfDisk, 0)) {
    // Partitions are skipped, so that one starting at the same sector isn't taken for this space.
    // If no space starts there any more, the walk runs out and the engine is left without a
    // holder.
    if (!lu_api_get(Ask::isPartition) && lu_api_get(Ask::firstSector) == first) return true;
  }
  return false;
}

bool DiskSpace::isSelected() const {
  return lu_api_get(Ask::holderDisk) == disk && lu_api_get(Ask::firstSector) == first;
}

std::optional<String> DiskSpace::textOf(std::uint32_t column) const {
  switch (column) {
    case nameColumn:
    case typeColumn:
    case typeColumn + 1:
    case typeColumn + 2:
      if (kind == mbrSpace || kind == tableSpace) return catalogueTexts[Text::tableSpace];
      // Asked before the kind, so that what a search has found replaces the plain word for
      // unallocated space.
      if (!lostKind.isEmpty()) return lostKind;
      if (kind == freeSpace) return catalogueTexts[Text::unallocatedSpace];
      if (coveringType == 0xEE) return catalogueTexts[Text::unreadableGptSpace];
      if (String name = getManagedSpaceName(coveringType); !name.isEmpty()) return name;
      return std::nullopt;
    case capacityColumn:
      if (kind == mbrSpace) return String();
      return formatSizeText(getSize());
    default:
      return std::nullopt;
  }
}

// Holder::getText leaves out untouched when there is no text. Here the letter column, for example,
// is emptied in that case, while columns 0, 5 to 7 and 18 keep what they had. The result is false
// either way.
bool DiskSpace::getText(std::uint32_t column, String& out, std::uint32_t options) {
  if (Holder::getText(column, out, options)) return true;
  // Where it has no name for what it is, the caller's own words stay.
  const bool isName =
      column == nameColumn || column == fileSystemColumn || (column >= typeColumn && column <= typeColumn + 2);
  if (!isName) out = String();
  return false;
}

// A space that grew from 100 to 200 sectors is unrelated to its former self, and so is one whose
// lostKind has changed.
std::uint32_t DiskSpace::compareTree(Processor::Interface* other) {
  const auto space = Processor::query<DiskSpace>(other);
  if (!space) return unrelated;
  const bool isSame = kind == space->kind && disk == space->disk && first == space->first && count == space->count &&
                      lostKind == space->lostKind;
  return isSame ? same : unrelated;
}

std::uint32_t FreeSpace::compareTree(Processor::Interface* other) {
  return Processor::query<FreeSpace>(other) ? DiskSpace::compareTree(other) : unrelated;
}

std::uint32_t DiskSpace::getColor() {
  constexpr std::uint32_t free = 2, other = 3, ofForeignDisk = 4;
  // Comes first, so free space on a volume disk keeps the colour of free space.
  if (kind == freeSpace) return free;
  return isOnVolumeDisk || coveringType == 0x42 || coveringType == 0xEE ? ofForeignDisk : other;
}

std::uint32_t DiskSpace::getIcon(std::uint32_t /*variant*/) {
  constexpr std::uint32_t free = 8, table = 9, none = 12;
  // An mbrSpace gets no table icon, though its name is the same as that of a tableSpace.
  return kind == freeSpace ? free : kind == tableSpace ? table : none;
}

}  // namespace LuProcessor
