// Puts partitions at exact places.
#include <algorithm>

#include "common/error_codes.h"
#include "engine/model/gpt_copies.h"
#include "engine/model/gpt_evidence.h"
#include "engine/model/holder_enumerator.h"
#include "engine/model/holders.h"
#include "engine/model/ids.h"
#include "engine/model/layout.h"
#include "engine/model/letters.h"
#include "engine/model/logical_partitions.h"
#include "engine/model/not_supported.h"
#include "engine/model/partition_holder.h"
#include "engine/model/table_io.h"
#include "fdisk/gpt_types.h"
#include "fdisk/table_errors.h"

using Common::Error;
using Common::ErrorRecord;
namespace ErrorCode = Fdisk::ErrorCode;

namespace {

constexpr std::uint8_t activeStatus = 0x80;

// In sectors. tableStart matters only if the partition becomes a logical one. last() is inclusive
// and needs a length of at least 1: start 2048 and length 100 give 2147.
struct Place {
  std::uint64_t start, tableStart, length;
  std::uint64_t last() const { return start + length - 1; }
};

std::vector<holder*> partitionsOf(stddisk& disk) {
  std::vector<holder*> partitions;
  for (HolderEnumerator walk(disk, walkOnly); walk.next();) {
    if (walk.current()->isPartition()) partitions.push_back(walk.current());
  }
  return partitions;
}

/// By a partition, by the table of a logical one, or by what the running system uses.
bool isTaken(stddisk& disk, const Place& place) {
  for (const VolumeExtent& used : disk.usedAndLost) {
    // An extent that begins exactly where the partition does is no obstacle, since it may be the
    // very volume that is to get its partition back.
    if (used.first != place.start && rangesOverlap(used.first, used.count, place.start, place.length)) return true;
  }
  for (HolderEnumerator walk(disk, walkOnly); walk.next();) {
    const holder& item = *walk.current();
    if (!item.parent || !rangesOverlap(item.first, item.count, place.start, place.length)) continue;
    // An overlapping holder is in the way only if the sector answered for it lies before the last
    // one of the place; reaching it exactly is enough.
    if (getLastSectorIfMoved(item) < place.last()) return true;
  }
  return false;
}

/// The wanted one, else the first free one that no other partition is to get back, else any. Without one, the count.
template <class IsFree>
std::size_t chooseSlot(const stddisk& disk, std::size_t count, std::size_t wanted, IsFree isFree) {
  // A wanted slot equal to count means no wish, just as count as the result means no slot. With 4
  // slots, no wish, slot 0 in use and slot 1 kept for a former partition, the first pass gives 2.
  // Only when 2 and 3 are in use as well does the second pass give 1.
  if (wanted < count && isFree(wanted)) return wanted;
  for (const bool takesKept : {false, true}) {
    for (std::size_t slot = 0; slot < count; ++slot) {
      if (isFree(slot) && (takesKept || !disk.former.keeps(slot))) return slot;
    }
  }
  return count;
}

/// Puts the partition into an entry that is free. Without one to put, a new partition is made.
holder* fill(MbrTableHolder& table, unsigned slot, const Place& place, std::uint8_t type,
             std::unique_ptr<holder> partition) {
  MbrTableHolder::Entry& entry = table.getEntries()[slot];
  entry = {};
  // An MBR entry counts its start from a table's sector, which is why table.first goes along.
  entry.raw.place(place.start, place.length, table.first, table.disk->geometry());
  entry.raw.type = type;
  if (!partition) {
    partition = std::make_unique<MbrPartitionHolder>(table.disk, place.start, place.length, slot, &table);
  }
  // A partition that is handed in comes from another table, so its links to table and entry are
  // renewed. Its own sectors aren't touched here: the place must already match them.
  partition->parent = &table;
  partition->entryIndex = slot;
  entry.partition = std::move(partition);
  table.markChanged();
  return entry.partition.get();
}

/// They would overlap the partition, or show it twice.
void dropDeletedEntries(MbrTableHolder& table, const Place& place) {
  for (MbrTableHolder::Entry& entry : table.getEntries()) {
    if (entry.table) dropDeletedEntries(*entry.table, place);
    // The link to a further table may have lost its type, too, and is all that leads there.
    const bool mayBeLink = !table.isRootTable() && !mayBeInUse(table, entry.raw);
    if (mayBeLink || !givesWay(table, entry, place.start, place.length)) continue;
    entry = {};
    table.markChanged();
    // It may be the partition's only one until the others are written.
    if (!table.isRootTable()) table.isWrittenLast = true;
  }
}

holder* putIntoMbr(MbrTableHolder& root, const Place& place, const CreateRequest& request, std::uint8_t type,
                   std::unique_ptr<holder> partition, Error& reason) {
  auto& entries = root.getEntries();
  const auto isFree = [&](unsigned slot) { return entries[slot].isFree(); };
  // A place that touches the extended partition can only become a logical one, even if a primary
  // one was asked for.
  const auto around = std::ranges::find_if(entries, [&](const MbrTableHolder::Entry& entry) {
    return entry.table && rangesOverlap(entry.table->first, entry.raw.count.value(), place.start, place.length);
  });
  // The reason is set ahead of the checks that it belongs to, so each early return carries the
  // right one. It still holds an error after success: callers must go by the returned pointer.
  reason = notSupported();
  if (type == 0 || Fdisk::Format::isExtendedType(type)) return nullptr;
  reason = Fdisk::tableError(ErrorCode::placeTaken);
  if (place.last() > mbrLimit) return nullptr;
  if (!request.primary || around != entries.end()) {
    // A primary entry that lost its type would be a second one for it, and may be the only one for the extended
    // partition.
    const std::optional<unsigned> old = root.findTypelessEntry(place.start);
    // Emptied before the search, so that addLogicalSlot can't take it for a partition in the way.
    // If no logical slot is found, it is put back below.
    MbrTableHolder::Entry typeless = old ? std::exchange(entries[*old], {}) : MbrTableHolder::Entry{};
    const LogicalSlot added = addLogicalSlot(root, place.start, place.tableStart, place.length);
    if (old && added.table) {
      root.markChanged();
      // On the disk, the old entry may be the partition's only one until the further tables are
      // written, so the root table must follow them.
      root.isWrittenLast = true;
    }
    if (old && !added.table) entries[*old] = std::move(typeless);
    if (!added.table) return nullptr;
    dropDeletedEntries(root, place);
    return fill(*added.table, added.slot, place, type, std::move(partition));
  }
  const FormerEntry former = root.disk->former.entryAt(place.start);
  const std::optional<unsigned> typeless = findDeletedEntry(root, place.start, place.length);
  // A partition that moves here from another kind of table keeps the number that its request
  // carries, while a new one prefers its former slot. With former slot 2 and a request for 0, the
  // new one wants 2 and the moved one 0.
  const unsigned wanted = partition ? request.value102 : former.slot.value_or(request.value102);
  // A deleted entry for this place is used before any free one, or the partition could end up with
  // two.
  const std::size_t slot = typeless ? *typeless : chooseSlot(*root.disk, entries.size(), wanted, isFree);
  reason = Fdisk::tableError(ErrorCode::mbrTableFull);
  if (slot == entries.size()) return nullptr;
  // Must come before fill, or the new entry would itself be tested against its own place.
  dropDeletedEntries(root, place);
  holder* created = fill(root, slot, place, former.mbrType.value_or(type), std::move(partition));
  const auto isActive = [](const MbrTableHolder::Entry& entry) { return entry.raw.status == activeStatus; };
  // An MBR should have one active entry at most, so the former mark comes back only if no other
  // entry has it now.
  if (former.isActive && std::ranges::none_of(entries, isActive)) entries[slot].raw.status = activeStatus;
  return created;
}

/// Where an old entry is wrong, so may be the end of the one in front of it: that must not cut off a volume which
/// doesn't tell its length.
void dropEntryInFront(GptTableHolder& gpt, const GptSlot& wrong) {
  GptSlot* inFront = nullptr;
  // Finds the nearest entry in front: with entries at 2048 and 10000 and the wrong one at 20000,
  // that is the one at 10000.
  for (GptSlot& slot : gpt.table->slots) {
    if (slot.inUse && slot.first < wrong.first && (!inFront || slot.first > inFront->first)) inFront = &slot;
  }
  const auto beginsThere = [&](const LostVolume& volume) {
    return volume.standing == LostVolume::foreignWithoutEnd && volume.first == inFront->first;
  };
  // The null test has to stay first, because beginsThere reads through inFront. An entry that a
  // partition lies on is kept.
  if (inFront && !inFront->partition && std::ranges::any_of(gpt.disk->lostVolumes, beginsThere)) *inFront = {};
}

holder* putIntoGpt(GptTableHolder& gpt, const Place& place, const Common::Guid& type, std::unique_ptr<holder> partition,
                   Error& reason, std::optional<std::size_t> wantedSlot) {
  GptTable& table = *gpt.table;
  reason = Fdisk::tableError(ErrorCode::placeTaken);
  const std::uint64_t lastSector = gpt.disk->lastSector();
  const std::uint64_t last = placeInFront(*gpt.disk) != 0 ? lastSector : table.lastPossible(lastSector);
  if (place.start < table.firstUsable || place.last() > last) return nullptr;
  // These entries have to go before findOldEntry looks, or the partition would inherit the type
  // and id of an entry that was turned down. Their slots also become free for the choice below.
  for (GptSlot& other : table.slots) {
    if (other.inUse && !other.partition && isTurnedDown(*gpt.disk, other)) other = {};
  }

  const FormerEntry former = gpt.disk->former.entryAt(place.start);
  GptSlot found{true, former.gptType.value_or(type), {}, place.start, place.last(), former.gptAttributes, {}, nullptr};
  found.name = former.gptName;
  Common::Guid::createRandom(found.unique);
  // A known former id replaces the random one, so that whatever refers to the partition by its id
  // finds it again.
  found.unique = former.guid.value_or(found.unique);
  std::size_t slot = table.slots.size();
  // An old entry with the same start is reused if it reaches at least as far, and is cut to the
  // new end: 2048 to 9999 becomes 2048 to 8191 for a place that ends there. Its type, id,
  // attributes and name win over the former and requested ones. One that ends at 4095 isn't reused
  // but cleared below as overlapped.
  if (const GptSlot* old = findOldEntry(*gpt.disk, place.start); old && old->last >= place.last()) {
    slot = static_cast<std::size_t>(old - table.slots.data());
    found = {true, old->type, old->unique, place.start, place.last(), old->attributes, old->name, nullptr};
  } else {
    const auto isFree = [&](std::size_t each) { return !table.slots[each].inUse; };
    // At this point slot is still the table's size, which stands for no wish. A new partition
    // prefers its former slot to the wanted one, a moved one the reverse: with former 3 and wanted
    // 1, the new one tries 3 and the moved one 1.
    const std::size_t unplanned = former.slot.value_or(wantedSlot.value_or(slot));
    slot = chooseSlot(*gpt.disk, table.slots.size(), partition ? wantedSlot.value_or(unplanned) : unplanned, isFree);
  }
  // Old entries that the partition lies on are wrong.
  const auto isOverlapped = [&](const GptSlot& other) {
    // Entries of type lostLdmData are left out, as cutLostDynamicRoom shortens or splits them
    // instead of dropping them whole.
    return other.inUse && !other.partition && other.first <= found.last && other.last >= found.first &&
           other.type != Fdisk::GptType::lostLdmData;
  };
  // In a full table, the partition can still have the slot of an entry that is about to be
  // cleared. If there is none, the search ends at the table's size again and the call fails.
  if (slot == table.slots.size()) {
    slot = static_cast<std::size_t>(std::ranges::find_if(table.slots, isOverlapped) - table.slots.begin());
  }
  reason = Fdisk::tableError(ErrorCode::gptTableFull);
  if (slot == table.slots.size()) return nullptr;
  // The reused entry is cleared here as well. That loses nothing, because found already holds
  // copies of its values and goes into the same slot below.
  for (GptSlot& other : table.slots) {
    if (!isOverlapped(other)) continue;
    const bool isProvedWrong = other.first != place.start && !isDoubted(*gpt.disk, place.start);
    // Has to run before the entry is cleared, since it compares with the start of that entry.
    if (isProvedWrong && gpt.disk->getLayout().state.isStrayGpt) dropEntryInFront(gpt, other);
    other = {};
  }
  const auto index = static_cast<std::uint32_t>(slot);
  if (!partition) partition = std::make_unique<GptPartitionHolder>(gpt.disk, place.start, place.length, index, &gpt);
  partition->parent = &gpt;
  partition->entryIndex = index;
  found.partition = std::move(partition);
  table.slots[slot] = std::move(found);
  // Comes after the slot is filled, because it may put the remainder of a room into the first free
  // slot.
  cutLostDynamicRoom(table, place.start, place.last());
  return table.slots[slot].partition.get();
}

holder* put(stddisk& disk, const Place& place, const CreateRequest& request, Error& reason) {
  DiskLayout& layout = disk.getLayout();
  if (GptTableHolder* gpt = layout.gpt()) {
    // The disk gets back its former id along with a partition, as it does with the signature for
    // an MBR below.
    gpt->table->diskGuid = disk.former.guid.value_or(gpt->table->diskGuid);
    // A request without a GUID gets the one that matches its MBR type. The reference may bind to a
    // temporary, which then lives to the end of the block.
    const Common::Guid& type =
        request.typeGuid.isZero() ? Fdisk::GptType::fromMbrType(request.mbrType) : request.typeGuid;
    return putIntoGpt(*gpt, place, type, nullptr, reason, request.gptSlot);
  }
  if (layout.state.style == layoutMbr) {
    layout.state.signature = disk.former.signature.value_or(layout.state.signature);
    return putIntoMbr(*layout.mbrTable, place, request, request.mbrType, nullptr, reason);
  }
  reason = notSupported();
  return nullptr;
}

/// Whether another kind of table would lose entries of an old GPT that no partition lies on.
bool losesOldEntries(const stddisk& disk, const Place& added) {
  const GptTableHolder* gpt = disk.getLayout().gpt();
  return gpt && std::ranges::any_of(gpt->table->slots, [&](const GptSlot& slot) {
           // Entries that touch the place don't count, since the partition replaces them anyway.
           // For a place from 2048 to 4095, an entry at 8192 would be lost, but not one from 3000
           // to 5000.
           return slot.inUse && !slot.partition && (slot.first > added.last() || slot.last < added.start);
         });
}

/// Whether that kind of table could have the places, and all partitions of the disk, as primary ones.
bool holds(std::uint32_t style, stddisk& disk, std::vector<Place> places) {
  for (const holder* partition : partitionsOf(disk)) places.push_back({partition->first, 0, partition->count});
  // An empty layout of that style is made just to learn its limits. If makeLayout comes back with
  // another style, the disk can't have this one.
  const DiskLayout empty = makeLayout(style, disk);
  if (empty.state.style != style) return false;
  const GptTableHolder* gpt = empty.gpt();
  // Four existing partitions and a new one make five places, too many for an MBR without logical
  // partitions. An empty list fits any style that could be made.
  return std::ranges::all_of(places, [&](const Place& place) {
    return gpt ? place.start >= gpt->table->firstUsable && place.last() <= gpt->table->lastUsable
               : places.size() <= 4 && place.last() <= mbrLimit;
  });
}

/// Whether a GPT would show the partition.
bool needsMbrToHide(const holder* partition) {
  return partition->getEntryValue() && !Fdisk::Mbr::isWindowsDataType(partition->getTypeByte());
}

/// Whether a disk without a table can get that kind for all that is queued and the new partition.
bool suits(std::uint32_t style, stddisk& disk, const Place& added) {
  // ruledOut collects the style values themselves as bits, so a style that was ruled out once is
  // refused here without another look at the partitions.
  if (disk.getLayout().state.ruledOut & style || (style == layoutGpt && !hasRoomForGpt(disk))) return false;
  return holds(style, disk, {added});
}

bool becomesFormerGpt(stddisk& disk, const Place& added) {
  const LayoutState& state = disk.getLayout().state;
  return disk.former.wasGpt && state.style == layoutMbr && suits(layoutGpt, disk, added);
}

/// An older GPT may have all partitions of the MBR that came after it.
bool becomesFormerMbr(stddisk& disk, const Place& added) {
  const LayoutState& state = disk.getLayout().state;
  // Here the whole disk has to lie within mbrLimit, while holds tests that only for the places.
  return disk.former.wasMbr && state.isStrayGpt && !state.namesGpt && disk.lastSector() <= mbrLimit &&
         !losesOldEntries(disk, added) && suits(layoutMbr, disk, added);
}

/// A partition on its way to a table of another kind, with its type there.
struct MovedPartition {
  std::unique_ptr<holder> partition;
  std::uint8_t mbrType;
  Common::Guid gptType;
};

// Moves the partitions out but leaves the raw entries. Logical partitions follow the entries of
// the table in front of them, and the new table is filled in this order.
void takeAll(MbrTableHolder& table, std::vector<MovedPartition>& taken) {
  for (MbrTableHolder::Entry& entry : table.getEntries()) {
    const std::uint8_t type = entry.raw.type;
    if (entry.partition) taken.push_back({std::move(entry.partition), type, Fdisk::GptType::fromMbrType(type)});
  }
  if (MbrTableHolder::Entry* further = table.extendedEntry()) takeAll(*further->table, taken);
}

void takeAll(GptTableHolder& gpt, std::vector<MovedPartition>& taken) {
  constexpr std::uint8_t linuxData = 0x83;
  for (GptSlot& slot : gpt.table->slots) {
    const std::uint8_t mbrType = Fdisk::GptType::toMbrType(slot.type);
    // A GUID without an MBR counterpart gives 0, which putIntoMbr refuses, so such a partition
    // gets the general Linux type.
    if (slot.partition) taken.push_back({std::move(slot.partition), mbrType ? mbrType : linuxData, slot.type});
  }
}

/// Gives a disk without a table another kind of it. The partitions themselves stay, active and hidden as they are.
void changePlannedKind(std::uint32_t style, stddisk& disk) {
  // makeLayout runs while the old layout is still in place. After that, old keeps the previous
  // tables alive until their partitions and marks have been taken over.
  DiskLayout old = std::exchange(disk.getLayout(), makeLayout(style, disk));
  DiskLayout& layout = disk.getLayout();
  layout.state.signature = old.state.signature;
  layout.state.origin = TableOrigin::planned;
  layout.state.mayBeGpt = old.state.mayBeGpt;
  layout.state.ruledOut = old.state.ruledOut;
  layout.state.isStartUnread = old.state.isStartUnread;
  layout.mbrTable->notesHiddenTypes = old.mbrTable->notesHiddenTypes;
  // What stands beside a GPT may start the computer.
  if (old.state.namesGpt && old.gpt() && layout.gpt()) std::swap(layout.mbrTable, old.mbrTable);
  std::vector<MovedPartition> partitions;
  old.gpt() ? takeAll(*old.gpt(), partitions) : takeAll(*old.mbrTable, partitions);
  TablePartitionHolder* active = nullptr;
  for (auto& [partition, mbrType, gptType] : partitions) {
    // Everything that is needed from the partition is read before the call below takes ownership
    // of it.
    const auto& own = static_cast<const BasePartitionHolder&>(*partition);
    const bool wasActive = old.gpt() ? own.isActive() : own.isActiveInNewGpt;
    const auto hiddenValue = static_cast<std::uint8_t>(partition->getEntryValue());
    const Place place = {partition->first, partition->first, partition->count};
    CreateRequest request;
    request.primary = true;
    // The old index is only a wish. Index 5 of a GPT lies beyond the four entries of an MBR, so
    // chooseSlot falls back to the first suitable free one.
    request.value102 = static_cast<std::uint8_t>(partition->entryIndex);
    Error reason;
    GptTableHolder* gpt = layout.gpt();
    const std::optional<std::size_t> slot = own.slotInNewGpt;
    auto* moved = static_cast<TablePartitionHolder*>(
        gpt ? putIntoGpt(*gpt, place, gptType, std::move(partition), reason, slot)
            : putIntoMbr(*layout.mbrTable, place, request, mbrType, std::move(partition), reason));
    // A partition that finds no place has been destroyed by the failed call, so the new kind must
    // be known to hold them all beforehand.
    if (!moved) continue;
    std::ignore = moved->markHidden(hiddenValue);
    if (wasActive) active = moved;
  }
  // Done last, as putIntoMbr may have given a former active mark to an entry on the way.
  if (active) active->markActive();
}

/// The commit makes the GPT first, so each partition takes the slot that is free when its turn comes.
void planSlotInNewGpt(holder& created, std::optional<std::uint32_t> wanted) {
  constexpr std::size_t slots = 128;
  stddisk& disk = *created.disk;
  const auto isFree = [&](std::size_t slot) { return isFreeInNewGpt(disk, slot); };
  // The former slot goes before the wanted one, and 128 stands for neither. If all 128 slots are
  // promised already, 128 is also what gets stored.
  const std::size_t chosen = disk.former.entryAt(created.first).slot.value_or(wanted.value_or(slots));
  static_cast<BasePartitionHolder&>(created).slotInNewGpt = chooseSlot(disk, slots, chosen, isFree);
}

}  // namespace

