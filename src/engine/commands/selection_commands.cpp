// Commands that open computers and select what others are about.
#include <algorithm>

#include "engine/command_codes.h"
#include "engine/commands/commands.h"
#include "engine/emulated/emulation_source.h"
#include "engine/lu_api.h"
#include "engine/model/computer.h"
#include "engine/model/holder_enumerator.h"
#include "engine/model/model.h"
#include "engine/queries/identifiers.h"
#include "engine/state/engine_failure.h"
#include "engine/state/engine_model.h"
#include "engine/state/engine_state.h"

namespace Code = EngineCommand;

static void selectOpened(EngineState& state, CommandCall& call, const lu_computer* computer) {
  state.selectComputer(computer);
  state.lastError = computer ? computer->getError() : engineFailure(EngineError::noComputer);
  call.code = Code::selectComputer;
  call.argument = state.currentComputerNumber;
}

static stddisk* selectedDisk(const EngineState& state) { return findDiskByNumber(state.currentDiskNumber); }
static lu_computer* currentComputer(const EngineState& state) {
  return findComputerByNumber(state.currentComputerNumber);
}

// Archives. Each of their pits has disks of its own.

static bool isArchiveSelected(EngineState& state) {
  if (isArchiveComputer(currentComputer(state))) return true;
  state.lastError = engineFailure(EngineError::noComputer);
  return false;
}

static void selectArchivePit(EngineState& state, CommandCall& call) {
  if (isArchiveSelected(state)) state.archivePit = call.number();
}

/// The first one that is newer than the current one.
static void selectNextArchivePit(EngineState& state, CommandCall&) {
  const std::uint32_t current = std::exchange(state.archivePit, noArchivePit);
  if (!isArchiveSelected(state)) return;
  for (const stddisk* disk = currentComputer(state)->firstDisk; disk; disk = disk->next) {
    const std::uint32_t pit = getArchPitIndex(*disk);
    if (current != noArchivePit && pit <= current) continue;
    state.archivePit = pit;
    return;
  }
}

static void selectArchivePitById(EngineState& state, CommandCall& call) {
  std::uint32_t pit = noArchivePit;
  const auto* id = reinterpret_cast<const Common::Guid*>(call.argument);
  if (!id || !findArchivePitIndexById(*currentComputer(state), *id, pit) || pit == noArchivePit) {
    state.lastError = engineFailure(EngineError::noComputer);
    return;
  }
  state.archivePit = pit;
  call.code = Code::selectArchivePit;
  call.argument = pit;
}

static void setArchiveValue(EngineState& state, CommandCall& call) {
  if (!isArchiveSelected(state) || !call.flag()) return;
  for (stddisk* disk = currentComputer(state)->firstDisk; disk; disk = disk->next) {
    static_cast<archive_disk*>(disk)->value = call.number();
  }
}

/// Of another pit than the selected one.
static bool isHidden(const EngineState& state, const stddisk* disk) {
  return disk && isArchiveDisk(disk) && !ArchPitIndexDiskFilter(state.archivePit).accept(*disk);
}

// Disks.

static void selectFoundDisk(EngineState& state, CommandCall& call, const stddisk* disk) {
  state.selectDisk(disk);
  call.code = Code::selectDisk;
  call.argument = state.currentDiskNumber;
}

static void selectNextDisk(EngineState& state, CommandCall& call) {
  const std::uint32_t number = call.flag() ? state.holderFilter.computerNumber : state.currentComputerNumber;
  const lu_computer* computer = findComputerByNumber(number);
  stddisk* disk = selectedDisk(state);
  do {
    if (!computer) {
      disk = nextDisk(disk);
    } else {
      disk = disk && disk->getComputer() == computer ? disk->next : computer->firstDisk;
    }
  } while (isHidden(state, disk));
  state.selectDisk(disk);
}

static void selectNextDiskOfAll(EngineState& state, CommandCall&) {
  stddisk* disk = nextDisk(selectedDisk(state));
  while (isHidden(state, disk)) disk = nextDisk(disk);
  state.selectDisk(disk);
}

