// What a queued operation makes of a partition, settled before anything is written, and how it gets into the table.
#pragma once

#include <cstdint>
#include <optional>

#include "engine/planning/placement.h"
#include "resizer/partition_info.h"

struct PartitionPlan {
  std::uint32_t kind = 0;  // the command that began it

  // Partitions, by their ids; 0: none.
  std::uint32_t partition = 0;  // changes; without one a new one is made
  std::uint32_t made = 0;       // comes of it; 0: not known yet
  std::uint32_t replaced = 0;   // gives its place
  std::uint32_t source = 0;     // gives the contents; without one they are formatted
  std::uint32_t second = 0;     // is merged into the source's
  bool absorbsSecond = false;   // and is gone afterwards

  // The entry. One that stays in its table keeps all that isn't said here.
  Placement placement;
  Common::Guid gptType;  // zero: the one that goes with the type byte
  std::optional<std::uint8_t> slot;
  bool needsItsSlot = true;  // else any other serves when it is taken
  bool isActive = false;
  std::uint8_t hiddenValue = 0;
  bool needsHiding = false;  // else it is visible where its new type or table can't have it hidden
  std::uint8_t copyLetter = 0;
  std::uint8_t letter = noLetter;

  // The contents.
  resizer::DestinationOptions options;  // of type none: the source's sectors as they are
  Common::WString folderName;           // for the second one's files
  bool takesSourcesRole = false;        // a copy that is to serve in its source's stead
};

/// A plan that gives the partition the entry that it has now.
PartitionPlan planOfEntry(const holder& partition);

/// Takes the extended partition out of the model that gives way to the planned primary one, and answers whether there
/// was one. Where a primary partition lies in one already, both stay.
bool dropEmptyExtended(const PartitionPlan& plan);

/// Changes the table, in the model and if direct on the disk. Whenever the power goes, the partition has its old entry
/// or its new one. Answers the partition; null with the reason when the table can't be as planned, or a write failed.
holder* placeOperation(const PartitionPlan& plan, bool direct, Common::Error& reason);
