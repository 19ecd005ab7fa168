/*
 * Reads the databases of dynamic disks into computer_ and derives from them ldmLayer_, the
 * portions that this driver shows. ProcessDisks picks the disks and hands them to ProcessRawDisks,
 * which drops the old state, reads the groups, notes damage and builds the layer. ReprocessLayer
 * only builds it again, over a new headLayer_. The layer consists of the volumes that aren't
 * outdated, the larger free spaces of dynamic disks, and what isn't claimed of the layer below. It
 * depends on computer_, headLayer_ and sectorDisks_, so these must be set before buildLdmLayer
 * runs.
 */
#include "fdisk/ldm/driver/ldm_driver.h"

#include <algorithm>

#include "fdisk/core/stage.h"
#include "fdisk/core_errors.h"
#include "fdisk/gpt_types.h"
#include "fdisk/ldm/driver/ldm_simple_disk.h"
#include "fdisk/ldm/driver/partition_matching.h"
#include "fdisk/ldm/driver/platform_flags.h"
#include "fdisk/ldm/errors.h"
#include "fdisk/ldm/group/store.h"

namespace Fdisk {

using Ldm::LdmDisk;
using Ldm::LdmDiskType;
using Ldm::LdmVolume;
using Ldm::LdmVolumeState;

PortionMap PSLdmDriver::LdmDriverLocation::getStoreDisks() const {
  PortionMap stores;
  for (const auto& [diskId, portion] : rawPortionsByDisk(driver_.rawLayer_)) {
    const LdmDisk* disk = driver_.computer_.findDiskById(diskId);
    if (disk && disk->isUsable()) addPortion(stores, *portion);
  }
  return stores;
}

PSDriver::Location::Sectors PSLdmDriver::LdmDriverLocation::getStoreSectors() const {
  Sectors stores;
  // The result of findDiskById can be dereferenced, because getStoreDisks lets through only disks
  // that computer_ knows.
  for (const auto& [portionId, portion] : getStoreDisks()) {
    const std::vector<std::uint64_t> sectors =
        driver_.computer_.findDiskById(portion.location().place().diskId)->privateSectorList();
    stores[portionId].assign(sectors.begin(), sectors.end());
  }
  return stores;
}

std::unique_ptr<PSDriver> PSLdmDriver::Clone() const {
  // Changes that wait for a commit stay behind: toStore_, converted_, leaving_ and tables_ start
  // empty in the copy. Its service_ and location_ are set up from its own members. ownDisks_
  // points at the objects that missingDisks_ holds, so both must be copied; the shared pointers
  // keep these alive for either driver.
  auto copy = std::make_unique<PSLdmDriver>();
  copy->computer_ = computer_;
  copy->ldmLayer_ = ldmLayer_;
  copy->headLayer_ = headLayer_;
  copy->rawLayer_ = rawLayer_;
  copy->sectorDisks_ = sectorDisks_;
  copy->diskNumbers_ = diskNumbers_;
  copy->missingDisks_ = missingDisks_;
  copy->ownDisks_ = ownDisks_;
  copy->faults_ = faults_;
  copy->hasChanged_ = hasChanged_;
  return copy;
}

// Reading.

/// Whether another driver shows a volume that lies on the disk.
static bool isDiskInLdmPortion(std::uint32_t diskId, const PortionMap& headLayer) {
  return std::ranges::any_of(headLayer, [&](const auto& entry) {
    const auto* location = entry.second.template locationAs<LdmLocation>();
    return location &&
           std::ranges::any_of(location->subDisks, [&](const auto& piece) { return piece.second.diskId == diskId; });
  });
}

Common::Error PSLdmDriver::ProcessDisks(const PortionMap& rawLayer, const PortionMap& headLayer) {
  Ldm::ldmTrace("LDM: New ProcessDisks(rawLayer, headLayer)");
  const DiskMap& known = findComputer(properties).disks();
  DiskMap disks;
  // Kept before the loop, which walks the member and not the argument; getStoreDisks needs it
  // later as well.
  rawLayer_ = rawLayer;
  for (const auto& [diskId, portion] : rawPortionsByDisk(rawLayer_)) {
    Ldm::ldmTrace("ProcessDisks: One more disk to check");
    if (!isDiskInLdmPortion(diskId, headLayer) && known.contains(diskId)) disks.insert(*known.find(diskId));
  }
  return ProcessRawDisks(disks, headLayer);
}

/// Others of the group may still tell what lies on such a disk.
void PSLdmDriver::noteDamage(const DiskMap& disks) {
  const auto note = [&](const LdmDisk& disk) {
    if (disk.diskType == LdmDiskType::Incompatible) {
      faults_[disk.id] = Ldm::ldmError(ErrorCode::ldmVersionUnknown);
    } else if (disk.diskType == LdmDiskType::Corrupted || disk.dbState == Ldm::LdmDbState::Invalid) {
      faults_[disk.id] = Ldm::ldmError(ErrorCode::ldmStructureDamaged);
      // The mark is set on the disk itself, not only in faults_. A damaged disk must be among
      // those passed in, for at() throws otherwise. An incompatible disk gets only its fault.
      disks.at(disk.id)->properties.set(Keys::corrupted, true);
    }
  };
  std::ranges::for_each(computer_.others, note);
  for (const Group& group : computer_.groups) std::ranges::for_each(group.disks, note);
}

Common::Error PSLdmDriver::ProcessRawDisks(const DiskMap& disks, const PortionMap& headLayer) {
  headLayer_ = headLayer;
  // toStore_ holds numbers of groups in the old computer_, which mean nothing after the next read.
  // Changes to groups that weren't committed are dropped here.
  toStore_.clear();
  leaving_.clear();
  missingDisks_.clear();
  ownDisks_.clear();
  faults_.clear();
  sectorDisks_.clear();
  diskNumbers_.clear();
  for (const auto& [diskId, disk] : disks) {
    sectorDisks_[diskId] = &disk->simpleDisk();
    diskNumbers_[diskId] = disk->properties.getOr(Keys::diskNumber, 0);
  }

  computer_ = Ldm::startLdm(sectorDisks_, getLdmPlatformFlags(), getPrimaryGroup());
  noteDamage(disks);
  for (const Group& group : computer_.groups) {
    for (const LdmDisk& disk : group.disks) {
      if (disk.diskType != LdmDiskType::Missing) continue;
      auto standIn = std::make_shared<DiskMissing>();
      standIn->setId(disk.id);
      standIn->properties.set(Keys::diskNumber, 0);
      ownDisks_[disk.id] = missingDisks_.emplace_back(std::move(standIn)).get();
    }
  }
  buildLdmLayer();
  return {};
}

Common::Error PSLdmDriver::ReprocessLayer(const PortionMap& headLayer) {
  // Uses the groups as they are in memory, with any changes not yet committed, and doesn't read
  // the databases again.
  headLayer_ = headLayer;
  buildLdmLayer();
  return {};
}

Common::Error PSLdmDriver::CheckUnchanged(std::uint32_t diskId) {
  for (const Group& group : computer_.groups) {
    // The whole group is compared, not just this disk. A disk that is in no group counts as
    // unchanged.
    if (group.findDiskById(diskId)) return Ldm::checkUnchanged(group, sectorDisks_);
  }
  return {};
}

DiskGroupDriver::DiskGroups PSLdmDriver::GetDiskGroups() {
  DiskGroups groups;
  for (const Group& group : computer_.groups) {
    // Made before the members are looked at, so a group whose disks are all missing still appears,
    // with an empty list.
    std::list<std::uint32_t>& members = groups[nextId()];
    for (const LdmDisk& disk : group.disks) {
      if (disk.diskType != LdmDiskType::Missing) members.push_back(disk.id);
    }
  }
  return groups;
}

// The layer.

/// Some partitions of a GPT have become volumes and kept their entries. They are shown once.
static bool isVolumeToo(const GptLocation& partition, const PortionMap& layer) {
  return std::ranges::any_of(layer, [&](const auto& entry) {
    const auto* volume = entry.second.freeSpace ? nullptr : entry.second.template locationAs<LdmLocation>();
    return volume && std::ranges::any_of(volume->subDisks, [&](const auto& entryOfPiece) {
             const LdmExtentEntry& piece = entryOfPiece.second;
             // The piece must cover the whole partition: one of 4096 sectors from 2048 on ends at
             // 6144, so it covers a partition of 1000 from 3000 on, but not one of 4000, which
             // ends at 7000.
             return piece.diskId == partition.diskId && piece.start <= partition.start &&
                    piece.start + piece.size >= partition.start + partition.size;
           });
  });
}

/// All that lies on a dynamic disk is ours, but for the partitions of other kinds in its GPT. So is what this driver
/// has put into the layer before.
bool PSLdmDriver::isClaimed(const PSPortion& portion) const {
  // Our own volumes from an earlier build are dropped, as they are made anew; those of another
  // driver stay.
  if (portion.locationAs<LdmLocation>()) return portion.ownerId == id();
  const LdmDisk* disk = computer_.findDiskById(portion.location().place().diskId);
  // Relies on the order of LdmDiskType: whatever comes up to Basic isn't ours.
  if (!disk || disk->diskType <= LdmDiskType::Basic) return false;
  const auto* gpt = portion.locationAs<GptLocation>();
  return !gpt || gpt->getTypeGuid() == GptType::ldmData || gpt->getTypeGuid() == GptType::ldmMetadata ||
         isVolumeToo(*gpt, ldmLayer_);
}

/// Whether another group has a newer state of the volume: the disk was away while its group moved to another computer.
/// Later changes of the old group say nothing of this volume. Where the disks don't tell which state is the newer one,
/// for both groups may have written theirs, the user sees each, and deletes the one that he doesn't want.
bool PSLdmDriver::isOutdated(const Group& group, const LdmVolume& volume) const {
  const auto ageOf = [](const Group& owner, const Ldm::Vblk& record) {
    // Pairs compare their first part first, so the group's timestamp decides only between equal
    // LogComId values: (7, 100) is newer than (5, 900).
    return std::pair(record.as<Ldm::VolumeFields>()->LogComId, owner.dbTimestamp);
  };
  const Ldm::Vblk& record = *group.records.findRecordByRid(volume.rid);
  const bool isOlder = std::ranges::any_of(computer_.groups, [&](const Group& other) {
    const Ldm::Vblk* newer = other.dgGuid == group.dgGuid ? other.findVolumeByGuid(volume.guid) : nullptr;
    return newer && ageOf(other, *newer) > ageOf(group, record) && other.hasSource(*newer);
  });
  return isOlder && !(group.hasSource(record) && computer_.mayHaveNewest(group, volume.guid));
}

PSPortion PSLdmDriver::portionOf(const Group& group, const LdmVolume& volume) const {
  const Ldm::Vblk& record = *group.records.findRecordByRid(volume.rid);
  LdmLocation::SubDisks pieces;
  DM::SectorDisks disks;
  for (const LdmExtentEntry& piece : group.GetVolumeLayout(record)) {
    pieces.emplace(static_cast<std::uint32_t>(pieces.size()), piece);
    if (sectorDisks_.contains(piece.diskId)) disks.insert(*sectorDisks_.find(piece.diskId));
  }
  // Built before the pieces are moved into the location below; in the other order it could find
  // none.
  auto view = std::make_shared<DM::LdmSimpleDisk>(pieces, volume.volType, volume.size, volume.stripeSize, disks);
  constexpr std::uint32_t firstFlag = 0x200000, secondFlag = 0x400000;
  auto location = std::make_unique<LdmLocation>(std::move(pieces), std::move(view), volume.flags & firstFlag,
                                                volume.flags & secondFlag);
  location->volumeGuid = volume.guid;
  location->groupGuid = group.groupGuidBinary();
  location->computerGuid = group.hostGuid;
  location->size = volume.size;
  location->volumeType = volume.volType;
  location->state = static_cast<std::uint32_t>(volume.state);
  location->chunkSize = volume.stripeSize;
  location->name = group.dgName;
  if (volume.volType == LdmVolType::Simple || volume.volType == LdmVolType::Mirrored) {
    if (const PSPortion* partition = Ldm::findPartitionOfSimpleVolume(group, record, headLayer_)) {
      // A copy, so that it stays valid when headLayer_ is replaced.
      location->underlyingLocation = partition->location().clone();
    }
  }
  // Nothing on the disks would note that what is missing has become old.
  const std::uint32_t mode = volume.state == LdmVolumeState::Healthy            ? SimpleDiskRestricted::passThrough
                             : volume.state == LdmVolumeState::FailedRedundancy ? SimpleDiskRestricted::readOnly
                                                                                : SimpleDiskRestricted::refused;
  PSPortion portion(id(), std::move(location), false, mode);
  // The volume's own luid becomes the id, so a rebuilt layer shows the volume under the same one
  // while that stays.
  portion.setId(volume.luid);
  return portion;
}

void PSLdmDriver::buildLdmLayer() {
  // In sectors. One portion gathers what is free on a disk: runs of 20000, 10000 and 30000 sectors
  // give two pieces and a size of 50000, as 10000 is below 0x4000, which is 16384.
  constexpr std::uint64_t smallestFreeSpace = 0x4000;
  ldmLayer_.clear();
  for (const Group& group : computer_.groups) {
    for (const LdmVolume& volume : group.volumes()) {
      if (!isOutdated(group, volume)) addPortion(ldmLayer_, portionOf(group, volume));
    }
    for (const LdmDisk& disk : group.disks) {
      // What isn't understood may lie anywhere.
      if (disk.diskType != LdmDiskType::Dynamic || !group.isWhollyUnderstood) continue;
      LdmLocation::SubDisks pieces;
      std::uint64_t size = 0;
      for (const Ldm::Extent& free : group.GetLdmFreeSpaces(disk)) {
        if (free.size < smallestFreeSpace) continue;
        LdmExtentEntry piece{disk.id, free.start, free.size};
        piece.state = LdmExtentEntry::dynamicDisk;
        pieces.emplace(static_cast<std::uint32_t>(pieces.size()), piece);
        size += free.size;
      }
      if (pieces.empty()) continue;
      auto location = std::make_unique<LdmLocation>(std::move(pieces), nullptr, false, false);
      location->groupGuid = group.groupGuidBinary();
      location->size = size;
      location->name = group.dgName;
      addPortion(ldmLayer_, PSPortion(id(), std::move(location), true));
    }
  }
  // This comes last: isClaimed compares GPT partitions with the volumes in ldmLayer_, which must
  // be there already, or a partition that became a volume could show twice.
  for (const auto& [portionId, portion] : headLayer_) {
    if (!isClaimed(portion)) addPortion(ldmLayer_, portion);
  }
}

}  // namespace Fdisk
