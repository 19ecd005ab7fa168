// Numbers and sizes as columns and lines show them.
#pragma once

#include <cstdint>

#include "processor/size_format.h"
#include "processor/string.h"

namespace LuProcessor {

/// With the language's digit groups.
Processor::String formatNumberText(std::uint64_t number);

/// In the largest unit of which there is one.
Processor::String formatSizeText(double bytes);
inline Processor::String formatSizeText(std::uint64_t sectors, std::uint32_t sectorSize) {
  return formatSizeText(static_cast<double>(sectors) * sectorSize);
}
Processor::String formatSizeText(double bytes, Processor::SizeUnit unit);

/// In percent, without the sign; "<1" for a little. The whole must not be 0.
Processor::String formatShareText(std::uint64_t part, std::uint64_t whole);

}  // namespace LuProcessor
