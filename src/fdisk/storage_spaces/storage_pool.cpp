/*
 * Tells whether and why a pool is read-only, and makes virtual disks in it through the property
 * and method calls of StorageObjectImpl.
 */
#include "fdisk/storage_spaces/storage_pool.h"

namespace Fdisk::StorageSpaces::Wmi {

ResultWithBool StoragePoolImpl::IsReadOnly(std::uint32_t* reason) const {
  ResultWithBool result = getBoolProperty(u"IsReadOnly");
  // Asked only of a pool that is known to be read-only. A failure to read the reason isn't
  // reported.
  if (result.value && reason) *reason = getUInt16Property(u"ReadOnlyReason").value;
  return result;
}

ErrorAndSharedRef<VirtualDisk> StoragePoolImpl::CreateVirtualDisk(const NewVirtualDisk& disk) {
  WmiMethodParameters parameters = {{u"FriendlyName", makeStringVariant(disk.friendlyName)},
                                    {u"ProvisioningType", makeInt32Variant(disk.provisioningType)},
                                    {u"ResiliencySettingName", makeStringVariant(disk.resiliencySettingName)},
                                    {u"OtherUsageDescription", makeStringVariant(disk.otherUsageDescription)},
                                    {u"AutoNumberOfColumns", makeBoolVariant(disk.autoNumberOfColumns)},
                                    {u"Size", makeDecimalStringVariant(disk.size)}};
  if (disk.disksToUse) parameters[u"PhysicalDisksToUse"] = makeInstanceArray(*disk.disksToUse);
  // The empty ending gives the plain property names, the same ones that VirtualDiskImpl reads
  // back.
  if (disk.resiliency) putResiliencyValues(parameters, {}, *disk.resiliency, disk.autoNumberOfColumns);
  const ErrorAnd<InstancePtr> output = callMethod(u"CreateVirtualDisk", parameters);
  // The output may be dereferenced only after this check.
  if (output.error.failed()) return {output.error};
  return {{}, takeCreated<VirtualDiskImpl>(*output.value, u"CreatedVirtualDisk")};
}

}  // namespace Fdisk::StorageSpaces::Wmi