template <class Accepts>
static stddisk* findDiskOfComputer(const EngineState& state, Accepts accepts) {
  stddisk* disk = currentComputer(state)->firstDisk;
  while (disk && !accepts(*disk)) disk = disk->next;
  return disk;
}

// Holders. The queue names partitions by their ids, which every replay gives them again.

static void selectFoundHolder(EngineState& state, CommandCall& call, const holder* item) {
  state.selectHolder(item);
  call.code = Code::selectHolderId;
  call.argument = item ? item->getId() : 0;
}

static void selectByHolderId(EngineState& state, CommandCall& call) {
  std::uint32_t id = call.number();
  if (id == Code::holderOfOperation) {
    id = !state.operation ? 0 : state.operation->made ? state.operation->made : state.operation->partition;
  }
  state.selectHolder(findHolderById(id));
}

static const holder* referredHolder(const CommandCall& call) {
  auto* reference = reinterpret_cast<file_object*>(call.argument);
  return reference ? resolveHolderReference(*reference) : nullptr;
}

static void selectByPartitionNumber(EngineState& state, CommandCall& call) {
  const stddisk* disk = selectedDisk(state);
  const holder* item = call.number() && disk ? disk->holders.head : nullptr;
  while (item && item->getNumber(0) != call.number()) item = item->link.next;
  if (item) return selectFoundHolder(state, call, item);
  state.selectHolder(nullptr);
}

static void selectNextOnDisk(EngineState& state, CommandCall&) {
  const stddisk* disk = selectedDisk(state);
  if (const holder* item = state.currentHolder.get()) {
    state.currentHolder = item->link.next;
  } else if (disk) {
    state.currentHolder = disk->holders.head;
  } else {
    state.lastError = engineFailure(EngineError::noDisk);
  }
}

static void selectNextUsedOnDisk(EngineState& state, CommandCall&) {
  const holder* current = state.currentHolder.get();
  stddisk* disk = current ? current->getDisk() : selectedDisk(state);
  if (!disk) {
    state.lastError = engineFailure(EngineError::noDisk);
    return;
  }
  // Free areas, the volumes of disk groups and the partitions of archives lie in no layout.
  if (!disk->getRootHolder() || (current && current->isFreeSpace())) {
    const holder* next = current ? current->link.next : disk->holders.head;
    while (next && next->isFreeSpace()) next = next->link.next;
    state.currentHolder = next;
    return;
  }
  HolderEnumerator walk(*disk, walkOnly);
  bool isPast = !current;
  while (walk.next()) {
    if (isPast) break;
    isPast = walk.current() == current;
  }
  state.currentHolder = walk.current();
}

static void selectNextHolder(EngineState& state, CommandCall&) {
  holder* item = nextHolder(state.currentHolder.get());
  while (item && isHidden(state, item->getDisk())) item = nextHolder(item);
  state.selectHolder(item);
}

static void selectNextFiltered(EngineState& state, CommandCall&) {
  const std::vector<holder*>& list = getFilteredHolderList();
  auto next = list.begin();
  if (holder* current = state.currentHolder.get()) {
    next = std::ranges::find(list, current);
    if (next != list.end()) ++next;
  }
  while (next != list.end() && isHidden(state, (*next)->getDisk())) ++next;
  state.selectHolder(next == list.end() ? nullptr : *next);
}

static void selectAtSector(EngineState& state, CommandCall& call) {
  if (!state.trialMode) endOperation(state);
  const stddisk* disk = selectedDisk(state);
  if (!disk) {
    state.selectHolder(nullptr);  // what comes next isn't meant for the one before
    state.lastError = engineFailure(EngineError::noDisk);
    return;
  }
  const holder* item = disk->holders.head;
  while (item && !rangesOverlap(item->first, item->count, call.argument, 1)) item = item->link.next;
  if (JournalRecord* record = state.runningRecord; record && record->code == call.code) {
    if (state.isReplaying) record->partitionAtSector = item && item->isPartition() ? item->getId() : 0;
    // A volume that the commit has moved may begin a little later than it was planned to.
    if (state.directMode && record->partitionAtSector) item = findHolderById(record->partitionAtSector);
  }
  state.selectHolder(item);
}

