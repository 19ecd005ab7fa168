/*
 * Fills a disk image with a small LDM database in which dynamic volumes can be found. The volumes
 * become linked records, packed into slots behind the VMDB, while PRIVHEAD and TOCBLOCK say where
 * that region lies. The parts fit together because their places come from the same private start
 * and configuration size.
 */
#include "support/dynamic_disk.h"

#include "fdisk/ldm/layout.h"

using namespace Fdisk::Ldm;

namespace {

constexpr std::uint64_t pubStart = 63, configStart = 17, usualConfigSize = 1481, diskRid = 1;
constexpr std::string_view diskGuid = "06495a85-fbfd-11e1-8cf9-52540061f5db";

void put(std::span<char> field, std::string_view text) { std::ranges::copy(text, field.begin()); }

template <class Sector>
void write(DiskImage& disk, std::uint64_t place, const Sector& sector) {
  disk.setSector(place, std::as_bytes(std::span(&sector, 1)));
}

// A record's number is its place in the list, counted from 1. The disk has 1, so the first volume
// gets 2, its plex 3 and its sub-disk 4, and the next volume begins at 5.
std::vector<Vblk> recordsOf(const std::vector<DynamicVolume>& volumes) {
  std::vector<Vblk> records = {{.rid = diskRid, .fields = DiskFields{.DiskGuid = {std::string(diskGuid)}}}};
  for (const DynamicVolume& volume : volumes) {
    const std::uint64_t rid = records.size() + 1;
    // The start counts from the public region, so sector 2048 becomes 1985. One below 63 would
    // wrap around.
    const SubdiskFields subdisk{
        .Start = volume.start - pubStart, .Size = volume.count, .PlexRID = rid + 1, .DiskRID = diskRid};
    records.push_back({.rid = rid, .fields = VolumeFields{.VolSize = volume.size}});
    records.push_back({.rid = rid + 1, .fields = PlexFields{.Layout = volume.layout, .Parent = rid}});
    records.push_back({.rid = rid + 2, .fields = subdisk});
  }
  return records;
}

/// Each takes one block.
void writeRecords(DiskImage& disk, std::uint64_t area, std::vector<Vblk> records) {
  for (std::uint32_t slot = firstVblkIndex; Vblk & record : records) {
    packVblk(record);
    VblkHeader header{};
    put(header.signature, "VBLK");
    header.slot = header.groupNumber = Big32(slot);
    header.blockCount = 1;
    std::memcpy(record.blocks.data(), &header, sizeof header);
    const std::uint64_t place = area + slot * vblkSize / sectorSize;
    // Records can share a sector, so it is read first to keep its other ones.
    std::vector<std::byte> sector = disk.sector(place);
    std::ranges::copy(record.blocks, sector.begin() + slot++ * vblkSize % sectorSize);
    disk.setSector(place, sector);
  }
}

}  // namespace

void writeDynamicDatabase(DiskImage& disk, const std::vector<DynamicVolume>& volumes) {
  const std::uint64_t configSize = std::max<std::uint64_t>(usualConfigSize, volumes.size());
  // Up to 1,481 volumes leave this at 2,048 sectors; 1,500 make it 2,067.
  const std::uint64_t privLen = 2048 - usualConfigSize + configSize, privStart = disk.lastSector() + 1 - privLen;
  PrivHead head{};
  put(head.signature, "PRIVHEAD");
  put(head.diskGuid, diskGuid);
  head.versionMajor = 2;
  head.versionMinor = 12;
  head.pubStart = pubStart;
  head.pubLen = privStart - pubStart;
  head.privStart = privStart;
  head.privLen = privLen;
  // Comes last, as it has to cover the finished fields.
  head.checksum = checksumOf(head);
  for (const std::uint64_t place : {mbrPrivHeadSector, disk.lastSector()}) write(disk, place, head);

  TocBlock toc{};
  put(toc.signature, "TOCBLOCK");
  toc.updateSequence = 1;
  toc.regions = {{{{}, Big64(configStart), Big64(configSize)}, {{}, Big64(configStart + configSize), Big64(224)}}};
  put(toc.regions[0].name, "config");
  put(toc.regions[1].name, "log");
  write(disk, privStart + tocBlockSectors[0], toc);

  Vmdb vmdb{};
  put(vmdb.signature, "VMDB");
  vmdb.lastVblkIndex = static_cast<std::uint32_t>(configSize * sectorSize / vblkSize);
  vmdb.state = Vmdb::consistent;
  vmdb.versionMajor = 4;
  vmdb.versionMinor = 10;
  write(disk, privStart + configStart, vmdb);
  writeRecords(disk, privStart + configStart, recordsOf(volumes));
}
