// A partition as a node of a UEFI device path, and a disk as the set of such nodes.
#pragma once

#include <compare>
#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>

#include "common/guid.h"

namespace RestoreAnywhere {

struct UefiLocationParameters {
  std::uint32_t partitionNumber = 0;
  std::uint64_t partitionStart = 0, partitionSize = 0;  // in sectors
  Common::Guid partitionSignature;

  auto operator<=>(const UefiLocationParameters&) const = default;
};

/// Two sets that share a node are the same disk.
using UefiLocationSet = std::shared_ptr<const std::set<UefiLocationParameters>>;
/// By GRUB's number of the disk.
using UefiDiskMap = std::map<std::uint32_t, UefiLocationParameters>;

/// "HD(1,800,FA0,GUID)", with hexadecimal numbers.
bool parseUefiLocation(const std::string& text, UefiLocationParameters& parameters);
std::string formatUefiLocation(const UefiLocationParameters& parameters);

UefiLocationSet makeUefiLocationSet(const UefiLocationParameters& parameters);
// The smallest node; false when there is none.
bool firstUefiLocation(const UefiLocationSet& set, UefiLocationParameters& parameters);
bool firstUefiLocationText(const UefiLocationSet& set, std::string& text);

bool uefiLocationSetsIntersect(const UefiLocationSet& a, const UefiLocationSet& b);
bool uefiLocationSetLess(const UefiLocationSet& a, const UefiLocationSet& b);

}  // namespace RestoreAnywhere
