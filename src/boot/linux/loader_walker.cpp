/*
 * Leads a visitor through the disks and partitions of a computer, and on to the places where a
 * loader can lie. walkComputer and walkDisk set the order, and a visitor that answers false cuts
 * off what lies below. LoaderWalker turns these visits into two calls that its subclasses fill:
 * visitLegacyPlace for first sectors and visitUefiLoaderDirectory for folders. What is only the
 * former side of a pair is passed over.
 */
#include "boot/linux/loader_walker.h"

#include <algorithm>

#include "boot/files/files.h"
#include "boot/grub/loader_detection.h"
#include "boot/linux_mapping/retarget_errors.h"
#include "boot/views/trace.h"
#include "boot/views/walkers.h"
#include "texts/grub.h"

namespace RestoreAnywhere {

using kel::ComputerPtr, kel::DiskPtr, kel::PartitionPtr;

void walkComputer(const ComputerPtr& computer, DiskSubsystemVisitor& visitor) {
  if (!visitor.visitComputer(computer)) return;
  std::vector<DiskPtr> disks = kel::all(computer->getDisks());
  if (computer->getEngineValue209() == 0) {
    // Stable, so the other disks keep their order: of B, A, C with A as the first BIOS disk, the
    // walk takes A, B, C.
    std::stable_partition(disks.begin(), disks.end(),
                          [](const DiskPtr& disk) { return disk->getBiosNumber() == kel::firstBiosDisk; });
  }
  for (const DiskPtr& disk : disks) walkDisk(computer, disk, visitor);
}

void walkDisk(const ComputerPtr& computer, const DiskPtr& disk, DiskSubsystemVisitor& visitor) {
  if (!visitor.visitDisk(computer, disk)) return;
  for (const PartitionPtr& partition : kel::all(disk->getPartitions()))
    visitor.visitPartition(computer, disk, partition);
}

bool LoaderWalker::visitDisk(const ComputerPtr&, const DiskPtr& disk) {
  const std::uint32_t scheme = disk->getEngineValue266();
  // A disk with another kind of table is left out together with its partitions, since false ends
  // the walk below it.
  if (scheme != kel::Scheme::mbr && scheme != kel::Scheme::gpt) return false;
  // Only the disk's own sector is skipped for a moved disk. The answer is still true, because
  // visitPartition judges each partition by its own pairs.
  if (!layouts_.isMovedOldDisk(disk)) visitDiskSector(disk);
  return true;
}

void LoaderWalker::visitPartition(const ComputerPtr&, const DiskPtr& disk, const PartitionPtr& partition) {
  if (!layouts_.isOldPartition(partition)) visitPartitionPlaces(disk, partition);
}

void LoaderWalker::visitDiskSector(const DiskPtr& disk) {
  // The sector access is opened inside the guard, so what it throws is traced as well.
  kel::traceWhatIsThrown([&] { visitLegacyPlace(disk, disk->getSectorAccess()); });
}

void LoaderWalker::visitPartitionPlaces(const DiskPtr& disk, const PartitionPtr& partition) {
  if (kel::isEfiSystemPartition(*partition)) {
    const auto root = partition->openRootDirectory();
    if (!root) return kel::traceFailure(makeError(RetargetError::espNotOpened, Text::espNotOpened));
    const auto efi = kel::openSubdirectory(*root, u"EFI");
    if (!efi) {
      // A folder that didn't open can't be asked for the reason, so the error is taken from the
      // root.
      return kel::traceFailure(
          makeError(RetargetError::efiDirectoryNotOpened, Text::efiDirectoryNotOpened).setCause(root->takeError()));
    }
    visitEfiDirectory(disk, partition, *efi);
  }
  kel::traceWhatIsThrown([&] { visitLegacyPlace(disk, partition->getSectorAccess()); });
}

void LoaderWalker::visitEfiDirectory(const DiskPtr& disk, const PartitionPtr& esp, i_dir& efiDirectory) {
  const auto directories = kel::openLoaderDirectories(efiDirectory);
  // An empty list without an error just means that there are no loader folders. Only together with
  // an error is it traced.
  if (directories.empty() && efiDirectory.hasError()) {
    kel::traceFailure(makeError(RetargetError::efiDirectoryNotOpened, Text::efiDirectoryNotOpened)
                          .setCause(efiDirectory.takeError()));
  }
  // Each folder has its own guard: what one throws doesn't keep the next from being visited.
  for (const auto& directory : directories)
    kel::traceWhatIsThrown([&] { visitUefiLoaderDirectory(disk, esp, *directory); });
}

}  // namespace RestoreAnywhere
