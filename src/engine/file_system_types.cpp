/*
 * Decides which file system belongs to an MBR partition type byte, and whether a given pair of the
 * two is acceptable. Both lookups answer "none" or false until registerFileSystems has run, so it
 * has to come first.
 */
#include "engine/file_system_types.h"

#include <algorithm>
#include <iterator>

#include "engine/model/partition_types.h"
#include "resizer/fs_type.h"

namespace FSType = resizer::FSType;

static bool fileSystemSupport = false;

void registerFileSystems() { fileSystemSupport = true; }

std::uint32_t mbrTypeToFileSystemKind(std::uint8_t type) {
  if (!fileSystemSupport) return FSType::none;
  switch (type) {
    case 0x01:
    case 0x04:
    case 0x06:
    case 0x0E:
    case 0x12:
      return FSType::fat16;
    case 0x07:
      return FSType::ntfs;
    case 0x0B:
    case 0x0C:
    case 0xBC:
    case 0xEF:
      return FSType::fat32;
    case 0x82:
      return FSType::linuxSwap;
    case 0x83:
      return FSType::ext2;
    case 0xAF:
      return FSType::hfsPlus;
    default:
      return FSType::none;
  }
}

bool mbrTypeMatchesFileSystemKind(std::uint32_t kind, std::uint8_t type) {
  if (!fileSystemSupport) return false;
  const auto isOneOf = [type](std::initializer_list<std::uint8_t> types) {
    return std::ranges::find(types, type) != types.end();
  };
  switch (kind) {
    case FSType::none:
      return isOneOf({0x00, 0x05, 0x0F, 0x42, 0x44, 0x54, 0x55, 0xBB, 0xEE});
    case FSType::fat16:
      // Looser than the lookup above: 0xEF maps to fat32 there, yet is accepted here for fat16 as
      // well.
      return isOneOf({0x01, 0x04, 0x06, 0x0E, 0xEF});
    case FSType::fat32:
      return isOneOf({0x0B, 0x0C, 0xBC, 0xEF});
    default:
      // Other kinds have to map back to exactly this type. Type 0 is shut out first, so a kind
      // that maps to 0 doesn't match an empty entry.
      return type != 0 && type == fileSystemKindToMbrType(static_cast<std::int32_t>(kind), false, 0, 0);
  }
}

bool hasFileSystemDriverKind(std::uint32_t kind) {
  constexpr std::uint32_t withDriver[] = {FSType::ext4, FSType::ext3,  FSType::ext2, FSType::ntfs,
                                          FSType::refs, FSType::fat16, FSType::fat32};
  return std::ranges::count(withDriver, kind) != 0;
}
