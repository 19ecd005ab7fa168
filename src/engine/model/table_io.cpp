#include "engine/model/table_io.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <set>

#include "engine/model/computer.h"
#include "engine/model/gpt_copies.h"
#include "engine/model/holders.h"
#include "engine/model/layout.h"
#include "engine/model/logical_partitions.h"
#include "fdisk/buffer.h"
#include "fdisk/format/remains.h"
#include "fdisk/kept_write.h"
#include "fdisk/mbr/write_plan.h"
#include "fdisk/table_errors.h"

using Common::Error;
using Fdisk::Format::Gpt;
using Fdisk::Format::GptEntry;
using Fdisk::Format::MbrEntry;
using Fdisk::Format::MbrSector;

std::uint32_t makeDiskSignature(const stddisk& disk) {
  while (true) {
    std::uint32_t signature = 0;
    Common::randomBytes(&signature, sizeof signature);
    bool isTaken = signature == 0;
    const stddisk* other = disk.getComputer() ? disk.getComputer()->firstDisk : nullptr;
    for (; other; other = other->next) isTaken |= other->getSignature() == signature;
    if (!isTaken) return signature;
  }
}

Error MbrTableHolder::putEntries(MbrSector& sector) const {
  for (unsigned slot = 0; slot < entries_.size(); ++slot) {
    const Entry& entry = entries_[slot];
    const std::uint8_t shownType = sector.entries[slot].type;
    sector.entries[slot] = entry.raw;
    sector.entries[slot].type = shownType;
    if (!sector.setType(slot, {entry.raw.type, static_cast<Fdisk::Mbr::HiddenMode>(entry.state)})) {
      return Fdisk::tableError(Fdisk::ErrorCode::mbrHiddenTypeRefused);
    }
  }
  sector.bootSignature = MbrSector::goodSignature;
  return {};
}

Error MbrTableHolder::write() {
  Medium medium(*disk);
  Error error;
  if (isRootTable()) {
    const bool isProtective = disk->getLayoutStyle() == layoutGpt;
    std::uint32_t signature = 0;
    error = Fdisk::Format::changeMbr(medium, [&](MbrSector& sector) {
      if (newSignature) {
        sector.diskSignature = *newSignature;
      } else if (disk->former.signature && !isProtective) {
        sector.diskSignature = *disk->former.signature;
      }
      if (sector.diskSignature.value() == 0 && !isProtective) sector.diskSignature = makeDiskSignature(*disk);
      signature = sector.diskSignature.value();
      return putEntries(sector);
    });
    if (error.ok()) {
      disk->setSignature(signature);
      newSignature.reset();
    }
  } else {
    error = Fdisk::Format::changeExtendedTable(medium, first, [&](MbrSector& sector) { return putEntries(sector); });
  }
  if (error.ok()) unwritten = Unwritten::nothing;
  return error;
}

void MbrTableHolder::writeChangedOnesLast() {
  isWrittenLast = unwritten == Unwritten::entries;
  for (Entry& entry : entries_) {
    if (entry.table) entry.table->writeChangedOnesLast();
  }
}

void MbrTableHolder::buildSector(void* sector0) const {
  MbrSector sector;
  std::memcpy(&sector, sector0, sizeof sector);
  if (putEntries(sector).ok()) std::memcpy(sector0, &sector, sizeof sector);
}

Error MbrTableHolder::destroyStructure() {
  Medium medium(*disk);
  return Fdisk::Format::changeMbr(medium, [](MbrSector& sector) {
    for (unsigned slot = 0; slot < sector.entries.size(); ++slot) {
      std::ignore = sector.setType(slot, {});
      sector.entries[slot] = {};
    }
    Fdisk::Format::dropBootRecord(sector);
    return Error();
  });
}

static void putSlot(Gpt& gpt, std::uint32_t number, const GptSlot& slot) {
  GptEntry entry = gpt.entry(number);
  if (!slot.inUse) {
    // A free slot may hold anything but a type.
    if (!entry.isFree()) gpt.setEntry(number, {});
    return;
  }
  if (entry.isFree()) entry = {};
  entry.type = slot.type;
  entry.unique = slot.unique;
  entry.first = slot.first;
  entry.last = slot.last;
  entry.attributes = slot.attributes;
  if (entry.getName() != slot.name) entry.setName(slot.name);
  gpt.setEntry(number, entry);
}

