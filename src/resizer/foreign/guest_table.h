// The partitions of a disk image that lies on the disk, such as a virtual machine's. They look like the disk's own.
#pragma once

#include <cstdint>
#include <map>

#include "fdisk/format/mbr.h"

namespace resizer {

/// Start on the disk, and length, of each. mbr: the image's first sector, which lies at first.
std::map<std::uint64_t, std::uint64_t> readGuestTable(Fdisk::SimpleDisk& disk, std::uint64_t first,
                                                      const Fdisk::Format::MbrSector& mbr);

/// Whether the disk has a sound GPT only for a reader with sectors of that size. Some USB cases show a disk with other
/// sectors than it has.
bool hasGptOnlyFor(std::uint32_t sectorSize, Fdisk::SimpleDisk& disk);
/// The same for its MBR, whose entries then lead to volumes or to an extended table.
bool hasMbrOnlyFor(std::uint32_t sectorSize, Fdisk::SimpleDisk& disk);

}  // namespace resizer
