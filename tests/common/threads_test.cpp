/*
 * Checks that threads wake each other and that a timeout can be cancelled without a deadlock.
 */
#include "common/threads.h"

#include <gtest/gtest.h>

namespace Common {
namespace {

TEST(Threads, WakeEachOther) {
  Event request, answer;
  Semaphore items(0);
  int value = 0;
  const auto thread = startThread([&] {
    request.wait();
    value = 5;
    answer.set();
    items.releaseMany(3);
  });
  request.set();
  answer.wait();
  EXPECT_EQ(value, 5);
  for (int i = 0; i < 3; ++i) items.wait();
  EXPECT_FALSE(answer.waitFor(0));  // its wait took the signal
}

TEST(Timeout, FiresOnceOrIsCancelledUnderALockThatItsFunctionWants) {
  struct Shared {
    CriticalSection lock;
    Event began;
    std::atomic<int> calls{0};
  } shared;
  const auto function = [](void* data) {
    auto& its = *static_cast<Shared*>(data);
    its.began.set();
    const ScopedLock guard(its.lock);
    ++its.calls;
  };
  {
    TimeoutImpl timeout(function, &shared, 0);
    const ScopedLock guard(shared.lock);
    // From here the function is running and wants the lock that this thread holds, so a cancel
    // that waited for it would never come back. Leaving the block frees the lock before the
    // timeout is destroyed, and by then the call has to be over.
    shared.began.wait();
    timeout.cancel();
  }
  EXPECT_EQ(shared.calls, 1);
  { TimeoutImpl timeout(function, &shared, 60000); }
  EXPECT_EQ(shared.calls, 1);
}

}  // namespace
}  // namespace Common
