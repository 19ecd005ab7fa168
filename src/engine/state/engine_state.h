// The engine's one global state: where its caller stands, what is queued, and what is being prepared.
#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <vector>

#include "common/guid.h"
#include "engine/archive/archive_computer.h"
#include "engine/backup/lu_backup.h"
#include "engine/model/holders.h"
#include "engine/model/volume_extent.h"
#include "engine/planning/operation.h"
#include "engine/queue/journal.h"
#include "engine/queue/operation_records.h"
#include "engine/state/saved_settings.h"
#include "engine/state/volume_records.h"

class lu_computer;

/// A holder of the model. Rescans and replays may have destroyed it since.
class HolderReference {
 public:
  HolderReference(const holder* item = nullptr) : serial_(item ? item->serial : 0) {}
  holder* get() const { return serial_ ? findLiveHolder(serial_) : nullptr; }

 private:
  std::uint64_t serial_;
};

/// A file that the queue replaces, by its path on the partition.
struct QueuedFileReplacement {
  std::uint32_t partition;  // its id
  Common::WString file;
  Common::WString newFile;
};

enum CommitNeeds : std::uint32_t {
  commitNeedsLocks = 0x1,  // that the system has refused so far
  commitMakesDynamicDisk = 0x200
};

struct EngineState {
  // The caller's place. Selecting a holder selects its disk and computer, selecting a disk its computer.
  std::uint32_t currentComputerNumber = 0;
  std::uint32_t archivePit = noArchivePit;  // of an archive computer: walks pass over the disks of others
  std::uint32_t currentDiskNumber = 0;
  HolderReference currentHolder;
  void selectComputer(const lu_computer* computer);
  void selectDisk(const stddisk* disk);
  void selectHolder(const holder* item);
  CallersPlace getPlace() const;
  void returnTo(const CallersPlace& place);
  /// Leaves the local computer selected, and nothing in hand.
  void resetSelection();

  // How commands take effect. With none of the three set they change the model and are queued.
  bool trialMode = true;     // nothing is queued, and no partition changes
  bool isReplaying = false;  // the queue is applied to the model, and described
  bool directMode = false;   // the queue is carried out on the disks
  bool pinsPlaces = false;   // the replay adds commands to the queue that hold its operations to their places
  /// What runs belongs to a command that is queued itself.
  bool suppressJournal = false;

  Journal journal;
  bool journalApplied = false;             // the model and the records show what is queued
  bool showsTrial = false;                 // the model shows changes that were only tried
  JournalRecord* runningRecord = nullptr;  // of a replay or a commit
  /// Whether its command was refused before; the reason becomes the last error. The user was told that it can't be
  /// done, so it must not happen after all because a program has ended since.
  bool staysRefused();
  OperationRecords operationRecords;
  std::uint32_t commitNeeds = 0;  // CommitNeeds, as the last replay found them
  bool commitHasObserver = false;
  /// By their ids, the partitions of which the running commit has made a copy that isn't whole. The user may still need
  /// them, whatever is queued.
  std::set<std::uint32_t> incompletelyCopied;
  /// Likewise the places that it has moved partitions from.
  std::vector<VolumeExtent> incompletelyMoved;
  /// What commits have freed by moving or shrinking a volume over itself on a disk that lost some of what was written.
  struct Remains {
    VolumeExtent place;
    std::uint64_t volume;  // the first sector of it now
  };
  std::vector<Remains> remains;
  std::vector<QueuedFileReplacement> fileReplacements;  // of the running replay or commit
  std::optional<PartitionOperation> operation;          // the one in hand
  /// Where the queue writes. What lies there now can't be put back after that.
  std::vector<VolumeExtent> overwritten;
  void noteOverwritten(const stddisk& disk, std::uint64_t first, std::uint64_t count);
  void noteOverwritten(const holder& place);
  bool isOverwritten(const stddisk& disk, std::uint64_t first, std::uint64_t count) const;
  bool isOverwritten(const holder& place) const;
  /// Gives FAT partitions that the queue makes on the disk the types that their places demand.
  [[nodiscard]] Common::Error fixLbaPartitionTypes(stddisk& disk) const;

  /// Takes a letter for the partition that the operation makes on the disk, and answers it; noLetter without one.
  std::uint8_t reserveOperationLetters(const stddisk& disk, std::uint8_t mbrType);
  void releaseReservedLetter();
  /// That, and partitions that would have given way have theirs again.
  void releaseOperationLetters();

  // What the queries of operation records answer from.
  bool operationListMode = false;
  bool isInReview() const { return operationListMode || backup.hasOperations; }
  OperationRecords::const_iterator operationListCursor = operationRecords.end();
  bool operationListShowNew = false;
  bool operationListShowThird = false;

  lu_backup backup;

  std::uint32_t startupFlags = 0;
  bool locked = false;  // commands may only repeat what is
  bool keepVolumesLocked = false;
  bool useVolumeRecord = false;
  std::uint64_t customOperationValue = 0;
  std::uint64_t progressBytes = 0;  // what the running commit has written into file systems
  Common::Guid generatedGuid;
  HolderFilter holderFilter;
  SavedSettings savedSettings;
  /// What callers keep here, by the command and the number of the disk or partition that it is about; 0: the engine.
  std::map<std::pair<std::uint32_t, std::uint32_t>, std::uint64_t> callerValues;
  std::uint64_t callerValue(std::uint32_t command, std::uint32_t object = 0) const;
  /// What the queue notes of partitions, by their ids, and what was noted when the model was saved.
  std::map<std::uint32_t, std::uint64_t> partitionValues, savedPartitionValues;

  std::atomic<std::uint8_t> cancelRequested{0};  // set by any thread
  VolumeRecords volumeRecords{cancelRequested, startupFlags};
  Common::Error lastError;
  void getLastError(Common::Error& out) const { out = lastError; }
  void setLastError(const Common::Error& error) { lastError = error; }
};

/// While it lives, an earlier cancel holds for nothing: it was meant for what ran then. Callers may still ask for it
/// afterwards.
class EarlierCancelAside {
 public:
  explicit EarlierCancelAside(EngineState& state)
      : flag_(state.cancelRequested), earlier_(state.cancelRequested.exchange(0)) {}
  ~EarlierCancelAside() {
    if (earlier_) flag_ = earlier_;
  }
  EarlierCancelAside(const EarlierCancelAside&) = delete;
  EarlierCancelAside& operator=(const EarlierCancelAside&) = delete;

 private:
  std::atomic<std::uint8_t>& flag_;
  const std::uint8_t earlier_;
};

/// Made before anything else uses it, and there until the program ends.
EngineState& engineState();
