// Between the structures of NTFS and the bytes that are written.
#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "resizer/ntfs/geometry.h"

namespace resizer::Ntfs {

using Bytes = std::vector<std::byte>;
using ByteSpan = std::span<const std::byte>;

template <class T>
ByteSpan bytesOf(const T& value) {
  static_assert(std::has_unique_object_representations_v<T>);
  return std::as_bytes(std::span(&value, 1));
}
inline ByteSpan bytesOfText(std::u16string_view text) { return std::as_bytes(std::span(text)); }

/// Out of line: gcc 12 sees overflows that aren't there where it knows both sizes.
void append(Bytes& bytes, ByteSpan more);
Bytes joined(std::initializer_list<ByteSpan> parts);
inline void pad(Bytes& bytes) { bytes.resize(roundUp(bytes.size(), alignment)); }
/// Lays a part over the bytes. Past their end it is an internal error.
void overwrite(std::span<std::byte> bytes, std::uint64_t offset, ByteSpan part);

// Between NTFS's times and milliseconds since 1970. Earlier times wrap, both ways.
constexpr std::uint64_t ticksPerMillisecond = 10'000, millisecondsBefore1970 = 11'644'473'600'000;
constexpr std::uint64_t toTicks(std::uint64_t milliseconds) {
  return (milliseconds + millisecondsBefore1970) * ticksPerMillisecond;
}
constexpr std::uint64_t toMilliseconds(std::uint64_t ticks) { return (ticks - toTicks(0)) / ticksPerMillisecond; }

}  // namespace resizer::Ntfs
