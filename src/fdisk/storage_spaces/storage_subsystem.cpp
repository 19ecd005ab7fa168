/*
 * Connects to the storage provider and wraps the first storage subsystem it finds, from which
 * pools and disks are then listed and new pools made. The connection is shared by all objects made
 * from the subsystem, as each wrapper passes it on. Failures arrive here partly as returned errors
 * and partly as thrown ones, but callers of these methods get them as returned errors.
 */
#include "fdisk/storage_spaces/storage_subsystem.h"

#include "fdisk/storage_spaces/errors.h"
#include "texts/storage_spaces.h"

namespace Fdisk::StorageSpaces::Wmi {

ErrorAndSharedRef<StorageSubsystem> StorageSubsystem::create() {
  // Must come before the connection. Only a negative result is a failure, so a positive one goes
  // on.
  if (const ServiceResult result = broker().initialize(); result < 0) {
    return {Common::ErrorRecord::create(ErrorCode::wmiNotInitialized).addHResult(result)};
  }
  const auto connection = connectWmi({.space = u"Root\\Microsoft\\Windows\\Storage"});
  if (connection.error.failed()) return {connection.error};
  // Binding to the class and walking through its instances report failure by throwing.
  try {
    const WmiClassBinding binding(connection.value, StorageSubsystemImpl::className);
    // Only the first instance is used, even if the provider has more.
    if (InstancePtr first = binding.enumerateInstances().next()) {
      return {{}, std::make_shared<StorageSubsystemImpl>(connection.value, std::move(first))};
    }
  } catch (const Common::Error& error) {
    return {error};
  }
  // Reached when the query worked but found nothing, so a result without an error always holds a
  // subsystem.
  return {
      Common::ErrorRecord::createWide(ErrorCode::storagePropertyUnreadable, catalogueTexts[Text::noStorageSubsystem])};
}

Common::Error StorageSubsystemImpl::StoragePools(std::vector<std::shared_ptr<StoragePool>>& pools) const {
  // Listed apart first, because IsPrimordial exists only on the implementation and not on
  // StoragePool.
  std::vector<std::shared_ptr<StoragePoolImpl>> all;
  const Common::Error error = listAssociated<StoragePoolImpl>(StoragePoolImpl::className, all);
  for (const std::shared_ptr<StoragePoolImpl>& pool : all) {
    const ResultWithBool isPrimordial = pool->IsPrimordial();
    // A pool that can't tell whether it is primordial is left out too, without an error.
    if (isPrimordial.error.ok() && !isPrimordial.value) pools.push_back(pool);
  }
  // Pools found before a failure have already been handed over, so the list may have grown even
  // when this is an error.
  return error;
}

Common::Error StorageSubsystemImpl::PoolablePhysicalDisks(PhysicalDiskList& disks) const {
  PhysicalDiskList all;
  const Common::Error error = PhysicalDisks(all);
  // Unlike StoragePools, this hands over nothing when the listing breaks off.
  if (error.failed()) return error;
  for (const std::shared_ptr<PhysicalDisk>& disk : all) {
    if (disk->CanPool().value) disks.push_back(disk);
  }
  return {};
}

ErrorAndSharedRef<StoragePool> StorageSubsystemImpl::CreateStoragePool(const WString& friendlyName,
                                                                       const WString& otherUsageDescription,
                                                                       const PhysicalDiskList& disks,
                                                                       std::uint64_t defaultLogicalSectorSize) {
  const ErrorAnd<InstancePtr> output = callMethod(
      u"CreateStoragePool", {{u"FriendlyName", makeStringVariant(friendlyName)},
                             {u"OtherUsageDescription", makeStringVariant(otherUsageDescription)},
                             {u"PhysicalDisks", makeInstanceArray(disks)},
                             {u"LogicalSectorSizeDefault", makeDecimalStringVariant(defaultLogicalSectorSize)}});
  if (output.error.failed()) return {output.error};
  // The pool may be null without an error, when the method succeeded but its output doesn't hold
  // the new object.
  return {{}, takeCreated<StoragePoolImpl>(*output.value, u"CreatedStoragePool")};
}

}  // namespace Fdisk::StorageSpaces::Wmi
