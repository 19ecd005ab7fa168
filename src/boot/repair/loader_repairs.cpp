// The maker's own boot loader, which finds its files by their sectors.
#include "boot/linux_files/hibernation.h"
#include "boot/maker_loader/activation_errors.h"
#include "boot/maker_loader/loader_mbr.h"
#include "boot/repair/repairs.h"
#include "boot/starting/loader_file.h"
#include "boot/views/finders.h"
#include "boot/views/trace.h"
#include "texts/boot_repair.h"

namespace kel {
namespace {

using Common::Error;

/// Of a loader whose partition is lost, only the record in the first disk's sector 0 is left.
LoaderActivation readLoaderRecord(const ComputerPtr& computer) {
  const DiskPtr bootDisk = LoaderActivator::findBootDisk(computer);
  LoaderActivator::LoaderMbrRecord mbr(bootDisk);
  mbr.read();
  mbr.checkLoaderMbr(false);
  const DiskPtr disk = LoaderActivator::findDiskOfDrive(computer, bootDisk, mbr.biosDrive());
  return {.computer = computer->getIdentifier(), .disk = disk->getIdentifier(), .sector = mbr.loaderSector()};
}

/// Null when the loader's files aren't there: another partition may lie in the place of theirs.
PartitionId findPartitionOfLoader(const ComputerPtr& computer, const LoaderActivation& record) {
  if (!computer->isArchive()) return findLoaderFile(computer).partition;
  // Its files can't be read before it is restored.
  const PartitionPtr partition = findDiskOnComputer(computer, record.disk)->findPartitionContaining(record.sector);
  return partition ? partition->getIdentifier() : nullptr;
}

/// The disk of the computer that an operation made from another one, with which the test passes. An archive's may be
/// among these.
template <class Test>
DiskPtr findCopy(const RepairRun& run, Test test) {
  return findFirst(run.computer->getDisks(), [&](const DiskPtr& copy) {
    const DiskPtr original = findRelatedSnapshotDisk(run.context, copy);
    return original && test(original, copy);
  });
}

bool isStartedFrom(const ComputerPtr& computer, const DiskPtr& disk) {
  try {
    return samePartitionLocation(LoaderActivator::findBootDisk(computer, disk), disk);
  } catch (const Error&) {
    return false;
  }
}

/// Whether the loader was started by the computer, or by the one that its first disk was copied from. Another disk's
/// copy leaves alone what the computer starts by.
bool belongsTo(const RepairRun& run, const LoaderActivation& loader) {
  return computerHasIdentifier(run.computer, loader.computer) ||
         findCopy(run, [&](const DiskPtr& original, const DiskPtr& copy) {
           return computerHasIdentifier(original->getComputer(), loader.computer) && isStartedFrom(run.computer, copy);
         });
}

PartitionPtr findLoaderPartition(const RepairRun& run, const LoaderActivation& loader) {
  if (loader.partition) {
    if (PartitionPtr same = findPartitionOnComputer(run.computer, loader.partition)) return same;
    const std::vector<PartitionPtr> made = collectComputerPartitionsByOrigin(run.computer, loader.partition);
    return made.empty() ? nullptr : made.front();
  }
  DiskPtr disk = findDiskOnComputer(run.computer, loader.disk);
  const auto isLoaders = [&](const DiskPtr& original, const DiskPtr&) {
    return diskHasIdentifier(original, loader.disk);
  };
  if (!disk) disk = findCopy(run, isLoaders);
  return disk ? disk->findPartitionContaining(loader.sector) : nullptr;
}

/// The partition may have got to a disk that starts something else, or nothing.
Error activateAgain(const ComputerPtr& computer, const PartitionPtr& partition, const LoaderFileLocation& location) {
  try {
    LoaderActivator::LoaderMbrRecord mbr(LoaderActivator::findBootDisk(computer, partition->getDisk()));
    mbr.read();
    if (!mbr.isThere()) return LoaderActivator::activationError(LoaderActivator::ActivationError::foreignMbr);
  } catch (const Error& error) {
    return error;
  }
  return recoverLoaderActivation(computer, partition, location);
}

}  // namespace

std::vector<LoaderActivation> recordLoaderActivations(const WorkspacePtr& workspace) {
  std::vector<LoaderActivation> activations;
  for (const ComputerPtr& computer : all(workspace ? workspace->getComputers() : nullptr)) {
    try {
      LoaderActivation record = readLoaderRecord(computer);
      record.partition = findPartitionOfLoader(computer, record);
      activations.push_back(std::move(record));
    } catch (const Error&) {  // most computers have none
    }
  }
  return activations;
}

void recoverMakerLoader(RepairRun& run) {
  for (const LoaderActivation& loader : run.context.loaderActivations) {
    if (!belongsTo(run, loader) || isLoaderActive(run.computer)) continue;
    if (!run.computer->getDisks()) throw bootError(BootError::disksNotListed);
    const PartitionPtr partition = findLoaderPartition(run, loader);
    const LoaderFileLocation location = findLoaderFileOn(partition);
    if (!location.partition) continue;
    run.change(catalogueTexts[Text::computerAsSystem], Text::changedBootLoader, partition, [&]() -> Repair {
      if (const Error asleep = RestoreAnywhere::checkAwake(partition); asleep.failed()) return {asleep};
      const Error error = activateAgain(run.computer, partition, location);
      return changedUnless(error.ok() ? error : bootError(BootError::loaderNotActivated, error));
    });
  }
}

}  // namespace kel
