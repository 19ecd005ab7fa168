/*
 * Creates the core's counterpart of a computer on demand, keeps its list of disks in step with the
 * engine's, and clears its view when a disk goes. The functions for changes go through
 * coreInUse(), which doesn't create a core for a computer that has no use for one, while
 * getDiskGroup() does create it.
 */
#include "engine/bridge/core_computer.h"

#include <algorithm>

#include "common/trace.h"
#include "engine/bridge/change_volumes.h"
#include "engine/bridge/local_computer.h"
#include "engine/model/computer.h"
#include "fdisk/core/stage.h"

using Fdisk::LocalComputer;

// Needs the registry, so it may only be called between acquireStageRegistry() and
// releaseStageRegistry().
static Fdisk::Stage& realStage() {
  return Fdisk::findStage(Fdisk::getStageRegistry(), Fdisk::getStageRegistry()->realStageId);
}

// The list is emptied and filled again, so disks that have gone drop out. Disks that stand for
// dynamic volumes are left out, as are those that aren't open.
static void listDisks(const lu_computer& computer, Fdisk::Computer& core) {
  LocalComputer::resetOldDiskList(core);
  for (stddisk* disk = computer.firstDisk; disk; disk = disk->next) {
    if (disk->open && !disk->isDynamicVolumeDisk()) LocalComputer::addOldDisk(core, *disk);
  }
}

Fdisk::Computer* plain_computer::coreComputer() {
  // The first call creates the core and lists the disks, but doesn't refresh it; callers that need
  // layers do so themselves.
  if (!hasCoreComputer()) {
    Fdisk::acquireStageRegistry();
    coreComputerId_ = realStage().createLocalComputer();
    listDisks(*this, realStage().getComputer(coreComputerId_));
  }
  return &realStage().getComputer(coreComputerId_);
}

plain_computer::~plain_computer() {
  if (!hasCoreComputer()) return;
  // Comes before the release, because realStage() looks into the registry.
  realStage().removeComputer(coreComputerId_);
  Fdisk::releaseStageRegistry();
}

/// Null while the core is to read nothing.
static Fdisk::Computer* coreInUse(lu_computer& computer) {
  auto* plain = dynamic_cast<plain_computer*>(&computer);
  return plain && (plain->compositeFlag || plain->hasCoreComputer()) ? plain->coreComputer() : nullptr;
}

void listDisksForCore(lu_computer& computer) {
  if (Fdisk::Computer* core = coreInUse(computer)) listDisks(computer, *core);
}

void refreshCoreComputer(lu_computer& computer) {
  Fdisk::Computer* core = coreInUse(computer);
  if (!core) return;
  // The refresh is to work on the present disks, so they are listed first.
  listDisks(computer, *core);
  const Common::Error error = Fdisk::resultOf([&] { core->refresh(); });
  if (error.failed()) traceText(3, error);
}

/// Their handlers would go on looking into it.
static void detachVolumesOn(const lu_computer& computer, const stddisk& disk) {
  const auto isPiece = [&](const VolumeExtent& extent) { return extent.diskId == disk.getNumber(); };
  for (const stddisk* group = computer.firstDisk; group; group = group->next) {
    if (!group->isDynamicVolumeDisk() || group == &disk) continue;
    // Saved holders may have handlers with pieces on the disk as well, so both lists are gone
    // through.
    for (const HolderList* list : {&group->holders, &group->savedHolders}) {
      for (const holder* item = list->head; item; item = item->link.next) {
        if (item->volume && std::ranges::any_of(item->getExtents(), isPiece))
          traceText(3, item->volume->deleteVolume());
      }
    }
  }
}

void dropCoreDisk(lu_computer& computer, stddisk& disk) {
  // Done before the core is asked for, since volumes have to be detached even if no core is in
  // use.
  detachVolumesOn(computer, disk);
  Fdisk::Computer* core = coreInUse(computer);
  if (!core) return;
  LocalComputer::removeOldDisk(*core, disk);
  // If the core doesn't hold the disk, its view stays as it is. Otherwise everything is cleared,
  // and getDiskGroup(), for one, refreshes when it finds no layers.
  if (!core->disks().contains(disk.getNumber())) return;
  core->clearObjects();
  core->clearDisks();
}

DiskGroup getDiskGroup(const lu_computer& computer) {
  DiskGroup group;
  // The const has to go because coreComputer() may create the core.
  auto* plain = dynamic_cast<plain_computer*>(const_cast<lu_computer*>(&computer));
  if (!plain) return group;
  const Common::Error error = Fdisk::resultOf([&] {
    Fdisk::Computer& core = *plain->coreComputer();
    if (core.psManager().layers().empty()) core.refresh();
    group = {Fdisk::getLdmGroupGuid(core), Fdisk::getLdmGroupName(core)};
  });
  traceText(1, error);
  return group;
}
