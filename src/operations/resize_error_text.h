// What was wrong with a file system, in words for the user.
#pragma once

#include "common/error.h"
#include "processor/string.h"

namespace LuProcessor {

/// The text for an error of the file systems, else what the error says of itself. Empty without an error.
Processor::String describeResizeError(const Common::Error& error);

/// Lets every description of an error use these texts, also where such an error is only the cause. Call it once.
void provideResizeErrorTexts();

}  // namespace LuProcessor
