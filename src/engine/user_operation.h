// An operation that the engine's caller brings along and puts into the queue.
#pragma once

#include <cstdint>

#include "common/text.h"

/// Given by its address as the argument of the command runUserOperation. The engine owns it from then on.
class UserOperation {
 public:
  virtual ~UserOperation() = default;
  /// The user queued it.
  virtual void apply() = 0;
  /// Answers how long it takes, in milliseconds.
  virtual std::uint64_t describe(Common::WString& title) = 0;
  virtual void undo() = 0;
  virtual void commit() = 0;
  /// It leaves the queue, carried out or not.
  virtual void discard() = 0;
};

inline UserOperation* userOperationOf(std::uint64_t argument) { return reinterpret_cast<UserOperation*>(argument); }
