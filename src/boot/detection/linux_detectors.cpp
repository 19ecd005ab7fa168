/*
 * Searches disks and partitions for GRUB and UEFI loaders, and partitions for ESX, and adds what
 * it finds to the shared run. Each Linux path builds a layout, detects a loader in it and passes
 * that to addSystemsOf, which enumerates the menu and stamps the type. On GPT, the BIOS path first
 * needs a BIOS boot partition; on MBR it looks at the disk alone. Loader failures are traced where
 * they occur, so one bad loader doesn't end the search.
 */
#include "boot/detection/linux_detectors.h"

#include "boot/detection/grub_os_enumerator.h"
#include "boot/detection/partition_helper.h"
#include "boot/files/files.h"
#include "boot/files/ini_text.h"
#include "boot/grub/grub_messages.h"
#include "boot/grub/loader_detection.h"
#include "boot/views/trace.h"
#include "fdisk/gpt_types.h"
#include "resizer/fs_type.h"
#include "texts/grub.h"

namespace kel {
namespace {

using Common::Error;

// A null loader means that none was detected, and adds nothing. The type is set on a copy of each
// find, before addOs compares it with the known ones.
void addSystemsOf(DetectionRun& run, const LoaderPtr& loader, OsType type) {
  if (!loader) return;
  for (const OsPtr& found : all(GrubOsEnumerator::create(loader, run.partitionSet)->enumerate())) {
    const auto system = std::make_shared<os_info_impl>(*found);
    system->setType(type);
    addOs(run, system);
  }
}

void detectGrubIn(DetectionRun& run, const DiskPtr& disk, const SectorsPtr& sectors, const PartitionPtr& biosBoot,
                  OsType type) {
  try {
    // Thrown only to reach the handler below, so that absent sectors are traced like any other
    // failed detection.
    if (!sectors) throw Common::ErrorRecord::create(GrubError::unusable);
    const LayoutPtr layout =
        biosBoot ? GrubLayout::createBiosGpt(disk, sectors, biosBoot) : GrubLayout::createRegular(disk, sectors);
    addSystemsOf(run, detectLegacyGrubLoader(layout), type);
  } catch (const Error& error) {
    traceFailure(makeFormattedError(GrubError::notDetected, Text::loaderNotDetected, {}).setCause(error));
  }
}

/// A copy of a computer has no sectors.
bool isOnLiveComputer(const PartitionPtr& partition) {
  // A partition without a computer counts as not live.
  const ComputerPtr computer = PartitionHelper(partition).getComputer();
  return computer && !computer->isOffline();
}

// Keeps a reference to the run, which must outlive the walk. It goes on after each partition,
// whatever was found there.
class PartitionGrubDetector final : public PartitionVisitor {
 public:
  PartitionGrubDetector(DiskPtr disk, PartitionPtr biosBoot, DetectionRun& run)
      : disk_(std::move(disk)), biosBoot_(std::move(biosBoot)), run_(run) {}

  Walk visit(const PartitionPtr& partition) override {
    detectPartitionGrub(run_, disk_, partition, biosBoot_);
    return Walk::goOn;
  }

 private:
  const DiskPtr disk_;
  const PartitionPtr biosBoot_;
  DetectionRun& run_;
};

class BiosBootPartitionDetector final : public FindBiosBootPartitionFunctor {
 public:
  explicit BiosBootPartitionDetector(DetectionRun& run) : run_(run) {}

  Walk onFound(const PartitionPtr& biosBoot) override {
    const DiskPtr disk = biosBoot->getDisk();
    // The disk comes before its partitions. If both lead to the same system, addOs keeps the
    // first, which has the type linuxmbr rather than linuxOs.
    detectDiskGrub(run_, disk, biosBoot);
    PartitionGrubDetector partitions(disk, biosBoot, run_);
    traceFailure(visitDiskPartitions(disk, partitions));
    // Only the first BIOS boot partition of the disk is used.
    return Walk::stop;
  }

