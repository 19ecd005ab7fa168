// Single values of the program's own registry.
#pragma once

#include <cstdint>

#include "common/text.h"

namespace Windows {

/// Values under a path below one of the predefined keys. A value's own key may lie further down.
class Registry {
 public:
  Registry(std::uint32_t root, Common::WString basePath) : root_(root), basePath_(std::move(basePath)) {}

  /// Names of the environment between percent signs are replaced. A missing or empty value gives the fallback.
  Common::WString getString(Common::WStringView key, const char16_t* value, Common::WStringView fallback = {}) const;
  [[nodiscard]] bool setString(Common::WStringView key, const char16_t* value, Common::WStringView text) const;
  std::uint32_t getUInt(Common::WStringView key, const char16_t* value, std::uint32_t fallback = 0) const;

 private:
  Common::WString path(Common::WStringView key) const;

  std::uint32_t root_;
  Common::WString basePath_;
};

}  // namespace Windows
