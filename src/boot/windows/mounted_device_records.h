// The two forms in which a value of the key MountedDevices names a partition.
#pragma once

#include <boost/endian/buffers.hpp>
#include <optional>
#include <vector>

#include "common/guid.h"
#include "platform/windows/registry.h"

namespace kel {

/// A partition of an MBR disk.
struct reg_mounted_nt_signature_device_struct {
  boost::endian::little_uint32_buf_t signature;
  boost::endian::little_uint64_buf_t offset;  // in bytes
};
static_assert(sizeof(reg_mounted_nt_signature_device_struct) == 12);

/// A partition of a GPT, or a dynamic volume.
struct reg_mounted_guid_device_struct {
  static constexpr std::array<char, 8> dmioPrefix = {'D', 'M', 'I', 'O', ':', 'I', 'D', ':'};

  std::array<char, 8> prefix = dmioPrefix;  // with any other, the value is of another kind
  Common::Guid guid;
};
static_assert(sizeof(reg_mounted_guid_device_struct) == 24);

using RecordBytes = std::vector<char>;

RecordBytes makeNtSignatureRecord(std::uint32_t signature, std::uint64_t offset);
RecordBytes makeDmioRecord(const Common::Guid& guid);
std::optional<reg_mounted_nt_signature_device_struct> parseNtSignatureRecord(const RecordBytes& data);
std::optional<Common::Guid> parseDmioRecord(const RecordBytes& data);

// False for a value of another type or size.
bool readNtSignatureRecord(Fdisk::RegValue& value, reg_mounted_nt_signature_device_struct& record);
bool readGuidRecord(Fdisk::RegValue& value, reg_mounted_guid_device_struct& record);
// Both throw when the hive doesn't take it.
void writeNtSignatureRecord(Fdisk::RegValue& value, const reg_mounted_nt_signature_device_struct& record);
void writeGuidRecord(Fdisk::RegValue& value, const reg_mounted_guid_device_struct& record);

}  // namespace kel
