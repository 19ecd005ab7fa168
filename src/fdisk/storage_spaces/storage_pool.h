// Disks that Windows uses together, and the virtual disks on them.
#pragma once

#include "fdisk/storage_spaces/virtual_disk.h"

namespace Fdisk::StorageSpaces::Wmi {

// What CreateVirtualDisk sends to the pool. Nothing is checked here, so a value that doesn't suit
// the pool is left to the provider to refuse.
struct NewVirtualDisk {
  WString friendlyName;
  // Sent as it is. IsProvisioningTypeSupported can tell beforehand whether the pool takes it.
  std::uint16_t provisioningType = 0;
  WString resiliencySettingName;
  std::uint64_t size = 0;  // in bytes
  WString otherUsageDescription;
  // Both pointers only borrow: what they point to must live until CreateVirtualDisk returns.
  const PhysicalDiskList* disksToUse = nullptr;  // else the pool chooses
  const ResiliencyValues* resiliency = nullptr;  // else those of the setting
  // While this is true, the number of columns in resiliency doesn't count. Set it to false to ask
  // for a certain number.
  bool autoNumberOfColumns = true;
};

// What callers see of a pool. Reads give a value with an error beside it, and changes give just
// the error, so check it before using the value.
class StoragePool : public virtual StorageSpaceObject {
 public:
  virtual Common::Error SetFriendlyName(const WString& text) = 0;
  virtual UsageResult Usage() const = 0;
  // The description matters only when usage is UsageResult::other.
  virtual Common::Error SetUsage(std::uint16_t usage, const WString& otherDescription) = 0;
  /// The reason is left alone when the pool can be written.
  virtual ResultWithBool IsReadOnly(std::uint32_t* reason = nullptr) const = 0;
  virtual Common::Error SetReadOnly(bool isReadOnly) = 0;
  // The lists are appended to.
  virtual Common::Error PhysicalDisks(PhysicalDiskList& disks) const = 0;
  virtual Common::Error VirtualDisks(std::vector<std::shared_ptr<VirtualDisk>>& disks) const = 0;
  virtual ResultWithUInt64 Size() const = 0;  // in bytes
  // In bytes too, like the sector sizes below.
  virtual ResultWithUInt64 AllocatedSize() const = 0;
  virtual ResultWithUInt64 LogicalSectorSize() const = 0;
  virtual ResultWithUInt64 PhysicalSectorSize() const = 0;
  virtual Common::Error ResiliencySettings(std::vector<std::shared_ptr<ResiliencySetting>>& settings) const = 0;
  virtual ResultWithValueSet SupportedProvisioningTypes() const = 0;
  // Takes the same numbers as NewVirtualDisk::provisioningType.
  virtual ResultWithBool IsProvisioningTypeSupported(std::int32_t type) const = 0;
  virtual Common::Error AddPhysicalDisk(const PhysicalDiskList& disks, std::uint16_t usage) = 0;
  virtual Common::Error RemovePhysicalDisk(const PhysicalDiskList& disks) = 0;
  /// Null without an error: the disk was made, but isn't told.
  virtual ErrorAndSharedRef<VirtualDisk> CreateVirtualDisk(const NewVirtualDisk& disk) = 0;
  // Works for a virtual disk as well as for other objects, and a null pointer gives an error.
  virtual Common::Error DeleteObject(const std::shared_ptr<StorageObject>& object) = 0;
};

// Does the work by naming properties and methods of the provider's class. The names are matched at
// run time, so a misspelt one shows up only as an error there.
class StoragePoolImpl final : public StoragePool, public StorageSpaceObjectImpl {
 public:
  // Used in two ways: to bind to the class for method calls, and as the class to look for when the
  // subsystem lists its pools.
  static constexpr const char16_t* className = u"MSFT_StoragePool";

  StoragePoolImpl(std::shared_ptr<Services> services, InstancePtr instance)
      : StorageSpaceObjectImpl(std::move(services), std::move(instance), className) {}

  /// Of the disks that are in no pool.
  ResultWithBool IsPrimordial() const { return getBoolProperty(u"IsPrimordial"); }

  Common::Error SetFriendlyName(const WString& text) override {
    return callMethod(u"SetFriendlyName", {{u"FriendlyName", makeStringVariant(text)}}).error;
  }
  UsageResult Usage() const override { return readUsage(*this); }
  Common::Error SetUsage(std::uint16_t usage, const WString& otherDescription) override {
    // Shared with VirtualDiskImpl, as both classes have the same SetUsage method.
    return writeUsage(*this, usage, otherDescription);
  }
  ResultWithBool IsReadOnly(std::uint32_t* reason) const override;
  Common::Error SetReadOnly(bool isReadOnly) override {
    // Sends just this one attribute. The object keeps the properties it was fetched with, so
    // IsReadOnly goes on giving the old answer until the pool is listed anew.
    return callMethod(u"SetAttributes", {{u"IsReadOnly", makeBoolVariant(isReadOnly)}}).error;
  }
  Common::Error PhysicalDisks(PhysicalDiskList& disks) const override {
    // Makes a new wrapper for each disk on every call, so two calls give different pointers for
    // the same disk. Compare by ObjectId, not by pointer.
    return listAssociated<PhysicalDiskImpl>(PhysicalDiskImpl::className, disks);
  }
  Common::Error VirtualDisks(std::vector<std::shared_ptr<VirtualDisk>>& disks) const override {
    return listAssociated<VirtualDiskImpl>(VirtualDiskImpl::className, disks);
  }
  ResultWithUInt64 Size() const override { return getUInt64Property(u"Size"); }
  ResultWithUInt64 AllocatedSize() const override { return getUInt64Property(u"AllocatedSize"); }
  ResultWithUInt64 LogicalSectorSize() const override { return getUInt64Property(u"LogicalSectorSize"); }
  ResultWithUInt64 PhysicalSectorSize() const override { return getUInt64Property(u"PhysicalSectorSize"); }
  Common::Error ResiliencySettings(std::vector<std::shared_ptr<ResiliencySetting>>& settings) const override {
    // The settings that belong to this pool. Their names are what
    // NewVirtualDisk::resiliencySettingName refers to.
    return listAssociated<ResiliencySettingImpl>(ResiliencySettingImpl::className, settings);
  }
  ResultWithValueSet SupportedProvisioningTypes() const override {
    // A pool without a value here gives an empty set and no error.
    return getUInt16ArrayProperty(u"SupportedProvisioningTypes");
  }
  ResultWithBool IsProvisioningTypeSupported(std::int32_t type) const override {
    // Builds the whole set again for each question. To test several types, take
    // SupportedProvisioningTypes once.
    return contains(SupportedProvisioningTypes(), type);
  }
  Common::Error AddPhysicalDisk(const PhysicalDiskList& disks, std::uint16_t usage) override {
    return addPhysicalDisks(*this, disks, usage);
  }
  Common::Error RemovePhysicalDisk(const PhysicalDiskList& disks) override { return removePhysicalDisks(*this, disks); }
  ErrorAndSharedRef<VirtualDisk> CreateVirtualDisk(const NewVirtualDisk& disk) override;
  Common::Error DeleteObject(const std::shared_ptr<StorageObject>& object) override {
    // The pool takes no part in this: the object's own DeleteObject method is called, and whether
    // it lies in this pool isn't checked.
    return deleteStorageObject(object);
  }
};

}  // namespace Fdisk::StorageSpaces::Wmi