bool isFreeInNewGpt(stddisk& disk, std::size_t slot) {
  return std::ranges::none_of(partitionsOf(disk), [&](const holder* each) {
    // A partition without a planned slot has an empty optional here, which equals no number and so
    // blocks nothing.
    return static_cast<const BasePartitionHolder*>(each)->slotInNewGpt == slot;
  });
}

void ruleOutTables(stddisk& disk) {
  LayoutState& state = disk.getLayout().state;
  if (state.origin != TableOrigin::planned) return;
  for (const std::uint32_t style : {layoutMbr, layoutGpt}) {
    // Only adds marks, and changePlannedKind carries them over. Five partitions on a planned GPT
    // rule out an MBR, and that stays so when one of them is deleted later.
    if (style != state.style && !holds(style, disk, {})) state.ruledOut |= style;
  }
}

void ruleOutGptIfHidden(const holder& partition) {
  LayoutState& state = partition.getDisk()->getLayout().state;
  // Recorded on the layout, so that suits refuses a GPT for this disk from now on.
  if (state.style == layoutMbr && needsMbrToHide(&partition)) state.ruledOut |= layoutGpt;
}

const GptSlot* findOldEntry(const stddisk& disk, std::uint64_t start) {
  const GptTableHolder* gpt = disk.getLayout().gpt();
  if (!gpt) return nullptr;
  const auto found = std::ranges::find_if(gpt->table->slots, [&](const GptSlot& slot) {
    // The test of the end skips entries that end before they start, so that callers can work out a
    // length from the result. The pointer leads into the table's slots and is good only until that
    // entry is changed.
    return slot.inUse && !slot.partition && slot.first == start && slot.last >= start &&
           slot.type != Fdisk::GptType::lostLdmData;
  });
  return found == gpt->table->slots.end() ? nullptr : &*found;
}

