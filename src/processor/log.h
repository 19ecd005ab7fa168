// Messages for the trace log.
#pragma once

#include <cstddef>

#include "common/error.h"
#include "processor/string.h"
#include "processor/variant.h"

namespace Processor {

/// The pattern is filled in only when the log takes messages of this level.
void logMessage(int level, int module, int tag, Common::WStringView pattern, const Variant* arguments,
                std::size_t count);
void logError(int level, const Common::Error& error);

}  // namespace Processor
