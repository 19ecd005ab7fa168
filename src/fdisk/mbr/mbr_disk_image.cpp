/*
 * Keeps an MBR disk's tables as records sorted by start, with the root in front, beside a copy of
 * the tables as they were last read or written. Reading first rules out a volume that fills the
 * disk, then walks the extended tables and notes whether they contradict each other. Writing
 * rebuilds the tables from the records, asks for an ordered plan of writes, carries it out, and
 * then restores the former contents of sectors that ended up without a table. Numbers, layout and
 * content ends are derived from the records.
 */
#include "fdisk/mbr/mbr_disk_image.h"

#include <algorithm>

#include "common/trace.h"
#include "fdisk/core/chs.h"
#include "fdisk/core/driver.h"
#include "fdisk/core_errors.h"
#include "fdisk/format/remains.h"
#include "fdisk/mbr/mbr_table_walker.h"

namespace Fdisk {

using Format::MbrEntry;
using Format::MbrSector;

namespace {

MbrSector readFirstSector(SimpleDisk& disk) {
  MbrSector sector;
  Common::Error reason = Format::readTable(disk, 0, sector);
  if (reason.failed()) throw coreError(ErrorCode::mbrUnreadable).setCause(std::move(reason));
  return sector;
}

/// A file system that fills the disk signs its first sector, too. It has zeros or code where the entries would be. Who
/// put a table over it and takes that off again has it back.
bool beginsFileSystem(const MbrSector& sector) {
  return sector.isSigned() && Format::isBootRecord(sector) && !Format::hasEntries(sector) &&
         !Format::isTableOfDisk(sector);
}

}  // namespace

void MbrDiskImage::readSector0() {
  const MbrSector sector = readFirstSector(*disk_);
  const bool isOfVolume = beginsFileSystem(sector) || (Format::mayStartVolume(sector) && disk_->holdsVolume());
  if (!sector.isSigned() || isOfVolume) throw Mbr::Error(ErrorCode::mbrMissing);
  // Replaced only after the checks, so a throw leaves the former image as it was.
  records_ = {MbrRecord::makeRoot(*disk_)};
  root().table = sector;
  onDisk_ = tables();
}

Common::Error MbrDiskImage::read() try {
  readSector0();
  records_.clear();
  MbrTableWalker walker(*disk_);
  walker.noExpand = true;
  for (walker.begin(); !walker.atEnd(); walker.next()) records_.push_back(walker.current());
  // root() takes the first record, so the sort must not move an entry that also starts at sector 0
  // in front of it.
  std::ranges::stable_sort(records_, {}, &MbrRecord::start);
  onDisk_ = tables();
  // Damage doesn't fail the read: the records can still be listed, and checkSound() reports it.
  isDamaged_ = walker.hasSkipped() || contradictsItself();
  numberPartitions();
  return {};
} catch (const Mbr::Error& error) {
  return error;
} catch (const Common::Error& error) {
  constexpr int mbrModule = 30;
  traceMessageA(4, mbrModule, static_cast<int>(error.code()), "Error while working mbr driver");
  return error;
}

/// Whether a change of its extended tables could hit a partition, or would mean one thing here and another elsewhere.
bool MbrDiskImage::contradictsItself() const {
  // As the records are sorted, this is the farthest end of the partitions so far. One of sectors
  // 100 to 299 sets it to 300, and an extended table at 250 is then found to lie inside it.
  std::uint64_t dataEnd = 0;
  unsigned extendedPartitions = 0;
  for (const MbrRecord& record : records_) {
    if (record.isData()) dataEnd = std::max(dataEnd, record.end());
    if (!record.isExtended()) continue;
    if (record.start < dataEnd || std::ranges::count_if(record.table->entries, &MbrEntry::isLink) > 1) return true;
    if (record.primary && (contentEnd(record) > record.end() || ++extendedPartitions > 1)) return true;
  }
  return false;
}

// Both sides of an overlap are counted, so two partitions that share sectors give 2, while one
// that merely runs past the end of the disk gives 1.
std::size_t MbrDiskImage::countMisplaced() const {
  const auto takesRoom = [](const MbrRecord& record) {
    return record.isData() ? record.type != MbrEntry::protectiveType : record.isExtended() && record.primary;
  };
  const auto isMisplaced = [&](const MbrRecord& record) {
    const auto collides = [&](const MbrRecord& other) {
      // A logical partition may lie in the extended partition of its own base; with one of another
      // base it collides.
      const bool isNested = record.primary != other.primary && record.extendedBase == other.extendedBase;
      return &other != &record && takesRoom(other) && !isNested && other.start < record.end() &&
             record.start < other.end();
    };
    return takesRoom(record) && (record.end() > disk_->lastSector() + 1 || std::ranges::any_of(records_, collides));
  };
  return static_cast<std::size_t>(std::ranges::count_if(records_, isMisplaced));
}

Common::Error MbrDiskImage::checkSound() const {
  if (isDamaged_) return coreError(ErrorCode::mbrChainDamaged);
  return countMisplaced() == 0 ? Common::Error() : coreError(ErrorCode::entriesMisplaced);
}

void MbrDiskImage::initEmpty() {
  const MbrSector old = readFirstSector(*disk_);
  onDisk_ = {{0, old}};
  isDamaged_ = false;
  records_ = {MbrRecord::makeRoot(*disk_)};
  root().table = old;
  // The signature and the empty slots must be in place before dropFileSystemUnderTable() looks,
  // since it acts only on a signed sector without entries.
  root().table->bootSignature = MbrSector::goodSignature;
  for (int slot = 0; slot < 4; ++slot) root().clearSlot(slot);
  dropFileSystemUnderTable(Format::hasEntries(old) || Format::hasGrubCode(old));
}

void MbrDiskImage::dropFileSystemUnderTable(bool wasTable) {
  MbrSector& sector = *root().table;
  if (!beginsFileSystem(sector)) return;
  Format::dropBootRecord(sector);
  if (wasTable) return;
  sector.diskSignature = 0;
  sector.hiddenTypes = {};
}

bool MbrDiskImage::hasEntriesOnDisk() const { return onDisk_.contains(0) && Format::hasEntries(onDisk_.at(0)); }

void MbrDiskImage::signEmptyTable() {
  // Draws again while the sector, with its random signature, may still start a volume. A table
  // that can't be mistaken for one keeps the signature it has.
  while (Format::mayStartVolume(*root().table)) {
    std::uint32_t signature = 0;
    Common::randomBytes(&signature, sizeof signature);
    root().table->diskSignature = signature;
  }
}

void MbrDiskImage::clearSector() {
  records_.resize(1);
  for (int slot = 0; slot < 4; ++slot) root().clearSlot(slot);
  root().table->diskSignature = 0;
  root().table->notInterpreted = {};
  root().table->bootSignature = 0;
}

Mbr::Tables MbrDiskImage::tables() const {
  Mbr::Tables all;
  for (const MbrRecord& record : records_) {
    if (record.table) all[record.start] = *record.table;
  }
  return all;
}

// Edits in memory play no part here: the comparison is with onDisk_, and a table that can't be
// read again fails with the disk's error as the cause.
Common::Error MbrDiskImage::checkUnchanged() const {
  for (const auto& [sector, known] : onDisk_) {
    MbrSector now;
    if (Common::Error reason = Format::readTable(*disk_, sector, now); reason.failed()) {
      return coreError(ErrorCode::mbrTableUnreadable).setCause(std::move(reason));
    }
    if (now != known) return coreError(ErrorCode::tablesChanged);
  }
  return {};
}

bool MbrDiskImage::canWrite() const {
  return records_.empty() || Mbr::planWrites(onDisk_, tables(), *disk_).has_value();
}

Common::Error MbrDiskImage::write() {
  if (records_.empty()) return {};
  const Mbr::Tables wanted = tables();
  const std::optional<Mbr::WritePlan> plan = Mbr::planWrites(onDisk_, wanted, *disk_);
  if (!plan) throw Mbr::Error(ErrorCode::mbrPlaceTaken);
  Mbr::Tables old;
  for (const Format::ExtendedTable& step : *plan) {
    const Common::Error unreadable = Format::readTable(*disk_, step.sector, old[step.sector]);
    if (unreadable.ok()) continue;
    // What a wanted table overwrites need not be readable. Any other sector must be, since its
    // contents may have to be put back.
    if (!wanted.contains(step.sector)) throwIfFailed(unreadable);
    old.erase(step.sector);
  }
  Common::Error error = resultOf([&] {
    for (const Format::ExtendedTable& step : *plan) writeTableSector(*disk_, step.sector, step.table);
  });
  // After success only sectors outside the wanted tables are given back; after a failure each
  // saved one is a candidate.
  if (error.ok()) std::erase_if(old, [&](const auto& table) { return wanted.contains(table.first); });
  // Comes before the throw, so that a failed write gives its sectors back too. The error of the
  // write itself then has precedence.
  const Common::Error notGivenBack = giveBackUnused(old);
  throwIfFailed(error.failed() ? std::move(error) : notGivenBack);
  onDisk_ = wanted;
  for (MbrRecord& record : records_) record.changed = false;
  return {};
}

/// Sectors in which the disk has no table now, also after a failed write.
Common::Error MbrDiskImage::giveBackUnused(const Mbr::Tables& old) const {
  if (old.empty()) return {};
  // Reads the disk afresh, since after a failed write neither the old nor the wanted tables tell
  // where the tables are now. If that fails, nothing is put back.
  MbrDiskImage now(*disk_);
  Common::Error error = now.read();
  if (error.failed()) return error;
  for (const auto& former : old) {
    if (now.onDisk_.contains(former.first)) continue;
    const Common::Error notWritten = resultOf([&] { writeTableSector(*disk_, former.first, former.second); });
    if (error.ok()) error = notWritten;
  }
  return error;
}

void MbrDiskImage::writeImage() {
  root().writeTable();
  // Without this, the next plan and checkUnchanged() would go by a sector 0 that is no longer
  // there.
  onDisk_[0] = *root().table;
}

Common::Error MbrDiskImage::writeSectors(std::uint64_t first, void* buffer, std::uint64_t count) try {
  auto* bytes = static_cast<std::byte*>(buffer);
  if (first == 0 && count != 0) {
    root().parseTail(
        std::span<const std::byte, sizeof(MbrSector)>(bytes, sizeof(MbrSector)).last<MbrRecord::tailSize>());
    writeImage();
    return writeSectors(1, bytes + disk_->sectorSize(), count - 1);
  }
  return count ? disk_->io(IoOp::Write, first, bytes, count) : Common::Error();
} catch (const Common::Error& error) {
  return error;
}

void MbrDiskImage::numberPartitions() {
  constexpr std::uint32_t firstLogical = 5, extendedLbaType = 0x0F;
  std::map<std::pair<std::uint64_t, int>, MbrRecord*> bySlot;
  for (MbrRecord& record : records_) bySlot[{record.tableSector, record.slot}] = &record;

  // Each of the two later counts follows only the first extended partition, or link, of the types that it knows.
  struct Table {
    std::uint64_t sector;
    std::array<bool, 3> isSkipped{};
    int slot = 0;
  };
  // The tables are visited depth first with a stack, so logical partitions are numbered in the
  // order in which the chain reaches them, not by their starts.
  std::array<std::uint32_t, 3> next = {firstLogical, 1, 1};
  for (std::vector<Table> open = {{0}}; !open.empty();) {
    Table& table = open.back();
    if (table.slot == 4) {
      open.pop_back();
      continue;
    }
    const auto found = bySlot.find({table.sector, table.slot++});
    if (found == bySlot.end()) continue;
    MbrRecord& record = *found->second;
    if (record.isExtended()) {
      // Copied before the flags change, so that the counts follow this table and skip only later
      // ones beside it. The flags must also be set before push_back(), which may move the stack
      // and leave the reference dangling.
      const Table inner{record.start, table.isSkipped};
      table.isSkipped[1] |= record.type == MbrRecord::extendedType || record.type == extendedLbaType;
      table.isSkipped[2] |= record.type == MbrRecord::extendedType;
      open.push_back(inner);
      continue;
    }
    // The first number of a primary goes by its slot: those in slots 0 and 2 get 1 and 3, while
    // the other two counts, which pass over Blank ones, give them 1 and 2. Logical ones are
    // counted from 5.
    record.numbers = {record.primary ? static_cast<std::uint32_t>(record.slot) + 1 : next[0]++};
    for (const unsigned kind : {1, 2}) {
      if (record.hiddenMode != Mbr::Blank && (record.primary || !table.isSkipped[kind])) {
        record.numbers[kind] = next[kind]++;
      }
    }
  }
}

MbrDiskImage::Records MbrDiskImage::listLayout() const {
  Records layout;
  if (records_.empty()) return layout;
  const auto trackStart = [&](std::uint64_t sector) {
    return Chs::aligned(Chs::Mode::trackStartAtOrAfter, sector, disk_->geometry());
  };
  std::uint64_t endOfLoader = 0;
  std::ignore = Format::findEndOfLoaderImage(*disk_, endOfLoader);  // what is made there reports it
  const std::uint64_t mebibyte = (1 << 20) / disk_->sectorSize();   // from there on nothing is kept from partitions
  // With 512-byte sectors and 63 to a track, an end of 0 becomes 1 and then 63. The upper bound is
  // 2048 before it is rounded up to a track.
  std::uint64_t free = trackStart(std::clamp<std::uint64_t>(endOfLoader, 1, mebibyte));
  const auto addGapUpTo = [&](std::uint64_t sector) {
    // A gap that reaches no cylinder end behind its start, or would be a single sector, is left
    // out.
    const std::uint64_t last = Chs::aligned(Chs::Mode::cylinderEndAtOrBefore,
                                            std::min<std::uint64_t>(sector, lastSector32()), disk_->geometry());
    if (free < last) layout.emplace_back(nullptr, free, static_cast<std::uint32_t>(last - free + 1));
  };
  for (auto record = records_.begin() + 1; record != records_.end(); ++record) {
    if (record->start != 0) addGapUpTo(record->start - 1);
    if (record->isData()) layout.push_back(*record);
    // An extended table takes only its own sector, so the room in its extended partition shows up
    // as gaps. The maximum matters where a later record ends before an earlier one.
    free = std::max(free, trackStart(record->isData() ? record->end() : record->start + 1));
  }
  addGapUpTo(lastSector32());
  return layout;
}

MbrDiskImage::Records::iterator MbrDiskImage::findAtOrAfter(std::uint64_t sector) {
  return std::ranges::lower_bound(records_.begin() + 1, records_.end(), sector, {}, &MbrRecord::start);
}

MbrRecord& MbrDiskImage::tableAt(std::uint64_t sector) {
  if (sector == 0) return root();
  auto found = findAtOrAfter(sector);
  while (found != records_.end() && found->start == sector && !found->isExtended()) ++found;
  if (found == records_.end() || found->start != sector) throw Mbr::Error(ErrorCode::mbrChainDamaged);
  return *found;
}

/// Goes by the tables, like isFree(). But the extended partition may have been cut since one in it was deleted by its
/// type alone: what reaches out is no content.
std::uint64_t MbrDiskImage::contentEnd(const MbrRecord& extended) const {
  const MbrEntry onDisk = Mbr::extendedEntry(onDisk_);
  const std::uint64_t endOnDisk = std::uint64_t{onDisk.start.value()} + onDisk.count.value();
  std::uint64_t end = extended.start + 1;
  for (const MbrRecord& record : records_) {
    const bool belongs =
        extended.primary ? record.extendedBase == extended.extendedBase : record.start == extended.start;
    if (!belongs || !record.isExtended()) continue;
    end = std::max(end, record.start + 1);
    for (unsigned slot = 0; slot < record.table->entries.size(); ++slot) {
      const MbrEntry& entry = record.table->entries[slot];
      if (entry.isFree() || Mbr::isExtendedType(entry.type) || record.isGarbage[slot]) continue;
      // Entry starts count from their own table: in a table at 2048, an entry with start 63 and
      // count 1000 ends at 3111.
      const std::uint64_t entryEnd = record.start + entry.start.value() + entry.count.value();
      if (record.table->typeOf(slot).type != 0 || entryEnd <= endOnDisk) end = std::max(end, entryEnd);
    }
  }
  return end;
}

}  // namespace Fdisk
