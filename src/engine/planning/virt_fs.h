// What a partition becomes when the queue is carried out, where that differs from what its disk holds.
#pragma once

#include <boost/smart_ptr/make_shared.hpp>
#include <optional>

#include "engine/model/holder.h"
#include "engine/model/user_holder_data.h"
#include "resizer/partition_info.h"

class VolumeRecords;
struct VolumeRecord;

/// The type of a partition, in the form for each kind of table.
struct EntryType {
  std::uint8_t mbrType = 0;  // 0: as the file system demands
  Common::Guid gptType;      // zero: the one that goes with the type byte
};

/// The drive letter that a caller gave a partition, or that it had.
struct LetterWish {
  std::uint8_t letter = 0;  // 0: none in particular
  bool isGiven = false;     // that one or none
};

/// What a caller said of a partition, and the next operation on it begins with.
struct PartitionWishes : EntryType {
  resizer::DestinationOptions options;
  bool flag111 = false;  // a partition may be longer than FAT16 can fill
  bool flag117 = false;  // the file system is checked in full, however the engine was started
  bool flag133 = false;  // kept for the caller
  std::uint64_t alignmentSectors = 0;
  std::optional<std::uint32_t> alignmentMode;
  LetterWish letter;
  std::uint8_t copyLetter = 0;  // that of the partition whose attributes it copies
};

/// Hangs on partitions of the current layout alone, so that every replay begins without it.
class virt_fs : public user_holder_data, public PartitionParameters {
 public:
  explicit virt_fs(const PartitionParameters& contents) : PartitionParameters(contents) {}
  /// Of a partition that the queue hasn't changed yet; known may be null.
  virt_fs(const holder& partition, const PartitionParameters* known);
  boost::shared_ptr<user_holder_data> clone() const override { return boost::make_shared<virt_fs>(*this); }
  void onVolumeLocking() override;
  void onVolumeUnlocked() override;

  /// Shows the label that the options ask for.
  void applyRequestedLabel();
  /// Takes what was read anew, unless the queue makes something else of it. A label that is queued stays.
  void refreshVirtFsFromVolumeRecord(const VolumeRecord& record);

  PartitionWishes wishes;
  std::optional<VolumeExtent> origin;  // where its contents lie until the commit; none for those that it makes
  bool isAsOnDisk = false;             // but for its label
  bool mayBeLonger = false;            // than calculated: where the clusters begin follows from where they are now
  bool isEmpty = false;                // what lies there is of no use to anybody
  bool refusesOperations = false;      // until the commit
};

/// Empty for a partition that stays as it is.
inline boost::shared_ptr<virt_fs> getHolderVirtFs(const holder& partition) {
  return boost::dynamic_pointer_cast<virt_fs>(partition.getUserData());
}

/// Brings what is known of the partition up to date, and its future with it. Flags are RefreshFlags.
[[nodiscard]] Common::Error refreshVirtFs(VolumeRecords& records, const holder& partition, std::uint32_t flags);

/// Where the partition lies. The volumes of a pseudo-disk lie in no place there: their ids stand in for the first
/// sector.
VolumeExtent originOf(const holder& partition);
/// Sets drive and extent to what lies at an origin. False when that is gone.
[[nodiscard]] bool findOrigin(const VolumeExtent& origin, PartitionParameters& contents);
/// Whether the disk already holds, at the partition's place, what its contents come from.
bool liesAtItsOrigin(const holder& partition);

/// The partition's own type; known may be null.
EntryType takeHolderIdentity(const holder& partition, const PartitionParameters* known);

/// Describes the same bytes at another place, where sectors may be of another size.
void placeSectors(PartitionParameters& contents, stddisk& disk, std::uint64_t first, std::uint64_t count);
