// What a commit will do: a record for each operation, with the partitions before and after it.
#pragma once

#include <array>
#include <cstdint>
#include <list>
#include <memory>
#include <optional>
#include <set>
#include <vector>

#include "engine/model/holder.h"
#include "resizer/partition_info.h"

/// A partition as it was when the record was made. The model may have lost or changed it since.
struct HolderSnapshot {
  struct Letter {
    std::uint8_t letter = noLetter;
    std::uint32_t value = 0;
  };

  /// Without parameters nothing is known of the file system.
  HolderSnapshot(const holder& item, const PartitionParameters* known);

  std::uint32_t id, secondId;
  std::uint32_t disk;
  std::uint64_t first, count;
  std::uint32_t entrySlot;
  std::uint32_t hiddenValue;
  std::uint8_t partitionType;  // the entry's, or else the one that fits the file system
  std::optional<Common::Guid> gptType;
  bool isPrimary, isActive;
  std::array<std::uint32_t, 3> numbers;
  std::array<Letter, liveLetterSet + 1> letters;
  std::vector<VolumeExtent> extents;
  Common::WString deviceName;
  PartitionParameters parameters;
  Common::WString foreignKind;  // VolumeRecords::foreignKindOf
};

struct OperationRecord {
  std::uint32_t kind = 0;  // in most cases the command that queued it
  std::unique_ptr<HolderSnapshot> before, after;
  std::unique_ptr<HolderSnapshot> second;  // of a merge
  std::uint64_t duration = 1;              // estimated, in milliseconds; never 0
  /// What it says depends on the kind. Of a deletion: the partition whose copy takes the place.
  std::uint64_t value = 0;
  std::uint64_t oldUserValue = 0, newUserValue = 0;
  std::set<std::uint32_t> disks;  // the numbers of those that it changes beside those of its partitions
  std::uint32_t writeLocks = 0;   // volumes locked for writing when the record was made
  Common::WString title;          // of a caller's own operation
};

using OperationRecords = std::list<OperationRecord>;

/// Adds a record. Amount and value go into the estimate as the kind demands.
OperationRecord& addOperationRecord(OperationRecords& records, std::uint32_t kind,
                                    std::unique_ptr<HolderSnapshot> before, std::unique_ptr<HolderSnapshot> after,
                                    std::uint64_t amount = 0, std::uint64_t value = 0,
                                    std::unique_ptr<HolderSnapshot> second = nullptr);
inline void clearOperationRecords(OperationRecords& records) { records.clear(); }
/// Those that its partitions lie on, and those that it names.
std::set<stddisk*> disksOf(const OperationRecord& record);
