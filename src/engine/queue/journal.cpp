/*
 * Keeps the commands in a list and a cursor that parts the applied ones from those to do again.
 * Appending first drops everything behind the cursor, while taking back and doing again only move
 * it. The model isn't rebuilt here, but user operations are undone as the cursor passes back over
 * them, and records are released before they are erased.
 */
#include "engine/queue/journal.h"

#include <algorithm>

#include "engine/command_codes.h"
#include "engine/hooks.h"
#include "engine/user_operation.h"

using Records = std::list<JournalRecord>;

/// Null for other commands, and where the caller gave none.
static UserOperation* userOperationOf(const JournalRecord& record) {
  return record.code == EngineCommand::runUserOperation ? userOperationOf(record.argument) : nullptr;
}

static void release(const JournalRecord& record) {
  if (record.code == EngineCommand::setUserValue) Engine::callReleaseHook(record.serial, record.argument);
  if (UserOperation* operation = userOperationOf(record)) operation->discard();
}

std::uint32_t Journal::appendJournalRecord(std::uint32_t code, std::uint64_t argument, std::shared_ptr<void> owned,
                                           Common::Error answer, std::optional<CallersPlace> calledFrom) {
  // This has to come first: dropRepeated() looks back from the end of the list, and the cursor
  // must stand at the end for the new record to count as applied.
  truncateJournalAtCursor();
  if (answer.ok() && !calledFrom) dropRepeated(code);
  records_.push_back({code, argument, ++lastSerial_, std::move(owned), std::move(answer)});
  records_.back().calledFrom = calledFrom;
  return lastSerial_;
}

std::uint32_t Journal::insertJournalRecord(std::uint32_t code, std::uint64_t argument) {
  // The list puts it in front of the given position, so the cursor and a running replay keep their
  // iterators. What can be done again stays.
  records_.insert(insertionPoint_.value_or(cursor_), {code, argument, ++lastSerial_});
  return lastSerial_;
}

// A partition's label, say, is set once, however often the user changes his mind.
void Journal::dropRepeated(std::uint32_t code) {
  using namespace EngineCommand;
  constexpr std::uint32_t settings[] = {makeActive, requestCheck, setHidden, setLabel, setPartitionType, moveEntry};
  if (std::ranges::find(settings, code) == std::end(settings)) return;

  // Backwards: the partition selected, perhaps a step's begin, the same command, the same partition selected.
  auto record = records_.rbegin();
  const auto isSelection = [&] { return record != records_.rend() && record->code == selectHolderId; };
  if (!isSelection()) return;
  const std::uint64_t partition = record->argument;
  ++record;
  if (record != records_.rend() && record->code == beginStep) ++record;
  // The journal may end with: select 5, set label, begin step, select 5. A new label then removes
  // all but the first selection, which the new command follows directly.
  if (record == records_.rend() || record->code != code || record->calledFrom) return;
  // A reverse iterator's base lies one element behind the one it shows, hence the step back.
  const Iterator repeated = std::prev(record.base());
  ++record;
  if (!isSelection() || record->argument != partition) return;
  cursor_ = repeated;
  truncateJournalAtCursor();
}

void Journal::truncateJournalAtCursor() {
  std::for_each(cursor_, records_.end(), release);
  records_.erase(cursor_, records_.end());
  // The old cursor pointed to an erased record.
  cursor_ = records_.end();
}

void Journal::removeJournalRecord() {
  release(records_.front());
  // Needs at least one record. A cursor on the oldest would be left pointing to a removed element,
  // so it moves on first.
  if (cursor_ == records_.begin()) ++cursor_;
  records_.pop_front();
}

void Journal::clearJournal() {
  cursor_ = records_.begin();
  truncateJournalAtCursor();
}

static bool beginsStep(const JournalRecord& record) { return record.code == EngineCommand::beginStep; }

void Journal::moveBack(Iterator target) {
  // Newest first, so that user operations are undone in the reverse of their order. The target
  // mustn't lie behind the cursor, or the loop would run past the beginning.
  while (cursor_ != target) {
    --cursor_;
    if (UserOperation* operation = userOperationOf(*cursor_)) operation->undo();
  }
}

std::optional<Journal::Iterator> Journal::findStepBoundary(std::uint32_t furtherSteps) {
  for (Iterator record = cursor_; record != records_.begin();) {
    --record;
    // Only a step's beginning lowers the count: 0 finds the newest applied step, 1 the one before
    // it.
    if (beginsStep(*record) && furtherSteps-- == 0) return record;
  }
  return std::nullopt;
}

void Journal::takeBack(std::uint32_t furtherSteps) {
  if (const auto boundary = findStepBoundary(furtherSteps)) moveBack(*boundary);
}

void Journal::doAgain(std::uint32_t furtherSteps) {
  if (isAllApplied()) return;
  do {
    // The search starts behind the cursor because the cursor itself stands on the beginning of the
    // step to be done. It stops at the next step or at the end.
    cursor_ = std::find_if(std::next(cursor_), records_.end(), beginsStep);
  } while (!isAllApplied() && furtherSteps-- != 0);
}
