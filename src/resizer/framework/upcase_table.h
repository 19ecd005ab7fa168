// The upper case of each UTF-16 code unit, as a new NTFS volume has it.
#pragma once

#include <cstddef>
#include <span>

namespace resizer {

inline constexpr std::size_t upcaseTableSize = 0x10000;

void BuildUpcaseTable(std::span<char16_t, upcaseTableSize> table);

}  // namespace resizer
