// Numbers and sizes as columns and lines show them.
#pragma once

#include <cstdint>
#include <utility>

#include "processor/number_format.h"
#include "processor/size_format.h"
#include "processor/string.h"

namespace LuProcessor {

/// Usually with the language's digit groups.
Processor::String formatNumberText(std::uint64_t number, Processor::NumberStyle style = Processor::languageNumber);

/// In place of a unit: the largest of which there is one.
inline constexpr Processor::SizeUnit fittingUnit{5};
Processor::String formatSizeText(double bytes, Processor::SizeUnit unit = fittingUnit, int precision = -1);
inline Processor::String formatSizeText(std::uint64_t sectors, std::uint32_t sectorSize) {
  return formatSizeText(static_cast<double>(sectors) * sectorSize);
}

/// Where something begins and ends on a disk, in the same unit.
std::pair<Processor::String, Processor::String> formatPlaceTexts(std::uint64_t first, std::uint64_t end,
                                                                 std::uint32_t sectorSize);

/// In percent, without the sign; "<1" for less than one. The whole must not be 0.
Processor::String formatShareText(std::uint64_t part, std::uint64_t whole);

}  // namespace LuProcessor
