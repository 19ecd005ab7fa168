/*
 * Matches the program's own view of dynamic disks with the objects of the Virtual Disk Service,
 * and lets the service carry out changes. bindVds fills three maps from disks, groups and records
 * to service ids; the operations look an id up there, walk the service's objects to the one that
 * has it, and call it. The maps are a snapshot, so creating a volume and migrating a disk bind
 * anew afterwards. chooseLdmWay decides beforehand who may make a change, and brings the service
 * up if it is to be the one.
 */
#include "fdisk/ldm/vds/client.h"

#include <algorithm>
#include <optional>
#include <tuple>

#include "fdisk/ldm/errors.h"

namespace Fdisk::Vds {

using Ldm::LdmDisk;
using Ldm::LdmDiskGroup;
using Ldm::ldmError;
using Ldm::ldmTrace;

namespace {

// The all-zero id is the answer for whatever has no binding. Compare with it before searching by
// an id.
constexpr Id unbound{};

Common::Error withResult(std::uint32_t code, Result result) { return ldmError(code).addHResult(result); }

/// What stands at the end of a name such as "\\?\PhysicalDrive1". Shorter names have none.
std::optional<std::uint32_t> numberInName(const std::string& name) {
  // "\\?\PhysicalDrive1" has 18 characters and gives 1. Nine digits are at most 999999999, which
  // fits 32 bits; ten might not.
  constexpr std::size_t shortestName = 16, mostDigits = 9;
  if (name.size() < shortestName) return std::nullopt;
  std::size_t first = name.size();
  while (first > 1 && name[first - 1] >= '0' && name[first - 1] <= '9') --first;
  // If the name doesn't end in a digit, the loop above hasn't moved and first is still the size.
  if (first == name.size() || name.size() - first > mostDigits) return std::nullopt;
  return static_cast<std::uint32_t>(std::stoul(name.substr(first)));
}

/// The plex that has exactly this piece of the disk.
std::shared_ptr<Plex> findVdsPlexForExtent(SoftwareProvider& provider, const DiskExtent& wanted) {
  // The loop refers to a member of the temporary answer, which keeps that whole answer alive until
  // the loop ends.
  for (const auto& pack : provider.queryPacks().value) {
    for (const auto& volume : pack->queryVolumes().value) {
      for (const auto& plex : volume->queryPlexes().value) {
        const auto extents = plex->queryExtents();
        // The service and the database share no ids for plexes, so the place on the disk
        // identifies one: same disk, same first byte, same length. An extent that merely overlaps
        // doesn't count.
        const bool isThere = std::ranges::any_of(extents.value, [&](const DiskExtent& extent) {
          return extent.isData && extent.disk == wanted.disk && extent.offset == wanted.offset &&
                 extent.size == wanted.size;
        });
        if (isThere) return plex;
      }
    }
  }
  return nullptr;
}

// How the service is told of a volume type. The stripe size is in bytes and stays 0 where the type
// has no stripes.
struct ServiceLayout {
  VolumeType type;
  std::uint32_t stripeSize = 0;
};

std::optional<ServiceLayout> layoutOf(LdmVolType type) {
  // 0x10000 bytes are 64 KiB.
  constexpr std::uint32_t stripe = 0x10000;
  switch (type) {
    case LdmVolType::Simple:
      return ServiceLayout{VolumeType::simple};
    case LdmVolType::Spanned:
      return ServiceLayout{VolumeType::span};
    case LdmVolType::Striped:
      return ServiceLayout{VolumeType::stripe, stripe};
    case LdmVolType::Mirrored:
      return ServiceLayout{VolumeType::mirror};
    case LdmVolType::Raid5:
    case LdmVolType::OlderRaid5:
      return ServiceLayout{VolumeType::parity, stripe};
    default:
      return std::nullopt;
  }
}

// Without a volume the creation counts as failed, even if the result is a success: that happens
// when the volume was made but its properties can't be read.
struct Created {
  Result result = ok;  // of the last call that tells why it failed
  std::optional<Id> volume;
};

// The service works in two steps: createVolume only begins the operation, and wait answers with
// its outcome and the volume. Either step can also succeed without an object, which is treated
// like a failure. Only the id is kept, since the caller looks for the volume again through the
// bindings.
Created create(Pack& pack, ServiceLayout layout, const std::vector<InputDisk>& disks) {
  const Answer<std::shared_ptr<Async>> begun = pack.createVolume(layout.type, disks, layout.stripeSize);
  if (begun.failed() || !begun.value) return {begun.result, {}};
  const Answer<std::shared_ptr<Volume>> made = begun.value->wait();
  if (made.failed() || !made.value) return {made.result, {}};
  const Answer<Properties> properties = made.value->properties();
  return {made.result, properties.failed() ? std::nullopt : std::optional(properties.value.id)};
}

// A missing key gives the all-zero id instead of an error, so bindingOf can be asked about
// anything.
template <class Key>
Id find(const std::map<Key, Id>& bindings, const Key& key) {
  const auto found = bindings.find(key);
  return found == bindings.end() ? unbound : found->second;
}

}  // namespace

Id VdsClient::bindingOf(const LdmDisk& disk) const { return find(boundDisks_, disk.id); }
Id VdsClient::bindingOf(const LdmDiskGroup& group) const { return find(boundGroups_, group.groupNumber); }
Id VdsClient::bindingOf(const LdmDiskGroup& group, std::uint64_t rid) const {
  return find(boundRecords_, RecordKey(group.groupNumber, rid));
}

// The start count belongs to the process, not to this client: the call that raises it to 1 loads
// the service, and later ones use the shared context. Each successful or later call still binds
// this client's own maps.
LdmWay VdsClient::initVds() {
  VdsContext& context = getVdsContext();
  const bool isFirst = ++vdsStartCount == 1;
  if (isFirst && loadVdsService(context) < 0) {
    // Both the context and the count go back, so that the next call is again the first and tries
    // to load the service once more.
    releaseVdsContext();
    --vdsStartCount;
    return LdmWay::OwnDatabase;
  }
  if (bindVds().failed()) return LdmWay::OwnDatabase;
  vdsReady_ = vdsReady_ || isFirst;
  return LdmWay::Vds;
}

// Needs a context with a service. The service first looks for its devices again and refreshes its
// view, for otherwise the maps would be filled from old data. Disks come before volumes, because
// bindPlex finds a plex by the bound id of its disk.
Common::Error VdsClient::bindVds() {
  const VdsContext* context = existingVdsContext();
  if (!context) return ldmError(ErrorCode::vdsNoContext);
  if (!context->service) return ldmError(ErrorCode::vdsNoService);
  if (const Result result = context->service->reenumerate(); result < 0) {
    return withResult(ErrorCode::vdsReenumerateFailed, result);
  }
  if (const Result result = context->service->refresh(); result < 0) {
    return withResult(ErrorCode::vdsRefreshFailed, result);
  }
  // Cleared only once the service has refreshed: if an earlier step fails, the previous bindings
  // stay. Without a dynamic provider they end up empty.
  boundDisks_.clear();
  boundGroups_.clear();
  boundRecords_.clear();
  if (!context->softwareProvider) return ldmError(ErrorCode::vdsNotBound);
  bindDisks(*context->service);
  bindGroups(*context->softwareProvider);
  for (const LdmDiskGroup& group : computer_.groups) bindVolumes(group, *context->softwareProvider);
  return {};
}

// Asks the packs of all providers, whereas groups and volumes come from the dynamic provider
// alone.
void VdsClient::bindDisks(Service& service) {
  ldmTrace("** Start Binding VDS disks **");
  for (const auto& provider : service.queryProviders().value) {
    const Answer<Properties> properties = provider->properties();
    ldmTrace("VDS PROVIDER: %s", properties.failed() ? "Get Properties failed" : properties.value.name.c_str());
    for (const auto& pack : provider->queryPacks().value) bindPack(*pack);
  }
  ldmTrace("** End Binding VDS disks");
}

void VdsClient::bindPack(Pack& pack) {
  ldmTrace("VDS Pack");
  for (const auto& disk : pack.queryDisks().value) {
    const Answer<Properties> properties = disk->properties();
    if (properties.failed()) return;
    ldmTrace("VDS Disk Name = %s", properties.value.name.c_str());
    const std::optional<std::uint32_t> number = numberInName(properties.value.name);
    if (!number) continue;
    for (const auto& [id, diskNumber] : diskNumbers_) {
      // The property counts from one, Windows from zero: PhysicalDrive1 belongs to the disk with
      // number 2. Ids that the computer doesn't know as dynamic disks are passed over.
      if (diskNumber != *number + 1 || !computer_.findDiskById(id)) continue;
      boundDisks_[id] = properties.value.id;
      Ldm::ldmTraceGuid("Disk GUID = ", properties.value.id);
    }
  }
}

/// The service may cut a group's name, or have none for a pack that is no group.
void VdsClient::bindGroups(SoftwareProvider& provider) {
  ldmTrace("** Start Binding VDS Groups **");
  std::vector<Properties> packs;
  for (const auto& pack : provider.queryPacks().value) {
    const Answer<Properties> properties = pack->properties();
    if (properties.failed()) break;
    // An empty name has to be left out, since every group name starts with it and the second pass
    // would bind it to any group.
    if (!properties.value.name.empty()) packs.push_back(properties.value);
  }
  const auto isTaken = [&](const Id& pack) {
    return std::ranges::any_of(boundGroups_, [&](const auto& bound) { return bound.second == pack; });
  };
  // Whole names first, for "Dg1" is also what "Dg10" begins with.
  for (const bool isWhole : {true, false}) {
    for (const Properties& pack : packs) {
      // The first pass wants equal names. The second takes a pack's name as the beginning of a
      // group's name, as the service may have cut it. Groups that already have a pack are skipped
      // in both.
      const auto group = std::ranges::find_if(computer_.groups, [&](const LdmDiskGroup& each) {
        return !boundGroups_.contains(each.groupNumber) &&
               (isWhole ? each.dgName == pack.name : each.dgName.starts_with(pack.name));
      });
      // Packs are walked again in the second pass, so one that was bound by its whole name must
      // not go to a second group: with "Dg1" bound, "Dg10" doesn't get the same pack.
      if (group == computer_.groups.end() || isTaken(pack.id)) continue;
      boundGroups_[group->groupNumber] = pack.id;
      ldmTrace("Bind Group = '%s'", pack.name.c_str());
      Ldm::ldmTraceGuid("Group GUID = ", pack.id);
    }
  }
  ldmTrace("** End Binding VDS Groups **");
}

void VdsClient::bindVolumes(const LdmDiskGroup& group, SoftwareProvider& provider) {
  ldmTrace("Binding volumes in Group : '%s'", group.dgName.c_str());
  ldmTrace("** Start Binding VDS Volumes **");
  for (const Ldm::Vblk& record : group.records) {
    if (record.kind() == Ldm::VblkKind::Plex) bindPlex(group, record, provider);
  }
  ldmTrace("** End Binding VDS Volumes **");
}

// Goes through the sub-disks until their places lead to a plex of the service, and binds both that
// plex and its volume. A sub-disk without a match is skipped, so one that is found is enough.
void VdsClient::bindPlex(const LdmDiskGroup& group, const Ldm::Vblk& plex, SoftwareProvider& provider) {
  for (const Ldm::Vblk* record : group.records.childrenOf(plex)) {
    const auto& subdisk = *record->as<Ldm::SubdiskFields>();
    const LdmDisk* disk = group.findDiskByRid(subdisk.DiskRID);
    if (!disk || bindingOf(*disk) == unbound) continue;
    // The record counts sectors from the start of the disk's public region, the service bytes from
    // the start of the disk. With a region at sector 2048 and a sub-disk at 100, it is sector 2148
    // times the sector size.
    const std::uint64_t offset = (disk->pubStart() + subdisk.Start) * Ldm::sectorSize;
    const auto found = findVdsPlexForExtent(provider, {bindingOf(*disk), true, offset, subdisk.Size * Ldm::sectorSize});
    const auto volume = found ? found->getVolume() : Answer<std::shared_ptr<Volume>>();
    if (volume.failed() || !volume.value) continue;
    const Answer<Properties> ofPlex = found->properties(), ofVolume = volume.value->properties();
    if (ofPlex.failed() || ofVolume.failed()) continue;
    const std::uint64_t volumeRid = plex.as<Ldm::PlexFields>()->Parent;
    const Ldm::Vblk* owner = group.records.findRecordByRid(volumeRid);
    // The first binding stays. Further sub-disks, or the second plex of a mirror, come to the same
    // volume again and neither replace it nor trace it twice.
    const bool isNew = boundRecords_.try_emplace({group.groupNumber, volumeRid}, ofVolume.value.id).second;
    if (isNew && owner) ldmTrace("BindVdsVolumes: Volume Binded, name = '%s'", owner->name.c_str());
    boundRecords_.try_emplace({group.groupNumber, plex.rid}, ofPlex.value.id);
  }
}

// Null if the group isn't bound, there is no provider, or the pack has gone since the last
// binding.
std::shared_ptr<Pack> VdsClient::findVdsPack(const LdmDiskGroup& group) const {
  const VdsContext* context = existingVdsContext();
  const Id binding = bindingOf(group);
  if (!context || !context->softwareProvider || binding == unbound) return nullptr;
  for (const auto& pack : context->softwareProvider->queryPacks().value) {
    if (pack->properties().value.id == binding) return pack;
  }
  return nullptr;
}

// The way back from a service id to a record. The id must not be all zero, or it would match the
// first volume that isn't bound.
const Ldm::Vblk* VdsClient::findVolumeRecordByVdsId(const LdmDiskGroup& group, const Id& id) const {
  const auto found = std::ranges::find_if(group.records, [&](const Ldm::Vblk& record) {
    return record.kind() == Ldm::VblkKind::Volume && bindingOf(group, record.rid) == id;
  });
  return found == group.records.end() ? nullptr : &*found;
}

std::shared_ptr<Volume> VdsClient::findVdsVolume(const LdmDiskGroup& group, std::uint64_t volumeRid) const {
  const VdsContext* context = existingVdsContext();
  const Id binding = bindingOf(group, volumeRid);
  if (!context || !context->softwareProvider || binding == unbound) return nullptr;
  for (const auto& pack : context->softwareProvider->queryPacks().value) {
    for (const auto& volume : pack->queryVolumes().value) {
      if (volume->properties().value.id == binding) return volume;
    }
  }
  return nullptr;
}

// Sizes go to the service in bytes, in the order of the request. volumeRid is written only on
// success.
Common::Error VdsClient::VdsCreateVolume(LdmDiskGroup& group, const Ldm::VolumeRequest& request,
                                         std::uint64_t& volumeRid) {
  const std::optional<ServiceLayout> layout = layoutOf(request.type);
  if (!layout) {
    // The program knows mirrored stripes, but there is no layout for them here, so they are
    // refused rather than called a wrong type.
    const bool isKnown = request.type == LdmVolType::MirroredStripes;
    return ldmError(isKnown ? ErrorCode::ldmWayRefused : ErrorCode::ldmWrongVolumeType);
  }
  std::vector<InputDisk> disks;
  for (const Ldm::SpaceRequest& part : request.space) {
    const LdmDisk* disk = group.findDiskByRid(part.diskRid);
    if (!disk) return ldmError(ErrorCode::vdsNoDisk);
    disks.push_back({bindingOf(*disk), part.size * Ldm::sectorSize});
  }
  const std::shared_ptr<Pack> pack = findVdsPack(group);
  if (!pack) return ldmError(ErrorCode::vdsNoPack);

  const Created created = create(*pack, *layout, disks);
  if (created.volume) {
    // The group is read first, because binding starts from its records: the new volume needs a
    // record before it can have a service id, and only then can its RID be found.
    scanDiskGroup(group, disks_);
    const Ldm::Vblk* volume = bindVds().ok() ? findVolumeRecordByVdsId(group, *created.volume) : nullptr;
    if (volume) {
      volumeRid = volume->rid;
      return {};
    }
  }
  ldmTrace("VdsCreateVolume, HRESULT = %x", static_cast<unsigned>(created.result));
  return withResult(ErrorCode::vdsCreateFailed, created.result);
}

Common::Error VdsClient::addVdsAccessPath(const LdmDiskGroup& group, std::uint64_t volumeRid, std::string path) {
  const std::shared_ptr<Volume> volume = findVdsVolume(group, volumeRid);
  if (!volume) return ldmError(ErrorCode::vdsNoVolumeToMount);
  // "E" becomes "E:\", while a folder such as "C:\mnt" stays as it is.
  if (path.find(":\\") == path.npos) path += ":\\";
  const Result result = volume->addAccessPath(path);
  return result < 0 ? withResult(ErrorCode::vdsAccessPathFailed, result) : Common::Error();
}

// The service removes the volume first, and the group's records follow. The bindings of the volume
// stay in the map until the next bindVds.
Common::Error VdsClient::deleteVdsVolume(LdmDiskGroup& group, std::uint64_t volumeRid) {
  const std::shared_ptr<Volume> volume = findVdsVolume(group, volumeRid);
  if (!volume) return ldmError(ErrorCode::vdsNoVolumeToDelete);
  const Result result = volume->remove(true);
  if (result < 0) return withResult(ErrorCode::vdsDeleteFailed, result);
  // It's gone, also from a group that only Windows may change.
  if (Ldm::DeleteVolume(group, volumeRid).failed()) scanDiskGroup(group, disks_);
  return {};
}

// A disk is moved by the pack that it is in now, so that is looked up first. Binding anew comes
// before the answer; windowsNeedsRestart therefore tells of a migration that the service has
// accepted, not of one that failed.
Common::Error VdsClient::migrateVdsDisk(const Id& disk, const Id& targetPack) {
  const VdsContext* context = existingVdsContext();
  if (!context) return ldmError(ErrorCode::vdsMoveWithoutContext);
  if (!context->service) return ldmError(ErrorCode::vdsMoveWithoutService);
  const auto object = context->service->getDisk(disk);
  if (object.failed() || !object.value) return ldmError(ErrorCode::vdsDiskNotMoved);
  const auto pack = object.value->getPack();
  if (pack.failed() || !pack.value) return ldmError(ErrorCode::vdsDiskNotMoved);
  const Answer<bool> needsRestart = pack.value->migrateDisks({disk}, targetPack);
  if (needsRestart.failed()) return withResult(ErrorCode::vdsMigrateFailed, needsRestart.result);
  if (bindVds().failed()) return ldmError(ErrorCode::vdsDiskNotMoved);
  return needsRestart.value ? ldmError(ErrorCode::windowsNeedsRestart) : Common::Error();
}

Common::Error VdsClient::moveDiskToGroupPack(const LdmDiskGroup& group, const LdmDisk& disk) {
  return migrateVdsDisk(bindingOf(disk), bindingOf(group));
}

// The new pack is addressed by the id that the service gives it, as no group is bound to it yet.
Common::Error VdsClient::moveDiskToNewPack(const LdmDisk& disk) {
  const VdsContext* context = existingVdsContext();
  if (!context) return ldmError(ErrorCode::vdsNewPackWithoutContext);
  if (!context->service) return ldmError(ErrorCode::vdsNewPackWithoutService);
  if (!context->softwareProvider) return ldmError(ErrorCode::vdsNewPackWithoutProvider);
  const auto pack = context->softwareProvider->createPack();
  if (pack.failed() || !pack.value) return withResult(ErrorCode::vdsCreatePackFailed, pack.result);
  const Answer<Properties> properties = pack.value->properties();
  if (properties.failed()) return withResult(ErrorCode::vdsPackUnreadable, properties.result);
  return migrateVdsDisk(bindingOf(disk), properties.value.id);
}

// Checks the volume together with its plexes, then the disks of the requested space. A part that
// the request leaves out is no obstacle: volume RID 0 and an empty list both pass.
bool VdsClient::isBound(const LdmWayRequest& request) const {
  if (request.volumeRid != 0) {
    const Ldm::Vblk* volume = request.group ? request.group->records.findRecordByRid(request.volumeRid) : nullptr;
    if (!volume || bindingOf(*request.group, volume->rid) == unbound) return false;
    for (const Ldm::Vblk* plex : request.group->records.childrenOf(*volume)) {
      if (bindingOf(*request.group, plex->rid) == unbound) return false;
    }
  }
  return std::ranges::all_of(request.requests, [&](const Ldm::SpaceRequest& part) {
    const LdmDisk* disk = request.group ? request.group->findDiskByRid(part.diskRid) : nullptr;
    return disk && bindingOf(*disk) != unbound;
  });
}

// The tests go from general to particular, and the first that applies decides. The service is
// touched only at the end, so a refusal or the program's own way neither starts it nor binds
// anything.
LdmWay VdsClient::chooseLdmWay(const LdmWayRequest& request, std::uint32_t platformFlags) {
  constexpr std::uint32_t hasDynamicGptDisks = 0x08, windowsChangesDisks = 0x10, serviceChangesDisks = 0x20;
  // Flags of 0x08 alone end here, since neither Windows nor its service claims the changes.
  if (!(platformFlags & (serviceChangesDisks | windowsChangesDisks))) return LdmWay::OwnDatabase;
  if (request.otherGroup && request.otherGroup->isRootDg) return LdmWay::Refused;
  const bool isOwn = request.group ? !request.group->isRootDg : computer_.firstRootGroup() != nullptr;
  if (isOwn) return LdmWay::OwnDatabase;

  const auto hasGpt = [](const LdmDiskGroup* group) { return group && group->groupHasGptDisk(); };
  const bool touchesGpt = hasGpt(request.group) || hasGpt(request.otherGroup) || (request.disk && request.disk->isGpt);
  // With flags 0x20 a GPT disk in either group, or as the disk itself, is refused; with 0x28 the
  // choice goes on.
  if (touchesGpt && !(platformFlags & hasDynamicGptDisks)) return LdmWay::Refused;
  if (!request.windowsWayAllowed) return LdmWay::Refused;

  if (!(platformFlags & serviceChangesDisks)) {
    // Without the service nobody can carry out a request for a volume or for space, so such a
    // request must not get this far.
    if (request.volumeRid != 0 || !request.requests.empty()) throw Ldm::Error(ErrorCode::ldmInternal);
    ldmTrace("WAY: WIN");
    return LdmWay::Unavailable;
  }
  if (vdsReady_) {
    // The result is dropped because isBound below decides by what is bound, and throws if
    // something is missing.
    std::ignore = bindVds();
  } else {
    ldmTrace("FORCE INIT WINDOWS VDS");
    std::ignore = initVds();
    // Also set after a failed start, so that this client binds from now on instead of forcing
    // another start here.
    vdsReady_ = true;
  }
  if (!isBound(request)) throw Ldm::Error(ErrorCode::ldmInternal);
  ldmTrace("WAY: VDS");
  return LdmWay::Vds;
}

}  // namespace Fdisk::Vds
