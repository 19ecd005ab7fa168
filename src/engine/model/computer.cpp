/*
 * Keeps a computer's disks in two forms that must agree: a vector that owns them and the chain of
 * next pointers from firstDisk, which loops such as the one in rescan follow. Change notices only
 * leave flags and entries under DiskModelGuard. refreshChangedComputer turns these into
 * tableUnread marks and calls rebuildDiskList when the set of disks changed; a later rescan reads
 * the marked tables and ties volumes to holders. The base versions of the questions to the system
 * find nothing or answer that they aren't supported, so a derived computer overrides what it can
 * answer.
 */
#include "engine/model/computer.h"

#include <algorithm>
#include <unordered_map>

#include "common/error_codes.h"
#include "common/trace.h"
#include "engine/bridge/core_computer.h"
#include "engine/bridge/easy_volumes.h"
#include "engine/files/open_partition.h"
#include "engine/model/holder_enumerator.h"
#include "engine/model/holders.h"
#include "engine/model/ids.h"
#include "engine/model/layout.h"
#include "engine/model/letters.h"
#include "engine/model/locks.h"
#include "engine/model/model.h"
#include "engine/model/not_supported.h"
#include "engine/model/notify.h"
#include "platform/uefi/boot_order.h"

using Common::Error;

lu_computer::lu_computer() : number(computerIds().drawStable()) {}
lu_computer::~lu_computer() = default;

stddisk& lu_computer::addDisk(std::unique_ptr<stddisk> disk) {
  DiskModelGuard guard;
  auto position = disks_.end();
  // The search runs from the end and stops behind the last disk that sorts before the new one. A
  // disk equal to others goes in front of them: with 1, 3, 5 a second 3 lands between 1 and the
  // old 3.
  if (capability & sortsDisks) {
    while (position != disks_.begin() && !diskOrderLess(**std::prev(position), *disk)) --position;
  }
  stddisk& added = **disks_.insert(position, std::move(disk));
  linkDisks();
  return added;
}

std::unique_ptr<stddisk> lu_computer::removeDisk(stddisk& disk) {
  // Both calls come before the guard is taken, while the disk is still linked. They have run even
  // when the disk then isn't found and null is returned.
  closePartitionsOf(disk);
  dropCoreDisk(*this, disk);
  DiskModelGuard guard;
  const auto found = std::ranges::find(disks_, &disk, &std::unique_ptr<stddisk>::get);
  if (found == disks_.end()) return nullptr;
  std::unique_ptr<stddisk> removed = std::move(*found);
  disks_.erase(found);
  // linkDisks only sets the pointers of disks still in the vector, so this one would go on leading
  // into the computer's chain.
  removed->next = nullptr;
  linkDisks();
  rebuildFilteredHolderList();
  return removed;
}

// Has to follow every change of disks_. Going from back to front, each disk gets the one handled
// before it: for A and B, B ends the chain, A points to B, and firstDisk is A.
void lu_computer::linkDisks() {
  firstDisk = nullptr;
  for (auto disk = disks_.rbegin(); disk != disks_.rend(); ++disk) {
    (*disk)->next = firstDisk;
    firstDisk = disk->get();
  }
}

VolHandlerPtr lu_computer::createVolumeHandler() { return VolHandlerPtr(new vol_handler); }

Error lu_computer::start(std::uint32_t flags) {
  // Set before startImpl, so that an override already finds the capability there.
  if (!isEmulated() && Uefi::isFirmwareBootOrderReadable()) capability |= bootsFromFirmware;
  return startImpl(flags);
}
Error lu_computer::startImpl(std::uint32_t) { return {}; }

Error lu_computer::getFirmwareBootEntries(holder&, std::vector<FirmwareBootEntryRecord>&) { return notSupported(); }
Error lu_computer::restoreFirmwareBootEntries(holder&, const std::vector<FirmwareBootEntryRecord>&) {
  return notSupported();
}

