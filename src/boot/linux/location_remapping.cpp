/*
 * Works out where the device names in a boot menu have to lead and writes them into it.
 * remapLocation decides: it takes the volume that the mapping finds for the old location, or else
 * the partition of the verdict, and stays within the old disk where that hasn't been left. An
 * empty Location means that the menu keeps what it has, so the functions that write do so only for
 * one that isn't empty.
 */
#include "boot/linux/location_remapping.h"

#include <algorithm>

#include "boot/linux_mapping/retarget_errors.h"
#include "boot/views/trace.h"
#include "texts/linux_files.h"

namespace RestoreAnywhere {
namespace {

/// The disk keeps the number that the menu gives it: ours may be another.
Location withinDisk(Location location, const kel::partition_info& partition) {
  const kel::DiskPtr disk = partition.getDisk();
  // The menu counts partitions from 0: partition 3 is written as 2.
  location.partition = partition.getNumber(0) - 1;
  // A name that gave no scheme gets none, which keeps its form.
  if (location.scheme) location.scheme = disk->getEngineValue266();
  const UefiLocationSet nodes = location.kind == Location::uefiNode ? collectUefiPartitions(*disk) : nullptr;
  // A node in a menu is hardly ever exact. The firmware goes by its GUID.
  const auto isNamed = [&](const UefiLocationParameters& node) {
    // This relies on a location of the kind uefiNode having at least one node.
    return node.partitionSignature == location.uefi->begin()->partitionSignature;
  };
  // While a partition of the disk still has the signature that the menu names, the old nodes stay.
  // They are replaced only on a GPT disk where none has it.
  if (nodes && disk->getEngineValue266() == kel::Scheme::gpt && std::ranges::none_of(*nodes, isNamed))
    location.uefi = nodes;
  return location;
}

Location elsewhere(const Location& old, const PartitionInfo& info, const LocationContext& context) {
  Location location = info.location();
  if (location == Location()) {
    kel::traceFailure(makeError(RetargetError::noLocation, Text::noLocationForLoader, {locationGrubDeviceText(old)}));
  } else if (context.relative && location.kind == Location::bios &&
             isOnDisk(info.view(), context.loaderPartition->getDisk())) {
    location.disk = Location::loadersDisk;
  }
  return location;
}

}  // namespace

bool isLoaderPartitionLocation(const Location& location, const kel::PartitionPtr& loaderPartition) {
  // For a loader in partition 1 of the first BIOS disk this is (hd0,0). remapLocation asks it only
  // to leave such a name out of the trace when nothing was found for it.
  return loaderPartition->getDisk()->getBiosNumber() == kel::firstBiosDisk &&
         location == Location{.disk = 0, .partition = loaderPartition->getNumber(0) - 1, .kind = Location::bios};
}

bool hasLostPlace(const Location& old, const Verdict& verdict, const LocationContext& context) {
  // This has to come first, as the partition's info is dereferenced below. A partition that is
  // still on its disk can be named there by its number alone.
  if (!verdict.mayChange || !verdict.hasLeftDisk) return false;
  const Location location = elsewhere(old, *context.mapping.infoOf(verdict.partition), context);
  // A menu that names disks by their nodes tells the loader itself which number is whose.
  const bool isGuess = location.flag && location.disk != Location::loadersDisk && old.kind != Location::uefiNode;
  return location == Location() || isGuess;
}

Location remapLocation(const Location& old, const Verdict& verdict, const LocationContext& context) {
  if (old == Location()) return {};
  // A volume found here outranks the verdict: neither mayChange nor a lost place is then asked
  // about.
  const PartitionInfoPtr volume = old.isOnPlainDisk() ? nullptr : context.mapping.findByLocation(old);
  if (!volume && !verdict.partition && !isLoaderPartitionLocation(old, context.loaderPartition)) {
    kel::traceFailure(
        makeError(RetargetError::noPartitionForName, Text::noPartitionForName, {locationGrubDeviceText(old)}));
  }
  // Without a volume, the lines below use the partition of the verdict, so they rely on mayChange
  // being set only where there is one.
  if (!volume && (!verdict.mayChange || hasLostPlace(old, verdict, context))) return {};

  const Location location = volume                ? elsewhere(old, *volume, context)
                            : verdict.hasLeftDisk ? elsewhere(old, *context.mapping.infoOf(verdict.partition), context)
                                                  : withinDisk(old, *verdict.partition);
  // The scheme is compared separately, so a location that differs in nothing else is still
  // written.
  if (location == Location() || (location == old && location.scheme == old.scheme)) return {};
  traceStep(Text::linuxNameReplaced, {locationGrubDeviceText(old), locationGrubDeviceText(location)});
  return location;
}

void remapSplashImageLocation(LinuxBoot& menu, const Location& old, const Verdict& verdict,
                              const LocationContext& context) {
  if (const Location location = remapLocation(old, verdict, context); location != Location()) {
    menu.setSplashImageLocation(location);
  }
}

void remapGfxmenuLocation(LinuxBoot& menu, const Location& old, const Verdict& verdict,
                          const LocationContext& context) {
  if (const Location location = remapLocation(old, verdict, context); location != Location()) {
    menu.setGfxmenuLocation(location);
  }
}

void remapEntryRootLocation(LinuxBoot& menu, BootEntry& entry, const Verdict& verdict, const LocationContext& context) {
  // An entry that searches for its root isn't led by a fixed location. The empty one passed on
  // instead comes back empty, and the entry stays as it is.
  const Location old = entry.rootSearch().empty() ? entry.rootLocation() : Location();
  const Location location = remapLocation(old, verdict, context);
  if (location == Location()) return;
  entry.setRootLocation(location);
  // Where the old and the new location share a node, the menu's device still fits. Only without a
  // common one is it remapped too.
  if (!uefiLocationSetsIntersect(old.uefi, location.uefi)) menu.remapUefiDevice(old, location);
}

}  // namespace RestoreAnywhere
