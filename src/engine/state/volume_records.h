// What is known of the file systems on the disks, by the places where they begin. It outlives replays and rescans.
#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <optional>

#include "engine/planning/old_table.h"
#include "resizer/partition_info.h"

struct VolumeRecord {
  PartitionParameters parameters;
  std::optional<PartitionParameters> checked;  // what the full check came to, with its error
  bool isFind = false;                         // looked for in a free area, with its old table
  std::optional<OldTable> oldTable;
  Common::WString foreignKind;    // of a partition without a file system of ours
  std::uint64_t changeStamp = 0;  // of the system's volume when it was read
};

class VolumeRecords {
 public:
  explicit VolumeRecords(const std::atomic<std::uint8_t>& cancelFlag) : cancelFlag_(cancelFlag) {}

  /// The file system that begins at a sector of a free area and has that much room. Null when there is none, or when
  /// the error says why that can't be known. The disk is read only for a place that isn't known yet.
  const VolumeRecord* getVolumeRecord(stddisk& disk, std::uint64_t start, std::uint64_t room, Common::Error& error);
  /// Null for a place that getVolumeRecord() didn't come to.
  const VolumeRecord* known(const stddisk& disk, std::uint64_t start) const;
  /// Where the next file system begins that getVolumeRecord() came to, or its old table; past the disk's end when there
  /// is none.
  std::uint64_t nextOccupied(const stddisk& disk, std::uint64_t from) const;
  /// Fails unless the disk still holds what is known, as far as it tells volumes apart.
  [[nodiscard]] Common::Error confirm(const PartitionParameters& known) const;

  /// What is known of a partition, or what it becomes if that is another; null before refreshVolumeInformation() came
  /// to it.
  const PartitionParameters* of(const holder& partition) const;
  /// "Btrfs", "LUKS": what a partition holds that has no file system of ours. Empty when nobody knows.
  Common::WString foreignKindOf(const holder& partition) const;
  /// Reads the partitions of all disks that aren't known or were written to since, and reports each.
  void refreshVolumeInformation();
  void refreshVolumeInformation(const holder& partition);
  /// What of() answers, with all that a full check of its contents tells, wherever they lie until the commit. The error
  /// is in the record. A file system is checked once, until it is read anew.
  PartitionParameters readPartitionParametersComplete(const holder& partition);
  /// Its first sectors may not show it.
  void noteDamage(const holder& partition, const Common::Error& damage);
  /// Whether refreshVolumeInformation() would read it.
  bool isVolumeRecordStale(const holder& partition) const;

  void removeVolumeRecordsOverlapping(const stddisk& disk) {
    removeVolumeRecordsOverlapping(disk, 0, ~std::uint64_t{0});
  }
  void removeVolumeRecordsOverlapping(const stddisk& disk, std::uint64_t first, std::uint64_t count);
  void clear() { records_.clear(); }
  std::size_t size() const { return records_.size(); }

 private:
  using Place = std::pair<std::uint32_t, std::uint64_t>;  // number of the disk, first sector

  void computeVolumeRecord(const holder& partition);
  PartitionParameters check(const VolumeExtent& place);

  const std::atomic<std::uint8_t>& cancelFlag_;
  std::map<Place, VolumeRecord> records_;
};
