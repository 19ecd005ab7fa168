/*
 * Carries out the changes a commit makes necessary and collects what came of them in one report of
 * changes, notes and troubles. A change goes through tryToChange, which either refuses it or locks
 * the partition's disk, runs the caller's work and records the result; change() also turns an
 * error into a trouble. Work may return an Error or throw it, as both end up in the same Repair.
 * The queries compare partitions and disks with the snapshot and with the volumes left out, so
 * that callers can tell what this commit has affected.
 */
#include "boot/repair/repair_run.h"

#include <algorithm>

#include "boot/engine_views/lu1_object_creator.h"
#include "boot/grub/partition_root.h"
#include "boot/views/errors.h"
#include "boot/views/finders.h"
#include "boot/views/trace.h"
#include "common/error_codes.h"
#include "engine/model/holder_enumerator.h"
#include "engine/model/layout.h"
#include "engine/model/locks.h"
#include "engine/model/lost_volumes.h"
#include "engine/model/model.h"
#include "fsdrivers/driver_factory.h"
#include "processor/error_format.h"
#include "processor/message_format.h"
#include "resizer/foreign/raid_member.h"
#include "resizer/recognition.h"
#include "texts/boot_repair.h"

namespace kel {
namespace {

using Common::Error, Common::ErrorRecord;
using Common::WString;

// Several repairs can come to the same finding for one system. A line equal to one already there
// is dropped, and the first keeps its place.
void addOnce(std::vector<BootReport::Line>& lines, BootReport::Line line) {
  if (std::ranges::count(lines, line) == 0) lines.push_back(std::move(line));
}

Repair attempt(const std::function<Repair()>& work) {
  try {
    return work();
  } catch (const Error& error) {
    return {error};
  }
}

/// The commit holds only the disks whose tables it writes.
Repair attemptLocked(stddisk* disk, const std::function<Repair()>& work) {
  if (!disk) return attempt(work);
  // Without the lock the work doesn't run at all.
  if (!lockDiskVolume(disk, volumeLockOrdinary)) {
    return {ErrorRecord::createWide(DetectionError::smartLock, catalogueTexts[Text::systemDiskInUse])};
  }
  // The work goes through attempt() so that a thrown Error can't skip the unlocking below.
  Repair repair = attempt(work);
  const Error lost = unlockDiskVolume(disk, volumeLockOrdinary);
  // The work's own error comes first. A failed unlock is told only if the work went well, and
  // repair.changed stays as it is either way.
  if (repair.error.ok()) repair.error = lost;
  return repair;
}

// Asks twice. A first call without volumes is enough to clear a disk; only a suspected one is
// walked, and the volumes that probe well and still have their folders are handed to the second
// call, which decides.
bool isHalfOfMirror(stddisk& disk) {
  if (!resizer::isRaidMember(disk, {})) return false;
  std::vector<PartitionParameters> volumes;
  for (HolderEnumerator walk(disk, walkOnly); walk.next();) {
    const holder& item = *walk.current();
    if (!item.isPartition() || isDoubted(disk, item.first)) continue;
    PartitionParameters volume;
    initDiskExtent(volume, &disk, item.first, item.count);
    volume.candidates = resizer::allTypes;
    if (resizer::ProbePartition(volume).ok() && !resizer::HasLostItsFolders(volume)) volumes.push_back(volume);
  }
  return resizer::isRaidMember(disk, volumes);
}

/// Whether the volume that begins there has the file, or is one that only GRUB can read.
bool mayHold(stddisk& disk, std::uint64_t start, const std::string& path) {
  // Only the start is known here, so the extent is taken to reach the end of the disk: with
  // lastSector() 999 and start 100, count is 900.
  const std::uint64_t count = disk.lastSector() + 1 - start;
  Error why;
  const DriverPtr driver = FileSystemDriverFactory::Probe({disk, start, count}, why);
  const auto root = driver ? driver->OpenRootDirectory() : nullptr;
  return root ? resolvePath(*root, Common::fromUtf8(path)) != nullptr : isReadByGrub(disk, start, count);
}

/// Its own sentence, and that of a volume which says why it takes no more.
WString describe(const Error& error) {
  WString text = error.describe().empty() ? catalogueTexts[Text::startSettingsNotCorrected] : error.describe();
  using namespace Common::ErrorCode;
  for (const std::uint32_t code : {fileWriteProtected, fileNoSpace}) {
    const Error cause = error.find(code);
    // A cause whose sentence is the whole text already isn't added a second time.
    if (cause.failed() && cause.describe() != text) text += u' ' + Processor::errorMessage(cause).toWString();
  }
  return text;
}

}  // namespace

void addTrouble(BootReport& report, const WString& system, const Error& reason) {
  traceFailure(reason);
  const Error advice = reason.find(BootError::advice);
  const WString next = advice.failed() ? advice.describe() : WString(catalogueTexts[Text::useInstallationMedium]);
  const WString why = describe(reason);
  // A refusal from tryToChange is itself advice, so why and next can be the same sentence, which
  // is then told once.
  addOnce(report.troubles, {system, why == next ? why : why + u' ' + next});
}

bool RepairRun::isRecreated(const PartitionPtr& partition) const {
  // Without a snapshot of the disk there is nothing to compare with, and the answer is false.
  if (partition->getOriginIdentifier() || !findSnapshotDisk(context, partition->getDisk())) return false;
  return !findPartitionsInWorkspace(context.snapshotWorkspace, partition->getIdentifier());
}

bool RepairRun::isTouched(const PartitionPtr& partition) const {
  if (isRecreated(partition) || isChangedPartition(context, partition)) return true;
  const PartitionPtr former = findFormerPartition(context, partition);
  // A start moved from sector 63 to 2048 counts, and so does the same start on another disk. This
  // last test ignores a change of length.
  return former && (former->getStartSector() != partition->getStartSector() ||
                    !samePartitionLocation(former->getDisk(), partition->getDisk()));
}

bool RepairRun::missesVolumes(const DiskPtr& disk) const {
  const std::uint32_t number = engineNumberOf(disk->getIdentifier());
  return context.unfinishedDisks.contains(number) ||
         std::ranges::any_of(context.leftOut,
                             [&](const LeftOutVolume& each) { return each.disk == number && !each.isSwap; });
}

bool RepairRun::mayBeLost(const DiskPtr& view, const std::string& path) const {
  const std::uint32_t number = engineNumberOf(view->getIdentifier());
  stddisk* disk = findDiskByNumber(number);
  std::vector<LeftOutVolume> volumes = context.leftOut;
  std::erase_if(volumes, [&](const LeftOutVolume& each) { return each.disk != number; });
  // With no disk to read or no volume to probe, the general answer is left, which is still true
  // for a disk in unfinishedDisks.
  if (!disk || volumes.empty()) return missesVolumes(view);
  return std::ranges::any_of(volumes, [&](const LeftOutVolume& each) { return mayHold(*disk, each.start, path); });
}

void RepairRun::note(const WString& system, const WString& text) { addOnce(report_.notes, {system, text}); }

bool RepairRun::hasTrouble(const WString& system) const {
  // Compares names alone, so two systems of one name share the answer.
  return std::ranges::count(report_.troubles, system, &BootReport::Line::system) != 0;
}

void RepairRun::change(const WString& system, TextId what, const PartitionPtr& partition,
                       const std::function<Repair()>& work) {
  if (const Error error = tryToChange(system, what, partition, work); error.failed()) reportTrouble(system, error);
}

Error RepairRun::tryToChange(const WString& system, TextId what, const PartitionPtr& partition,
                             const std::function<Repair()>& work) {
  const auto refusal = [](TextId why) { return ErrorRecord::createWide(BootError::advice, catalogueTexts[why]); };
  // Refusals carry BootError::advice, so that addTrouble shows their text in place of the
  // installation medium.
  if (!mayChange()) return refusal(Text::repairLeftOut);
  stddisk* disk = partition ? findDiskByNumber(engineNumberOf(partition->getDisk()->getIdentifier())) : nullptr;
  // Writing to one half of a mirror would make the halves differ.
  if (disk && (isDoubted(*disk, partition->getStartSector()) || isHalfOfMirror(*disk)))
    return refusal(Text::repairKeptOffDoubtedFind);
  const Repair repair = attemptLocked(disk, work);
  // Work can have changed something and failed as well. The change is then recorded below, and the
  // error is still returned.
  if (!repair.changed) return repair.error;
  WString diskName;
  if (disk) disk->getDeviceName(diskName);
  const Processor::String partitionName = partition ? partition->getSecondName() : WString();
  const Processor::String text =
      Processor::formatMessage(catalogueTexts[what], {partitionName, Processor::String(diskName)});
  addOnce(report_.changes, {system, text.toWString()});
  return repair.error;
}

}  // namespace kel
