// Which partition had which drive letter and volume name in a Windows: its key MountedDevices, read into a table.
#pragma once

#include "boot/views/views.h"
#include "boot/windows/mounted_device_records.h"

namespace kel {

struct MountedDevice {
  Common::WString name;
  RecordBytes data;
};
using MountedDevicesTable = std::vector<MountedDevice>;

/// Which of a partition's names is preferred.
enum class MountName : std::uint32_t { any, driveLetter, volumeName, volumeId };

/// The binary values, in the key's order, from the root of a SYSTEM hive. Empty when it has none.
MountedDevicesTable loadMountedDevices(Fdisk::RegKey& system);
/// The same for the Windows in this folder of a volume. Fails when its hive can't be read.
[[nodiscard]] Common::Error readMountedDevices(i_dir& root, const Common::WString& systemRoot,
                                               MountedDevicesTable& out);

// Null when nothing is found.
const MountedDevice* findMountedDeviceByName(const MountedDevicesTable& table, Common::WStringView name);
/// The first with this data and a name of the preferred kind, else the last with a name of any known kind.
const MountedDevice* findMountedDeviceByData(const MountedDevicesTable& table, const RecordBytes& data, MountName mode);
const MountedDevice* findMountedDeviceBySignature(const MountedDevicesTable& table, std::uint32_t signature,
                                                  std::uint64_t offset, MountName mode);
const MountedDevice* findMountedDeviceByGuid(const MountedDevicesTable& table, const Common::Guid& guid,
                                             MountName mode);

/// "C:\" or "\\?\Volume{…}\"; empty when the entry tells neither.
Common::WString mountPointText(const MountedDevice& entry, MountName mode);
/// A partition with a GUID has a volume path even when the table doesn't know it.
Common::WString mountPointOfPartition(const MountedDevicesTable& table, const partition_info& partition,
                                      MountName mode);

Common::WString driveRootPath(char16_t letter);
Common::WString volumeGuidPath(const Common::Guid& guid);

/// "\DosDevices\C:"; the letter in upper case.
std::optional<char16_t> parseDosDeviceName(Common::WStringView name);
/// "\??\Volume{…}"
std::optional<Common::Guid> parseVolumeName(Common::WStringView name);
/// "#{…}"
std::optional<Common::Guid> parseVolumeIdName(Common::WStringView name);
/// The GUID that fills the text from the start on.
std::optional<Common::Guid> parseGuidText(Common::WStringView text, std::size_t start, bool hasBraces);
Common::WString makeVolumeName(const Common::Guid& guid);
/// For a GUID of zeros it draws a new one.
Common::WString makeVolumeIdName(Common::Guid guid);

}  // namespace kel
