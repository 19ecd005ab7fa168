/*
 * Leads from what systems knew a partition by, such as its device, location, label or UUID, to the
 * partition as it is now. build() sorts the pairs, numbers the disks, makes one info for each
 * present partition and enters the former identities under it. Homes are sought once the infos
 * exist, and roles are registered last. The lookups then only read these tables; where several
 * partitions share a label, UUID, GUID or role, one on the caller's disk is preferred.
 */
#include "boot/linux_mapping/partition_mapping.h"

#include <algorithm>

#include "boot/detection/linux_names.h"
#include "boot/linux_mapping/device_names.h"
#include "boot/linux_mapping/linux_roles.h"
#include "boot/linux_mapping/retarget_errors.h"
#include "boot/views/finders.h"
#include "boot/views/trace.h"
#include "texts/linux_files.h"

namespace RestoreAnywhere {
namespace {

using Common::WString;
using Infos = std::vector<PartitionInfoPtr>;

/// The parts of which a system has one each, beside its root.
constexpr struct {
  // A role that stands here is registered once per disk. Root and Swap don't, so a disk may have
  // several of them.
  LinuxRole role;
  std::string_view mountPoint;
  const char* name;
} singleRoles[] = {{LinuxRole::Boot, "/boot", "Linux BOOT"},
                   {LinuxRole::Home, "/home", "Linux HOME"},
                   {LinuxRole::Var, "/var", "Linux VAR"},
                   {LinuxRole::Usr, "/usr", "Linux USR"},
                   {LinuxRole::Esp, "/boot/efi", "ESP"}};

std::string placeOf(const PartitionInfo& info) { return locationGrubDeviceText(info.location()); }

PartitionInfoPtr findOnDisk(const Infos& infos, const WString& diskId) {
  const auto found = std::ranges::find(infos, diskId, &PartitionInfo::diskId);
  return found == infos.end() ? nullptr : *found;
}

// A list is only made by a push_back and so is never empty, which front() relies on. Without a
// match on the disk, the one entered first wins.
template <class Key>
PartitionInfoPtr findPreferring(const std::map<Key, Infos>& map, const Key& key, const WString& diskId) {
  const auto found = map.find(key);
  if (found == map.end()) return nullptr;
  const PartitionInfoPtr onDisk = findOnDisk(found->second, diskId);
  return onDisk ? onDisk : found->second.front();
}

class PartitionMappingImpl final : public PartitionMapping {
 public:
  void build(PartitionPairs pairs) {
    // Stable, so that several identities of one partition keep the caller's order. The order also
    // decides which of two claimants gets a device name, or a role on their disk.
    std::ranges::stable_sort(pairs, {}, [](const auto& pair) {
      const kel::DiskPtr disk = pair.first->getDisk();
      return std::pair(disk ? disk->getNumber() : 0, pair.first->getStartSector());
    });
    const auto mapper = DiskNumbersMapper::create(pairs);
    for (const auto& [present, former] : pairs) {
      // A partition that was known as sda1 and as sdb1 comes in two pairs: it gets one info, and
      // keys for both names.
      if (!findPresent(present)) {
        infos_.push_back(std::make_shared<PartitionInfoImpl>(present, locationOfPartition(present, *mapper),
                                                             detectLinuxRole(*present)));
      }
      const PartitionInfoPtr info = findPresent(present);
      if (info) addMappings(info, PartitionInfoImpl(former, locationOfPartition(former, *mapper), info->role()));
    }
    // Needs the roles of all infos, and must come before registerRole(), or a home would be filed
    // under None.
    findHomes();
    for (const PartitionInfoPtr& info : infos_) registerRole(info);
  }

