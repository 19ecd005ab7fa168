// Whether there are disks to work on, and what to tell the user if not.
#pragma once

#include <optional>

#include "common/error.h"
#include "processor/string.h"

namespace LuProcessor {

struct ComputerProblem {
  Processor::String caption;
  Processor::String text;  // may be empty
  Common::Error error;     // none when disks are missing rather than failing
};

/// Checks the engine's current computer, after it was opened. Nothing means that it can be used. The error is that of
/// the opening; without one the computer's own counts.
std::optional<ComputerProblem> findComputerProblem(Common::Error error = {});

}  // namespace LuProcessor
