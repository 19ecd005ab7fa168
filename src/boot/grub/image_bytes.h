// The fields of a loader's image, which is kept as a string of bytes.
#pragma once

#include <boost/endian/buffers.hpp>
#include <string>
#include <string_view>
#include <tuple>

#include "common/byte_view.h"
#include "common/rounding.h"

namespace kel {

using le16 = boost::endian::little_uint16_buf_t;
using le32 = boost::endian::little_uint32_buf_t;
using le64 = boost::endian::little_uint64_buf_t;

/// A BIOS starts only from sectors of this size.
inline constexpr std::size_t biosSectorSize = 512;
/// Real mode addresses memory by segments that lie so many bytes apart.
inline constexpr std::uint32_t paragraph = 16;

/// All zeros where the bytes end before it does.
template <class T>
T fieldAt(std::string_view bytes, std::uint64_t offset) {
  return Common::ByteView(bytes.data(), bytes.size()).at<T>(offset).value_or(T{});
}

/// Throws where the bytes end before it does.
template <class T>
void storeAt(std::string& bytes, std::uint64_t offset, const T& field) {
  static_assert(std::is_trivially_copyable_v<T>);
  std::ignore = bytes.at(offset + sizeof field - 1);
  std::memcpy(bytes.data() + offset, &field, sizeof field);
}

inline std::string_view partOf(std::string_view bytes, std::uint64_t offset, std::uint64_t count = ~0ull) {
  return bytes.substr(std::min<std::uint64_t>(offset, bytes.size()), count);
}

/// Up to the first NUL.
inline std::string textIn(std::string_view field) { return std::string(field.substr(0, field.find('\0'))); }

inline std::uint64_t sectorsFor(std::uint64_t bytes, std::uint32_t sectorSize) {
  return Common::divideUp(bytes, sectorSize);
}

}  // namespace kel
