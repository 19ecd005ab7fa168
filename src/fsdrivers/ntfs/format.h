// The structures of NTFS, which the driver shares with the resizer, and the way between them and bytes.
#pragma once

#include <span>
#include <vector>

#include "common/byte_view.h"
#include "fsdrivers/framework/errors.h"
#include "resizer/ntfs/bytes.h"

namespace ntfs {

namespace disk = resizer::Ntfs;
using disk::AttributeType;
using disk::FileName;
using disk::FileReference;
using disk::u16;
using disk::u32;
using disk::u64;
namespace FileFlag = disk::FileFlag;

using disk::alignment, disk::divideUp, disk::roundUp;
using disk::append, disk::joined, disk::pad;
using disk::Bytes, disk::bytesOf, disk::bytesOfText, disk::ByteSpan;
using disk::toMilliseconds, disk::toTicks;

/// Throws FileCorrupt past the end, as store() does.
template <class T>
T load(ByteSpan bytes, std::uint64_t offset = 0) {
  const std::optional<T> value = Common::ByteView(bytes).at<T>(offset);
  if (!value) throw FileCorrupt();
  return *value;
}

template <class T>
void store(std::span<std::byte> bytes, std::uint64_t offset, const T& value) {
  if (offset > bytes.size() || bytes.size() - offset < sizeof value) throw FileCorrupt();
  std::memcpy(&bytes[offset], &value, sizeof value);
}

/// Throws FileCorrupt unless all of it is there.
inline ByteSpan partOf(ByteSpan bytes, std::uint64_t offset, std::uint64_t size) {
  if (offset > bytes.size() || bytes.size() - offset < size) throw FileCorrupt();
  return bytes.subspan(offset, size);
}

inline Common::WString textOf(ByteSpan bytes) { return Common::ByteView(bytes).wideText(0, bytes.size() / 2); }

/// The name in a $FILE_NAME value.
inline ByteSpan nameBytesOf(ByteSpan fileName) {
  return partOf(fileName, sizeof(FileName), 2u * load<std::uint8_t>(fileName, offsetof(FileName, nameLength)));
}
inline Common::WString nameOf(ByteSpan fileName) { return textOf(nameBytesOf(fileName)); }
/// A $FILE_NAME value. Throws FileBadName for a name that is too long.
Bytes makeFileName(FileName fields, Common::WStringView name);

std::uint64_t ticksNow();

}  // namespace ntfs
