/*
 * Turns file names from the text that callers use into the units that HFS+ stores, and back, and
 * puts stored names in order. Text enters through the constructor, which decomposes it and
 * exchanges colons and slashes; ToWideString undoes the exchange but not the decomposition. Names
 * read from a record pass through asStored unaltered. The comparisons walk raw big-endian bytes
 * without building a name, and the folded one uses a table made at its first call.
 */
#include "fsdrivers/hfsplus/names.h"

#include <unicode/normalizer2.h>
#include <unicode/uniset.h>

#include <algorithm>

namespace hfsplus {

using Common::WString;
using Common::WStringView;

namespace {

constexpr WStringView privateFolder = u"HFS+ Private Data";
// The stored name starts with four zero units that its text form leaves out: 4 + 17 = 21 units.
constexpr std::size_t privateFolderNuls = 4;

/// By Unicode 3.2, but for the ranges that Apple left out.
WString decompose(WStringView text) {
  // Nothing below 0x80 decomposes, so plain ASCII does without ICU.
  if (std::ranges::all_of(text, [](char16_t unit) { return unit < 0x80; })) return WString(text);
  UErrorCode status = U_ZERO_ERROR;
  // Built once and then frozen. Characters outside the set pass through as they are: U+00E9
  // becomes U+0065 U+0301, while U+212B, in a range left out, stays.
  static const icu::UnicodeSet decomposable = [&] {
    icu::UnicodeSet set(u"[[:age=3.2:]-[\\u2000-\\u2FFF\\uF900-\\uFAFF\\U0002F800-\\U0002FAFF]]", status);
    return *set.freeze();
  }();
  const icu::Normalizer2* all = icu::Normalizer2::getNFDInstance(status);
  if (U_FAILURE(status)) throw FileNoMemory();
  icu::UnicodeString result;
  icu::FilteredNormalizer2(*all, decomposable)
      .normalize({text.data(), static_cast<std::int32_t>(text.size())}, result, status);
  if (U_FAILURE(status)) throw FileNoMemory();
  return WString(result.getBuffer(), static_cast<std::size_t>(result.length()));
}

// Its own inverse, so one function serves both directions: a:b becomes a/b, and a/b becomes a:b
// again.
WString exchangeColonsAndSlashes(WString text) {
  for (char16_t& unit : text) unit = unit == u':' ? u'/' : unit == u'/' ? u':' : unit;
  return text;
}

/// The format's own lower case, fixed in 1997. It knows no letter that decomposes. 0: the unit is passed over.
const std::vector<char16_t>& foldingTable() {
  // Each step-th unit from first to last gets lower plus its distance from first. {0x0D0, 0x0D8,
  // 0x0F0, 8} turns 0xD0 into 0xF0 and 0xD8 into 0xF8, and leaves those between alone.
  struct Range {
    char16_t first, last, lower;  // lower: of the first
    unsigned step = 1;
  };
  // Zero folds to 0xFFFF because a 0 in the table means skip, so a name that begins with NULs
  // sorts behind ordinary ones.
  static constexpr Range ranges[] = {
      {0x000, 0x000, 0xFFFF},   {0x041, 0x05A, 0x061},    {0x0C6, 0x0C6, 0x0E6},    {0x0D0, 0x0D8, 0x0F0, 8},
      {0x0DE, 0x0DE, 0x0FE},    {0x110, 0x110, 0x111},    {0x126, 0x126, 0x127},    {0x132, 0x132, 0x133},
      {0x13F, 0x141, 0x140, 2}, {0x14A, 0x152, 0x14B, 8}, {0x166, 0x166, 0x167},    {0x181, 0x181, 0x253},
      {0x182, 0x184, 0x183, 2}, {0x186, 0x186, 0x254},    {0x187, 0x18B, 0x188, 4}, {0x189, 0x18A, 0x256},
      {0x18E, 0x18E, 0x1DD},    {0x18F, 0x18F, 0x259},    {0x190, 0x190, 0x25B},    {0x191, 0x198, 0x192, 7},
      {0x193, 0x193, 0x260},    {0x194, 0x194, 0x263},    {0x196, 0x196, 0x269},    {0x197, 0x197, 0x268},
      {0x19C, 0x19C, 0x26F},    {0x19D, 0x19D, 0x272},    {0x19F, 0x19F, 0x275},    {0x1A2, 0x1A4, 0x1A3, 2},
      {0x1A7, 0x1AC, 0x1A8, 5}, {0x1A9, 0x1AE, 0x283, 5}, {0x1B1, 0x1B2, 0x28A},    {0x1B3, 0x1B5, 0x1B4, 2},
      {0x1B7, 0x1B7, 0x292},    {0x1B8, 0x1BC, 0x1B9, 4}, {0x1C4, 0x1CA, 0x1C6, 3}, {0x1C5, 0x1CB, 0x1C6, 3},
      {0x1E4, 0x1E4, 0x1E5},    {0x1F1, 0x1F1, 0x1F3},    {0x1F2, 0x1F2, 0x1F3},    {0x391, 0x3A1, 0x3B1},
      {0x3A3, 0x3A9, 0x3C3},    {0x3E2, 0x3EE, 0x3E3, 2}, {0x402, 0x402, 0x452},    {0x404, 0x406, 0x454},
      {0x408, 0x40B, 0x458},    {0x40F, 0x40F, 0x45F},    {0x410, 0x418, 0x430},    {0x41A, 0x42F, 0x43A},
      {0x460, 0x474, 0x461, 2}, {0x478, 0x480, 0x479, 2}, {0x490, 0x4BE, 0x491, 2}, {0x4C3, 0x4CB, 0x4C4, 4},
      {0x531, 0x556, 0x561},    {0x10A0, 0x10C5, 0x10D0}, {0x2160, 0x216F, 0x2170}, {0xFF21, 0xFF3A, 0xFF41},
      {0x200C, 0x200F, 0},      {0x202A, 0x202E, 0},      {0x206A, 0x206F, 0},      {0xFEFF, 0xFEFF, 0}};
  static const std::vector<char16_t> table = [] {
    std::vector<char16_t> made(0x10000);
    // Units that no range names fold to themselves. With 0x10000 entries, a lookup by a 16-bit
    // unit can't leave the table.
    for (std::size_t unit = 0; unit < made.size(); ++unit) made[unit] = static_cast<char16_t>(unit);
    for (const Range& range : ranges) {
      for (unsigned unit = range.first; unit <= range.last; unit += range.step) {
        made[unit] = range.lower ? static_cast<char16_t>(range.lower + unit - range.first) : u'\0';
      }
    }
    return made;
  }();
  return table;
}

/// 0 at the end.
char16_t takeFolded(std::span<const std::byte>& units, const char16_t* table) {
  // Moves the caller's span past what it took, so repeated calls walk through the name. Skipped
  // units keep the loop going, hence 0 comes back only when fewer than two bytes are left.
  char16_t folded = 0;
  for (; folded == 0 && units.size() >= 2; units = units.subspan(2)) {
    folded = table[std::to_integer<unsigned>(units[0]) << 8 | std::to_integer<unsigned>(units[1])];
  }
  return folded;
}

}  // namespace

// The private folder is known by its plain text and gets the form with the zero units. That one is
// made through the default constructor, so this one doesn't call itself.
HFSPlusString::HFSPlusString(WStringView text)
    : units_(text == privateFolder ? MakePrivateDataFolderName().units_ : exchangeColonsAndSlashes(decompose(text))) {
  // Counted after decomposition, which can lengthen a name: 200 letters U+00E9 make 400 units.
  if (units_.size() > longest) throw FileNotSupported();
}

// Passes over the private folder's special case as well as the decomposition.
HFSPlusString HFSPlusString::notDecomposed(WStringView text) {
  return asStored(exchangeColonsAndSlashes(WString(text)));
}

HFSPlusString HFSPlusString::asStored(WString units) {
  if (units.size() > longest) throw FileNotSupported();
  HFSPlusString name;
  name.units_ = std::move(units);
  return name;
}

HFSPlusString HFSPlusString::read(Common::ByteView bytes, std::size_t offset, std::size_t length) {
  // Tested before asStored does it, so that a bad length on the disk is FileCorrupt and not
  // FileNotSupported.
  if (length > longest) throw FileCorrupt();
  WString units(length, u'\0');
  for (std::size_t i = 0; i < length; ++i) units[i] = load<u16>(bytes, offset + i * sizeof(u16)).value();
  return asStored(std::move(units));
}

HFSPlusString HFSPlusString::MakePrivateDataFolderName() {
  return asStored(WString(privateFolderNuls, u'\0').append(privateFolder));
}

HFSPlusString HFSPlusString::MakeINodeName(std::uint32_t number) {
  return asStored(Common::fromUtf8("iNode" + std::to_string(number)));
}

WString HFSPlusString::ToWideString() const {
  // The look at the first unit spares ordinary names the making of a second name to compare with.
  const bool isPrivateFolder = units_.starts_with(u'\0') && *this == MakePrivateDataFolderName();
  return isPrivateFolder ? WString(privateFolder) : exchangeColonsAndSlashes(units_);
}

void HFSPlusString::appendTo(Bytes& bytes) const {
  for (const char16_t unit : units_) append(bytes, bytesOf(u16(unit)));
}

std::strong_ordering compareFolded(std::span<const std::byte> first, std::span<const std::byte> second) {
  for (const char16_t* table = foldingTable().data();;) {
    const char16_t ours = takeFolded(first, table), theirs = takeFolded(second, table);
    // A name that ends first gives 0, which is below whatever the other still has, so ab comes
    // before ABC. Two zeros mean equal, even where case or skipped units differ.
    if (ours != theirs || ours == 0) return ours <=> theirs;
  }
}

// The high byte of a unit lies first, so the order of the bytes is that of the units: 00 E9 comes
// before 01 00.
std::strong_ordering compareExactly(std::span<const std::byte> first, std::span<const std::byte> second) {
  return std::lexicographical_compare_three_way(first.begin(), first.end(), second.begin(), second.end());
}

bool IsDotName(WStringView name) { return name == u"." || name == u".."; }

bool IsJournalFileName(WStringView name, std::uint32_t parentId) {
  return parentId == NodeId::rootFolder && (name == u".journal" || name == u".journal_info_block");
}

// The private folder is hidden under whatever parent, the journal's files in the root folder
// alone.
bool IsHiddenName(WStringView name, std::uint32_t parentId) {
  return name == privateFolder || IsJournalFileName(name, parentId);
}

}  // namespace hfsplus