Error lu_computer::rebuildDiskList(std::uint32_t flags) {
  constexpr std::uint32_t compositeVolumes = 0x10;
  compositeFlag = flags & compositeVolumes;
  for (stddisk* disk = firstDisk; disk; disk = disk->next) {
    // A disk that is gone stays in the list, closed and marked. refreshChangedComputer finds the
    // mark and reports it.
    if (!disk->open || disk->isDynamicVolumeDisk() || !disk->isUnavailable()) continue;
    DiskModelGuard guard;  // notices look for disks by their numbers, which go with the drive
    traceText(3, disk->close());
    disk->open = false;
    disk->stateWord |= diskIsGone;
  }
  std::uint32_t count = 0;
  if (Error error = getDriveCount(count); error.failed()) return error;
  for (std::uint32_t drive = 1; drive <= count; ++drive) {
    const stddisk* known = findDiskBySystemNumber(this, drive);
    // A closed disk doesn't count as known. If drive 2 was closed above and the system has a drive
    // 2 again, that one is opened as a new disk.
    if (known && known->open) continue;
    std::unique_ptr<stddisk> disk;
    // The others are there for the user even if this one is not.
    traceText(1, openDrive(drive, disk));
    if (disk) addDisk(std::move(disk));
  }
  listDisksForCore(*this);
  return {};
}

// For disks whose tables weren't read in this rescan: their current holders take over the volumes
// of the saved ones with the same id. A holder whose id the saved layout lacks, such as a queued
// new partition, keeps the volume it has.
static void takeVolumesOfSavedLayout(stddisk& disk) {
  std::unordered_map<std::uint32_t, vol_handler*> volumes;  // by the partition's id
  HolderEnumerator saved(disk, walkOnly, &disk.getLayout(savedLayout));
  while (saved.next()) {
    if (saved.current()->isPartition()) volumes[saved.current()->getId()] = saved.current()->volume.get();
  }
  for (holder* item = disk.holders.head; item; item = item->link.next) {
    const auto volume = volumes.find(item->getId());
    if (volume != volumes.end() && item->volume.get() != volume->second) item->setVolumeHandler(volume->second);
  }
}

// The saved layouts are those that the disks hold. Current ones may carry changes that wait for the commit: a disk that
// was read before is read again only when the caller says that there are none.
Error lu_computer::rescan(std::uint32_t& flags) {
  const bool nothingQueued = flags & rescanReadsTables;
  std::vector<stddisk*> read;
  for (stddisk* disk = firstDisk; disk; disk = disk->next) {
    const bool isKnown = disk->getLayout(savedLayout).state.style;
    // A saved style of 0 means that the disk was never read, so it is read even while changes
    // wait. A known disk that is skipped keeps its tableUnread mark for a later rescan.
    if (!disk->open || disk->isDynamicVolumeDisk() || !disk->tableUnread || (isKnown && !nothingQueued)) continue;
    traceText(1, readDiskAgain(*disk, nothingQueued));
    disk->getLayout(savedLayout) = {};
    read.push_back(disk);
  }
  rescanAllDisks(*this);
  if (refreshVolumes()) flags |= rescanChangedVolumes;
  for (stddisk* disk = firstDisk; disk; disk = disk->next) {
    // Layouts are copied only after refreshVolumes has run. The other disks take over volumes
    // alone, because a copy would mix up queued changes with what is on the disk.
    if (std::ranges::find(read, disk) != read.end()) {
      copyDiskLayout(*disk, savedLayout, *disk, currentLayout);
    } else {
      takeVolumesOfSavedLayout(*disk);
    }
  }
  auto* withCore = dynamic_cast<plain_computer*>(this);
  if (nothingQueued && compositeFlag && withCore) detectEasyVolumes(*withCore);
  return {};
}

Error lu_computer::getDriveCount(std::uint32_t& count) {
  count = 0;
  return {};
}

Error lu_computer::openDrive(std::uint32_t, std::unique_ptr<stddisk>& disk) {
  // rebuildDiskList goes by the pointer and not by the error, so it must be null here.
  disk.reset();
  return notSupported();
}

Error lu_computer::getFreeLetters(std::uint32_t& mask) {
  mask = 0;
  return {};
}

Error lu_computer::getVolumeCount(std::uint32_t& count) {
  count = 0;
  return {};
}

Error lu_computer::openVolume(std::uint32_t, VolHandlerPtr& handler) {
  handler.reset();
  return {};
}

Error lu_computer::getVolumeNumberOfPath(const char16_t*, std::uint32_t& volume) {
  volume = 0;
  return {};
}

void lu_computer::onDiskSetChanged() {
  DiskModelGuard guard;
  pendingChange |= diskSetChanged;
  deviceChangeFlag = true;
}

void lu_computer::onAllDisksChanged() {
  DiskModelGuard guard;
  pendingChange |= allDisksChanged;
  deviceChangeFlag = true;
}

