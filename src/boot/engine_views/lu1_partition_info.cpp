#include "boot/engine_views/lu1_partition_info.h"

#include "boot/engine_views/engine_look.h"
#include "boot/engine_views/lu1_object_creator.h"
#include "boot/views/simple_disk.h"
#include "boot/views/trace.h"
#include "engine/files/open_partition.h"
#include "engine/files/partition_device.h"
#include "engine/model/table_io.h"
#include "fdisk/gpt_types.h"
#include "resizer/fs_type.h"

namespace kel {

namespace Ask = EngineQuery;

namespace {

constexpr std::uint32_t dynamicDiskType = 0x42, efiSystemType = 0xEF;
constexpr std::uint32_t flag334 = 334;

std::span<const VolumeExtent> extentsOf(std::uint32_t id) {
  const holder* item = findHolderById(id);
  return item ? item->getExtents() : std::span<const VolumeExtent>();
}

}  // namespace

bool isDynamicVolume(std::uint32_t id) {
  return EngineLook::atPartition(id).get(Ask::coveringTypeBelow) == dynamicDiskType;
}

EngineLook lu1_partition_info::look() const { return EngineLook::atPartition(id_); }

lu1_partition_info::~lu1_partition_info() {
  if (!pendingLabel_) return;
  const EngineLook engine = look();
  engine.set(EngineCommand::setLabelNow, reinterpret_cast<std::uint64_t>(pendingLabel_->c_str()));
  Common::Error cause;
  lu_api_getLastError(cause);
  if (cause.failed()) traceFailure(Common::ErrorRecord::create(DetectionError::labelNotApplied).setCause(cause));
}

// Its place.

std::uint64_t lu1_partition_info::getStartSector() const { return look().get<std::uint64_t>(Ask::firstSector); }
std::uint64_t lu1_partition_info::getSectorCount() const { return look().get<std::uint64_t>(Ask::sectorCount); }
DiskPtr lu1_partition_info::getDisk() const { return engineViews().createDiskInfo(look().get(Ask::disk)); }

std::vector<LocationPtr> lu1_partition_info::getLocations() const {
  return {engineViews().createVolumeLocation(look().get(Ask::disk), getStartSector(), getSectorCount())};
}

// Its entry.

std::uint32_t lu1_partition_info::getPartitionType() const { return look().get(Ask::partitionType); }
Common::Guid lu1_partition_info::getPartitionGuid() const { return look().guid(Ask::holderGuidToo); }
Common::Guid lu1_partition_info::getSecondGuid() const { return look().guid(Ask::underlyingGuid); }
Common::Guid lu1_partition_info::getTypeGuid() const { return look().guid(Ask::gptType); }
Common::WString lu1_partition_info::getPartitionName() const {
  return Common::fromUtf8(look().text(Ask::partitionName));
}
bool lu1_partition_info::getEngineFlag2() const { return look().get<bool>(Ask::isActive); }
bool lu1_partition_info::getEngineFlag76() const { return look().get<bool>(Ask::hiddenValue); }
bool lu1_partition_info::getEngineFlag334() const { return look().get<bool>(flag334); }
std::uint64_t lu1_partition_info::getEngineValue102() const { return look().get(Ask::entrySlot); }

// The engine's query of that number says "primary", which every data partition of a GPT is.
bool lu1_partition_info::getEngineFlag131() const {
  const holder* item = findHolderById(id_);
  if (!item) return false;
  const Common::Guid* type = item->getGptTypeGuid();
  return type ? *type == Fdisk::GptType::efiSystem : item->getTypeByte() == efiSystemType;
}

// Its names.

std::uint32_t lu1_partition_info::getNumber(std::uint32_t scheme) const {
  if (scheme >= numberingSchemes) return 0;
  const holder* item = findHolderById(id_);
  return item ? item->getNumber(scheme) : noPartitionNumber;
}

std::uint8_t lu1_partition_info::getDriveLetter(std::uint32_t letterSet) const {
  const holder* item = findHolderById(id_);
  return item ? item->getLetter(letterSet) : noDriveLetter;
}

std::uint8_t lu1_partition_info::getLiveDriveLetter() const {
  const holder* item = findHolderById(id_);
  return item ? item->getLiveLetter() : noDriveLetter;
}

PartitionId lu1_partition_info::getIdentifier() const { return engineViews().createPartitionIdentifier(id_); }

PartitionId lu1_partition_info::getOriginIdentifier() const {
  const std::uint32_t origin = look().get(Ask::secondId);
  return origin ? engineViews().createPartitionIdentifier(origin) : nullptr;
}

Common::WString lu1_partition_info::getLinuxDeviceName() const { return look().wideText(Ask::devicePath); }
Common::WString lu1_partition_info::getSecondName() const { return look().wideText(Ask::deviceName); }
Common::WString lu1_partition_info::getStrId() const { return look().wideText(Ask::partitionIdentifier); }

// Its file system.

std::uint32_t lu1_partition_info::getFileSystemType() const { return look().get(Ask::fileSystem); }
std::uint32_t lu1_partition_info::getSectorsPerCluster() const { return look().get(Ask::sectorsPerBlock); }
std::uint32_t lu1_partition_info::getSectorsPerFat() const { return look().get(Ask::sectorsPerFat); }
std::uint32_t lu1_partition_info::getFatCount() const { return look().get(Ask::fatCount); }
std::uint32_t lu1_partition_info::getRootEntryCount() const { return look().get(Ask::rootEntries); }

std::uint32_t lu1_partition_info::getReservedSectors() const {
  const EngineLook engine = look();
  // No full check: what that finds wrong would be reported as a failure of the running commit.
  if (!engine.get(Ask::reservedSectors) && !engine.get(Ask::verified)) engine.set(EngineCommand::refreshVolume, 0);
  return engine.get(Ask::reservedSectors);
}

std::uint32_t lu1_partition_info::getBytesPerSector() const {
  const std::uint32_t ofFileSystem = look().get(Ask::fileSystemSectorSize);
  return ofFileSystem ? ofFileSystem : getDisk()->getSectorSize();
}

std::string lu1_partition_info::getSerialNumber() const {
  const std::uint32_t length = resizer::SerialNumberLength(getFileSystemType());
  if (length == 0) return {};
  return {reinterpret_cast<const char*>(look().get<std::uint64_t>(Ask::serialNumber)), length};
}

Common::WString lu1_partition_info::getLabel() const {
  if (pendingLabel_) return *pendingLabel_;
  const std::uint32_t longest = resizer::MaxLabelLength(getFileSystemType());
  return longest ? look().wideText(Ask::label).substr(0, longest) : u"";
}

Common::Error lu1_partition_info::setLabel(const Common::WString& label) {
  pendingLabel_ = label;
  return {};
}

// Its contents.

std::shared_ptr<rio_dir> lu1_partition_info::openRootDirectory() {
  Common::Error why;
  auto root = FileSystemMountHandler::OpenPartition(FileSystemDriverFactory::Probe, id_,
                                                    FileSystemMountHandler::Mode::any, why);
  if (!root) trace("Partition %u isn't opened: error 0x%X", id_, why.code());
  return root;
}

std::shared_ptr<rio_dir> lu1_partition_info::openRootForChanges(Common::Error& why) {
  return FileSystemMountHandler::OpenPartition(FileSystemDriverFactory::Probe, id_,
                                               FileSystemMountHandler::Mode::forChanges, why);
}

std::shared_ptr<Fdisk::SimpleDisk> lu1_partition_info::getSectorAccess() {
  holder* item = findHolderById(id_);
  if (!item) return nullptr;
  if (auto image = item->makePartitionImage()) return image;
  if (!item->getDisk() || item->count == 0) return nullptr;
  if (item->getDisk()->isDynamicVolumeDisk()) return std::make_shared<PartitionDevice>(*item);
  return std::make_shared<simple_disk<std::unique_ptr<Medium>>>(std::make_unique<Medium>(*item->getDisk()), item->first,
                                                                item->count - 1);
}

Common::Error lu1_partition_info::transferSectors(IoOp mode, std::uint64_t first, void* buffer, std::uint64_t count) {
  if (const auto sectors = getSectorAccess()) return sectors->io(mode, first, buffer, count);
  const EngineLook engine = look();
  return diskIoError(mode, engine.get(Ask::systemNumber), engine.get<bool>(Ask::isLocalComputer),
                     engine.get(Ask::shownNumber), first);
}

// Dynamic volumes.

std::uint64_t lu1_dynamic_partition_info::getStartSector() const {
  const auto extents = extentsOf(id_);
  return extents.empty() ? lu1_partition_info::getStartSector() : extents.front().first;
}

DiskPtr lu1_dynamic_partition_info::getDisk() const {
  const auto extents = extentsOf(id_);
  if (extents.empty() || !isDynamicVolume(id_)) return lu1_partition_info::getDisk();
  return engineViews().createDiskInfo(extents.front().diskId);
}

Common::Guid lu1_dynamic_partition_info::getPartitionGuid() const { return look().guid(Ask::holderGuid); }

std::vector<LocationPtr> lu1_dynamic_partition_info::getLocations() const {
  std::vector<LocationPtr> locations;
  for (const VolumeExtent& extent : extentsOf(id_)) {
    locations.push_back(engineViews().createVolumeLocation(extent.diskId, extent.first, extent.count));
  }
  return locations;
}

}  // namespace kel
