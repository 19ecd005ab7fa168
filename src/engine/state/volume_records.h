// What is known of the file systems on the disks, by the places where they begin. It outlives replays and rescans.
#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <optional>

#include "engine/planning/old_table.h"
#include "resizer/partition_info.h"

class virt_fs;

/// How much is known of a file system. Each state has all that those before it have.
enum class VolumeState {
  recognised = 1,  // by its superblock
  askedOfSystem,   // label and free space are as the system has them now
  read,            // or as the disk has them
  checked
};

struct VolumeRecord {
  PartitionParameters parameters;
  VolumeState state = VolumeState::read;
  std::optional<PartitionParameters> checked;  // what the full check came to, with its error
  bool isFind = false;                         // looked for in a free area, with its old table
  std::optional<OldTable> oldTable;
  Common::WString foreignKind;      // of a partition without a file system of ours
  std::uint64_t changeStamp = 0;    // of the system's volume when it was read
  std::uint64_t capturedStamp = 0;  // another one that the volume had when it was locked; 0: none
  bool wasCheckAsked = false;       // by a refresh
};

enum RefreshFlags : std::uint32_t {
  refreshOfManyVolumes = 1,  // passed on to the error hook
  refreshQuietly = 2,        // without the error hook
  refreshChecksInFull = 8,   // however the engine was started
  refreshChecksAgain = 32    // in full, if an earlier refresh did
};

/// Which partitions a refresh cares for more than for others; see EngineStartFlag.
struct RefreshSelection {
  bool byLevel = false;  // those that have one
  std::uint32_t holderId = 0;
};

class VolumeRecords {
 public:
  VolumeRecords(const std::atomic<std::uint8_t>& cancelFlag, const std::uint32_t& startupFlags)
      : cancelFlag_(cancelFlag), startupFlags_(startupFlags) {}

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
  /// "Btrfs", "LUKS": what a partition holds that has no file system of ours. Empty when nobody knows, or when only its
  /// superblock was read.
  Common::WString foreignKindOf(const holder& partition) const;
  /// Reads the partitions of all disks that aren't known or were written to since, measures the disks that are to be
  /// measured, and reports each.
  void refreshVolumeInformation(RefreshSelection selection = {});
  /// Reads this one, without a report.
  void refreshVolumeInformation(const holder& partition);
  /// What of() answers, with all that a full check of its contents tells, wherever they lie until the commit. The error
  /// is in the record. A file system is checked once, until it is read anew.
  PartitionParameters readPartitionParametersComplete(const holder& partition);
  /// Its first sectors may not show it.
  void noteDamage(const holder& partition, const Common::Error& damage);
  /// Whether refreshVolumeInformation() would read it. Unless it is read whole, its superblock is enough.
  bool findStaleVolumeRecord(const holder& partition, bool readsWhole) const;

  // Flags are RefreshFlags.
  /// Whether it was written to since it was read, or lacks the check that flags and start flags ask for.
  bool isVolumeRecordStale(const holder& partition, std::uint32_t flags) const;
  std::uint32_t countStaleVolumeRecords(const stddisk& disk) const;
  /// Reads and checks one that is stale, as a step of the engine's progress count. Answers what is wrong with it; that
  /// no processor can check it is nothing wrong.
  Common::Error refreshVolumeRecord(const holder& partition, std::uint32_t flags, bool& wasRefreshed);
  /// Notes that the volume that the future's contents come from was written to, if it was; or forgets that.
  void captureChangeStamp(const virt_fs& future, bool isLocking);
  void clearVolumeRecordRefreshFlags();

  void removeVolumeRecordsOverlapping(const stddisk& disk) {
    removeVolumeRecordsOverlapping(disk, 0, ~std::uint64_t{0});
  }
  void removeVolumeRecordsOverlapping(const stddisk& disk, std::uint64_t first, std::uint64_t count);
  void clear() { records_.clear(); }
  std::size_t size() const { return records_.size(); }

 private:
  /// Number of the disk, first sector. Volumes of a disk group lie in no place of its pseudo-disk: their ids stand in.
  using Place = std::pair<std::uint32_t, std::uint64_t>;
  static Place placeOf(const holder& partition);

  const VolumeRecord* recordOf(const holder& partition) const;
  bool needsFullCheck(const VolumeRecord* record, std::uint32_t flags) const;
  void computeVolumeRecord(const holder& partition, bool readsWhole = true);
  PartitionParameters check(const VolumeExtent& place);

  const std::atomic<std::uint8_t>& cancelFlag_;
  const std::uint32_t& startupFlags_;
  std::map<Place, VolumeRecord> records_;
};
