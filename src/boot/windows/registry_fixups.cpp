/*
 * Fits the registry and boot status of a Windows to the disks it now lies on. The volume part
 * works from what is already there: the first instance key serves as a pattern, each partition's
 * signature, offset and length are put into its name, and the key is copied under the new name
 * along with a new numbered instance of the volume class, to which its Driver value points. The
 * remaining functions stand alone and deal with the dynamic disk group, a service's flag, the
 * presence of the hives and bootstat.dat.
 */
#include "boot/windows/registry_fixups.h"

#include <cstdio>

#include "boot/files/files.h"
#include "boot/files/texts.h"
#include "boot/windows/instance_names.h"
#include "common/number.h"
#include "platform/windows/unpack_request.h"

namespace kel {

using Common::Error;
using Common::WString;
using Fdisk::RegKey;

void addVolumeInstanceKeys(const computer_info& computer, VolumeKeys keys) {
  const std::string pattern = firstSubkeyName(keys.instances);
  if (pattern.empty()) return;
  for (const DiskPtr& disk : all(computer.getDisks())) {
    // Zero is no signature to tell a disk by; it also stands for a name that has none.
    if (disk->getEngineValue261() == 0) continue;
    for (const PartitionPtr& partition : all(disk->getPartitions())) {
      std::string name = pattern;
      setInstanceSignature(name, disk->getEngineValue261());
      // The start is given in sectors and spelled in hexadecimal bytes: sector 63 of 512 bytes
      // becomes "Offset7E00".
      setInstanceOffset(name, partition->getStartSector(), disk->getSectorSize());
      setInstanceLength(name, partition->getSectorCount(), disk->getSectorSize());
      // Existing instances keep their contents. A pattern of the later form isn't changed by the
      // setters, so the name is still that of the first key and nothing is cloned.
      if (!hasSubkey(keys.instances, name)) cloneVolumeInstanceKey(keys, pattern, name);
    }
  }
}

void cloneVolumeInstanceKey(VolumeKeys keys, const std::string& oldName, const std::string& newName) {
  // The class instance comes first, because its name is needed for the new key; without one, no
  // instance key is made.
  const WString driver = cloneVolumeClassInstance(keys.volumeClass);
  if (driver.empty() || !copyRegistryKey(keys.instances, oldName, newName, false)) return;
  // The copy has brought along the old Driver value, and two volumes would share one class
  // instance if it stayed.
  setValue(*createKey(keys.instances, toWString(newName)), u"Driver", {"SZ", driver});
}

// Counts on from the highest number and leaves gaps alone: after "0000" and "0003" comes "0004".
// Subkeys whose names aren't numbers don't count. The contents are those of "0000", so without it
// there is no new instance.
WString cloneVolumeClassInstance(RegKey& volumeClass) {
  std::uint16_t highest = 0;
  for (const KeyPtr& instance : all(volumeClass.keyIterator())) {
    std::uint64_t number = 0;
    if (Common::parseNumberW(number, instance->name().c_str())) {
      highest = std::max(highest, static_cast<std::uint16_t>(number));
    }
  }
  char name[8];
  std::snprintf(name, sizeof name, "%04d", highest + 1);
  if (!copyRegistryKey(volumeClass, "0000", name, false)) return {};
  const Common::WStringView path = volumeClassPath;
  // Driver names the class without the path before it, as in "{…}\0004".
  return WString(path.substr(path.find(u'{'))) + u'\\' + toWString(name);
}

bool copyRegistryKey(RegKey& parent, const std::string& oldName, const std::string& newName, bool recursive) {
  const KeyPtr source = parent.openKey(toWString(oldName).c_str());
  // The target is created only once the source is open, so a missing source leaves no empty key
  // behind.
  if (source) copyKeyContents(*source, *createKey(parent, toWString(newName)), recursive);
  return source != nullptr;
}

void copyKeyContents(RegKey& source, RegKey& target, bool recursive) {
  // Values of the target under other names stay, so this merges rather than replaces.
  for (const ValuePtr& value : all(source.valueIterator())) setValue(target, value->name().c_str(), value->get());
  if (!recursive) return;
  for (const KeyPtr& key : all(source.keyIterator())) copyKeyContents(*key, *createKey(target, key->name()), true);
}

std::string firstSubkeyName(RegKey& key) {
  const std::vector<KeyPtr> keys = all(key.keyIterator());
  return keys.empty() ? std::string() : narrowBytes(keys.front()->name());
}

bool hasSubkey(RegKey& key, const std::string& name) {
  return !name.empty() && key.openKey(toWString(name).c_str()) != nullptr;
}

void writeDmioBootInfo(const computer_info& computer, RegKey& controlSet, bool startsFromDynamicDisk) {
  constexpr std::uint32_t startAtBoot = 0;
  const Common::Guid guid = computer.getComputerGuid();
  const std::string name = computer.getName();
  if (guid.isZero() || name.empty()) return;
  const KeyPtr group = createKey(controlSet, u"Services\\dmio\\Boot Info\\Primary Disk Group");
  // A group beside it may be another computer's: Windows would call its own volumes foreign.
  if (!startsFromDynamicDisk && !group->value(u"ID")->get().name().empty()) return;
  // Reached for a group that is still unnamed, or when Windows starts from a dynamic disk: then
  // its own group has to be the primary one, whatever was there.
  setValue(*group, u"ID", {"SZ", toWString(lowerCase(guid.toString()))});
  setValue(*group, u"Name", {"SZ", toWString(name)});
  if (const KeyPtr driver = startsFromDynamicDisk ? controlSet.openKey(u"Services\\dmboot") : nullptr) {
    setValue(*driver, u"Start", {"DW", Fdisk::ULong(startAtBoot)});
  }
}

bool setBareMetalFlag(RegKey& software) {
  KeyPtr service = software.openKey(u"Quorvex\\Timetab2");
  // On 64-bit Windows, the keys of 32-bit programs lie below Wow6432Node.
  if (!service) service = software.openKey(u"Wow6432Node\\Quorvex\\Timetab2");
  if (service) setValue(*service, u"BareMetal", {"DW", Fdisk::ULong(1)});
  return service != nullptr;
}

bool hivesMissing(i_dir& root, const WString& systemRoot) {
  const auto config = openConfigDirectory(root, systemRoot);
  // A missing folder answers false: there is no Windows here whose hives could be lacking.
  return config && (!canOpenFile(*config, u"software") || !canOpenFile(*config, u"system"));
}

Error markBootStatus(i_dir& root, const WString& systemRoot) {
  constexpr std::uint64_t flagsAt = 10;
  constexpr std::uint8_t startedAndShutDown[] = {1, 1};
  const auto windows = root.openDir(systemRoot.c_str());
  const auto file = windows ? windows->openReadWrite(u"bootstat.dat") : nullptr;
  if (!file) return {};
  // Has to succeed before the first byte is written. The two flags are then overwritten at bytes
  // 10 and 11, and the rest of the file stays.
  if (Error error = prepareChangeInPlace(*file); error.failed()) return error;
  file->seek(flagsAt);
  file->writeAll(startedAndShutDown, sizeof startedAndShutDown);
  file->flush();
  // The steps above aren't tested one by one; a failure of theirs is collected here, after the
  // flush.
  return file->takeError();
}

}  // namespace kel
