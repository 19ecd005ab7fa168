// The operation in hand: a partition that is made, changed or copied, or a lost one that is put back at an exact place.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "common/error.h"
#include "engine/command_codes.h"
#include "engine/planning/kept_layout.h"
#include "engine/planning/new_place.h"
#include "engine/planning/placement.h"
#include "engine/planning/virt_fs.h"
#include "engine/queue/operation_records.h"

struct CommandCall;
struct EngineState;
struct JournalRecord;

enum PlacementMode : std::uint32_t {
  placeNewFileSystem = 0,
  placeWhatIsThere = 1,  // the partition of the file system that begins at the start
  placeRange = 2         // the same; a trial only tells whether start and length fit beside all other partitions
};

struct WantedPlace {
  std::uint32_t disk = 0;
  std::uint64_t start = 0;   // 0: not yet, or wherever there is room
  std::uint64_t length = 0;  // 0: up to the operation itself
  std::optional<bool> isPrimary;
  std::optional<std::uint8_t> slot;
  bool needsItsSlot = true;
  bool isActive = false;
  std::uint32_t sourceSectorSize = 0;  // while the length is the source's own
  AlignmentWish alignment;
};

/// What commands say of the partition: those that set a parameter, and those about its attributes.
struct WantedPartition : WantedPlace, PartitionWishes {
  std::uint8_t hiddenValue = 0;
  bool isHidingGiven = false;  // and not only taken over
  bool isTypeGiven = false;    // if only as the one that fits the file system
  bool changesEntry = false;   // beside the place
};

struct PartitionOperation : WantedPartition {
  std::uint32_t kind = EngineCommand::createPartition;

  std::uint32_t lastQueued = 0;  // the serial number of its newest command in the queue

  // What the caller gave.
  std::uint32_t mode = placeNewFileSystem;
  std::uint32_t partition = 0;  // the id of the one that changes; 0: a new one
  std::uint32_t source = 0;     // the id of the one that is copied
  std::uint32_t area = 0;       // the id of the one whose place it takes
  std::uint32_t second = 0;     // the id of the one that is merged into it
  bool absorbsSecond = false;   // which is gone afterwards
  Common::WString text;         // the name of the folder for its files
  std::optional<WantedPlace> placeBeforeArea;
  LetterWish letterBeforeArea;
  bool flag118 = false;  // kept for the caller
  bool copiesAttributes = false;

  // On a computer that has letters, taken until the next evaluation.
  std::uint8_t reservedLetter = 0;
  std::uint32_t reservedLetterComputer = 0;
  std::vector<std::uint8_t> lettersOfLeaving;  // given back for as long

  // What the last evaluation came to.
  std::uint64_t freeStart = 0, freeCount = 0;
  std::uint64_t minimumSize = 0, maximumSize = 0;
  bool isKindForced = true;  // primary or logical
  std::optional<Placement> placement;
  PartitionParameters found;  // what lies there, with the length that the partition gets
  bool replacesContents() const;

  // Outside trial mode the model shows what it makes, until the next evaluation.
  std::uint32_t made = 0;  // the id of the partition
  bool writesContents = false;
  std::vector<KeptLayout> before;
  std::unique_ptr<HolderSnapshot> partitionBefore, areaBefore, secondBefore;
  JournalRecord* settledBy = nullptr;     // of a replay
  std::vector<JournalRecord*> refusedBy;  // since then
};

/// Ends the one in hand and begins one that puts a partition into free space.
void beginOperation(EngineState& state);
/// Begins one of another kind on the current partition: a change of it, or a copy.
[[nodiscard]] Common::Error beginOperation(EngineState& state, std::uint32_t kind);
/// Of 128 sectors; known may be null.
bool hasLargeClusters(const PartitionParameters* known);
/// Outside trial mode, locks a partition that an operation is about. Fails for one that takes no further operation.
[[nodiscard]] Common::Error takeForOperation(const EngineState& state, holder& partition);
/// What it made stays in the model, and a replay describes it.
void endOperation(EngineState& state);
/// Drops it, and what it made.
void dropOperation(EngineState& state);

/// After every parameter. Before a start is given there is nothing to evaluate for a partition that is looked for.
/// Outside trial mode one that can be put back is, and ends the operation.
[[nodiscard]] Common::Error updateOperation(EngineState& state);

/// Carries out what was said of a lost partition before it could be put back. It is the current one by now.
[[nodiscard]] Common::Error applyWishes(EngineState& state, const PartitionOperation& said);

/// A command that sets one.
void setOperationParameter(EngineState& state, CommandCall& call);
/// Takes commands about a partition that the operation in hand makes or changes, so that all is done in one go. Answers
/// false for all others.
bool changeInHand(EngineState& state, CommandCall& call);
