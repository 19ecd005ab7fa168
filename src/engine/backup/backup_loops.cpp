/*
 * Walks the disks and holders of the model and passes what is selected to two hooks, onDisk and
 * onHolder. visitDisk decides whether a disk takes part, by its own level or by that of what lies
 * on it, and visitDiskHolders offers the selected partitions. A hook that returns true ends the
 * walk through that disk. One loop only looks for a first hit, one queues summary records, and the
 * last describes disks and partitions to a builder, where an error stops everything.
 */
#include "engine/backup/backup_loops.h"

#include <algorithm>
#include <set>

#include "common/trace.h"
#include "engine/command_codes.h"
#include "engine/model/layout.h"
#include "engine/model/model.h"
#include "engine/model/partition_types.h"
#include "engine/queue/disk_changes.h"
#include "engine/state/adv_boot_ext.h"
#include "engine/state/engine_failure.h"
#include "engine/state/engine_state.h"
#include "resizer/errors.h"

static constexpr std::uint32_t allSectors = 2;
static constexpr std::uint32_t dynamicDisk = 0x42, belowIsGpt = 0xEE;

/// A partition of a GPT that covers a dynamic disk, rather than a volume.
static stddisk* gptDiskBelow(const holder& volume) {
  // Exactly one extent is needed. A volume with extents on two disks gives null, as does a disk
  // number that the model doesn't know.
  const auto extents = volume.getExtents();
  stddisk* disk = extents.size() == 1 ? findDiskByNumber(extents[0].diskId) : nullptr;
  return disk && disk->getBaseType() == belowIsGpt ? disk : nullptr;
}

// One extent is enough, so a volume with extents on disks 1 and 2 lies on both.
static bool liesOn(const holder& volume, const stddisk& disk) {
  return std::ranges::any_of(volume.getExtents(),
                             [&](const VolumeExtent& extent) { return extent.diskId == disk.getNumber(); });
}

/// Of the pseudo-disks beside this disk.
template <class Accepts>
static std::vector<holder*> findVolumes(const stddisk& disk, Accepts accepts) {
  std::vector<holder*> found;
  for (holder* item = nextHolder(nullptr, disk.getComputer()); item; item = nextHolder(item, disk.getComputer())) {
    if (item->getDisk()->isDynamicVolumeDisk() && item->isPartition() && accepts(*item)) found.push_back(item);
  }
  return found;
}

// The pointers are copied, so callers can filter the result without unlinking a holder from its
// disk.
static std::vector<holder*> holdersOf(const stddisk& disk) {
  std::vector<holder*> found;
  for (holder* item = disk.holders.head; item; item = item->link.next) found.push_back(item);
  return found;
}

// The walk.

bool LuBackupBaseLoop::isSelected(const holder& item) const {
  // skip is asked first, so an excluded target partition counts as not selected whatever its
  // level, and can't bring in a disk by itself.
  return !skip(item) && getEffectiveHolderLevel(item) != 0;
}

// Collects the holders that decide for the disk, then calls onDisk at most once, if any of them is
// selected. False means that the disk takes no part or that onDisk wants the walk to go on.
bool LuBackupBaseLoop::visitDisk(stddisk& disk) {
  std::vector<holder*> deciding;
  if (disk.isDynamicVolumeDisk()) {
    deciding = holdersOf(disk);
    std::erase_if(deciding, [](const holder* item) { return !item->isPartition() || gptDiskBelow(*item); });
  } else if (disk.level != 0) {
    // A level of the disk's own is enough; its partitions aren't asked.
    return onDisk(disk);
  } else if (disk.getCoveringType() != 0) {
    // The partitions on such a disk are volumes listed under a pseudo-disk. If one with extents on
    // disks 1 and 2 is selected, both disks take part, though their own levels are 0.
    deciding = findVolumes(disk, [&](const holder& volume) { return liesOn(volume, disk); });
  } else {
    deciding = holdersOf(disk);
    // The root table stays in the list beside the partitions, so a selected table brings in its
    // disk too.
    std::erase_if(deciding, [](const holder* item) { return !item->isPartition() && !item->isRootTable(); });
  }
  return std::ranges::any_of(deciding, [&](const holder* item) { return isSelected(*item); }) && onDisk(disk);
}

