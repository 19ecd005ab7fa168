#include "boot/engine_views/lu1_computer_info.h"

#include "boot/engine_views/engine_look.h"
#include "boot/engine_views/lu1_object_creator.h"
#include "boot/views/disk_slice_iterator.h"
#include "boot/views/trace.h"
#include "engine/backup/backup_descriptions.h"
#include "engine/bridge/volume_request.h"
#include "engine/model/letters.h"
#include "engine/model/model.h"
#include "fdisk/ldm/group/group.h"

namespace kel {

namespace Ask = EngineQuery;
using Common::Error;
using Common::ErrorRecord;

namespace {

constexpr std::uint32_t storedSystemsQuery = 198;

namespace LocateError {
constexpr std::uint32_t objectFailed = 0x100086, noExtent = 0x100087, noDisk = 0x100089, noVolume = 0x10008B;
constexpr std::uint32_t severalLocalExtents = 0x100158, severalExtents = 0x100159;
}  // namespace LocateError

/// Where the data of a file or directory lies.
struct Volume {
  lu_computer* computer = nullptr;
  std::vector<VolumeExtent> extents;
  bool isCompleteMirror = false;
};

/// Any extent of such a volume holds all of it, as it is now.
bool isCompleteMirrorDescriptor(const holder& item) {
  bool isMirror = false;
  if (Fdisk::Old::isSingleMemberMirror(&item, isMirror).failed() || !isMirror) return false;
  BackupPartitionDescription description;
  item.describe(description);
  return description.volume.volumeState == static_cast<std::uint32_t>(Fdisk::Ldm::LdmVolumeState::Healthy);
}

/// Of an object that lies on no partition which it knows by its id.
Error askForVolume(file_object& object, Volume& volume) {
  const bool wasSound = !object.hasError();
  HolderRequest request;
  object.control(request);
  if (object.hasError()) {
    return ErrorRecord::create(LocateError::objectFailed).setCause(wasSound ? object.takeError() : object.error());
  }
  volume.computer = findComputerByKey(request.computerKey, getLocalComputer());
  if (!volume.computer) return ErrorRecord::create(LocateError::noDisk);

  VolHandlerPtr handler;
  auto* local = dynamic_cast<local_computer*>(volume.computer);
  const Error error = local ? local->findVolumeOfLocation(request.location, request.position, handler) : Error();
  if (error.failed()) return error;
  if (!handler) return ErrorRecord::create(LocateError::noVolume);
  std::uint32_t kind = 0;
  return handler->getExtents(volume.extents, kind);
}

Error findVolume(file_object& object, Volume& volume) {
  const holder* item = resolveHolderReference(object);
  if (!item) return askForVolume(object, volume);
  volume = {getHolderComputer(item),
            {item->getExtents().begin(), item->getExtents().end()},
            isCompleteMirrorDescriptor(*item)};
  return {};
}

/// Of a mirror it is the one on the disk that the BIOS comes to first.
Error chooseExtent(const Volume& volume, LocationPtr& location) {
  if (volume.extents.empty()) return ErrorRecord::create(LocateError::noExtent);
  if (volume.extents.size() > 1) {
    if (!isLocalComputer(volume.computer)) return ErrorRecord::create(LocateError::severalExtents);
    if (!volume.isCompleteMirror) return ErrorRecord::create(LocateError::severalLocalExtents);
  }
  const stddisk* first = nullptr;
  for (const VolumeExtent& extent : volume.extents) {
    const stddisk* disk =
        extent.diskId ? findDiskByNumber(extent.diskId) : findComputerDisk(volume.computer, extent.systemNumber);
    if (!disk || (first && !diskOrderLess(*disk, *first))) continue;
    first = disk;
    location = engineViews().createVolumeLocation(disk->getNumber(), extent.first, extent.count);
  }
  return first ? Error() : ErrorRecord::create(LocateError::noDisk);
}

}  // namespace

EngineLook lu1_computer_info::look() const { return EngineLook::atComputer(number_); }

bool lu1_computer_info::isLocal() const { return look().get<bool>(Ask::isLocalComputer); }
bool lu1_computer_info::isArchive() const { return look().get<bool>(Ask::isArchiveComputer); }
bool lu1_computer_info::getEngineFlag7() const { return look().get<bool>(Ask::isEmulatedComputer); }
std::uint32_t lu1_computer_info::getEngineValue209() const { return look().get<bool>(Ask::firmwareOrderReadable); }
std::uint64_t lu1_computer_info::getEngineValue198() const { return look().get<std::uint64_t>(storedSystemsQuery); }
Common::Guid lu1_computer_info::getComputerGuid() const { return look().guid(Ask::diskGroupGuid); }
std::string lu1_computer_info::getName() const { return look().text(Ask::diskGroupName); }
ComputerId lu1_computer_info::getIdentifier() const { return engineViews().createComputerIdentifier(number_); }

IteratorPtr<disk_info> lu1_computer_info::getDisksFiltered(const PitId& filter) const {
  return std::make_shared<DiskSliceIterator>(engineViews().createDiskIterator(number_), filter);
}

Error lu1_computer_info::findPartitionOfFileObject(file_object& object, PartitionPtr& partition) const {
  partition = nullptr;
  if (isArchive()) return ErrorRecord::create(DetectionError::onArchive);
  const std::uint32_t id =
      look().set(EngineCommand::selectHolderByReference, reinterpret_cast<std::uint64_t>(&object)).get(Ask::holderId);
  if (id == 0) return ErrorRecord::create(DetectionError::notFound);
  partition = engineViews().createPartitionInfo(id);
  return {};
}

Error lu1_computer_info::findPartitionByLetterInSet(const PitId& filter, std::uint8_t letter, std::uint32_t letterSet,
                                                    PartitionPtr& partition) const {
  if (isArchive()) return computer_info::findPartitionByLetterInSet(filter, letter, letterSet, partition);
  const bool isFound = computer_info::findPartitionByLetterInSet(nullptr, letter, letterSet, partition).ok();
  return isFound ? Error() : ErrorRecord::create(DetectionError::notFound);
}

Error lu1_computer_info::findByStrId(const Common::WString& strId, PartitionPtr& partition, DiskPtr& disk) const {
  const EngineLook engine = look();
  engine.set(EngineCommand::selectByIdentifier, reinterpret_cast<std::uint64_t>(strId.c_str()));
  const std::uint32_t id = engine.get(Ask::holderId), diskNumber = engine.get(Ask::disk);
  if (id == 0 && diskNumber == 0) return unresolvedStrIdError(strId);
  partition = id ? engineViews().createPartitionInfo(id) : nullptr;
  disk = id ? nullptr : engineViews().createDiskInfo(diskNumber);
  return {};
}

LocationPtr lu1_computer_info::locateFileObject(file_object& object) const {
  Volume volume;
  LocationPtr location;
  const Error error = findVolume(object, volume);
  traceFailure(error.failed() ? error : chooseExtent(volume, location));
  return location;
}

}  // namespace kel
