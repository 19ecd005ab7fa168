/*
 * Finds out what a disk is from its partition tables and the copies of its header, works out where
 * volumes may lie, and rewrites single sectors of the database in place. detectDiskStyle drives
 * the first half: the tables yield candidate places for headers and the areas of other partitions,
 * the first good header gives the regions, and the public region without those areas becomes the
 * space for volumes. The functions that write rely on the regions and sound sectors in the disk's
 * heads, so these must be filled in before. They share Copies, which decides what counts as
 * success when some copies fail.
 */
#include "fdisk/ldm/group/disk.h"

#include <algorithm>
#include <numeric>
#include <optional>

#include "common/byte_view.h"
#include "fdisk/core/chs.h"
#include "fdisk/format/gpt.h"
#include "fdisk/format/mbr.h"
#include "fdisk/gpt_types.h"

namespace Fdisk::Ldm {

namespace {

/// One of the headers lies so far before the end of the database, another in its last sector.
constexpr std::uint64_t spareHeadBeforeEnd = 192;

/// What the tables of a disk say of it.
struct Tables {
  bool isSigned = false, isGpt = false;
  bool isDynamic = false;
  std::vector<std::uint64_t> privHeadSectors;  // where a header may lie, the likeliest first
  Extents others;                              // partitions that no dynamic volume may lie in
  Extents own;                                 // dynamic ones within those
};

void takeMbr(SimpleDisk& disk, const Format::MbrSector& mbr, Tables& tables) {
  // A disk whose sector 6 was lost still has its database at the end, or at that of the last whole track.
  const std::uint64_t last = disk.lastSector();
  // Everything from the MBR up to and including the header's sector is taken, hence the + 1.
  tables.others = {{0, mbrPrivHeadSector + 1}};
  tables.privHeadSectors = {mbrPrivHeadSector};
  // On a disk that ends with a whole track both ends may be the same. The places are then listed
  // twice, which costs no more than a second read.
  for (const std::uint64_t end : {last, Chs::aligned(Chs::Mode::trackEndAtOrBefore, last, disk.geometry())}) {
    tables.privHeadSectors.push_back(end);
    // The end is an inclusive sector number: with 2047 as the last sector, the spare header is
    // looked for at 2048 - 192 = 1856.
    tables.privHeadSectors.push_back(end + 1 - spareHeadBeforeEnd);
  }
  const auto take = [&](const Format::MbrEntry& entry, std::uint64_t base, Extents& list) {
    if (entry.count.value() != 0) list.push_back({base + entry.start.value(), entry.count.value()});
  };
  for (const Format::MbrEntry& entry : mbr.entries) {
    if (entry.isFree() && !entry.coversImage()) continue;
    // A dynamic primary partition stays out of the others, for volumes may lie in it. That the
    // disk is dynamic is all it tells here.
    if (entry.type == Format::MbrEntry::dynamicType) {
      tables.isDynamic = true;
      continue;
    }
    // An extended partition is listed as a whole. The dynamic logical partitions inside it go to
    // the own list, and buildPartitionalArea gives their space back.
    take(entry, 0, tables.others);
    if (!entry.isLink()) continue;
    for (const Format::ExtendedTable& table :
         Format::readExtendedTables(disk, entry.start.value(), entry.count.value())) {
      for (const Format::MbrEntry& logical : table.table.entries) {
        if (logical.type != Format::MbrEntry::dynamicType) continue;
        tables.isDynamic = true;
        // A logical partition starts relative to the sector of its own table: with the table at
        // 2048 and a start of 63, it begins at 2111.
        take(logical, table.sector, tables.own);
      }
    }
  }
}

void takeGpt(SimpleDisk& disk, Tables& tables) {
  const std::optional<Format::Gpt> gpt = Format::Gpt::read(disk);
  // With isDynamic still false, detectDiskStyle reports such a disk as basic.
  if (!gpt || gpt->mayBeOld()) return;  // the disk may have been dynamic in an earlier life
  // The second copy of the table may lie between the partitions.
  tables.others = {{0, gpt->firstUsable()}, {gpt->backupArray(), gpt->arraySectors(disk) + 1}};
  bool hasData = false;
  for (std::uint32_t slot = 0; slot < gpt->slots(); ++slot) {
    const Format::GptEntry entry = gpt->entry(slot);
    const std::uint64_t first = entry.first.value(), last = entry.last.value();
    // An entry that ends before it starts would make the length below wrap around, and one that
    // ends behind the disk can't be used either.
    if (entry.isFree() || last < first || last > disk.lastSector()) continue;
    if (entry.type == GptType::ldmData) {
      hasData = true;
      continue;
    }
    // There is no continue here: the partition with the database also goes to the others, so that
    // no volume is laid over it.
    if (entry.type == GptType::ldmMetadata) {
      tables.privHeadSectors.push_back(last);
      tables.privHeadSectors.push_back(last + 1 - spareHeadBeforeEnd);
    }
    tables.others.push_back({first, last - first + 1});
  }
  // Needs both kinds of partition: one for the data, and one for the database with its headers.
  tables.isDynamic = hasData && !tables.privHeadSectors.empty();
}

Common::Error readTables(SimpleDisk& disk, Tables& tables) {
  Format::MbrSector mbr;
  if (Common::Error error = Format::readTable(disk, 0, mbr); error.failed()) return error;
  tables.isSigned = mbr.isSigned();
  // A missing signature is no error. The caller tells it from a failed read by isSigned, and
  // reports the disk as not initialized.
  if (!tables.isSigned) return {};
  tables.isGpt = std::ranges::any_of(
      mbr.entries, [](const Format::MbrEntry& entry) { return entry.type == Format::MbrEntry::protectiveType; });
  if (tables.isGpt) {
    takeGpt(disk, tables);
  } else {
    takeMbr(disk, mbr, tables);
  }
  return {};
}

/// The first with a right checksum, or else any.
LdmDiskType readPrivHeads(SimpleDisk& sectors, const Tables& tables, DatabaseHeads& heads) {
  LdmDiskType type = LdmDiskType::Corrupted;
  for (const std::uint64_t place : tables.privHeadSectors) {
    DatabaseHeads found;
    const Common::Error error = ReadPrivHead(sectors, place, found);
    // The first header that can be read is kept even with a wrong checksum, and from then on only
    // one with a right checksum replaces it.
    if (error.ok() && (type != LdmDiskType::Dynamic || hasRightChecksum(found.privHead))) {
      heads = found;
      type = LdmDiskType::Dynamic;
    }
    // An unknown version counts only as long as nothing better was found, and a readable header in
    // a later place still overrides it.
    if (error.code() == ErrorCode::ldmVersionUnknown && type == LdmDiskType::Corrupted)
      type = LdmDiskType::Incompatible;
    if (type == LdmDiskType::Dynamic && hasRightChecksum(heads.privHead)) break;
  }
  return type;
}

Extents buildPartitionalArea(const LdmDisk& disk, const SimpleDisk& sectors, const Tables& tables) {
  // Both values are limited to the disk. A public region that begins behind its end gets size 0
  // instead of a wrapped difference, and so no area.
  const std::uint64_t diskEnd = sectors.lastSector() + 1, start = std::min(disk.pubStart(), diskEnd);
  const std::uint64_t size = std::min(disk.pubLen(), diskEnd - start);
  Extents area;
  if (size != 0) area.push_back({start, size});
  // The order matters. The others are cut first, then the own partitions within them are put back,
  // and the private region goes last, so that it is cut from those too. With a public region of 63
  // to 10062, an extended partition of 2000 sectors at 4000 and a dynamic one of 500 at 4063
  // inside it, what remains is 3937 sectors at 63, 500 at 4063 and 4063 at 6000.
  for (const Extent& other : tables.others) CutRegion(area, other.start, other.size);
  for (const Extent& own : tables.own) {
    if (own.start >= start && own.start < start + size)
      area.push_back({own.start, std::min(own.size, start + size - own.start)});
  }
  // The own partitions were appended at the end, but Extents have to be in the order of their
  // starts.
  std::ranges::sort(area, {}, &Extent::start);
  CutRegion(area, disk.privStart(), disk.privLen());
  return area;
}

}  // namespace

void CutRegion(Extents& extents, std::uint64_t start, std::uint64_t size) {
  // ~start is the distance to the largest number, so a huge size ends there instead of wrapping
  // around.
  const std::uint64_t end = start + std::min(size, ~start);
  Extents left;
  for (const Extent& extent : extents) {
    if (extent.end() <= start || extent.start >= end) {
      left.push_back(extent);
      continue;
    }
    // This is only for the log. An extent that is fully covered vanishes because neither of the
    // branches below keeps a part of it. One that reaches out on both sides leaves two: 50 sectors
    // at 100, cut by 10 at 120, become 20 at 100 and 20 at 130.
    if (extent.start >= start && extent.end() <= end) ldmTrace("CutRegion: Full overlapped");
    if (extent.start < start) {
      ldmTrace("CutRegion: Before subdisk");
      left.push_back({extent.start, start - extent.start});
    }
    if (extent.end() > end) {
      ldmTrace("CutRegion: After subdisk");
      left.push_back({end, extent.end() - end});
    }
  }
  extents = std::move(left);
}

Extent findFreeExtent(const Extents& free, std::uint64_t size, Extent window) {
  const std::uint64_t windowEnd =
      window.size == 0 ? ~std::uint64_t{0} : window.start + std::min(window.size, ~window.start);
  Extent best;
  for (const Extent& extent : free) {
    const std::uint64_t start = std::max(extent.start, window.start), end = std::min(extent.end(), windowEnd);
    if (start >= end) continue;
    const std::uint64_t length = end - start;
    // Until one is large enough, the longest wins; after that, the shortest that still suffices.
    // For a size of 100 and lengths of 60, 300, 120 and 150, the best goes from 60 to 300 to 120
    // and stays there. Of equal ones the first is kept.
    const bool isBetter = length >= size ? best.size < size || length < best.size : length > best.size;
    if (isBetter) best = {start, length};
  }
  return best;
}

const Extent* findFreeExtentAt(const Extents& free, std::uint64_t start) {
  const auto found = std::ranges::find(free, start, &Extent::start);
  // Points into the caller's list, and is valid only until that list changes.
  return found == free.end() ? nullptr : &*found;
}

std::uint64_t totalFreeSpace(const Extents& extents) {
  return std::accumulate(extents.begin(), extents.end(), std::uint64_t{0},
                         [](std::uint64_t sum, const Extent& extent) { return sum + extent.size; });
}

std::vector<std::uint64_t> LdmDisk::privHeadSectors() const {
  // In a region of 2048 sectors these are 1856 and 2047. In one that is too short the subtraction
  // wraps to a huge number, which the test against privLen() below drops.
  std::array<std::uint64_t, 2> offsets = {privLen() - spareHeadBeforeEnd, privLen() - 1};
  // An MBR disk names the places in its header instead. One offset is written for each element of
  // copyOffsets, so that must not have more than the two there is room for.
  if (!isGpt) std::ranges::transform(heads.privHead.copyOffsets, offsets.begin(), &Big64::value);
  std::vector<std::uint64_t> places;
  for (const std::uint64_t offset : offsets) {
    if (offset < privLen()) places.push_back(privStart() + offset);
  }
  // Copies stops at the first write that fails, so a failure on one of the places above leaves
  // this header as it was.
  if (!isGpt) places.push_back(mbrPrivHeadSector);
  return places;
}

std::vector<std::uint64_t> LdmDisk::privateSectorList() const {
  std::vector<std::uint64_t> sectors;
  // On an MBR disk this header lies outside the private region, so the loop below wouldn't cover
  // it.
  if (!isGpt) sectors.push_back(mbrPrivHeadSector);
  for (std::uint64_t i = 0; i < privLen(); ++i) sectors.push_back(privStart() + i);
  return sectors;
}

void LdmDisk::traceDiskType() const {
  // Indexed by the value of LdmDiskType, so the texts must keep the order of its enumerators.
  static constexpr const char* texts[] = {
      "Unknown (Undeterminated)",  "Not initialized (no MBR)", "Basic",           "Dynamic",
      "Dynamic Foreign",           "Dynamic Missing",          "Dynamic Stalled", "Dynamic VERITAS VxVM (Incompatible)",
      "Dynamic Database corrupted"};
  const auto type = static_cast<std::size_t>(diskType);
  ldmTrace("    ** Disk Type: %s", type < std::size(texts) ? texts[type] : "!!INVALID!! Internal Error");
}

LdmDisk detectDiskStyle(std::uint32_t id, SimpleDisk& sectors) {
  LdmDisk disk;
  disk.id = id;
  Tables tables;
  if (readTables(sectors, tables).failed()) return disk;
  disk.isGpt = tables.isGpt;
  if (!tables.isSigned) {
    ldmTrace("Uninitialized disk");
    disk.diskType = LdmDiskType::NotInitialized;
    return disk;
  }
  ldmTrace(tables.isGpt ? "GPT disk" : "MBR disk");
  if (!tables.isDynamic) {
    ldmTrace(tables.isGpt ? "GPT basic disk" : "MBR Basic disk");
    disk.diskType = LdmDiskType::Basic;
    return disk;
  }
  ldmTrace(tables.isGpt ? "Look like GPT Dynamic disk" : "Look like MBR Dynamic disk");
  ldmTrace("Look like dynamic disk");
  disk.diskType = readPrivHeads(sectors, tables, disk.heads);
  // Any other type leaves the GUIDs, the name and the area empty.
  if (disk.diskType != LdmDiskType::Dynamic) return disk;

  const PrivHead& head = disk.heads.privHead;
  disk.diskGuid = head.diskGuid.text();
  disk.hostGuid = head.hostGuid.text();
  disk.dgGuid = head.dgGuid.text();
  disk.dgName = head.dgName.text();
  ldmTrace("Disk Group = '%s'", disk.dgName.c_str());
  ldmTrace("Disk GUID  = '%s'", disk.diskGuid.c_str());
  ldmTrace("Dg   GUID  = '%s'", disk.dgGuid.c_str());
  ldmTrace("Host GUID  = '%s'", disk.hostGuid.c_str());
  ldmTrace("Priv Start = %x", static_cast<unsigned>(disk.privStart()));
  ldmTrace("Priv Len   = %x", static_cast<unsigned>(disk.privLen()));
  ldmTrace("Pub  Start = %x", static_cast<unsigned>(disk.pubStart()));
  ldmTrace("Pub  Len   = %x", static_cast<unsigned>(disk.pubLen()));
  // Has to come after the header is in place, since the bounds of both regions are read from it.
  disk.partitionalArea = buildPartitionalArea(disk, sectors, tables);
  return disk;
}

namespace {

/// Changes the copies of one sector, up to the first that can't be written. One that can't be read is left alone as
/// long as there is another.
class Copies {
 public:
  explicit Copies(SimpleDisk& sectors) : sectors_(sectors) {}