/// A hybrid MBR repeats partitions for systems that know no GPT, and those must not write to a place that was left.
/// Answers whether an entry has changed.
static bool followInHybridMbr(MbrTableHolder& mbr, const Gpt& before, const std::vector<GptSlot>& slots) {
  bool hasChanged = false;
  for (std::uint32_t number = 0; number < slots.size(); ++number) {
    const GptEntry was = before.entry(number);
    const auto isThere = [&](const GptSlot& slot) {
      return slot.inUse && slot.first == was.first.value() && slot.last == was.last.value();
    };
    if (was.isFree() || isThere(slots[number])) continue;
    const auto now =
        std::ranges::find_if(slots, [&](const GptSlot& slot) { return slot.inUse && slot.unique == was.unique; });
    if (now != slots.end() && isThere(*now)) continue;
    for (MbrTableHolder::Entry& entry : mbr.getEntries()) {
      const std::uint64_t first = entry.raw.start.value(), last = first + entry.raw.count.value() - 1;
      if (entry.raw.type == MbrEntry::protectiveType || first != was.first.value() || last != was.last.value())
        continue;
      if (now == slots.end() || now->last > 0xFFFFFFFF) {
        entry = {};
      } else {
        entry.raw.place(now->first, now->last + 1 - now->first, 0, mbr.disk->geometry());
      }
      hasChanged = true;
    }
  }
  return hasChanged;
}

static bool isBeside(const MbrTableHolder::Entry& entry) {
  return entry.raw.type != 0 && entry.raw.type != MbrEntry::protectiveType && entry.raw.count.value() != 0;
}

static bool hasActiveEntry(MbrTableHolder& mbr) {
  return std::ranges::any_of(mbr.getEntries(), [](const MbrTableHolder::Entry& e) { return e.raw.status == 0x80; });
}

bool isBlank(stddisk& disk, std::uint64_t first) {
  Fdisk::AlignedBuffer start(1 << 17);  // signatures lie up to 64 KiB from a volume's start
  const std::uint64_t count = std::min(start.size() / disk.sectorSize(), disk.lastSector() + 1 - first);
  return Medium(disk).io(IoOp::Read, first, start.data(), count).ok() &&
         Fdisk::Format::isZero(start.bytes().first(count * disk.sectorSize()));
}

bool mayBeInUse(stddisk& disk, const MbrEntry& entry, std::uint64_t tableSector) {
  const std::uint64_t first = tableSector + entry.start.value();
  const bool isInside = first > 1 && first <= disk.lastSector();  // the entry for a GPT begins at 1
  if (!entry.lostItsType() || !isInside) return false;
  Medium medium(disk);
  MbrSector sector;
  const bool isExtended = readTable(medium, first, sector).ok() && Fdisk::Format::looksLikeTable(sector) &&
                          !Fdisk::Format::isBootRecord(sector) && !Fdisk::Format::isTableOfDisk(sector);
  return !isExtended;
}

bool mayBeInUse(const MbrTableHolder& table, const MbrEntry& entry) {
  // Links count from the first logical table. Most lead onwards, while the start of a partition, taken for one, leads
  // back into the first partition, where an old table may be left.
  const std::uint64_t base = table.isRootTable() ? 0 : firstTableOf(table).first;
  const bool wasLink = base + entry.start.value() > table.first && !mayBeInUse(*table.disk, entry, base);
  return !wasLink && mayBeInUse(*table.disk, entry, table.first);
}

/// Whether the entry was a link, and nothing else may lead to the tables of logical partitions that aren't put back.
static bool leadsToForeign(const MbrTableHolder& table, const MbrEntry& entry) {
  if (table.isRootTable()) return false;
  // Read as a partition, this one may itself be among the foreign volumes.
  const std::uint64_t base = firstTableOf(table).first, start = entry.start.value();
  return !mayBeInUse(*table.disk, entry, base) &&
         std::ranges::any_of(table.disk->lostVolumes, [&](const LostVolume& volume) {
           return volume.isForeign() && volume.first > base + start && volume.first != table.first + start;
         });
}

