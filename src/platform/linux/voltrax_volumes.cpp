// The volumes of the disk library.

#include <fcntl.h>
#include <sys/file.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/swap.h>
#include <sys/sysmacros.h>

#include <algorithm>
#include <cerrno>
#include <set>

#include "platform/linux/disks/library.h"
#include "platform/linux/disks/open_files.h"
#include "platform/linux/disks/volume.h"
#include "platform/linux/voltrax.h"
#include "texts/drive_errors.h"

using Common::Error;
using vx::failure;
using vx::Library;
using vx::library;

namespace {

/// "/dev/sda1"; empty when the partition is gone.
std::string pathOf(const VxVolume& volume) {
  // A volume is known by its first sector, and the partition's number is looked up anew each time.
  const auto partition = volume.drive->volumeAt(volume.first);
  return partition ? volume.drive->partitionPath(partition->number) : std::string();
}

Error noSuchVolume(const std::string& name) { return failure(name, VxStatus::noSuchVolume, Text::volumeGone); }

/// The device that holds a path's file system.
std::uint64_t deviceOfPath(const std::string& path) {
  // Answers 0 when the path can't be examined or its mount isn't listed. vxGetVolumeOfDevice turns
  // that into noSuchVolume.
  struct statx status {};
  if (statx(AT_FDCWD, path.c_str(), 0, STATX_MNT_ID, &status) != 0) return 0;
  for (const vx::Mount& mount : vx::readMounts()) {
    // File systems such as btrfs report a device with major number 0, which is no block device.
    // For these the mount's source names the real one.
    if (mount.id == status.stx_mnt_id)
      return major(mount.device) != 0 ? mount.device : vx::blockDeviceNumber(mount.source);
  }
  return 0;
}

/// Without these the running system would go down.
bool isSystemMount(const std::string& point) { return point == "/" || point == "/boot" || point == "/usr"; }

}  // namespace

Error vxGetVolumes(std::uint32_t& count) {
  Library& state = library();
  const std::scoped_lock guard(state.lock);
  state.findDrives();
  for (std::uint32_t number = 1; number <= state.drives.size(); ++number) {
    VxDriveHandle drive;
    if (state.openDrive(number, drive).failed()) continue;
    drive->forget();
    // Called for its effect: the partition gets its entry in state.volumes, found by drive and
    // first sector.
    for (const vx::KernelPartition& partition : drive->volumes()) state.numberOf({number, partition.first});
  }
  // Counts all known volumes, so a number in this range may still fail to open when its partition
  // is gone. Callers going through the numbers must skip such failures.
  count = static_cast<std::uint32_t>(state.volumes.size());
  return {};
}

Error vxGetVolumeNumber(const std::string& path, std::uint32_t& number) {
  const std::uint64_t device = deviceOfPath(path);
  const Error error = vxGetVolumeOfDevice(major(device), minor(device), number);
  // The caller gave a path, so the error names that instead of the device numbers.
  return vxStatus(error) == VxStatus::noSuchVolume ? noSuchVolume(path) : error;
}

Error vxGetVolumeOfDevice(std::uint32_t major, std::uint32_t minor, std::uint32_t& number) {
  number = 0;
  const std::string name = std::to_string(major) + ":" + std::to_string(minor);
  std::uint32_t count = 0;
  // Refreshes the list before the search. The library's lock is free again afterwards, which
  // vxOpenVolume needs.
  if (Error error = vxGetVolumes(count); error.failed()) return error;
  // Block devices don't have major number 0, so the search is skipped and ends in noSuchVolume.
  for (std::uint32_t i = 1; i <= count && major != 0; ++i) {
    VxVolumeHandle volume;
    VxVolumeInfo info;
    if (vxOpenVolume(i, volume).failed() || vxGetVolumeInfo(*volume, info).failed()) continue;
    if (vx::blockDeviceNumber(info.path) != makedev(major, minor)) continue;
    number = i;
    return {};
  }
  return noSuchVolume(name);
}

Error vxOpenVolume(std::uint32_t number, VxVolumeHandle& volume) {
  volume.reset();
  Library& state = library();
  const std::scoped_lock guard(state.lock);
  // Numbers start at 1, and the entry for number 1 is at index 0.
  if (number == 0 || number > state.volumes.size()) return noSuchVolume(std::to_string(number));
  const vx::KnownVolume& known = state.volumes[number - 1];
  VxDriveHandle drive;
  if (state.openDrive(known.drive, drive).failed()) return noSuchVolume(state.drives[known.drive - 1].path);
  const auto partition = drive->volumeAt(known.first);
  if (!partition) return noSuchVolume(drive->source->path());
  // The size is the one of this moment; vxExtendVolume brings it up to date later.
  volume = std::make_shared<VxVolume>(number, std::move(drive), known.first, partition->count);
  return {};
}