 private:
  DetectionRun& run_;
};

// Needs all three: a partition that the scheme's test accepts, FAT16, and a label containing
// "Hypervisor" or "ESXi" in exactly this case.
bool isEsxBootCandidate(const disk_info& disk, const partition_info& partition) {
  const std::uint32_t scheme = disk.getEngineValue266();
  const bool isStarted = (scheme == Scheme::mbr && partition.getEngineFlag2()) ||
                         (scheme == Scheme::gpt && partition.getTypeGuid() == Fdisk::GptType::efiSystem);
  if (!isStarted || partition.getFileSystemType() != resizer::FSType::fat16) return false;
  const Common::WString label = partition.getLabel();
  return label.find(u"Hypervisor") != label.npos || label.find(u"ESXi") != label.npos;
}

}  // namespace

void detectUefiLoaders(DetectionRun& run, const DiskPtr& disk, const PartitionPtr& esp, i_dir& efiDirectory) {
  // Each directory has its own wrapper, so what is thrown in one doesn't keep the next from being
  // searched.
  for (const auto& directory : openLoaderDirectories(efiDirectory))
    traceWhatIsThrown([&] { detectUefiLoaderIn(run, disk, esp, *directory); });
}

void detectUefiLoaderIn(DetectionRun& run, const DiskPtr& disk, const PartitionPtr& esp, i_dir& directory) {
  const LayoutPtr layout = GrubLayout::createRegular(disk, esp->getSectorAccess());
  addSystemsOf(run, detectUefiLoader(layout, esp, directory), OsType::linuxuefi);
}

void detectBiosLoaders(DetectionRun& run, const DiskPtr& disk) {
  const TraceScope scope("Detect OSes in Bios %s", describeDisk(disk).c_str());
  if (disk->getEngineValue266() == Scheme::mbr) return detectDiskGrub(run, disk, nullptr);
  BiosBootPartitionDetector detector(run);
  // A GPT disk without a BIOS boot partition gives nothing here, and neither does a disk of any
  // other scheme.
  if (disk->getEngineValue266() == Scheme::gpt) traceFailure(visitDiskPartitions(disk, detector));
}

void detectDiskGrub(DetectionRun& run, const DiskPtr& disk, const PartitionPtr& biosBoot) {
  detectGrubIn(run, disk, disk->getSectorAccess(), biosBoot, OsType::linuxmbr);
}

void detectPartitionGrub(DetectionRun& run, const DiskPtr& disk, const PartitionPtr& partition,
                         const PartitionPtr& biosBoot) {
  if (isOnLiveComputer(partition)) detectGrubIn(run, disk, partition->getSectorAccess(), biosBoot, OsType::linuxOs);
}

// Only a null partition is an error. One that isn't ESX returns success and leaves the run as it
// was, so the result doesn't tell whether a system was found.
Error detectEsx(DetectionRun& run, const DiskPtr& disk, const PartitionPtr& partition) {
  constexpr std::uint32_t noPartition = 0x390024;
  if (!partition) return Common::ErrorRecord::create(noPartition);
  if (!isOnLiveComputer(partition) || !isEsxBootCandidate(*disk, *partition)) return {};
  const auto root = partition->openRootDirectory();
  // The default entry must be exactly "safeboot.c32" and that file must open; a syslinux menu with
  // another default isn't taken for ESX.
  if (!root || getConfigValue(*root, u"syslinux.cfg", "default") != "safeboot.c32" ||
      !canOpenFile(*root, u"safeboot.c32"))
    return {};
  const auto system = std::make_shared<os_info_impl>(OsType::esx);
  // One partition serves as both boot and system partition, and no system root is set, so a second
  // search of it adds no duplicate.
  system->setBootPartition(partition);
  system->setSystemPartition(partition);
  addOs(run, system);
  return {};
}

}  // namespace kel
