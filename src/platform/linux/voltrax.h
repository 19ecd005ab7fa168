// The disks of this computer and the volumes on them, as the running system sees them. Disk images may stand in for
// them: docs/testing.md describes SALVADEX_DISKS and SALVADEX_FAULTS.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "common/error.h"
#include "common/guid.h"

/// An open disk, shared by all who open it.
class VxDrive;
using VxDriveHandle = std::shared_ptr<VxDrive>;

/// A partition that the system can mount.
class VxVolume;
using VxVolumeHandle = std::shared_ptr<VxVolume>;

// A failure names the disk or file, with the system's reason and number as its cause.

namespace VxStatus {
inline constexpr std::uint32_t accessDenied = 5;
inline constexpr std::uint32_t noSuchVolume = 20;
inline constexpr std::uint32_t mediumError = 23;
inline constexpr std::uint32_t lockHeld = 33;
inline constexpr std::uint32_t notSupported = 50;
inline constexpr std::uint32_t badValue = 87;
}  // namespace VxStatus

/// The number behind a failure of this library; 0 for none.
std::uint32_t vxStatus(const Common::Error& error);

// The library.

/// How a program uses the library. Some systems tell more ways to do without rights than this one.
struct VxInitParams {
  enum Mode : std::uint32_t { usual = 0x10, withoutRights = 0x20, withoutRightsToo = 0x40, needsRights = 0x80 };

  std::uint32_t mode = usual | needsRights;
};

struct VxInitInfo {
  bool hasNoRights = false;  // there are disks, and not one of them may be read; told if the program needs rights
  bool mayNotWrite = false;  // nor may one of them be written to
};

/// Fails when SALVADEX_DISKS or SALVADEX_FAULTS can't be used as they stand.
[[nodiscard]] Common::Error vxInitLibEx(const VxInitParams& params, VxInitInfo& info);
void vxDoneLib();
/// Whether the system has a partition in use that isn't on its disk any more.
bool vxNeedsRestart();
/// From then on the system keeps the partitions that it knows, whatever is written to the tables.
inline constexpr std::uint32_t vxKeepsSystemsPartitions = 1;
void vxSetGlobalFlags(std::uint32_t flags);

struct VxNotifyRecord {
  enum Kind : std::uint32_t { diskSet = 1, allDisks = 2, disk = 4, volume = 16, diskRange = 64 };

  Kind kind = diskSet;
  std::uint32_t number = 0;            // of the disk or volume
  std::uint64_t first = 0, count = 0;  // of a range
};

/// Called on a thread of the library, or on that of a vxNotify. Changes that this program made itself, or that happen
/// to a disk while it holds the lock, aren't told; that the disk is gone always is.
using VxNotification = void (*)(const VxNotifyRecord&);
void vxAddNotification(VxNotification callback);
/// The callback neither runs nor will run afterwards.
void vxRemoveNotification(VxNotification callback);
void vxNotify(const VxNotifyRecord& record);

// Drives. They are numbered from 1, and a number stays with its disk as long as the library runs.

struct VxDriveInfo {
  enum Bus : std::uint32_t { other = 1, ide = 3, usb = 7 };

  std::string path;  // "/dev/sda", or that of the image
  std::string model;
  std::uint64_t identity = 0;  // the same under another name or number; 0: the disk tells none
  std::uint64_t sectorCount = 0;
  std::uint32_t sectorSize = 512, physicalSectorSize = 512;
  std::uint32_t alignmentOffset = 0;  // in bytes
  std::uint32_t heads = 255, sectorsPerTrack = 63;
  Bus bus = other;
  std::optional<std::uint8_t> biosNumber;  // 0x80 for the disk that the computer starts from
  bool isReadOnly = false, isRemovable = false;
  bool isOffline = false;    // the system shows none of its partitions
  std::string storageSpace;  // "{GUID}" of the one that the system makes the disk from; no such system is known here
};

[[nodiscard]] Common::Error vxGetDrives(std::uint32_t& count);
[[nodiscard]] Common::Error vxOpenDrive(std::uint32_t number, VxDriveHandle& drive);
[[nodiscard]] Common::Error vxGetDriveInfo(VxDrive& drive, VxDriveInfo& info);
[[nodiscard]] Common::Error vxReadDrive(VxDrive& drive, std::uint64_t first, std::uint64_t count, void* buffer);
/// Refuses sectors of a partition that is in use, unless it is locked here.
[[nodiscard]] Common::Error vxWriteDrive(VxDrive& drive, std::uint64_t first, std::uint64_t count, const void* buffer);
/// What was written stands on the disk afterwards.
[[nodiscard]] Common::Error vxSyncDrive(VxDrive& drive);
/// The first sector from here on that may hold anything but zeros: images have holes. The disk's end when none does.
std::uint64_t vxNextWritten(VxDrive& drive, std::uint64_t sector);
/// Whether a mount, a RAID or the like has the disk itself, not partitions of it.
bool vxIsDriveHeld(VxDrive& drive);
/// The path of the disk that has kept somebody waiting longest; empty when nobody waits for one.
std::string vxGetBusyDrive();
/// Brings everything written to the disk and the system's partitions in line with the table. Fails when a partition
/// that would have to change is in use: the system sees the new table only after its next start then.
[[nodiscard]] Common::Error vxInvalidateDrive(VxDrive& drive);
/// Keeps other programs from changing the disk's table meanwhile. A second lock fails, whoever holds the first. The
/// name is what this program is told of its own lock; other programs see which process has it.
[[nodiscard]] Common::Error vxLockDrive(VxDrive& drive, const Common::WString& owner = {});
/// The program that holds the lock; empty when that can't be told.
Common::WString vxGetLockDriveOwner(VxDrive& drive);
[[nodiscard]] Common::Error vxUnlockDrive(VxDrive& drive);
/// Reports what could not be written. The disk itself is closed when nobody has it open any more.
[[nodiscard]] Common::Error vxClose(VxDriveHandle& drive);

