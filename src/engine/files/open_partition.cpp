/*
 * Finds a way to the files of a partition and returns its root directory. openRoot tries in turn a
 * private mount that still lives, the volume the system has mounted, and a driver of our own; the
 * mode rules some of these out. For changes, a volume that the driver can only read may then be
 * mounted privately through the kernel. Drivers are shared by place, that is disk and first
 * sector, and private mounts are remembered by the same key, so that one place isn't served in two
 * ways. Failures travel as exceptions up to OpenPartition, which returns them as an error.
 */
#include "engine/files/open_partition.h"

#include "engine/files/partition_device.h"
#include "engine/local/disk_w.h"
#include "engine/model/computer.h"
#include "engine/model/holders.h"
#include "engine/planning/virt_fs.h"
#include "engine/state/engine_failure.h"
#include "engine/state/engine_state.h"
#include "fsdrivers/framework/partition_image.h"
#include "platform/linux/disks/private_mount.h"
#include "platform/windows/winnt_dir.h"
#include "resizer/foreign/raid_member.h"
#include "resizer/recognition.h"

using Common::Error;
using Common::WString;
using Mode = FileSystemMountHandler::Mode;
using Place = FileSystemMountHandler::Place;

namespace {

/// Lives as long as a directory or a file of it does.
struct PrivatelyMounted {
  explicit PrivatelyMounted(const holder& partition) : device(partition) {}
  // The mount has to go before the report, so that the kernel is done with the volume when the
  // whole partition is reported as changed. The device is destroyed after this body and gives up
  // its lock last.
  ~PrivatelyMounted() {
    mount.reset();
    device.reportChanged(0, device.lastSector() + 1);
  }

  PartitionDevice device;
  std::unique_ptr<vx::PrivateMount> mount;
};

/// A second mount, or a driver beside one, would work on the volume without knowing of the first.
std::map<Place, std::weak_ptr<PrivatelyMounted>> privateMounts;

// The key comes from the partition's origin, not from its planned position, so a partition that is
// to be moved keeps its drivers and mounts.
Place placeOf(const holder& partition) {
  const VolumeExtent origin = originOf(partition);
  return {origin.diskId, origin.first};
}

void throwIfFailed(const Error& error) {
  if (error.failed()) throw error;
}

/// What lies on the disk there isn't what the partition is going to hold.
bool isStillToBeFilled(const holder& partition) {
  // In direct mode the plan isn't consulted, and the disk is read as it is.
  const EngineState& state = engineState();
  if (state.directMode) return false;
  const boost::shared_ptr<virt_fs> plan = getHolderVirtFs(partition);
  const bool isBeingMade =
      state.operation && state.operation->made == partition.getId() && state.operation->replacesContents();
  return (plan && plan->isEmpty) || isBeingMade || state.isOverwritten(partition);
}

/// Null unless the system has mounted the volume and serves it.
std::unique_ptr<rio_dir> openSystemMount(const holder& partition, Mode mode) {
  vol_handler* volume = systemVolumeOf(partition);
  if (!volume) return nullptr;
  // A new volume counts as locked, but where a partition in use was put back, the system has it mounted all the time.
  WString path = getVolumeMountPath(*volume);
  if (path.empty() && vol_handler::isLockedNow(volume)) return nullptr;
  // A volume without a mount path is still reachable by its device name, but only systemOnly asks
  // for that; the other modes go on to a driver.
  if (path.empty() && mode == Mode::systemOnly) path = getVolumeDevicePath(*volume);
  std::unique_ptr<rio_dir> root = path.empty() ? nullptr : winnt_dir().openDir(path.c_str());
  if (!root) return nullptr;
  // The label itself is not wanted. Asking for it shows whether the system knows the file system:
  // fileNotSupported means the root opens but nothing serves it.
  root->label(nullptr, 0);
  return root->takeError().code() == Common::ErrorCode::fileNotSupported ? nullptr : std::move(root);
}

/// Its files belong to the RAID.
bool isHalfOfMirror(const holder& partition) {
  PartitionParameters volume;
  if (!findOrigin(originOf(partition), volume)) return false;
  // With every type as a candidate, the probe can report a RAID member even if the partition was
  // taken for something else.
  volume.candidates = resizer::allTypes;
  return resizer::ProbePartition(volume).ok() && resizer::isRaidMember(volume);
}

DriverPtr probePartition(DriverProbe probe, holder& partition, FileSystemMountHandler::Mount& mount) {
  mount.partitionId = partition.getId();
  // An image is asked for only where the system shows no volume. Without one, the partition is
  // read from the disk or volume itself, which is locked before the driver sees it.
  mount.device = systemVolumeOf(partition) ? nullptr : partition.makePartitionImage();
  if (!mount.device) {
    if (isHalfOfMirror(partition)) throw FileNotSupported();
    auto device = std::make_unique<PartitionDevice>(partition);
    throwIfFailed(device->lock());
    mount.device = std::move(device);
  }

  // Sectors count from the start of the device, not of the disk: a last sector of 99 gives the
  // range 0 to 100, end excluded.
  VolumeSource source{*mount.device, 0, mount.device->lastSector() + 1, partition.getDisk()->getComputer()->number};
  if (const auto* image = dynamic_cast<const PartitionImage*>(mount.device.get())) {
    source.imageBitmap = image->bitmap();
    source.imageBitmapSize = image->bitmapSize();
    // The function holds a bare pointer to the image, which stays valid only as long as the device
    // in the same Mount.
    mount.translateSector = [image](std::uint64_t sector) { return image->translate(sector); };
  }
  Error why;
  const DriverPtr driver = probe(source, why);
  // A probe without a driver and without a reason means that no file system was recognised.
  if (!driver) throw why.failed() ? why : FileNotSupported();
  return driver;
}

std::unique_ptr<rio_dir> openRootOf(const std::shared_ptr<PrivatelyMounted>& mounted) {
  winnt_dir host;
  // The directory takes a share of the mount, which keeps it alive after this function returns.
  std::unique_ptr<rio_dir> root = host.openDirKeeping(Common::fromUtf8(mounted->mount->path()).c_str(), mounted);
  throwIfFailed(host.error());
  return root;
}

std::unique_ptr<rio_dir> mountPrivately(const holder& partition, VxDrive& drive) {
  const Place place = placeOf(partition);
  // Drivers on this place are retired first, so their changes are on the disk before the kernel
  // reads it.
  throwIfFailed(FileSystemMountHandler::RetireDrivers([place](Place other) { return other == place; }));
  const auto mounted = std::make_shared<PrivatelyMounted>(partition);
  throwIfFailed(mounted->device.lock());
  throwIfFailed(vx::PrivateMount::create(drive, partition.first, partition.count, "ext4", mounted->mount));
  // The map holds only a weak reference: the mount ends with its last user, and the entry is then
  // expired.
  privateMounts[place] = mounted;
  return openRootOf(mounted);
}

/// The kernel writes the volumes of ext that we can only read.
VxDrive* driveForPrivateMount(const holder& partition, FileSystemDriver& driver) {
  // Only a local disk has a native drive handle to mount from. Null here means that the driver's
  // own root is used.
  const auto* disk = dynamic_cast<const disk_w*>(partition.getDisk());
  if (!disk || !driver.IsReadOnly()) return nullptr;
  bool isAllowed = false;
  throwIfFailed(driver.Run([&] { isAllowed = driver.CanSystemChange(); }));
  return isAllowed ? disk->getNativeHandle() : nullptr;
}

std::unique_ptr<rio_dir> openRoot(DriverProbe probe, holder& partition, Mode mode) {
  if (isStillToBeFilled(partition)) throw FileNotReady();
  // Looking up an unknown place adds an empty entry, which counts as expired and is swept out by
  // closeAllPartitions.
  if (const auto mounted = privateMounts[placeOf(partition)].lock()) {
    // A driver of our own can't work beside the kernel's mount, so this mode is refused until the
    // mount's users are gone.
    if (mode == Mode::ownDrivers) throw FileError<Common::ErrorCode::fileSharing>();
    return openRootOf(mounted);
  }
  if (mode != Mode::ownDrivers) {
    if (std::unique_ptr<rio_dir> root = openSystemMount(partition, mode)) return root;
    if (mode == Mode::systemOnly) throw engineFailure(EngineError::notMounted);
  }

  const DriverPtr driver = FileSystemMountHandler::Share(placeOf(partition), [&](FileSystemMountHandler::Mount& mount) {
    return probePartition(probe, partition, mount);
  });
  VxDrive* drive = mode == Mode::forChanges ? driveForPrivateMount(partition, *driver) : nullptr;
  return drive ? mountPrivately(partition, *drive) : driver->OpenRootDirectory();
}

}  // namespace

