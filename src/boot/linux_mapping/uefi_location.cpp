#include "boot/linux_mapping/uefi_location.h"

#include <algorithm>
#include <cinttypes>
#include <cstdio>

#include "boot/linux_mapping/device_names.h"
#include "common/number.h"

namespace RestoreAnywhere {

bool parseUefiLocation(const std::string& text, UefiLocationParameters& parameters) {
  constexpr std::size_t opening = 3;
  const std::size_t end = text.find(')');
  if (!(text.starts_with("HD(") || text.starts_with("hd(")) || end == text.npos) return false;
  const std::vector<std::string> fields = splitAt(text.substr(opening, end - opening), ',');
  if (fields.size() != 4 || text.find(',', end) != text.npos) return false;

  std::uint64_t numbers[3];
  for (std::size_t i = 0; i < std::size(numbers); ++i) {
    if (!Common::parseNumber(numbers[i], fields[i].c_str(), 16)) return false;
  }
  Common::Guid guid;
  if (!Common::Guid::fromString(guid, fields.back().c_str())) return false;
  parameters = {static_cast<std::uint32_t>(numbers[0]), numbers[1], numbers[2], guid};
  return true;
}

std::string formatUefiLocation(const UefiLocationParameters& node) {
  char text[96];
  std::snprintf(text, sizeof text, "HD(%08" PRIX32 ",%016" PRIX64 ",%016" PRIX64 ",%s)", node.partitionNumber,
                node.partitionStart, node.partitionSize, node.partitionSignature.toString().c_str());
  return text;
}

UefiLocationSet makeUefiLocationSet(const UefiLocationParameters& parameters) {
  return std::make_shared<std::set<UefiLocationParameters>>(&parameters, &parameters + 1);
}

bool firstUefiLocation(const UefiLocationSet& set, UefiLocationParameters& parameters) {
  if (!set || set->empty()) return false;
  parameters = *set->begin();
  return true;
}

bool firstUefiLocationText(const UefiLocationSet& set, std::string& text) {
  UefiLocationParameters first;
  if (!firstUefiLocation(set, first)) return false;
  text = formatUefiLocation(first);
  return true;
}

bool uefiLocationSetsIntersect(const UefiLocationSet& a, const UefiLocationSet& b) {
  return a == b || (a && b && std::ranges::any_of(*a, [&](const auto& node) { return b->contains(node); }));
}

bool uefiLocationSetLess(const UefiLocationSet& a, const UefiLocationSet& b) {
  if (!a || !b) return !a && b;
  if (a->empty() || b->empty()) return a->empty() && !b->empty();
  return !uefiLocationSetsIntersect(a, b) && *a->begin() < *b->begin();
}

}  // namespace RestoreAnywhere
