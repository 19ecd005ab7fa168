#include "platform/uefi/nt_functions.h"

#include <algorithm>

#include "platform/windows/layer.h"

namespace Uefi {
namespace {

using Common::Error;
using Windows::LayerNT;

constexpr const char16_t* ntdll = u"ntdll.dll";

std::uint32_t queryVariable(const UnicodeString& name, const Common::Guid& vendor, std::vector<std::byte>& data,
                            std::uint32_t& attributes) {
  return LayerNT::instance().NtQuerySystemEnvironmentValueEx(name.view(), vendor, data, attributes);
}

std::uint32_t setVariable(const UnicodeString& name, const Common::Guid& vendor, std::span<const std::byte> data,
                          std::uint32_t attributes) {
  return LayerNT::instance().NtSetSystemEnvironmentValueEx(name.view(), vendor, data, attributes);
}

std::uint32_t enumerateBootEntries(std::vector<std::uint16_t>& numbers) {
  return LayerNT::instance().NtEnumerateBootEntries(numbers);
}

void countText(UnicodeString& out, const char16_t* text) {
  constexpr std::size_t longest = 0xFFFC / sizeof(char16_t);
  const std::size_t length = std::min(Common::WStringView(text).size(), longest);
  out.buffer = text;
  out.length = static_cast<std::uint16_t>(length * sizeof(char16_t));
  out.maximumLength = static_cast<std::uint16_t>(out.length + sizeof(char16_t));
}

}  // namespace

Error findNtFunction(const char16_t* module, const char* name, std::any& out) {
  static const std::pair<std::string_view, std::any> functions[] = {
      {"NtQuerySystemEnvironmentValueEx", &queryVariable},
      {"NtSetSystemEnvironmentValueEx", &setVariable},
      {"NtEnumerateBootEntries", &enumerateBootEntries},
      {"RtlInitUnicodeString", &countText},
  };
  constexpr std::uint32_t moduleNotFound = 126, procedureNotFound = 127;
  const bool isLoaded = Common::WStringView(module) == ntdll;
  const auto found = std::ranges::find(functions, name, &std::pair<std::string_view, std::any>::first);
  if (isLoaded && found != std::end(functions)) {
    out = found->second;
    return {};
  }
  return Common::ErrorRecord::create(ErrorCode::functionMissing)
      .addWin32Error(isLoaded ? procedureNotFound : moduleNotFound);
}

Error initUnicodeString(UnicodeString& out, const Common::WString& name) {
  InitUnicodeString* init = nullptr;
  Error error = lookupNtFunction(ntdll, "RtlInitUnicodeString", init);
  if (error.ok()) init(out, name.c_str());
  return error;
}

void copyGuid(Common::Guid& out, const Common::Guid& vendor) {
  out.data1 = vendor.data1;
  out.data2 = vendor.data2;
  out.data3 = vendor.data3;
  out.data4 = vendor.data4;
}

}  // namespace Uefi
