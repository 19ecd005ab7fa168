// What an object of the model answers that has no counterpart of an operation.
#pragma once

#include "fdisk/error.h"

inline Common::Error notSupported() { return Fdisk::coreError(Common::ErrorCode::operationNotSupported); }