// Chooses by the kind of disk which partitions are offered here. A GPT partition that covers a
// dynamic disk is left out under its pseudo-disk and offered under the real disk that it lies on.
// With another covering type the list stays empty and the result is false.
bool LuBackupBaseLoop::visitDiskHolders(stddisk& disk) {
  const std::uint32_t covering = disk.getCoveringType();
  std::vector<holder*> partitions;
  if (disk.isDynamicVolumeDisk()) {
    partitions = holdersOf(disk);
    std::erase_if(partitions, [](const holder* item) { return item->getGptTypeGuid() || gptDiskBelow(*item); });
  } else if (covering == dynamicDisk) {
    partitions = findVolumes(disk, [&](const holder& volume) {
      return volume.getDisk()->getLayoutStyle() == layoutGpt && volume.getGptTypeGuid() &&
             volume.getExtents().size() == 1 && liesOn(volume, disk);
    });
  } else if (covering == 0) {
    partitions = holdersOf(disk);
    std::erase_if(partitions, [](const holder* item) { return getHolderVolumeInfoWord(*item) != 0; });
  }
  // any_of stops at the first true, so a hook that wants to see all partitions must return false.
  return std::ranges::any_of(partitions, [&](holder* partition) {
    return partition->isPartition() && isSelected(*partition) && onHolder(*partition);
  });
}

void LuBackupIsLoop::run() {
  for (stddisk* disk = nextDisk(nullptr); disk && !isFound; disk = nextDisk(disk)) visitDiskHolders(*disk);
}

// The summary.

void queueDiskBackupOperation(EngineState& state, stddisk& disk) {
  const holder* table = disk.getMbrTableHolder();
  if (!table) return;
  // A level of 0 means that only partitions brought the disk in. The two flags are those that
  // LuBackupPrepareLoop::onDisk gives to collectDiskExtents.
  const std::uint64_t sectors = sumDiskExtents(disk, disk.level >= allSectors, disk.level == 0);
  addOperationRecord(state.operationRecords, EngineCommand::setDiskLevel, snapshotOf(table), snapshotOf(table), sectors,
                     disk.level == 0);
}

void queuePartitionBackupOperation(EngineState& state, const holder& partition) {
  const PartitionParameters* known = state.volumeRecords.of(partition);
  if (!known) return;
  // Sectors are passed only when all of them are to be saved; for a level of 1 the record gets 0.
  // Before and after are the same snapshot, since a backup leaves the partition as it is.
  const std::uint64_t sectors = getEffectiveHolderLevel(partition) >= allSectors ? partition.count : 0;
  addOperationRecord(state.operationRecords, EngineCommand::setPartitionLevel,
                     std::make_unique<HolderSnapshot>(partition, known),
                     std::make_unique<HolderSnapshot>(partition, known), sectors);
}

bool LuBackupOpLoop::onDisk(stddisk& disk) {
  queueDiskBackupOperation(state_, disk);
  return false;
}

bool LuBackupOpLoop::onHolder(holder& partition) {
  queuePartitionBackupOperation(state_, partition);
  return false;
}

void LuBackupOpLoop::run() {
  // Two passes, so that the records of all partitions come before those of the disks.
  for (stddisk* disk = nextDisk(nullptr); disk; disk = nextDisk(disk)) visitDiskHolders(*disk);
  for (stddisk* disk = nextDisk(nullptr); disk; disk = nextDisk(disk)) visitDisk(*disk);
}

// The descriptions.

static const holder* findTarget(BackupImageBuilder& builder) {
  file_object* location = builder.getTargetLocation();
  return location ? resolveHolderReference(*location) : nullptr;
}

