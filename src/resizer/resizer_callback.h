// How the resizer's caller hears of an operation while it runs.
#pragma once

#include <cstdint>

#include "common/error.h"

/// Called from threads of the resizer, never from two at once.
struct ResizerCallback {
  virtual ~ResizerCallback() = default;
  /// Bytes: written so far, counted from the options' progress base.
  virtual void progress(std::uint32_t done, std::uint32_t total, std::uint64_t bytes, std::uint64_t value) = 0;
  /// Something went wrong that doesn't end the operation.
  virtual void error(const Common::Error& error) = 0;
};