bool givesWay(const MbrTableHolder& table, const MbrTableHolder::Entry& entry, std::uint64_t first,
              std::uint64_t count) {
  const std::uint64_t start = table.first + entry.raw.start.value();
  if (!entry.lostItsType() || !rangesOverlap(start, entry.raw.count.value(), first, count)) return false;
  if (start == first) return true;
  return !leadsToForeign(table, entry.raw) &&
         (!mayBeInUse(*table.disk, entry.raw, table.first) || isBlank(*table.disk, start));
}

std::optional<unsigned> findDeletedEntry(const MbrTableHolder& table, std::uint64_t first, std::uint64_t count) {
  if (const auto own = table.findTypelessEntry(first)) return own;
  const auto& entries = table.getEntries();
  const auto found = std::ranges::find_if(
      entries, [&](const MbrTableHolder::Entry& entry) { return givesWay(table, entry, first, count); });
  return found == entries.end() ? std::nullopt : std::optional(static_cast<unsigned>(found - entries.begin()));
}

/// Entries that stood beside a lost GPT may be older than the partitions that come back, in one commit or in several.
/// One that crosses such a partition ends where the GPT has it end, or in front of that partition if its own can still
/// come back, or goes. Answers whether one has changed.
static bool fitEntriesBeside(MbrTableHolder& mbr, const Gpt& before, const std::vector<GptSlot>& slots) {
  stddisk& disk = *mbr.disk;
  // Otherwise an entry may be all that another system has for a living partition, and stays if anything is there.
  const bool wasLost = disk.getLayout().state.origin != TableOrigin::disk;
  const auto findLost = [&](std::uint64_t start) {
    const auto isThere = [&](const LostVolume& volume) { return volume.first == start && volume.count != 0; };
    const auto found = std::ranges::find_if(disk.lostVolumes, isThere);
    return found == disk.lostVolumes.end() ? nullptr : &*found;
  };
  const auto isBack = [&](const GptSlot& slot) {
    const GptEntry was = before.entry(static_cast<std::uint32_t>(&slot - slots.data()));
    const bool isNew = was.isFree() || was.first.value() != slot.first || was.last.value() != slot.last;
    const LostVolume* lost = findLost(slot.first);
    return slot.inUse && isNew && (wasLost || (lost && lost->end() <= slot.last + 1));
  };
  bool hasChanged = false;
  for (MbrTableHolder::Entry& entry : mbr.getEntries()) {
    const std::uint64_t first = entry.raw.start.value(), last = first + entry.raw.count.value() - 1;
    const auto isCrossed = [&](const GptSlot& slot) {
      const bool isSame = slot.first == first && slot.last == last;
      const bool isLogical = entry.raw.isLink() && slot.first > first;
      return isBack(slot) && slot.first <= last && slot.last >= first && !isSame && !isLogical;
    };
    if (!isBeside(entry) || std::ranges::none_of(slots, isCrossed)) continue;
    const auto twin =
        std::ranges::find_if(slots, [&](const GptSlot& slot) { return slot.inUse && slot.first == first; });
    std::uint64_t next = last + 1;
    for (const GptSlot& slot : slots) next = isCrossed(slot) ? std::min(next, slot.first) : next;
    const LostVolume* own = findLost(first);
    const auto isInTheWay = [&](const MbrTableHolder::Entry& other) {
      const std::uint64_t start = other.raw.start.value();
      return isBeside(other) && start > last && start <= twin->last && !isBlank(disk, start);
    };
    if (twin != slots.end() && twin->last <= 0xFFFFFFFF && (wasLost || isBack(*twin))) {
      if (!wasLost && std::ranges::any_of(mbr.getEntries(), isInTheWay)) continue;
      entry.raw.place(first, twin->last + 1 - first, 0, disk.geometry());
    } else if (own && own->end() <= next && (wasLost || !own->isForeign())) {
      entry.raw.place(first, next - first, 0, disk.geometry());
    } else if (wasLost || isBlank(disk, first)) {
      entry = {};
    } else {
      continue;
    }
    hasChanged = true;
  }
  return hasChanged;
}

