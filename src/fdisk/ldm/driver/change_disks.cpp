// What the driver of dynamic disks does to whole disks, and how all its changes reach them.
#include <algorithm>

#include "fdisk/core/stage.h"
#include "fdisk/core_errors.h"
#include "fdisk/ldm/driver/conversion.h"
#include "fdisk/ldm/driver/ldm_driver.h"
#include "fdisk/ldm/driver/platform_flags.h"
#include "fdisk/ldm/errors.h"
#include "fdisk/ldm/group/changes.h"
#include "fdisk/ldm/group/store.h"
#include "fdisk/ldm/vds/arrival_notice.h"
#include "texts/ldm_errors.h"

namespace Fdisk {

using Ldm::LdmDisk;
using Ldm::LdmDiskType;

static DiskMap disksOf(const PortionMap& rawLayer, const Parameters& driverProperties) {
  const DiskMap& known = findComputer(driverProperties).disks();
  DiskMap disks;
  for (const auto& [diskId, portion] : rawPortionsByDisk(rawLayer)) {
    if (known.contains(diskId)) disks.insert(*known.find(diskId));
  }
  return disks;
}

// Basic disks become dynamic.

Common::Error PSLdmDriver::InitDisks(PSDriverFactory* factory, const PortionMap& rawLayer, const PortionMap& portions,
                                     const Parameters& parameters) {
  return ConvertDisks(factory, disksOf(rawLayer, properties), portions, parameters);
}

namespace {

/// Of an MBR or GPT portion; other kinds leave it.
struct DiskIdExtractor : LocationVisitor {
  void visitMbr(MbrLocation& location) override { diskId = location.diskId; }
  void visitGpt(GptLocation& location) override { diskId = location.diskId; }
  std::uint32_t diskId = 0;
};

}  // namespace

Common::Error PSLdmDriver::ConvertDisks(PSDriverFactory* factory, const DiskMap& disks, const PortionMap& portions,
                                        const Parameters&) {
  return resultOf([&] {
    std::vector<std::pair<std::uint32_t, PSDriver*>> wanted;  // disks with the drivers of their tables
    for (const auto& [id, portion] : portions) {
      DiskIdExtractor of;
      portion.location().accept(of);
      const LdmDisk* disk = computer_.findDiskById(of.diskId);
      if (!disk && disks.contains(of.diskId) && disks.at(of.diskId)->simpleDisk().sectorSize() != Ldm::sectorSize) {
        throwIfFailed(
            Common::ErrorRecord::createWide(ErrorCode::ldmNoSuchDisk, catalogueTexts[Text::ldmSectorsTooLarge]));
      }
      if (!disk || !disks.contains(of.diskId)) throw Ldm::Error(ErrorCode::ldmNoSuchDisk);
      if (disk->diskType != LdmDiskType::Basic) throw Ldm::Error(ErrorCode::ldmDiskNotDynamic);
      const std::pair known(of.diskId, &factory->getDriver(portion.ownerId));
      if (std::ranges::find(wanted, known) == wanted.end()) wanted.push_back(known);
    }
    if (wanted.empty()) return;
    const auto isEmulated = [](const auto& disk) { return disk.second->properties.getOr(Keys::emulated, false); };
    if (isStored() && std::ranges::none_of(disks, isEmulated) && service_.initVds() == Vds::LdmWay::Vds) {
      for (const auto& [diskId, tables] : wanted) convertByService(diskId);
      return;
    }

    Group* group = computer_.groupForNewDisks();
    Group changed = group ? *group : computer_.makeDefaultGroup();
    std::vector<ConvertedDisk> converted;
    for (const auto& [diskId, tables] : wanted) {
      const std::uint64_t rid = Ldm::ConvertDiskToDynamic(changed, *disks.at(diskId), *tables);
      converted.push_back({changed.groupNumber, rid, diskId, tables});
    }
    for (const ConvertedDisk& done : converted) {
      std::erase_if(computer_.others, [&](const LdmDisk& disk) { return disk.id == done.diskId; });
      tables_.insert(done.tables);
      converted_.push_back(done);
    }
    if (!group) group = &computer_.groups.emplace_back(changed);
    takeOver(*group, std::move(changed), true);
  });
}

void PSLdmDriver::convertByService(std::uint32_t diskId) {
  const LdmDisk disk = *computer_.findDiskById(diskId);
  throwIfFailed(computer_.groups.empty() ? service_.moveDiskToNewPack(disk)
                                         : service_.moveDiskToGroupPack(computer_.groups.front(), disk));
  computer_.addDisk(diskId, sectorDisks_, getLdmPlatformFlags(), getPrimaryGroup());
  throwIfFailed(service_.bindVds());
  Vds::announceVolumes();
}

/// A disk whose table has stayed as it was is still a basic one. Any other needs what its group says of it.
void PSLdmDriver::takeBack(const ConvertedDisk& converted) {
  if (converted.tables->CheckUnchanged(converted.diskId).failed()) return;
  for (Group& group : computer_.groups) {
    const bool isIts = group.groupNumber == converted.groupNumber;
    const LdmDisk* known = isIts ? group.findDiskByRid(converted.diskRid) : nullptr;
    if (!known) continue;
    const LdmDisk disk = *known;
    if (Ldm::removeDisk(group, converted.diskRid).failed()) continue;
    toStore_.insert(group.groupNumber);
    leaving_.push_back(disk);
  }
}

// Dynamic disks leave their groups.

Common::Error PSLdmDriver::ClearDisks(PSDriverFactory* factory, const PortionMap& rawLayer, const PortionMap& portions,
                                      const Parameters& parameters) {
  return RemoveDisks(factory, disksOf(rawLayer, properties), portions, parameters);
}

Common::Error PSLdmDriver::RemoveDisks(PSDriverFactory* factory, const DiskMap& disks, const PortionMap& portions,
                                       const Parameters& parameters) {
  hasChanged_ = true;
  return resultOf([&] {
    parameters.requireTypes(Keys::windowsLdm, Keys::initWindowsLdm, Keys::realOperation);
    const bool cleansUp = parameters.getOr(Keys::removeCleanup, false);
    Ldm::ldmTrace(cleansUp ? "REMOVE CLEANUP" : "CONVERT DYNAMIC DISK TO BASIC");
    std::set<std::uint32_t> wanted;
    if (parameters.contains(Keys::diskId)) {
      wanted.insert(parameters.get(Keys::diskId));
    } else {
      for (const auto& [id, portion] : portions) {
        const auto* location = portion.locationAs<LdmLocation>();
        if (!location) continue;
        for (const auto& [key, piece] : location->subDisks) wanted.insert(piece.diskId);
      }
    }
    for (const std::uint32_t diskId : wanted) {
      if (disks.contains(diskId)) releaseDisk(diskId, *factory, parameters);
    }
    buildLdmLayer();
  });
}

/// The last one of each that the group knows of.
static std::vector<std::uint64_t> storesOfDisks(const Ldm::LdmDiskGroup& group) {
  std::vector<std::uint64_t> stores;
  for (const Ldm::Vblk& record : group.records) {
    if (const auto* disk = record.as<Ldm::DiskFields>()) stores.push_back(disk->LogId);
  }
  return stores;
}

/// Whether its disks know all of it by themselves. A copy may lack a sector of the database.
static bool haveAllRecords(Ldm::LdmDiskGroup group, const DM::SectorDisks& disks) {
  const std::size_t known = group.records.size();
  Ldm::scanDiskGroup(group, disks);
  return group.records.size() == known;
}

void PSLdmDriver::releaseDisk(std::uint32_t diskId, PSDriverFactory& factory, const Parameters& parameters) {
  const bool cleansUp = parameters.getOr(Keys::removeCleanup, false);
  Group* group = computer_.findGroupOfDisk(diskId);
  if (!group) {
    const auto fault = faults_.find(diskId);  // nothing tells what lies on such a disk
    if (!cleansUp && fault != faults_.end()) throwIfFailed(fault->second);
    return;
  }
  LdmDisk disk = *group->findDiskById(diskId);
  Group changed = *group;
  const bool isReal = !cleansUp || parameters.getOr(Keys::realOperation, false);
  const bool isLast = std::ranges::none_of(
      group->disks, [&](const LdmDisk& other) { return other.id != diskId && other.diskType != LdmDiskType::Missing; });
  // Nothing will be stored without the disk then, and so nothing of the group has to be understood.
  const bool isForgotten = cleansUp && !group->isWhollyUnderstood && (isLast || group->hasLostDatabase());
  if (cleansUp) throwIfFailed(Ldm::removeDiskFromNewerVolumes(changed, diskId));
  const bool hasLostVolumes = changed.records.size() != group->records.size();
  const bool staysAsCopy = cleansUp && !isForgotten && Ldm::leaveToCopy(changed, diskId);
  // The others have to learn what has become of it.
  const bool hasNews = staysAsCopy && (storesOfDisks(changed) != storesOfDisks(*group) ||
                                       (changed.isWhollyUnderstood && !haveAllRecords(changed, sectorDisks_)));
  if (isForgotten) {
    std::erase_if(changed.disks, [&](const LdmDisk& other) { return other.id == diskId; });
    changed.records = {};
  } else if (staysAsCopy) {
    Ldm::ldmTrace("A copy of the disk stays in its group");
  } else if (cleansUp) {
    throwIfFailed(Ldm::removeDisk(changed, disk.diskRid));
  } else {
    Ldm::ConvertDiskToBasic(changed, disk, factory);
    for (const Scheme scheme : {Scheme::mbr, Scheme::gpt}) {
      if (PSDriver* tables = factory.findDriver(scheme)) tables_.insert(tables);
    }
  }
  const bool isThere = disk.diskType != LdmDiskType::Missing;
  if (isReal && isThere) leaving_.push_back(disk);
  takeOver(*group, std::move(changed), isReal && !isForgotten && (!staysAsCopy || hasLostVolumes || hasNews));
  if (!isThere) return;
  disk.diskType = LdmDiskType::Basic;
  computer_.others.push_back(std::move(disk));
}

// The commit.

Common::Error PSLdmDriver::storeGroups() {
  for (const std::uint32_t number : std::exchange(toStore_, {})) {
    for (Group& group : computer_.groups) {
      // One that has lost its last disk is gone, and other disks may know better.
      const bool hasDisks = std::ranges::count(group.disks, LdmDiskType::Dynamic, &LdmDisk::diskType) != 0;
      if (group.groupNumber != number || !hasDisks) continue;
      if (Common::Error error = Ldm::storeDatabase(group, sectorDisks_); error.failed()) return error;
    }
  }
  return {};
}

Common::Error PSLdmDriver::commitTables() {
  return resultOf([&] {
    for (PSDriver* tables : std::exchange(tables_, {})) throwIfFailed(tables->Commit());
  });
}

/// The database comes first: it tells where everything lies before a table stops doing so.
Common::Error PSLdmDriver::Commit() {
  Common::Error error = storeGroups();
  buildLdmLayer();  // new room holds by now what it should
  if (error.ok()) error = commitTables();
  const std::vector<ConvertedDisk> converted = std::exchange(converted_, {});
  if (error.failed()) {
    tables_.clear();  // the database doesn't say what they do
    leaving_.clear();
    for (const ConvertedDisk& disk : converted) takeBack(disk);
    if (!converted.empty()) std::ignore = storeGroups();  // the first failure is the one to tell
  }
  for (const LdmDisk& disk : std::exchange(leaving_, {})) {
    const Common::Error notErased = Ldm::erasePrivHeads(disk, *sectorDisks_.at(disk.id));
    if (error.ok()) error = notErased;
  }
  return error;
}

}  // namespace Fdisk
