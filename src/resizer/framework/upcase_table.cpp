/*
 * Fills a table of 65536 code units so that indexing it with a unit gives its upper case. It
 * starts as the identity, and a compact list of lower-case ranges then shifts the entries that
 * differ.
 */
#include "resizer/framework/upcase_table.h"

#include <cstdint>
#include <numeric>

namespace resizer {

namespace {

// One run of lower-case units. The distance to the capital is added, so it is negative where
// capitals come first and positive where they follow: 0x00FF plus 121 gives 0x0178.
struct LowerCaseRange {
  char16_t first;
  std::uint8_t count;
  std::int16_t delta;  // -1: upper and lower case take turns
};

constexpr LowerCaseRange lowerCase[] = {
    {0x0061, 26, -32}, {0x00E0, 23, -32}, {0x00F8, 7, -32},  {0x00FF, 1, 121},  {0x0101, 24, -1},  {0x0133, 3, -1},
    {0x013A, 8, -1},   {0x014B, 23, -1},  {0x017A, 3, -1},   {0x0183, 2, -1},   {0x0188, 1, -1},   {0x018C, 1, -1},
    {0x0192, 1, -1},   {0x0199, 1, -1},   {0x01A1, 3, -1},   {0x01A8, 1, -1},   {0x01AD, 1, -1},   {0x01B0, 1, -1},
    {0x01B4, 2, -1},   {0x01B9, 1, -1},   {0x01BD, 1, -1},   {0x01C6, 1, -2},   {0x01C9, 1, -2},   {0x01CC, 1, -2},
    {0x01CE, 8, -1},   {0x01DD, 1, -79},  {0x01DF, 9, -1},   {0x01F3, 1, -2},   {0x01F5, 1, -1},   {0x01FB, 15, -1},
    {0x0253, 1, -210}, {0x0254, 1, -206}, {0x0256, 2, -205}, {0x0259, 1, -202}, {0x025B, 1, -203}, {0x0260, 1, -205},
    {0x0263, 1, -207}, {0x0268, 1, -209}, {0x0269, 1, -211}, {0x026F, 1, -211}, {0x0272, 1, -213}, {0x0275, 1, -214},
    {0x0283, 1, -218}, {0x0288, 1, -218}, {0x028A, 2, -217}, {0x0292, 1, -219}, {0x03AC, 1, -38},  {0x03AD, 3, -37},
    {0x03B1, 17, -32}, {0x03C2, 1, -31},  {0x03C3, 9, -32},  {0x03CC, 1, -64},  {0x03CD, 2, -63},  {0x03E3, 7, -1},
    {0x0430, 32, -32}, {0x0451, 12, -80}, {0x045E, 2, -80},  {0x0461, 17, -1},  {0x0491, 24, -1},  {0x04C2, 2, -1},
    {0x04C8, 1, -1},   {0x04CC, 1, -1},   {0x04D1, 14, -1},  {0x04EF, 4, -1},   {0x04F9, 1, -1},   {0x0561, 38, -48},
    {0x1E01, 75, -1},  {0x1EA1, 45, -1},  {0x1F00, 8, 8},    {0x1F10, 6, 8},    {0x1F20, 8, 8},    {0x1F30, 8, 8},
    {0x1F40, 6, 8},    {0x1F51, 1, 8},    {0x1F53, 1, 8},    {0x1F55, 1, 8},    {0x1F57, 1, 8},    {0x1F60, 8, 8},
    {0x1F70, 2, 74},   {0x1F72, 4, 86},   {0x1F76, 2, 100},  {0x1F78, 2, 128},  {0x1F7A, 2, 112},  {0x1F7C, 2, 126},
    {0x1FB0, 2, 8},    {0x1FD0, 2, 8},    {0x1FE0, 2, 8},    {0x1FE5, 1, 7},    {0x2170, 16, -16}, {0x24D0, 26, -26},
    {0xFF41, 26, -32}};

}  // namespace

void BuildUpcaseTable(std::span<char16_t, upcaseTableSize> table) {
  std::iota(table.begin(), table.end(), u'\0');
  for (const LowerCaseRange& range : lowerCase) {
    // Where the cases alternate, a step of 2 skips the capitals in between. The range at 0x0101
    // with count 24 thus changes 0x0101, 0x0103 and so on up to 0x012F, each to the unit before
    // it.
    const unsigned step = range.delta == -1 ? 2 : 1;
    for (unsigned i = 0; i < range.count; ++i) {
      // The delta is added to what the entry already holds. Ranges must not overlap, or a unit
      // would be shifted twice.
      char16_t& entry = table[range.first + i * step];
      entry = static_cast<char16_t>(entry + range.delta);
    }
  }
}

}  // namespace resizer
