#include "resizer/foreign/lost_boot_record.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "common/byte_view.h"
#include "common/rounding.h"
#include "fdisk/buffer.h"
#include "resizer/fat/layout.h"
#include "resizer/file_finder.h"
#include "resizer/foreign/read_sectors.h"
#include "resizer/foreign/repaired_disk.h"
#include "resizer/framework/boot_record.h"
#include "resizer/recognition.h"

namespace resizer {

namespace {

/// Large volumes are aligned: some tools leave that in front of the tables. In bytes.
constexpr std::uint64_t mostInFront = 4 << 20;

constexpr std::uint64_t exFatCopy = 12;  // of the boot record

/// Media, and marks that no chain has. An exFAT fills whole sectors with 0xFF, which only diskettes have as media.
bool beginsLikeFat32(std::string_view table) {
  constexpr std::string_view marks = "\xFF\xFF\xFF";
  const std::uint8_t media = static_cast<std::uint8_t>(table[0]);
  return media >= 0xF0 && media != 0xFF && table.substr(1, 2) == marks.substr(1) && (table[3] & 0xF) == 0xF &&
         table.substr(4, 3) == marks;
}

/// Whether the boot record, or its copy, has its first table so many sectors behind it. That of an exFAT may begin just
/// like one of a FAT32.
bool leadsToTable(const Fat::BootSector& boot, std::uint64_t distance) {
  constexpr std::size_t tableOfExFat = 80;
  std::uint64_t table = boot.reservedSectors.value(), copy = boot.fat32.backupSector.value();
  if (std::string_view(boot.system.data(), boot.system.size()) == "EXFAT   ") {
    table = Common::ByteView(std::as_bytes(std::span(&boot, 1))).at<Fat::u32>(tableOfExFat)->value();
    copy = exFatCopy;
  }
  return boot.isSigned() && (table == distance || table == distance + copy);
}

/// Whether the boot record in front of a table is still there, or its copy: then it is that of a partition.
bool isTableOfPartition(std::string_view front, std::uint64_t size) {
  for (std::uint64_t place = 0; place < front.size(); place += size) {
    Fat::BootSector boot;
    std::memcpy(&boot, &front[place], sizeof boot);
    if (leadsToTable(boot, (front.size() - place) / size)) return true;
  }
  return false;
}

/// When the volume of one of these types was last used whose boot record lies there; 0: it leads to no files.
std::uint64_t findLastUse(Fdisk::SimpleDisk& disk, std::uint64_t sector, std::uint32_t types) {
  GenericPartitionInfo volume;
  volume.drive = &disk;
  volume.start = sector;
  volume.size = disk.lastSector() + 1 - sector;
  volume.candidates = types;
  const bool hasFiles = ProbePartition(volume).ok() && volume.type != FSType::none && !HasLostItsFolders(volume);
  return hasFiles ? FindLastWrite(volume).value_or(0) : 0;
}

struct FirstTable {
  std::uint64_t sector = 0;  // 0: there is none
  std::vector<std::pair<std::uint64_t, Fat::BootSector>> recordsInFront = {};
};

/// Where the first table of a FAT32 begins that had the whole disk. Behind the start of a living FAT or exFAT, it is
/// that of a partition: formatting one anew may leave the old tables whole. Any other boot record may be older than the
/// FAT32, for not every tool clears what that reserves.
FirstTable findFirstTable(Fdisk::SimpleDisk& disk) {
  constexpr std::uint64_t pieceSize = 64 << 10;  // one large buffer would cost more time than the reading
  constexpr std::uint32_t fatTypes = 1u << FSType::fat16 | 1u << FSType::fat32 | 1u << FSType::exFat;
  constexpr std::size_t mostRecords = 32;  // each costs some reads, and nobody leaves so many
  const std::uint64_t size = disk.sectorSize(), sectors = disk.lastSector() + 1;
  const std::uint64_t end = std::min(mostInFront, sectors * size);
  std::vector<std::pair<std::uint64_t, Fat::BootSector>> records;
  std::string piece;
  for (std::uint64_t place = std::max<std::uint64_t>(4096, size); place < end; place += piece.size()) {
    piece = readSectors(disk, place, std::min(pieceSize, end - place));
    if (piece.empty()) return {};
    for (std::uint64_t offset = 0; offset < piece.size(); offset += size) {
      Fat::BootSector boot;
      std::memcpy(&boot, &piece[offset], sizeof boot);
      const std::uint64_t sector = (place + offset) / size;
      if (boot.isSigned()) {
        if (records.size() == mostRecords || findLastUse(disk, sector, fatTypes) != 0) return {};
        records.emplace_back(sector, boot);
      }
      const auto leadsHere = [&](const auto& record) {
        const std::uint64_t distance = sector - record.first, length = record.second.fat32.tableSectors.value();
        return leadsToTable(record.second, distance) || leadsToTable(record.second, distance - length);
      };
      if (beginsLikeFat32(std::string_view(piece).substr(offset)) && std::ranges::none_of(records, leadsHere))
        return {sector, records};
    }
  }
  return {};
}

struct Fat32Tables {
  std::uint64_t length;  // in sectors
  std::uint8_t count;
  std::uint16_t flags;
  char media;
};

std::string makeFat32Record(const Fdisk::SimpleDisk& disk, std::uint64_t reserved, std::uint64_t cluster,
                            const Fat32Tables& tables) {
  Fat::BootSector boot{};
  boot.jump = 0xEB;
  boot.sectorSize = static_cast<std::uint16_t>(disk.sectorSize());
  boot.clusterSectors = static_cast<std::uint8_t>(cluster);
  boot.reservedSectors = static_cast<std::uint16_t>(reserved);
  boot.tableCount = tables.count;
  boot.media = static_cast<std::uint8_t>(tables.media);
  boot.sectorCount = static_cast<std::uint32_t>(disk.lastSector() + 1);
  boot.fat32.tableSectors = static_cast<std::uint32_t>(tables.length);
  boot.fat32.flags = tables.flags;
  boot.fat32.rootCluster = 2;
  boot.signature = 0xAA55;
  std::string record(disk.sectorSize(), '\0');
  std::memcpy(record.data(), &boot, sizeof boot);
  return record;
}

/// What a FAT32 had in sector 0 that has lost the copy with it, to a bad physical sector or a new GPT. That takes the
/// start of the first table, too, so the second one tells. Else empty.
std::string rebuildFat32(Fdisk::SimpleDisk& disk, std::uint64_t reserved) {
  constexpr std::uint64_t largestCluster = 128, mostRoundedUp = 256;
  constexpr std::uint16_t keepsOnlySecondTable = 0x81;
  const std::uint64_t size = disk.sectorSize(), sectors = disk.lastSector() + 1;
  if (reserved == 0 || reserved >= sectors || sectors > UINT32_MAX) return {};
  for (std::uint64_t cluster = 1; cluster <= largestCluster; cluster *= 2) {
    const std::uint64_t shortest = (sectors - reserved) * 4 / (cluster * size + 8);
    const std::string read = readSectors(disk, (reserved + shortest) * size, mostRoundedUp * size);
    for (std::uint64_t place = 0; place < read.size(); place += size) {
      if (!beginsLikeFat32(std::string_view(read).substr(place))) continue;
      // The first table of a system partition is often there, and the root folders would have the same place.
      const std::uint64_t second = (reserved + shortest) * size + place, distance = std::min(second, mostInFront);
      const std::string front = readSectors(disk, second - distance, distance);
      if (isTableOfPartition(front, size)) break;
      const std::uint64_t length = shortest + place / size;
      return makeFat32Record(disk, reserved, cluster, {length, 2, keepsOnlySecondTable, read[place]});
    }
  }
  return {};
}

/// Neither the parent folder's name, with which all others begin, nor a piece of a table.
bool beginsLikeRootFolder(const std::string& sector) {
  constexpr std::uint8_t caseFlags = Fat::DirectoryEntry::lowerBase | Fat::DirectoryEntry::lowerExtension;
  Fat::DirectoryEntry first;
  if (sector.size() < sizeof first || beginsLikeFat32(sector)) return false;
  std::memcpy(&first, sector.data(), sizeof first);
  return first.name[0] != Fat::DirectoryEntry::end && first.name[0] != '.' && (first.caseFlags & ~caseFlags) == 0;
}

/// The same of one with a single table, which mkfs.fat alone makes: the root folder lies behind that, and so tells how
/// long it is. The smaller the clusters, the longer: none of the places tried first lies behind the right one.
std::string rebuildFat32WithOneTable(Fdisk::SimpleDisk& disk, std::uint64_t reserved) {
  constexpr std::uint64_t largestCluster = 128, entrySize = 4, firstCluster = 2;
  constexpr std::string_view ofMkfs = "\xF8\xFF\xFF\x0F\xFF\xFF\xFF";  // the bitmaps of an ext may begin like others
  const std::uint64_t size = disk.sectorSize(), sectors = disk.lastSector() + 1;
  if (reserved == 0 || reserved >= sectors || sectors > UINT32_MAX) return {};
  if (!readSectors(disk, reserved * size, size).starts_with(ofMkfs) && !holdsOnlyZeros(disk, reserved * size, size))
    return {};
  for (std::uint64_t cluster = largestCluster; cluster != 0; cluster /= 2) {
    const std::uint64_t clusters = (sectors - reserved) * size / (cluster * size + entrySize) + firstCluster;
    const std::uint64_t length = Common::roundUp(Common::divideUp(clusters * entrySize, size), cluster);
    // mkfs.fat leaves out the last piece of a track: the table may be shorter by a cluster.
    for (const std::uint64_t tried : {length - cluster, length}) {
      if (beginsLikeRootFolder(readSectors(disk, (reserved + tried) * size, size)))
        return makeFat32Record(disk, reserved, cluster, {tried, 1, 0, ofMkfs[0]});
    }
  }
  return {};
}

/// Whether the place of a FAT32's first table holds only what may be in one. The folders of a partition may begin
/// exactly where those of the whole disk would, but then its boot record lies in front of them.
bool hasOnlyTableInFront(Fdisk::SimpleDisk& disk, const std::string& firstSector) {
  constexpr std::uint64_t pieceSize = 64 << 10;
  constexpr std::uint32_t usedBits = 0x0FFFFFFF, firstMark = 0x0FFFFFF7;
  Fat::BootSector boot;
  std::memcpy(&boot, firstSector.data(), sizeof boot);
  const std::uint64_t size = disk.sectorSize(), mostClusters = boot.sectorCount.value() / boot.clusterSectors;
  if (mostClusters >= firstMark) return false;  // no FAT32 has so many, and to read their table would take minutes
  const std::uint64_t start = boot.reservedSectors.value() * size, end = start + boot.fat32.tableSectors.value() * size;
  for (std::uint64_t place = start; place < end; place += pieceSize) {
    const std::string piece = readSectors(disk, place, std::min(pieceSize, end - place));
    const Common::ByteView entries(std::as_bytes(std::span(piece)));
    if (piece.empty()) return false;
    for (std::size_t offset = 0; offset < piece.size(); offset += sizeof(std::uint32_t)) {
      const std::uint32_t next = entries.at<Fat::u32>(offset)->value() & usedBits;
      if (next > mostClusters && next < firstMark) return false;
    }
  }
  return true;
}

/// Nothing when its folders are lost, too, or it has no files and doesn't tell when it was used.
std::optional<VolumeWithoutBootRecord> readWith(std::string firstSector, std::uint32_t type, Fdisk::SimpleDisk& disk) {
  const auto repaired = std::make_shared<RepairedDisk>(disk, std::move(firstSector));
  GenericPartitionInfo volume;
  volume.drive = repaired.get();
  volume.size = disk.lastSector() + 1;
  volume.candidates = 1u << type;
  if (ProbePartition(volume).failed() || volume.type != type || HasLostItsFolders(volume)) return std::nullopt;
  const std::uint64_t lastUse = FindLastWrite(volume).value_or(0);
  if (lastUse == 0 && FindFileBirths(volume).value_or(FileBirths()).empty()) return std::nullopt;
  const auto files = std::make_shared<FileFinder>(volume);
  const auto findFileAt = [repaired, files](std::uint64_t sector) { return files->findAt(sector); };
  return VolumeWithoutBootRecord{type, volume.fileSystemSize, lastUse, findFileAt};
}

}  // namespace

bool hasPartitionInTables(const GenericPartitionInfo& whole) {
  constexpr std::size_t tableOfExFat = 80;
  constexpr std::uint64_t firstOnOldDisks = 63;
  constexpr std::uint16_t keepsOneTable = 0x80;
  Fdisk::SimpleDisk& disk = *whole.drive;
  const std::uint64_t size = disk.sectorSize(), mebibyte = (1 << 20) / size;
  const std::string sector = readSectors(disk, 0, size);
  Fat::BootSector boot;
  if (sector.size() < sizeof boot) return false;
  std::memcpy(&boot, sector.data(), sizeof boot);
  std::uint64_t first = boot.reservedSectors.value(), count = 0;
  if (whole.type == FSType::exFat) {
    // Nobody need clear more than the first entries. Where these can't be read, the volume may be in use.
    first = Common::ByteView(std::as_bytes(std::span(sector))).at<Fat::u32>(tableOfExFat)->value();
    Fdisk::AlignedBuffer table(size);
    const bool isRead = first <= disk.lastSector() && disk.readExactly(first, table.data(), 1).ok();
    count = isRead && std::memcmp(table.data(), "\xF8\xFF\xFF\xFF", 4) != 0 ? 1 : 0;
  } else if (whole.type == FSType::fat32 && (boot.fat32.flags.value() & keepsOneTable) == 0) {
    count = boot.tableCount * std::uint64_t{boot.fat32.tableSectors.value()};
  } else if (whole.type == FSType::fat16) {
    count = boot.tableCount * std::uint64_t{boot.shortTableSectors.value()};
  }
  return std::ranges::any_of(std::array{firstOnOldDisks, mebibyte}, [&](std::uint64_t start) {
    if (start < first || start - first >= count || start > disk.lastSector()) return false;
    GenericPartitionInfo volume;
    volume.drive = &disk;
    volume.start = start;
    volume.size = disk.lastSector() + 1 - start;
    volume.candidates = allTypes;
    return ProbePartition(volume).ok() && volume.type != FSType::none && !HasLostItsFolders(volume);
  });
}

std::optional<VolumeWithoutBootRecord> findVolumeWithoutBootRecord(Fdisk::SimpleDisk& disk) {
  constexpr std::uint64_t usualFat32Copy = 6, usualReserved = 32;
  // sfdisk leaves the boot record in sector 0 when it puts a table there. A FAT16 has no other.
  const std::pair<std::uint32_t, std::uint64_t> copies[] = {{FSType::ntfs, disk.lastSector()},
                                                            {FSType::fat32, usualFat32Copy},
                                                            {FSType::exFat, exFatCopy},
                                                            {FSType::fat16, 0}};
  for (const auto& [type, place] : copies) {
    const std::string copy = readSectors(disk, place * disk.sectorSize(), disk.sectorSize());
    BootRecord record;
    if (copy.empty()) continue;
    std::memcpy(&record, copy.data(), sizeof record);
    if (!record.isValid() || record.backupSector(type) != place) continue;
    if (const auto volume = readWith(copy, type, disk)) return volume;
  }
  const bool hasGpt = readSectors(disk, disk.sectorSize(), disk.sectorSize()).starts_with("EFI PART");
  const FirstTable firstTable = findFirstTable(disk);
  // An NTFS in front that is newer has taken the place of the partition which had the table.
  const auto isOfPartition = [&](const VolumeWithoutBootRecord& volume) {
    return volume.lastUse != 0 && std::ranges::any_of(firstTable.recordsInFront, [&](const auto& record) {
             return findLastUse(disk, record.first, 1u << FSType::ntfs) > volume.lastUse;
           });
  };
  // mkfs.fat aligns the first table to clusters of up to 32 KiB. A new GPT takes its start, or whoever fills the disk's
  // with zeros.
  std::vector<std::uint64_t> places;
  for (const std::uint64_t place : {usualReserved, 2 * usualReserved}) {
    if (hasGpt ? place == usualReserved : holdsOnlyZeros(disk, 0, (place + 1) * disk.sectorSize()))
      places.push_back(place);
  }
  places.push_back(firstTable.sector);
  const auto findBy = [&](auto rebuild) -> std::optional<VolumeWithoutBootRecord> {
    for (const std::uint64_t reserved : places) {
      const std::string rebuilt = rebuild(disk, reserved);
      const bool isGuess = !hasGpt && reserved != firstTable.sector;
      if (rebuilt.empty() || (isGuess && !hasOnlyTableInFront(disk, rebuilt))) continue;
      const auto volume = readWith(rebuilt, FSType::fat32, disk);
      if (volume && (reserved != firstTable.sector || !isOfPartition(*volume))) return volume;
    }
    return std::nullopt;
  };
  if (const auto volume = findBy(rebuildFat32)) return volume;
  return holdsOnlyZeros(disk, 0, 4096) ? findBy(rebuildFat32WithOneTable) : std::nullopt;
}

}  // namespace resizer
