// Calling functions that whoever uses the engine has set.
#pragma once

#include <atomic>
#include <exception>
#include <type_traits>

#include "common/trace.h"

/// What a hook throws must not leave the engine half changed. It counts as no answer, like a hook that isn't set.
template <class Result, class Hook, class... Arguments>
Result askHook(const std::atomic<Hook>& hook, Result noAnswer, const Arguments&... arguments) {
  const Hook set = hook;  // by one thread, while others call it
  if (!set) return noAnswer;
  try {
    if constexpr (std::is_void_v<std::invoke_result_t<Hook, const Arguments&...>>) {
      set(arguments...);
    } else {
      return set(arguments...);
    }
  } catch (const Common::Error& error) {
    traceText(1, error);
  } catch (const std::exception& error) {
    traceText(1, error.what());
  }
  return noAnswer;
}
