// The files by which a Windows starts, as small as they can be, made without the code that reads them.
#pragma once

#include <map>

#include "boot/views/views.h"
#include "platform/windows/registry.h"
#include "support/memory_dir.h"

/// A PE image with nothing but a version.
std::string makeKernel(std::uint16_t major, std::uint16_t minor, bool is64Bit = true);

/// What passes for bootmgr, and for the ntldr of Windows XP.
inline const std::string biosLoader = "\xE9 OS Loader V5.1";

/// The bytes of a hive that the function fills.
std::string makeHive(const std::function<void(Fdisk::RegKey& root)>& fill);
void setBinary(Fdisk::RegKey& root, const Common::WString& path, const Common::WString& name, const std::string& bytes);

// How a store and MountedDevices name the partition as it is now.
std::string bcdDeviceOf(const kel::partition_info& partition);
std::string mountedDeviceOf(const kel::partition_info& partition);
/// A device that names no partition, such as kind 5, the one that was started from.
std::string bcdDeviceOfKind(std::uint64_t kind);
/// An image in a file of the partition.
std::string wrapBcdDevice(const std::string& device, std::u16string_view file);

struct StoreEntry {
  Common::WString description;
  std::string device;  // for the system and for its loader
  Common::WString loader = u"\\Windows\\system32\\winload.efi";
  Common::WString systemRoot = u"\\Windows";
};
/// "{00000001-…}" for the first entry, and so on.
Common::WString storeObjectName(std::size_t index);
/// With a boot manager on this device whose menu lists the entries, the first as its default, for 30 seconds.
std::string makeStore(const std::string& managerDevice, const std::vector<StoreEntry>& entries);

/// With a current control set and these values in MountedDevices.
std::string makeSystemHive(const std::map<Common::WString, std::string>& mountedDevices);

/// What reglookup reads in the hive, without the times.
std::string lookUp(const std::string& hive, const std::string& path = "/");
