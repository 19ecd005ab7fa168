#include "fdisk/ldm/database.h"

#include <algorithm>
#include <map>

#include "common/byte_view.h"
#include "fdisk/buffer.h"

namespace Fdisk::Ldm {

namespace {

/// Windows makes 2,048 sectors. This bounds what a damaged header can have us read.
constexpr std::uint64_t largestPrivateRegion = 1 << 16;

Common::Error failure(std::uint32_t code, const char* text, Common::Site site = {}) {
  ldmTrace("%s", text);
  return Common::ErrorRecord::createNarrow(code, text, site);
}

bool liesWithin(std::uint64_t start, std::uint64_t count, std::uint64_t limit) {
  return count != 0 && start < limit && count <= limit - start;
}

Common::Error readSectors(SimpleDisk& disk, std::uint64_t first, std::uint64_t count, AlignedBuffer& buffer) {
  if (disk.sectorSize() != sectorSize || !liesWithin(first, count, disk.lastSector() + 1)) {
    return failure(ErrorCode::ldmStructureDamaged, "Sector outside the disk");
  }
  const Common::Error error = disk.io(IoOp::Read, first, buffer.data(), count);
  return error.ok() ? error : failure(ErrorCode::ldmTransferFailed, "Error read Ldm Disk").setCause(error);
}

template <class Sector>
Common::Error readSigned(SimpleDisk& disk, std::uint64_t place, const char* signature, Sector& sector) {
  AlignedBuffer buffer(sectorSize);
  if (Common::Error error = readSectors(disk, place, 1, buffer); error.failed()) return error;
  sector = *Common::ByteView(buffer.bytes()).at<Sector>(0);
  if (sector.signature.text() == signature) return {};
  return failure(ErrorCode::ldmStructureDamaged, (signature + std::string(" signature failed")).c_str());
}

bool isSound(const PrivHead& head, const SimpleDisk& disk) {
  return liesWithin(head.privStart.value(), head.privLen.value(), disk.lastSector() + 1) &&
         head.privLen.value() <= largestPrivateRegion &&
         liesWithin(head.pubStart.value(), head.pubLen.value(), ~std::uint64_t{0});
}

bool hasRightChecksum(const PrivHead& head) { return head.checksum.value() == checksumOf(head); }

Common::Error chooseToc(SimpleDisk& disk, Database& database) {
  database.toc = {};
  for (const std::uint64_t place : tocBlockSectors) {
    TocBlock toc;
    if (readSigned(disk, database.privHead.privStart.value() + place, "TOCBLOCK", toc).failed()) continue;
    ldmTraceDump("TOC", std::as_bytes(std::span(&toc, 1)));
    ldmTrace("Sequence 2 = %x", static_cast<unsigned>(toc.updateSequence.value()));
    if (toc.updateSequence.value() > database.toc.updateSequence.value()) database.toc = toc;
  }
  if (database.toc.updateSequence.value() != 0) return {};
  return failure(ErrorCode::ldmStructureDamaged, "No primary TOC selected");
}

bool findRegion(const Database& database, std::string_view name, std::uint64_t& start, std::uint64_t& size) {
  for (const TocBlock::Region& region : database.toc.regions) {
    if (!region.name.text().starts_with(name)) continue;
    start = database.privHead.privStart.value() + region.start.value();
    size = region.size.value();
    return liesWithin(region.start.value(), size, database.privHead.privLen.value());
  }
  return false;
}

/// The slots of one record, by their places in it.
using Blocks = std::map<std::uint16_t, Common::ByteView>;

void addRecord(Database& database, const Blocks& blocks, std::map<std::uint64_t, std::size_t>& places) {
  const Common::ByteView first = blocks.begin()->second;
  const std::size_t count = first.at<VblkHeader>(0)->blockCount.value();
  const bool isWhole = blocks.size() == count && blocks.rbegin()->first == count - 1;
  if (isWhole && first.at<RecordHeader>(sizeof(VblkHeader))->status.value() != 0) return;

  Vblk record;
  for (const auto& [number, block] : blocks) {
    record.blocks.insert(record.blocks.end(), block.bytes().begin(), block.bytes().end());
  }
  if (!isWhole || !unpackVblk(record)) {
    database.isWhollyUnderstood = false;
    return;
  }
  // Of two with one RID the later counts.
  const auto [place, isNew] = places.try_emplace(record.rid, database.records.size());
  if (isNew) database.records.emplace_back();
  database.records[place->second] = std::move(record);
}

}  // namespace

const Vblk* Database::findRecordByRid(std::uint64_t rid) const {
  const auto found = std::ranges::find(records, rid, &Vblk::rid);
  return found == records.end() ? nullptr : &*found;
}

const Vblk* Database::ownDisk() const {
  const auto found = std::ranges::find_if(records, [this](const Vblk& record) {
    const auto* disk = record.as<DiskFields>();
    return disk && disk->DiskGuid.text == privHead.diskGuid.text();
  });
  return found == records.end() ? nullptr : &*found;
}

std::vector<const Vblk*> Database::childrenOf(const Vblk& parent) const {
  std::vector<const Vblk*> children;
  for (const Vblk& record : records) {
    const auto* plex = record.as<PlexFields>();
    const auto* subdisk = record.as<SubdiskFields>();
    if ((plex && parent.kind() == VblkKind::Volume && plex->Parent == parent.rid) ||
        (subdisk && parent.kind() == VblkKind::Plex && subdisk->PlexRID == parent.rid) ||
        (subdisk && parent.kind() == VblkKind::Disk && subdisk->DiskRID == parent.rid)) {
      children.push_back(&record);
    }
  }
  return children;
}

const Vblk* Database::parentOf(const Vblk& child) const {
  const auto findOfKind = [this](std::uint64_t rid, VblkKind kind) {
    const Vblk* found = findRecordByRid(rid);
    return found && found->kind() == kind ? found : nullptr;
  };
  if (const auto* plex = child.as<PlexFields>()) return findOfKind(plex->Parent, VblkKind::Volume);
  if (const auto* subdisk = child.as<SubdiskFields>()) return findOfKind(subdisk->PlexRID, VblkKind::Plex);
  return nullptr;
}

LdmVolType Database::volumeTypeOf(const Vblk& volume) const {
  const auto* fields = volume.as<VolumeFields>();
  const std::vector<const Vblk*> plexes = childrenOf(volume);
  if (!fields || plexes.empty()) return LdmVolType::Invalid;
  const bool isMirror = plexes.size() > 1;
  switch (plexes[0]->as<PlexFields>()->Layout) {
    case PlexFields::striped:
      return isMirror ? LdmVolType::MirroredStripes : LdmVolType::Striped;
    case PlexFields::raid:
      if (isMirror) return LdmVolType::Invalid;
      return fields->VolFlags & VolumeFields::olderParityFlag ? LdmVolType::OlderRaid5 : LdmVolType::Raid5;
    case PlexFields::concatenated: {
      if (isMirror) return LdmVolType::Mirrored;
      const std::vector<const Vblk*> subdisks = childrenOf(*plexes[0]);
      const auto diskOf = [](const Vblk* subdisk) { return subdisk->as<SubdiskFields>()->DiskRID; };
      const bool isOnOneDisk = std::ranges::adjacent_find(subdisks, std::not_equal_to(), diskOf) == subdisks.end();
      return isOnOneDisk ? LdmVolType::Simple : LdmVolType::Spanned;
    }
    default:
      return LdmVolType::Invalid;
  }
}

Common::Error ReadPrivHead(SimpleDisk& disk, std::uint64_t sector, Database& database) {
  PrivHead primary, last;
  if (Common::Error error = readSigned(disk, sector, "PRIVHEAD", primary); error.failed()) return error;
  const std::uint64_t end = primary.privStart.value() + primary.privLen.value();
  const bool hasLast = readSigned(disk, end - 1, "PRIVHEAD", last).ok();
  const PrivHead& head = hasLast && (hasRightChecksum(last) || !hasRightChecksum(primary)) ? last : primary;
  if (head.versionMajor.value() != 2 || (head.versionMinor.value() != 11 && head.versionMinor.value() != 12)) {
    return failure(ErrorCode::ldmVersionUnknown, "VERITAS LDM disk");
  }
  if (!isSound(head, disk)) return failure(ErrorCode::ldmStructureDamaged, "ReadPrivHead: regions outside the disk");
  database.privHead = head;
  ldmTrace("ReadPrivHead: success");
  return {};
}

Common::Error ValidateDatabase(SimpleDisk& disk, Database& database) {
  ldmTrace("Validate Database for disk '%s'", std::string(database.privHead.diskGuid.text()).c_str());
  if (Common::Error error = chooseToc(disk, database); error.failed()) return error;
  if (!findRegion(database, "config", database.vblkAreaStart, database.vblkAreaSize) ||
      !findRegion(database, "log", database.klogStart, database.klogSize)) {
    return failure(ErrorCode::ldmStructureDamaged, "Error in primary TOC Block");
  }
  Vmdb& vmdb = database.vmdb;
  if (Common::Error error = readSigned(disk, database.vblkAreaStart, "VMDB", vmdb); error.failed()) {
    return failure(ErrorCode::ldmStructureDamaged, "Error read VMDB").setCause(error);
  }
  if (vmdb.versionMajor.value() != 4 || vmdb.versionMinor.value() != 10) {
    return failure(ErrorCode::ldmVersionUnknown, "VMDB database version mismatch");
  }
  ldmTrace(vmdb.state.value() == Vmdb::consistent ? "Database is valid" : "VMDB is inconsistent");
  return {};
}

Common::Error readRecords(SimpleDisk& disk, Database& database) {
  AlignedBuffer area(database.vblkAreaSize * sectorSize);
  if (Common::Error error = readSectors(disk, database.vblkAreaStart, database.vblkAreaSize, area); error.failed()) {
    return error;
  }
  database.records.clear();
  database.dirtyRegionMark = 0;
  database.isWhollyUnderstood = true;

  const std::uint64_t slots =
      std::min<std::uint64_t>(database.vmdb.lastVblkIndex.value(), database.vblkAreaSize * sectorSize / vblkSize);
  std::map<std::uint32_t, Blocks> groups;
  for (std::uint32_t slot = firstVblkIndex; slot < slots; ++slot) {
    const Common::ByteView block = Common::ByteView(area.bytes()).part(std::uint64_t{slot} * vblkSize, vblkSize);
    const VblkHeader header = *block.at<VblkHeader>(0);
    if (header.signature.text() != "VBLK" || header.blockCount.value() == 0) continue;
    database.dirtyRegionMark = slot;
    const bool isNew = groups[header.groupNumber.value()].try_emplace(header.recordNumber.value(), block).second;
    if (!isNew) database.isWhollyUnderstood = false;
  }
  ldmTrace("Dirty Region Mark = %x", database.dirtyRegionMark);

  std::map<std::uint64_t, std::size_t> places;
  for (const auto& [number, blocks] : groups) addRecord(database, blocks, places);
  return {};
}

Common::Error readDatabase(SimpleDisk& disk, std::uint64_t privHeadSector, Database& database) {
  Common::Error error = ReadPrivHead(disk, privHeadSector, database);
  if (error.ok()) error = ValidateDatabase(disk, database);
  return error.ok() ? readRecords(disk, database) : error;
}

}  // namespace Fdisk::Ldm
