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
Processor::String formatSizeText(double bytes, Processor::SizeUnit unit);

}  // namespace LuProcessor