static void selectEntryOfTable(EngineState& state, CommandCall& call) {
  holder* item = state.currentHolder.get();
  auto* table = dynamic_cast<MbrTableHolder*>(item->isContainer() ? item : item->parent);
  if (!table || call.argument >= table->getEntries().size()) {
    state.selectHolder(nullptr);
    state.lastError = engineFailure(EngineError::noPartition);
    return;
  }
  const MbrTableHolder::Entry& entry = table->getEntries()[call.argument];
  state.selectHolder(entry.table ? entry.table.get() : entry.partition.get());
}

// By identifiers. The queue names what they led to, for the disks may not always answer to them in the same way.

/// The object is selected all the same.
template <class T>
static void reportDoubts(EngineState& state, const Identified<T>& found, std::uint32_t missing) {
  std::uint32_t error = 0;
  if (!found.object) {
    error = missing;
  } else if (found.hasMore) {
    error = found.isUncertain ? EngineError::identifierGoesOnUncertain : EngineError::identifierGoesOn;
  } else if (found.isUncertain) {
    error = EngineError::identifierUncertain;
  }
  if (error) state.lastError = engineFailure(error);
}

static const char16_t* textOf(const CommandCall& call) { return reinterpret_cast<const char16_t*>(call.argument); }

static void selectComputerById(EngineState& state, CommandCall& call) {
  const bool hadComputer = currentComputer(state);
  const auto found = findComputerById(currentComputer(state), textOf(call));
  state.selectComputer(found.object);
  const bool namesPit = found.pit != noArchivePit;
  if (namesPit) state.archivePit = found.pit;
  // A pit is only named of the computer that is selected already.
  call.code = namesPit && hadComputer ? Code::selectArchivePit : Code::selectComputer;
  call.argument = namesPit && hadComputer ? state.archivePit : state.currentComputerNumber;
  reportDoubts(state, found, EngineError::noComputer);
}

static void selectDiskById(EngineState& state, CommandCall& call) {
  const auto found = findDiskById(state.volumeRecords, currentComputer(state), textOf(call));
  selectFoundDisk(state, call, found.object);
  reportDoubts(state, found, EngineError::noDisk);
}

static void selectPartitionById(EngineState& state, CommandCall& call) {
  const auto found = parseHolderIdentifier(state.volumeRecords, currentComputer(state), textOf(call));
  selectFoundHolder(state, call, found.object);
  reportDoubts(state, found, EngineError::noPartition);
}

/// Whatever it names, with the disk and the computer that it is on. Each is found by itself, so that those in front
/// stay selected where one is missing.
static void selectById(EngineState& state, CommandCall& call) {
  const std::uint64_t argument = call.argument;
  const Common::WString text = argument ? textOf(call) : u"";
  const auto parts = std::ranges::count(text, u'\\');
  state.selectDisk(nullptr);
  lu_api_set(Code::selectHolderId, 0);  // in the queue, too, which gets no more than one selection of this call itself
  selectComputerById(state, call);
  if (parts <= 1 || state.lastError.code() == EngineError::noComputer) return;
  state.lastError = {};
  call.argument = argument;
  selectDiskById(state, call);
  if (parts == 2) return;
  // Some partitions are named without their disk.
  const Common::Error ofDisk = std::exchange(state.lastError, {});
  CommandCall ofPartition{call.code, argument};
  selectPartitionById(state, ofPartition);
  if (state.currentHolder.get()) {
    call = ofPartition;
  } else if (ofDisk.code() == EngineError::noDisk) {
    state.lastError = ofDisk;
  }
}