bool isTurnedDown(const stddisk& disk, const GptSlot& old) {
  const std::vector<LostVolume>& volumes = disk.lostVolumes;
  return std::ranges::any_of(volumes, [&](const LostVolume& volume) {
    const auto isInItsPlace = [&](const LostVolume& other) {
      return &other != &volume && other.standing == LostVolume::certain &&
             rangesOverlap(volume.first, volume.count, other.first, other.count);
    };
    // The volume must begin with the entry and end within it; the 1 is there because last is
    // inclusive. A volume of 1000 sectors at 2048 ends before 3048, so the entry has to reach at
    // least 3047. Being left out isn't enough by itself: the volume must also be contested or
    // overlap one that is certain.
    return volume.isLeftOut && volume.first == old.first && volume.end() <= old.last + 1 &&
           (volume.isContested || std::ranges::any_of(volumes, isInItsPlace));
  });
}

std::uint64_t endOfLostDynamicRoom(const DiskLayout& layout, std::uint64_t sector) {
  const GptTableHolder* gpt = layout.gpt();
  if (!gpt) return 0;
  const auto found = std::ranges::find_if(gpt->table->slots, [&](const GptSlot& slot) {
    return slot.type == Fdisk::GptType::lostLdmData && slot.first <= sector && slot.last >= sector;
  });
  // The result is the first sector behind the room, and 0 means that the sector lies in none. For
  // a room from 5000 to 9999, sector 6000 gives 10000.
  return found == gpt->table->slots.end() ? 0 : found->last + 1;
}

