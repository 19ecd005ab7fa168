/*
 * Makes the directory entries that hang one volume's root directory into another's. A given name
 * is cleaned first, and mostEntriesForName estimates its room before the root is read.
 * AddMergedDirectoryEntry settles the final name and its short alias against the entries really
 * there, while AddDotEntries completes the directory at the other end.
 */
#include "resizer/fat/merge_directory.h"

#include <algorithm>
#include <set>

#include "common/rounding.h"
#include "resizer/fat/names.h"
#include "resizer/framework/upcase_table.h"

namespace resizer::Fat {

using Common::WString;
using Common::WStringView;

namespace {

WString withoutTrailers(WStringView name) {
  name = name.substr(0, name.find_last_not_of(u" .") + 1);  // npos + 1 is 0
  return WString(name.empty() ? u"_" : name);
}

// The label bit is also set in the parts of a long name, so this rules out both.
bool hasName(const DirectoryEntry& entry) { return !(entry.attributes & DirectoryEntry::label); }

ShortName withUnusedTail(const Directory& root, const ShortName& basis) {
  constexpr std::size_t baseLength = 8;
  const std::size_t length = std::string_view(basis.data(), baseLength).find_last_not_of(' ') + 1;
  std::set<ShortName> used;
  for (const DirectoryEntry& entry : root) {
    if (hasName(entry)) used.insert(entry.name);
  }
  for (unsigned number = 1;; ++number) {
    const std::string tail = "~" + std::to_string(number);
    ShortName name = basis;
    // The tail follows a short base or replaces the end of a long one: OLD becomes OLD~1, DOCUMENT
    // becomes DOCUME~1 and later DOCUM~10. The extension stays.
    std::ranges::copy(tail, name.begin() + std::min(length, baseLength - tail.size()));
    if (!used.contains(name)) return name;
  }
}

}  // namespace

// Trimming comes last because the cut can leave a blank or dot at the end. The result is never
// empty.
WString CleanMergeDirectoryName(WStringView name) {
  WString clean(name.substr(0, longestName));
  std::ranges::replace_if(clean, isForbiddenInName, u'_');
  return withoutTrailers(clean);
}

WString MakeUniqueDirectoryName(const Directory& root, const WString& name) {
  std::vector<char16_t> upcase(upcaseTableSize);
  BuildUpcaseTable(std::span(upcase).first<upcaseTableSize>());
  const auto upper = [&](WString text) {
    for (char16_t& unit : text) unit = upcase[unit];
    return text;
  };
  // Long and short names are both taken, in upper case, since FAT looks names up regardless of
  // case.
  std::set<WString> used;
  for (std::size_t i = 0; i < root.size(); ++i) {
    if (!hasName(root[i])) continue;
    if (WString longName; ReadLongName(root, i, longName)) used.insert(upper(longName));
    used.insert(upper(ShortNameText(root[i])));
  }

  WString unique = name;
  for (unsigned number = 2; used.contains(upper(unique)); ++number) {
    const WString suffix = Common::fromUtf8(" (" + std::to_string(number) + ")");
    // Each try starts from the original name, shortened so that the suffix fits: Data, Data (2),
    // Data (3).
    unique = withoutTrailers(WStringView(name).substr(0, longestName - suffix.size())) + suffix;
  }
  return unique;
}

// For 20 characters and 100 entries, " (100)" makes 26, which fill two parts; the short entry is
// the third.
std::uint32_t mostEntriesForName(std::size_t length, std::uint32_t rootEntries) {
  constexpr std::size_t unitsInPart = 13;
  const std::size_t suffix = (" (" + std::to_string(rootEntries) + ")").size();
  return static_cast<std::uint32_t>(Common::divideUp(std::min(length + suffix, longestName), unitsInPart) + 1);
}

void AddMergedDirectoryEntry(Directory& root, const WString& name, std::uint32_t cluster) {
  const WString unique = MakeUniqueDirectoryName(root, name);
  const BasisName basis = MakeShortName(unique);
  // A lossless short name was already compared with the others as part of the unique name, so only
  // a changed one needs a tail. The alias must be final before the long name is made from it.
  const ShortName alias = basis.isLossless ? basis.name : withUnusedTail(root, basis.name);
  if (basis.needsLongName) std::ranges::copy(makeLongName(unique, alias), std::back_inserter(root));
  root.push_back(InitDirectoryEntry(alias, DirectoryEntry::directory, cluster));
}

// The parent is the root directory, which FAT doesn't refer to by its cluster here, so none is
// passed.
void AddDotEntries(Directory& directory, std::uint32_t cluster) {
  directory.insert(directory.begin(), {InitDirectoryEntry(DirectoryEntry::itself, DirectoryEntry::directory, cluster),
                                       InitDirectoryEntry(DirectoryEntry::parent, DirectoryEntry::directory)});
}

}  // namespace resizer::Fat
