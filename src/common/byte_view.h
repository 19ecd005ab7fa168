// Safe access to bytes that were read from a disk.
#pragma once

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <optional>
#include <span>
#include <string>
#include <type_traits>

namespace Common {

/// Bytes read from a disk. Reading past their end gives nothing, never memory.
class ByteView {
 public:
  explicit ByteView(std::span<const std::byte> bytes) : bytes_(bytes) {}
  ByteView(const void* data, std::size_t size) : bytes_(static_cast<const std::byte*>(data), size) {}

  std::size_t size() const { return bytes_.size(); }

  template <class T>
  std::optional<T> at(std::uint64_t offset) const {
    static_assert(std::is_trivially_copyable_v<T>);
    if (offset > bytes_.size() || bytes_.size() - offset < sizeof(T)) return std::nullopt;
    T value;
    std::memcpy(&value, bytes_.data() + offset, sizeof(T));
    return value;
  }

  /// The part from offset on, at most count bytes; empty when it begins past the end.
  ByteView part(std::uint64_t offset, std::uint64_t count = ~std::uint64_t{0}) const {
    if (offset >= bytes_.size()) return ByteView({});
    return ByteView(
        bytes_.subspan(offset, static_cast<std::size_t>(std::min<std::uint64_t>(count, bytes_.size() - offset))));
  }

  /// Little-endian UTF-16, as much of count units as there is.
  std::u16string wideText(std::uint64_t offset, std::uint64_t count) const {
    static_assert(std::endian::native == std::endian::little);
    const ByteView found = part(offset, 2 * count);
    std::u16string text(found.size() / 2, u'\0');
    if (!text.empty()) std::memcpy(text.data(), found.bytes_.data(), 2 * text.size());
    return text;
  }

  std::span<const std::byte> bytes() const { return bytes_; }

 private:
  std::span<const std::byte> bytes_;
};

}  // namespace Common