std::span<const Command> selectionCommands() {
  using enum Selected;
  static constexpr Command commands[] = {
      {Code::openLocalComputer, nothing,
       [](EngineState& s, CommandCall& c) { selectOpened(s, c, openLocalComputer(s)); }},
      {Code::openComputerByHook, nothing,
       [](EngineState& s, CommandCall& c) { selectOpened(s, c, openComputerByHook(s, c.argument)); }},
      {Code::openArchive, nothing,
       [](EngineState& s, CommandCall& c) {
         std::unique_ptr<ArchiveIndex> archive(reinterpret_cast<ArchiveIndex*>(c.argument));
         selectOpened(s, c, openArchive(s, std::move(archive)));
       }},
      {Code::openEmulatedComputer, nothing,
       [](EngineState& s, CommandCall& c) {
         std::unique_ptr<EmulationSource> source(reinterpret_cast<EmulationSource*>(c.argument));
         selectOpened(s, c, openEmulatedComputer(s, std::move(source)));
       }},
      {Code::closeComputer, computer, [](EngineState& s, CommandCall&) { ::closeComputer(s, *currentComputer(s)); }},
      {Code::selectLocalComputer, nothing, [](EngineState& s, CommandCall&) { s.selectComputer(getLocalComputer()); }},
      {Code::selectComputer, nothing,
       [](EngineState& s, CommandCall& c) { s.selectComputer(findComputerByNumber(c.number())); }},
      {Code::selectComputerByKey, nothing,
       [](EngineState& s, CommandCall& c) { s.selectComputer(findComputerByKey(c.argument, getLocalComputer())); }},
      {Code::selectComputerByIdentifier, nothing, selectComputerById},
      {Code::checkComputer, computer, [](EngineState&, CommandCall&) {}},
      {Code::nextArchiveComputer, nothing,
       [](EngineState& s, CommandCall&) {
         s.selectComputer(nextComputer(currentComputer(s), [](const lu_computer& c) { return isArchiveComputer(&c); }));
       }},
      {Code::nextEmulatedComputer, nothing,
       [](EngineState& s, CommandCall&) {
         s.selectComputer(nextComputer(currentComputer(s), [](const lu_computer& c) { return c.isEmulated(); }));
       }},
      {Code::nextArchivePit, computer, selectNextArchivePit},
      {Code::selectArchivePit, computer, selectArchivePit},
      {Code::selectArchivePitById, computer, selectArchivePitById},
      {Code::setArchiveValue, computer, setArchiveValue},

      {Code::selectDisk, nothing, [](EngineState& s, CommandCall& c) { s.selectDisk(findDiskByNumber(c.number())); }},
      {Code::selectDiskByBiosNumber, computer,
       [](EngineState& s, CommandCall& c) {
         selectFoundDisk(s, c, findDiskOfComputer(s, [&](const stddisk& disk) {
                           return disk.bios().isBiosDisk && disk.bios().number == static_cast<std::uint8_t>(c.argument);
                         }));
       }},
      {Code::selectDiskBySystemNumber, computer,
       [](EngineState& s, CommandCall& c) { s.selectDisk(findComputerDisk(currentComputer(s), c.number())); }},
      {Code::selectDiskByDriveNumber, computer,
       [](EngineState& s, CommandCall& c) {
         selectFoundDisk(s, c, findDiskBySystemNumber(currentComputer(s), c.number()));
       }},
      {Code::selectDiskByIdentifier, nothing, selectDiskById},
      {Code::nextDisk, nothing, selectNextDisk},
      {Code::nextDiskOfAll, nothing, selectNextDiskOfAll},

      {Code::selectPartitionNumber, nothing, selectByPartitionNumber},
      {Code::selectHolder, nothing,
       [](EngineState& s, CommandCall& c) {
         selectFoundHolder(s, c, c.flag() ? findLiveHolder(c.argument) : nullptr);
       }},
      {Code::selectHolderId, nothing, selectByHolderId},
      {Code::selectHolderAtSector, nothing, selectAtSector},
      {Code::selectHolderByReference, nothing,
       [](EngineState& s, CommandCall& c) { selectFoundHolder(s, c, referredHolder(c)); }},
      {Code::askHolderReference, nothing,
       [](EngineState&, CommandCall& c) { c.answer = referredHolder(c) != nullptr; }},
      {Code::selectPartitionByIdentifier, nothing, selectPartitionById},
      {Code::selectByIdentifier, nothing, selectById},
      {Code::selectTableEntry, holder, selectEntryOfTable},
      {Code::nextHolderOfDisk, nothing, selectNextOnDisk},
      {Code::nextPartition, nothing, selectNextUsedOnDisk},
      {Code::nextHolder, nothing, selectNextHolder},
      {Code::nextFilteredHolder, nothing, selectNextFiltered},
  };
  return commands;
}