void cutLostDynamicRoom(GptTable& table, std::uint64_t first, std::uint64_t last) {
  constexpr std::uint64_t smallest = 2048;  // sectors: nothing that can be searched for fits in less
  GptSlot behind;
  for (GptSlot& slot : table.slots) {
    // For a room from 10000 to 99999 and a partition from 20000 to 29999, the slot keeps 10000 to
    // 19999 and behind becomes 30000 to 99999. With a partition from 11000 on, only 1000 sectors
    // would stay in front, so the slot is cleared. The first sector must not be 0, or the end in
    // front would wrap round.
    if (slot.type != Fdisk::GptType::lostLdmData || slot.partition || slot.first > last || slot.last < first) continue;
    // Has to be worked out before the slot's end is cut. Rooms that don't overlap leave one
    // remainder at most, so a single variable is enough.
    if (slot.last >= last + smallest) behind = {true, slot.type, {}, last + 1, slot.last, 0, slot.name, nullptr};
    slot.last = first - 1;
    if (slot.last + 1 < slot.first + smallest) slot = {};
  }
  const auto free = std::ranges::find_if_not(table.slots, &GptSlot::inUse);
  // Without a free slot, the remainder is given up. A slot that was just cleared above can take
  // it.
  if (!behind.inUse || free == table.slots.end()) return;
  // The piece in front keeps the old id, so this one needs its own.
  Common::Guid::createRandom(behind.unique);
  *free = std::move(behind);
}