/// Once nothing is left beside the protective entry, that covers the whole disk again.
static void coverWithoutHybrid(MbrTableHolder& mbr) {
  const auto isProtective = [](const MbrTableHolder::Entry& entry) {
    return entry.raw.type == MbrEntry::protectiveType && entry.raw.start.value() == 1;
  };
  for (MbrTableHolder::Entry& entry : mbr.getEntries()) {
    if (isProtective(entry)) {
      entry.raw.place(1, std::min<std::uint64_t>(mbr.disk->lastSector(), 0xFFFFFFFF), 0, mbr.disk->geometry());
    } else {
      entry = {};
    }
  }
}

/// Some firmware starts no disk without an active entry.
static void keepActive(MbrTableHolder& mbr) {
  const auto protective = std::ranges::find_if(
      mbr.getEntries(), [](const MbrTableHolder::Entry& entry) { return entry.raw.type == MbrEntry::protectiveType; });
  if (protective != mbr.getEntries().end() && !hasActiveEntry(mbr)) protective->raw.status = 0x80;
}

Error GptTableHolder::write() {
  Medium medium(*disk);
  MbrTableHolder& mbr = *disk->getMbrTableHolder();
  const bool isNew = mbr.unwritten != MbrTableHolder::Unwritten::nothing;
  std::optional<Gpt> gpt = Gpt::read(medium);
  const GptTableHolder* saved = disk->getLayout(savedLayout).gpt();
  const bool getsFormerGuid = disk->former.guid && gpt && saved && gpt->diskGuid() == saved->table->diskGuid;
  if (getsFormerGuid) gpt->setDiskGuid(table->diskGuid);
  const bool isKnown = gpt && gpt->diskGuid() == table->diskGuid && gpt->slots() == table->slots.size();
  if (!isKnown && !isNew) return Fdisk::tableError(Fdisk::ErrorCode::gptMissing);
  if (!isKnown) gpt = Gpt::create(medium, table->diskGuid);
  const std::uint64_t inFront = isNew ? placeInFront(*disk) : 0;
  const bool staysInFront = isKnown && inFront != 0 && inFront == gpt->backupHeader();
  if (!gpt || (isNew && !staysInFront && !gpt->useWholeDisk(medium))) {
    return Fdisk::tableError(Fdisk::ErrorCode::gptNoRoomForBackup);
  }
  if (inFront != 0 && !staysInFront) gpt->moveBackupInFront(medium, inFront);
  const bool isOutgrown =
      table->lastUsable > gpt->lastUsable() && std::ranges::any_of(table->slots, [&](const GptSlot& slot) {
        return slot.inUse && slot.last > gpt->lastUsable();
      });
  if (isOutgrown) {
    for (MbrTableHolder::Entry& entry : mbr.getEntries()) {
      const bool endsWithTable =
          std::uint64_t{entry.raw.start.value()} + entry.raw.count.value() == gpt->backupHeader() + 1;
      if (entry.raw.type == MbrEntry::protectiveType && endsWithTable) {
        entry.raw.place(1, std::min<std::uint64_t>(disk->lastSector(), 0xFFFFFFFF), 0, disk->geometry());
      }
    }
    if (isEndTaken(*disk) || gpt->lastPossible(medium) == disk->lastSector()) {
      gpt->keepBackup(medium);
    } else {
      gpt->moveBackupToEnd(medium);
    }
  }
  if (isOutgrown || inFront != 0) {
    table->lastUsable = gpt->lastPossible(medium);
    table->backupHeader = gpt->backupHeader();
    backup->first = table->backupHeader + 1 - backup->count;
  }
  const bool hasFollowed = followInHybridMbr(mbr, *gpt, table->slots);
  const bool wasActive = hasActiveEntry(mbr), hasFitted = fitEntriesBeside(mbr, *gpt, table->slots);
  if (hasFitted && std::ranges::none_of(mbr.getEntries(), isBeside)) coverWithoutHybrid(mbr);
  if (hasFitted && wasActive) keepActive(mbr);
  for (std::uint32_t slot = 0; slot < table->slots.size(); ++slot) putSlot(*gpt, slot, table->slots[slot]);
  Error error = gpt->write(medium);
  return error.ok() && (isNew || isOutgrown || hasFitted || hasFollowed) ? mbr.write() : error;
}

