// Where all writes to a disk pass, so that a snapshot can save what they are about to replace.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

class VxDrive;

namespace vx {

/// Hears of each write before it is made, and may hold it back. May be told of the same one twice.
class WriteWatcher {
 public:
  virtual ~WriteWatcher() = default;
  virtual void beforeWrite(const VxDrive& drive, std::uint64_t first, std::uint64_t count) = 0;
};

class WriteGate {
 public:
  void enter(const VxDrive& drive, std::uint64_t first, std::uint64_t count);
  void leave();

  /// No write is under way from its return until resume().
  void pause();
  void resume();
  void addWatcher(std::shared_ptr<WriteWatcher> watcher);
  void removeWatcher(const WriteWatcher& watcher);

  /// What the kernel has mounted is written to past the gate, so a disk has either mounts of this program or snapshots.
  enum User { snapshot, mount };
  /// False while there is one of the other kind.
  bool admit(User user);
  void dismiss(User user);

 private:
  std::mutex lock_;
  std::condition_variable changed_;
  std::vector<std::shared_ptr<WriteWatcher>> watchers_;
  std::uint64_t changes_ = 0;  // to the watchers
  int running_ = 0, pauses_ = 0;
  int users_[2] = {};  // of each kind
};

}  // namespace vx
