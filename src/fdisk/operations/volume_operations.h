// Making, changing and deleting a volume. Each does its work in its constructor, and throws what fails.
#pragma once

#include "fdisk/core/keys.h"

namespace Fdisk::Operation {

/// Writes nothing if the computer can't format what is asked for.
class Create {
 public:
  explicit Create(const Parameters& parameters);
  std::uint32_t volumeId() const { return volumeId_; }

 private:
  std::uint32_t volumeId_ = 0;
};

class Change {
 public:
  explicit Change(const Parameters& parameters);
};

class Delete {
 public:
  explicit Delete(const Parameters& parameters);
  /// The driver's failure. The volume stays then.
  const Common::Error& result() const { return result_; }

 private:
  Common::Error result_;
};

}  // namespace Fdisk::Operation
