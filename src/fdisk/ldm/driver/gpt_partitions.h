// What the GPT of a dynamic disk holds: Microsoft's reserved partition, from whose end the database is cut, the one of
// the database, and those that cover the volumes. A basic disk has the first of them at most.
#pragma once

#include "fdisk/core/disk.h"
#include "fdisk/core/driver.h"
#include "fdisk/ldm/group/disk.h"

namespace Fdisk::Ldm {

bool HasMsrPartition(std::uint32_t diskId, const PortionMap& portions);
/// 0 when the reserved partition has no room for a database.
std::uint64_t GetMsrEnd(std::uint32_t diskId, const PortionMap& portions);
/// 0 without a partition of the database.
std::uint64_t GetLdmMetadataStart(std::uint32_t diskId, const PortionMap& portions);

/// Makes one in the disk's first free space, else at the end of its last, and answers its place. Where that has room
/// for the database only, it stays free. Throws without a place.
Extent CreateMsrPartition(const Disk& disk, PSDriver& tables);

enum class LdmGptPartition { reserved, metadata, data };
/// In free space. Fails when there is none.
[[nodiscard]] Common::Error CreateLdmGptPartition(PSDriver& tables, std::uint32_t diskId, std::uint64_t start,
                                                  std::uint64_t size, LdmGptPartition kind);

}  // namespace Fdisk::Ldm
