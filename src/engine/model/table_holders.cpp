#include "engine/model/table_holders.h"

#include "engine/model/partition_holder.h"
#include "engine/model/stddisk.h"
#include "fdisk/gpt_types.h"

// Holders that begin at the same sector keep the order in which they were collected.
static void sortByFirstSector(std::vector<holder*>& items) { std::ranges::stable_sort(items, {}, &holder::first); }

MbrTableHolder::MbrTableHolder(stddisk* onDisk, std::uint64_t tableSector, std::uint32_t index, MbrTableHolder* inTable)
    : holder(onDisk, tableSector, 1, index, inTable) {}

MbrTableHolder::~MbrTableHolder() = default;

std::optional<unsigned> MbrTableHolder::findTypelessEntry(std::uint64_t start) const {
  // Entries count from their own table's sector, while `start` counts from that of the disk: in a
  // table at 1000, an entry with start 63 matches 1063.
  const auto found = std::ranges::find_if(
      entries_, [&](const Entry& entry) { return entry.lostItsType() && first + entry.raw.start.value() == start; });
  if (found == entries_.end()) return std::nullopt;
  return static_cast<unsigned>(found - entries_.begin());
}

std::uint64_t MbrTableHolder::endBeforeGarbage(std::uint64_t end) const {
  for (const Entry& entry : entries_) {
    // With the table at 1000, garbage of 50 sectors from 100 on limits the result to 1000 + 100 +
    // 50 - 1 = 1149. The lowest such limit wins, and without garbage `end` comes back as it was.
    if (entry.isGarbage) end = std::min(end, first + entry.raw.start.value() + entry.raw.count.value() - 1);
  }
  return end;
}

MbrTableHolder::Entry* MbrTableHolder::extendedEntry() {
  const auto found = std::ranges::find_if(entries_, [](const Entry& entry) { return entry.table != nullptr; });
  return found == entries_.end() ? nullptr : &*found;
}

std::uint8_t MbrTableHolder::getTypeByte() const {
  // The cast holds because the constructor accepts no parent but another MBR table. `entryIndex`
  // is the slot in that parent.
  const auto* table = static_cast<const MbrTableHolder*>(parent);
  return table && entryIndex < 4 ? table->entries_[entryIndex].raw.type : 0;
}

bool MbrTableHolder::isInUse() const {
  if (!parent || parent->isRootTable()) return false;  // the extended partition begins with its first table
  const auto isUsed = [](const Entry& entry) { return entry.partition && entry.partition->isInUse(); };
  const auto stays = [](const Entry& entry) { return entry.partition && !entry.partition->isInUse(); };
  // A table without partitions isn't in use, and one partition that stays is enough to keep it. A
  // further table has no say here.
  return std::ranges::any_of(entries_, isUsed) && std::ranges::none_of(entries_, stays);
}

std::vector<holder*> MbrTableHolder::getContents() const {
  std::vector<holder*> contents;
  for (const Entry& entry : entries_) {
    if (entry.partition) contents.push_back(entry.partition.get());
  }
  for (const Entry& entry : entries_) {
    if (entry.table) contents.push_back(entry.table.get());
  }
  // Only the root is sorted. Further down, a table's own partitions come before the next table,
  // wherever they lie, so a walk follows the chain.
  if (isRootTable()) sortByFirstSector(contents);
  return contents;
}

std::unique_ptr<holder> MbrTableHolder::clone(stddisk* toDisk, holder* toParent) const {
  // `toParent` has to be an MBR table or null, as nothing checks the cast.
  auto copy = std::make_unique<MbrTableHolder>(toDisk, first, entryIndex, static_cast<MbrTableHolder*>(toParent));
  // The constructor has set this to 1.
  copy->count = count;
  copy->notesHiddenTypes = notesHiddenTypes;
  copy->unwritten = unwritten;
  copy->newSignature = newSignature;
  copy->takeStateOf(*this);
  for (unsigned slot = 0; slot < entries_.size(); ++slot) {
    const Entry& from = entries_[slot];
    Entry& to = copy->entries_[slot];
    to.raw = from.raw;
    to.state = from.state;
    to.isGarbage = from.isGarbage;
    if (from.partition) to.partition = from.partition->clone(toDisk, copy.get());
    if (from.table) to.table.reset(static_cast<MbrTableHolder*>(from.table->clone(toDisk, copy.get()).release()));
  }
  return copy;
}

static void allowAlignments(stddisk* disk, std::array<bool, 3> kinds) {
  for (unsigned kind = 0; disk && kind < kinds.size(); ++kind) {
    for (unsigned unit = 0; unit < 4; ++unit) disk->setAlignmentFlag(kind, unit, kinds[kind]);
  }
}