void lu_computer::noteChange(const ChangeEntry& change) {
  DiskModelGuard guard;
  // A repeated notice leaves one entry, however often it comes.
  if (std::ranges::find(changes, change) == changes.end()) changes.push_back(change);
  deviceChangeFlag = true;
}

void lu_computer::onDiskChanged(std::uint32_t disk) {
  DiskModelGuard guard;
  // A number that no disk here has is noted too. noteChange takes the guard again while it is
  // held, so one thread must be able to enter it twice.
  const stddisk* changed = findComputerDisk(this, disk);
  if (!changed || !getDiskLockState(*changed)) noteChange({disk, 0, 0, 0});
}

void lu_computer::onDiskRangeChanged(std::uint32_t disk, std::uint64_t first, std::uint64_t count) {
  // A count of 0 in an entry means the whole disk, so an empty range must not be stored.
  if (count) noteChange({disk, 0, first, count});
}

void lu_computer::onVolumeChanged(std::uint32_t volume) { noteChange({0, volume, 0, 0}); }

// Compares the volume's id with the holders' GUIDs, on dynamic volume disks only. A volume that
// can't tell its id has no disk.
stddisk* plain_computer::findDiskOfVolume(vol_handler& handler) {
  Common::Guid id;
  if (handler.getUniqueIdTail(id).failed()) return nullptr;
  for (holder* item = nextHolder(nullptr, this); item; item = nextHolder(item, this)) {
    stddisk& disk = *item->getDisk();
    const bool isDynamic = disk.isDynamicVolumeDisk() && disk.getLayoutStyle() == layoutDynamic;
    if (isDynamic && item->getGuid() && *item->getGuid() == id) return &disk;
  }
  return nullptr;
}

std::unique_ptr<disk_easy_vol> local_computer::createEasyVolumeDisk(const Common::WString& name,
                                                                    std::uint32_t systemNumber) {
  auto disk = std::make_unique<disk_easy_vol>(this, Common::toUtf8(name), "", layoutDynamic);
  disk->systemNumber = systemNumber;
  return disk;
}

// Called after the change was noted, so that whoever is told already finds it.
static Error tellUsersOfModel() {
  notifyModelChanged();
  return {};
}

Error local_computer::notifyDiskSetChanged() {
  onDiskSetChanged();
  return tellUsersOfModel();
}

Error local_computer::notifyDisksChanged() {
  onAllDisksChanged();
  return tellUsersOfModel();
}

Error local_computer::notifyDiskRangeChanged(std::uint32_t disk, std::uint64_t first, std::uint64_t count) {
  onDiskRangeChanged(disk, first, count);
  return tellUsersOfModel();
}

Error local_computer::notifyDiskChanged(std::uint32_t disk) {
  onDiskChanged(disk);
  return tellUsersOfModel();
}

Error local_computer::notifyVolumeChanged(std::uint32_t volume) {
  onVolumeChanged(volume);
  return tellUsersOfModel();
}

Error local_computer::findVolumeOfLocation(const std::uint32_t (&)[2], std::uint64_t, VolHandlerPtr& handler) {
  handler.reset();
  return {};
}

Error rescanComputer(lu_computer& computer, std::uint32_t& flags) {
  return computer.isStatic() ? Error() : computer.rescan(flags);
}

std::uint32_t refreshChangedComputer(lu_computer& computer, std::uint32_t startFlags) {
  constexpr std::uint32_t somethingIsGone = 2;
  std::uint32_t pending = 0;
  {
    DiskModelGuard guard;
    // Taken and cleared in one step under the guard: a notice that comes later sets the flags anew
    // for the next refresh.
    pending = std::exchange(computer.pendingChange, 0);
    for (stddisk* disk = computer.firstDisk; disk; disk = disk->next) {
      // Only notices for a whole disk match. {2, 0, 0, 0} marks disk 2 as unread, while the range
      // {2, 0, 100, 8} doesn't.
      const ChangeEntry wholeDisk{disk->getSystemNumber(), 0, 0, 0};
      const bool isReported = std::ranges::find(computer.changes, wholeDisk) != computer.changes.end();
      disk->tableUnread |= pending & allDisksChanged || isReported;
    }
  }
  // Runs after the guard is released; rebuildDiskList takes it for itself where it needs it.
  if (pending & diskSetChanged) traceText(1, computer.rebuildDiskList(startFlags));
  for (const stddisk* disk = computer.firstDisk; disk; disk = disk->next) {
    if (disk->stateWord & diskIsGone) return somethingIsGone;
  }
  return 0;
}
