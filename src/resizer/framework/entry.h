// The border of the resizer: inside, failures are thrown; outside, they are answered.
#pragma once

#include <new>

#include "common/error_codes.h"
#include "resizer/errors.h"

namespace resizer {

template <class Operation>
Common::Error runEntry(Operation&& operation) {
  try {
    operation();
    return {};
  } catch (const Common::Error& error) {
    if (error.code() != Common::ErrorCode::noBufferMemory) return error;
  } catch (const std::bad_alloc&) {
  }
  return NotEnoughMemory();
}

}  // namespace resizer
