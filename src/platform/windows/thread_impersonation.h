// Whom a thread acts for.
#pragma once

#include "common/error.h"
#include "platform/windows/layer.h"

namespace Windows {

/// The thread acts for this user, or for the program's own, until the object goes. Then it is as before.
class ThreadImpersonationScope {
 public:
  static constexpr std::uint32_t tokenUnreadable = 0x141771, impersonationFailed = 0x141772, revertFailed = 0x141773;

  /// Throws when the thread can't change.
  explicit ThreadImpersonationScope(ThreadToken token = 0);
  ~ThreadImpersonationScope();
  ThreadImpersonationScope(const ThreadImpersonationScope&) = delete;
  ThreadImpersonationScope& operator=(const ThreadImpersonationScope&) = delete;

 private:
  ThreadToken saved_ = 0;
};

}  // namespace Windows
