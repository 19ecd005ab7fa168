// Queries about the operation record under the cursor.
#include "engine/queries/queries.h"
#include "engine/query_codes.h"
#include "engine/state/engine_failure.h"
#include "engine/state/engine_state.h"

namespace Ask = EngineQuery;

// 0 means no number, both for a scheme that the snapshot has no entry for and for a stored value
// of noPartitionNumber or above.
static std::uint64_t numberIn(const HolderSnapshot& partition, unsigned scheme) {
  const std::uint32_t number = scheme < partition.numbers.size() ? partition.numbers[scheme] : noPartitionNumber;
  return number < noPartitionNumber ? number : 0;
}

// A set beyond liveLetterSet is read as liveLetterSet, so the index never goes past that entry.
static const HolderSnapshot::Letter& letterOf(const HolderSnapshot& partition, std::uint32_t set) {
  return partition.letters[std::min<std::uint32_t>(set, liveLetterSet)];
}

// A snapshot is always of a partition, so the kind queries have fixed answers. The addresses of
// the extents and of the GPT type point into the snapshot and last only as long as it does, while
// texts go through keepText and stay.
static Answer answerFromSnapshot(const EngineState& state, std::uint32_t code, const HolderSnapshot& partition) {
  using S = const EngineState&;
  using P = const HolderSnapshot&;
  static constexpr QueryRow<S, P> rows[] = {
      {Ask::isPartition, [](S, P) { return 1; }},
      {Ask::isFreeSpace, [](S, P) { return 0; }},
      {Ask::isContainer, [](S, P) { return 0; }},
      {Ask::isRootTable, [](S, P) { return 0; }},
      {Ask::isActive, [](S, P p) { return p.isActive; }},
      {Ask::isPrimary, [](S, P p) { return p.isPrimary; }},
      {Ask::holderDisk, [](S, P p) { return p.disk; }},
      {Ask::firstSector, [](S, P p) { return p.first; }},
      {Ask::sectorCount, [](S, P p) { return p.count; }},
      {Ask::spannedDiskCount, [](S, P p) { return p.extents.size(); }},
      {Ask::spannedDisks, [](S, P p) { return addressOf(p.extents.data()); }},
      {Ask::holderId, [](S, P p) { return p.id; }},
      {Ask::secondId, [](S, P p) { return p.secondId; }},
      {Ask::partitionNumber, [](S, P p) { return numberIn(p, 0); }},
      {Ask::shownNumber, [](S s, P p) { return numberIn(p, s.holderFilter.numberingScheme); }},
      {Ask::entrySlot, [](S, P p) { return p.entrySlot; }},
      {Ask::letter, [](S s, P p) { return letterOf(p, s.holderFilter.letterSet).letter; }},
      {Ask::letterValue, [](S s, P p) { return letterOf(p, s.holderFilter.letterSet).value; }},
      {Ask::deviceName, [](S, P p) { return keepText(p.deviceName); }},
      {Ask::displayName, [](S, P p) { return keepText(p.deviceName); }},
      {Ask::partitionType, [](S, P p) { return p.partitionType; }},
      {Ask::foreignKind, [](S, P p) { return keepText(p.foreignKind); }},
      {Ask::gptType, [](S, P p) { return p.gptType ? addressOf(&*p.gptType) : 0; }},
      {Ask::hiddenValue, [](S, P p) { return p.hiddenValue; }},
  };
  const Answer answer = answerFromTable(rows, code, state, partition);
  // The snapshot's own rows win over the parameters; if neither has the code, the result is
  // nothing and answerQuery sets the error.
  return answer ? answer : answerFromParameters(partition.parameters, code);
}

/// The operation's own locks: records say how many there were in all.
static std::uint64_t countLocks(const EngineState& state, OperationRecords::const_iterator record) {
  // writeLocks is a running total, so totals of 2, 5 and 5 mean 2, 3 and 0 locks. The record must
  // not be the end of the list.
  const std::uint32_t before = record == state.operationRecords.begin() ? 0 : std::prev(record)->writeLocks;
  // The smaller value is subtracted so that the unsigned result can't wrap: a total of 1 after 5
  // gives 0.
  return record->writeLocks - std::min(before, record->writeLocks);
}

Answer answerFromReview(EngineState& state, std::uint32_t code) {
  const auto cursor = state.operationListCursor;
  // This returns a 0 and not an empty answer, so answerQuery stops there and doesn't replace
  // noPartition with unknownCommand.
  if (cursor == state.operationRecords.end()) {
    state.lastError = engineFailure(EngineError::noPartition);
    return 0;
  }
  const OperationRecord& record = *cursor;
  // This and the next two come from the record itself, so they are answered before a snapshot is
  // chosen and work without one.
  if (code == Ask::userValue) return state.operationListShowNew ? record.newUserValue : record.oldUserValue;
  if (code == Ask::volumesLeftUnlocked) return countLocks(state, cursor);
  if (code == Ask::recordValue) return record.value;

  // The third state has no substitute: without it, the remaining codes give 0.
  if (state.operationListShowThird) return record.second ? answerFromSnapshot(state, code, *record.second) : 0;
  const HolderSnapshot* wanted = state.operationListShowNew ? record.after.get() : record.before.get();
  const HolderSnapshot* other = state.operationListShowNew ? record.before.get() : record.after.get();
  // A record may have only one side. If the new state is wanted and there is no after, the before
  // snapshot answers, and the other way round.
  const HolderSnapshot* partition = wanted ? wanted : other;
  return partition ? answerFromSnapshot(state, code, *partition) : 0;
}
