// The programs that a BIOS starts from a disk's or a volume's first sectors. The build assembles them from this folder.
#pragma once

#include <cstdint>
#include <span>

namespace resizer {

/// The first 426 bytes of sector 0. Starts the active partition.
extern const std::span<const std::uint8_t> mbrBootProgram;

// Each starts BOOTMGR from its volume's root folder. The volume's parameters are to be put in: they lie between the
// jump, in the first three bytes, and the place where it leads.
extern const std::span<const std::uint8_t> fat16BootImage;  // FAT12 too
extern const std::span<const std::uint8_t> fat32BootImage;
extern const std::span<const std::uint8_t> ntfsBootImage;  // 4,037 bytes

/// The same on FAT for the maker's own loader. The first variant has the file's name at byte 440, the others at 477.
inline constexpr unsigned ownLoaderVariants = 3;
std::span<const std::uint8_t> ownLoaderBootImage(bool isFat32, unsigned variant);

/// The boot sector of the maker's own loader where that lies in an image file. Its fields are yet to be patched in.
extern const std::span<const std::uint8_t> makerLoaderBootSector;

/// Lays one of these over the first sectors of a volume, which must hold it. The parameters stay.
void putBootImage(std::span<const std::uint8_t> image, std::span<std::byte> sectors);

}  // namespace resizer