void MbrTableHolder::setAllowedAlignments() {
  const bool hasFree = std::ranges::any_of(entries_, &Entry::isFree);
  const bool hasExtended = extendedEntry() != nullptr;
  // With one free entry and no extended partition this gives true, false, true; with four data
  // entries, nothing is allowed.
  allowAlignments(disk, {hasExtended || hasFree, hasExtended, hasFree});
}

GptTableHolder::GptTableHolder(stddisk* onDisk, std::uint64_t firstSector, std::uint64_t sectorCount,
                               std::unique_ptr<GptTable> content)
    : holder(onDisk, firstSector, sectorCount, 0, nullptr), table(std::move(content)) {}

GptTableHolder::~GptTableHolder() = default;

std::vector<holder*> GptTableHolder::getContents() const {
  std::vector<holder*> contents;
  if (!table) return contents;
  for (const GptSlot& slot : table->slots) {
    if (slot.partition) contents.push_back(slot.partition.get());
  }
  // The backup may lie in front of partitions, so it is sorted in with them.
  if (backup) contents.push_back(backup.get());
  sortByFirstSector(contents);
  return contents;
}

std::unique_ptr<holder> GptTableHolder::clone(stddisk* toDisk, holder* toParent) const {
  auto copy = std::make_unique<GptTableHolder>(toDisk, first, count, nullptr);
  copy->parent = toParent;
  copy->takeStateOf(*this);
  // The backup's holder has no parent, in the copy too. Having no table, its clone ends at the
  // check below.
  if (backup) copy->backup.reset(static_cast<GptTableHolder*>(backup->clone(toDisk, nullptr).release()));
  if (!table) return copy;
  copy->table = std::make_unique<GptTable>();
  GptTable& to = *copy->table;
  to.backupHeader = table->backupHeader;
  to.firstUsable = table->firstUsable;
  to.lastUsable = table->lastUsable;
  to.diskGuid = table->diskGuid;
  to.slots.reserve(table->slots.size());
  // Unused slots are copied as well, or the later ones would change their numbers.
  for (const GptSlot& slot : table->slots) {
    to.slots.push_back({slot.inUse, slot.type, slot.unique, slot.first, slot.last, slot.attributes, slot.name,
                        slot.partition ? slot.partition->clone(toDisk, copy.get()) : nullptr});
  }
  return copy;
}

void GptTableHolder::setAllowedAlignments() {
  // The first two kinds are never allowed on a GPT, and the third needs a slot that isn't in use.
  // Without a table there is none.
  allowAlignments(disk, {false, false, table && std::ranges::any_of(table->slots, std::not_fn(&GptSlot::inUse))});
}

void GptTableHolder::assignSetLetters(unsigned set, std::uint8_t& cursor) {
  if (!table || set != 7) return;
  for (const GptSlot& slot : table->slots) {
    if (slot.partition && slot.type == Fdisk::GptType::basicData) {
      // Letters go by slot number, not by place on the disk, with one cursor for all slots. The
      // cast needs every partition in a basic data slot to be a BasePartitionHolder.
      static_cast<BasePartitionHolder&>(*slot.partition).assignNextLetter(set, cursor, 0);
    }
  }
}

RawMetaHolder::RawMetaHolder(stddisk* onDisk) : holder(onDisk, 0, 0, 0, nullptr) {}
RawMetaHolder::~RawMetaHolder() = default;

std::vector<holder*> RawMetaHolder::getContents() const {
  if (!partition) return {};
  return {partition.get()};
}

std::unique_ptr<holder> RawMetaHolder::clone(stddisk* toDisk, holder* toParent) const {
  // The copy starts with the same empty range, as the constructor sets first and count to 0.
  auto copy = std::make_unique<RawMetaHolder>(toDisk);
  copy->parent = toParent;
  copy->takeStateOf(*this);
  if (partition) copy->partition = partition->clone(toDisk, copy.get());
  return copy;
}

// lastSector() is inclusive: if it is 999, the holder covers 1000 sectors. Without a disk it
// covers none.
UnsupHolder::UnsupHolder(stddisk* onDisk) : holder(onDisk, 0, onDisk ? onDisk->lastSector() + 1 : 0, 0, nullptr) {}

std::uint8_t UnsupHolder::getTypeByte() const { return disk ? static_cast<std::uint8_t>(disk->getCoveringType()) : 0; }

std::unique_ptr<holder> UnsupHolder::clone(stddisk* toDisk, holder* toParent) const {
  // The constructor takes the size from `toDisk`, not from the source.
  auto copy = std::make_unique<UnsupHolder>(toDisk);
  copy->parent = toParent;
  copy->takeStateOf(*this);
  return copy;
}
