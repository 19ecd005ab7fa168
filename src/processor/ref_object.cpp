#include "processor/ref_object.h"

#include "common/error_codes.h"

namespace Processor {

void throwNullReference() {
  throw Error(Common::ErrorRecord::createNarrow(Common::ErrorCode::nullReference, "Attempt to use null reference."));
}

bool RefObject::addRefIfAlive() const {
  std::uint32_t count = count_.load(std::memory_order_relaxed);
  while (count != 0 && !count_.compare_exchange_weak(count, count + 1, std::memory_order_relaxed)) {
  }
  return count != 0;
}

void RefObject::release() const {
  // What other threads did to the object comes before its end.
  if (count_.fetch_sub(1, std::memory_order_acq_rel) == 1) delete this;
}

}  // namespace Processor