std::uint32_t vxNumberOf(const VxVolume& volume) { return volume.number; }

Error vxGetVolumeInfo(VxVolume& volume, VxVolumeInfo& info) {
  info = {};
  const auto partition = volume.drive->volumeAt(volume.first);
  if (!partition) return noSuchVolume(volume.drive->source->path());
  info.path = volume.drive->partitionPath(partition->number);
  info.drive = volume.drive->number;
  info.first = partition->first;
  info.count = partition->count;
  info.sectorSize = volume.drive->sectorSize();
  const auto entry = volume.drive->tablePartitionAt(partition->first);
  // A partition without an entry in the table still counts as success. Path, place and sizes are
  // filled in then, while the type fields keep their defaults.
  if (!entry) return {};
  info.isGpt = entry->isGpt;
  info.type = entry->type;
  info.unique = entry->unique;
  return {};
}

Error vxGetMountPoints(VxVolume& volume, std::vector<std::string>& points) {
  points.clear();
  const std::string path = pathOf(volume);
  if (path.empty()) return noSuchVolume(volume.drive->source->path());
  const std::uint64_t device = vx::blockDeviceNumber(path);
  // Without a block device nothing can be mounted from it, so the list stays empty and the call
  // succeeds.
  if (device != 0) points = vx::mountPointsOf(device, vx::readMounts());
  return {};
}

Error vxReadVolume(VxVolume& volume, std::uint64_t first, std::uint64_t count, void* buffer) {
  return volume.transfer(IoOp::Read, first, count, buffer);
}

Error vxWriteVolume(VxVolume& volume, std::uint64_t first, std::uint64_t count, const void* buffer) {
  // transfer has one pointer type for both directions, hence the cast.
  return volume.transfer(IoOp::Write, first, count, const_cast<void*>(buffer));
}

Error vxSyncVolume(VxVolume& volume) { return volume.drive->sync(); }

