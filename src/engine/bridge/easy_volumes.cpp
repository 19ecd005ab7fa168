/*
 * Turns the volumes that the core finds on dynamic disks into holders on one pseudo-disk per disk
 * group. detectEasyVolumes refreshes the core, marks the holders of those pseudo-disks
 * unconfirmed, then sends portions through PortionFillGuid, LDM volumes before GPT partitions.
 * Each visit builds a descriptor and extents for addEasyVolume, which makes a handler and a holder
 * and lets the holder take over the ids of a matching unconfirmed one. Whatever is still
 * unconfirmed at the end is dropped, along with groups left empty.
 */
#include "engine/bridge/easy_volumes.h"

#include <algorithm>
#include <cstdio>
#include <tuple>

#include "common/trace.h"
#include "engine/bridge/core_computer.h"
#include "engine/bridge/hooked_vol_handler.h"
#include "engine/bridge/volume_holders.h"
#include "engine/model/holders.h"
#include "engine/model/ids.h"
#include "engine/model/model.h"
#include "fdisk/gpt_types.h"
#include "fdisk/ldm/group/group.h"

namespace Fdisk::Old {

// The system number stands in for the disk id only when both ids are 0; if just one is 0, the ids
// are compared as they are. The count plays no part, so two extents with the same disk and start
// are equal here even if their lengths differ.
bool extentLess(const VolumeExtent& one, const VolumeExtent& other) {
  const auto diskOf = [&](const VolumeExtent& extent) {
    return one.diskId == 0 && other.diskId == 0 ? extent.systemNumber : extent.diskId;
  };
  return std::pair(diskOf(one), one.first) < std::pair(diskOf(other), other.first);
}

// The partition GUID must not be zero because addEasyVolume finds earlier holders by it. The disk
// must also be known to the engine, which makeHandler relies on when it uses the disk without a
// check.
bool isPresentableGptPartition(const GptLocation& location) {
  const Common::Guid& type = location.getTypeGuid();
  if (type.isZero() || type == GptType::microsoftReserved || location.getPartitionGuid().isZero()) return false;
  const stddisk* disk = findDiskByNumber(location.diskId);
  return disk && disk->getBaseType() == Format::MbrEntry::protectiveType;
}

void LdmOnMbrSpecificExtractor::visitMbr(MbrLocation& location) {
  descriptor_.isActive = location.active;
  descriptor_.isPrimary = !location.inExtendedTable;
  descriptor_.numbers = location.numbers;
}

void PortionFillGuid::visitGpt(GptLocation& location) {
  if (!isPresentableGptPartition(location)) return;
  resizer::PartitionDescriptor descriptor;
  descriptor.flags = resizer::PartitionDescriptor::describesGpt;
  descriptor.volumeGuid = location.getPartitionGuid();
  descriptor.typeGuid = location.getTypeGuid();
  addEasyVolume(descriptor, {}, {{location.diskId, 0, location.start, location.size}}, location.index, nullptr);
}

void PortionFillGuid::visitLdm(LdmLocation& location) {
  const auto state = static_cast<Ldm::LdmVolumeState>(location.state);
  // Volumes in these two states get a holder. Of the others, those without a disk() are merged
  // into the group's free space, and the rest are passed over.
  if (state != Ldm::LdmVolumeState::Healthy && state != Ldm::LdmVolumeState::FailedRedundancy) {
    if (!location.disk()) LdmFreeSpace::mergeLocation(group_, location);
    return;
  }
  resizer::PartitionDescriptor descriptor;
  std::vector<VolumeExtent> extents;
  // Pieces come in the order of subDisks; the map gathers them by plex and hands the plexes to the
  // descriptor in ascending number.
  std::map<std::uint32_t, resizer::PlexDescriptor> plexes;
  for (const auto& [key, piece] : location.subDisks) {
    resizer::PlexDescriptor& plex = plexes[piece.plex];
    plex.number = piece.plex;
    plex.pieces.push_back({piece.start, piece.size, piece.diskId});
    // A piece on a disk that the engine doesn't know stays in the descriptor but gives no extent.
    // If no piece gives one, addEasyVolume makes no holder.
    if (findDiskByNumber(piece.diskId)) extents.push_back({piece.diskId, 0, piece.start, piece.size});
  }
  // isAtOnePlace compares extents pair by pair, so holders of the same volume need them in the
  // same order.
  std::ranges::sort(extents, extentLess);

  constexpr std::uint32_t firstFlag = 0x200000, secondFlag = 0x400000;
  descriptor.flags = resizer::PartitionDescriptor::describesVolume;
  descriptor.volumeType = descriptor.layout = location.volumeType;
  descriptor.volumeState = location.state;
  // With both flags set this gives 0x600000.
  descriptor.volumeFlags =
      (location.firstVolumeFlag() ? firstFlag : 0) | (location.secondVolumeFlag() ? secondFlag : 0);
  descriptor.volumeGuid = guidOfDatabase(location.volumeGuid);
  for (auto& [number, plex] : plexes) descriptor.plexes.push_back(std::move(plex));
  // Whichever kind the underlying partition is, the visitor for the other kind does nothing: an
  // MBR one fills the descriptor and leaves the GUID at its default, a GPT one gives only its
  // GUID.
  UnderlyingLocationFillGuid underlying;
  if (location.underlyingLocation) {
    const std::unique_ptr<PSPortion::Location> partition = location.underlyingLocation->clone();
    LdmOnMbrSpecificExtractor extractor(descriptor);
    partition->accept(extractor);
    partition->accept(underlying);
  }
  // A volume of one piece needs no record: its handler works on that range of the disk directly.
  // The number of pieces counts, not of extents, so a volume of two pieces with one disk gone
  // still gets a record.
  const std::unique_ptr<VolumeRecord> record =
      location.subDisks.size() > 1 ? volumeRecordFromLocation(location) : nullptr;
  addEasyVolume(descriptor, underlying.guid, std::move(extents), 0, record.get());
}

// Needs at least one extent, on a disk that the engine knows; both visitors see to that. With a
// record the volume is put together from all its members, without one it is the first extent
// alone. The write lock is released only after the GUID is set, and a failure at any step is
// traced and gives a null handler.
static VolHandlerPtr makeHandler(stddisk& group, const Common::Guid& guid, const std::vector<VolumeExtent>& extents,
                                 const VolumeRecord* record, bool isReadOnly) {
  VolHandlerPtr handler(new HookedVolHandler(isReadOnly));
  const VolumeExtent& whole = extents.front();
  stddisk* disk = findDiskByNumber(whole.diskId);
  Common::Error error = record ? handler->createVolume(*group.getComputer(), guid, record)
                               : handler->createVolumeOnRange(*disk, whole.first, whole.count, noLetter);
  if (error.ok()) error = handler->setVolumeGuid(guid);
  if (error.ok()) error = handler->releaseLocks(volumeLockWrite);
  if (error.ok()) return handler;
  traceText(3, error);
  return {};
}

static bool isAtOnePlace(const holder& one, const holder& other) {
  const auto isSame = [](const VolumeExtent& a, const VolumeExtent& b) {
    return !extentLess(a, b) && !extentLess(b, a);
  };
  return std::ranges::equal(one.getExtents(), other.getExtents(), isSame);
}

static bool sharesDisk(const holder& one, const holder& other) {
  return std::ranges::any_of(one.getExtents(), [&](const VolumeExtent& extent) {
    return std::ranges::count(other.getExtents(), extent.diskId, &VolumeExtent::diskId) != 0;
  });
}

void PortionFillGuid::addEasyVolume(const resizer::PartitionDescriptor& descriptor, const Common::Guid& underlying,
                                    std::vector<VolumeExtent> extents, std::uint32_t index,
                                    const VolumeRecord* record) {
  if (extents.empty()) return;
  const Common::Guid& guid = descriptor.volumeGuid;
  // Of the states that visitLdm lets through, this concerns FailedRedundancy: such a volume can be
  // read, but its handler refuses writes.
  const bool isReadOnly = descriptor.describesPlexes() &&
                          descriptor.volumeState != static_cast<std::uint32_t>(Ldm::LdmVolumeState::Healthy);
  const VolHandlerPtr handler = makeHandler(group_, guid, extents, record, isReadOnly);
  // Taken before the extents are moved into the new holder below.
  const std::uint64_t size = record ? record->volumeSize : extents.front().count;

  // Other ids than those that replays give to partitions.
  const StableHolderIds apart;
  std::unique_ptr<holder> created;
  if (descriptor.describesPlexes()) {
    created = std::make_unique<LdmHolder>(&group_, std::move(extents), size, descriptor, handler.get(), underlying);
  } else {
    created = std::make_unique<GptHolder>(&group_, extents.front(), guid, index, handler.get(), descriptor.typeGuid);
  }
  // A disk's copy has partitions with the same GUIDs, and so have the halves of a mirror that two computers had. Their
  // places tell them apart.
  holder* old = nullptr;
  // The first unconfirmed holder with this GUID and a common disk is taken, but one at exactly the
  // same place replaces it. Confirmed holders are skipped, so a volume added in this pass isn't
  // pushed out by a second one with the same GUID.
  for (holder* item = group_.holders.head; item; item = item->link.next) {
    if (!item->unconfirmed || item->isFreeSpace() || !item->getGuid() || *item->getGuid() != guid) continue;
    if (!sharesDisk(*item, *created)) continue;
    if (!old || isAtOnePlace(*item, *created)) old = item;
  }
  // Gives way to the id of an old holder, if one was found.
  if (holderId_ != 0) created->setId(holderId_);
  if (old) {
    if (!dynamic_cast<LdmHolder*>(old) && !dynamic_cast<GptHolder*>(old)) {
      logPrintf("Delete holder_easy_vol and create LdmHolder or GptHolder instead");
    }
    // The ids and user data are copied before the old holder leaves the list, so that the volume
    // is still known by them.
    created->setId(old->getId());
    created->setSecondId(old->getSecondId());
    created->setUserData(old->getUserData());
    holderListRemove(group_.holders, old);
  }
  logPrintf(old ? "Reuse easy_volume %u" : "Add easy_volume %u", created->getId());
  created->unconfirmed = false;
  holderListAppend(group_.holders, std::move(created));
}

void fillPortion(const PSPortion& portion, stddisk& group) {
  PortionFillGuid filler(group);
  portion.location().accept(filler);
}

}  // namespace Fdisk::Old

