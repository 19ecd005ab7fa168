// Makes the engine's errors.
#pragma once

#include "common/catalogue.h"
#include "common/error.h"
#include "engine/engine_errors.h"

class stddisk;

/// An error of EngineError with the text that the user reads. It names the disk if there is one.
Common::Error engineFailure(std::uint32_t code, const Common::Error& cause = {}, const stddisk* disk = nullptr,
                            Common::Site site = {});
/// One whose code stands for several reasons.
Common::Error engineFailureSaying(TextId reason, std::uint32_t code, const stddisk* disk, Common::Site site = {});
