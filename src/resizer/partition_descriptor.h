// What the disk model tells of a partition or of a dynamic volume, for whoever makes another like it.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "common/guid.h"

namespace Fdisk {
enum class LdmVolType : std::uint32_t;
}

namespace resizer {

/// One whole copy of a dynamic volume's data.
struct PlexDescriptor {
  struct Piece {
    std::uint64_t first = 0;
    std::uint64_t count = 0;
    std::uint32_t disk = 0;  // the model's number

    bool operator==(const Piece&) const = default;
  };
  std::uint32_t number = 0;
  std::vector<Piece> pieces;

  bool operator==(const PlexDescriptor&) const = default;
};

struct PartitionDescriptor {
  enum Flags : std::uint32_t { describesGpt = 8, describesVolume = 0x10, describesOtherVolume = 0x20 };

  bool describesPlexes() const { return flags & (describesVolume | describesOtherVolume); }

  std::uint32_t flags = 0;
  bool isActive = false;
  bool isPrimary = false;
  std::array<std::uint32_t, 3> numbers{};
  Common::Guid volumeGuid;
  Common::Guid typeGuid;

  // Of a dynamic volume.
  Fdisk::LdmVolType volumeType{};
  std::uint32_t volumeState = 0;
  std::uint32_t volumeFlags = 0;
  Fdisk::LdmVolType layout{};  // what another one like it is to be
  std::vector<PlexDescriptor> plexes;
};

}  // namespace resizer