// Sector 0 first: without it the copies are no table.
Error GptTableHolder::destroyStructure() {
  Medium medium(*disk);
  MbrTableHolder* mbr = disk->getMbrTableHolder();
  Error error = Gpt::checkErasable(medium);
  if (error.ok() && mbr) error = mbr->destroyStructure();
  return error.ok() ? Gpt::eraseHeaders(medium) : error;
}

// Copying.

/// The entry that covers a GPT reaches to the end of its disk.
static void fitProtectiveEntries(MbrSector& sector, const stddisk& from, const stddisk& to) {
  if (from.lastSector() == to.lastSector()) return;
  constexpr std::uint64_t longest = 0xFFFFFFFF;
  for (MbrEntry& entry : sector.entries) {
    const std::uint64_t start = entry.start.value(), last = start + entry.count.value() - 1;
    if (entry.type != MbrEntry::protectiveType || last < std::min(from.lastSector(), longest)) continue;
    entry.place(start, std::min(to.lastSector() + 1 - start, longest), 0, to.geometry());
  }
}

Error MbrTableHolder::takeOverTable(const holder& source, const TableIdentity& identity) {
  Medium from(*source.disk), to(*disk);
  Fdisk::AlignedBuffer buffer(disk->sectorSize());
  if (Error error = from.io(IoOp::Read, 0, buffer.data(), 1); error.failed()) return error;
  MbrSector sector;
  std::memcpy(&sector, buffer.data(), sizeof sector);
  sector.diskSignature = identity.signature;
  fitProtectiveEntries(sector, *source.disk, *disk);
  std::memcpy(buffer.data(), &sector, sizeof sector);
  return Fdisk::writeKept(to, 0, buffer.data(), 1);
}

Error GptTableHolder::takeOverTable(const holder& source, const TableIdentity& identity) {
  Medium from(*source.disk), to(*disk);
  std::optional<Gpt> gpt = Gpt::read(from);
  if (!gpt) return Fdisk::tableError(Fdisk::ErrorCode::gptMissing);
  gpt->setDiskGuid(identity.diskGuid);
  for (std::uint32_t slot = 0; identity.hasNewPartitions && slot < gpt->slots(); ++slot) {
    GptEntry entry = gpt->entry(slot);
    if (entry.isFree()) continue;
    Common::Guid::createRandom(entry.unique);
    gpt->setEntry(slot, entry);
  }
  gpt->moveTo(to);
  const Error error = gpt->writeOver(to);
  return error.ok() ? disk->getMbrTableHolder()->takeOverTable(source, identity) : error;
}

/// Those of an MBR with one extended partition. Nothing where that can't be read to its end.
static std::optional<Fdisk::Mbr::Tables> readWholeChain(Medium& medium) {
  Fdisk::Mbr::Tables tables;
  if (readTable(medium, 0, tables[0]).failed() || !tables[0].isSigned()) return std::nullopt;
  if (std::ranges::count_if(tables[0].entries, &MbrEntry::isLink) != 1) return std::nullopt;
  const MbrEntry extended = Fdisk::Mbr::extendedEntry(tables);
  const auto chain = Fdisk::Format::readExtendedTables(medium, extended.start.value(), extended.count.value());
  if (chain.empty() || chain.back().linkSlot() < chain.back().table.entries.size()) return std::nullopt;
  for (const Fdisk::Format::ExtendedTable& each : chain) tables.emplace(each.sector, each.table);
  return tables;
}

