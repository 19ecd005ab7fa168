// The errors and trace lines of the code that handles Linux's boot loaders.
#pragma once

#include <initializer_list>

#include "boot/views/views.h"
#include "common/catalogue.h"

namespace kel {

namespace GrubError {
inline constexpr std::uint32_t unusable = 0x390007;
inline constexpr std::uint32_t notDetected = 0x390008;
inline constexpr std::uint32_t transferFailed = 0x390009;
inline constexpr std::uint32_t menuMissing = 0x39001E;
inline constexpr std::uint32_t isSigned = 0x390060;
}  // namespace GrubError

/// What takes the place of a field in a text. A view stands for its name.
struct TextField {
  TextField(Common::WString wide) : text(std::move(wide)) {}
  TextField(const std::string& narrow);
  TextField(std::uint64_t number);
  TextField(const DiskPtr& disk);
  TextField(const PartitionPtr& partition);

  Common::WString text;
};
using TextFields = std::initializer_list<TextField>;

Common::WString formatText(TextId pattern, TextFields fields);
void traceText(TextId pattern, TextFields fields);
void traceMessage2(TextId pattern, const TextField& first, const TextField& second);

Common::Error makeFormattedError(std::uint32_t code, TextId pattern, TextFields fields, Common::Site site = {});
inline Common::Error makeFormattedError2(std::uint32_t code, TextId pattern, const TextField& first,
                                         const TextField& second, Common::Site site = {}) {
  return makeFormattedError(code, pattern, {first, second}, site);
}
/// With the code GrubError::unusable.
inline Common::Error grubError(TextId pattern, TextFields fields = {}, Common::Site site = {}) {
  return makeFormattedError(GrubError::unusable, pattern, fields, site);
}
/// The number is its field "token1".
Common::Error makeNumberedError(std::uint32_t code, TextId text, std::int64_t number, Common::Site site = {});
Common::Error makeGrubImageError(Common::Site site = {});

inline void throwOnFailure(const Common::Error& error) {
  if (error.failed()) throw error;
}

}  // namespace kel
