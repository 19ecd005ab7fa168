#include "boot/detection/os_iterator.h"

#include "boot/detection/boot_sector_probe.h"
#include "boot/detection/linux_detectors.h"
#include "boot/detection/os_information_reader.h"
#include "boot/detection/windows_detectors.h"
#include "boot/engine_views/lu1_object_creator.h"
#include "boot/files/files.h"
#include "boot/views/trace.h"
#include "boot/views/walkers.h"

namespace kel {
namespace {

class EspOsDetector final : public FindEfiSystemPartitionFunctor {
 public:
  explicit EspOsDetector(DetectionRun& run) : run_(run) {}

  Walk onFound(const PartitionPtr& esp) override {
    const auto root = esp->openRootDirectory();
    const auto efi = root ? openSubdirectory(*root, u"EFI") : nullptr;
    if (efi) {
      traceWhatIsThrown([&] { detectEfiBootManager(run_, esp->getDisk(), esp, *efi); });
      detectUefiLoaders(run_, esp->getDisk(), esp, *efi);
    } else {
      trace("%s", root ? "EFI dir is absent" : "EFI system partition not mounted!");
    }
    return Walk::goOn;
  }

 private:
  DetectionRun& run_;
};

void detectPartition(DetectionRun& run, const DiskPtr& disk, const PartitionPtr& partition) {
  const TraceScope scope("Detect partition %s", describePartition(partition).c_str());
  switch (probeBootSector(*partition)) {
    case BootSectorKind::msDos:
      return detectWin9x(run, partition);
    case BootSectorKind::ntldr:
      return detectNtOnPartition(run, disk, partition);
    case BootSectorKind::bootmgr:
      return detectBootManagerOnPartition(run, disk, partition);
    default:
      detectPartitionGrub(run, disk, partition, nullptr);
      return traceFailure(detectEsx(run, disk, partition));
  }
}

void detectPartitions(DetectionRun& run, const DiskPtr& disk) {
  const TraceScope scope("Detect partitions %s", describeDisk(disk).c_str());
  const auto noQuestions = makeFdiskErrorCallBackPreserver();
  for (const PartitionPtr& partition : all(disk->getPartitions())) {
    traceWhatIsThrown([&] { detectPartition(run, disk, partition); });
  }
}

std::vector<OsPtr> detectSystems(const ComputerPtr& computer, const PitId& diskFilter) {
  const TraceScope scope("Operating systems detect %s", describeComputer(computer).c_str());
  DetectionRun run{computer, diskFilter};
  run.partitionSet->addDisks(computer->getDisksFiltered(diskFilter));
  for (const DiskPtr& disk : all(computer->getDisksFiltered(diskFilter))) {
    EspOsDetector esps(run);
    traceFailure(visitDiskPartitions(disk, esps));
    detectBiosLoaders(run, disk);
    detectPartitions(run, disk);
  }
  return run.systems;
}

std::optional<std::vector<OsPtr>> readStoredSystems(const ComputerPtr& computer, const PitId& pit) {
  auto* source = pit ? reinterpret_cast<StoredOsInformation*>(computer->getEngineValue198()) : nullptr;
  std::string text;
  std::vector<OsInformationRecord> records;
  if (!source || source->read(pit->getPit(), text).failed()) return std::nullopt;
  if (readOsInformation(records, {computer, pit}, text).failed()) return std::nullopt;

  std::vector<OsPtr> systems;
  for (const OsInformationRecord& record : records) systems.push_back(std::make_shared<os_info_impl>(record));
  return systems;
}

}  // namespace

IteratorPtr<os_info> createOsIterator(const ComputerPtr& computer, const PitId& diskFilter) {
  auto stored = readStoredSystems(computer, diskFilter);
  return iterate(stored ? std::move(*stored) : detectSystems(computer, diskFilter));
}

}  // namespace kel
