// The two names of an entry: the short one of eight and three characters, and the long one in front of it.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "common/text.h"
#include "resizer/fat/layout.h"

namespace resizer::Fat {

inline constexpr std::size_t longestName = 255;

/// What the parts of a long name carry to show whose they are.
std::uint8_t checksumOf(const ShortName& name);

/// How many entries in front of the short one at this index are its long name; 0 when it has none.
std::size_t ReadLongName(std::span<const DirectoryEntry> entries, std::size_t index, Common::WString& name);
/// How many entries, from the first on, are the long name of the one behind them; 0 when they don't fit together.
std::size_t CheckLongName(std::span<const DirectoryEntry> entries);
/// In the order in which they stand in the directory.
std::vector<DirectoryEntry> makeLongName(Common::WStringView name, const ShortName& shortName);

/// As the user sees it: "readme.txt".
Common::WString ShortNameText(const DirectoryEntry& entry);
/// The stored form of a name that has the shape of a short one. It refuses no character.
std::optional<ShortName> ParseShortName(Common::WStringView name);

bool isForbiddenInName(char16_t unit);

/// The beginning of a long name's short one.
struct BasisName {
  ShortName name;
  bool isLossless = true;  // it is the long name, but for the case of its letters
  bool needsLongName = false;
  std::size_t shortTail = 0, longTail = 0;  // where a "~" goes that six characters follow, or only one

  /// "PROGRA~1". With a number, for when all nine of those are taken: "PR~00A01".
  ShortName withTail(char digit, std::optional<std::uint16_t> number = {}) const;
};
/// Nothing for a name with a character that no name may have.
std::optional<BasisName> MakeBasisName(Common::WStringView name);
/// The same from ASCII alone, which reads alike in every code page.
BasisName MakeShortName(Common::WStringView name);

}  // namespace resizer::Fat
