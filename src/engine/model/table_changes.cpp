// Making, removing and changing partitions: in the model, and on the disk if the change is direct.
#include <algorithm>

#include "common/error_codes.h"
#include "common/trace.h"
#include "engine/model/computer.h"
#include "engine/model/holder_enumerator.h"
#include "engine/model/holders.h"
#include "engine/model/layout.h"
#include "engine/model/letters.h"
#include "engine/model/logical_partitions.h"
#include "engine/model/not_supported.h"
#include "engine/model/partition_holder.h"
#include "engine/model/partition_types.h"
#include "engine/model/table_io.h"
#include "fdisk/format/gpt.h"
#include "fdisk/gpt_types.h"
#include "fdisk/table_errors.h"

using Common::Error;
using Common::ErrorRecord;
using Fdisk::Format::isExtendedType;
namespace ErrorCode = Fdisk::ErrorCode;
namespace GptAttribute = Fdisk::Format::GptAttribute;

// The tables of an entry's partition, by what kind of table it is.

static MbrTableHolder* mbrOf(const holder& partition) { return dynamic_cast<MbrTableHolder*>(partition.parent); }
static GptTableHolder* gptOf(const holder& partition) { return dynamic_cast<GptTableHolder*>(partition.parent); }

// Removing.

static std::unique_ptr<holder> takeOut(holder& partition) {
  // Gives the caller the partition itself, which lives as long as the returned pointer. Null means
  // that nothing was taken out.
  if (MbrTableHolder* table = mbrOf(partition)) {
    if (!table->isRootTable()) return removeLogicalSlot(*table, partition.entryIndex);
    std::unique_ptr<holder> removed = std::move(table->getEntries()[partition.entryIndex].partition);
    // Emptied only after the partition was moved out, for the entry owns it and would destroy it
    // here.
    table->getEntries()[partition.entryIndex] = {};
    table->markChanged();
    return removed;
  }
  if (GptTableHolder* table = gptOf(partition)) {
    GptSlot slot = std::exchange(table->table->slots[partition.entryIndex], {});
    return std::move(slot.partition);
  }
  if (auto* meta = dynamic_cast<RawMetaHolder*>(partition.parent)) return std::move(meta->partition);
  return partition.disk ? holderListRemove(partition.disk->holders, &partition) : nullptr;
}

Error BasePartitionHolder::removeSelf(std::uint32_t flags, RemovedHolderRecord* record) {
  if (!disk) return notSupported();
  // This object dies with removed at the end of the inner block. Disk, volume and keepsVolume are
  // therefore in locals, and no member may be used after it.
  stddisk& from = *disk;
  const bool keepsVolume = record && record->keepVolume;
  if (record) *record = {getId(), getSecondId(), first, count, volume, keepsVolume};
  const VolHandlerPtr removedVolume = volume;
  {
    const std::unique_ptr<holder> removed = takeOut(*this);
    if (!removed) return notSupported();
  }
  Error error = finishTableChange(from, flags & removeWritesTable);
  // Either flag is enough: removeDeletesVolume deletes the volume even if the table isn't written.
  // A record with keepVolume overrules both.
  const bool deletesVolume = flags & (removeWritesTable | removeDeletesVolume) && !keepsVolume;
  // The entry is gone all the same. The system can't renumber partitions that are held, and is told again later.
  if (error.ok() && removedVolume && deletesVolume) traceText(3, removedVolume->deleteVolume());
  return error;
}

// Changing.

void TablePartitionHolder::planActiveInNewGpt() {
  for (HolderEnumerator walk(*disk, walkOnly); walk.next();) {
    if (auto* each = dynamic_cast<BasePartitionHolder*>(walk.current())) each->isActiveInNewGpt = each == this;
  }
}

void TablePartitionHolder::markActive() {
  planActiveInNewGpt();
  if (MbrTableHolder* table = mbrOf(*this)) {
    for (MbrTableHolder::Entry& entry : table->getEntries()) entry.raw.status = 0;
    table->getEntries()[entryIndex].raw.status = 0x80;
    table->markChanged();
  } else if (GptTableHolder* gpt = gptOf(*this)) {
    for (GptSlot& slot : gpt->table->slots) slot.attributes &= ~GptAttribute::active;
    gpt->table->slots[entryIndex].attributes |= GptAttribute::active;
  }
}

Error TablePartitionHolder::makeActive(bool direct) {
  markActive();
  return finishTableChange(*disk, direct);
}