  /// Only if the sector has the signature. The name is for the trace log.
  template <class Sector, class Change>
  void changeSigned(std::uint64_t place, std::string_view signature, const char* name, Change&& change) {
    // After a failed write the remaining copies keep their old content.
    if (notWritten_.failed()) return;
    Sector sector;
    const Common::Error error = readSigned(sectors_, place, signature, sector);
    // Passed over without counting as an error, so something else that stands in this place is
    // neither overwritten nor reported.
    if (error.code() == ErrorCode::ldmStructureDamaged) return;
    if (error.failed()) {
      ldmTrace("Error read %s", name);
      notRead_ = error;
      return;
    }
    change(sector);
    notWritten_ = writeSectors(sectors_, place, bytesOf(sector));
    if (notWritten_.failed()) ldmTrace("Error write %s", name);
    // Also set when the write failed, so that result() reports that failure and not an earlier
    // read error.
    hasChanged_ = true;
  }
  /// Of the sound sector. With a right checksum, damage in a copy would count as much as the others.
  template <class Sector, class Change>
  void change(std::uint64_t place, const Sector& sound, const char* name, Change&& change) {
    changeSigned<Sector>(place, sound.signature.text(), name, [&](Sector& copy) {
      if (!hasRightChecksum(copy)) copy = sound;
      change(copy);
      // Must come last, since the checksum has to cover what was just changed.
      copy.checksum = checksumOf(copy);
    });
  }
  // One unreadable copy is forgiven once another was written. If no write was tried, the last read
  // error counts, and without one the result is success even though nothing was changed.
  Common::Error result() const { return hasChanged_ ? notWritten_ : notRead_; }

