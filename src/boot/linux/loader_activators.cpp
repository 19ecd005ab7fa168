/*
 * Repairs Linux loaders, their menus and the systems that they start, in two walks over the same
 * places. GrubActivator works while it walks: it reads what a loader refers to, finds the
 * partition that is meant now, redirects the loader where needed, and then has the menu follow.
 * OSActivator only gathers loaders and partitions. Its processLoader belongs after the walk,
 * because it enumerates a loader's systems against the partitions gathered in known_.
 */
#include "boot/linux/loader_activators.h"

#include <algorithm>

#include "boot/detection/grub_os_enumerator.h"
#include "boot/detection/linux_names.h"
#include "boot/grub/boot_sector.h"
#include "boot/grub/grub_messages.h"
#include "boot/linux/retarget_files.h"
#include "boot/linux_files/hibernation.h"
#include "boot/linux_mapping/retarget_errors.h"
#include "boot/views/trace.h"
#include "common/trace.h"
#include "texts/boot_repair.h"
#include "texts/grub.h"

namespace RestoreAnywhere {
namespace {

using Common::Error;
using kel::DiskPtr, kel::LoaderPtr, kel::PartitionPtr;

/// In the user's words.
Error explain(const Error& failure) {
  // An isSigned error is passed on as it is, since it names the real obstacle. Anything else
  // becomes the general message, with the failure as its cause.
  const Error isSigned = failure.find(kel::GrubError::isSigned);
  return isSigned.failed() ? isSigned : kel::grubError(Text::loaderMissesItsFiles).setCause(failure);
}

/// As it is now. Without a directory it is that of the sectors.
LoaderPtr detectLoader(const DiskPtr& disk, const kel::SectorsPtr& sectors, const PartitionPtr& esp, i_dir* directory) {
  constexpr int stepLevel = 2;
  const kel::LayoutPtr layout = kel::GrubLayout::create(disk, sectors);
  Error cause;
  const LoaderPtr loader =
      directory ? kel::detectUefiLoader(layout, esp, *directory, &cause) : kel::detectLegacyGrubLoader(layout, &cause);
  // A failed detection is only traced. To the callers a place without a loader and one that can't
  // be read are both null.
  if (cause.failed()) ::traceText(stepLevel, cause);
  return loader;
}

}  // namespace

void GrubActivator::visitLegacyPlace(const DiskPtr& disk, const kel::SectorsPtr& sectors) {
  const Place place{disk, sectors};
  // A stage 1 that points to a moved sector is handled first. Only without one is the place read
  // for a reference by partition number.
  if (const PartitionPtr moved = findMovedStage(place)) {
    activateLoader(place, moved, true);
  } else if (const auto reference = kel::readBiosGrubReference(*kel::GrubLayout::createRegular(disk, sectors))) {
    follow(place, *reference);
  }
  // This comes last, because the loader is detected afresh for it: after a redirection its menu is
  // found through the partition that it leads to now.
  retargetMenu(place);
}

void GrubActivator::visitUefiLoaderDirectory(const DiskPtr& disk, const PartitionPtr& esp, i_dir& directory) {
  const auto file = kel::findUefiLoaderFile(esp, directory);
  if (!file) return;
  // The partition and the directory are set together here and stay empty for a legacy place. By
  // them the later steps tell the two kinds apart.
  const Place place{disk, esp->getSectorAccess(), esp, &directory};
  if (const auto reference = kel::readUefiGrubReference(esp, *file)) follow(place, *reference);
  retargetMenu(place);
}

void GrubActivator::follow(const Place& place, const kel::GrubReference& reference) {
  const auto asItWas = MappedLayout::create(layouts_, place.disk, place.sectors);
  // This layout has no partition meant, so the number is resolved on the old disk. It counts from
  // 1 and the index from 0: number 5 becomes index 4, and the layout looks for partition 5 again.
  const PartitionPtr former = asItWas->partitionByIndex(place.disk, reference.number - 1);
  const PartitionPtr meant = reference.findMeant(former);
  if (reference.names(meant)) return;
  // The installer builds in the reader of one kind of table. No number helps with another.
  const bool readsTable = reference.scheme == 0 || reference.scheme == place.disk->getEngineValue266();
  if (meant && readsTable) {
    // The loader is redirected if the match is evident, or if its path can't be one that is lost
    // on this disk. Otherwise it stays as it is, and the user gets advice.
    if (reference.isEvident(meant, former) || !run_.mayBeLost(place.disk, reference.path))
      return activateLoader(place, meant, reference.standsInFile, former);
    // Once its own partition is back, only the old number tells whose loader it is.
    const char16_t* advice = catalogueTexts[Text::repairLeftOut];
    return run_.reportTrouble(kel::nameOfLinuxOn(meant),
                              Common::ErrorRecord::createWide(kel::BootError::advice, advice));
  }

  // On a disk that holds only data now, what is left of a loader is nobody's concern.
  traceDetail(u"Cannot activate previously inactivated loader.");
  // Only holders that this run has touched are reported. If a partition is meant but its table
  // can't be read by this loader, the report is about that one alone.
  for (const PartitionPtr& holder : reference.findHolders()) {
    if (run_.isTouched(holder) && (!meant || kel::samePartition(holder, meant)))
      run_.reportTrouble(kel::nameOfLinuxOn(holder), explain({}));
  }
}

/// Stage 1 of GRUB legacy may name a sector within a partition, which a move leaves behind. A copy of the whole disk
/// has it where the other had it.
PartitionPtr GrubActivator::findMovedStage(const Place& place) const {
  const std::string sector = place.sectors ? kel::readBootSector(*place.sectors) : "";
  // The sector is laid out as a stage pointer before it is known to be a stage 1. The values count
  // only once the checks below have passed.
  const auto pointer = kel::pointerIn<kel::StagePointer>(sector);
  const DiskPtr oldDisk = layouts_.oldDiskOf(place.disk);
  if (!kel::isGrubLegacyStage1(sector) || !kel::isOwnDrive(pointer.drive) || !oldDisk) return nullptr;
  const PartitionPtr old = oldDisk->findPartitionContaining(pointer.sector.value());
  const PartitionPtr current = layouts_.currentPartitionOf(old);
  // A partition that began at sector 2048 and now begins at 4096 has left a pointer to 2100
  // behind. With the same start on the disk of this place the pointer still hits, and null leaves
  // the loader alone.
  const bool hasMoved = current && (current->getStartSector() != old->getStartSector() ||
                                    !kel::samePartitionLocation(current->getDisk(), place.disk));
  return hasMoved ? current : nullptr;
}

void GrubActivator::activateLoader(const Place& place, const PartitionPtr& target, bool changesFile,
                                   const PartitionPtr& former) {
  // What gets changed isn't always the target: a UEFI loader lies on the EFI system partition,
  // while the target is where it shall lead and whose Linux the user is told of.
  const PartitionPtr changed = place.esp ? place.esp : target, real = files_.realViewOf(changed);
  run_.change(kel::nameOfLinuxOn(target), Text::changedBootLoader, changed, [&]() -> kel::Repair {
    // A hibernated system resumes with its file systems as it remembers them, so a file changed
    // meanwhile could damage them. Where no file is changed, the check is left out.
    if (const Error asleep = changesFile ? checkAwake(real ? real : changed) : Error(); asleep.failed())
      return {asleep};
    try {
      // With the target as the partition meant, every index leads to it. So the activator can find
      // the loader's files although the number in the loader is out of date.
      const auto layout = MappedLayout::create(layouts_, place.disk, place.sectors, target, former);
      const kel::ActivatorPtr activator = place.directory
                                              ? kel::detectUefiActivator(layout, place.esp, *place.directory)
                                              : kel::detectLegacyGrubActivator(layout);
      if (!activator) return {explain({})};
      // Thrown, so that it reaches the user through the same explanation as an Error from the
      // detection.
      kel::throwOnFailure(activator->redirect(target));
      return {.changed = true};
    } catch (const Error& error) {
      return {explain(error)};
    }
  });
}

void GrubActivator::retargetMenu(const Place& place) {
  const LoaderPtr loader = detectLoader(place.disk, place.sectors, place.esp, place.directory);
  if (loader) kel::traceFailure(retargetBootConfiguration(*loader, files_));
}

bool OSActivator::visitDisk(const kel::ComputerPtr& computer, const DiskPtr& disk) {
  // The partitions are recorded before the base class looks for loaders, and also for a disk that
  // it then refuses: a menu elsewhere may start a system there. Those that are only the former
  // side of a pair are left out.
  for (const PartitionPtr& partition : kel::all(disk->getPartitions())) {
    if (!layouts_.isOldPartition(partition)) known_->addPartition(partition);
  }
  return LoaderWalker::visitDisk(computer, disk);
}

void OSActivator::visitPartitionPlaces(const DiskPtr& disk, const PartitionPtr& partition) {
  known_->addPartition(partition);
  LoaderWalker::visitPartitionPlaces(disk, partition);
}

void OSActivator::visitUefiLoaderDirectory(const DiskPtr& disk, const PartitionPtr& esp, i_dir& directory) {
  if (LoaderPtr loader = detectLoader(disk, esp->getSectorAccess(), esp, &directory)) loaders_.push_back(loader);
}

void OSActivator::visitLegacyPlace(const DiskPtr& disk, const kel::SectorsPtr& sectors) {
  if (LoaderPtr loader = detectLoader(disk, sectors, nullptr, nullptr)) loaders_.push_back(loader);
}

void OSActivator::processLoader(const LoaderPtr& loader) {
  // Several entries of a menu often start one Linux, and its fstab needs only one visit. The list
  // lasts for one loader; between loaders the change id in the fstab does this.
  std::vector<PartitionPtr> done;
  for (const kel::OsPtr& system : kel::all(kel::GrubOsEnumerator::create(loader, known_)->enumerate())) {
    const PartitionPtr root = system->getSystemPartition();
    const auto isRoot = [&](const PartitionPtr& each) { return kel::samePartition(each, root); };
    if (!kel::isLinuxOsType(system->getType()) || std::ranges::any_of(done, isRoot)) continue;
    done.push_back(root);
    kel::traceFailure(retargetFstab(root, files_));
  }
}

}  // namespace RestoreAnywhere
