// One disk's copy of its group's database, read into a value. Records name each other by RID.
#pragma once

#include <cstdint>
#include <vector>

#include "fdisk/ldm/layout.h"
#include "fdisk/ldm/vblk.h"
#include "fdisk/simple_disk.h"

namespace Fdisk {

enum class LdmVolType : std::uint32_t {
  Invalid = 0,
  Simple = 2,
  Spanned,
  Striped,
  Mirrored,
  Raid5,
  OlderRaid5,
  MirroredStripes
};

namespace ErrorCode {
inline constexpr std::uint32_t ldmStructureDamaged = 0x109002;
inline constexpr std::uint32_t ldmTransferFailed = 0x109003;
inline constexpr std::uint32_t ldmVersionUnknown = 0x109005;
}  // namespace ErrorCode

namespace Ldm {

struct Database {
  PrivHead privHead{};
  TocBlock toc{};
  std::uint64_t vblkAreaStart = 0, vblkAreaSize = 0, klogStart = 0, klogSize = 0;  // sectors of the disk
  Vmdb vmdb{};
  std::vector<Vblk> records;
  std::uint32_t dirtyRegionMark = 0;  // the last slot in use
  bool isWhollyUnderstood = true;     // else storing it would erase what isn't

  const Vblk* findRecordByRid(std::uint64_t rid) const;
  /// The record of the disk that this copy lies on.
  const Vblk* ownDisk() const;
  /// The plexes of a volume; the sub-disks of a plex or of a disk.
  std::vector<const Vblk*> childrenOf(const Vblk& parent) const;
  /// The volume of a plex, the plex of a sub-disk. Null where that is missing or of another kind.
  const Vblk* parentOf(const Vblk& child) const;
  LdmVolType volumeTypeOf(const Vblk& volume) const;
};

/// Reads the header in this sector and its copy at the end of the database. One with a right checksum comes first.
[[nodiscard]] Common::Error ReadPrivHead(SimpleDisk& disk, std::uint64_t sector, Database& database);
/// Then: chooses the table of contents, and reads the VMDB. Its state says whether the records can be trusted.
[[nodiscard]] Common::Error ValidateDatabase(SimpleDisk& disk, Database& database);
/// Then: the records.
[[nodiscard]] Common::Error readRecords(SimpleDisk& disk, Database& database);
/// All three.
[[nodiscard]] Common::Error readDatabase(SimpleDisk& disk, std::uint64_t privHeadSector, Database& database);

}  // namespace Ldm
}  // namespace Fdisk