 private:
  SimpleDisk& sectors_;
  Common::Error notRead_, notWritten_;
  bool hasChanged_ = false;
};

Common::Error changeKlog(const LdmDisk& disk, SimpleDisk& sectors, std::uint8_t state, std::uint64_t previousId,
                         std::uint64_t id) {
  Copies copies(sectors);
  for (std::uint64_t i = 0; i < 2; ++i) {
    // The log gets no checksum here, so it goes through changeSigned, and a copy isn't replaced by
    // a sound one. Unlike the places of the TOC, klogStart is used without adding privStart().
    copies.changeSigned<Klog>(disk.heads.klogStart + i, "KLOG", "KLOG", [&](Klog& log) {
      log.state = state;
      log.previousLogCommitId = previousId;
      log.logCommitId = id;
      // Clears what the log held before, so that nothing of it stands under the new number.
      log.rest.fill(0);
    });
  }
  return copies.result();
}

}  // namespace

Common::Error UpdatePrivHeadTimestamp(const LdmDisk& disk, SimpleDisk& sectors, std::uint64_t timestamp,
                                      std::uint64_t updateSequence) {
  // Settled once before the loop, so that every copy gets the same time.
  if (timestamp == 0) timestamp = ldmNow();
  Copies copies(sectors);
  for (const std::uint64_t place : disk.privHeadSectors()) {
    // Only the sectors change: the disk is const, and its heads keep the old time and sequence.
    copies.change(place, disk.heads.privHead, "PRIVHEAD for update timestamp", [&](PrivHead& head) {
      head.timestamp = timestamp;
      head.updateSequence = updateSequence;
    });
  }
  return copies.result();
}

Common::Error writeToc(const LdmDisk& disk, SimpleDisk& sectors, std::uint64_t updateSequence) {
  Copies copies(sectors);
  for (std::size_t i = 0; i < tocBlockSectors.size(); ++i) {
    // The places count from the start of the private region. One that a short region doesn't reach
    // is left out, as it would lie outside the database.
    if (tocBlockSectors[i] >= disk.privLen()) continue;
    const std::string name = "TOC " + std::to_string(i);
    copies.change(disk.privStart() + tocBlockSectors[i], disk.heads.toc, name.c_str(),
                  [&](TocBlock& toc) { toc.updateSequence = updateSequence; });
  }
  return copies.result();
}

Common::Error writeKlog(const LdmDisk& disk, SimpleDisk& sectors, std::uint64_t logCommitId) {
  // The log names its predecessor too: 8 is written with 7 before it. The number must be at least
  // 1, or the predecessor wraps around.
  return changeKlog(disk, sectors, Klog::rewritten, logCommitId - 1, logCommitId);
}

Common::Error resetKlog(const LdmDisk& disk, SimpleDisk& sectors) {
  return changeKlog(disk, sectors, Klog::reset, 0, 0);
}

bool isFreeForHeader(std::span<const std::byte> sector) {
  const Common::ByteView bytes(sector);
  if (bytes.at<PrivHead>(0)->signature.text() == "PRIVHEAD") return true;
  // exFAT signs what is blank behind its boot sector.
  auto blank = *bytes.at<Format::MbrSector>(0);
  // Only the copy loses its signature; the caller's sector stays as it is. Whatever else differs
  // from a default sector counts as in use.
  if (blank.isSigned()) blank.bootSignature = 0;
  return blank == Format::MbrSector();
}

Common::Error erasePrivHeads(const LdmDisk& disk, SimpleDisk& sectors) {
  Copies copies(sectors);
  for (const std::uint64_t place : disk.privHeadSectors()) {
    // The whole sector is cleared, signature included, so a second call passes over it. change()
    // wouldn't do here, as it would put a checksum into the empty sector.
    copies.changeSigned<PrivHead>(place, "PRIVHEAD", "PRIVHEAD", [](PrivHead& head) { head = {}; });
  }
  const Common::Error error = copies.result();
  // The disk is synced only after the writes went well; otherwise the first failure is what the
  // caller gets.
  return error.ok() ? sectors.sync() : error;
}

}  // namespace Fdisk::Ldm
