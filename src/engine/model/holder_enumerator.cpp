/*
 * Walks the tables and partitions of a disk's layout and numbers the partitions on the way. The
 * constructor gathers the items and, unless told only to walk, links them anew into the disk's
 * list. Each call of next then numbers the item it reaches from counters that earlier ones moved
 * on, so a walk that stops early leaves the rest unnumbered. Letters are given by the caller's own
 * call after next, which resets them.
 */
#include "engine/model/holder_enumerator.h"

#include <algorithm>
#include <span>

#include "engine/model/partition_holder.h"
#include "engine/model/partition_types.h"

// Links what belongs to the disk in the order of its first sectors.
static void buildFlatList(stddisk& disk, const std::vector<holder*>& items) {
  disk.releaseHolders();
  for (holder* item : items) {
    // Searched from the tail and past greater sectors only, so items with the same start keep the
    // order in which they were gathered.
    holder* position = disk.holders.tail;
    while (position && position->first > item->first) position = position->link.previous;
    holderListInsertAfter(disk.holders, position, item);
  }
}

// The MBR's holder covers the first track, where boot managers keep their code, as far as nothing else lies there.
static void stretchOverFirstTrack(stddisk& disk) {
  MbrTableHolder* table = disk.getMbrTableHolder();
  if (!table) return;
  // At least 1 even if the geometry has no sectors per track, since the clamp below needs an upper
  // bound that isn't under its lower one.
  table->count = std::max<std::uint64_t>(disk.geometry().sectorsPerTrack, 1);
  for (const holder* other = disk.holders.head; other; other = other->link.next) {
    // The list is in disk order by now, so the first other holder with a length decides. With 63
    // sectors per track, one at sector 34 leaves the table 34 sectors, one at 2048 leaves it all
    // 63.
    if (other != table && other->count) {
      table->count = std::clamp<std::uint64_t>(other->first, 1, table->count);
      break;
    }
  }
}

HolderEnumerator::HolderEnumerator(stddisk& disk, std::uint32_t flags, const DiskLayout* layout)
    : numbers_(!(flags & walkOnly)) {
  if (!layout) layout = &disk.getLayout();
  if (layout->mbrTable) collect(*layout->mbrTable);
  if (layout->main) collect(*layout->main);
  if (!numbers_) return;
  buildFlatList(disk, items_);
  stretchOverFirstTrack(disk);
}

// A table goes in front of its contents, because assignNumbers has to meet it first to set the
// counters that its partitions use.
void HolderEnumerator::collect(holder& item) {
  items_.push_back(&item);
  if (!item.isContainer()) return;
  for (holder* content : item.getContents()) collect(*content);
}

bool HolderEnumerator::next() {
  current_ = next_ < items_.size() ? items_[next_++] : nullptr;
  if (current_ && numbers_) assignNumbers();
  return current_;
}

static bool isDataPartition(const holder& item) {
  // The type byte counts only where there is no GPT type.
  const Common::Guid* gptType = item.getGptTypeGuid();
  return gptType ? isUsableGptTypeGuid(*gptType) : isDataPartitionType(item.getTypeByte(), true);
}

/// Linux also numbers entries that are no partitions here, as those that lost their type.
static std::uint32_t countNumbered(const MbrTableHolder& table, std::size_t slots) {
  // Looks at the first slots alone: given a partition's own index, it counts those in front of it.
  const auto isNumbered = [](const MbrTableHolder::Entry& entry) {
    return entry.raw.count.value() != 0 && !Fdisk::Format::isExtendedType(entry.raw.type) && !entry.isGarbage;
  };
  return static_cast<std::uint32_t>(std::ranges::count_if(std::span(table.getEntries()).first(slots), isNumbered));
}

static std::uint32_t countDataPartitions(const MbrTableHolder& table, std::size_t slots) {
  const auto isData = [](const auto& entry) { return entry.partition && isDataPartition(*entry.partition); };
  return static_cast<std::uint32_t>(std::ranges::count_if(std::span(table.getEntries()).first(slots), isData));
}