// Takes a lock that binds just those programs that ask for it with flock too. It lasts as long as
// the descriptor in agreement stays open. The result is 0 or an errno.
static int lockByAgreement(const std::string& path, UniqueFd& agreement) {
  if (vx::blockDeviceNumber(path) == 0) return 0;  // partitions of an image are known to nobody else
  agreement.reset(open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
  // LOCK_NB makes a lock held elsewhere an immediate error instead of a wait.
  if (agreement.isOpen() && flock(agreement.get(), LOCK_EX | LOCK_NB) == 0) return 0;
  // Saved before reset, because closing the descriptor may change errno.
  const int error = errno;
  agreement.reset();
  return error;
}

// The two modes are independent of each other: one is remembered in isLocked, the other in the
// open agreement descriptor. Asking again for a lock already held succeeds without doing anything.
Error vxLockVolume(VxVolume& volume, VxLockMode mode) {
  if (mode == vxLockAlone ? volume.isLocked : volume.agreement.isOpen()) return {};
  const auto partition = volume.drive->volumeAt(volume.first);
  if (!partition) return noSuchVolume(volume.drive->source->path());
  if (mode == vxLockByAgreement) {
    const std::string path = volume.drive->partitionPath(partition->number);
    const int refusal = lockByAgreement(path, volume.agreement);
    return refusal ? failure(path, refusal) : Error();
  }
  const int error = volume.drive->lockPartition(volume.first);
  volume.isLocked = error == 0;
  volume.drive->forget();
  return error ? failure(volume.drive->partitionPath(partition->number), error) : Error();
}

Error vxUnlockVolume(VxVolume& volume) {
  // Flushed while the lock is still held. The unlocking follows even if this fails, and the error
  // is reported afterwards.
  const int error = volume.drive->flush();
  volume.unlock();
  return error ? volume.drive->failure(error) : Error();
}

bool vxIsUnused(const VxVolume& volume) { return volume.drive->checkUnused(volume.first, volume.count) == 0; }

bool vxIsNeededBySystem(VxVolume& volume) {
  std::vector<std::string> points;
  // When the mount points can't be found out, the answer is false.
  return vxGetMountPoints(volume, points).ok() && std::any_of(points.begin(), points.end(), isSystemMount);
}

bool vxMayDismountVolume(VxVolume& volume) {
  std::vector<std::string> points;
  if (vxGetMountPoints(volume, points).failed() || std::any_of(points.begin(), points.end(), isSystemMount))
    return false;
  // Active swap counts as something to dismount. A volume with neither mounts nor swap has nothing
  // to dismount, and the answer is false.
  return !points.empty() || vx::isSwappedOn(vx::blockDeviceNumber(pathOf(volume)));
}

Error vxDismountVolume(VxVolume& volume) {
  std::vector<std::string> points;
  if (Error error = vxGetMountPoints(volume, points); error.failed()) return error;
  const std::string path = pathOf(volume);
  // Checked before the first umount2, so a refusal leaves all mounts as they were.
  if (std::any_of(points.begin(), points.end(), isSystemMount)) {
    return failure(path, VxStatus::accessDenied, Text::neededBySystem);
  }
  int error = 0;
  // Goes from last to first, because a later mount can lie inside an earlier one and keep it busy.
  // The first failure ends the loop, and the remaining mounts stay.
  for (auto point = points.rbegin(); point != points.rend() && error == 0; ++point) {
    if (umount2(point->c_str(), UMOUNT_NOFOLLOW) != 0) error = errno;
  }
  if (error == 0 && vx::isSwappedOn(vx::blockDeviceNumber(path)) && swapoff(path.c_str()) != 0) error = errno;
  // Also done after a failure, since some of the mounts may be gone by then.
  vx::acceptChanges(*volume.drive);
  return error ? failure(path, error) : Error();
}

Error vxGetVolumeStat(VxVolume& volume, std::uint64_t& stamp) {
  const auto partition = volume.drive->volumeAt(volume.first);
  if (!partition) return noSuchVolume(volume.drive->source->path());
  stamp = volume.drive->source->writeStamp(partition->number);
  return {};
}

Error vxGetVolumeOpenedFiles(VxVolume& volume, std::vector<VxOpenFiles>& files) {
  files.clear();
  std::vector<std::string> points;
  if (Error error = vxGetMountPoints(volume, points); error.failed()) return error;
  std::vector<std::uint64_t> devices;
  // The mount points' own device numbers are collected as well, for some file systems give their
  // files another number than that of the partition.
  for (const std::string& point : points) {
    struct stat status {};
    if (stat(point.c_str(), &status) == 0) devices.push_back(status.st_dev);
  }
  // With the partition's own number, programs that opened the device itself are found too. An
  // image's partition has none, and 0 is left out.
  if (const std::uint64_t own = vx::blockDeviceNumber(pathOf(volume))) devices.push_back(own);
  if (!devices.empty()) files = vx::findOpenFiles(devices);
  return {};
}

Error vxGetVolumeOpenedFileIDs(VxVolume& volume, std::vector<std::uint64_t>& ids) {
  std::vector<VxOpenFiles> programs;
  const Error error = vxGetVolumeOpenedFiles(volume, programs);
  // A set, because several programs may have the same file open. The ids come out sorted and
  // without duplicates.
  std::set<std::uint64_t> found;
  for (const VxOpenFiles& program : programs) found.insert(program.fileIds.begin(), program.fileIds.end());
  ids.assign(found.begin(), found.end());
  return error;
}

Error vxSetVolumeLetter(VxVolume& volume, std::uint8_t letter) {
  return vxSetVolumeLetterEx(*volume.drive, volume.first, volume.count, letter);
}

// There are no drive letters here, so no bit is set.
std::uint32_t vxGetFreeLetters() { return 0; }

Error vxUnhideVolume(VxVolume& volume) {
  // Nothing is changed; the answer just tells whether the partition still exists.
  return volume.drive->volumeAt(volume.first) ? Error() : noSuchVolume(volume.drive->source->path());
}

Error vxCreateVolumeEx(VxDrive& drive, std::uint64_t first, VxVolumeHandle& volume) {
  volume.reset();
  const Error error = vxInvalidateDrive(drive);
  // A refusal with accessDenied isn't final: the partition may be visible all the same, and
  // vxOpenVolume below decides that.
  if (error.failed() && vxStatus(error) != VxStatus::accessDenied) return error;
  Library& state = library();
  std::unique_lock guard(state.lock);
  const std::uint32_t number = state.numberOf({drive.number, first});
  // vxOpenVolume takes the same lock itself, so it has to be free before the call.
  guard.unlock();
  return vxOpenVolume(number, volume);
}

Error vxExtendVolume(VxVolume& volume) {
  const Error error = vxInvalidateDrive(*volume.drive);
  // The size is renewed even when the drive reported an error, as long as the partition is found.
  if (const auto partition = volume.drive->volumeAt(volume.first)) volume.count = partition->count;
  return error;
}

Error vxDeleteVolume(VxVolume& volume) {
  // Our own hold on the partition goes first, for the kernel doesn't drop a partition that is in
  // use.
  volume.unlock();
  return vxInvalidateDrive(*volume.drive);
}
