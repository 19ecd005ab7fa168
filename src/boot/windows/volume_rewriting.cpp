#include "boot/windows/volume_rewriting.h"

#include "boot/files/texts.h"
#include "boot/windows/dos_device_processor.h"
#include "boot/windows/instance_names.h"
#include "boot/windows/mounted_device_records.h"

namespace kel {
namespace {

/// Whether one of its values names the Windows' own partition as it is, by its disk's signature. Then it also knows the
/// others by that one that were there, and an older one is a clone's, be that plugged in or not. A GUID tells nothing
/// of the others.
bool knowsItsDisk(const PartitionMapping& mapping, const std::vector<ValuePtr>& mountedDevices) {
  reg_mounted_nt_signature_device_struct signature{};
  return mapping.byIdentifier && std::ranges::any_of(mountedDevices, [&](const ValuePtr& value) {
           const DosDeviceProcessorPtr record = makeDosDeviceProcessor(*value);
           return record && record->names(*mapping.preferredPartition) && readNtSignatureRecord(*value, signature);
         });
}

/// Whether nothing but its disk's signature can have changed.
bool wasThereToo(const PartitionMapping& mapping, const PartitionPtr& partition, Fdisk::RegValue& value) {
  reg_mounted_nt_signature_device_struct record{};
  const PartitionPtr before = findPartitionsInWorkspace(mapping.context.snapshotWorkspace, partition->getIdentifier());
  return before && before->getStartSector() == partition->getStartSector() &&
         samePartitionLocation(partition->getDisk(), mapping.preferredDisk) && readNtSignatureRecord(value, record);
}

/// The partition that the value should name and doesn't.
PartitionPtr findMissedPartition(const PartitionMapping& mapping, Fdisk::RegValue& value, bool isDiskKnown) {
  const DosDeviceProcessorPtr record = makeDosDeviceProcessor(value);
  const PartitionPtr former = record ? record->findPartition(mapping.former, mapping.formerDisk) : nullptr;
  const PartitionPtr resulting = former ? mapPartition(mapping, former) : nullptr;
  if (!resulting || record->names(*resulting)) return nullptr;
  if (isDiskKnown && wasThereToo(mapping, resulting, value)) return nullptr;
  // Where a clone still carries the old values, only the Windows on the changed disk follows.
  const bool mayBeClones =
      isDiskKnown || (mapping.byIdentifier && !samePartitionLocation(former->getDisk(), mapping.formerDisk));
  const DiskPtr disk = resulting->getDisk();
  const PartitionPtr namedNow = mayBeClones && disk ? record->findPartition({disk->getComputer()}) : nullptr;
  return namedNow && !samePartitionLocation(namedNow->getDisk(), disk) ? nullptr : resulting;
}

/// A partition that is still lost will lie on a disk with the new signature, too.
bool followSignature(const PartitionMapping& mapping, Fdisk::RegValue& value) {
  reg_mounted_nt_signature_device_struct record{};
  const bool isOfSameDisk = mapping.byIdentifier && samePartitionLocation(mapping.formerDisk, mapping.preferredDisk);
  if (!isOfSameDisk || !readNtSignatureRecord(value, record)) return false;
  const std::uint32_t before = mapping.formerDisk->getEngineValue261(),
                      now = mapping.preferredDisk->getEngineValue261();
  if (record.signature.value() != before || now == before || now == 0) return false;
  if (makeDosDeviceProcessor(value)->findPartition(mapping.former, mapping.formerDisk)) return false;
  record.signature = now;
  writeNtSignatureRecord(value, record);
  return true;
}

std::string followDynamicVolume(const PartitionMapping& mapping, const std::string& name, const Common::Guid& guid) {
  PartitionPtr former;
  const PartitionPtr resulting =
      findPartitionByGuid(mapping.former, guid, former).ok() ? mapPartition(mapping, former) : nullptr;
  return resulting ? makeLdmInstanceName(resulting->getPartitionGuid()) : name;
}

std::string followPartition(const PartitionMapping& mapping, std::string name) {
  const std::uint32_t signature = instanceSignature(name);
  DiskPtr disk = mapping.formerDisk;
  if (!disk || disk->getEngineValue261() != signature)
    std::ignore = findDiskBySignature(mapping.former, signature, disk);
  if (!disk || signature == 0) return name;
  const PartitionPtr former = disk->findPartitionAt(instanceOffset(name, disk->getSectorSize()));
  if (!former || former->getSectorCount() != instanceLength(name, disk->getSectorSize())) return name;

  const PartitionPtr resulting = mapPartition(mapping, former);
  disk = resulting ? resulting->getDisk() : nullptr;
  if (!disk || disk->getEngineValue261() == 0) return name;
  setInstanceSignature(name, disk->getEngineValue261());
  setInstanceOffset(name, resulting->getStartSector(), disk->getSectorSize());
  setInstanceLength(name, resulting->getSectorCount(), disk->getSectorSize());
  return name;
}

/// What the key's volume is called now; empty unless Windows still lacks a key of that name.
std::string findMissedName(const PartitionMapping& mapping, Fdisk::RegKey& instances, const std::string& name) {
  const auto guid = parseLdmInstanceName(name);
  const std::string newName = guid ? followDynamicVolume(mapping, name, *guid) : followPartition(mapping, name);
  return newName == name || hasSubkey(instances, newName) ? std::string() : newName;
}

}  // namespace

PartitionPtr mapPartition(const PartitionMapping& mapping, const PartitionPtr& former) {
  return mapping.byIdentifier ? findResultingPartition(mapping.context, former)
                              : findResultingByOrigin(mapping, former);
}

PartitionPtr findResultingByOrigin(const PartitionMapping& mapping, const PartitionPtr& former) {
  const std::vector<PartitionPtr> copies = collectLivePartitionsByOrigin(mapping.context, former);
  for (const PartitionPtr& copy : copies) {
    if (samePartition(mapping.preferredPartition, copy)) return copy;
  }
  for (const PartitionPtr& copy : copies) {
    if (samePartitionLocation(mapping.preferredDisk, copy->getDisk())) return copy;
  }
  return copies.empty() ? nullptr : copies.front();
}

std::vector<PartitionPtr> collectLivePartitionsByOrigin(const RestoreContext& context, const PartitionPtr& former) {
  std::vector<PartitionPtr> copies;
  if (!context.liveWorkspace) return copies;
  for (const ComputerPtr& computer : all(context.liveWorkspace->getComputers())) {
    const std::vector<PartitionPtr> found = collectComputerPartitionsByOrigin(computer, former->getIdentifier());
    copies.insert(copies.end(), found.begin(), found.end());
  }
  return copies;
}

bool hasStaleMountedDevices(const PartitionMapping& mapping, Fdisk::RegKey& mountedDevices) {
  const std::vector<ValuePtr> values = all(mountedDevices.valueIterator());
  const bool isDiskKnown = knowsItsDisk(mapping, values);
  return std::ranges::any_of(
      values, [&](const ValuePtr& value) { return findMissedPartition(mapping, *value, isDiskKnown) != nullptr; });
}

bool restoreMountedDevices(const PartitionMapping& mapping, Fdisk::RegKey& mountedDevices) {
  bool changed = false;
  const std::vector<ValuePtr> values = all(mountedDevices.valueIterator());
  const bool isDiskKnown = knowsItsDisk(mapping, values);
  for (const ValuePtr& value : values) {
    const PartitionPtr partition = findMissedPartition(mapping, *value, isDiskKnown);
    changed |= partition ? makeProcessorForPartition(*partition, *value)->writePartition(*partition)
                         : !isDiskKnown && followSignature(mapping, *value);
  }
  return changed;
}

bool hasMovedVolumeInstances(const PartitionMapping& mapping, Fdisk::RegKey& instances) {
  return std::ranges::any_of(all(instances.keyIterator()), [&](const KeyPtr& instance) {
    return !findMissedName(mapping, instances, narrowBytes(instance->name())).empty();
  });
}

bool cloneMovedVolumeInstanceKeys(const PartitionMapping& mapping, VolumeKeys keys) {
  bool changed = false;
  for (const KeyPtr& instance : all(keys.instances.keyIterator())) {
    const std::string name = narrowBytes(instance->name());
    const std::string newName = findMissedName(mapping, keys.instances, name);
    if (newName.empty()) continue;
    cloneVolumeInstanceKey(keys, name, newName);
    changed = true;
  }
  return changed;
}

}  // namespace kel