Error TablePartitionHolder::moveEntry(std::uint32_t slot, bool direct) {
  // The capture asks isFreeInNewGpt() before anything has moved, while the result is stored only
  // when the move goes through. If the slot isn't free there, slotInNewGpt keeps its value.
  const auto settle = [&, inNewGpt = isFreeInNewGpt(*disk, slot) ? slot : slotInNewGpt] {
    constexpr std::uint32_t mbrSlots = 4;
    slotInNewGpt = inNewGpt;
    // A root MBR has four entries: slot 3 still fits, slot 4 rules that layout out for the disk.
    if (slot >= mbrSlots) disk->getLayout().state.ruledOut |= layoutMbr;
  };
  if (slot == entryIndex) {
    settle();
    return {};
  }
  if (MbrTableHolder* table = mbrOf(*this)) {
    auto& entries = table->getEntries();
    // The number of a logical partition follows from its place in the chain.
    if (!table->isRootTable()) return notSupported();
    if (slot >= entries.size() || !entries[slot].isFree()) {
      return Fdisk::tableError(ErrorCode::mbrTableFull);
    }
    entries[slot] = std::exchange(entries[entryIndex], {});
    table->markChanged();
  } else if (GptTableHolder* gpt = gptOf(*this)) {
    std::vector<GptSlot>& slots = gpt->table->slots;
    if (slot >= slots.size() || slots[slot].inUse) {
      // In a commit it was free in the MBR that had been planned.
      const bool isNew = disk->getLayout().state.origin == TableOrigin::written;
      // In that case the partition keeps its present slot and success is reported; settle() and
      // entryIndex are passed over.
      return isNew ? Error() : Fdisk::tableError(ErrorCode::gptTableFull);
    }
    slots[slot] = std::exchange(slots[entryIndex], {});
  }
  settle();
  // The other methods find the entry by this index, so it has to follow the move before the table
  // is finished.
  entryIndex = slot;
  return finishTableChange(*disk, direct);
}

/// Types that have no hidden form would have to be noted where most disks have boot code.
static bool canHide(const MbrTableHolder& table, std::uint8_t type, std::uint32_t mode) {
  using namespace Fdisk::Mbr;
  // Visible suits any type, and Hidden a Windows data type. Blank, or Hidden for another type,
  // needs a table that notes hidden types.
  return mode == Visible || (mode == Hidden && isWindowsDataType(type)) || table.notesHiddenTypes;
}

Error TablePartitionHolder::markHidden(std::uint8_t value) {
  if (getEntryValue() == value) return {};
  if (MbrTableHolder* table = mbrOf(*this)) {
    using namespace Fdisk::Mbr;
    MbrTableHolder::Entry& entry = table->getEntries()[entryIndex];
    // Any value but Visible and Blank counts as Hidden. The check below comes before the entry is
    // touched, so a refusal leaves the model as it was.
    const std::uint32_t mode = value == Visible || value == Blank ? value : std::uint32_t{Hidden};
    if (!canHide(*table, entry.raw.type, mode)) return Fdisk::tableError(ErrorCode::mbrHiddenTypeRefused);
    entry.state = mode;
    table->markChanged();
  } else if (GptTableHolder* gpt = gptOf(*this)) {
    GptSlot& slot = gpt->table->slots[entryIndex];
    // In other types the bit means something else.
    if (slot.type != Fdisk::GptType::basicData) return notSupported();
    slot.attributes = value ? slot.attributes | GptAttribute::hidden : slot.attributes & ~GptAttribute::hidden;
  }
  return {};
}

Error TablePartitionHolder::setHiddenValue(std::uint8_t value, bool direct) {
  // markHidden() makes the same test, but its success doesn't tell whether anything changed.
  // Without this line an unchanged value would still go through finishTableChange().
  if (getEntryValue() == value) return {};
  const Error refusal = markHidden(value);
  return refusal.failed() ? refusal : finishTableChange(*disk, direct);
}

Error TablePartitionHolder::setPartitionType(const Common::Guid& gptType, std::uint8_t mbrType, bool direct) {
  if (MbrTableHolder* table = mbrOf(*this)) {
    if (mbrType == 0 || isExtendedType(mbrType)) return notSupported();
    MbrTableHolder::Entry& entry = table->getEntries()[entryIndex];
    // The entry keeps its state, so a hidden partition can't get a type that this table can't
    // hide.
    if (!canHide(*table, mbrType, entry.state)) return Fdisk::tableError(ErrorCode::mbrHiddenTypeRefused);
    entry.raw.type = mbrType;
    table->markChanged();
  } else if (GptTableHolder* gpt = gptOf(*this)) {
    if (gptType.isZero()) return notSupported();
    gpt->table->slots[entryIndex].type = gptType;
  }
  return finishTableChange(*disk, direct);
}

