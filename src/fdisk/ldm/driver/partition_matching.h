// Which partition lies where a dynamic volume does, and whether a disk's partitions leave room for a database.
#pragma once

#include "fdisk/core/disk.h"
#include "fdisk/core/locations.h"
#include "fdisk/format/mbr.h"
#include "fdisk/ldm/group/group.h"

namespace Fdisk::Ldm {

inline constexpr std::uint64_t databaseSectors = 2048;
inline constexpr std::uint32_t dynamicType = Format::MbrEntry::dynamicType;

/// For partitions that have other types than Windows' own, so that other systems start from them, and for those of
/// their makers.
bool isOemType(std::uint32_t type);

// These look in the layer below. A volume has a partition if its first piece takes all of one: an MBR entry of the
// dynamic type, or one of a GPT. Null without one.
const PSPortion* findPartitionOfVolume(const LdmDiskGroup& group, const Vblk& volume, const PortionMap& portions,
                                       bool inMbr, bool inGpt);
const PSPortion* findPartitionOfSimpleVolume(const LdmDiskGroup& group, const Vblk& volume, const PortionMap& portions);
const Vblk* findVolumeOfPartition(const LdmDiskGroup& group, const PSPortion& partition, const PortionMap& portions);

/// Fails when a partition of the MBR disk reaches behind the limit.
[[nodiscard]] Common::Error checkMbrToLdmConversion(std::uint32_t diskId, std::uint64_t limit,
                                                    const PortionMap& portions);
/// The first sector of the database that ends with the last whole track. Throws for a disk that is smaller.
std::uint64_t databaseStartForConversion(const Disk& disk);

/// What is asked of a portion of a GPT. Zeros ask nothing.
struct GptCriteria {
  enum Test : std::uint8_t {
    startsBefore = 0x01,
    startsBehind = 0x02,
    hasSize = 0x04,
    isSmaller = 0x08,
    isLarger = 0x10,
    hasType = 0x20,
    isFree = 0x40,
    isPartition = 0x80
  };
  Common::Guid type;
  std::uint64_t sector = 0;
  std::uint64_t size = 0;
  std::uint32_t tests = 0;
};
/// The first of the disk that passes all tests, in the order of their ids, or null.
const PSPortion* findGptPortion(std::uint32_t diskId, const PortionMap& portions, const GptCriteria& criteria);

}  // namespace Fdisk::Ldm
