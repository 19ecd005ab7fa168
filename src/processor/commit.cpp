/*
 * Keeps the merged progress of a run and passes each change on. A report becomes a change for
 * setProgress, which merges it under the lock and then hands on the change alone, not the merged
 * state; CommitImpl gives it to each listener in a copy of its list. Questions go a similar way:
 * the messenger is copied out under the lock and asked after the unlock.
 */
#include "processor/commit.h"

#include <algorithm>

namespace Processor {

// Listeners and the messenger may wait for the window's thread, which may ask this object something meanwhile: they are
// never called with the lock held.

void ProgressCommitImpl::setProgress(const ProgressState& change) {
  {
    const Common::ScopedLock guard(lock);
    state_.merge(change);
  }
  handleProgress(change);
}

ProgressState ProgressCommitImpl::getProgress() const {
  const Common::ScopedLock guard(lock);
  return state_;
}

void ProgressCommitImpl::setHandler(CountedPtr<Messenger> handler) {
  const Common::ScopedLock guard(lock);
  // The old messenger leaves in the parameter, which outlives the guard, so it is released after
  // the unlock.
  std::swap(handler_, handler);
}

CountedPtr<Messenger> ProgressCommitImpl::getHandler() const {
  const Common::ScopedLock guard(lock);
  return handler_;
}

std::uint32_t ProgressCommitImpl::callHandler(const MessageRecord& message) {
  const CountedPtr<Messenger> handler = getHandler();
  return handler ? handler->askUser(message) : 0;
}

bool ProgressCommitImpl::report(const Report& report) {
  ProgressState change;
  if (report.flags & Report::hasTitle) {
    change.flags |= ProgressState::hasText;
    change.text = report.title;
  }
  if (report.flags & Report::hasText) {
    change.flags |= ProgressState::hasSubText;
    change.subText = report.text;
  }
  if (report.flags & Report::hasPercent) {
    change.flags |= ProgressState::hasTotal | ProgressState::hasValue;
    // A percentage is a value out of 100: 40 gives total 100 and value 40.
    change.total = 100;
    change.value = report.percent;
  }
  setProgress(change);
  return true;
}

InterfaceRef CommitImpl::queryInterface(std::uint32_t id) { return findInterface<Commit, Progress>(this, id); }

const MetaClass& CommitImpl::getMetaClass() const { return InterfaceMetaClass<Commit>::instance(); }

void CommitImpl::handleProgress(const ProgressState& state) {
  for (const auto& listener : listeners()) listener->handleProgress(state);
}

void CommitImpl::cancel() {
  // Set first, so that a listener asking isCancelled during onCancel finds it set.
  cancelled_ = true;
  for (const auto& listener : listeners()) listener->onCancel();
}

void CommitImpl::addListener(CountedPtr<ProgressHandler> listener) {
  if (!listener) throwNullReference();
  const Common::ScopedLock guard(lock);
  listeners_.push_back(std::move(listener));
}

void CommitImpl::removeListener(ProgressHandler* listener) {
  CountedPtr<ProgressHandler> removed;  // released behind the lock: its end may call back
  const Common::ScopedLock guard(lock);
  const auto found =
      std::find_if(listeners_.begin(), listeners_.end(), [&](const auto& each) { return each.get() == listener; });
  // Only the first match goes: a listener added twice is still told once.
  if (found == listeners_.end()) return;
  removed = std::move(*found);
  listeners_.erase(found);
}

std::vector<CountedPtr<ProgressHandler>> CommitImpl::listeners() const {
  const Common::ScopedLock guard(lock);
  // The copy counts a reference to each listener, so one removed during a round stays alive until
  // the round ends.
  return listeners_;
}

}  // namespace Processor
