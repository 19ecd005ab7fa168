// Mounts for a test's own use.
#pragma once

#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>

#include <functional>
#include <thread>

/// Runs with mounts that nobody else sees and that end with it. Takes root's rights.
inline void runWithOwnMounts(const std::function<void()>& body) {
  std::thread([&] {
    ASSERT_EQ(unshare(CLONE_FS | CLONE_NEWNS), 0);
    ASSERT_EQ(mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr), 0);
    body();
  }).join();
}
