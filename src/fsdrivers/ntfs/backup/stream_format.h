// The streams of a backup as Windows' BackupRead writes them, so that Windows can restore them too.
#pragma once

#include "fsdrivers/framework/backup_object.h"
#include "fsdrivers/ntfs/format.h"

namespace ntfs {

using RecordKind = FileSystemDriver::BackupRecordKind;

namespace StreamId {
inline constexpr std::uint32_t data = Win32StreamHeader::data, sparseBlock = Win32StreamHeader::sparseBlock;
inline constexpr std::uint32_t security = 3, namedData = 4, objectId = 7, reparseData = 8;
}  // namespace StreamId

namespace StreamFlag {
inline constexpr std::uint32_t holdsSecurity = 0x2, sparse = 0x8;
}  // namespace StreamFlag

/// A stream is called ":NAME:$DATA".
inline constexpr Common::WStringView streamNameEnd = u":$DATA";
inline Common::WString fullStreamName(const Common::WString& name) {
  return u':' + name + Common::WString(streamNameEnd);
}

/// With the name.
inline Bytes streamHeader(std::uint32_t id, std::uint32_t flags, std::uint64_t size, Common::WStringView name = {}) {
  const Win32StreamHeader header{u32(id), u32(flags), u64(size), u32(static_cast<std::uint32_t>(2 * name.size()))};
  return joined({bytesOf(header), bytesOfText(name)});
}

}  // namespace ntfs
