/*
 * A query is a number, and its answer is one 64-bit value: a count, a flag, a number or an
 * address. answerQuery asks the tables in turn, with the engine's own state first, and the first
 * one that has the code ends the search. What is left goes either to the record in review or to
 * the current holder. A code that none of them takes leaves an error in the state and gives 0, so
 * a 0 alone doesn't tell failure from a plain zero.
 */
#include "engine/queries/queries.h"

#include <algorithm>
#include <set>

#include "engine/backup/backup_loops.h"
#include "engine/command_codes.h"
#include "engine/model/notify.h"
#include "engine/query_codes.h"
#include "engine/state/engine_failure.h"
#include "engine/state/engine_state.h"

namespace Ask = EngineQuery;

// The address outlives the call because a std::set never moves its elements, however many are
// added later, and nothing here erases them. Each text type has a set of its own.
template <class Text>
static std::uint64_t keep(const Text& text) {
  // There are no more of them than disks and partitions.
  static std::set<Text> texts;
  // insert hands back the element already there for a repeated text, so equal texts share one
  // address.
  return text.empty() ? 0 : addressOf(texts.insert(text).first->c_str());
}

std::uint64_t keepText(const Common::WString& text) { return keep(text); }
std::uint64_t keepText(const std::string& text) { return keep(text); }

// The cursor must not be dereferenced at the end of the list, so that position becomes null. No
// error is set.
static const OperationRecord* recordInReview(const EngineState& s) {
  return s.operationListCursor == s.operationRecords.end() ? nullptr : &*s.operationListCursor;
}

