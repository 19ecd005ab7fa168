// What all changes of a partition have in common: the lock, the notice to the caller, the record for the summary.
#pragma once

#include <cstdint>
#include <memory>

#include "engine/planning/virt_fs.h"
#include "engine/queue/operation_records.h"

struct EngineState;

/// What must be given before a partition changes; each with all before it. The user may go on without a lock, but only
/// what leaves the contents alone is carried out then.
enum class ChangeNeeds { nothing, writableDisk, lockedVolume, ownVolume };

/// One command that changes the current holder. Between begin() and end() it makes the change: in direct mode on the
/// disk, else in the model alone.
class PartitionChange {
 public:
  PartitionChange(EngineState& state, std::uint32_t kind) : state_(state), kind_(kind) {}

  /// Answers false, with the last error set, when the disk can't be written to, the partition isn't given up, or the
  /// command was refused before.
  [[nodiscard]] bool begin(holder& partition, ChangeNeeds needs = ChangeNeeds::ownVolume);
  /// Without a partition there is none any more.
  void end(const holder* partition, std::uint64_t amount = 0, std::uint64_t value = 0);

 private:
  bool isGivenUp(holder& partition, ChangeNeeds needs) const;

  EngineState& state_;
  const std::uint32_t kind_;
  std::unique_ptr<HolderSnapshot> before_;
};

/// Null, with the last error set, when something else is selected.
holder* currentPartition(EngineState& state);

/// The partition's future, to be changed. It begins with what is on the disk.
virt_fs& planFor(EngineState& state, holder& partition);
