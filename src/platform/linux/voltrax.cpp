/*
 * Carries out the library's calls on one shared state that holds the known drives, the callbacks
 * and the watch. vxInitLibEx fills it, vxDoneLib empties it, and calls by number go through it to
 * an open drive, on which the other calls then work directly. One lock guards the lists and
 * another the callbacks. The watch compares successive disk states and sends the differences to
 * the callbacks through vxNotify.
 */
#include "platform/linux/voltrax.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <thread>

#include "common/byte_view.h"
#include "common/error_codes.h"
#include "fdisk/format/mbr.h"
#include "platform/linux/disks/disk_access.h"
#include "platform/linux/disks/library.h"
#include "platform/linux/disks/unseen_table.h"
#include "platform/linux/storage_provider.h"
#include "texts/drive_errors.h"

using Common::Error;
using vx::failure;
using vx::Library;
using vx::library;

namespace {

std::vector<std::string> watchedFolders() {
  Library& state = library();
  const std::scoped_lock guard(state.lock);
  state.findDrives();
  std::vector<std::string> folders;
  for (const vx::KnownDrive& drive : state.drives) {
    if (!drive.folder.empty()) folders.push_back(drive.folder);
  }
  return folders;
}

/// The changes of one disk that is still there.
void findChanges(Library& state, std::uint32_t number, const vx::DiskState& before, const vx::DiskState& now,
                 std::vector<VxNotifyRecord>& changes) {
  // Only a drive that somebody has open yields a handle here. What it remembers is dropped even
  // when the change is our own.
  const VxDriveHandle drive = state.drives[number - 1].open.lock();
  if (drive) drive->forget();
  if (drive && drive->source->isLocked()) return;  // the change is our own
  // One record for the disk stands for everything on it. Past this test the partitions are the
  // same as before, which lets one index serve both lists of mount points.
  if (before.size != now.size || before.partitions != now.partitions) {
    changes.push_back({VxNotifyRecord::disk, number});
    return;
  }
  for (std::size_t i = 0; i < now.mountPoints.size(); ++i) {
    if (before.mountPoints[i] == now.mountPoints[i]) continue;
    // Entry 0 is the disk itself, and entry i belongs to partition i - 1. Starts are kept in
    // bytes: 1048576 with sectors of 512 bytes is sector 2048.
    const std::uint64_t first = i == 0 ? 0 : now.partitions[i - 1].first / now.sectorSize;
    changes.push_back({VxNotifyRecord::volume, state.numberOf({number, first})});
  }
}

void tellChanges(const vx::DiskStates& before, const vx::DiskStates& now) {
  std::vector<VxNotifyRecord> changes;
  Library& state = library();
  {
    const std::scoped_lock guard(state.lock);
    // A folder name can pass to another disk, so the sequence must match too before the set counts
    // as unchanged.
    const bool sameDisks = std::equal(
        before.begin(), before.end(), now.begin(), now.end(),
        [](const auto& a, const auto& b) { return a.first == b.first && a.second.sequence == b.second.sequence; });
    if (!sameDisks) changes.push_back({VxNotifyRecord::diskSet});
    for (std::uint32_t number = 1; number <= state.drives.size(); ++number) {
      const vx::KnownDrive& drive = state.drives[number - 1];
      const auto old = before.find(drive.folder);
      const auto current = now.find(drive.folder);
      if (old == before.end() || current == now.end() || old->second == current->second) continue;
      // Both states must be of the very disk that this number stands for. With 7 known and 9 seen,
      // the name belongs to another disk now, and comparing the two would tell nonsense.
      if (old->second.sequence != drive.sequence || current->second.sequence != drive.sequence) continue;
      findChanges(state, number, old->second, current->second, changes);
    }
  }
  // Sent only after the lock is released, so that no callback runs while this thread holds it.
  for (const VxNotifyRecord& change : changes) vxNotify(change);
}

/// Whether that is why none of the disks can be written to.
bool lacksRightToWrite(const std::vector<vx::KnownDrive>& drives) {
  return !drives.empty() && std::all_of(drives.begin(), drives.end(), [](const vx::KnownDrive& drive) {
    // Only a refusal for want of rights counts. A disk that fails for another reason, such as
    // being read-only, makes the whole answer false.
    return faccessat(AT_FDCWD, drive.path.c_str(), W_OK, AT_EACCESS) != 0 && (errno == EACCES || errno == EPERM);
  });
}

std::optional<std::uint8_t> biosNumberOf(VxDrive& drive) {
  std::array<std::byte, 4096> sector;
  if (!std::filesystem::exists("/sys/firmware/edd")) return std::nullopt;
  // A sector larger than the buffer is never read into it. This and a failed read merely leave the
  // number unknown.
  if (drive.sectorSize() > sector.size() || drive.io(IoOp::Read, 0, sector.data(), 1).failed()) return std::nullopt;
  const auto table = Common::ByteView(sector).at<Fdisk::Format::MbrSector>(0);
  return vx::findBiosNumber(table->diskSignature.value(), drive.lastSector() + 1);
}

}  // namespace

