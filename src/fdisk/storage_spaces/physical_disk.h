// A disk as storage pools see it.
#pragma once

#include "fdisk/storage_spaces/storage_object.h"

namespace Fdisk::StorageSpaces::Wmi {

struct CannotPoolReasonResult {
  static constexpr std::int32_t other = 1;

  Common::Error error;
  std::set<std::int32_t> reasons;
  WString otherReasonDescription;
};

class PhysicalDisk : public virtual StorageSpaceObject {
 public:
  virtual ResultWithText DeviceId() const = 0;
  virtual ResultWithUInt32 BusType() const = 0;
  virtual ResultWithText PhysicalLocation() const = 0;
  /// Whether it may join a pool.
  virtual ResultWithBool CanPool() const = 0;
  virtual CannotPoolReasonResult CannotPoolReason() const = 0;
  virtual ResultWithUInt64 Size() const = 0;  // in bytes
  virtual ResultWithUInt64 AllocatedSize() const = 0;
  virtual ResultWithUInt64 LogicalSectorSize() const = 0;
  virtual ResultWithText Manufacturer() const = 0;
  virtual ResultWithText Model() const = 0;
  virtual ResultWithUInt32 Usage() const = 0;
  virtual Common::Error SetUsage(std::uint16_t usage) = 0;
  virtual ResultWithValueSet SupportedUsages() const = 0;
  virtual ResultWithBool IsUsageSupported(std::int32_t usage) const = 0;
  virtual ResultWithText Description() const = 0;
  virtual Common::Error SetDescription(const WString& text) = 0;
  virtual Common::Error SetFriendlyName(const WString& text) = 0;
  /// Lets its lamp blink.
  virtual Common::Error Maintenance(bool enableIndication) = 0;
  virtual Common::Error Reset() = 0;
};

using PhysicalDiskList = std::vector<std::shared_ptr<PhysicalDisk>>;

/// For a parameter, in the order of the list.
Value makeInstanceArray(const PhysicalDiskList& disks);
/// To a pool, or from there to a virtual disk.
Common::Error addPhysicalDisks(const StorageObjectImpl& object, const PhysicalDiskList& disks, std::uint16_t usage);
Common::Error removePhysicalDisks(const StorageObjectImpl& object, const PhysicalDiskList& disks);

/// Whether the set has the value. An error stays one.
ResultWithBool contains(const ResultWithValueSet& set, std::int32_t value);

class PhysicalDiskImpl final : public PhysicalDisk, public StorageSpaceObjectImpl {
 public:
  static constexpr const char16_t* className = u"MSFT_PhysicalDisk";

  PhysicalDiskImpl(std::shared_ptr<Services> services, InstancePtr instance)
      : StorageSpaceObjectImpl(std::move(services), std::move(instance), className) {}

  ResultWithText DeviceId() const override { return getStringProperty(u"DeviceId"); }
  ResultWithUInt32 BusType() const override { return getUInt16Property(u"BusType"); }
  ResultWithText PhysicalLocation() const override { return getStringProperty(u"PhysicalLocation"); }
  ResultWithBool CanPool() const override { return getBoolProperty(u"CanPool"); }
  CannotPoolReasonResult CannotPoolReason() const override;
  ResultWithUInt64 Size() const override { return getUInt64Property(u"Size"); }
  ResultWithUInt64 AllocatedSize() const override { return getUInt64Property(u"AllocatedSize"); }
  ResultWithUInt64 LogicalSectorSize() const override { return getUInt64Property(u"LogicalSectorSize"); }
  ResultWithText Manufacturer() const override { return getStringProperty(u"Manufacturer"); }
  ResultWithText Model() const override { return getStringProperty(u"Model"); }
  ResultWithUInt32 Usage() const override { return getUInt16Property(u"Usage"); }
  Common::Error SetUsage(std::uint16_t usage) override {
    return callMethod(u"SetUsage", {{u"Usage", makeInt32Variant(usage)}}).error;
  }
  ResultWithValueSet SupportedUsages() const override { return getUInt16ArrayProperty(u"SupportedUsages"); }
  ResultWithBool IsUsageSupported(std::int32_t usage) const override { return contains(SupportedUsages(), usage); }
  ResultWithText Description() const override { return getStringProperty(u"Description"); }
  Common::Error SetDescription(const WString& text) override {
    return callMethod(u"SetDescription", {{u"Description", makeStringVariant(text)}}).error;
  }
  Common::Error SetFriendlyName(const WString& text) override {
    return callMethod(u"SetFriendlyName", {{u"FriendlyName", makeStringVariant(text)}}).error;
  }
  Common::Error Maintenance(bool enableIndication) override {
    return callMethod(u"Maintenance", {{u"EnableIndication", makeBoolVariant(enableIndication)}}).error;
  }
  Common::Error Reset() override { return callMethod(u"Reset").error; }
};

}  // namespace Fdisk::StorageSpaces::Wmi
