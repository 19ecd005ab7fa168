/*
 * Plans which disks of a group supply room for a new volume, and converts between descriptors,
 * requests and extents. collectGroupFreeSpace sums what is free on each disk, makeRequest picks a
 * strategy for the layout, and build fills the list of requests or fails with noRoomForVolume.
 * Layouts with columns are wrapped in a LayoutedRequest, which repeats the build with other column
 * counts until one fits. Sizes and requests should be read only after build has succeeded, since a
 * failed one may leave some requests behind.
 */
#include "engine/bridge/volume_request.h"

#include <algorithm>
#include <numeric>

#include "common/rounding.h"
#include "engine/backup/backup_descriptions.h"
#include "engine/model/stddisk.h"
#include "fdisk/ldm/database.h"

namespace Fdisk::Old {

// 5000 sectors become 4096 here and 6144 with roundUp. Free room is rounded down, so that no more
// is promised than a disk has.
static std::uint64_t roundDown(std::uint64_t sectors) { return sectors / volumeGranularity * volumeGranularity; }
static std::uint64_t roundUp(std::uint64_t sectors) { return Common::roundUp(sectors, volumeGranularity); }
static Common::Error noRoom(Common::Site site = {}) { return Common::ErrorRecord::create(noRoomForVolume, site); }

// Adds up all pieces. Layouts that store copies or parity override it, because their pieces hold
// more than the volume's size.
std::uint64_t Request::volumeSize() const {
  return std::accumulate(requests_.begin(), requests_.end(), std::uint64_t{0},
                         [](std::uint64_t sum, const LdmOpRequest& request) { return sum + request.size; });
}

// In one piece.

std::uint64_t SimpleRequest::columnSize() const { return keepSizeExact_ ? size_ : roundUp(size_); }

Common::Error SimpleRequest::build() {
  if (!keepSizeExact_) size_ = roundDown(size_);
  const auto isLess = [&](const auto& one, const auto& other) {
    // Orders by free room; between equals the preferred disk counts as larger.
    return std::pair(one.second, one.first == preferredDisk_) < std::pair(other.second, other.first == preferredDisk_);
  };
  const auto largest = std::ranges::max_element(space_, isLess);
  if (largest == space_.end()) return noRoom();
  // If an exact size fits nowhere, the largest free room is tried, now rounded. With 5000 wanted
  // and 4500 at most free, the second pass asks for 4096. Clearing the flag limits this to one
  // repetition.
  if (largest->second < size_ && keepSizeExact_) {
    keepSizeExact_ = false;
    size_ = largest->second;
    return build();
  }
  // A size below one granule has been rounded down to 0 and fails here.
  if (size_ == 0 || largest->second < size_) return noRoom();
  const auto preferred = space_.find(preferredDisk_);
  // The preferred disk wins whenever the size fits on it, even if another has more room.
  const bool isPreferred = preferred != space_.end() && preferred->second >= size_;
  requests_.push_back({isPreferred ? preferredDisk_ : largest->first, size_});
  return {};
}

// In pieces anywhere.

Common::Error SpanedRequest::build() {
  std::uint64_t remaining = size_;
  // Goes from the highest disk number down. For 5000 sectors with 3000 free on disk 2 and 10000 on
  // disk 1, disk 2 gives 2048 and disk 1 gives 4096.
  for (auto disk = space_.rbegin(); disk != space_.rend() && remaining != 0; ++disk) {
    const std::uint64_t piece = std::min(roundUp(remaining), roundDown(disk->second));
    if (piece != 0) requests_.push_back({disk->first, piece});
    // The last piece may be rounded up past what remains; without the min the unsigned value would
    // wrap around.
    remaining -= std::min(piece, remaining);
  }
  // Even a partial result needs at least one piece, so a size of 0 fails too.
  return (remaining == 0 || acceptPartial_) && !requests_.empty() ? Common::Error() : noRoom();
}

// In columns.

std::uint64_t MirrorRequest::columnSize() const { return keepSizeExact_ ? size_ : roundUp(size_); }
// 10000 sectors in 3 columns give 3333, rounded up to 4096. The max avoids a division by zero.
std::uint64_t StripeRequest::columnSize() const { return roundUp(size_ / std::max(columnCount(), 1u)); }
// One column's worth goes to parity: 10000 sectors in 3 columns are divided by 2 and rounded up to
// 6144. The divisor never falls below 1.
std::uint64_t Raid5Request::columnSize() const { return roundUp(size_ / (std::max(columnCount(), 2u) - 1)); }

Common::Error RaidRequest::build() {
  // LayoutedRequest calls this repeatedly, so columns of a failed try have to go.
  requests_.clear();
  const std::uint64_t size = columnSize();
  if (columns_ < minColumnCount() || size == 0) return noRoom();
  DiskSet candidates;
  for (const auto& [disk, free] : space_) {
    // A column can't be split between disks, so only disks with room for a whole one qualify.
    if (free >= size) candidates.insert(disk);
  }
  for (std::uint32_t column = 0; column < columns_; ++column) {
    if (candidates.empty()) return noRoom();
    const auto preferred =
        std::ranges::find_if(preferred_, [&](std::uint32_t disk) { return candidates.contains(disk); });
    // Preferred disks come first, then the lowest number. With 2 and 5 preferred and 1, 3 and 5
    // fitting, two columns go to 5 and 1.
    const std::uint32_t disk = preferred == preferred_.end() ? *candidates.begin() : *preferred;
    // In a mirror each column is a plex of its own; in the other layouts all belong to plex 0.
    requests_.push_back({disk, size, numberPlexes_ ? column : 0});
    // Keeps a second column off the same disk.
    candidates.erase(disk);
  }
  return {};
}

Common::Error LayoutedRequest::build() {
  const std::uint32_t least = minColumnCount(), wanted = std::max(columnCount(), least);
  inner_->setColumnCount(wanted);
  // Must follow setColumnCount: a mirror's maximum is its current count, so a mirror can only
  // shrink.
  const std::uint32_t most = maxColumnCount();
  Common::Error error = inner_->build();
  // Tries counts by their distance from the wanted one, the smaller first. With least 2, wanted 3
  // and most 5 the order is 3, 2, 4, 5. The comparisons add instead of subtracting, so the
  // unsigned values can't wrap.
  for (std::uint32_t distance = 1; error.failed() && (wanted >= least + distance || wanted + distance <= most);
       ++distance) {
    if (wanted >= least + distance) {
      inner_->setColumnCount(wanted - distance);
      error = inner_->build();
    }
    if (error.failed() && wanted + distance <= most) {
      inner_->setColumnCount(wanted + distance);
      error = inner_->build();
    }
  }
  return error;
}

std::unique_ptr<Request> makeRequest(const resizer::PartitionDescriptor& descriptor, const FreeSpace& space,
                                     std::uint64_t size, bool keepSizeExact, bool acceptPartial) {
  DiskSet disks = descriptorDisks(descriptor);
  const auto layouted = [](auto request) { return std::make_unique<LayoutedRequest>(std::move(request)); };
  switch (descriptor.layout) {
    case LdmVolType::SingleExtent:
    case LdmVolType::Simple:
      return std::make_unique<SimpleRequest>(space, size, disks.empty() ? 0 : *disks.begin(), keepSizeExact);
    case LdmVolType::Spanned:
      return std::make_unique<SpanedRequest>(space, size, acceptPartial);
    case LdmVolType::Striped:
      return layouted(std::make_unique<StripeRequest>(space, size, std::move(disks)));
    case LdmVolType::Mirrored:
    case LdmVolType::MirroredStripes:
      return layouted(std::make_unique<MirrorRequest>(space, size, std::move(disks), keepSizeExact));
    case LdmVolType::Raid5:
    case LdmVolType::OlderRaid5:
      return layouted(std::make_unique<Raid5Request>(space, size, std::move(disks)));
    default:
      return nullptr;
  }
}

// Descriptors.

FreeSpace collectGroupFreeSpace(const stddisk& group) {
  FreeSpace space;
  for (const holder* item = group.holders.head; item; item = item->link.next) {
    if (!item->isFreeSpace()) continue;
    // Pieces of one disk are added together, so 1000 and 3000 sectors apart from each other count
    // as 4000.
    for (const VolumeExtent& extent : item->getExtents()) space[extent.diskId] += extent.count;
  }
  return space;
}

DiskSet descriptorDisks(const resizer::PartitionDescriptor& descriptor) {
  DiskSet disks;
  for (const resizer::PlexDescriptor& plex : descriptor.plexes) {
    for (const resizer::PlexDescriptor::Piece& piece : plex.pieces) disks.insert(piece.disk);
  }
  return disks;
}

void describeHolderExtents(const holder& item, resizer::PartitionDescriptor& descriptor) {
  resizer::PlexDescriptor plex{1, {}};
  for (const VolumeExtent& extent : item.getExtents())
    plex.pieces.push_back({extent.first, extent.count, extent.diskId});
  // A holder without usable extents is described by its own first sector and count, on its disk's
  // number or on 0 without a disk.
  if (plex.pieces.empty() || plex.pieces.front().count == 0) {
    plex.pieces = {{item.first, item.count, item.getDisk() ? item.getDisk()->getNumber() : 0}};
  }
  // Saved because the reset below clears the whole descriptor; only the flags survive it.
  const std::uint32_t flags = descriptor.flags;
  descriptor = {};
  descriptor.flags = flags;
  descriptor.layout = LdmVolType::Spanned;
  descriptor.plexes.push_back(std::move(plex));
}

resizer::PartitionDescriptor reduceToSinglePlex(resizer::PartitionDescriptor source) {
  const LdmVolType layout = source.layout;
  // Depends on the order of LdmVolType: whatever compares above Spanned is reduced.
  if (layout <= LdmVolType::Spanned) return source;
  source.layout = LdmVolType::Simple;
  if (source.plexes.empty()) return source;
  // Each plex of a mirror is a full copy, so the first is enough.
  if (layout == LdmVolType::Mirrored || layout == LdmVolType::MirroredStripes) source.plexes.resize(1);
  std::vector<resizer::PlexDescriptor::Piece>& pieces = source.plexes.front().pieces;
  const bool hasParity = layout == LdmVolType::Raid5 || layout == LdmVolType::OlderRaid5;
  // Parity takes one piece's worth of room: three pieces of 4096 hold 8192 sectors of data, which
  // two pieces can take.
  if (hasParity && !pieces.empty()) pieces.pop_back();
  return source;
}

resizer::PartitionDescriptor fallBackToSpanned(resizer::PartitionDescriptor source) {
  source = reduceToSinglePlex(std::move(source));
  // Set here as well because layouts up to Spanned come back unchanged.
  source.layout = LdmVolType::Spanned;
  return source;
}

std::vector<VolumeExtent> requestsToExtents(const std::deque<LdmOpRequest>& requests) {
  std::vector<VolumeExtent> extents;
  for (const LdmOpRequest& request : requests) {
    const auto disk = static_cast<std::uint32_t>(request.disk);
    extents.push_back({disk, disk, request.windowStart, request.size});
  }
  return extents;
}

Common::Error isSingleMemberMirror(const holder* item, bool& answer) {
  constexpr std::uint32_t noHolder = 0x100159;
  // Set before the check, so the answer is defined even when the call fails.
  answer = false;
  if (!item) return Common::ErrorRecord::create(noHolder);
  BackupPartitionDescription description;
  item->describe(description);
  const resizer::PartitionDescriptor& volume = description.volume;
  answer = volume.volumeType == LdmVolType::Mirrored &&
           std::ranges::all_of(volume.plexes, [](const auto& plex) { return plex.pieces.size() == 1; });
  return {};
}

}  // namespace Fdisk::Old
