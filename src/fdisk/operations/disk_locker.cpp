/*
 * Works out which disks a change of portions can touch, and locks them in the order of one list
 * without repeats. For a dynamic volume a seeker first notes the volume's disks, then asks the
 * owning driver for their group. The locks belong to the disks and not to the locker, so a second
 * locker for the same portion can release them.
 */
#include "fdisk/operations/disk_locker.h"

#include <algorithm>

#include "fdisk/core/stage.h"

namespace Fdisk::Utility {

void LdmDiskGroupSeeker::visitLdm(LdmLocation& location) {
  for (const auto& [key, piece] : location.subDisks) volumeDisks.push_back(piece.diskId);
}

// Needs visitLdm to have run first: with volumeDisks empty, no group matches.
void LdmDiskGroupSeeker::visitLdmDriver(DiskGroupDriver& driver) {
  for (const auto& [groupId, members] : driver.GetDiskGroups()) {
    // Of a volume that lost a disk, the others tell the group.
    if (std::ranges::find_first_of(volumeDisks, members) != volumeDisks.end()) groupDisks = members;
  }
  groupDisks.sort();  // whoever locks the same disks begins with the same one
}

DiskLocker::DiskLocker(std::uint32_t stageId, std::uint32_t computerId, std::uint32_t portionId)
    : DiskLocker(findComputer(stageId, computerId)) {
  addPortion(computer_.psManager().findHeadPortion(portionId));
}

DiskLocker::DiskLocker(std::uint32_t stageId, std::uint32_t computerId, const std::list<std::uint32_t>& portionIds)
    : DiskLocker(findComputer(stageId, computerId)) {
  for (const std::uint32_t portionId : portionIds) addPortion(computer_.psManager().findPortion(portionId));
}

void DiskLocker::addPortion(const PSPortion& portion) {
  LdmDiskGroupSeeker seeker;
  PSDriver& owner = computer_.driverFactory().getDriver(portion.ownerId);
  portion.location().accept(seeker);
  owner.Accept(seeker);
  for (const std::uint32_t diskId : seeker.groupDisks) addDisk(diskId);

  struct Adder : DiskIdVisitor {
    explicit Adder(DiskLocker& to) : locker(to) {}
    void visitDiskId(std::uint32_t id) override { locker.addDisk(id); }
    DiskLocker& locker;
  } adder(*this);
  // An ordinary partition gets its disks only here. For a dynamic volume this adds those that no
  // group listed.
  portion.location().accept(adder);
}

void DiskLocker::addDisk(std::uint32_t diskId) {
  if (computer_.disks().contains(diskId) && std::ranges::count(diskIds_, diskId) == 0) diskIds_.push_back(diskId);
}

Common::Error DiskLocker::lock() {
  for (auto id = diskIds_.cbegin(); id != diskIds_.cend(); ++id) {
    const auto disk = computer_.disks().find(*id);
    Common::Error refusal = disk == computer_.disks().end() ? Common::Error() : disk->second->lock();
    if (refusal.ok()) continue;
    // The disk that refused is left out: if 0 and 1 are locked and 2 refuses, 0 and 1 are
    // released.
    unlockUpTo(id);
    return refusal;
  }
  return {};
}

Common::Error DiskLocker::unlock() {
  unlockUpTo(diskIds_.cend());
  return {};
}

void DiskLocker::unlockUpTo(std::list<std::uint32_t>::const_iterator end) {
  Common::Error first;
  for (auto id = diskIds_.cbegin(); id != end; ++id) {
    const auto disk = computer_.disks().find(*id);
    const Common::Error error = disk == computer_.disks().end() ? Common::Error() : disk->second->unlock();
    // A failure doesn't end the loop, or the disks behind it would stay locked.
    if (first.ok()) first = error;
  }
  throwIfFailed(first);
}

Common::Error lockPortionDisks(std::uint32_t stageId, std::uint32_t computerId, std::uint32_t portionId) {
  return resultOf([&] { throwIfFailed(DiskLocker(stageId, computerId, portionId).lock()); });
}

// Finds the disks from the portion again, so the portion must still be in the head layer. A
// failure of unlock() comes as an exception, which resultOf turns into the result.
Common::Error unlockPortionDisks(std::uint32_t stageId, std::uint32_t computerId, std::uint32_t portionId) {
  return resultOf([&] { DiskLocker(stageId, computerId, portionId).unlock(); });
}

}  // namespace Fdisk::Utility