static Error writeSteps(Medium& medium, const Fdisk::Mbr::WritePlan& plan) {
  Error error;
  for (const Fdisk::Format::ExtendedTable& step : plan) {
    const auto replace = [&](MbrSector& sector) {
      sector = step.table;
      return Error();
    };
    if (error.failed()) break;
    error = step.sector == 0 ? Fdisk::Format::changeMbr(medium, replace)
                             : Fdisk::Format::changeExtendedTable(medium, step.sector, replace);
  }
  return error;
}

/// A new table may get the sector of one that still leads to other partitions. Then the disk is brought to the new
/// tables in steps that show the old partitions or the new ones, if there are any such steps.
static Error replaceTablesInUse(stddisk& disk, const std::vector<MbrTableHolder*>& tables) {
  const auto isNew = [](const MbrTableHolder* table) {
    return table->unwritten == MbrTableHolder::Unwritten::newTable;
  };
  const bool isInOrder =
      std::ranges::none_of(tables, [&](const MbrTableHolder* table) { return isNew(table) || table->isWrittenLast; });
  if (disk.getLayout().state.origin == TableOrigin::planned || isInOrder) return {};
  Medium medium(disk);
  std::optional<Fdisk::Mbr::Tables> old = readWholeChain(medium);
  const auto isInUse = [&](const MbrTableHolder* table) { return isNew(table) && old->contains(table->first); };
  if (!old) return {};

  Fdisk::Mbr::Tables wanted;
  for (const MbrTableHolder* table : tables) {
    MbrSector& sector = wanted[table->first];
    if (readTable(medium, table->first, sector).failed() || !sector.isSigned()) sector = {};
    if (Error error = table->putEntries(sector); error.failed()) return error;
  }
  if (const auto longer = Fdisk::Mbr::growExtendedFirst(*old, wanted)) {
    if (Error error = writeSteps(medium, {{0, *longer}}); error.failed()) return error;
    old->at(0) = *longer;
  }
  // With none in use, one may still lie in the old place of a partition that has moved.
  std::optional<Fdisk::Mbr::WritePlan> plan;
  const bool risksOthers = std::ranges::any_of(tables, isInUse);
  if (risksOthers || Fdisk::Mbr::needsDetour(*old, wanted)) {
    Fdisk::Mbr::Foreign foreign;
    for (const LostVolume& lost : disk.lostVolumes) foreign.emplace_back(lost.first, lost.end());
    for (const VolumeExtent& used : disk.usedAndLost) foreign.emplace_back(used.first, used.first + used.count);
    plan = Fdisk::Mbr::planWrites(*old, wanted, disk, Fdisk::Mbr::Gone::moved, foreign);
  }
  const auto replaceInPlace = [&] {
    std::set<std::uint64_t> renewed;
    for (const MbrTableHolder* table : tables) {
      if (isInUse(table)) renewed.insert(table->first);
    }
    return writeSteps(medium, Fdisk::Mbr::planWritesInPlace(*old, wanted, renewed));
  };
  if (!plan) return replaceInPlace();
  Fdisk::Mbr::Tables borrowed;
  for (const Fdisk::Format::ExtendedTable& step : *plan) {
    if (wanted.contains(step.sector)) continue;
    if (readTable(medium, step.sector, borrowed[step.sector]).failed()) return replaceInPlace();
    // It may be a lost partition's, and would keep the stand-in after a power cut.
    if (!risksOthers && borrowed[step.sector] != MbrSector()) return replaceInPlace();
  }

  Error error = writeSteps(medium, *plan);
  const std::optional<Fdisk::Mbr::Tables> now = readWholeChain(medium);
  for (const auto& [sector, bytes] : borrowed) {
    if (!now || now->contains(sector)) continue;
    const Error notGivenBack = writeSteps(medium, {{sector, bytes}});
    if (error.ok()) error = notGivenBack;
  }
  // Where nothing has changed yet, a borrowed sector may be damaged.
  return error.failed() && now == old ? replaceInPlace() : error;
}

