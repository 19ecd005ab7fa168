// A disk that lies in a storage pool.
#pragma once

#include "fdisk/storage_spaces/physical_disk.h"
#include "fdisk/storage_spaces/resiliency_setting.h"

namespace Fdisk::StorageSpaces::Wmi {

// What callers see of a virtual disk. Many members match those of StoragePool, but sizes and usage
// here are those of the one disk.
class VirtualDisk : public virtual StorageSpaceObject {
 public:
  virtual Common::Error SetFriendlyName(const WString& text) = 0;
  virtual UsageResult Usage() const = 0;
  virtual Common::Error SetUsage(std::uint16_t usage, const WString& otherDescription) = 0;
  virtual ResultWithUInt32 Access() const = 0;
  // Takes the same numbers that Access gives.
  virtual Common::Error SetAccess(std::uint16_t access) = 0;
  virtual ResultWithBool IsManualAttach() const = 0;
  virtual Common::Error SetManualAttach(bool isManual) = 0;
  virtual ResultWithBool IsDetached() const = 0;
  // Of use only when IsDetached says yes.
  virtual ResultWithUInt32 DetachedReason() const = 0;
  virtual ResultWithUInt64 Size() const = 0;  // in bytes
  virtual ResultWithUInt64 AllocatedSize() const = 0;
  // In bytes, counted on the disks of the pool, so copies and parity can make it larger than
  // AllocatedSize.
  virtual ResultWithUInt64 FootprintOnPool() const = 0;
  virtual ResultWithUInt64 LogicalSectorSize() const = 0;
  virtual ResultWithUInt64 PhysicalSectorSize() const = 0;
  virtual ResultWithUInt32 ProvisioningType() const = 0;
  virtual ResultWithText ResiliencySettingName() const = 0;
  // What this disk really has, whereas ResiliencySetting gives the limits and defaults for new
  // ones.
  virtual Common::Error GetResiliencyValues(ResiliencyValues& values) const = 0;
  virtual ResultWithUInt32 ParityLayout() const = 0;
  virtual ResultWithBool RequestNoSinglePointOfFailure() const = 0;
  virtual Common::Error PhysicalDisks(PhysicalDiskList& disks) const = 0;
  virtual Common::Error AddPhysicalDisk(const PhysicalDiskList& disks, std::uint16_t usage) = 0;
  virtual Common::Error RemovePhysicalDisk(const PhysicalDiskList& disks) = 0;
  virtual Common::Error Attach() = 0;
  virtual Common::Error Detach() = 0;
  virtual Common::Error Repair() = 0;
  // The new size in bytes, not the difference.
  virtual Common::Error Resize(std::uint64_t size) = 0;
};

// Each getter reads the stored instance and each change calls a method of the provider. The stored
// instance isn't renewed by a change: after Resize, Size still gives the old number until the disk
// is listed again.
class VirtualDiskImpl final : public VirtualDisk, public StorageSpaceObjectImpl {
 public:
  static constexpr const char16_t* className = u"MSFT_VirtualDisk";
  // Compared with values that getUInt16ArrayProperty has cut to 16 unsigned bits, so it matches
  // even if the provider's number arrives as -32766: 65536 - 32766 = 32770.
  static constexpr std::int32_t detached = 32770;  // of the operational status

  VirtualDiskImpl(std::shared_ptr<Services> services, InstancePtr instance)
      : StorageSpaceObjectImpl(std::move(services), std::move(instance), className) {}

  Common::Error SetFriendlyName(const WString& text) override {
    return callMethod(u"SetFriendlyName", {{u"FriendlyName", makeStringVariant(text)}}).error;
  }
  UsageResult Usage() const override { return readUsage(*this); }
  Common::Error SetUsage(std::uint16_t usage, const WString& otherDescription) override {
    return writeUsage(*this, usage, otherDescription);
  }
  ResultWithUInt32 Access() const override { return getUInt16Property(u"Access"); }
  Common::Error SetAccess(std::uint16_t access) override {
    // Access and manual attach are both changed through SetAttributes, each sent alone, so that
    // changing one doesn't touch the other.
    return callMethod(u"SetAttributes", {{u"Access", makeInt32Variant(access)}}).error;
  }
  ResultWithBool IsManualAttach() const override { return getBoolProperty(u"IsManualAttach"); }
  Common::Error SetManualAttach(bool isManual) override {
    return callMethod(u"SetAttributes", {{u"IsManualAttach", makeBoolVariant(isManual)}}).error;
  }
  // Worked out from the operational status, which can hold several numbers at once, so the disk
  // may be detached and have other states too.
  ResultWithBool IsDetached() const override { return contains(OperationalStatus(), detached); }
  ResultWithUInt32 DetachedReason() const override { return getUInt16Property(u"DetachedReason"); }
  ResultWithUInt64 Size() const override { return getUInt64Property(u"Size"); }
  ResultWithUInt64 AllocatedSize() const override { return getUInt64Property(u"AllocatedSize"); }
  ResultWithUInt64 FootprintOnPool() const override { return getUInt64Property(u"FootprintOnPool"); }
  ResultWithUInt64 LogicalSectorSize() const override { return getUInt64Property(u"LogicalSectorSize"); }
  ResultWithUInt64 PhysicalSectorSize() const override { return getUInt64Property(u"PhysicalSectorSize"); }
  ResultWithUInt32 ProvisioningType() const override { return getUInt16Property(u"ProvisioningType"); }
  ResultWithText ResiliencySettingName() const override { return getStringProperty(u"ResiliencySettingName"); }
  Common::Error GetResiliencyValues(ResiliencyValues& values) const override {
    // The empty ending reads the plain names, without the Min, Default or Max that a resiliency
    // setting puts after them.
    return readResiliencyValues(*this, {}, values);
  }
  ResultWithUInt32 ParityLayout() const override { return getUInt16Property(u"ParityLayout"); }
  ResultWithBool RequestNoSinglePointOfFailure() const override {
    return getBoolProperty(u"RequestNoSinglePointOfFailure");
  }
  Common::Error PhysicalDisks(PhysicalDiskList& disks) const override {
    // Goes by the links of this disk and not of its pool, so it can give fewer disks than
    // StoragePool::PhysicalDisks.
    return listAssociated<PhysicalDiskImpl>(PhysicalDiskImpl::className, disks);
  }
  Common::Error AddPhysicalDisk(const PhysicalDiskList& disks, std::uint16_t usage) override {
    // The same helper serves the pool. The object passed decides whether the disks are added to
    // the pool or to this virtual disk.
    return addPhysicalDisks(*this, disks, usage);
  }
  Common::Error RemovePhysicalDisk(const PhysicalDiskList& disks) override { return removePhysicalDisks(*this, disks); }
  // These three take no parameters, and any return value but 0 comes back as an error.
  Common::Error Attach() override { return callMethod(u"Attach").error; }
  Common::Error Detach() override { return callMethod(u"Detach").error; }
  Common::Error Repair() override { return callMethod(u"Repair").error; }
  Common::Error Resize(std::uint64_t size) override {
    // Sent as decimal text, as WMI expects for 64-bit numbers: 1 TiB goes as "1099511627776".
    return callMethod(u"Resize", {{u"Size", makeDecimalStringVariant(size)}}).error;
  }
};

}  // namespace Fdisk::StorageSpaces::Wmi
