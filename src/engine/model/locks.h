// Locks on the volumes and disks of the model.
#pragma once

#include <cstdint>

class holder;
class lu_computer;
class stddisk;

enum DiskModelLockOperation : int { createModelLock = 0, deleteModelLock = 1, enterModelLock = 2, leaveModelLock = 3 };
/// Guards what change notices touch. Recursive.
void diskModelLock(int operation);

/// Volumes that are held for writing although their lock was put off.
extern std::uint32_t lockedForWritingCount;

/// Releases the mask on every volume. Disks stay locked.
void unlockAllVolumes(std::uint32_t mask);

// The masks are those of vol_handler.h. Each lock is undone by one unlock.

/// The disk against other programs, counted, and the volume of its table where there is one.
[[nodiscard]] bool lockDiskVolume(stddisk* disk, std::uint32_t mask);
void unlockDiskVolume(stddisk* disk, std::uint32_t mask);
[[nodiscard]] bool lockDiskAsVolume(stddisk* disk, std::uint32_t mask);
void unlockDiskAsVolume(stddisk* disk, std::uint32_t mask);
/// All volumes of the disk but one. Failed: which leaves none locked.
[[nodiscard]] bool lockDiskVolumes(stddisk& disk, std::uint32_t mask, bool& failed, bool checkOnly,
                                   std::uint32_t exceptHolder);
void unlockDiskVolumes(stddisk& disk, std::uint32_t mask, std::uint32_t exceptHolder);
/// The disk and the one that the BIOS starts from.
[[nodiscard]] bool lockDiskAndBootDisk(stddisk& disk, std::uint32_t mask);
void unlockDiskAndBootDisk(stddisk& disk, std::uint32_t mask);
[[nodiscard]] bool lockVolumeOfComputer(lu_computer& computer, bool lock, std::uint32_t mask);

bool isHolderVolumeLockedNow(const holder& item);
/// Whether lockDiskVolume holds the disk: changes reported of it are our own.
bool isDiskLocked(const stddisk& disk);
