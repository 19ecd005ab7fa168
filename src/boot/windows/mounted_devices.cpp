/*
 * Reads the MountedDevices key into a table and answers from it under which drive letter or volume
 * path a partition was mounted. Entries with equal data name the same partition, so a lookup turns
 * a signature and offset, or a GUID, into a record's bytes, goes through the entries that carry
 * them and takes the name that suits the mode. The text helpers at the end translate between names
 * in the key and paths that programs use. Lookups return pointers into the caller's table, which
 * has to outlive them unchanged.
 */
#include "boot/windows/mounted_devices.h"

#include "boot/boot_errors.h"
#include "boot/files/texts.h"
#include "boot/views/trace.h"
#include "boot/windows/offline_registry.h"

namespace kel {
namespace {

using Common::Error;
using Common::Guid;
using Common::WString;
using Common::WStringView;

constexpr WStringView dosDevicePrefix = u"\\DosDevices\\", volumeNamePrefix = u"\\??\\Volume", volumeIdPrefix = u"#";
constexpr std::size_t guidTextLength = 36;

// substr stops at the end of a shorter text, which then simply compares as unequal.
bool beginsWith(WStringView text, WStringView prefix) {
  return wstringEqualsNoCase(text.substr(0, prefix.size()), prefix);
}

WString inBraces(const Guid& guid) { return widenBytes('{' + guid.toString() + '}'); }

// The three prefixes differ, so a name has one kind at most. Names of no known form give nothing,
// and the lookup by data skips them.
std::optional<MountName> kindOf(const WString& name) {
  if (parseDosDeviceName(name)) return MountName::driveLetter;
  if (parseVolumeName(name)) return MountName::volumeName;
  if (parseVolumeIdName(name)) return MountName::volumeId;
  return std::nullopt;
}

}  // namespace

MountedDevicesTable loadMountedDevices(Fdisk::RegKey& system) {
  MountedDevicesTable table;
  const KeyPtr key = system.openKey(u"MountedDevices");
  const auto values = key ? key->valueIterator() : nullptr;
  // Without the key or its iterator the loop runs over nothing, and the trace below tells the
  // cases apart.
  for (const ValuePtr& value : all(values)) {
    const Fdisk::NamedVars::Var data = value->get();
    if (data.name() == "BNR") table.push_back({value->name(), data.get<RecordBytes>()});
  }
  if (table.empty()) trace("MountedDevices key %s", !key ? "not opened" : !values ? "corrupted" : "is empty");
  return table;
}

Error readMountedDevices(i_dir& root, const WString& systemRoot, MountedDevicesTable& out) {
  const auto config = openConfigDirectory(root, systemRoot);
  if (!config) return bootError(BootError::notOpened);
  Error reason;
  // When the hive opens, the reason is success even if the table stays empty. When it doesn't, the
  // caller's table isn't touched.
  if (const KeyPtr system = openHive(*config, u"SYSTEM", true, &reason)) out = loadMountedDevices(*system);
  return reason;
}

const MountedDevice* findMountedDeviceByName(const MountedDevicesTable& table, WStringView name) {
  const auto found =
      std::ranges::find_if(table, [&](const MountedDevice& entry) { return wstringEqualsNoCase(entry.name, name); });
  return found == table.end() ? nullptr : &*found;
}

const MountedDevice* findMountedDeviceByData(const MountedDevicesTable& table, const RecordBytes& data,
                                             MountName mode) {
  const MountedDevice* found = nullptr;
  for (const MountedDevice& entry : table) {
    const auto kind = entry.data == data ? kindOf(entry.name) : std::nullopt;
    if (!kind) continue;
    // Each known name replaces the one before until the preferred kind ends the search. With
    // volumeName wanted and only "\DosDevices\C:" and then "#{…}" on this data, the loop runs out
    // and "#{…}" is the answer; with any, it stops at C:.
    found = &entry;
    if (mode == MountName::any || mode == kind) break;
  }
  return found;
}

const MountedDevice* findMountedDeviceBySignature(const MountedDevicesTable& table, std::uint32_t signature,
                                                  std::uint64_t offset, MountName mode) {
  return findMountedDeviceByData(table, makeNtSignatureRecord(signature, offset), mode);
}

const MountedDevice* findMountedDeviceByGuid(const MountedDevicesTable& table, const Guid& guid, MountName mode) {
  // The volume name of an MBR partition holds a signature record, not its GUID. Its data is
  // therefore taken from the entry of that name, which leads on to the drive letter with the same
  // 12 bytes; a DMIO record is made up only where no such entry exists.
  const MountedDevice* named = findMountedDeviceByName(table, makeVolumeName(guid));
  return findMountedDeviceByData(table, named ? named->data : makeDmioRecord(guid), mode);
}

// A letter comes first only if the mode allows it, then the GUID in the name, then the one in the
// data. The letter is also the last resort: with volumeName, "\DosDevices\D:" on a signature
// record still gives "D:\", but on a DMIO record the volume path.
WString mountPointText(const MountedDevice& entry, MountName mode) {
  const auto letter = parseDosDeviceName(entry.name);
  if (letter && (mode == MountName::any || mode == MountName::driveLetter)) return driveRootPath(*letter);
  if (const auto guid = parseVolumeName(entry.name)) return volumeGuidPath(*guid);
  if (const auto guid = parseDmioRecord(entry.data)) return volumeGuidPath(*guid);
  return letter ? driveRootPath(*letter) : WString();
}

WString mountPointOfPartition(const MountedDevicesTable& table, const partition_info& partition, MountName mode) {
  const DiskPtr disk = partition.getDisk();
  const std::uint32_t scheme = disk ? disk->getEngineValue266() : 0;
  if (scheme == Scheme::mbr) {
    // The record counts in bytes: sector 63 of 512 bytes each gives 32256.
    const std::uint64_t offset = partition.getStartSector() * disk->getSectorSize();
    const MountedDevice* entry = findMountedDeviceBySignature(table, disk->getEngineValue261(), offset, mode);
    if (!entry) trace("Not found mounted device by nt signature and offset");
    return entry ? mountPointText(*entry, mode) : WString();
  }
  // The volumes of a disk group are also on disks whose own scheme is none that is known.
  if (const Guid guid = partition.getPartitionGuid(); !guid.isZero()) {
    const MountedDevice* entry = findMountedDeviceByGuid(table, guid, mode);
    if (!entry) trace("Not found mounted device by LDM(GPT) volume guid");
    return entry ? mountPointText(*entry, mode) : volumeGuidPath(guid);
  }
  trace("Not supported partition scheme type detected");
  return {};
}

WString driveRootPath(char16_t letter) { return {letter, u':', u'\\'}; }
WString volumeGuidPath(const Guid& guid) { return u"\\\\?\\Volume" + inBraces(guid) + u'\\'; }

std::optional<char16_t> parseDosDeviceName(WStringView name) {
  if (!beginsWith(name, dosDevicePrefix)) return std::nullopt;
  // Upper-casing a copy makes "c:" and "C:" the same letter. Exactly two characters may follow the
  // prefix, so "C:\" is refused.
  WString drive(name.substr(dosDevicePrefix.size()));
  Common::toUpper(drive);
  return drive.size() == 2 && drive[1] == u':' ? std::optional(drive[0]) : std::nullopt;
}

std::optional<Guid> parseVolumeName(WStringView name) {
  return beginsWith(name, volumeNamePrefix) ? parseGuidText(name, volumeNamePrefix.size(), true) : std::nullopt;
}

std::optional<Guid> parseVolumeIdName(WStringView name) {
  return beginsWith(name, volumeIdPrefix) ? parseGuidText(name, volumeIdPrefix.size(), true) : std::nullopt;
}

std::optional<Guid> parseGuidText(WStringView text, std::size_t start, bool hasBraces) {
  text.remove_prefix(std::min(start, text.size()));
  if (hasBraces) {
    // One character can't be both braces, so at least two are there and the length below doesn't
    // wrap around.
    if (!text.starts_with(u'{') || !text.ends_with(u'}')) return std::nullopt;
    text = text.substr(1, text.size() - 2);
  }
  Guid guid;
  // The length is tested first, so nothing may follow the GUID: in braces the text has 38
  // characters, without them 36.
  if (text.size() != guidTextLength || !Guid::fromString(guid, narrowBytes(text).c_str())) return std::nullopt;
  return guid;
}

WString makeVolumeName(const Guid& guid) { return WString(volumeNamePrefix) + inBraces(guid); }

// The GUID comes by value, so that a drawn one doesn't change the caller's.
WString makeVolumeIdName(Guid guid) {
  if (guid.isZero()) Guid::createRandom(guid);
  return WString(volumeIdPrefix) + inBraces(guid);
}

}  // namespace kel
