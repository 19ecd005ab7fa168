// What an object of the model answers that has no counterpart of an operation.
#pragma once

#include "common/error_codes.h"

inline Common::Error notSupported() { return Common::ErrorRecord::create(Common::ErrorCode::operationNotSupported); }