using Fdisk::LdmLocation;

static stddisk* findGroup(const lu_computer& computer, const std::string& guid) {
  for (stddisk* disk = computer.firstDisk; disk; disk = disk->next) {
    if (disk->isDynamicVolumeDisk() && disk->getLayoutStyle() == layoutDynamic && disk->getGroupId() == guid)
      return disk;
  }
  return nullptr;
}

// Text that isn't a GUID gives a fresh zero one, whatever the failed parse left behind.
Common::Guid groupOfDisk(const stddisk& disk) {
  Common::Guid guid;
  return Common::Guid::fromString(guid, disk.getGroupId().c_str()) ? guid : Common::Guid();
}

/// Those whose group is gone, too. Holders stay if they were confirmed.
static void dropStaleVolumes(lu_computer& computer) {
  for (stddisk* disk = computer.firstDisk; disk;) {
    stddisk& group = *std::exchange(disk, disk->next);
    if (!group.isDynamicVolumeDisk() || group.getLayoutStyle() != layoutDynamic) continue;
    for (holder* item = group.holders.head; item;) {
      // Steps to the next holder before this one may be removed; the outer loop does the same,
      // since it may remove the disk.
      holder& known = *std::exchange(item, item->link.next);
      if (known.unconfirmed) holderListRemove(group.holders, &known);
    }
    if (!group.holders.head) computer.removeDisk(group);
  }
}

