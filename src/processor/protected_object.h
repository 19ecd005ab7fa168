// Base of objects that several threads use.
#pragma once

#include "common/threads.h"

namespace Processor {

class ProtectedObject {
 protected:
  ~ProtectedObject() = default;
  mutable Common::CriticalSection lock;
};

}  // namespace Processor
