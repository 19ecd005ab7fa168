// What can fail while a boot menu is read, searched or written.
#pragma once

#include <cstdint>

#include "common/error.h"

namespace Grub {

namespace ConfigError {
inline constexpr std::uint32_t notFound = 0x1230000;  // also: nothing is left of the line
inline constexpr std::uint32_t otherKind = 0x1230001;
inline constexpr std::uint32_t noFactory = 0x1230002;
inline constexpr std::uint32_t unknownKeyword = 0x1230003;
inline constexpr std::uint32_t invalidCommand = 0x1230004;
inline constexpr std::uint32_t noTitle = 0x1230005;
inline constexpr std::uint32_t unknownDialect = 0x1230006;
inline constexpr std::uint32_t noEntry = 0x1230007;
inline constexpr std::uint32_t factoryNotMade = 0x1230008;
inline constexpr std::uint32_t notOneArgument = 0x1230009;
inline constexpr std::uint32_t noDialect = 0x123000A;
}  // namespace ConfigError

inline Common::Error configError(std::uint32_t code, const Common::Error& cause = {}, Common::Site site = {}) {
  return Common::ErrorRecord::create(code, site).setCause(cause);
}

}  // namespace Grub
