#include "engine/model/gpt_copies.h"

#include <algorithm>

#include "engine/model/holders.h"
#include "engine/model/logical_partitions.h"

std::uint64_t gptSectors(const stddisk& disk) { return 1 + (16384 + disk.sectorSize() - 1) / disk.sectorSize(); }

bool reachesGptCopy(const stddisk& disk, const LostVolume& volume) {
  const std::uint64_t backup = disk.lastSector() + 1 - gptSectors(disk);
  // One without an end was followed no farther than to the place of the backup.
  return volume.standing == LostVolume::foreignWithoutEnd ? volume.end() >= backup : volume.end() > backup;
}

bool hasPartitionOverGptCopy(const stddisk& disk) {
  const GptTableHolder* gpt = disk.getLayout().gpt();
  const auto isThere = [&](const GptSlot& slot) {
    return slot.inUse && slot.last > disk.lastSector() - gptSectors(disk);
  };
  return gpt && std::ranges::any_of(gpt->table->slots, isThere);
}

bool isEndTaken(const stddisk& disk) {
  const GptTableHolder* gpt = disk.getLayout().gpt();
  // What lies at the end may belong to a newer volume. Under any table the first partition begins behind the first MiB,
  // so an older GPT may name that one, too.
  const LayoutState& asRead = disk.getLayout(layoutAsRead).state;
  const auto tellsEnd = [&](const GptSlot& slot, const LostVolume& one) {
    return slot.inUse && slot.first == one.first && slot.first != (1 << 20) / disk.sectorSize();
  };
  // The others were followed no farther than the free area goes.
  const auto mayReach = [&](const LostVolume& one) {
    const bool endsInFront =
        one.standing == LostVolume::foreignWithoutEnd && gpt && asRead.isEndFree &&
        (!asRead.isOfSmallerDisk ||
         std::ranges::any_of(gpt->table->slots, [&](const GptSlot& slot) { return tellsEnd(slot, one); }));
    if (endsInFront) return false;
    return reachesGptCopy(disk, one) || (one.isForeign() && one.end() > disk.lastSector() - gptSectors(disk));
  };
  return std::ranges::any_of(disk.lostVolumes, mayReach) || hasPartitionOverGptCopy(disk);
}

/// Whether the copy with its header there takes nothing from what comes back. It may still lie in what is older than
/// that, but nothing else may be written to in front of the first MiB.
static bool hasPlaceFor(const stddisk& disk, const GptTableHolder& gpt, std::uint64_t header) {
  const std::uint64_t count = gptSectors(disk), first = header + 1 - count;
  const bool mayBeRoom = header < (1 << 20) / disk.sectorSize();
  const auto isInTheWay = [&](const LostVolume& volume) {
    const bool comesBack = volume.isChosen || (volume.standing == LostVolume::certain && !volume.isContested);
    return (comesBack || mayBeRoom) && rangesOverlap(volume.first, volume.count, first, count);
  };
  const auto isThere = [&](const GptSlot& slot) { return slot.inUse && slot.first <= header && slot.last >= first; };
  return std::ranges::none_of(disk.lostVolumes, isInTheWay) && std::ranges::none_of(gpt.table->slots, isThere);
}

std::uint64_t placeInFront(const stddisk& disk) {
  const LayoutState& asRead = disk.getLayout(layoutAsRead).state;
  const GptTableHolder* gpt = disk.getLayout().gpt();
  // Nobody had a GPT there that would tell whose the end is.
  const bool isEndUnknown = !asRead.isOfSmallerDisk && asRead.roomInFront != 0 && !asRead.isEndFree;
  if (!gpt || !(isEndUnknown || isEndTaken(disk))) return 0;
  for (const std::uint64_t header : {asRead.copyInFront, asRead.roomInFront}) {
    if (header != 0 && hasPlaceFor(disk, *gpt, header)) return header;
  }
  return 0;
}

bool isGptCopyKeptOffEnd(const stddisk& disk) {
  const GptTableHolder* gpt = disk.getLayout().gpt();
  const std::uint64_t copy = gpt ? gpt->table->backupHeader : 0;
  const bool staysInFront = copy != 0 && copy < disk.lastSector() && isEndTaken(disk);
  return staysInFront || hasPartitionOverGptCopy(disk) || placeInFront(disk) != 0;
}

bool liesWhereGptDoes(const stddisk& disk, const LostVolume& volume) {
  if (volume.standing == LostVolume::overwritten && !volume.isChosen) return false;
  return volume.first <= gptSectors(disk) || reachesGptCopy(disk, volume);
}

bool hasRoomForGpt(const stddisk& disk) {
  const auto isInTheWay = [&](const LostVolume& volume) {
    // On a disk that had a GPT, the last volume ended in front of its backup.
    const bool endsInTime =
        disk.former.wasGpt && volume.standing == LostVolume::foreignWithoutEnd && volume.first > gptSectors(disk);
    return liesWhereGptDoes(disk, volume) && !endsInTime;
  };
  const bool isTooLargeForMbr = disk.lastSector() > mbrLimit;
  return disk.getLayout().state.mayBeGpt && (isTooLargeForMbr || std::ranges::none_of(disk.lostVolumes, isInTheWay));
}
