/*
 * Picks drive letters for planned partitions and keeps the computer's set of free letters in step
 * with the plan. For the current partition a letter is chosen, or taken from the replay's record,
 * and then set. For the operation in hand it is only reserved, and each new reservation first
 * undoes the one before.
 */
#include "engine/planning/operation_letters.h"

#include "engine/commands/partition_change.h"
#include "engine/model/computer.h"
#include "engine/model/letters.h"
#include "engine/model/model.h"
#include "engine/model/partition_types.h"
#include "engine/state/engine_state.h"

std::uint8_t chooseLetter(const lu_computer& computer, const LetterWish& wish, std::uint8_t mbrType,
                          std::uint32_t hiddenValue) {
  if (!(computer.capability & managesLetters)) return noLetter;
  // A given wish goes before type and hiding, so even a hidden partition may get a letter that
  // way.
  const bool getsOne = wish.isGiven || (hiddenValue == 0 && partitionTypeGetsDriveLetter(mbrType));
  return getsOne ? findFreeLetter(computer, wish.letter, !wish.isGiven) : noLetter;
}

Common::Error giveLetter(holder& partition, std::uint8_t letter, bool direct) {
  lu_computer* computer = getHolderComputer(&partition);
  if (!computer || !(computer->capability & managesLetters)) return {};
  partition.setPendingLetter(letter, direct);
  if (!direct || !partition.volume) return {};
  bool needsRestart = false;
  Common::Error error = partition.volume->setDriveLetter(letter == noLetter ? 0 : letter, needsRestart);
  // Added to what is there, so that an earlier need to restart isn't forgotten.
  computer->restartRequired |= needsRestart;
  return error;
}

void assignPendingDriveLetter(EngineState& state, bool hasNewEntry) {
  holder* partition = state.currentHolder.get();
  lu_computer* computer = getHolderComputer(partition);
  if (!computer || !(computer->capability & managesLetters)) return;
  std::uint8_t letter = noLetter;
  if (state.directMode && state.runningRecord) {
    letter = state.runningRecord->letter;
    returnHolderLetter(*partition);
  } else {
    LetterWish& wish = planFor(state, *partition).wishes.letter;
    // Changes the wish in the plan itself. A wish for no letter stays as given.
    if (hasNewEntry && isDriveLetter(wish.letter)) wish.isGiven = false;
    // Has to come before the choice, so that the partition's own letter is free for it again.
    returnHolderLetter(*partition);
    letter = chooseLetter(*computer, wish, chooseHolderPartitionType(partition, state.volumeRecords.of(*partition)),
                          partition->getEntryValue());
    // Kept for the commit, which reads it from the record instead of choosing again.
    if (state.isReplaying) state.runningRecord->letter = letter;
  }
  const Common::Error error = giveLetter(*partition, letter, state.directMode);
  returnHolderLetter(*partition);  // takes it
  if (state.lastError.ok()) state.lastError = error;
}

// The operation in hand.

std::uint8_t EngineState::reserveOperationLetters(const stddisk& disk, std::uint8_t mbrType) {
  // Otherwise the letter of the last evaluation would still count as taken in this one.
  releaseOperationLetters();
  lu_computer* computer = disk.getComputer();
  if (!operation || !computer || !(computer->capability & managesLetters)) return noLetter;
  // Those that give way need theirs no longer, and the partition itself may get another one.
  for (const std::uint32_t id :
       {operation->partition, operation->area, operation->absorbsSecond ? operation->second : 0}) {
    const holder* leaving = id ? findHolderById(id) : nullptr;
    // Letters of another computer are no part of the set that is chosen from here.
    if (!leaving || getHolderComputer(leaving) != computer) continue;
    returnHolderLetter(*leaving);
    operation->lettersOfLeaving.push_back(leaving->getLiveLetter());
  }
  const std::uint8_t letter = chooseLetter(*computer, operation->letter, mbrType, operation->hiddenValue);
  operation->reservedLetter = letter;
  operation->reservedLetterComputer = computer->number;
  if (isDriveLetter(letter)) computer->workingFreeLetters &= ~letterBit(letter);
  return letter;
}

void EngineState::releaseReservedLetter() {
  if (operation) toggleReservedLetter(operation->reservedLetter, operation->reservedLetterComputer);
}

void EngineState::releaseOperationLetters() {
  if (!operation) return;
  const std::uint32_t computer = operation->reservedLetterComputer;
  // The list is emptied at once, so that a second release doesn't give the same letters back
  // again.
  for (std::uint8_t letter : std::exchange(operation->lettersOfLeaving, {})) {
    // A fresh copy for each letter: whatever the call does to its argument, the next one still
    // gets the right computer.
    std::uint32_t number = computer;
    toggleReservedLetter(letter, number);
  }
  releaseReservedLetter();
}
