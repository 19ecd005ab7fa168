#include "boot/menus/boot_ini_entry.h"

#include <charconv>
#include <cstdio>

#include "boot/boot_errors.h"
#include "boot/files/texts.h"
#include "boot/views/views.h"

namespace kel {
namespace {

using Common::Error;
using Common::WString;
using std::string_view;

/// What stands in the parentheses behind the first occurrence of the keyword.
std::optional<string_view> findComponent(string_view path, string_view keyword) {
  const std::size_t place = path.find(keyword);
  const string_view rest = place == path.npos ? string_view() : path.substr(place + keyword.size());
  const std::size_t end = rest.find(')');
  if (!rest.starts_with('(') || end == rest.npos) return std::nullopt;
  return rest.substr(1, end - 1);
}

std::optional<std::uint32_t> readComponent(string_view path, string_view keyword, int radix) {
  const auto digits = findComponent(path, keyword);
  if (!digits) return std::nullopt;
  std::uint32_t number = 0;
  const char* end = digits->data() + digits->size();
  const std::from_chars_result result = std::from_chars(digits->data(), end, number, radix);
  return result.ec == std::errc() && result.ptr == end ? std::optional(number) : std::nullopt;
}

bool writeComponent(std::string& path, string_view keyword, const std::string& digits) {
  const auto old = findComponent(path, keyword);
  if (old) path.replace(static_cast<std::size_t>(old->data() - path.data()), old->size(), digits);
  return old.has_value();
}

std::string signatureText(std::uint32_t signature) {
  char digits[9];
  std::snprintf(digits, sizeof digits, "%08X", signature);
  return digits;
}

}  // namespace

bootini_entry_impl::bootini_entry_impl(bootini_parser_impl& parser, std::size_t index, const IniLine& line)
    : parser_(parser),
      index_(index),
      path_(lowerCase(line.key)),
      description_(widenBytes(stripQuotes(line.value, '"'))) {}

WString bootini_entry_impl::identifier() const { return widenBytes(path_); }

nt_boot_device_location bootini_entry_impl::deviceLocation(DeviceSelector which) const {
  if (which != OsDevice) return {};
  nt_boot_device_location location{.partitionNumber = readComponent(path_, "partition", 10),
                                   .diskSignature = readComponent(path_, "signature", 16)};
  if (const auto disk = readComponent(path_, "rdisk", 10)) location.biosNumber = firstBiosDisk + *disk;
  return location;
}

Error bootini_entry_impl::setDeviceLocation(DeviceSelector which, const nt_boot_device_location& location) {
  if (which != OsDevice) return {};
  std::string path = path_;
  if ((location.biosNumber && !writeComponent(path, "rdisk", std::to_string(*location.biosNumber - firstBiosDisk))) ||
      (location.diskSignature && !writeComponent(path, "signature", signatureText(*location.diskSignature))) ||
      (location.partitionNumber && !writeComponent(path, "partition", std::to_string(*location.partitionNumber)))) {
    return bootError(BootError::deviceNotUpdated);
  }
  if (Error error = parser_.rewriteBootIniEntry(index_, path); error.failed()) {
    return bootError(BootError::deviceNotUpdated, error);
  }
  path_ = std::move(path);
  const bool hasMore = location.startSector || location.diskGuid || location.partitionGuid;
  return hasMore ? bootError(BootError::fieldNotInBootIni) : Error();
}

WString bootini_entry_impl::systemRoot() const {
  if (!isWindowsLoader()) return widenBytes(path_);
  const std::size_t backslash = path_.find('\\');
  return backslash == path_.npos ? WString() : widenBytes(path_.substr(backslash + 1));
}

WString bootini_entry_impl::bootSectorFile() const {
  if (!isBootSectorEntry()) return {};
  return widenBytes(path_.ends_with('\\') ? path_ + "bootsect.dos" : path_);
}

bool bootini_entry_impl::isWindowsLoader() const {
  const auto has = [this](string_view keyword) { return findComponent(path_, keyword).has_value(); };
  return has("multi") || (has("signature") && has("disk") && has("rdisk") && has("partition"));
}

bool bootini_entry_impl::isBootSectorEntry() const { return path_.size() >= 3 && path_.compare(1, 2, ":\\") == 0; }

Error bootini_entry_impl::reservedOperation() { return bootError(BootError::notInBootIni); }

}  // namespace kel
