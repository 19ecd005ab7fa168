/*
 * Presents a disk of the engine to the partitioning core through DiskAdapter. Geometry and
 * interface data are copied into properties once, on construction, while sector access goes
 * through a WholeDisk medium wrapped in a restricted view. Locks are the engine's own disk-volume
 * locks. checkUnused tests a range against the disk's used places and its busy partitions, and
 * invalidate marks the engine's tables as unread.
 */
#include "engine/bridge/disk_adapter.h"

#include "common/trace.h"
#include "engine/model/computer.h"
#include "engine/model/holder_enumerator.h"
#include "engine/model/locks.h"
#include "engine/model/notify.h"
#include "engine/model/table_io.h"
#include "fdisk/core/keys.h"
#include "fdisk/core_errors.h"
#include "resizer/foreign/signatures.h"

namespace Fdisk {

namespace {

// A partition without a volume, or whose handler is locked now, counts as free. If a lock state
// exists, only its deferred bit means use. Otherwise a write lock is tried and dropped again, so
// the answer holds for that moment only.
bool isInUse(holder& partition) {
  if (!partition.volume || vol_handler::isLockedNow(partition.volume.get())) return false;
  const std::uint32_t before = partition.volume->lockState;
  if (before != 0) return before & volumeLockDeferred;
  // The lock isn't kept: the system can't take notice of a change of a partition that is open.
  const bool isFree =
      partition.lockVolume(volumeLockWrite, true) && !(partition.volume->lockState & volumeLockDeferred);
  // Runs after a failed try as well, and names the deferred bit too, so that a lock that was only
  // put off doesn't stay behind.
  traceText(1, partition.unlockVolume(volumeLockWrite | volumeLockDeferred));
  return !isFree;
}

class WholeDisk final : public Medium {
 public:
  explicit WholeDisk(stddisk& disk) : Medium(disk), disk_(disk) {}
  bool holdsVolume() override {
    // One bad sector must not hide all others, as it would in the exact reads of this class.
    return holdsWholeDiskFileSystem(disk_) ||
           !resizer::findSignatures(disk_, 0, lastSector() + 1, resizer::LookAt::start).empty();
  }

 private:
  stddisk& disk_;
};

class DiskAdapter final : public Disk {
 public:
  // medium_ is declared before view_, so it is built before the view that points to it and
  // destroyed after it.
  explicit DiskAdapter(stddisk& disk) : disk_(disk), medium_(disk), view_(&medium_, SimpleDiskRestricted::passThrough) {
    const Geometry& geometry = disk.geometry();
    setId(disk.getNumber());
    properties.set(Keys::sectorSize, disk.sectorSize());
    properties.set(Keys::advancedLocus, AdvancedLocus(geometry.sectorsPerTrack, geometry.lastHead, disk.lastSector()));
    properties.set(Keys::hdInterfaceHost, disk.interface.host);
    properties.set(Keys::hdInterfaceBus, disk.interface.bus);
    properties.set(Keys::hdInterfaceTarget, disk.interface.target);
    properties.set(Keys::hdInterfaceType, disk.interface.type);
    properties.set(Keys::diskNumber, disk.getSystemNumber());
    properties.set(Keys::emulated, disk.getComputer() && disk.getComputer()->isEmulated());
    properties.set(Keys::corrupted, false);
    logPrintf("Fdisk2: Use Disk %u host= %u bus = %u target = %u", id(), disk.interface.host, disk.interface.bus,
              disk.interface.target);
  }

  void accept(LocationVisitor&) override {}
  SimpleDisk& simpleDisk() override { return view_; }

  Common::Error lock() override {
    if (!disk_.isWritable()) return coreError(ErrorCode::diskReadOnly);
    // A disk held as a whole is refused before any lock is tried, with the same error as a failed
    // lock.
    const bool isLocked = !disk_.isHeldAsWhole() && lockDiskVolume(&disk_, volumeLockOrdinary);
    return isLocked ? Common::Error() : coreError(ErrorCode::diskNotLocked);
  }
  Common::Error unlock() override { return unlockDiskVolume(&disk_, volumeLockOrdinary); }

  Common::Error checkUnused(std::uint64_t first, std::uint64_t count) override {
    // Both ranges are half-open. With first 100 and count 50, a place at 150 misses, and so does
    // one at 90 with 10 sectors, since 100 < 100 is false.
    const auto isHit = [&](const auto& place) {
      return place.first < first + count && first < place.first + place.count;
    };
    bool isUsed = std::ranges::any_of(disk_.usedAndLost, isHit);
    for (HolderEnumerator onDisk(disk_, walkOnly, &disk_.getLayout(layoutAsRead)); !isUsed && onDisk.next();) {
      holder& item = *onDisk.current();
      // isInUse comes last because it may lock the volume; partitions outside the range are never
      // touched.
      isUsed = item.isPartition() && isHit(item) && isInUse(item);
    }
    return isUsed ? coreError(ErrorCode::volumeInUse) : Common::Error();
  }

  // Only a failed sync reaches the caller. The Invalidate request is sent even then, and its own
  // failure is just kept in pendingOperation.
  Common::Error invalidate(const DiskMap&) override {
    disk_.tableUnread = true;
    const Common::Error lost = disk_.sync();
    // A system that can't take notice now is told again later.
    disk_.pendingOperation = disk_.transfer(IoOp::Invalidate, 0, nullptr, 0).failed();
    return lost;
  }

 private:
  stddisk& disk_;
  WholeDisk medium_;
  SimpleDiskRestricted view_;
};

}  // namespace

std::unique_ptr<Disk> makeDiskAdapter(stddisk& disk) { return std::make_unique<DiskAdapter>(disk); }

}  // namespace Fdisk
