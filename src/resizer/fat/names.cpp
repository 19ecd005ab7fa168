/*
 * Converts file names between the text a user sees and the forms that directory entries store:
 * eleven padded bytes in the OEM code page, and parts of UTF-16 text in front of them. For
 * reading, a checksum ties the long parts to their short entry, and the short bytes can be turned
 * back into text. For making, a long name is first reduced to a basis, of which withTail gives
 * numbered variants. The short name must be settled before makeLongName is called, as each part
 * carries its checksum.
 */
#include "resizer/fat/names.h"

#include <algorithm>
#include <bit>
#include <cstdio>

namespace resizer::Fat {

using Common::WString;
using Common::WStringView;

namespace {

constexpr std::size_t baseLength = 8, extensionLength = 3;

/// Nearly all names are ASCII, which every code page keeps, and a converter takes long to open.
template <class Text>
bool isAscii(const Text& text) {
  return std::ranges::all_of(text, [](auto unit) { return unit > 0 && static_cast<char16_t>(unit) < 0x80; });
}

/// Nothing when the code page lacks a character.
std::optional<std::string> toOem(WStringView text) {
  // Cuts each unit down to a byte, which is right for ASCII only; for other text the conversion
  // below fills the string anew.
  std::string bytes(text.begin(), text.end());
  if (isAscii(text)) return bytes;
  if (!Common::wideToOem(bytes, text.data(), text.size()) || bytes.empty()) return std::nullopt;
  // A question mark is taken for a character that the code page lacks. ASCII text has left by now,
  // so its own question marks pass.
  return bytes.find('?') == bytes.npos ? std::optional(bytes) : std::nullopt;
}

WString partText(std::string_view bytes, bool isLower) {
  bytes = bytes.substr(0, bytes.find_last_not_of(' ') + 1);  // npos + 1 is 0
  WString text(bytes.begin(), bytes.end());
  if (!isAscii(bytes)) Common::oemToWide(text, bytes.data(), bytes.size());
  if (isLower) Common::toLower(text);
  return text;
}

// Callers have to keep to eight and three bytes, as the copies check nothing. Where a part is
// shorter, the spaces stay.
ShortName joinParts(std::string_view base, std::string_view extension) {
  ShortName name;
  name.fill(' ');
  std::ranges::copy(base, name.begin());
  std::ranges::copy(extension, name.begin() + baseLength);
  // With the mark of a deleted entry as its first byte, a name in use would look free.
  // ShortNameText turns the byte back.
  if (name[0] == DirectoryEntry::deleted) name[0] = DirectoryEntry::replacesDeleted;
  return name;
}

/// As much of a base or an extension as a short name can keep. A tail never cuts a character of two bytes.
std::string shorten(WStringView part, std::size_t room, BasisName& basis) {
  std::string kept;
  for (const char16_t unit : part) {
    const bool isDropped = unit == u' ' || unit == u'.';
    std::optional<std::string> bytes = toOem({&unit, 1});
    if (!bytes || WStringView(u"+,;=[]\x7F").find(unit) != WStringView::npos) {
      bytes = "_";
      basis.isLossless = false;
    }
    if (isDropped || kept.size() + bytes->size() > room) {
      basis.isLossless = false;
      if (isDropped) continue;
      break;
    }
    kept += *bytes;
    if (room == baseLength && kept.size() <= 2) basis.shortTail = kept.size();
    if (room == baseLength && kept.size() <= 6) basis.longTail = kept.size();
  }
  return kept;
}

}  // namespace

std::uint8_t checksumOf(const ShortName& name) {
  std::uint8_t sum = 0;
  // The rotation makes the order count: 'A' and then a space give 0x41, rotated 0xA0, plus 0x20,
  // which is 0xC0.
  for (const char c : name) sum = static_cast<std::uint8_t>(std::rotr(sum, 1) + static_cast<std::uint8_t>(c));
  return sum;
}

std::size_t ReadLongName(std::span<const DirectoryEntry> entries, std::size_t index, WString& name) {
  name.clear();
  const std::uint8_t checksum = checksumOf(entries[index].name);
  // Part 1 stands next to the short entry, so walking away from it yields the text in order. The
  // bound by index keeps the walk inside the span.
  for (std::size_t count = 1; count <= std::min(index, LongNamePart::most); ++count) {
    const auto part = std::bit_cast<LongNamePart>(entries[index - count]);
    if (part.attributes != DirectoryEntry::longName || part.cluster.value() != 0 || part.checksum != checksum ||
        static_cast<std::size_t>(part.order & ~LongNamePart::isLast) != count) {
      break;
    }
    for (const std::span<const u16> piece : {std::span<const u16>(part.text1), {part.text2}, {part.text3}}) {
      for (const u16& unit : piece) name += static_cast<char16_t>(unit.value());
    }
    if (!(part.order & LongNamePart::isLast)) continue;
    // A name that fills its last part has no terminator; find then answers npos, and the size
    // wins.
    name.resize(std::min(name.find(u'\0'), name.size()));
    return count;
  }
  // A part didn't fit, or the one marked as last never came, so the text gathered so far is
  // dropped.
  name.clear();
  return 0;
}

std::size_t CheckLongName(std::span<const DirectoryEntry> entries) {
  const auto first = std::bit_cast<LongNamePart>(entries[0]);
  // The part farthest from the short entry comes first and tells their number: three parts are
  // numbered 3 with the flag, then 2, then 1. The span must not be empty, and the short entry has
  // to lie in it too.
  const std::size_t count = first.order & ~LongNamePart::isLast;
  if (!(first.order & LongNamePart::isLast) || count == 0 || count > LongNamePart::most || count >= entries.size())
    return 0;
  for (std::size_t i = 0; i < count; ++i) {
    const auto part = std::bit_cast<LongNamePart>(entries[i]);
    const bool isNext = i == 0 || part.order == count - i;
    if (!isNext || !entries[i].isLongName() || part.cluster.value() || part.checksum != first.checksum) return 0;
  }
  const DirectoryEntry& shortEntry = entries[count];
  const bool isFree = shortEntry.name[0] == DirectoryEntry::deleted || shortEntry.attributes & DirectoryEntry::label;
  return isFree || checksumOf(shortEntry.name) != first.checksum ? 0 : count;
}

std::vector<DirectoryEntry> makeLongName(WStringView name, const ShortName& shortName) {
  std::vector<DirectoryEntry> entries;
  for (std::size_t next = 0; next < name.size();) {
    LongNamePart part{};
    for (const std::span<u16> piece : {std::span<u16>(part.text1), {part.text2}, {part.text3}}) {
      for (u16& unit : piece) {
        // A name of 14 units takes two parts, the second with one unit, the null and eleven
        // fillers. One of 13 units ends with its part and gets no null.
        unit = next < name.size() ? name[next] : next == name.size() ? u'\0' : u'\xFFFF';
        ++next;
      }
    }
    part.order = static_cast<std::uint8_t>((entries.size() + 1) | (next >= name.size() ? LongNamePart::isLast : 0u));
    part.attributes = DirectoryEntry::longName;
    part.checksum = checksumOf(shortName);
    entries.push_back(std::bit_cast<DirectoryEntry>(part));
  }
  std::ranges::reverse(entries);
  return entries;
}

WString ShortNameText(const DirectoryEntry& entry) {
  ShortName name = entry.name;
  if (name[0] == DirectoryEntry::replacesDeleted) name[0] = DirectoryEntry::deleted;
  const WString base = partText({name.data(), baseLength}, entry.caseFlags & DirectoryEntry::lowerBase);
  const WString extension =
      partText({name.data() + baseLength, extensionLength}, entry.caseFlags & DirectoryEntry::lowerExtension);
  return base.empty() || extension.empty() ? base : base + u'.' + extension;
}

std::optional<ShortName> ParseShortName(WStringView name) {
  if (name.size() > baseLength + 1 + extensionLength) return std::nullopt;
  WString upper(name);
  Common::toUpper(upper);
  const std::optional<std::string> bytes = toOem(upper);
  if (!bytes) return std::nullopt;
  const std::string_view all = *bytes, base = all.substr(0, all.find('.'));
  const std::string_view extension = all.substr(std::min(base.size() + 1, all.size()));
  // Trailing spaces couldn't be told from the padding, so they are refused. "readme" and "readme."
  // give the same result, while ".." fails for its empty base.
  if (base.empty() || base.size() > baseLength || base.ends_with(' ') || extension.size() > extensionLength ||
      extension.ends_with(' ') || extension.find('.') != extension.npos) {
    return std::nullopt;
  }
  return joinParts(base, extension);
}

bool isForbiddenInName(char16_t unit) {
  return unit < u' ' || WStringView(u"\"*/:<>?\\|").find(unit) != WStringView::npos;
}

std::optional<BasisName> MakeBasisName(WStringView name) {
  if (std::ranges::any_of(name, isForbiddenInName)) return std::nullopt;
  WString upper(name);
  Common::toUpper(upper);
  const WStringView text = upper;
  const std::size_t dot = text.rfind(u'.');
  // A dot with nothing but dots and spaces in front begins no extension: ".profile" becomes the
  // base PROFILE. In "a.tar.gz" the last dot counts, which gives ATAR and GZ.
  const bool hasExtension = dot != text.npos && text.find_first_not_of(u" .") < dot;

  BasisName basis;
  std::string base = shorten(text.substr(0, hasExtension ? dot : text.npos), baseLength, basis);
  const std::string extension = hasExtension ? shorten(text.substr(dot + 1), extensionLength, basis) : "";
  if (base.empty()) {
    // The name was empty or had only dots and spaces. Its tail follows the underscore: "_~1".
    base = "_";
    basis.isLossless = false;
    basis.shortTail = basis.longTail = 1;
  }
  basis.name = joinParts(base, extension);
  // "readme.txt" is lossless as README.TXT and still needs a long name for its small letters.
  basis.needsLongName = !basis.isLossless || text != name || !isAscii(name);
  return basis;
}

BasisName MakeShortName(WStringView name) {
  // The plus sign also makes the basis count as lossy, which an underscore put here would not.
  // With the forbidden units gone, MakeBasisName has a result for certain, so it can be
  // dereferenced.
  WString ascii(name);
  // A plus sign is allowed in long names only, and becomes an underscore in short ones.
  std::ranges::replace_if(
      ascii, [](char16_t unit) { return unit > 0x7F || isForbiddenInName(unit); }, u'+');
  return *MakeBasisName(ascii);
}

ShortName BasisName::withTail(char digit, std::optional<std::uint16_t> number) const {
  std::array<char, 8> tail{'~', digit};
  if (number) std::snprintf(tail.data(), tail.size(), "~%04X%c", unsigned{*number}, digit);
  ShortName made = name;
  const auto end = std::ranges::copy(std::string_view(tail.data()), made.begin() + (number ? shortTail : longTail)).out;
  // Where a character of two bytes didn't fit, the tail may begin at 5 and end in front of 7; the
  // eighth byte would then still be the old base's.
  std::fill(end, made.begin() + baseLength, ' ');
  return made;
}

}  // namespace resizer::Fat
