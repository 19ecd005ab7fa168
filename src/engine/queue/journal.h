// The queue: the commands that lead from the saved layouts of the disks to those that the user wants.
#pragma once

#include <cstdint>
#include <list>
#include <memory>
#include <optional>

#include "common/error.h"
#include "engine/planning/placement.h"

struct PartitionPlan;

/// Where the engine's caller stands, by numbers that outlive the objects.
struct CallersPlace {
  std::uint32_t computer = 0, disk = 0;
  std::uint32_t partition = 0;  // its id
  /// Of a free area or a table: its disk and the sector in its middle, for a commit may move its borders a little.
  std::uint32_t diskOfArea = 0;
  std::uint64_t area = 0;

  bool operator==(const CallersPlace&) const = default;
};

struct JournalRecord {
  std::uint32_t code = 0;
  std::uint64_t argument = 0;
  std::uint32_t serial = 0;
  std::shared_ptr<void> owned;     // what the argument points to
  Common::Error answer;            // that its caller got when it was queued
  bool hasEndedOperation = false;  // none was in hand when the next command came
  std::uint32_t nextId = 0;        // after which new partitions got theirs from then on

  std::optional<CallersPlace> calledFrom;  // if the record before doesn't lead there
  CallersPlace place;                      // when the last replay came to it
  CallersPlace placeAfter;

  // How that ended.
  Common::Error refusal;
  bool wasRefused() const { return refusal.failed(); }
  bool isOverruled = false;                   // a later command of the same operation says whether that can be done
  bool wasForOperation = false;               // not for the partition, though it named one
  std::uint32_t partitionAtSector = 0;        // the id of the one that it found there
  std::optional<Placement> placement;         // where it put a partition back
  std::uint32_t putBackId = 0;                // the id that it has got
  std::optional<PartitionParameters> found;   // and what lies there
  std::shared_ptr<const PartitionPlan> plan;  // what it made of another one
  std::uint8_t letter = noLetter;             // that it gave the partition

  std::uint32_t failedPartition = 0;  // the id of the one that its copy of a disk came no further than
};

/// The records before the cursor are applied, the others can be done again. Steps begin with the command beginStep.
class Journal {
 public:
  using Iterator = std::list<JournalRecord>::iterator;

  Journal() = default;
  Journal(const Journal&) = delete;
  Journal& operator=(const Journal&) = delete;

  /// Answers the serial number, which no other record ever gets.
  std::uint32_t appendJournalRecord(std::uint32_t code, std::uint64_t argument, std::shared_ptr<void> owned = {},
                                    Common::Error answer = {}, std::optional<CallersPlace> calledFrom = {});
  /// In front of the record that is being replayed; outside a replay, behind those that are applied.
  std::uint32_t insertJournalRecord(std::uint32_t code, std::uint64_t argument);
  void setInsertionPoint(std::optional<Iterator> record) { insertionPoint_ = record; }
  /// What was taken back can't be done again after this.
  void truncateJournalAtCursor();
  /// The oldest one.
  void removeJournalRecord();
  void clearJournal();

  std::size_t countJournalRecords() const { return records_.size(); }
  bool empty() const { return records_.empty(); }
  Iterator begin() { return records_.begin(); }
  Iterator cursor() { return cursor_; }
  bool isAllApplied() { return cursor_ == records_.end(); }

  /// Where the newest applied step begins, or one that lies so many further back. None when there are fewer.
  std::optional<Iterator> findStepBoundary(std::uint32_t furtherSteps);
  /// Whether nothing is left to do again or, without redo, to take back.
  bool isJournalEndReached(bool redo) { return redo ? isAllApplied() : !findStepBoundary(0); }

  // These move the cursor. Without that many steps back it stays, without that many forward it goes to the end.
  void takeBack(std::uint32_t furtherSteps);
  void takeAllBack() { moveBack(records_.begin()); }
  void doAgain(std::uint32_t furtherSteps);
  void doAllAgain() { cursor_ = records_.end(); }

 private:
  void moveBack(Iterator target);
  /// Takes out what the new record says again of the same partition.
  void dropRepeated(std::uint32_t code);

  std::list<JournalRecord> records_;
  Iterator cursor_ = records_.end();
  std::optional<Iterator> insertionPoint_;
  std::uint32_t lastSerial_ = 0;
};
