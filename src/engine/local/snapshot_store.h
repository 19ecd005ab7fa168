// The file that holds what snapshots save before it is overwritten.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>

#include "common/error.h"
#include "platform/linux/unique_fd.h"

/// All snapshots of the program share one. It has no name in its folder and is gone with the last of them.
class SnapshotStore {
 public:
  static std::shared_ptr<SnapshotStore> acquireStore();

  /// Answers where in the file the data lies.
  [[nodiscard]] Common::Error appendData(const void* data, std::size_t size, std::uint64_t& offset);
  [[nodiscard]] Common::Error readData(void* data, std::size_t size, std::uint64_t offset);

 private:
  [[nodiscard]] Common::Error openStoreFile();
  void growToPlannedSize();

  std::mutex lock_;  // of what follows
  UniqueFd file_;    // from the first append on
  std::uint64_t written_ = 0;
};
