// The smaller changes that a Windows needs on partitions that are new to it. Those in a hive throw when it doesn't take
// them.
#pragma once

#include "boot/views/views.h"
#include "boot/windows/offline_registry.h"

namespace kel {

inline constexpr const char16_t* volumeInstancesPath = u"Enum\\STORAGE\\Volume";
inline constexpr const char16_t* volumeClassPath = u"Control\\Class\\{71A27CDD-812A-11D0-BEC7-08002BE2092F}";

/// The two keys of a control set that list the volumes as devices.
struct VolumeKeys {
  Fdisk::RegKey& volumeClass;
  Fdisk::RegKey& instances;
};

/// Gives every partition of the computer's MBR disks an instance that has none, after the pattern of the first.
void addVolumeInstanceKeys(const computer_info& computer, VolumeKeys keys);
/// The old key stays. The copy gets an instance of the volume class of its own.
void cloneVolumeInstanceKey(VolumeKeys keys, const std::string& oldName, const std::string& newName);
/// What an instance's "Driver" has to say of the new one; empty when there is none to copy.
Common::WString cloneVolumeClassInstance(Fdisk::RegKey& volumeClass);

/// False when there is no such key.
bool copyRegistryKey(Fdisk::RegKey& parent, const std::string& oldName, const std::string& newName, bool recursive);
void copyKeyContents(Fdisk::RegKey& source, Fdisk::RegKey& target, bool recursive);
std::string firstSubkeyName(Fdisk::RegKey& key);
bool hasSubkey(Fdisk::RegKey& key, const std::string& name);

/// Tells the control set the computer's group of dynamic disks, if it has one. The flag starts their driver at boot.
void writeDmioBootInfo(const computer_info& computer, Fdisk::RegKey& controlSet, bool startsFromDynamicDisk);
/// For the maker's scheduler service, if the SOFTWARE hive knows it. Answers whether it does.
bool setBareMetalFlag(Fdisk::RegKey& software);

/// Whether the folder of the hives is there and lacks "system" or "software".
bool hivesMissing(i_dir& root, const Common::WString& systemRoot);
/// Notes the last start and shutdown as good, so that Windows doesn't offer its safe mode. Success without the file.
[[nodiscard]] Common::Error markBootStatus(i_dir& root, const Common::WString& systemRoot);

}  // namespace kel