/// A disk that is to have no table takes one partition, which fills it.
static holder* fillRawDisk(RawMetaHolder& whole, const Place& place) {
  if (whole.partition || place.start != 0 || place.last() != whole.disk->lastSector()) return nullptr;
  whole.partition = std::make_unique<RawPartitionHolder>(whole.disk, 0, place.length, 0, &whole);
  return whole.partition.get();
}

/// All of createPartitionFromRequest that happens in the model.
static holder* putIntoLayout(Place place, stddisk& disk, const CreateRequest& request, bool direct, Error& reason) {
  reason = Fdisk::tableError(ErrorCode::placeTaken);
  if (auto* whole = dynamic_cast<RawMetaHolder*>(disk.getRootHolder())) return fillRawDisk(*whole, place);
  if (place.start == 0 || place.length == 0 || place.start > disk.lastSector()) return nullptr;
  // The start is known to be on the disk by now, so the subtraction can't wrap, whereas adding
  // start and length could. With last sector 999 and start 900, up to 100 sectors fit. isTaken
  // comes last because it needs a length other than 0.
  if (place.length > disk.lastSector() + 1 - place.start || isTaken(disk, place)) return nullptr;
  if (isGptRefuted(disk)) changePlannedKind(getStyleToBe(disk), disk);
  const GptSlot* old = findOldEntry(disk, place.start);
  // A new partition must not inherit the type, id and name that putIntoGpt would take from an old
  // entry.
  if (old && request.isNew) {
    std::vector<GptSlot>& slots = disk.getLayout().gpt()->table->slots;
    slots[static_cast<std::size_t>(old - slots.data())] = {};
  } else if (old && old->last > place.last()) {
    // The request may fall short of what the old entry says. For 2048 to 8191 and an entry up to
    // 9999, the length becomes 7952, provided that nothing is in the way and no lost volume begins
    // in the part that is gained.
    const Place whole = {place.start, place.tableStart, old->last + 1 - place.start};
    if (!isTaken(disk, whole) && whole.last() < nextLostVolume(disk, place.last() + 1)) place = whole;
  }

  const bool isPlanned = disk.getLayout().state.origin == TableOrigin::planned;
  if (isPlanned && !direct && becomesFormerGpt(disk, place)) changePlannedKind(layoutGpt, disk);
  if (isPlanned && !direct && becomesFormerMbr(disk, place)) changePlannedKind(layoutMbr, disk);
  const std::uint32_t style = disk.getLayoutStyle();
  // The first write settles the kind of the table, so it follows from all partitions that the replay before came to.
  if (isPlanned && direct && disk.plannedStyle != 0 && disk.plannedStyle != style) {
    changePlannedKind(disk.plannedStyle, disk);
  }
  // For changes that are still queued, a failure here isn't final: the other kind of table gets a
  // try if it loses no old entries and suits all partitions.
  holder* created = put(disk, place, request, reason);
  if (created || !isPlanned || direct) return created;
  const std::uint32_t otherStyle = style == layoutGpt ? layoutMbr : layoutGpt;
  // When it is given up here, reason still tells why the first try failed.
  if (losesOldEntries(disk, place) || !suits(otherStyle, disk, place)) return nullptr;
  changePlannedKind(otherStyle, disk);
  return put(disk, place, request, reason);
}

