// The numbers of the file systems that the program knows, and what they have in common.
#pragma once

#include <cstdint>

namespace resizer {

/// Shared by the engine's queries, the texts and the detection of systems. A number that no other code asks for
/// may stand in its file system's folder instead.
namespace FSType {
inline constexpr std::uint32_t none = 0;
inline constexpr std::uint32_t reiser4 = 1;
inline constexpr std::uint32_t reiserFs = 2;
inline constexpr std::uint32_t jfs = 3;
inline constexpr std::uint32_t ext4 = 4;
inline constexpr std::uint32_t ext3 = 5;
inline constexpr std::uint32_t ext2 = 6;
inline constexpr std::uint32_t hfsPlus = 7;
inline constexpr std::uint32_t hfsx = 8;
inline constexpr std::uint32_t xfs = 9;
inline constexpr std::uint32_t ntfs = 10;
inline constexpr std::uint32_t refs = 11;
inline constexpr std::uint32_t hpfs = 12;
inline constexpr std::uint32_t fat16 = 13;  // and FAT12
inline constexpr std::uint32_t fat32 = 14;
inline constexpr std::uint32_t exFat = 15;
inline constexpr std::uint32_t linuxSwap = 16;
inline constexpr std::uint32_t lvm = 18;
inline constexpr std::uint32_t oracleAsm = 19;
inline constexpr std::uint32_t vinum = 20;
inline constexpr std::uint32_t count = 32;  // sets of types are the bits of a word
}  // namespace FSType

bool IsFATFamily(std::uint32_t type);
bool IsCommonResizeType(std::uint32_t type);
bool IsLinuxFamily(std::uint32_t type);
bool IsWindowsFamily(std::uint32_t type);
bool IsDetailedType(std::uint32_t type);
bool IsExtFamily(std::uint32_t type);
bool IsFreeSpaceTypeA(std::uint32_t type);
bool IsFreeSpaceTypeB(std::uint32_t type);

/// What the user reads; null for a number that stands for nothing.
const char16_t* nameOfType(std::uint32_t type);
/// The type of its MBR entries, where size and place don't call for another; 0 for none.
std::uint8_t usualMbrType(std::uint32_t type);

/// In characters; 0 for a type without a label.
std::uint32_t MaxLabelLength(std::uint32_t type);
/// In bytes.
std::uint32_t SerialNumberLength(std::uint32_t type);

}  // namespace resizer
