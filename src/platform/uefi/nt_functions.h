// The system's calls for firmware variables, found by the names that Windows gives them.
#pragma once

#include <any>
#include <span>
#include <vector>

#include "common/guid.h"
#include "platform/uefi/errors.h"

namespace Uefi {

/// A name as these calls take it. It points into the text that it was made from.
struct UnicodeString {
  std::uint16_t length = 0;         // in bytes, without the NUL
  std::uint16_t maximumLength = 0;  // with it
  const char16_t* buffer = nullptr;

  Common::WStringView view() const { return {buffer, length / sizeof(char16_t)}; }
};

using QueryVariable = std::uint32_t(const UnicodeString& name, const Common::Guid& vendor, std::vector<std::byte>& data,
                                    std::uint32_t& attributes);
using SetVariable = std::uint32_t(const UnicodeString& name, const Common::Guid& vendor,
                                  std::span<const std::byte> data, std::uint32_t attributes);
using EnumerateBootEntries = std::uint32_t(std::vector<std::uint16_t>& numbers);
using InitUnicodeString = void(UnicodeString& out, const char16_t* text);

/// Holds a pointer to the function. Loads nothing; functionMissing, with the system's error, when it isn't there.
[[nodiscard]] Common::Error findNtFunction(const char16_t* module, const char* name, std::any& out);

template <class Function>
[[nodiscard]] Common::Error lookupNtFunction(const char16_t* module, const char* name, Function*& out) {
  std::any found;
  Common::Error error = findNtFunction(module, name, found);
  if (error.ok()) out = std::any_cast<Function*>(found);
  return error;
}

/// The name ends at its first NUL, or where a counted one can't hold more.
[[nodiscard]] Common::Error initUnicodeString(UnicodeString& out, const Common::WString& name);
void copyGuid(Common::Guid& out, const Common::Guid& vendor);

}  // namespace Uefi