// New tables come first, for nothing leads to them yet. Then sector 0: an extended partition grows before its tables
// lead into the new part. With the power gone in between, every table is as it was or as it is to be.
static Error writeMbrTables(MbrTableHolder& root) {
  std::vector<MbrTableHolder*> tables;
  const std::function<void(MbrTableHolder&)> collect = [&](MbrTableHolder& table) {
    tables.push_back(&table);
    for (MbrTableHolder::Entry& entry : table.getEntries()) {
      if (entry.table) collect(*entry.table);
    }
  };
  collect(root);
  if (Error error = replaceTablesInUse(*root.disk, tables); error.failed()) return error;
  std::stable_partition(tables.begin(), tables.end(),
                        [](const MbrTableHolder* table) { return !table->isWrittenLast; });
  for (MbrTableHolder* table : tables) table->isWrittenLast = false;
  const auto write = [&](MbrTableHolder::Unwritten kind) {
    Error error;
    for (MbrTableHolder* table : tables) {
      if (error.ok() && table->unwritten == kind) error = table->write();
    }
    return error;
  };
  Error error = write(MbrTableHolder::Unwritten::newTable);
  return error.ok() ? write(MbrTableHolder::Unwritten::entries) : error;
}

std::uint64_t countRenewedSectors(const stddisk& disk) {
  // A bad physical sector fails as a whole, and takes no part of itself. Not all disks tell how large it is, but a GPT
  // is to take it all anyway.
  const std::uint32_t physical =
      disk.getLayout().gpt() ? usualPhysicalSize : std::min(disk.physical().size, usualPhysicalSize);
  const std::uint32_t perPhysical = std::max(physical / disk.sectorSize(), 1u);
  const std::uint64_t count = perPhysical - disk.physical().offset % perPhysical;
  return disk.knownFailureAt(count - 1).ok() ? 1 : count;
}

/// Makes sector 0 what it was taken for when it couldn't be read: empty. Most disks give a bad sector a new place when
/// it is written. Where this one doesn't, nothing else has changed yet.
static Error renewStart(stddisk& disk) {
  // Some sectors can be read now and then, and this is the last chance for what it holds.
  if (disk.tryStartAgain()) return Fdisk::tableError(Fdisk::ErrorCode::startReadableAgain);
  const std::uint64_t count = countRenewedSectors(disk);
  Fdisk::AlignedBuffer zeros(count * disk.sectorSize());
  std::ranges::fill(zeros.bytes(), std::byte{0});
  Medium medium(disk);
  const Error error = Fdisk::writeKept(medium, 0, zeros.data(), count);
  return error.ok() ? error : Fdisk::tableError(Fdisk::ErrorCode::startNotWritten).setCause(error);
}

static Error writeTables(stddisk& disk) {
  GptTableHolder* gpt = disk.getLayout().gpt();
  MbrTableHolder* root = gpt ? nullptr : disk.getMbrTableHolder();
  const bool isStartUnread = disk.getLayout().state.isStartUnread;
  Error error = isStartUnread ? renewStart(disk) : Error();
  if (error.failed()) return error;
  disk.getLayout().state.isStartUnread = false;
  error = gpt ? gpt->write() : root ? writeMbrTables(*root) : error;
  // A GPT that was sound changes without it, but no system looks at one that sector 0 doesn't name.
  if (error.ok() && gpt && isStartUnread) error = disk.getMbrTableHolder()->write();
  return error.ok() ? disk.sync() : error;  // a failure is told once, and the system isn't told of the table before
}

Error finishTableChange(stddisk& disk, bool direct) {
  Error error;
  if (direct) {
    error = writeTables(disk);
    if (error.ok()) {
      LayoutState& state = disk.getLayout().state;
      if (state.origin == TableOrigin::planned) state.origin = TableOrigin::written;
      // A system that can't take notice now is told again later.
      disk.pendingOperation = disk.transfer(IoOp::Invalidate, 0, nullptr, 0).failed();
    } else {
      // What can't be read either is reported by the layout's own error.
      std::ignore = readDiskAgain(disk, false);
    }
  } else {
    ruleOutTables(disk);
  }
  rescanDisk(disk);
  return error;
}
