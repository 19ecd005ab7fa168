#include "fdisk/storage_spaces/resiliency_setting.h"

namespace Fdisk::StorageSpaces::Wmi {

Common::Error readResiliencyValues(const StorageObjectImpl& object, const WString& ending, ResiliencyValues& values) {
  const ResultWithUInt64 interleave = object.getUInt64Property(u"Interleave" + ending);
  values.interleave = interleave.value;
  if (interleave.error.failed()) return interleave.error;
  const std::pair<const char16_t*, std::uint16_t*> others[] = {
      {u"NumberOfDataCopies", &values.numberOfDataCopies},
      {u"NumberOfColumns", &values.numberOfColumns},
      {u"PhysicalDiskRedundancy", &values.physicalDiskRedundancy}};
  for (const auto& [name, value] : others) {
    const ResultWithUInt32 read = object.getUInt16Property(name + ending);
    *value = static_cast<std::uint16_t>(read.value);
    if (read.error.failed()) return read.error;
  }
  return {};
}

void putResiliencyValues(WmiMethodParameters& parameters, const WString& ending, const ResiliencyValues& values,
                         bool autoNumberOfColumns) {
  parameters[u"Interleave" + ending] = makeDecimalStringVariant(values.interleave);
  parameters[u"NumberOfDataCopies" + ending] = makeInt32Variant(values.numberOfDataCopies);
  parameters[u"PhysicalDiskRedundancy" + ending] = makeInt32Variant(values.physicalDiskRedundancy);
  if (!autoNumberOfColumns) parameters[u"NumberOfColumns" + ending] = makeInt32Variant(values.numberOfColumns);
}

Common::Error ResiliencySettingImpl::SetDefaults(const ResiliencyValues& values, bool autoNumberOfColumns) {
  WmiMethodParameters parameters = {{u"AutoNumberOfColumns", makeBoolVariant(autoNumberOfColumns)}};
  putResiliencyValues(parameters, u"Default", values, autoNumberOfColumns);
  return callMethod(u"SetDefaults", parameters).error;
}

}  // namespace Fdisk::StorageSpaces::Wmi