Error TablePartitionHolder::setGuid(const Common::Guid& unique, bool direct) {
  GptTableHolder* gpt = gptOf(*this);
  // The partition's own slot counts as well, so the GUID that it already has is refused, too.
  const auto isTaken = [&](const GptSlot& slot) { return slot.inUse && slot.unique == unique; };
  if (!gpt || unique.isZero() || std::ranges::any_of(gpt->table->slots, isTaken)) return notSupported();
  gpt->table->slots[entryIndex].unique = unique;
  return finishTableChange(*disk, direct);
}

void TablePartitionHolder::takeIdentity(const GptIdentity& identity) {
  GptTableHolder* gpt = gptOf(*this);
  if (!gpt) return;
  // A refused GUID is ignored: the partition then keeps its own, and takes name and attributes all
  // the same. These two are set after setGuid() and aren't written here.
  std::ignore = setGuid(identity.unique, false);
  gpt->table->slots[entryIndex].name = identity.name;
  gpt->table->slots[entryIndex].attributes = identity.attributes;
}

/// Fails when the partition would reach past the extended one.
static Error resizeLogical(const holder& partition, std::uint64_t end) {
  auto& table = static_cast<MbrTableHolder&>(*partition.parent);
  auto& previous = static_cast<MbrTableHolder&>(*table.parent);
  const MbrTableHolder& first = firstTableOf(table);
  const auto& extended = static_cast<const MbrTableHolder*>(first.parent)->getEntries()[first.entryIndex].raw;
  // The end is the sector after the last. With the first table at 2048 and an extended count of
  // 10000, 12048 still fits and 12049 doesn't.
  if (end > first.first + extended.count.value()) return Fdisk::tableError(ErrorCode::placeTaken);
  // No link leads to the first table, only the extended entry, which stays as it is.
  if (&table == &first) return {};
  // The entry that leads to a table covers its partitions, too.
  std::uint64_t linkEnd = end;
  for (const MbrTableHolder::Entry& other : table.getEntries()) {
    const std::uint64_t otherEnd = table.first + other.raw.start.value() + other.raw.count.value();
    // The partition itself is left out, because its entry still holds the old extent and would
    // keep the link from shrinking.
    if (other.partition && other.partition.get() != &partition) linkEnd = std::max(linkEnd, otherEnd);
  }
  linkEnd = endOfLink(table, linkEnd);
  // If endOfLink() comes back short of the partition's end, only entries from 2 on are refused;
  // for 0 and 1 the shorter link is accepted.
  if (partition.entryIndex >= 2 && linkEnd < end) return Fdisk::tableError(ErrorCode::placeTaken);
  // Links count from the first table, not from the one before: with the first at 2048, this table
  // at 10240 and linkEnd 20480, the entry gets start 8192 and count 10240.
  previous.getEntries()[table.entryIndex].raw.place(table.first, linkEnd - table.first, first.first,
                                                    table.disk->geometry());
  previous.markChanged();
  return {};
}

Error TablePartitionHolder::relocate(std::uint64_t newFirst, std::uint64_t newCount, bool direct) {
  const std::uint64_t end = newFirst + newCount;
  if (MbrTableHolder* table = mbrOf(*this)) {
    // The link is settled first, so that a refusal returns before the partition's own entry has
    // changed.
    const Error error = table->isRootTable() ? Error() : resizeLogical(*this, end);
    if (error.failed()) return error;
    table->getEntries()[entryIndex].raw.place(newFirst, newCount, table->first, disk->geometry());
    table->markChanged();
  } else if (GptTableHolder* gpt = gptOf(*this)) {
    cutLostDynamicRoom(*gpt->table, newFirst, end - 1);
    for (GptSlot& slot : gpt->table->slots) {
      const bool isOld = slot.inUse && !slot.partition;
      // Entries in use that no partition of the model stands for give way where they overlap. For
      // a new place of 2048 to 3047, one that begins at 3047 is dropped and one at 3048 stays.
      if (isOld && slot.first < end && slot.last >= newFirst) slot = {};
    }
    gpt->table->slots[entryIndex].first = newFirst;
    gpt->table->slots[entryIndex].last = end - 1;
  }
  setExtent(newFirst, newCount);
  return finishTableChange(*disk, direct);
}