// The target is looked up once, here, and skip compares against it during the walk. The builder
// must therefore know its target before the loop is made.
LuBackupPrepareLoop::LuBackupPrepareLoop(EngineState& state, BackupImageBuilder& builder,
                                         const BackupSettings* forSnapshots)
    : state_(state), builder_(builder), forSnapshots_(forSnapshots), target_(findTarget(builder)) {}

void LuBackupPrepareLoop::run() {
  for (stddisk* disk = nextDisk(nullptr); disk && error.ok(); disk = nextDisk(disk)) {
    // The results are ignored because the hooks return true only after setting error. A disk is
    // described before the partitions offered under it.
    visitDisk(*disk);
    if (error.ok()) visitDiskHolders(*disk);
  }
}

/// Until the commit the model shows partitions in places where their sectors don't lie yet.
static bool isChangedByQueue(stddisk& disk) {
  const auto isChanged = [](const holder* item) {
    const auto future = getHolderVirtFs(*item);
    return future && !future->isAsOnDisk;
  };
  // The layouts are compared only if a real disk has a saved one. Otherwise the file systems of
  // the holders alone decide.
  const bool hasSavedLayout = !disk.isDynamicVolumeDisk() && disk.getLayout(savedLayout).state.style;
  return (hasSavedLayout && !areDiskLayoutsEqual(disk)) || std::ranges::any_of(holdersOf(disk), isChanged);
}

void LuBackupPrepareLoop::describe(const disk_easy_vol& disk) {
  BackupDynamicDiskDescription description;
  disk.describe(description);
  // The set sorts the numbers and drops duplicates: extents on disks 3, 1 and 3 give 1, 3. The
  // description promises ascending order.
  std::set<std::uint32_t> disks;
  for (const holder* volume : holdersOf(disk)) {
    if (!isSelected(*volume) || gptDiskBelow(*volume)) continue;
    for (const VolumeExtent& extent : volume->getExtents()) {
      if (const stddisk* below = findDiskByNumber(extent.diskId)) disks.insert(below->getSystemNumber());
    }
  }
  description.disks.assign(disks.begin(), disks.end());
  builder_.addDynamicDisk(description);
}

bool LuBackupPrepareLoop::onDisk(stddisk& disk) {
  if (isChangedByQueue(disk)) {
    error = engineFailure(EngineError::backupFailed, {}, &disk);
    return true;
  }
  if (const auto* volumes = dynamic_cast<const disk_easy_vol*>(&disk)) {
    describe(*volumes);
    return false;
  }
  std::vector<VolumeExtent> areas;
  const bool isWhole = disk.level >= allSectors;
  // Without a table, or for a composite disk that isn't saved whole, the areas stay empty. The
  // builder is still told of the disk, with 0 saved sectors.
  if (disk.getMbrTableHolder() && (isWhole || !isComposite(disk))) {
    areas = collectDiskExtents(disk, isWhole, disk.level == 0);
  }
  BackupDiskDescription description;
  disk.describe(description);
  disk.getDeviceName(description.deviceName);
  for (const VolumeExtent& area : areas) description.savedSectors += area.count;
  // This relies on the area at the start of the disk coming first. Areas of 63 and 2000 sectors
  // give a start area of 63 and 2063 saved sectors.
  if (!areas.empty()) description.startAreaLength = areas.front().count;
  disks.insert(&disk);
  builder_.addDisk(disk.getNumber(), disk, description, areas, target_ && liesOn(*target_, disk));
  return false;
}

