/*
 * Makes the devices of a boot menu's entries name the live partitions, starting from what they
 * named in a snapshot. A run picks the snapshot's disk that the menu belongs to, reads the numbers
 * of all entries, and then takes each entry device by device: resolve the name on the snapshot's
 * disk, find the live counterpart, write the fields. What is read up front steers the later
 * choices, so it has to come before the first edit. Errors also carry outcomes: nothingToChange
 * and partitionNotFound travel up from a device to its entry and end at the whole menu. A trial
 * takes the same path without editing a device.
 */
#include "boot/menus/entry_retargeter.h"

#include <set>

#include "boot/detection/windows_files.h"
#include "boot/files/texts.h"
#include "boot/grub/grub_layout.h"
#include "boot/views/finders.h"
#include "boot/views/walkers.h"
#include "boot/windows/volume_rewriting.h"

namespace kel {
namespace {

using Common::Error;
using Location = nt_boot_device_location;

bool has(const Error& error, std::uint32_t code) { return error.find(code).failed(); }

// Success, nothingToChange and partitionNotFound all give false here, so a caller that needs to
// tell these apart has to ask for the codes itself, as retargetEntry does.
bool isRealFailure(const Error& error) {
  return error.failed() && !has(error, BootError::nothingToChange) && !has(error, BootError::partitionNotFound);
}

/// Of most disks we don't know the BIOS's number, so one that may be right stays.
std::uint32_t driveNumberInMenu(const DiskPtr& disk, const DiskPtr& menuDisk, std::uint32_t present) {
  // The second test compares two answers: is the target on the menu's disk, and does the number
  // say first disk. First disk named and target on the menu's disk agree, so the number stays;
  // first disk named and target elsewhere disagree, so it is replaced unless the target's own BIOS
  // number equals it.
  const bool mayBeRight =
      disk->getBiosNumber() == present || samePartitionLocation(disk, menuDisk) == (present == firstBiosDisk);
  return mayBeRight ? present : driveNumberOf(disk, menuDisk);
}

/// The fields that are present get the target's values, where it has them.
Location pointAt(Location location, const partition_info& target, const DiskPtr& menuDisk, std::uint32_t numbering) {
  const DiskPtr targetDisk = target.getDisk();
  const disk_info& disk = *targetDisk;
  if (location.biosNumber && !location.diskSignature)  // which counts in its place
    location.biosNumber = driveNumberInMenu(targetDisk, menuDisk, *location.biosNumber);
  // A number of 0 or noPartitionNumber leaves the old one standing, just as a zero signature or
  // GUID does below.
  const std::uint32_t number = target.getNumber(numbering);
  if (location.partitionNumber && number != 0 && number != noPartitionNumber) location.partitionNumber = number;
  if (location.diskSignature && disk.getEngineValue261() != 0) location.diskSignature = disk.getEngineValue261();
  // The disk counts in its own sectors, the location in units of Location::sectorSize. With
  // 4096-byte sectors and a unit of 512, sector 256 becomes 256 * 4096 / 512 = 2048.
  if (location.startSector)
    location.startSector = target.getStartSector() * disk.getSectorSize() / Location::sectorSize;
  if (location.diskGuid && !disk.getDiskGuid().isZero()) location.diskGuid = disk.getDiskGuid();
  if (location.partitionGuid && !target.getPartitionGuid().isZero()) location.partitionGuid = target.getPartitionGuid();
  // Absent fields stay absent, so updateDevice can compare this copy with the stored location:
  // equal means that the device is right already.
  return location;
}

// A null partition and a root that can't be opened give false as well, so callers pass their
// candidates on without testing them.
bool holdsFolder(const PartitionPtr& partition, const Common::WString& path) {
  const auto root = partition ? partition->openRootDirectory() : nullptr;
  // Our drivers open any path as a directory; only its use tells whether it is there.
  const auto folder = root ? root->openDir(path.c_str()) : nullptr;
  const auto entry = folder ? folder->selfEntry() : nullptr;
  return entry && !entry->hasError();
}

}  // namespace

Error BcdEntryRetargeter::run() {
  DiskPtr disk = entryDisk_;
  LoaderKind kind = LoaderEfi;
  // A store on a partition with an origin is followed through that origin and keeps LoaderEfi. A
  // disk given by setEntryDisk wins over the origin's here, but in the other branch a former
  // partition's disk replaces it. With a given disk and neither origin nor former partition, both
  // branches are passed over and the kind stays LoaderEfi.
  if (storePartition_->getOriginIdentifier()) {
    const PartitionPtr origin = findOriginInSnapshot(context_, storePartition_);
    if (!disk && origin) disk = origin->getDisk();
  } else if (const PartitionPtr former = findFormerPartition(context_, storePartition_); former || !disk) {
    // A partition that came back with its old identity has no counterpart, but those that its menu names may have one.
    disk = former ? former->getDisk() : findSnapshotDisk(context_, storePartition_->getDisk());
    kind = LoaderBios;
  }
  if (!disk) return bootError(BootError::deviceNotUpdated);

  // Two outcomes are kept apart: result is that of the entries, written that of storing the menu.
  // Failed entries don't undo the others, so result is returned once the writing went well; an
  // exception from the entries counts as a failed write.
  Error result, written;
  try {
    written = menu_->writeTogether([&] { result = retargetAllEntries(disk, kind); });
  } catch (const Error& failure) {
    written = failure;
  }
  if (written.ok()) return result;
  // Nothing of the edits counts when the menu wasn't written, and callers use this flag to decide
  // whether files have to be written back.
  hasChanged_ = false;
  return bootError(BootError::deviceNotUpdated, written);
}

// Runs a second retargeter over the same menu. It isn't given the partition to recreate, so it
// doesn't get to replaceEntry, which would create and remove entries even in a trial. An error in
// the trial also means not up to date, so that the real run gets to report it.
bool BcdEntryRetargeter::isUpToDate() const {
  BcdEntryRetargeter trial(context_, menu_, storePartition_);
  trial.setEntryDisk(entryDisk_);
  trial.isTrial_ = true;
  return trial.run().ok() && !trial.hasChanged_;
}

Error BcdEntryRetargeter::retargetAllEntries(const DiskPtr& disk, LoaderKind kind) {
  const auto entries = menu_->partitionNumbering() < numberingSchemes ? menu_->entries() : nullptr;
  if (!entries) return bootError(BootError::menuUnusable);
  // Both this and knowsItsDisk have to run before the loop, which may overwrite the numbers and
  // signatures they go by.
  readNumbers(*entries, disk, kind);
  isDiskKnown_ = knowsItsDisk();
  Error result;
  for (const MenuEntryPtr& entry : *entries) {
    if (!entry->hasDevice()) continue;
    // Asked before the entry is touched, because the answer is resolved from its device, and
    // retargetEntry may have changed that by the time it fails.
    const bool mayBeReplaced = startsRecreatePartition(*entry, disk);
    Error error = retargetEntry(*entry, disk, kind);
    // Unlike below, partitionNotFound counts as a failure here: an entry for the partition to
    // recreate gets a new one also when its old device leads nowhere.
    if (mayBeReplaced && error.failed() && !has(error, BootError::nothingToChange)) error = replaceEntry(*entry, kind);
    // Later entries still get their turn; of several failures the last one is returned.
    if (isRealFailure(error)) result = bootError(BootError::deviceNotUpdated, error);
  }
  return result;
}

/// A number may be from before a partition was lost or from afterwards, and the snapshot doesn't tell which. That by
/// which more of the menu's systems are found does.
void BcdEntryRetargeter::readNumbers(const nt_boot_iterator& entries, const DiskPtr& disk, LoaderKind kind) {
  startedSystems_.clear();
  numberedDevices_.clear();
  std::size_t foundNow = 0, foundInSnapshot = 0;
  bool hasKeptOne = false;
  for (const MenuEntryPtr& entry : entries) {
    BootEntryDevice device;
    readBootEntryDevice(device, *entry, menu_->partitionNumbering(), OsDevice);
    if (!device.location.partitionNumber) continue;
    // Resolves the same device on a given disk: once on the menu's present disk, which reads the
    // number as one of today, and once on the snapshot's, which reads it as one from before.
    const auto find = [&](const DiskPtr& menuDisk) {
      return chooseSystemPartition(device, candidateSystemDisks(device, menuDisk));
    };
    const PartitionPtr named = find(storePartition_->getDisk()), former = find(disk);
    if (named) startedSystems_.push_back({named, device.systemRoot});
    PartitionPtr followed;
    // A former partition without a counterpart leaves followed null, which then simply counts as a
    // system that wasn't found.
    if (former) std::ignore = findTargetPartition(former, kind, followed);
    foundNow += holdsFolder(named, device.systemRoot);
    foundInSnapshot += holdsFolder(followed, device.systemRoot);
    hasKeptOne |= samePartition(named, followed) && holdsFolder(named, device.systemRoot);
    numberedDevices_.push_back(std::move(device));
  }
  // On a tie the numbers are taken as today's. If 1 of 3 systems is found now and 2 through the
  // snapshot, the flag is set, and as 2 isn't 3 the devices are kept for findByOrder unless one
  // number led to the same system both ways.
  hasNumbersOfSnapshot_ = foundInSnapshot > foundNow;
  // Only where neither leads to all of them does their order decide, and not against a number that has led to the same
  // system all the time.
  if (hasKeptOne || std::max(foundNow, foundInSnapshot) == numberedDevices_.size()) numberedDevices_.clear();
}

bool BcdEntryRetargeter::startsRecreatePartition(const nt_boot_entry& entry, const DiskPtr& disk) const {
  // Resolved on the snapshot's disk, since the partition to recreate is one of the snapshot too.
  return recreatePartition_ && entry.isWindowsLoader() &&
         samePartition(resolveEntryPartition(entry, disk, menu_->partitionNumbering(), OsDevice).partition,
                       recreatePartition_);
}

// A real failure in one device ends the entry, with earlier devices possibly edited already.
// Otherwise one resolved device is enough: partitionNotFound, nothingToChange, partitionNotFound
// together give nothingToChange. Success doesn't prove an edit, as a boot or locate device
// succeeds untouched; hasChanged_ tells of edits.
Error BcdEntryRetargeter::retargetEntry(nt_boot_entry& entry, const DiskPtr& disk, LoaderKind kind) {
  bool isResolved = false, isChanged = false;
  for (const DeviceSelector which : {OsDevice, ApplicationDevice, ExtraDevice}) {
    const Error error = retargetDevice(entry, disk, kind, which);
    if (isRealFailure(error)) return bootError(BootError::deviceNotUpdated, error);
    isResolved |= !has(error, BootError::partitionNotFound);
    isChanged |= error.ok();
  }
  if (!isResolved) return bootError(BootError::partitionNotFound);
  return isChanged ? Error() : bootError(BootError::nothingToChange);
}

Error BcdEntryRetargeter::retargetDevice(nt_boot_entry& entry, const DiskPtr& disk, LoaderKind kind,
                                         DeviceSelector which) {
  const std::uint32_t numbering = menu_->partitionNumbering();
  if (numbering >= numberingSchemes) return bootError(BootError::menuUnusable);
  const EntryPartition named = resolveEntryPartition(entry, disk, numbering, which);
  if (named.isBootDevice || named.isLocateDevice) return {};

  PartitionPtr target;
  const Error noTarget = named.partition ? findTargetPartition(named.partition, kind, target) : Error();
  // The result replaces the target even when it is null. A counterpart that was followed correctly
  // but lacks the system's folder is thus dropped, and a device that resolved to nothing can still
  // be found by its folder.
  if (kind == LoaderBios && entry.deviceLocation(which).partitionNumber && !entry.systemRoot().empty()) {
    target = findByContents(entry, which, target);
  }
  if (!target) return bootError(BootError::partitionNotFound, noTarget);
  if (kind == LoaderBios && leadsToClone(entry, which, *target)) return bootError(BootError::nothingToChange);
  return updateDevice(entry, *target, numbering, which);
}

/// The partition whose place among those that have the entry's folder is that of its number among the menu's. Numbers
/// may be from before a partition was lost or from afterwards; their order is the same.
PartitionPtr BcdEntryRetargeter::findByOrder(const BootEntryDevice& device,
                                             std::vector<PartitionPtr> partitions) const {
  std::set<std::uint32_t> numbers;
  for (BootEntryDevice each : numberedDevices_) {
    // Gives the copy this device's own number, so that the comparison below ignores numbers and
    // finds entries that differ in nothing else. The list itself isn't changed.
    const auto number = std::exchange(each.location.partitionNumber, device.location.partitionNumber);
    const bool isAlike = each.location == device.location && wstringEqualsNoCase(each.systemRoot, device.systemRoot);
    if (isAlike) numbers.insert(*number);
  }
  const auto own = numbers.find(*device.location.partitionNumber);
  // Places can be matched only one to one. The set drops duplicates, so two entries for the same
  // number count once.
  if (own == numbers.end() || numbers.size() != partitions.size()) return nullptr;
  std::ranges::sort(partitions, {}, [&](const PartitionPtr& each) { return each->getNumber(device.numbering); });
  // With numbers 2, 3, 5 in the menu and partitions now numbered 1, 2, 4, an entry with 3 is
  // second in its list and gets the second partition, number 2.
  return partitions[std::distance(numbers.begin(), own)];
}

/// Where the entry's Windows lies.
PartitionPtr BcdEntryRetargeter::findByContents(const nt_boot_entry& entry, DeviceSelector which,
                                                const PartitionPtr& followed) const {
  BootEntryDevice device;
  // Reads the OsDevice whichever device is being retargeted, because the folder that is searched
  // for belongs to the system.
  readBootEntryDevice(device, entry, menu_->partitionNumbering(), OsDevice);
  const std::vector<DiskPtr> disks = candidateSystemDisks(device, storePartition_->getDisk());
  const auto isNew = [this](const PartitionPtr& each) {
    return isChangedPartition(context_, each) || isUnmatchedPartition(context_, each);
  };
  // Those of the disk that have the folder, if this commit has added to the disk. A Windows on one that isn't plugged
  // in may have had a folder of the same name.
  std::vector<PartitionPtr> partitions;
  const auto& signature = device.location.diskSignature;
  if (!disks.empty() && (!signature || signature == disks.front()->getEngineValue261())) {
    partitions = all(disks.front()->getPartitions());
    // With no new or changed partition on the disk the list stays empty, which turns off both the
    // matching by order and the last resort at the end.
    if (std::ranges::none_of(partitions, isNew)) partitions.clear();
    std::erase_if(partitions, [&](const PartitionPtr& each) { return !holdsFolder(each, device.systemRoot); });
  }
  // Later the entry has its new number.
  const PartitionPtr inOrder = which == OsDevice ? findByOrder(device, partitions) : nullptr;
  const PartitionPtr named = chooseSystemPartition(device, disks);
  // The first candidate that has the folder wins: the match by order, then the reading of the
  // numbers that found more systems, then the other one. A candidate may be null or appear twice
  // without harm.
  for (const PartitionPtr& partition : {inOrder, hasNumbersOfSnapshot_ ? followed : named, named, followed}) {
    if (holdsFolder(partition, device.systemRoot)) return partition;
  }
  std::erase_if(partitions,
                [&](const PartitionPtr& each) { return isKnown(startedSystems_, each, device.systemRoot); });
  // Last resort: the only partition with the folder that no numbered entry leads to. Of two such
  // partitions, one of them started by another entry, the other is taken; if two are left, it
  // would be a guess, and null is returned.
  return partitions.size() == 1 ? partitions.front() : nullptr;
}

/// Whether the menu has the disk's present signature. An older one is a clone's then, or that of what came back later.
bool BcdEntryRetargeter::knowsItsDisk() const {
  const MenuEntryPtr manager = menu_->bootManagerEntry();
  // Without a boot manager entry the location is empty, has no signature, and the answer is no.
  const Location own = manager ? manager->deviceLocation(ApplicationDevice) : Location();
  return own.diskSignature && samePartition(findCarrier(own, storePartition_->getDisk()), storePartition_);
}

/// Where another disk still carries the old values, only the menus on the changed disk follow it.
bool BcdEntryRetargeter::leadsToClone(const nt_boot_entry& entry, DeviceSelector which,
                                      const partition_info& target) const {
  const DiskPtr menuDisk = storePartition_->getDisk();
  const Location location = entry.deviceLocation(which);
  // On the menu's own disk, a device is left alone only if the menu knows the disk's present
  // signature, the device carries another one, and the target starts where it did in the snapshot.
  // If the target has moved or is new, the device follows it.
  if (samePartitionLocation(target.getDisk(), menuDisk)) {
    const PartitionPtr before = findPartitionsInWorkspace(context_.snapshotWorkspace, target.getIdentifier());
    return isDiskKnown_ && location.diskSignature && location.diskSignature != menuDisk->getEngineValue261() &&
           before && before->getStartSector() == target.getStartSector();
  }
  // The target is on another disk. If the device still finds a partition on the present computer,
  // by something other than a number, and that lies on a third disk or the menu's own, it works
  // and keeps its values.
  const PartitionPtr named = resolveEntryPartition(entry, menuDisk, menu_->partitionNumbering(), which).partition;
  return named && !location.partitionNumber && !samePartitionLocation(named->getDisk(), target.getDisk());
}

Error BcdEntryRetargeter::findTargetPartition(const PartitionPtr& former, LoaderKind kind, PartitionPtr& target) const {
  if (kind == LoaderBios) {
    target = findResultingPartition(context_, former);
    // A partition without a resulting one may still be there under its old identifier, so the
    // store's computer is searched for that.
    if (!target) target = findPartitionOnComputer(storePartition_->getDisk()->getComputer(), former->getIdentifier());
    return target ? Error() : bootError(BootError::noBiosTarget);
  }
  const std::vector<PartitionPtr> copies = collectLivePartitionsByOrigin(context_, former);
  // Several live copies give no target, since nothing here tells which of them the menu should
  // start.
  target = kind == LoaderEfi && copies.size() == 1 ? copies.front() : nullptr;
  return target ? Error() : bootError(BootError::noEfiTarget);
}

Error BcdEntryRetargeter::updateDevice(nt_boot_entry& entry, const partition_info& target, std::uint32_t numbering,
                                       DeviceSelector which) {
  Location location = entry.deviceLocation(which);
  if (location.isEmpty()) return {};
  const DiskPtr disk = target.getDisk();
  const std::uint32_t scheme = disk ? disk->getEngineValue266() : 0;
  if (scheme != Scheme::mbr && scheme != Scheme::gpt) return bootError(BootError::deviceNotUpdated);

  const DiskPtr menuDisk = storePartition_->getDisk();
  const bool isMbr = scheme == Scheme::mbr;
  // True when the fields don't fit the target's disk: an MBR target with a GUID present, or a GPT
  // target with none. The comparison below is skipped then, because pointAt fills only fields that
  // are there and can't reveal the missing ones.
  const bool changesStyle = isMbr == (location.diskGuid || location.partitionGuid);
  if (!changesStyle && pointAt(location, target, menuDisk, numbering) == location) {
    return bootError(BootError::nothingToChange);
  }
  // Has to stay ahead of resetDevice, the first call that edits the entry.
  if (isTrial_) {
    hasChanged_ = true;
    return {};
  }
  if (changesStyle) {
    if (!entry.resetDevice(which, isMbr)) return bootError(BootError::deviceNotUpdated);
    // Read again, as the reset decides which fields are present, and pointAt fills just those.
    location = entry.deviceLocation(which);
  }
  if (Error error = entry.setDeviceLocation(which, pointAt(location, target, menuDisk, numbering)); error.failed()) {
    return bootError(BootError::deviceNotUpdated, error);
  }
  // Set before the loader is changed: if that fails, the device has been edited all the same and
  // the files need writing back.
  hasChanged_ = true;

  // Only then: UEFI starts from MBR disks too, and such an entry has to keep its loader.
  const LoaderKind loader = loaderFor(isMbr);
  // An entry that states no loader kind is taken to have the right one.
  const bool changesLoader = changesStyle && entry.loaderKind().value_or(loader) != loader;
  return !changesLoader || entry.setLoaderKind(loader) ? Error() : bootError(BootError::deviceNotUpdated);
}

/// A store that wasn't copied stays with its firmware, on whatever kind of disk its system lies.
LoaderKind BcdEntryRetargeter::loaderFor(bool isOnMbr) const {
  if (entryDisk_) return isOnMbr ? LoaderBios : LoaderEfi;
  if (isEfiSystemPartition(*storePartition_)) return LoaderEfi;
  // Here the store isn't on an EFI system partition, and MBR on either side decides for BIOS: a
  // store on an MBR disk keeps LoaderBios even when its Windows now lies on GPT.
  return isOnMbr || storePartition_->getDisk()->getEngineValue266() == Scheme::mbr ? LoaderBios : LoaderEfi;
}

Error BcdEntryRetargeter::updateDeviceChecked(nt_boot_entry& entry, const partition_info& target,
                                              DeviceSelector which) {
  const std::uint32_t numbering = menu_->partitionNumbering();
  // For callers that don't come through retargetDevice, which makes the same check before
  // numbering is used.
  return numbering < numberingSchemes ? updateDevice(entry, target, numbering, which)
                                      : bootError(BootError::menuUnusable);
}

Error BcdEntryRetargeter::createWindowsEntry(const partition_info& target, MenuEntryPtr& entry) {
  Error error;
  const Error written = menu_->writeTogether([&] {
    MenuEntryPtr created;
    error = menu_->createEntry(u"Windows", created);
    if (error.ok()) error = updateDeviceChecked(*created, target, OsDevice);
    if (error.ok()) error = updateDeviceChecked(*created, target, ApplicationDevice);
    if (error.ok()) entry = created;
    // Removed within the same group of writes, so that a half-made entry doesn't stay in the menu.
    if (error.failed() && created) std::ignore = menu_->removeEntry(*created);  // it would start nothing
  });
  // The entry's own error comes first; that of writing is reported only if the entry itself went
  // well.
  if (error.ok()) error = written;
  return error.ok() ? error : bootError(BootError::entryNotCreated, error);
}

Error BcdEntryRetargeter::createEntryForSystem(LoaderKind kind, MenuEntryPtr& entry) {
  PartitionPtr target;
  const Error error = recreatePartition_ ? findTargetPartition(recreatePartition_, kind, target) : Error();
  // Without a partition to recreate the target stays null, and this fails with no further cause.
  return target ? createWindowsEntry(*target, entry) : bootError(BootError::entryNotCreated, error);
}

Error BcdEntryRetargeter::replaceEntry(const nt_boot_entry& entry, LoaderKind kind) {
  const MenuEntryPtr standard = menu_->defaultEntry();
  const bool isDefault = standard && standard->identifier() == entry.identifier();
  MenuEntryPtr created;
  // The old entry goes last. If creating the new one or handing over the default fails, the menu
  // still has the entry it had.
  Error error = createEntryForSystem(kind, created);
  if (error.ok() && isDefault && !menu_->setDefaultEntry(*created)) error = bootError(BootError::deviceNotUpdated);
  if (error.ok()) error = menu_->removeEntry(entry);
  return error.ok() ? error : bootError(BootError::entryNotReplaced, error);
}

}  // namespace kel
