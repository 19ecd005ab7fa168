// The list of modules in an image of GRUB 2. Its prefix and its built-in commands are entries of it too.
#pragma once

#include <optional>

#include "boot/grub/image_bytes.h"

namespace kel::Grub2 {

inline constexpr std::uint32_t moduleListMagic = 0x676D696D;  // "mimg"

struct ModuleList32 {
  le32 magic;
  le32 first, end;  // of its entries, from the magic
};
static_assert(sizeof(ModuleList32) == 12);

struct ModuleList64 {
  le32 magic, padding;
  le64 first, end;
};
static_assert(sizeof(ModuleList64) == 24);

struct ModuleHeader {
  le32 type;
  le32 size;  // with this header
};
static_assert(sizeof(ModuleHeader) == 8);

namespace ModuleType {
inline constexpr std::uint32_t commands = 2;
inline constexpr std::uint32_t prefix = 3;
}  // namespace ModuleType

/// What follows a module's header.
struct ModulePayload {
  std::size_t offset = 0, size = 0;
};

/// The first of the type among the entries from `first` to `end`, as far as the bytes reach.
std::optional<ModulePayload> findModule(std::string_view bytes, std::uint64_t first, std::uint64_t end,
                                        std::uint32_t type);

/// Where the list begins in the unpacked part of a core image.
std::optional<std::size_t> findModuleList(std::string_view part);

}  // namespace kel::Grub2
