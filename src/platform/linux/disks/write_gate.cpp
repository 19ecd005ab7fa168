/*
 * Counts writes under way and pauses under one mutex, so that each side can wait until the other's
 * count is zero. A write calls enter() before and leave() after it, and a pause lasts until
 * resume(). Apart from that, admit() and dismiss() count users of two kinds that exclude each
 * other.
 */
#include "platform/linux/disks/write_gate.h"

namespace vx {

void WriteGate::enter(const VxDrive& drive, std::uint64_t first, std::uint64_t count) {
  std::unique_lock guard(lock_);
  // A write that a watcher holds back isn't under way yet, or nobody could add another watcher meanwhile.
  for (std::uint64_t seen = 0;;) {
    changed_.wait(guard, [&] { return pauses_ == 0; });
    if (seen == changes_) break;
    seen = changes_;
    // A copy, for the watchers are called without the lock and the list may change meanwhile. If
    // changes_ has moved by then, another round tells the watchers again.
    const auto watchers = watchers_;
    guard.unlock();
    for (const auto& watcher : watchers) watcher->beforeWrite(drive, first, count);
    guard.lock();
  }
  ++running_;
}

void WriteGate::leave() {
  const std::scoped_lock guard(lock_);
  if (--running_ == 0) changed_.notify_all();
}

void WriteGate::pause() {
  std::unique_lock guard(lock_);
  // Counted before the wait, so that no new write gets in while those under way finish.
  ++pauses_;
  changed_.wait(guard, [&] { return running_ == 0; });
}

void WriteGate::resume() {
  const std::scoped_lock guard(lock_);
  --pauses_;
  changed_.notify_all();
}

void WriteGate::addWatcher(std::shared_ptr<WriteWatcher> watcher) {
  const std::scoped_lock guard(lock_);
  watchers_.push_back(std::move(watcher));
  ++changes_;
}

void WriteGate::removeWatcher(const WriteWatcher& watcher) {
  const std::scoped_lock guard(lock_);
  std::erase_if(watchers_, [&](const auto& known) { return known.get() == &watcher; });
  ++changes_;
}

bool WriteGate::admit(User user) {
  const std::scoped_lock guard(lock_);
  if (users_[user == snapshot ? mount : snapshot] != 0) return false;
  ++users_[user];
  return true;
}

void WriteGate::dismiss(User user) {
  const std::scoped_lock guard(lock_);
  --users_[user];
}

}  // namespace vx