holder* createPartitionFromRequest(std::uint64_t start, std::uint64_t tableStart, std::uint64_t length, stddisk& disk,
                                   const CreateRequest& request, bool direct, Error* reasonOrNull) {
  Error unasked;
  Error& reason = reasonOrNull ? *reasonOrNull : unasked;
  holder* created = putIntoLayout({start, tableStart, length}, disk, request, direct, reason);
  if (!created) return nullptr;
  if (!direct && disk.getLayout().state.origin == TableOrigin::planned) {
    // Kept for the direct run, where putIntoLayout changes to this style before it puts the
    // partition.
    disk.plannedStyle = disk.getLayoutStyle();
    planSlotInNewGpt(*created, request.gptSlot);
  }
  // The caller's completion comes before finishTableChange, so that what it sets on the partition
  // is there when the change is finished.
  reason = request.complete ? request.complete(*created) : Error();
  if (reason.ok()) reason = finishTableChange(disk, direct);
  if (reason.failed()) return nullptr;
  // A system that doesn't show the partition yet is no reason to do without it.
  const bool getsDevice = direct && disk.hasPartitionTable();
  // From here on the partition counts as created: the result isn't null even if reason tells of a
  // failure with the volume. A letter that isn't a drive letter is passed on as none.
  reason = created->attachVolume(getsDevice, nullptr, isDriveLetter(request.letter) ? request.letter : noLetter);
  return created;
}

Error checkPartitionRequest(std::uint64_t start, std::uint64_t tableStart, std::uint64_t length, stddisk& disk,
                            const CreateRequest& request) {
  const std::uint32_t nextId = holderIds().rewindableNext;
  DiskLayout& layout = disk.getLayout();
  // The trial works on a copy, while the real layout waits in current. Moving it out and back
  // leaves its holders where they are, so pointers to them stay good.
  DiskLayout current = std::exchange(layout, duplicateLayout(layout, disk));
  Error reason;
  const bool isPossible = putIntoLayout({start, tableStart, length}, disk, request, false, reason);
  layout = std::move(current);
  // The holders made for the trial went with the copy, so their ids can be given out again. A
  // check therefore doesn't shift the ids of later partitions.
  holderIds().rewindableNext = nextId;
  return isPossible ? Error() : reason;
}