  PartitionInfoPtr findByDevice(const std::string& device) const override {
    return byDevice_.contains(device) ? byDevice_.at(device) : nullptr;
  }
  PartitionInfoPtr findByLocation(const Location& location) const override {
    // Sets that share a node have no order that a map could rely on.
    const auto found = std::ranges::find(byLocation_, location, &Located::first);
    return found == byLocation_.end() ? nullptr : found->second;
  }
  PartitionInfoPtr findByLabel(const std::string& label, const WString& diskId) const override {
    return findPreferring(byLabel_, label, diskId);
  }
  PartitionInfoPtr findByUuid(const std::string& uuid, const WString& diskId) const override {
    return findPreferring(byUuid_, uuid, diskId);
  }
  PartitionInfoPtr findByPartitionGuid(const Common::Guid& guid, const WString& diskId) const override {
    return findPreferring(byGuid_, guid, diskId);
  }
  PartitionInfoPtr findByMountPoint(const std::string& point, const WString& diskId) const override {
    if (point == "/") return findRoot(diskId);
    for (const auto& single : singleRoles) {
      if (single.mountPoint == point) return findPreferring(byRole_, single.role, diskId);
    }
    return nullptr;
  }
  Infos swapPartitions() const override { return withRole(LinuxRole::Swap); }

  PartitionInfoPtr infoOf(const kel::PartitionPtr& present) const override {
    const PartitionInfoPtr known = findPresent(present);
    // A partition outside the mapping gets an info with an empty location. It isn't kept, so a
    // later call makes another, and setRole() on it changes nothing here.
    return known ? known : std::make_shared<PartitionInfoImpl>(present, Location(), detectLinuxRole(*present));
  }

 private:
  using Located = std::pair<Location, PartitionInfoPtr>;

  Infos withRole(LinuxRole role) const { return byRole_.contains(role) ? byRole_.at(role) : Infos(); }

  PartitionInfoPtr findRoot(const WString& diskId) const {
    const Infos roots = withRole(LinuxRole::Root);
    const PartitionInfoPtr onDisk = findOnDisk(roots, diskId);
    // With no root on that disk the last one is taken, whereas findPreferring() takes the first.
    // Without any root, onDisk is null and is returned as such.
    return onDisk || roots.empty() ? onDisk : roots.back();
  }

  PartitionInfoPtr findPresent(const kel::PartitionPtr& present) const {
    const auto isIt = [&](const PartitionInfoPtr& info) { return kel::samePartition(info->view(), present); };
    const auto found = std::ranges::find_if(infos_, isIt);
    return found == infos_.end() ? nullptr : *found;
  }

  void findHomes() {
    if (std::ranges::count(infos_, LinuxRole::Root, &PartitionInfo::role) == 0) {
      traceDetail(u"Partition Mapping: no Linux Root in set");
    }
    Infos homes;
    for (const PartitionInfoPtr& info : infos_) {
      if (info->role() == LinuxRole::Root) homes.push_back(findHomePartition(*info, infos_));
    }
    // Set only after every root had its search. findHomePartition() passes over partitions that
    // have a role, so the second of two roots that share a home would no longer find it.
    for (const PartitionInfoPtr& home : homes) {
      if (home) home->setRole(LinuxRole::Home);
    }
  }

  void addMappings(const PartitionInfoPtr& present, const PartitionInfo& former) {
    const std::string was = placeOf(former), is = placeOf(*present), device = "/dev/" + former.deviceName();
    // emplace() keeps an earlier entry, so of two partitions that had the same device name the
    // first in order stays. The lists for label, UUID and GUID take both.
    byDevice_.emplace(device, present);
    traceDetail(u"Added BR mapping by dev ( {0} {1} ) => ( {2} {3} {4} )",
                {was, device, is, "/dev/" + present->deviceName(), "UUID=" + present->uuid()});
    byLocation_.emplace_back(former.location(), present);

    const std::string label = Common::toUtf8(former.label()), presentLabel = Common::toUtf8(present->label());
    if (label.empty()) {
      traceDetail(u"Skipped BR mapping by label ( {0} {1} ) => ( {2} {3} )", {was, "empty", is, presentLabel});
    } else {
      byLabel_[label].push_back(present);
      traceDetail(u"Added BR mapping by label ( {0} {1} ) => ( {2} {3} )", {was, label, is, presentLabel});
    }

    if (const std::string uuid = formerUuid(*present, former); uuid.empty()) {
      traceDetail(u"Skipped BR mapping by UUID ( {0} {1} ) => ( {2} {3} )", {was, "empty", is, present->uuid()});
    } else {
      byUuid_[uuid].push_back(present);
      traceDetail(u"Added BR mapping by UUID ( {0} {1} ) => ( {2} {3} )", {was, device, is, present->uuid()});
    }
    // A zero GUID means none. If it were entered, partitions without one would be found by it.
    if (const Common::Guid guid = former.view()->getPartitionGuid(); !guid.isZero()) byGuid_[guid].push_back(present);
  }