std::uint32_t vxStatus(const Error& error) {
  const Error reason = error.find(Common::ErrorCode::operatingSystem);
  const Error::Field* code = reason.field("code");
  const auto* value = code ? std::get_if<std::int64_t>(code) : nullptr;
  // Keeps the low 16 bits, where a Windows HRESULT has its plain code: 0x80070005 becomes 5, which
  // is accessDenied.
  return value ? static_cast<std::uint32_t>(*value & 0xFFFF) : 0;
}

Error vxInitLibEx(const VxInitParams& params, VxInitInfo& info) {
  info = {};
  // Ends an earlier use first, so that a second start begins with empty lists. It takes the lock
  // itself and so has to come before the guard below.
  vxDoneLib();
  // Static, since the broker keeps only its address, which must outlive this call.
  static StorageProvider storage;
  Fdisk::StorageSpaces::Wmi::setBroker(&storage);
  Library& state = library();
  const std::scoped_lock guard(state.lock);
  const char* faultText = std::getenv("SALVADEX_FAULTS");
  std::vector<vx::Fault> faults;
  std::string bad;
  if (!vx::parseFaults(faultText ? faultText : "", faults, bad)) {
    return failure("SALVADEX_FAULTS: \"" + bad + "\"", VxStatus::badValue, Text::noSuchFault);
  }

  const char* given = std::getenv("SALVADEX_DISKS");
  // Tells whether the variable is set at all; an empty value counts as given too, and no search
  // for real disks follows.
  state.hasGivenDisks = given;
  if (given) {
    if (Error error = state.useGivenDisks(given, faults); error.failed()) return error;
  } else {
    state.findDrives();
  }
  info.mayNotWrite = lacksRightToWrite(state.drives);
  if (given || !(params.mode & VxInitParams::needsRights)) return {};
  info.hasNoRights =
      !state.drives.empty() && std::all_of(state.drives.begin(), state.drives.end(), [](const auto& drive) {
        const UniqueFd file(open(drive.path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
        // errno means something only after a failed open, hence the order. One disk that opens, or
        // fails for another reason, is enough to make hasNoRights false.
        return !file.isOpen() && (errno == EACCES || errno == EPERM);
      });
  return {};
}

void vxDoneLib() {
  Fdisk::StorageSpaces::Wmi::setBroker(nullptr);
  Library& state = library();
  std::unique_lock guard(state.lock);
  // Taken out under the lock, so that nobody else finds the watch in the state while it is being
  // stopped.
  std::shared_ptr<vx::DiskWatch> watch = std::move(state.watch);
  guard.unlock();
  watch.reset();  // its thread may still need the lock
  guard.lock();
  state.drives.clear();
  state.volumes.clear();
  state.globalFlags = 0;
}

bool vxNeedsRestart() {
  Library& state = library();
  const std::scoped_lock guard(state.lock);
  for (std::uint32_t number = 1; number <= state.drives.size(); ++number) {
    VxDriveHandle drive;
    // Images are passed over, as the kernel has no partitions of them in use. A disk that can't be
    // opened doesn't decide the answer either.
    if (state.drives[number - 1].imageSectorSize != 0 || state.openDrive(number, drive).failed()) continue;
    const vx::DiskAccess access(drive->source->path());
    if (vx::hasUnseenTable(*drive->source, drive->sectorSize())) return true;
  }
  return false;
}

void vxSetGlobalFlags(std::uint32_t flags) { library().globalFlags = flags; }

void vxAddNotification(VxNotification callback) {
  Library& state = library();
  {
    const std::scoped_lock guard(state.callbackLock);
    state.callbacks.push_back(callback);
  }
  const std::vector<std::string> folders = watchedFolders();
  std::unique_lock guard(state.lock);
  // One watch serves all callbacks. Given disks without any folder leave nothing to watch.
  if (state.watch || (state.hasGivenDisks && folders.empty())) return;
  // The function handed to the watch takes this lock through watchedFolders(), so the watch is
  // made without it.
  guard.unlock();
  auto watch = std::make_shared<vx::DiskWatch>([] { return vx::readDiskStates(watchedFolders()); }, tellChanges);
  guard.lock();
  state.watch = std::move(watch);
}

void vxRemoveNotification(VxNotification callback) {
  Library& state = library();
  // Waits for each vxNotify under way, which holds the lock shared while its callbacks run. A
  // callback must therefore not call this, or it would wait for itself.
  const std::scoped_lock guard(state.callbackLock);
  std::erase(state.callbacks, callback);
}

void vxNotify(const VxNotifyRecord& record) {
  Library& state = library();
  const std::shared_lock guard(state.callbackLock);
  for (const VxNotification callback : state.callbacks) callback(record);
}

Error vxGetDrives(std::uint32_t& count) {
  Library& state = library();
  const std::scoped_lock guard(state.lock);
  state.findDrives();
  count = static_cast<std::uint32_t>(state.drives.size());
  return {};
}

Error vxOpenDrive(std::uint32_t number, VxDriveHandle& drive) {
  Library& state = library();
  const std::scoped_lock guard(state.lock);
  return state.openDrive(number, drive);
}

Error vxGetDriveInfo(VxDrive& drive, VxDriveInfo& info) {
  info = {};
  info.path = drive.source->path();
  // The source answers with an error number, 0 for success. A missing BIOS number further down is
  // no failure.
  if (const int error = drive.source->describe(info)) return drive.failure(error);
  info.biosNumber = biosNumberOf(drive);
  info.isOffline = drive.isOffline;
  return {};
}

Error vxReadDrive(VxDrive& drive, std::uint64_t first, std::uint64_t count, void* buffer) {
  return drive.io(IoOp::Read, first, buffer, count);
}

Error vxWriteDrive(VxDrive& drive, std::uint64_t first, std::uint64_t count, const void* buffer) {
  // io() has one buffer parameter for both directions, so the const has to go.
  return drive.io(IoOp::Write, first, const_cast<void*>(buffer), count);
}

Error vxSyncDrive(VxDrive& drive) { return drive.sync(); }

std::uint64_t vxNextWritten(VxDrive& drive, std::uint64_t sector) { return drive.nextWritten(sector); }

bool vxIsDriveHeld(VxDrive& drive) { return drive.source->isHeldAsWhole(); }

std::string vxGetBusyDrive() { return vx::DiskAccess::oldest(); }

Error vxInvalidateDrive(VxDrive& drive) {
  drive.forget();
  if (const int error = drive.flush()) return drive.failure(error);
  // With this flag the written data still reaches the disk, but the kernel's partitions are left
  // as they are.
  if (library().globalFlags & vxKeepsSystemsPartitions) return {};
  std::vector<vx::TablePartition> partitions;
  // Off line the table isn't read, and the empty list then asks the kernel for no partitions at
  // all.
  if (Error error = drive.isOffline ? Error() : drive.table(partitions); error.failed()) return error;
  std::vector<vx::KernelPartition> wanted;
  for (vx::TablePartition partition : partitions) {
    // Of an extended partition the kernel shows no more than the room for a boot loader. It takes no logical one that
    // begins within that.
    std::uint64_t shown = std::max(1024 / drive.sectorSize(), 1u);
    // Two sectors of 512 bytes make the 1024 bytes, and one of 4096 is the least. With a logical
    // partition one sector after the start, the 2 shrinks to 1. The result is used for extended
    // partitions only.
    for (const vx::TablePartition& other : partitions) {
      if (other.first > partition.first) shown = std::min(shown, other.first - partition.first);
    }
    if (partition.isExtended) partition.count = std::min(partition.count, shown);
    wanted.push_back(partition);
  }
  const int error = drive.source->setPartitions(wanted);
  // Done after a failure as well, since some partitions may have changed by then; the error is
  // kept and returned afterwards.
  vx::acceptChanges(drive);
  return error ? drive.failure(error) : Error();
}

Error vxLockDrive(VxDrive& drive, const Common::WString& owner) {
  if (drive.source->isLocked()) return failure(drive.source->path(), VxStatus::lockHeld, Text::driveLockedHere);
  // udev holds the same lock for moments, above all when a disk has just been written to.
  int error = drive.source->lock();
  // Up to 20 more tries, 50 ms apart, wait about one second in all. Any other error ends the loop
  // at once.
  for (int tries = 20; error == EWOULDBLOCK && tries > 0; --tries) {
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    error = drive.source->lock();
  }
  // Whoever had the lock before may have changed the disk, so nothing remembered from then may be
  // used.
  drive.forget();
  if (error) return drive.failure(error);
  drive.lockOwner = owner;
  return {};
}

Common::WString vxGetLockDriveOwner(VxDrive& drive) {
  if (drive.source->isLocked() && !drive.lockOwner.empty()) return drive.lockOwner;
  const int process = drive.source->isLocked() ? getpid() : drive.source->lockOwner();
  if (process <= 0) return {};
  const std::string folder = "/proc/" + std::to_string(process);
  std::error_code failed;
  // Compares the executables behind both links, so another running instance counts as this program
  // too. If the link can't be followed, the process's short name is told instead.
  const bool isThisProgram = std::filesystem::equivalent(folder + "/exe", "/proc/self/exe", failed) && !failed;
  return isThisProgram ? catalogueTexts[Text::thisProgram]
                       : Common::fromUtf8(vx::readSmallFile(folder + "/comm").value_or(""));
}

Error vxUnlockDrive(VxDrive& drive) {
  // udev looks at a disk as soon as it is closed for writing. Under the lock it leaves the partitions alone.
  const int error = drive.flush();
  vx::acceptChanges(drive);
  // The lock is given up even when the flush failed; that error is reported only afterwards.
  drive.source->unlock();
  return error ? drive.failure(error) : Error();
}

Error vxClose(VxDriveHandle& drive) {
  if (!drive) return {};
  // The caller's handle is empty from here on, whatever the flush says, while this one keeps the
  // drive alive until its error has been built.
  const VxDriveHandle closed = std::move(drive);
  const int error = closed->flush();
  return error ? closed->failure(error) : Error();
}
