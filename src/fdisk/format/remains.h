// What a sector is that no table leads to any more: part of a table, of a boot loader, or somebody's data.
#pragma once

#include <cstddef>
#include <span>

#include "fdisk/format/mbr.h"

namespace Fdisk::Format {

bool isZero(std::span<const std::byte> bytes);

/// Boot records of file systems are signed like a table, but have code or text where it has the entries.
bool looksLikeTable(const MbrSector& sector);
bool hasEntries(const MbrSector& sector);
bool isBootRecord(const MbrSector& sector);
/// Of a table without entries, which would go on passing for the file system that it was put over.
void dropBootRecord(MbrSector& sector);

/// Whether it has code that starts a computer. Some programs leave the old bytes of a sector in front of a table: not
/// all that isn't zero is code.
bool hasBootCode(const MbrSector& sector);
bool hasGrubCode(const MbrSector& sector);
/// Whether the code may be the loader of a file system that leaves sector 0 to it. Those who make one clear the disk's
/// signature, and those who make a table set it.
bool mayStartVolume(const MbrSector& sector);
/// Whether a table is that of a whole disk. One of an extended partition has no signature, one data entry and
/// mostly no code.
bool isTableOfDisk(const MbrSector& sector);

/// Whether the sector is the first one of the image that GRUB keeps behind the MBR.
bool beginsLoaderImage(std::span<const std::byte> sector);
/// The first sector behind that image; 0 without one, or where sector 0 doesn't start it any more.
[[nodiscard]] Common::Error findEndOfLoaderImage(SimpleDisk& disk, std::uint64_t& end);

/// Whether zeros or entries stand where an MBR has them, be the sector signed or not.
bool hasOnlyEntries(const MbrSector& sector);
/// Whether the bytes are zeros, or headers and entries of a GPT, whole or wiped.
bool areRemainsOfGpt(std::span<const std::byte> bytes);

}  // namespace Fdisk::Format
