// The structures of NTFS, which the driver shares with the resizer, and the way between them and bytes.
#pragma once

#include <span>
#include <vector>

#include "common/byte_view.h"
#include "fsdrivers/framework/errors.h"
#include "resizer/ntfs/layout.h"

namespace ntfs {

namespace disk = resizer::Ntfs;
using disk::AttributeType;
using disk::FileName;
using disk::FileReference;
using disk::u16;
using disk::u32;
using disk::u64;
namespace FileFlag = disk::FileFlag;

using Bytes = std::vector<std::byte>;
using ByteSpan = std::span<const std::byte>;

template <class T>
ByteSpan bytesOf(const T& value) {
  static_assert(std::has_unique_object_representations_v<T>);
  return std::as_bytes(std::span(&value, 1));
}
inline ByteSpan bytesOfText(Common::WStringView text) { return std::as_bytes(std::span(text)); }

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

/// Out of line: gcc 12 sees overflows that aren't there where it knows both sizes.
void append(Bytes& bytes, ByteSpan more);
Bytes joined(std::initializer_list<ByteSpan> parts);

constexpr std::uint64_t divideUp(std::uint64_t value, std::uint64_t unit) { return value / unit + (value % unit != 0); }
constexpr std::uint64_t roundUp(std::uint64_t value, std::uint64_t unit) { return divideUp(value, unit) * unit; }

/// Attributes, entries of their list and entries of an index all begin at multiples of this.
constexpr std::size_t alignment = 8;
inline void pad(Bytes& bytes) { bytes.resize(roundUp(bytes.size(), alignment)); }

/// The name in a $FILE_NAME value.
inline ByteSpan nameBytesOf(ByteSpan fileName) {
  return partOf(fileName, sizeof(FileName), 2u * load<std::uint8_t>(fileName, offsetof(FileName, nameLength)));
}
inline Common::WString nameOf(ByteSpan fileName) { return textOf(nameBytesOf(fileName)); }
/// A $FILE_NAME value. Throws FileBadName for a name that is too long.
Bytes makeFileName(FileName fields, Common::WStringView name);

// Between NTFS's times and milliseconds since 1970. Earlier times wrap, both ways.
constexpr std::uint64_t ticksPerMillisecond = 10'000, millisecondsBefore1970 = 11'644'473'600'000;
constexpr std::uint64_t toTicks(std::uint64_t milliseconds) {
  return (milliseconds + millisecondsBefore1970) * ticksPerMillisecond;
}
constexpr std::uint64_t toMilliseconds(std::uint64_t ticks) { return (ticks - toTicks(0)) / ticksPerMillisecond; }
std::uint64_t ticksNow();

}  // namespace ntfs
