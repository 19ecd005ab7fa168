// The sectors of a dynamic volume, wherever its pieces lie.
#pragma once

#include "fdisk/core/locations.h"
#include "fdisk/ldm/driver/dm_volume_builder.h"

namespace Fdisk::DM {

/// What the plexes of a volume are like.
struct PlexShape {
  PlexType type = PlexType::simple;
  LayoutType layout{};
};
PlexShape shapeOf(LdmVolType type);

/// Whether the piece holds what the volume does. A disk with an old database may have missed writes; only a volume
/// without redundancy has no better data.
bool isUsable(const LdmExtentEntry& piece, LdmVolType type);

class LdmSimpleDisk final : public SimpleDisk {
 public:
  /// The stripe size counts sectors. The disks must outlive it; one that isn't among them counts as missing.
  LdmSimpleDisk(const LdmLocation::SubDisks& extents, LdmVolType type, std::uint64_t size, std::uint64_t stripeSize,
                const SectorDisks& disks);

  [[nodiscard]] Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override;
  [[nodiscard]] Common::Error sync() override;

 private:
  std::uint64_t size_;
  std::unique_ptr<CompositeVolumeSpec> plexSet_;  // null for a volume of an unknown type
};

}  // namespace Fdisk::DM
