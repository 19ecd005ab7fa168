/*
 * Finds dynamic volumes in the core's layers by the exact place of a piece, and creates or deletes
 * them on the disks. Creating and deleting both read the disks first if the core has no layers
 * yet, and both run inside resultOf(), so that what is thrown on the way comes back as the
 * returned error. The group's GUID and name come from the same kind of visit to the head layer.
 */
#include "engine/bridge/change_volumes.h"

#include <algorithm>

#include "engine/model/computer.h"
#include "engine/model/model.h"
#include "fdisk/core/stage.h"
#include "fdisk/core_errors.h"
#include "fdisk/ldm/driver/op_request.h"
#include "fdisk/operations/change_disks.h"
#include "fdisk/operations/volume.h"

namespace Fdisk::Old {

// Disk, start and length must all agree: a piece of 1000 sectors at 2048 isn't found by asking for
// 999 sectors at 2048.
static bool hasPiece(const LdmLocation& location, std::uint32_t disk, std::uint64_t first, std::uint64_t count) {
  return std::ranges::any_of(location.subDisks, [&](const auto& entry) {
    const LdmExtentEntry& piece = entry.second;
    return piece.diskId == disk && piece.start == first && piece.size == count;
  });
}

void LdmPortionLocatorByLocation::visitLdm(LdmLocation& location) {
  found = hasPiece(location, target_.diskId, target_.first, target_.count);
}

void LdmPortionLocatorByVCC::visitLdm(LdmLocation& location) {
  // front() needs an element. A record without one leaves found as findPortion() set it before the
  // visit, which is false.
  if (target_.plexes.empty() || target_.plexes.front().members.empty()) return;
  const VolumeRecord::Member& first = target_.plexes.front().members.front();
  found = hasPiece(location, first.disk, first.first, first.count);
}

PSDriver* findLdmDriver(Computer& core) {
  for (const auto& [id, driver] : core.driverFactory().drivers()) {
    LdmFound visitor;
    driver->Accept(visitor);
    if (visitor.found) return driver.get();
  }
  return nullptr;
}

// The disk itself is added first, so it is locked even if the seeker reports no group for it.
static void lockGroupOf(Utility::DiskLocker& locker, PSDriver& driver, std::uint32_t diskId) {
  locker.addDisk(diskId);
  Utility::LdmDiskGroupSeeker group;
  group.volumeDisks = {diskId};
  driver.Accept(group);
  for (const std::uint32_t member : group.groupDisks) locker.addDisk(member);
}

Common::Error createVolumeNow(Computer& core, const VolumeRecord& wanted, std::unique_ptr<VolumeRecord>& made) {
  return resultOf([&] {
    if (core.psManager().layers().empty()) core.refresh();
    PSDriver* driver = findLdmDriver(core);
    if (!driver) throw Error(ErrorCode::noDriver);
    Parameters parameters = unpackVolumeRecord(wanted);
    parameters.set(Keys::realOperation, true);
    parameters.set(Keys::driverFactory, &core.driverFactory());
    Utility::DiskLocker locker(core);
    // The locker has to know the disks of all requests before changeDisks() is given it.
    for (const LdmOpRequest& request : parameters.get(Keys::opRequest)) {
      lockGroupOf(locker, *driver, static_cast<std::uint32_t>(request.disk));
    }
    Operation::changeDisks(locker, [&] {
      // The new portion is checked and recorded before Commit(), so a failed check throws while
      // nothing has been committed. As the record is set before the commit too, a caller must look
      // at the error first and not at whether there is a record.
      const Created created = driver->CreatePortion(parameters);
      throwIfFailed(created.error);
      const PortionMap& layer = driver->GetLayer();
      if (!layer.contains(created.id)) throw Error(ErrorCode::noPortion);
      const PSPortion& portion = layer.at(created.id);
      throwIfFailed(checkUnused(core, portion));
      made = volumeRecordFromLocation(*portion.locationAs<LdmLocation>());
      throwIfFailed(driver->Commit());
    });
  });
}

Common::Error deleteVolumeNow(const holder& volume) {
  return resultOf([&] {
    auto* computer = dynamic_cast<plain_computer*>(getHolderComputer(&volume));
    if (volume.getExtents().empty() || !computer) throw Error(ErrorCode::noPortion);
    Computer& core = *computer->coreComputer();
    if (core.psManager().layers().empty()) core.refresh();
    // One piece is enough to tell the volume, because its place has to match exactly. The check
    // for empty extents above is what allows front() here.
    const PSPortion* portion =
        findPortion(core.psManager().getHeadLayer(), LdmPortionLocatorByLocation(volume.getExtents().front()));
    if (!portion) throw Error(ErrorCode::noPortion);
    if (!findLdmDriver(core)) throw Error(ErrorCode::noDriver);
    Parameters parameters = parametersFor(core);
    parameters.set(Keys::volumeId, volumeOfPortion(core, portion->id()).id());
    throwIfFailed(findStage(getStageRegistry(), core.stageId()).Delete(parameters));
  });
}

}  // namespace Fdisk::Old

namespace Fdisk {

void ParameterExtractor::visitLdm(LdmLocation& location) {
  groupGuid = Old::guidOfDatabase(location.groupGuid);
  // With a zero GUID found stays false, so the search goes on to the next portion and the name
  // isn't taken from this one.
  if (groupGuid.isZero()) return;
  groupName = location.name;
  found = true;
}

static ParameterExtractor extractFrom(Computer& core) {
  ParameterExtractor extractor;
  for (const auto& [id, portion] : core.psManager().getHeadLayer()) {
    // The loop runs to the end of the layer, but visits nothing after the first hit, which
    // therefore wins.
    if (!extractor.found) portion.location().accept(extractor);
  }
  return extractor;
}

Common::Guid getLdmGroupGuid(Computer& core) { return extractFrom(core).groupGuid; }
std::string getLdmGroupName(Computer& core) { return extractFrom(core).groupName; }

}  // namespace Fdisk
