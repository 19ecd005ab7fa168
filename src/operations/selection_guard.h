// Looking at the engine without leaving a trace.
#pragma once

#include "common/error.h"

namespace LuProcessor {

/// While it exists, any computer, disk and holder may be selected and asked. Afterwards the engine stands where it
/// stood, with the last error that it had. Nothing that happens in between is queued. Guards nest.
class SelectionGuard {
 public:
  SelectionGuard();
  ~SelectionGuard();
  SelectionGuard(const SelectionGuard&) = delete;
  SelectionGuard& operator=(const SelectionGuard&) = delete;

 private:
  Common::Error lastError_;
};

}  // namespace LuProcessor