std::unique_ptr<rio_dir> FileSystemMountHandler::OpenPartition(DriverProbe probe, std::uint32_t partitionId, Mode mode,
                                                               Error& why) {
  std::unique_ptr<rio_dir> root;
  why = NewHandlerGuard::run([&] {
    holder* partition = partitionId ? findPartitionHolderById(partitionId) : nullptr;
    if (!partition || !partition->getDisk()) throw FileNotFound();
    // The root is assigned only if nothing was thrown, so a failure leaves it null.
    root = openRoot(probe, *partition, mode);
  });
  return root;
}

Error closeAllPartitions() {
  const Error error = FileSystemMountHandler::RetireDrivers([](Place) { return true; });
  // Expired entries go first; what remains is a mount still in use, reported as a sharing error
  // unless a driver already failed.
  std::erase_if(privateMounts, [](const auto& entry) { return entry.second.expired(); });
  return error.failed() || privateMounts.empty() ? error : FileError<Common::ErrorCode::fileSharing>();
}

void closePartitionsOf(const stddisk& disk) {
  // The volumes of a group may lie on any disk.
  std::ignore = FileSystemMountHandler::RetireDrivers([&](Place place) {
    const stddisk* other = findDiskByNumber(place.disk);
    // A disk that can't be found any more counts as affected too, so its drivers don't linger.
    return place.disk == disk.getNumber() || !other || other->isDynamicVolumeDisk();
  });
}

WString getVolumeMountPath(vol_handler& volume) {
  WString path;
  return volume.getPathName(path).ok() ? path : WString();
}

WString getVolumeDevicePath(vol_handler& volume) {
  WString name;
  return volume.getName(name).ok() && !name.empty() ? u"\\\\?\\GLOBALROOT" + name : WString();
}
