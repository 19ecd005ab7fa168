#include "boot/engine_views/lu1_object_creator.h"

#include "boot/engine_views/engine_look.h"
#include "boot/engine_views/lu1_computer_info.h"
#include "boot/engine_views/lu1_disk_info.h"
#include "boot/engine_views/lu1_partition_info.h"
#include "engine/model/model.h"
#include "engine/model/notify.h"

namespace kel {

namespace Ask = EngineQuery;
namespace Do = EngineCommand;

namespace {

class lu1_volume_location final : public volume_location_base {
 public:
  lu1_volume_location(std::uint32_t disk, std::uint64_t first, std::uint64_t count)
      : disk_(disk), first_(first), count_(count) {}

  DiskPtr getDisk() const override { return engineViews().createDiskInfo(disk_); }
  std::uint64_t getStartSector() const override { return first_; }
  std::uint64_t getSectorCount() const override { return count_; }

 private:
  std::uint32_t disk_;
  std::uint64_t first_, count_;
};

class lu1_computers_workspace final : public computers_workspace_base {
 public:
  ComputerPtr getCurrentComputer() const override {
    const lu_computer* local = getLocalComputer();
    return local ? engineViews().createComputerInfo(local->number) : nullptr;
  }
  IteratorPtr<computer_info> getComputers() const override { return engineViews().createComputerIterator(); }
  bool canUndo() const override { return !engineState().journal.isJournalEndReached(false); }

  void saveSelection() override {
    lu_api_set(Do::saveSetting, Do::settingsGroup);
    // First, so that it is given back last: outside trial mode every selection would go into the queue.
    lu_api_set(Do::saveSetting, Do::setTrialMode);
    setEngineFlag187();
    // A partition's id outlasts a replay; a free area has none.
    const std::uint32_t selectCurrent = lu_api_get(Ask::holderId) ? Do::selectHolderId : Do::selectHolder;
    for (const std::uint32_t setting :
         {Do::selectComputer, Do::selectDisk, selectCurrent, Do::numberingScheme, Do::letterSet}) {
      lu_api_set(Do::saveSetting, setting);
    }
  }
  void restoreSelection() override {
    setEngineFlag187();
    lu_api_set(Do::restoreSetting, Do::settingsGroup);
  }
  void setEngineFlag187() override { lu_api_set(Do::setTrialMode, 1); }
  void batchNotifications(bool begins) override { changeNotifyBatch(begins); }
  bool getEngineFlag368() const override { return EngineLook::atComputer(0).get<bool>(Do::setFlag368); }
};

class LU1FdiskErrorCallBackPreserver final : public FdiskErrorCallBackPreserver {
 public:
  LU1FdiskErrorCallBackPreserver() { setErrorCallBackHook(nullptr); }
  ~LU1FdiskErrorCallBackPreserver() override { setErrorCallBackHook(hook_); }

