/*
 * Builds a small object table out of the disk library's answers each time somebody connects. The
 * old objects go first, then a subsystem and a pool are added and linked, and each drive that
 * opens and describes itself is linked to both. The pool gets the sum of their sizes, and the base
 * class completes the connection.
 */
#include "platform/linux/storage_provider.h"

#include <tuple>

#include "platform/linux/voltrax.h"
#include "texts/storage_spaces.h"

using namespace Fdisk::StorageSpaces::Wmi;
using Common::fromUtf8;

namespace {

constexpr std::int32_t unknown = 0, unknownHealth = 5, otherReason = 1;

// WMI passes 64-bit integers as text, so sizes go into the properties as decimal strings.
WString decimal(std::uint64_t number) { return fromUtf8(std::to_string(number)); }

Properties propertiesOf(std::uint32_t number, const VxDriveInfo& info) {
  // One value serves as Size and AllocatedSize: 1000 sectors of 512 bytes give "512000" in both,
  // so no room appears free.
  const WString id = fromUtf8(info.path), size = decimal(info.sectorCount * info.sectorSize);
  return {{u"ObjectId", id},
          {u"UniqueId", info.identity ? decimal(info.identity) : id},
          {u"DeviceId", decimal(number)},
          {u"FriendlyName", fromUtf8(info.model)},
          {u"Description", {}},
          {u"Manufacturer", {}},
          {u"Model", fromUtf8(info.model)},
          {u"PhysicalLocation", id},
          {u"BusType", static_cast<std::int32_t>(info.bus)},
          {u"HealthStatus", unknownHealth},
          {u"OperationalStatus", Numbers{unknown}},
          {u"CanPool", false},
          {u"CannotPoolReason", Numbers{otherReason}},
          {u"OtherCannotPoolReasonDescription", WString(catalogueTexts[Text::noStorageSubsystem])},
          {u"Size", size},
          {u"AllocatedSize", size},
          {u"LogicalSectorSize", decimal(info.sectorSize)},
          {u"PhysicalSectorSize", decimal(info.physicalSectorSize)},
          {u"Usage", unknown},
          {u"SupportedUsages", Numbers{}}};
}

Properties commonProperties(const WString& name) {
  return {{u"ObjectId", name},
          {u"UniqueId", name},
          {u"FriendlyName", name},
          {u"HealthStatus", unknownHealth},
          {u"OperationalStatus", Numbers{unknown}}};
}

}  // namespace

Fdisk::ServiceAnswer<std::shared_ptr<Services>> StorageProvider::connectServer(const WString& path,
                                                                               const Login& login) {
  while (!objects().empty()) remove(TableObject(*objects().back()));
  const TableObjectPtr subsystem = add(u"MSFT_StorageSubSystem", commonProperties(u"Storage"));
  const TableObjectPtr pool = add(u"MSFT_StoragePool", commonProperties(u"Primordial"));
  link(*subsystem, *pool);
  pool->properties.insert({{u"IsPrimordial", true}, {u"IsReadOnly", false}, {u"Usage", unknown}});

  std::uint64_t size = 0;
  std::uint32_t count = 0;
  // Without a count the pool stays empty, but the connection still succeeds.
  if (vxGetDrives(count).failed()) count = 0;
  for (std::uint32_t number = 1; number <= count; ++number) {
    VxDriveHandle drive;
    VxDriveInfo info;
    // A drive that fails here is left out and adds nothing to the pool's size. The others keep
    // their library numbers as DeviceId, so those may have gaps.
    if (vxOpenDrive(number, drive).failed() || vxGetDriveInfo(*drive, info).failed()) continue;
    const TableObjectPtr disk = add(u"MSFT_PhysicalDisk", propertiesOf(number, info));
    link(*subsystem, *disk);
    link(*pool, *disk);
    size += info.sectorCount * info.sectorSize;
    std::ignore = vxClose(drive);
  }
  // The sum is known only after the loop: disks of 1000 and 3000 sectors of 512 bytes give
  // 2048000.
  pool->properties.insert({{u"Size", decimal(size)}, {u"AllocatedSize", decimal(size)}});
  return ObjectTable::connectServer(path, login);
}
