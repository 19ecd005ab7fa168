// One disk's copy of its group's database, read into a value.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "fdisk/ldm/errors.h"
#include "fdisk/ldm/layout.h"
#include "fdisk/ldm/records.h"
#include "fdisk/simple_disk.h"

namespace Fdisk::Ldm {

/// What leads to the records on a disk. Places are sectors of the disk.
struct DatabaseHeads {
  PrivHead privHead{};
  std::uint64_t privHeadSector = 0;
  TocBlock toc{};
  std::uint64_t vblkAreaStart = 0, vblkAreaSize = 0, klogStart = 0, klogSize = 0;
  Vmdb vmdb{};  // the first sector of the VBLK area

  /// The slots for records, and those before them. The VMDB may claim more than there are.
  std::uint32_t slotCount() const;
};

struct Database : DatabaseHeads {
  std::vector<std::byte> vblkArea;  // as the last whole store left it
  /// What came between the store of the records and its end. The VMDB that lies on the disk has the stamp and the
  /// number of that store.
  bool isInterrupted = false;
  std::uint64_t stampOnDisk = 0, storeOnDisk = 0;
  /// The numbers of those before that one, if they were cut off, too.
  std::vector<std::uint64_t> formerStores;
  /// Whether the disk took part in this store of its group, or in a later one that was finished.
  bool tookPartIn(std::uint64_t stamp) const { return stampOnDisk == stamp || vmdb.timestamp.value() >= stamp; }

  Records records;
  std::uint32_t dirtyRegionMark = 0;  // the last slot in use
  bool isWhollyUnderstood = true;     // else storing it would erase what isn't

  /// The record of the disk that this copy lies on.
  const Vblk* ownDisk() const { return records.findDiskByGuid(privHead.diskGuid.text()); }
  /// Whether its group, which has these records, has finished the last store that the disk took part in, or one before
  /// others that nobody has finished. The disk may have been cut off there, and have the state from before.
  bool isFinishedIn(const Records& group) const;
  /// Whether it was cut off in the last one that the group has finished with it. If a later store was cut off, too,
  /// only the VMDB still has the number (Target::read in store).
  bool wasCutOffIn(const Records& group) const;
};

/// Reads the header in this sector and its copy at the end of the database. One with a right checksum comes first.
[[nodiscard]] Common::Error ReadPrivHead(SimpleDisk& disk, std::uint64_t sector, DatabaseHeads& heads);
/// Then: chooses the table of contents, as the headers, and reads the VMDB. Its state says whether the records can be
/// trusted.
[[nodiscard]] Common::Error ValidateDatabase(SimpleDisk& disk, DatabaseHeads& heads);
/// Then: the records. Those that an interrupted store was changing are read as they were before.
[[nodiscard]] Common::Error readRecords(SimpleDisk& disk, Database& database);
/// All three.
[[nodiscard]] Common::Error readDatabase(SimpleDisk& disk, std::uint64_t privHeadSector, Database& database);

/// Whether the stretch isn't empty and ends before the limit.
constexpr bool liesWithin(std::uint64_t start, std::uint64_t count, std::uint64_t limit) {
  return count != 0 && start < limit && count <= limit - start;
}

// Sectors of the disk, checked against its size. An unreadable one is an error.
[[nodiscard]] Common::Error readSectors(SimpleDisk& disk, std::uint64_t first, std::span<std::byte> bytes);
[[nodiscard]] Common::Error writeSectors(SimpleDisk& disk, std::uint64_t first, std::span<const std::byte> bytes);

template <class Sector>
std::span<const std::byte> bytesOf(const Sector& sector) {
  return std::as_bytes(std::span(&sector, 1));
}

/// Fails when another signature stands there.
template <class Sector>
[[nodiscard]] Common::Error readSigned(SimpleDisk& disk, std::uint64_t place, std::string_view signature,
                                       Sector& sector) {
  static_assert(sizeof(Sector) == sectorSize);
  if (Common::Error error = readSectors(disk, place, std::as_writable_bytes(std::span(&sector, 1))); error.failed()) {
    return error;
  }
  return sector.signature.text() == signature ? Common::Error() : ldmError(ErrorCode::ldmStructureDamaged);
}

/// Of a PrivHead or a TocBlock.
template <class Sector>
bool hasRightChecksum(const Sector& sector) {
  return sector.checksum.value() == checksumOf(sector);
}

}  // namespace Fdisk::Ldm