// QueryRow turns each result into 64 bits, so a bool becomes 0 or 1. The notify depth is widened
// with its sign first: -1 would go out as 0xFFFFFFFFFFFFFFFF, and the caller has to read it as
// signed.
Answer answerFromState(EngineState& state, std::uint32_t code) {
  static constexpr QueryRow<EngineState&> rows[] = {
      {Ask::computer, [](EngineState& s) { return s.currentComputerNumber; }},
      {Ask::disk, [](EngineState& s) { return s.currentDiskNumber; }},
      {Ask::holder,
       [](EngineState& s) {
         // The caller gets the serial, not an address; 0 stands for no current holder.
         const holder* item = s.currentHolder.get();
         return item ? item->serial : 0;
       }},
      {Ask::generatedGuid, [](EngineState& s) { return addressOf(&s.generatedGuid); }},

      {EngineCommand::setTrialMode, [](EngineState& s) { return s.trialMode; }},
      {EngineCommand::assertUnchanged, [](EngineState& s) { return s.locked; }},
      {EngineCommand::keepVolumesLocked, [](EngineState& s) { return s.keepVolumesLocked; }},
      {EngineCommand::useVolumeRecord, [](EngineState& s) { return s.useVolumeRecord; }},
      {EngineCommand::endNotifyBatch, [](EngineState&) { return getChangeNotifyDepth() >= 0; }},
      {EngineCommand::notifyBatch,
       [](EngineState&) { return static_cast<std::uint64_t>(std::int64_t{getChangeNotifyDepth()}); }},

      {EngineCommand::filterIncludeAll, [](EngineState& s) { return s.holderFilter.includeAll; }},
      {EngineCommand::filterComputer, [](EngineState& s) { return s.holderFilter.computerNumber; }},
      {EngineCommand::filterDescending, [](EngineState& s) { return s.holderFilter.descending; }},
      {EngineCommand::filterDisk, [](EngineState& s) { return s.holderFilter.diskNumber; }},
      {EngineCommand::letterSet, [](EngineState& s) { return s.holderFilter.letterSet; }},
      {EngineCommand::filterSortMode, [](EngineState& s) { return s.holderFilter.sortMode; }},
      {EngineCommand::filterByNumber, [](EngineState& s) { return s.holderFilter.byNumber; }},
      {EngineCommand::numberingScheme, [](EngineState& s) { return s.holderFilter.numberingScheme; }},
      {EngineCommand::filterSkipFreeSpace, [](EngineState& s) { return s.holderFilter.skipFreeSpace; }},

      {EngineCommand::setFlag74, [](EngineState& s) { return s.callerValue(EngineCommand::setFlag74); }},
      {EngineCommand::setFlag79, [](EngineState& s) { return s.callerValue(EngineCommand::setFlag79); }},
      {EngineCommand::setValue149, [](EngineState& s) { return s.callerValue(EngineCommand::setValue149); }},
      {EngineCommand::setBackupSpeed, [](EngineState& s) { return s.callerValue(EngineCommand::setBackupSpeed); }},
      {EngineCommand::setValue188, [](EngineState& s) { return s.callerValue(EngineCommand::setValue188); }},
      {EngineCommand::setValue189, [](EngineState& s) { return s.callerValue(EngineCommand::setValue189); }},
      {EngineCommand::setFlag368, [](EngineState& s) { return s.callerValue(EngineCommand::setFlag368); }},

      {Ask::volumeRecordCount, [](EngineState& s) { return s.volumeRecords.size(); }},
      {Ask::journalLength, [](EngineState& s) { return s.journal.countJournalRecords(); }},
      {Ask::filteredHolderCount, [](EngineState&) { return getFilteredHolderList().size(); }},
      {Ask::savedSettingCount, [](EngineState& s) { return s.savedSettings.size(); }},

      {EngineCommand::setOwnsBuilder, [](EngineState& s) { return s.backup.ownsBuilder; }},
      {Ask::isBackupSelected,
       [](EngineState&) {
         // The search runs anew for each query, and isFound is read only after run().
         LuBackupIsLoop loop;
         loop.run();
         return loop.isFound;
       }},
      {EngineCommand::showBackup, [](EngineState& s) { return s.backup.hasOperations; }},
      {EngineCommand::setBackupSettings, [](EngineState& s) { return addressOf(s.backup.getSettings()); }},

      {EngineCommand::reviewOperations, [](EngineState& s) { return s.operationListMode; }},
      {EngineCommand::showResultState, [](EngineState& s) { return s.operationListShowNew; }},
      {EngineCommand::showThirdState, [](EngineState& s) { return s.operationListShowThird; }},
      {Ask::hasRecord, [](EngineState& s) { return recordInReview(s) != nullptr; }},
      {Ask::recordCount, [](EngineState& s) { return s.operationRecords.size(); }},
      {Ask::recordKind,
       [](EngineState& s) {
         // Without a record this is 0 and lastError stays as it was; hasRecord tells the two cases
         // apart.
         const OperationRecord* record = recordInReview(s);
         return record ? record->kind : 0;
       }},
      {Ask::recordDuration,
       [](EngineState& s) {
         const OperationRecord* record = recordInReview(s);
         return record ? record->duration : 0;
       }},
  };
  // A code without a row gives nothing rather than 0, which is what sends answerQuery on to the
  // next table.
  return answerFromTable(rows, code, state);
}

std::uint64_t answerQuery(EngineState& state, std::uint32_t code) {
  for (const auto& answerFrom : {answerFromState, answerFromNames, answerFromComputer, answerFromDisk}) {
    // The test is whether there is an answer, not whether it is nonzero: a trialMode of 0 ends the
    // search here.
    if (const Answer answer = answerFrom(state, code)) return *answer;
  }
  // These codes give 0 without touching lastError, unlike the refused ones below.
  if (std::ranges::count(Ask::unusedValues, code)) return 0;
  // Only one of the two is asked. During a review, a code that the record can't answer is not
  // looked up in the current holder.
  const Answer answer = state.isInReview() ? answerFromReview(state, code) : lu_api_get_item(state, code);
  if (answer) return *answer;
  // For example, 88 is listed as unsupported and leaves notSupported, while a number found nowhere
  // leaves unknownCommand.
  const bool isKnown = std::ranges::count(Ask::unsupported, code);
  state.lastError = engineFailure(isKnown ? EngineError::notSupported : EngineError::unknownCommand);
  return 0;
}
