#include "boot/windows/instance_names.h"

#include <cinttypes>
#include <cstdio>

#include "boot/files/texts.h"
#include "common/number.h"

namespace kel {
namespace {

using std::string_view;

constexpr string_view ldmPrefix = "1&3735c57b&0&LDM#{";

/// The words that a number stands between.
struct Field {
  string_view before, behind;
};
constexpr Field signatureField{"Signature", "Offset"}, offsetField{"Offset", "Length"}, lengthField{"Length", ""};

std::uint64_t readField(string_view name, Field field) {
  std::uint64_t number = 0;
  return Common::parseNumber(number, std::string(textBetween(name, field.before, field.behind)).c_str(), 16) ? number
                                                                                                             : 0;
}

void writeField(std::string& name, Field field, std::uint64_t number) {
  const string_view old = textBetween(name, field.before, field.behind);
  if (old.empty() || readField(name, field) == number) return;  // however it is written
  char digits[17];
  std::snprintf(digits, sizeof digits, "%" PRIX64, number);
  name.replace(static_cast<std::size_t>(old.data() - name.data()), old.size(), digits);
}

}  // namespace

string_view textBetween(string_view text, string_view first, string_view second) {
  const std::size_t start = text.find(first);
  if (start == text.npos) return {};
  text.remove_prefix(start + first.size());
  const std::size_t end = second.empty() ? text.size() : text.find(second);
  return end == text.npos ? string_view() : text.substr(0, end);
}

std::uint32_t instanceSignature(string_view name) {
  return static_cast<std::uint32_t>(readField(name, signatureField));
}
std::uint64_t instanceOffset(string_view name, std::uint32_t sectorSize) {
  return readField(name, offsetField) / sectorSize;
}
std::uint64_t instanceLength(string_view name, std::uint32_t sectorSize) {
  return readField(name, lengthField) / sectorSize;
}

void setInstanceSignature(std::string& name, std::uint32_t signature) { writeField(name, signatureField, signature); }
void setInstanceOffset(std::string& name, std::uint64_t sector, std::uint32_t sectorSize) {
  writeField(name, offsetField, sector * sectorSize);
}
void setInstanceLength(std::string& name, std::uint64_t sectors, std::uint32_t sectorSize) {
  writeField(name, lengthField, sectors * sectorSize);
}

std::optional<Common::Guid> parseLdmInstanceName(string_view name) {
  Common::Guid guid;
  const bool isOne =
      name.starts_with(ldmPrefix) && Common::Guid::fromString(guid, std::string(name.substr(ldmPrefix.size())).c_str());
  return isOne ? std::optional(guid) : std::nullopt;
}

std::string makeLdmInstanceName(const Common::Guid& guid) {
  return std::string(ldmPrefix) + lowerCase(guid.toString()) + '}';
}

}  // namespace kel