void detectEasyVolumes(plain_computer& computer) {
  refreshCoreComputer(computer);
  for (stddisk* disk = computer.firstDisk; disk; disk = disk->next) {
    if (!disk->isDynamicVolumeDisk() || disk->getLayoutStyle() != layoutDynamic) continue;
    for (holder* item = disk->holders.head; item; item = item->link.next) item->unconfirmed = true;
  }
  // If this throws midway, the holders not reached yet stay unconfirmed and are dropped below.
  const Common::Error error = Fdisk::resultOf([&] {
    const Fdisk::PortionMap& layer = computer.coreComputer()->psManager().getHeadLayer();
    std::map<std::uint32_t, stddisk*> groups;  // by the disks that belong to them
    for (const auto& [id, portion] : layer) {
      const auto* location = portion.locationAs<LdmLocation>();
      if (!location) continue;
      const std::string guid = Fdisk::Ldm::guidText(location->groupGuid);
      stddisk* group = findGroup(computer, guid);
      if (!group) {
        group = &computer.addDisk(std::make_unique<disk_easy_vol>(&computer, guid, location->name, layoutDynamic));
      }
      // The first group to claim a disk keeps it, as emplace doesn't overwrite.
      for (const auto& [key, piece] : location->subDisks) groups.emplace(piece.diskId, group);
      Fdisk::Old::fillPortion(portion, *group);
    }
    // Needs the finished map, hence the second walk. If a group has pieces on disks 1 and 2, a GPT
    // partition on disk 2 is shown in that group, and one on disk 5 is skipped.
    for (const auto& [id, portion] : layer) {
      const auto* partition = portion.freeSpace ? nullptr : portion.locationAs<Fdisk::GptLocation>();
      if (partition && groups.contains(partition->diskId)) {
        Fdisk::Old::fillPortion(portion, *groups.at(partition->diskId));
      }
    }
  });
  traceText(3, error);
  if (error.failed()) std::fputs("New volumes filled with errors!\n", stderr);
  dropStaleVolumes(computer);
  rebuildFilteredHolderList();
}