  /// How a serial number is written depends on the file system.
  static std::string formerUuid(const PartitionInfo& present, const PartitionInfo& former) {
    // While the serial number is the same, the present spelling serves as key; the former one is
    // needed only for another number.
    return former.view()->getSerialNumber() == present.view()->getSerialNumber() ? present.uuid() : former.uuid();
  }

  /// Each disk may have a system of its own.
  void registerRole(const PartitionInfoPtr& info) {
    for (const auto& single : singleRoles) {
      // A second one on the same disk is kept out of byRole_ alone; its entries by device,
      // location, label and UUID stay.
      if (single.role != info->role() || !findOnDisk(withRole(single.role), info->diskId())) continue;
      const WString pattern = u"Duplicated " + Common::fromUtf8(single.name) + u" - skipped ( {0} {1} -> {2} {3} )";
      return traceDetail(pattern.c_str(), {placeOf(*info), formerDeviceOf(info), info->deviceName(), info->uuid()});
    }
    byRole_[info->role()].push_back(info);
  }

  std::string formerDeviceOf(const PartitionInfoPtr& info) const {
    // Searches by value and takes the first in the order of names. It finds nothing if the name
    // went to another partition, which only empties a field of the trace.
    const auto found = std::ranges::find_if(byDevice_, [&](const auto& entry) { return entry.second == info; });
    return found == byDevice_.end() ? "" : found->first.substr(std::string_view("/dev/").size());
  }

  Infos infos_;  // by disk and start
  // In these tables the keys are former names and places, and the values are present partitions.
  std::map<std::string, PartitionInfoPtr> byDevice_;
  std::vector<Located> byLocation_;
  std::map<std::string, Infos> byLabel_, byUuid_;
  std::map<Common::Guid, Infos> byGuid_;
  std::map<LinuxRole, Infos> byRole_;
};

}  // namespace

Location locationOfPartition(const kel::PartitionPtr& partition, const DiskNumbersMapper& mapper) {
  const kel::DiskPtr disk = partition->getDisk();
  if (!disk || !disk->getComputer()) return {};
  const std::string name = kel::linuxDeviceName(partition);
  Location location;
  // Volumes and arrays are settled before the BIOS number is asked for, as they need none. A
  // failed parse may have filled vg or lv, hence the fresh Location.
  if (disk->getEngineValue266() == kel::Scheme::lvm) return parseLvmLocation(name, location) ? location : Location();
  if (parseMdDevice(name, location)) return location;

  bool assigned = false;
  const std::uint32_t biosNumber = mapper.biosNumber(disk, assigned), number = partition->getNumber(0);
  // This also catches the 0 that stands for a disk of no pair, which would wrap round in the
  // subtraction below.
  if (biosNumber < kel::firstBiosDisk) {
    kel::traceFailure(
        makeError(RetargetError::noBiosNumber, Text::diskHasNoBiosNumber, {Common::toUtf8(disk->getStrId())}));
    return {};
  }
  // Partition numbers count from 1, so 0 would wrap round when 1 is taken off.
  if (number == 0 || number == kel::noPartitionNumber) return {};
  const UefiLocationSet nodes = mapper.uefiPartitions(disk);
  // Both numbers count from 0 here: BIOS number firstBiosDisk + 1 and partition 3 give disk 1 and
  // partition 2.
  return {.disk = biosNumber - kel::firstBiosDisk,
          .partition = number - 1,
          .flag = assigned,
          .kind = nodes ? Location::uefiNode : Location::bios,
          .uefi = nodes,
          .scheme = disk->getEngineValue266()};
}

std::shared_ptr<PartitionMapping> PartitionMapping::create(const PartitionPairs& pairs) {
  const auto mapping = std::make_shared<PartitionMappingImpl>();
  mapping->build(pairs);
  return mapping;
}

}  // namespace RestoreAnywhere
