// All storage pools of the computer, and the disks for them.
#pragma once

#include "fdisk/storage_spaces/storage_pool.h"

namespace Fdisk::StorageSpaces::Wmi {

// The way in to all other objects. It holds no lists of its own: each call asks the provider
// again.
class StorageSubsystem : public virtual StorageSpaceObject {
 public:
  /// Everything else is reached from here, on the thread that called it.
  static ErrorAndSharedRef<StorageSubsystem> create();

  // The lists are appended to.
  virtual Common::Error StoragePools(std::vector<std::shared_ptr<StoragePool>>& pools) const = 0;
  virtual Common::Error PhysicalDisks(PhysicalDiskList& disks) const = 0;
  // Those of PhysicalDisks that say they can join a pool.
  virtual Common::Error PoolablePhysicalDisks(PhysicalDiskList& disks) const = 0;
  // The disks should come from PoolablePhysicalDisks. The sector size is in bytes, and the new
  // pool may be null even without an error.
  virtual ErrorAndSharedRef<StoragePool> CreateStoragePool(const WString& friendlyName,
                                                           const WString& otherUsageDescription,
                                                           const PhysicalDiskList& disks,
                                                           std::uint64_t defaultLogicalSectorSize) = 0;
  // Takes only pools, where the method of the same name in StoragePool takes any object.
  virtual Common::Error DeleteObject(const std::shared_ptr<StoragePool>& pool) = 0;
};

// StoragePools and PoolablePhysicalDisks filter what the provider lists, while PhysicalDisks gives
// it whole.
class StorageSubsystemImpl final : public StorageSubsystem, public StorageSpaceObjectImpl {
 public:
  static constexpr const char16_t* className = u"MSFT_StorageSubSystem";

  // Called by create with the connection and the instance it found. Both are moved into the base,
  // which keeps them as long as the object lives.
  StorageSubsystemImpl(std::shared_ptr<Services> services, InstancePtr instance)
      : StorageSpaceObjectImpl(std::move(services), std::move(instance), className) {}

  Common::Error StoragePools(std::vector<std::shared_ptr<StoragePool>>& pools) const override;
  Common::Error PhysicalDisks(PhysicalDiskList& disks) const override {
    return listAssociated<PhysicalDiskImpl>(PhysicalDiskImpl::className, disks);
  }
  Common::Error PoolablePhysicalDisks(PhysicalDiskList& disks) const override;
  ErrorAndSharedRef<StoragePool> CreateStoragePool(const WString& friendlyName, const WString& otherUsageDescription,
                                                   const PhysicalDiskList& disks,
                                                   std::uint64_t defaultLogicalSectorSize) override;
  // Calls the method on the pool, not on the subsystem. The caller's pointer stays valid
  // afterwards, but the pool it stands for is gone.
  Common::Error DeleteObject(const std::shared_ptr<StoragePool>& pool) override { return deleteStorageObject(pool); }
};

}  // namespace Fdisk::StorageSpaces::Wmi
