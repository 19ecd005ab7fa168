#include "boot/menus/bcd_device.h"

#include <boost/endian/buffers.hpp>

#include "boot/boot_errors.h"
#include "common/byte_view.h"

namespace kel {
namespace {

using boost::endian::little_uint32_buf_t;
using boost::endian::little_uint64_buf_t;
using Common::ByteView;
using Common::Error;
using Location = nt_boot_device_location;
using Identifier = std::array<std::byte, 16>;

struct DeviceHeader {
  Identifier options;  // the GUID of an object with further settings
  little_uint64_buf_t kind;
  little_uint64_buf_t size;  // of all the data but the options
};
static_assert(sizeof(DeviceHeader) == 32);

struct PartitionDevice {
  DeviceHeader header;
  Identifier partition;  // its GUID, its first byte on the disk, or its number
  little_uint64_buf_t style;
  Identifier disk;  // its GUID or its signature
  Identifier unused;
};
static_assert(sizeof(PartitionDevice) == 88);

/// Where a device describes the partition that it lies on.
constexpr std::size_t nestedInWrapped = 52, nestedInLocate = 102;

ByteView viewOf(const DeviceData& data) { return {data.data(), data.size()}; }

std::optional<std::uint64_t> kindOf(const DeviceData& data) {
  const auto header = viewOf(data).at<DeviceHeader>(0);
  if (!header || header->size.value() != data.size() - sizeof header->options) return std::nullopt;
  return header->kind.value();
}

/// Nothing for a device that can't name a partition. The data may be too short to hold it there.
std::optional<std::size_t> findPartitionDevice(const DeviceData& data) {
  switch (kindOf(data).value_or(DeviceKind::boot)) {
    case DeviceKind::partition:
    case DeviceKind::legacyPartition:
      return 0;
    case DeviceKind::wrapped:
      return nestedInWrapped;
    case DeviceKind::locate:
      return nestedInLocate;
    default:
      return std::nullopt;
  }
}

Error readPartitionDevice(const DeviceData& data, std::size_t& place, PartitionDevice& out) {
  const auto found = findPartitionDevice(data);
  if (!found) return bootError(BootError::deviceHoldsNoPlace);
  const auto device = viewOf(data).at<PartitionDevice>(*found);
  if (!device) return bootError(BootError::deviceDamaged);
  const std::uint64_t kind = device->header.kind.value(), style = device->style.value();
  const bool isWhole = *found == 0 || device->header.size.value() == sizeof *device - sizeof(Identifier);
  if (!isWhole || (kind != DeviceKind::partition && kind != DeviceKind::legacyPartition)) {
    return bootError(BootError::deviceHoldsNoPlace);
  }
  if (style != DeviceStyle::mbr && style != DeviceStyle::gpt) return bootError(BootError::deviceDamaged);
  place = *found;
  out = *device;
  return {};
}

template <class T>
T get(const Identifier& field) {
  return *ByteView(field).at<T>(0);
}

template <class T>
void put(Identifier& field, const T& value) {
  std::memcpy(field.data(), &value, sizeof value);
}

Error encodePartition(PartitionDevice& device, const Location& location) {
  const bool hasGuids = location.diskGuid || location.partitionGuid;
  const bool isMbr = device.style.value() == DeviceStyle::mbr;
  if (device.header.kind.value() == DeviceKind::legacyPartition) {
    if (!isMbr) return bootError(BootError::fieldOfOtherStyle);
    if (location.biosNumber || location.startSector || hasGuids) return bootError(BootError::fieldNotInDevice);
  } else {
    if (isMbr ? hasGuids : location.diskSignature || location.startSector)
      return bootError(BootError::fieldOfOtherStyle);
    if (location.biosNumber || location.partitionNumber) return bootError(BootError::fieldNotInDevice);
  }
  if (location.diskSignature) put(device.disk, little_uint32_buf_t(*location.diskSignature));
  if (location.diskGuid) put(device.disk, *location.diskGuid);
  if (location.partitionNumber) put(device.partition, little_uint32_buf_t(*location.partitionNumber));
  if (location.startSector) put(device.partition, little_uint64_buf_t(*location.startSector * Location::sectorSize));
  if (location.partitionGuid) put(device.partition, *location.partitionGuid);
  return {};
}

DeviceData makeEmpty(std::uint64_t kind, std::uint64_t style) {
  PartitionDevice device{};
  device.header.kind = kind;
  device.header.size = sizeof device - sizeof device.header.options;
  device.style = style;
  DeviceData data(sizeof device);
  std::memcpy(data.data(), &device, sizeof device);
  return data;
}

}  // namespace

bool isValidDevice(const DeviceData& data) { return kindOf(data).has_value(); }

DeviceClass classifyDevice(const DeviceData& data) {
  const auto kind = kindOf(data);
  const bool isLong = data.size() >= nestedInLocate + sizeof(PartitionDevice);
  return {.isBoot = kind == DeviceKind::boot,
          .isShortLocate = kind == DeviceKind::locate && !isLong,
          .isWrapped = kind == DeviceKind::wrapped,
          .isLongLocate = kind == DeviceKind::locate && isLong};
}

Location decodeDevice(const DeviceData& data) {
  std::size_t place = 0;
  PartitionDevice device{};
  if (readPartitionDevice(data, place, device).failed()) return {};
  const bool isLegacy = device.header.kind.value() == DeviceKind::legacyPartition;
  if (device.style.value() == DeviceStyle::gpt) {
    if (isLegacy) return {};
    return {.diskGuid = get<Common::Guid>(device.disk), .partitionGuid = get<Common::Guid>(device.partition)};
  }
  Location location{.diskSignature = get<little_uint32_buf_t>(device.disk).value()};
  if (isLegacy) {
    location.partitionNumber = get<little_uint32_buf_t>(device.partition).value();
  } else {
    location.startSector = get<little_uint64_buf_t>(device.partition).value() / Location::sectorSize;
  }
  return location;
}

Error encodeDevice(DeviceData& data, const Location& location) {
  if (location.isEmpty()) return {};
  std::size_t place = 0;
  PartitionDevice device{};
  Error error = readPartitionDevice(data, place, device);
  if (error.ok()) error = encodePartition(device, location);
  if (error.ok()) std::memcpy(data.data() + place, &device, sizeof device);
  return error;
}

void resetPartitionDevice(DeviceData& data, std::uint64_t style) {
  const DeviceData empty = makeEmpty(DeviceKind::partition, style);
  const std::size_t place = findPartitionDevice(data).value_or(0);
  if (place == 0 || data.size() < place + empty.size()) {
    data = empty;
  } else {
    // Where a nested device would have its options, the outer one has fields of its own.
    std::copy(empty.begin() + sizeof(Identifier), empty.end(), data.data() + place + sizeof(Identifier));
  }
}

Common::WString decodeWrappedFile(const DeviceData& data) {
  if (kindOf(data) != DeviceKind::wrapped) return {};
  const Common::WString path = viewOf(data).wideText(nestedInWrapped + sizeof(PartitionDevice), data.size());
  return path.substr(0, path.find(u'\0'));
}

Error makeEmptyPartitionDevice(std::uint64_t kind, std::uint64_t style, DeviceData& out) {
  if (kind != DeviceKind::partition && kind != DeviceKind::legacyPartition) {
    return bootError(BootError::deviceHoldsNoPlace);
  }
  out = makeEmpty(kind, style);
  return {};
}

}  // namespace kel