 private:
  const ErrorCallBackHook hook_ = getErrorCallBackHook();
};

/// A dynamic volume is listed on a pseudo-disk of the model, but belongs to the disk of its first extent.
bool belongsTo(const holder& item, const stddisk& disk) {
  if (!item.getId()) return false;
  if (!item.getDisk()->isDynamicVolumeDisk() || !isDynamicVolume(item.getId())) return item.getDisk() == &disk;
  return !item.getExtents().empty() && item.getExtents().front().diskId == disk.getNumber();
}

/// Those of the selected pit, where there are pits.
void collectDisks(const EngineLook& engine, std::vector<DiskPtr>& disks) {
  engine.set(Do::selectDisk, 0);
  while (const std::uint32_t disk = engine.set(Do::nextDisk, 0).get(Ask::disk)) {
    disks.push_back(engineViews().createDiskInfo(disk));
  }
}

template <class Identifier>
std::uint32_t numberOf(const std::shared_ptr<Identifier>& identifier) {
  const auto* ours = dynamic_cast<const lu1_identifier<Identifier>*>(identifier.get());
  return ours ? static_cast<std::uint32_t>(ours->number()) : 0;
}

}  // namespace

const lu1_object_creator& lu1_object_creator::instance() {
  static const lu1_object_creator creator;
  return creator;
}

PartitionId lu1_object_creator::createPartitionIdentifier(std::uint32_t id) const {
  return std::make_shared<lu1_partition_identifier>(id);
}

DiskId lu1_object_creator::createDiskIdentifier(std::uint32_t disk) const {
  return std::make_shared<lu1_disk_identifier>(disk);
}

ComputerId lu1_object_creator::createComputerIdentifier(std::uint32_t computer) const {
  return std::make_shared<lu1_computer_identifier>(computer);
}

PitId lu1_object_creator::createPitIdentifier(std::uint32_t computer, std::uint32_t pit) const {
  return std::make_shared<lu1_pit_identifier>(computer, pit);
}

LocationPtr lu1_object_creator::createVolumeLocation(std::uint32_t disk, std::uint64_t firstSector,
                                                     std::uint64_t sectorCount) const {
  return std::make_shared<lu1_volume_location>(disk, firstSector, sectorCount);
}

PartitionPtr lu1_object_creator::createPartitionInfo(std::uint32_t id) const {
  if (EngineLook::atPartition(id).get(Ask::isVolumeDisk)) return std::make_shared<lu1_dynamic_partition_info>(id);
  return std::make_shared<lu1_partition_info>(id);
}

IteratorPtr<partition_info> lu1_object_creator::createPartitionIterator(std::uint32_t diskNumber) const {
  std::vector<PartitionPtr> partitions;
  const stddisk* disk = findDiskByNumber(diskNumber);
  const auto collectFrom = [&](const stddisk& listing) {
    for (const holder* item = listing.holders.head; item; item = item->link.next) {
      if (belongsTo(*item, *disk)) partitions.push_back(createPartitionInfo(item->getId()));
    }
  };
  if (disk) collectFrom(*disk);
  for (const stddisk* other = disk ? disk->getComputer()->firstDisk : nullptr; other; other = other->next) {
    if (other != disk && other->isDynamicVolumeDisk()) collectFrom(*other);
  }
  return iterate(std::move(partitions));
}

DiskPtr lu1_object_creator::createDiskInfo(std::uint32_t disk) const {
  if (EngineLook::atDisk(disk).get(Ask::isVolumeDisk)) return std::make_shared<lu1_dynamic_disk_info>(disk);
  return std::make_shared<lu1_disk_info>(disk);
}

IteratorPtr<disk_info> lu1_object_creator::createDiskIterator(std::uint32_t computer) const {
  std::vector<DiskPtr> disks;
  const EngineLook engine = EngineLook::atComputer(computer);
  if (engine.get(Ask::isArchiveComputer)) {
    const std::uint32_t callersPit = engine.get(Ask::archivePit);
    engine.set(Do::selectArchivePit, noArchivePit);
    while (engine.set(Do::nextArchivePit, 0).get(Ask::archivePit) != noArchivePit) collectDisks(engine, disks);
    engine.set(Do::selectArchivePit, callersPit);
  } else if (engine.get(Ask::computer)) {
    collectDisks(engine, disks);
  }
  return iterate(std::move(disks));
}

ComputerPtr lu1_object_creator::createComputerInfo(std::uint32_t computer) const {
  return std::make_shared<lu1_computer_info>(computer);
}

IteratorPtr<computer_info> lu1_object_creator::createComputerIterator() const {
  std::vector<ComputerPtr> computers;
  for (lu_computer* computer = nextComputer(nullptr); computer; computer = nextComputer(computer)) {
    computers.push_back(createComputerInfo(computer->number));
  }
  return iterate(std::move(computers));
}

WorkspacePtr lu1_object_creator::createWorkspace() const { return std::make_shared<lu1_computers_workspace>(); }

std::uint32_t engineNumberOf(const PartitionId& partition) { return numberOf(partition); }
std::uint32_t engineNumberOf(const DiskId& disk) { return numberOf(disk); }

std::unique_ptr<FdiskErrorCallBackPreserver> makeFdiskErrorCallBackPreserver() {
  return std::make_unique<LU1FdiskErrorCallBackPreserver>();
}

}  // namespace kel