struct VxCreateDiskParams {
  bool isGpt = false;
  std::uint32_t signature = 0;  // of an MBR
  Common::Guid diskGuid;        // of a GPT
};
/// Writes an empty table in place of the disk's. Boot code stays. Refused while one of its partitions is in use.
[[nodiscard]] Common::Error vxInitializeDrive(VxDrive& drive, const VxCreateDiskParams& params);
/// The system lets go of the disk's partitions until it is on line again. Refused while one of them is in use.
[[nodiscard]] Common::Error vxMakeDriveOffline(VxDrive& drive);
[[nodiscard]] Common::Error vxMakeDriveOnline(VxDrive& drive);
/// Takes the disk off line and out of the system. Only drivers of the SCSI family can.
[[nodiscard]] Common::Error vxMakeDriveInvisible(VxDrive& drive);
/// This system has no letters: only 0, for none, can be set.
[[nodiscard]] Common::Error vxSetVolumeLetterEx(VxDrive& drive, std::uint64_t first, std::uint64_t count,
                                                std::uint8_t letter);

// Volumes. They are numbered from 1, and a number stays with its partition as long as the library runs.

struct VxVolumeInfo {
  std::string path;  // "/dev/sda1", or the image's path and the number
  std::uint32_t drive = 0;
  std::uint64_t first = 0, count = 0;
  std::uint32_t sectorSize = 512;
  bool isGpt = false;
  Common::Guid type, unique;  // of a GPT partition
};

struct VxOpenFiles {
  std::uint32_t process = 0;
  std::vector<std::string> files;
  std::vector<std::uint64_t> fileIds;  // their inodes
};

/// The highest number. Those of partitions that are gone answer noSuchVolume.
[[nodiscard]] Common::Error vxGetVolumes(std::uint32_t& count);
/// The volume that holds a file or folder.
[[nodiscard]] Common::Error vxGetVolumeNumber(const std::string& path, std::uint32_t& number);
[[nodiscard]] Common::Error vxGetVolumeOfDevice(std::uint32_t major, std::uint32_t minor, std::uint32_t& number);
[[nodiscard]] Common::Error vxOpenVolume(std::uint32_t number, VxVolumeHandle& volume);
std::uint32_t vxNumberOf(const VxVolume& volume);
[[nodiscard]] Common::Error vxGetVolumeInfo(VxVolume& volume, VxVolumeInfo& info);
/// In the order in which it was mounted. Of an image none is known.
[[nodiscard]] Common::Error vxGetMountPoints(VxVolume& volume, std::vector<std::string>& points);
[[nodiscard]] Common::Error vxReadVolume(VxVolume& volume, std::uint64_t first, std::uint64_t count, void* buffer);
[[nodiscard]] Common::Error vxWriteVolume(VxVolume& volume, std::uint64_t first, std::uint64_t count,
                                          const void* buffer);
[[nodiscard]] Common::Error vxSyncVolume(VxVolume& volume);
enum VxLockMode : std::uint32_t {
  vxLockAlone = 1,   // fails with accessDenied while anything uses the volume, and nobody can mount it then
  vxLockByAgreement  // keeps off only programs that ask for the same lock, as for a drive; it may be mounted
};
/// Until it is unlocked. One lock doesn't stand in for the other.
[[nodiscard]] Common::Error vxLockVolume(VxVolume& volume, VxLockMode mode = vxLockAlone);
[[nodiscard]] Common::Error vxUnlockVolume(VxVolume& volume);
/// Whether no program has any of its sectors in use, also if the system doesn't show the volume itself.
bool vxIsUnused(const VxVolume& volume);
/// Whether the running system lives on it. Such a volume can be neither locked nor unmounted.
bool vxIsNeededBySystem(VxVolume& volume);
/// Whether it is mounted, or swapped to, and the running system can do without it.
bool vxMayDismountVolume(VxVolume& volume);
/// Unmounts it everywhere; never what the running system lives on.
[[nodiscard]] Common::Error vxDismountVolume(VxVolume& volume);
/// A number that changes with each write, by whomever.
[[nodiscard]] Common::Error vxGetVolumeStat(VxVolume& volume, std::uint64_t& stamp);
[[nodiscard]] Common::Error vxGetVolumeOpenedFiles(VxVolume& volume, std::vector<VxOpenFiles>& files);
/// The inodes of the same files, ascending and each once.
[[nodiscard]] Common::Error vxGetVolumeOpenedFileIDs(VxVolume& volume, std::vector<std::uint64_t>& ids);
[[nodiscard]] Common::Error vxSetVolumeLetter(VxVolume& volume, std::uint8_t letter);
/// Bit 0 is A. This system has none to give.
std::uint32_t vxGetFreeLetters();
/// Shows it again. This system hides none, so that only one that is gone fails.
[[nodiscard]] Common::Error vxUnhideVolume(VxVolume& volume);

// Each expects the table to be written already, and makes the system follow. A new volume that the system can't show
// before its next start, because the disk is in use, is noSuchVolume.
[[nodiscard]] Common::Error vxCreateVolumeEx(VxDrive& drive, std::uint64_t first, VxVolumeHandle& volume);
[[nodiscard]] Common::Error vxExtendVolume(VxVolume& volume);
[[nodiscard]] Common::Error vxDeleteVolume(VxVolume& volume);
