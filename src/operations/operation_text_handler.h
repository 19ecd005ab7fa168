// Operations of a caller's own in the engine's queue: what they are called, and what happens to them in a commit.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "processor/string.h"

namespace LuProcessor {

/// Stands for one value that EngineCommand::setUserValue has put into the queue.
class OperationTextHandler {
 public:
  /// The value, and the serial number that the command answered: by that the engine lets go of it.
  OperationTextHandler(std::uint32_t value, std::uint32_t serial) : value_(value), serial_(serial) {}
  virtual ~OperationTextHandler() = default;

  std::uint32_t value() const { return value_; }
  std::uint32_t serial() const { return serial_; }

  virtual Processor::String getTitle() const = 0;
  /// What the progress shows of it; empty when that is the title.
  virtual Processor::String getDetail() const { return {}; }

  virtual bool confirmOperation(std::uint64_t /*current*/, std::uint64_t& /*wanted*/) { return false; }
  virtual void queryOperation(std::uint64_t& /*current*/, std::uint64_t& /*wanted*/, std::uint64_t& /*duration*/) {}
  virtual void releaseOperation() {}

 private:
  const std::uint32_t value_, serial_;
};

/// Those of the program. They belong to the engine's thread.
std::vector<std::unique_ptr<OperationTextHandler>>& operationTextHandlers();

// Null when there is none
OperationTextHandler* findOperationTextHandler(std::uint32_t value);
OperationTextHandler* findOperationTextHandlerByKind(std::uint32_t serial);

}  // namespace LuProcessor