void HolderEnumerator::assignNumbers() {
  if (const auto* table = dynamic_cast<const MbrTableHolder*>(current_); table && table->isRootTable()) {
    // Starts behind the data partitions of the MBR: with three of them the first logical one gets
    // 4, even if it lies in front of a primary one.
    counters_[1] = counters_[2] = 1 + countDataPartitions(*table, table->getEntries().size());
  } else if (table) {
    // Kept before the table's own entries are added, as the number of its first slot. If the
    // counter stands at 5 and two slots count, they get 5 and 6, and the next table begins at 7.
    firstInTable_ = counters_[0];
    counters_[0] += countNumbered(*table, table->getEntries().size());
  }
  if (!current_ || !current_->isPartition()) return;
  auto& partition = static_cast<BasePartitionHolder&>(*current_);
  partition.resetLettersAndNumbers();
  const auto* table = dynamic_cast<const MbrTableHolder*>(partition.parent);
  if (!partition.isPrimary() && table) {
    partition.setNumber(0, firstInTable_ + countNumbered(*table, partition.entryIndex));
  } else if (!partition.isPrimary()) {
    // Not primary and in no MBR or extended table: there is no slot to go by, so the order of the
    // walk decides.
    partition.assignNextNumber(0, counters_);
  } else if (partition.parent && partition.parent->isContainer()) {
    partition.setNumber(0, partition.entryIndex + 1);
  }
  if (!isDataPartition(partition)) return;
  // ntldr counts the primary partitions by their slots, wherever they lie, and the logical ones after them.
  for (const unsigned scheme : {1, 2}) {
    if (table && partition.isPrimary()) {
      // With data partitions in slots 0 and 2 and something else in slot 1, the one in slot 2 gets
      // 2.
      partition.setNumber(scheme, 1 + countDataPartitions(*table, partition.entryIndex));
    } else {
      partition.assignNextNumber(scheme, counters_);
    }
  }
}

void HolderEnumerator::assignLetters(std::uint8_t& cursor0, std::uint8_t& cursor5) {
  if (!current_ || !current_->isPartition() || !partitionTypeGetsDriveLetter(current_->getTypeByte())) return;
  auto& partition = static_cast<BasePartitionHolder&>(*current_);
  partition.assignNextLetter(0, cursor0, 0);
  partition.assignNextLetter(5, cursor5, 0);
}

// Two missing GUIDs are equal, a missing and a present one are not.
static bool sameGuid(const Common::Guid* a, const Common::Guid* b) { return a && b ? *a == *b : a == b; }

bool HolderEnumerator::isSameItem(const HolderEnumerator& other) const {
  const holder* a = current_;
  const holder* b = other.current_;
  // Two walks that have both ended don't match either, so the caller has to tell the end from a
  // difference.
  if (!a || !b) return false;
  // How much of the first track a table covers follows from the rest.
  const bool sameRange = a->first == b->first && (a->isContainer() || a->count == b->count);
  return sameRange && a->isPartition() == b->isPartition() && a->isContainer() == b->isContainer() &&
         a->entryIndex == b->entryIndex && a->getTypeByte() == b->getTypeByte() &&
         a->getEntryValue() == b->getEntryValue() && a->isPrimary() == b->isPrimary() &&
         a->isActive() == b->isActive() && a->getGptAttributes() == b->getGptAttributes() &&
         sameGuid(a->getGuid(), b->getGuid()) && sameGuid(a->getGptTypeGuid(), b->getGptTypeGuid()) &&
         a->getName() == b->getName();
}

std::map<std::uint64_t, std::uint32_t> numberTypelessPartitions(stddisk& disk) {
  std::map<std::uint64_t, std::uint32_t> numbers;
  if (disk.getLayout().gpt()) return numbers;
  // Linux keeps 1 to 4 for the slots of the MBR, used or not.
  std::uint32_t nextLogical = 5;
  for (HolderEnumerator walk(disk, walkOnly); walk.next();) {
    const auto* table = dynamic_cast<const MbrTableHolder*>(walk.current());
    if (!table) continue;
    for (unsigned slot = 0; slot < table->getEntries().size(); ++slot) {
      const MbrTableHolder::Entry& entry = table->getEntries()[slot];
      if (!entry.lostItsType()) continue;
      // The key is the sector on the disk, as an entry's start counts from its table. In the MBR
      // the slot alone gives the number, so slot 2 is 3.
      numbers[table->first + entry.raw.start.value()] =
          table->isRootTable() ? slot + 1 : nextLogical + countNumbered(*table, slot);
    }
    // Added only after the table's slots were numbered, for which nextLogical must still be the
    // number of its first one.
    if (!table->isRootTable()) nextLogical += countNumbered(*table, table->getEntries().size());
  }
  return numbers;
}
