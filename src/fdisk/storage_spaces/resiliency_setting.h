// A way in which a storage pool can protect the data of its virtual disks.
#pragma once

#include "fdisk/storage_spaces/storage_object.h"

namespace Fdisk::StorageSpaces::Wmi {

struct ResiliencyValues {
  std::uint64_t interleave = 0;  // in bytes
  std::uint16_t numberOfColumns = 0;
  std::uint16_t numberOfDataCopies = 0;
  std::uint16_t physicalDiskRedundancy = 0;

  bool operator==(const ResiliencyValues&) const = default;
};

/// Of the properties whose names end so. Stops at the first that can't be read.
Common::Error readResiliencyValues(const StorageObjectImpl& object, const WString& ending, ResiliencyValues& values);
/// As parameters whose names end so. The columns only count where Windows doesn't choose their number.
void putResiliencyValues(WmiMethodParameters& parameters, const WString& ending, const ResiliencyValues& values,
                         bool autoNumberOfColumns);

class ResiliencySetting : public virtual StorageObject {
 public:
  virtual ResultWithText Name() const = 0;
  virtual ResultWithText Description() const = 0;
  virtual Common::Error Min(ResiliencyValues& values) const = 0;
  virtual Common::Error Default(ResiliencyValues& values) const = 0;
  virtual Common::Error Max(ResiliencyValues& values) const = 0;
  virtual ResultWithUInt32 ParityLayout() const = 0;
  virtual ResultWithBool RequestNoSinglePointOfFailure() const = 0;
  virtual Common::Error SetDefaults(const ResiliencyValues& values, bool autoNumberOfColumns) = 0;
};

class ResiliencySettingImpl final : public ResiliencySetting, public StorageObjectImpl {
 public:
  static constexpr const char16_t* className = u"MSFT_ResiliencySetting";

  ResiliencySettingImpl(std::shared_ptr<Services> services, InstancePtr instance)
      : StorageObjectImpl(std::move(services), std::move(instance), className) {}

  ResultWithText Name() const override { return getStringProperty(u"Name"); }
  ResultWithText Description() const override { return getStringProperty(u"Description"); }
  Common::Error Min(ResiliencyValues& values) const override { return readResiliencyValues(*this, u"Min", values); }
  Common::Error Default(ResiliencyValues& values) const override {
    return readResiliencyValues(*this, u"Default", values);
  }
  Common::Error Max(ResiliencyValues& values) const override { return readResiliencyValues(*this, u"Max", values); }
  ResultWithUInt32 ParityLayout() const override { return getUInt16Property(u"ParityLayout"); }
  ResultWithBool RequestNoSinglePointOfFailure() const override {
    return getBoolProperty(u"RequestNoSinglePointOfFailure");
  }
  Common::Error SetDefaults(const ResiliencyValues& values, bool autoNumberOfColumns) override;
};

}  // namespace Fdisk::StorageSpaces::Wmi
