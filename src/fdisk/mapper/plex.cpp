#include "fdisk/mapper/plex.h"

#include <algorithm>

#include "fdisk/mapper/raid_parity.h"

namespace Fdisk::DM {

Plex::Plex(const NamedVars::VarContainer& properties) {
  switch (properties.getRequired(Keys::plexTypeName)) {
    case PlexType::striped:
      io_ = std::make_unique<Raid0PlexIO>(properties, columns_);
      break;
    case PlexType::simple:
      io_ = std::make_unique<SimplePlexIO>(properties, columns_);
      break;
    case PlexType::raid4:
      io_ = std::make_unique<Raid4PlexIO>(properties, columns_);
      break;
    case PlexType::raid5:
      io_ = std::make_unique<Raid5PlexIO>(properties, columns_);
      break;
  }
}

void SimplePlex::addSubDisk(std::uint32_t column, std::uint64_t diskOffset, std::uint64_t length, std::uint32_t diskId,
                            const Listeners& listeners, bool present) {
  extents_.insert(std::ranges::upper_bound(extents_, column, {}, &ExtentRecord::column),
                  {column, diskOffset, length, diskId, !present});
  if (columns_.contains(column)) return;
  const bool hasParity = plexIo() && plexIo()->plexType() >= PlexType::raid4;
  columns_[column] = std::make_unique<SubDiskUnion>(listeners, extents_, disks_, column, hasParity);
}

}  // namespace Fdisk::DM
