/*
 * Allocates room for a volume in a disk group, and then either creates the volume on the disks or
 * adds a planned holder to the group's list. The layout comes from the description of the source,
 * and allocate() may replace it with a simpler one. Both ways start from the same allocation, and
 * end with a holder in the group's list that gets its second id and shows up in the rebuilt
 * filtered list.
 */
#include "engine/bridge/create_dynamic_volume.h"

#include <algorithm>

#include "common/rounding.h"
#include "common/trace.h"
#include "engine/backup/backup_descriptions.h"
#include "engine/bridge/change_volumes.h"
#include "engine/bridge/easy_volumes.h"
#include "engine/bridge/volume_holders.h"
#include "engine/bridge/volume_request.h"
#include "engine/model/computer.h"
#include "engine/model/holders.h"
#include "engine/model/model.h"
#include "fdisk/core_errors.h"
#include "fdisk/ldm/records.h"

namespace Fdisk::Old {

namespace {

struct Allocation {
  resizer::PartitionDescriptor descriptor;
  std::deque<LdmOpRequest> requests;
  std::uint64_t size = 0;
};

// A layout that can't be built is tried once more as fallBackToSpanned() gives it, and the failure
// of a spanned one ends the attempts. If there is no request for the layout at all, the error is
// returned without another attempt. The allocation is written only on success.
Common::Error allocate(const resizer::PartitionDescriptor& wanted, const stddisk& group, std::uint64_t size,
                       bool isExact, Allocation& allocation) {
  constexpr std::uint32_t noSuchLayout = 0x100157;
  const std::unique_ptr<Request> request = makeRequest(wanted, collectGroupFreeSpace(group), size, isExact, true);
  if (!request) return Common::ErrorRecord::create(noSuchLayout);
  Common::Error error = request->build();
  if (error.failed()) {
    if (wanted.layout == LdmVolType::Spanned) return error;
    return allocate(fallBackToSpanned(wanted), group, size, isExact, allocation);
  }
  // A single request leaves nothing to divide among plexes, so the descriptor is reduced to match.
  allocation.descriptor = request->requests().size() == 1 ? reduceToSinglePlex(wanted) : wanted;
  allocation.requests = request->requests();
  allocation.size = request->volumeSize();
  return {};
}

/// A retained volume lies in one piece on each of its disks, and needs an MBR there.
bool canBeRetained(const Allocation& allocation) {
  // One request for each plex means that every copy is in one piece: a mirror of 2 plexes
  // qualifies with 2 requests, but not with 3.
  const bool isMirror = allocation.descriptor.layout == LdmVolType::Mirrored &&
                        allocation.requests.size() == allocation.descriptor.plexes.size();
  return (isMirror || allocation.requests.size() == 1) &&
         std::ranges::all_of(allocation.requests, [](const LdmOpRequest& request) {
           const stddisk* disk = findDiskByNumber(static_cast<std::uint32_t>(request.disk));
           return disk && disk->getBaseType() != Format::MbrEntry::protectiveType;
         });
}

LdmVolType typeOf(const Allocation& allocation) {
  const LdmVolType layout = allocation.descriptor.layout;
  // A single request makes a simple volume, whatever layout was asked for.
  return allocation.requests.size() == 1 || layout == LdmVolType::SingleExtent ? LdmVolType::Simple : layout;
}

// Free space and holders without a GUID are passed over. Null means that the whole list has no
// such volume.
holder* findVolume(stddisk& group, const Common::Guid& guid) {
  holder* item = group.holders.head;
  while (item && (item->isFreeSpace() || !item->getGuid() || *item->getGuid() != guid)) item = item->link.next;
  return item;
}

holder* createNow(const holder& source, const DynamicVolumeRequest& request, const Allocation& allocation,
                  stddisk& group, Common::Error& reason) {
  constexpr std::uint32_t lastPrimary = 4;
  auto* computer = dynamic_cast<plain_computer*>(group.getComputer());
  if (!computer) {
    reason = coreError(ErrorCode::noComputer);
    return nullptr;
  }
  Computer& core = *computer->coreComputer();
  Parameters parameters;
  parameters.set(Keys::volumeType, typeOf(allocation));
  parameters.set(Keys::volumeSize, allocation.size);
  parameters.set(Keys::opRequest, allocation.requests);
  if (request.isRetained) {
    const std::uint32_t number = source.getNumber(0);
    // Numbers up to 4 count as primary, and so does a source without a partition number; 5
    // doesn't.
    parameters.set(Keys::primaryFlag, number <= lastPrimary || number == noPartitionNumber);
    parameters.set(Keys::activeBootStatus, source.isActive());
    parameters.set(Keys::retainingVolume, true);
  }
  if (computer->isEmulated()) parameters.set(Keys::forceRawMode, true);
  std::unique_ptr<VolumeRecord> made;
  reason = createVolumeNow(core, *packVolumeRecord(parameters), made);
  if (reason.failed()) return nullptr;

  const std::uint32_t groupNumber = group.getNumber();
  holder* created = nullptr;
  // There are two ways to the holder. If the engine has read the disks anew, the volume is already
  // in the list and only needs its id. Otherwise the portion is looked up in the core by the place
  // of its first member, and the filler adds a holder for it, which is then found by its GUID.
  reason = resultOf([&] {
    stddisk* now = findDiskByNumber(groupNumber);
    created = now ? findVolume(*now, made->volumeGuid) : nullptr;
    if (created) {  // the engine has read the disks anew
      if (request.holderId != 0) created->setId(request.holderId);
      return;
    }
    const PSPortion* portion = findPortion(core.psManager().getHeadLayer(), LdmPortionLocatorByVCC(*made));
    if (!portion || !now) throw Error(ErrorCode::noPortion);
    PortionFillGuid filler(*now, request.holderId);
    portion->location().accept(filler);
    created = findVolume(*now, made->volumeGuid);
    if (!created) throw Error(ErrorCode::noPortion);
    // Only needed on this way: the list was filled by hand, so the free space that the volume now
    // covers has to be taken out as well.
    LdmFreeSpace::adjust(now->holders, *created, LdmFreeSpace::take);
  });
  return created;
}

holder* plan(const DynamicVolumeRequest& request, Allocation allocation, stddisk& group) {
  // A retained volume keeps its exact size; others are rounded up to whole units of
  // volumeGranularity, both in each piece and in total.
  const auto rounded = [&](std::uint64_t sectors) {
    return request.isRetained ? sectors : Common::roundUp(sectors, volumeGranularity);
  };
  if (request.isRetained) {
    allocation.descriptor.isPrimary = allocation.descriptor.isActive = true;
    allocation.descriptor.numbers = {1, 1, 1};
  }
  allocation.descriptor.volumeType = typeOf(allocation);
  // The descriptor was made from the source and may carry its GUID, which a volume that is only
  // planned must not share.
  allocation.descriptor.volumeGuid = {};
  std::vector<VolumeExtent> extents = requestsToExtents(allocation.requests);
  for (VolumeExtent& extent : extents) extent.count = rounded(extent.count);
  auto created = std::make_unique<LdmHolder>(&group, std::move(extents), rounded(allocation.size),
                                             allocation.descriptor, nullptr, Common::Guid());
  if (request.holderId != 0) created->setId(request.holderId);
  // A failure to attach is only traced, and the volume is planned all the same.
  traceText(3, created->attachVolume(false, request.volume.get(), request.letter));
  // What was taken from the free space is noted in the holder itself.
  created->setPlannedRoom(LdmFreeSpace::adjust(group.holders, *created, LdmFreeSpace::take));
  // The list becomes the owner in the next step, so the pointer is fetched before.
  holder* planned = created.get();
  holderListAppend(group.holders, std::move(created));
  return planned;
}

}  // namespace

holder* createDynamicVolume(bool now, const holder& source, const DynamicVolumeRequest& asked, std::uint64_t size,
                            stddisk& group, Common::Error& reason) {
  BackupPartitionDescription like;
  source.describe(like);
  resizer::PartitionDescriptor& wanted = like.volume;
  // A source that doesn't describe plexes, such as free space, is described by its extents
  // instead.
  if (!wanted.describesPlexes() || wanted.plexes.empty()) {
    wanted.flags = resizer::PartitionDescriptor::describesVolume;
    describeHolderExtents(source, wanted);
    if (asked.isRetained) wanted.layout = LdmVolType::Simple;  // only pieces of spanned volumes are rounded
  }
  Allocation allocation;
  reason = allocate(wanted, group, size, asked.isRetained, allocation);
  if (reason.failed()) return nullptr;
  DynamicVolumeRequest request = asked;
  // Decided only after the allocation, as it depends on the pieces and their disks. A volume that
  // can't be retained goes on as an ordinary one, which plan() rounds although its room was
  // allocated exactly.
  request.isRetained &= canBeRetained(allocation);
  // Read beforehand, because the disks may be read anew during the creation and the source be gone
  // afterwards.
  const std::uint32_t sourceId = source.getId();
  holder* created = now ? createNow(source, request, allocation, group, reason) : plan(request, allocation, group);
  if (!created) return nullptr;
  // With a holder id given, the second id comes from the request too; a new volume refers to its
  // source instead.
  created->setSecondId(request.holderId != 0 ? request.secondId : sourceId);
  rebuildFilteredHolderList();
  return created;
}

}  // namespace Fdisk::Old
