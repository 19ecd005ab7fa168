// Locks on the volumes and disks of the model. The masks are those of vol_handler.h.
#pragma once

#include <cstdint>

#include "common/error.h"

class holder;
class lu_computer;
class stddisk;

enum DiskModelLockOperation : int { createModelLock = 0, deleteModelLock = 1, enterModelLock = 2, leaveModelLock = 3 };
/// Guards what change notices touch. Recursive. It needs no creating.
void diskModelLock(int operation);

/// Holds it while it lives.
class DiskModelGuard {
 public:
  DiskModelGuard() { diskModelLock(enterModelLock); }
  ~DiskModelGuard() { diskModelLock(leaveModelLock); }
  DiskModelGuard(const DiskModelGuard&) = delete;
  DiskModelGuard& operator=(const DiskModelGuard&) = delete;
};

/// Volumes that are worked on although the system refused their lock, and those of them that are written to. From the
/// first on nobody is asked about another.
extern std::uint32_t putOffLockCount;
extern std::uint32_t lockedForWritingCount;

/// Forgets that the user wanted to go on without any disk's lock.
void askAboutDiskLocksAgain();

// An unlock that fails may have lost what was written before.

/// Releases the mask on every volume. Disks stay locked.
Common::Error unlockAllVolumes(std::uint32_t mask);

/// Keeps other programs from the disk and locks the volume of its table, where it has one. Ordinary locks are counted;
/// a write lock is one, however often it is taken. False for null, and when the user doesn't go on without the lock.
[[nodiscard]] bool lockDiskVolume(stddisk* disk, std::uint32_t mask);
Common::Error unlockDiskVolume(stddisk* disk, std::uint32_t mask);
[[nodiscard]] inline bool lockDiskAsVolume(stddisk* disk, std::uint32_t mask) { return lockDiskVolume(disk, mask); }
inline Common::Error unlockDiskAsVolume(stddisk* disk, std::uint32_t mask) { return unlockDiskVolume(disk, mask); }
/// The mask bits under which lockDiskVolume holds the disk. Changes reported of it are our own then.
std::uint32_t getDiskLockState(const stddisk& disk);

/// All volumes of the disk but one. Failed: one could not be locked, and none is. A check leaves none locked, either.
[[nodiscard]] bool lockDiskVolumes(stddisk& disk, std::uint32_t mask, bool& failed, bool checkOnly,
                                   std::uint32_t exceptHolder);
Common::Error unlockDiskVolumes(stddisk& disk, std::uint32_t mask, std::uint32_t exceptHolder);

/// The disk and, when its loader is found from there, the one that the BIOS starts from.
[[nodiscard]] bool lockDiskAndBootDisk(stddisk& disk, std::uint32_t mask);
Common::Error unlockDiskAndBootDisk(stddisk& disk, std::uint32_t mask);

/// The volume that the system runs from. True when that is none of the model's.
[[nodiscard]] bool lockVolumeOfComputer(lu_computer& computer, bool lock, std::uint32_t mask);

bool isHolderVolumeLockedNow(const holder& item);
