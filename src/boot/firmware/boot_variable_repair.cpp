#include "boot/firmware/boot_variable_repair.h"

#include "boot/files/files.h"
#include "boot/firmware/firmware_entries.h"
#include "boot/views/errors.h"
#include "boot/views/finders.h"
#include "common/error_codes.h"
#include "platform/uefi/boot_entries.h"
#include "platform/uefi/boot_order.h"

namespace kel {
namespace {

using Common::Error;
using Options = std::shared_ptr<Uefi::LoadOptions>;

Error wrap(const Error& error, Common::Site site = {}) {
  return error.ok() ? error : bootError(BootError::bootVariablesFailed, error, site);
}

std::vector<PartitionPtr> allPartitions(const computers_workspace& workspace) {
  std::vector<PartitionPtr> partitions;
  for (const ComputerPtr& computer : all(workspace.getComputers())) {
    for (const PartitionPtr& partition : partitionsOf(*computer)) partitions.push_back(partition);
  }
  return partitions;
}

bool canBeNamed(const PartitionPtr& partition) {
  Options options;
  return makeLoadOptions(*partition, options).ok();
}

bool hasSameNumber(const Uefi::LoadOptions& a, const Uefi::LoadOptions& b) {
  std::uint32_t first = 0, second = 0;
  return a.getPartitionNumber(first).ok() && b.getPartitionNumber(second).ok() && first == second;
}

/// Whether an entry that seems to name the former partition of the disk belongs to a present one.
bool isEntryOf(const FirmwareEntry& entry, const partition_info& present, const partition_info& former,
               const DiskPtr& disk) {
  const bool isOnDisk = samePartitionLocation(present.getDisk(), disk);
  // Beside the GUID, firmware compares the number too.
  if (entry.partitionGuid) {
    return entry.names(present) && (!isOnDisk || entry.partitionNumber == present.getEngineValue102() + 1);
  }
  // On an MBR disk a number alone proves nothing, for another partition may have got it.
  const bool isAtItsPlace = entry.start == present.getStartSector();
  if (entry.start == former.getStartSector()) return entry.names(present) && isAtItsPlace;
  return entry.names(present) || (isOnDisk && isAtItsPlace);
}

}  // namespace

Error BootVariableRepair::recordBootOptionNumbers() {
  bootOptionNumbers_.clear();
  Uefi::BootEntriesEnumerator entries;
  if (Error error = entries.refresh(); error.failed()) return wrap(error);
  for (const Uefi::BootEntryPtr& entry : entries) bootOptionNumbers_.insert(entry->number());
  return {};
}

Error BootVariableRepair::fixBootVariablesOfChangedPartitions() {
  if (!context_.snapshotWorkspace || !context_.liveWorkspace)
    return Common::ErrorRecord::create(DetectionError::missing);
  if (!Uefi::isFirmwareBootOrderReadable()) return {};
  Error first;
  const auto note = [&](const Error& error) {
    if (first.ok()) first = error;
  };
  for (const PartitionPtr& former : allPartitions(*context_.snapshotWorkspace)) {
    if (canBeNamed(former) && !findResultingPartition(context_, former)) note(removeBootEntriesOfPartition(former));
  }
  for (const PartitionPtr& live : allPartitions(*context_.liveWorkspace)) {
    const PartitionPtr former = findFormerPartition(context_, live);
    if (former && canBeNamed(former) && canBeNamed(live)) note(retargetBootEntriesOfPartition(live));
  }
  return first;
}

/// The entries for the former partition that lead to no present one, and mean no other.
Error BootVariableRepair::findDeadEntries(const partition_info& former, const DiskPtr& liveDisk,
                                          std::vector<Uefi::BootEntryPtr>& entries) const {
  Options old;
  Error error = makeLoadOptions(former, old);
  if (error.ok()) error = Uefi::findBootEntries(*old, entries);
  const std::vector<PartitionPtr> present = partitionsOf(*liveDisk->getComputer());
  for (const FirmwareEntry& known : listFirmwareEntries()) {
    const auto keeps = [&](const PartitionPtr& partition) { return isEntryOf(known, *partition, former, liveDisk); };
    if (std::ranges::none_of(present, keeps)) continue;
    std::erase_if(entries, [&](const Uefi::BootEntryPtr& entry) { return entry->number() == known.number; });
  }
  return error;
}

Error BootVariableRepair::deleteEntry(Uefi::BootEntry& entry) {
  if (!bootOptionNumbers_.contains(entry.number())) return {};
  Error error = Uefi::deleteBootEntry(entry);
  hasChanged_ |= error.ok();
  return error;
}

/// On a GPT another one may lie in its place by now.
static bool isStillThere(const partition_info& former, const DiskPtr& disk) {
  const Common::Guid guid = former.getPartitionGuid();
  if (guid.isZero()) return disk->findPartitionAt(former.getStartSector()) != nullptr;
  const auto isSame = [&](const PartitionPtr& partition) { return partition->getPartitionGuid() == guid; };
  return std::ranges::any_of(partitionsOf(*disk->getComputer()), isSame);
}

Error BootVariableRepair::removeBootEntriesOfPartition(const PartitionPtr& former) {
  // A disk that can't be read any more has lost no partition.
  const DiskPtr disk = findDiskInWorkspace(context_.liveWorkspace, former->getDisk()->getIdentifier());
  if (!belongsToFirmware(disk)) return {};
  const std::uint32_t scheme = disk->getEngineValue266();
  if ((scheme != Scheme::mbr && scheme != Scheme::gpt) || isStillThere(*former, disk)) return {};

  std::vector<Uefi::BootEntryPtr> entries;
  Error error = findDeadEntries(*former, disk, entries);
  for (const Uefi::BootEntryPtr& entry : entries) {
    if (error.ok()) error = deleteEntry(*entry);
  }
  return wrap(error);
}

Error BootVariableRepair::retargetBootEntriesOfPartition(const PartitionPtr& live) {
  const PartitionPtr former = findFormerPartition(context_, live);
  if (!former) return bootError(BootError::bootVariablesFailed);
  Options old, now;
  Error error = makeLoadOptions(*former, old);
  if (error.ok()) error = makeLoadOptions(*live, now);
  if (error.failed() || !belongsToFirmware(live->getDisk())) return wrap(error);
  if (Uefi::loadOptionsEqual(*old, *now) && hasSameNumber(*old, *now)) return {};

  std::vector<Uefi::BootEntryPtr> entries;
  error = findDeadEntries(*former, live->getDisk(), entries);
  for (const Uefi::BootEntryPtr& entry : entries) {
    if (error.ok()) error = retargetEntry(*entry, live, *now);
  }
  return wrap(error);
}

Error BootVariableRepair::retargetEntry(Uefi::BootEntry& entry, const PartitionPtr& live,
                                        const Uefi::LoadOptions& place) {
  Options options;
  if (Error error = entry.getLoadOptions(options); error.failed()) return error;
  if (Common::WString path; options->getFilePath(path).ok() && !path.empty()) {
    const auto root = live->openRootDirectory();
    if (!root) return bootError(BootError::notOpened);
    if (!canOpenFile(*root, path.c_str())) {
      if (root->error().code() != Common::ErrorCode::fileNotFound) return root->error();
      // A recovery, which makes pairs, costs no entry.
      return isChangedPartition(context_, live) ? Error() : deleteEntry(entry);
    }
  }
  Error error = options->copyHardDrivePathFrom(place);
  if (error.ok()) error = entry.save();
  hasChanged_ |= error.ok();
  return error;
}

}  // namespace kel
