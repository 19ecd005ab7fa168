// What the program knows of a kind of file system without reading one: a row of the table in file_systems.h.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string_view>
#include <variant>

#include "common/catalogue.h"
#include "resizer/framework/fs_processor.h"

namespace resizer {

namespace Family {
inline constexpr unsigned fat = 0x01, windowsSystem = 0x02, linuxSystem = 0x04, ext = 0x08, commonResize = 0x10,
                          detailed = 0x20, freeSpaceA = 0x40, freeSpaceB = 0x80;
}

/// Up to four bytes that stand in every volume of a kind, at a place counted from the volume's start. They don't cross
/// a multiple of four.
struct Signature {
  std::uint64_t place = 0;
  std::string_view bytes;
  /// Two bytes stand in any data now and then. The 512 bytes around them settle most cases.
  bool (*isWorthALook)(const std::byte* piece) = nullptr;
};

struct FileSystemKind {
  std::uint32_t type;
  std::variant<TextId, const char16_t*> name;
  std::uint8_t mbrType = 0;
  std::uint8_t labelLength = 0;   // in characters
  std::uint8_t serialLength = 0;  // in bytes
  unsigned families = 0;
  std::unique_ptr<FSProcessor> (*create)() = nullptr;  // null: known by name only
  std::array<Signature, 3> signatures{};               // what the search looks for
};

template <class Processor>
std::unique_ptr<FSProcessor> makeProcessor() {
  return std::make_unique<Processor>();
}

}  // namespace resizer
