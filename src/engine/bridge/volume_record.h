// A dynamic volume as the engine and the partitioning core tell each other of it: one that is to be made, or one that
// is there.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "fdisk/core/keys.h"
#include "fdisk/core/locations.h"
#include "fdisk/mapper/mapper_io.h"

class stddisk;

namespace Fdisk::Old {

struct VolumeRecord {
  static constexpr std::uint32_t missingDisk = 0xFFFFFFFF;

  struct Member {
    std::uint32_t column = 0;
    std::uint32_t disk = 0;      // the engine's number
    std::uint64_t identity = 0;  // tells the disk when its number has changed; 0 if nothing does
    std::uint64_t first = 0;
    std::uint64_t count = 0;
    bool isUsable = false;

    bool operator==(const Member&) const = default;
  };
  struct Plex {
    // Of a volume that is there.
    DM::PlexType type{};
    DM::LayoutType layout{};
    std::uint64_t chunkSize = 0;
    std::vector<Member> members;
  };
  /// What only a request has.
  struct Wishes {
    LdmVolType volumeType{};
    std::optional<bool> primary, activeBoot, retaining, forceRaw;
  };

  std::uint64_t volumeSize = 0;
  Common::Guid volumeGuid;
  std::vector<Plex> plexes;
  Wishes wishes;
};

/// Docks give all their disks one identity. The number decides then.
stddisk* findDiskOf(const VolumeRecord::Member& member);

/// Of a request by "VolumeType", "VolumeSize" and "OpRequest". Null when one is missing; throws for one of another
/// type.
std::unique_ptr<VolumeRecord> packVolumeRecord(const Parameters& parameters);
/// The request again, with the numbers that the disks have now. Throws when one of them is gone.
Parameters unpackVolumeRecord(const VolumeRecord& record);
std::unique_ptr<VolumeRecord> volumeRecordFromLocation(const LdmLocation& location);

/// The GUID as everything but the database of dynamic disks writes it.
Common::Guid guidOfDatabase(const LdmLocation::DatabaseGuid& guid);

}  // namespace Fdisk::Old