static BackupPartitionDescription describePartition(const holder& partition, const PartitionParameters& parameters) {
  BackupPartitionDescription description;
  partition.describe(description);
  description.hasAllSectors = getEffectiveHolderLevel(partition) >= allSectors;
  description.isPrimary = partition.isPrimary();
  description.isActive = partition.isActive();
  description.entryValue = partition.getEntryValue();
  description.mbrType = chooseHolderPartitionType(&partition, &parameters);
  for (unsigned set = 0; set <= liveLetterSet; ++set) description.letters[set] = partition.getLetter(set);
  // Only the live set turns noLetter into 0; the others keep what getLetter returned.
  if (description.letters[liveLetterSet] == noLetter) description.letters[liveLetterSet] = 0;
  for (unsigned scheme = 0; scheme < description.numbers.size(); ++scheme) {
    description.numbers[scheme] = partition.getNumber(scheme);
  }
  if (const Common::Guid* guid = partition.getGuid()) description.guid = *guid;
  description.label = partition.getVolumeLabel();
  description.layoutStyle = partition.getDisk()->getLayoutStyle();
  return description;
}

/// The sector of a loader in the partition that the disk which starts the computer leads to; 0 for none.
static std::uint64_t findLoader(const PartitionParameters& volume) {
  adv_boot_ext note(BootNoteOn::bootDisk);
  note.locate(static_cast<stddisk&>(*volume.drive), volume.start, volume.size, false);
  const AdvancedBootRecord& record = note.record();
  const bool isPlain = record.drive != 0 && record.mode == 0 && record.secondMode == 0;
  return note.isFound() && isPlain ? record.loaderSector : 0;
}

bool LuBackupPrepareLoop::onHolder(holder& partition) {
  // A volume that can make a snapshot needs no lock. Any other must be locked before its
  // information is refreshed, and a failed lock ends the walk.
  const bool isFrozen = partition.volume && partition.volume->canSnapshot();
  if (!isFrozen && !partition.lockVolume(volumeLockOrdinary, false)) {
    error = engineFailure(EngineError::volumeNotLocked, {}, partition.getDisk());
    return true;
  }
  // From now on nobody changes what is read of it.
  state_.volumeRecords.refreshVolumeInformation(partition);
  const PartitionParameters* known = state_.volumeRecords.of(partition);
  if (!known) {  // what was selected isn't left out in silence
    error = state_.cancelRequested ? resizer::Canceled()
                                   : engineFailure(EngineError::backupFailed, {}, partition.getDisk());
    return true;
  }
  PartitionParameters parameters = *known;
  if (stddisk* below = gptDiskBelow(partition)) {
    // Such a partition is described by its place on the real disk, taken from its only extent. The
    // change is made to a copy, so the volume records keep their own values.
    initDiskExtent(parameters, below, partition.getExtents()[0].first, partition.getExtents()[0].count);
  }
  // This must come before the drive is replaced below, since findLoader needs the disk itself.
  parameters.bootRecordCopies[PartitionParameters::trackedSector] = findLoader(parameters);
  if (partition.getDisk()->isDynamicVolumeDisk() && !gptDiskBelow(partition)) parameters.drive = mediumOf(partition);
  const BackupPartitionDescription description = describePartition(partition, parameters);
  const std::uint32_t id = partition.getId();
  const bool isTarget = target_ && target_->getId() == id;
  if (isFrozen) {
    std::unique_ptr<Fdisk::SnapshotVolume> snapshot = partition.volume->createSnapshotVolume();
    if (!snapshot) {
      error = engineFailure(EngineError::backupFailed, {}, partition.getDisk());
      return true;
    }
    // A failure here is only traced, and the snapshot is used all the same.
    if (forSnapshots_) traceText(3, snapshot->setVssParameters(*forSnapshots_));
    builder_.addPartitionFromSnapshot(id, std::move(snapshot), parameters, description, isTarget);
  } else {
    // Only locked volumes are kept, for lu_backup to lock again later.
    volumes.push_back(partition.volume);
    builder_.addLockedPartition(id, parameters, description, isTarget);
  }
  std::vector<FirmwareBootEntryRecord> entries;
  // The entries follow the partition, whose id they refer to. If they can't be read or added, the
  // partition is still saved without them.
  if (callComputerForHolder(partition, entries).ok()) traceText(3, builder_.addPartitionBootEntries(id, entries));
  return false;
}
