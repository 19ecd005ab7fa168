#include "fdisk/storage_spaces/physical_disk.h"

namespace Fdisk::StorageSpaces::Wmi {

Value makeInstanceArray(const PhysicalDiskList& disks) {
  Instances instances;
  for (const std::shared_ptr<PhysicalDisk>& disk : disks) {
    if (const auto* object = dynamic_cast<const StorageObjectImpl*>(disk.get()))
      instances.push_back(object->wmiObject());
  }
  return instances;
}

ResultWithBool contains(const ResultWithValueSet& set, std::int32_t value) {
  return {set.error, set.error.ok() && set.value.contains(value)};
}

CannotPoolReasonResult PhysicalDiskImpl::CannotPoolReason() const {
  ResultWithValueSet reasons = getUInt16ArrayProperty(u"CannotPoolReason");
  const bool isOther = reasons.value.contains(CannotPoolReasonResult::other);
  return {reasons.error, std::move(reasons.value),
          isOther ? getStringProperty(u"OtherCannotPoolReasonDescription").value : WString()};
}

}  // namespace Fdisk::StorageSpaces::Wmi
