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

Common::Error addPhysicalDisks(const StorageObjectImpl& object, const PhysicalDiskList& disks, std::uint16_t usage) {
  return object
      .callMethod(u"AddPhysicalDisk",
                  {{u"PhysicalDisks", makeInstanceArray(disks)}, {u"Usage", makeInt32Variant(usage)}})
      .error;
}

Common::Error removePhysicalDisks(const StorageObjectImpl& object, const PhysicalDiskList& disks) {
  return object.callMethod(u"RemovePhysicalDisk", {{u"PhysicalDisks", makeInstanceArray(disks)}}).error;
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
