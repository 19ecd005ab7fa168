// Counted objects of which there is at most one at a time.
#pragma once

#include "common/threads.h"
#include "processor/ref_object.h"

namespace Processor {

/// Publishes one T, which derives from RefObject and needs no arguments. It lives while somebody refers to it.
template <class T>
class Singleton final : public T {
 public:
  /// A new one when there is none. Without create, empty until one was made for the first time.
  static CountedPtr<T> instance(bool create) {
    Slot& slot = Singleton::slot();
    const std::scoped_lock lock(slot.lock);
    if (slot.object && slot.counts->addRefIfAlive()) return CountedPtr<T>::adopt(slot.object);
    if (!create && !slot.madeOnce) return nullptr;
    auto* made = new Singleton;
    slot.object = made;
    slot.counts = made;
    slot.madeOnce = true;
    return CountedPtr<T>::adopt(made);
  }

  /// Whoever asks next gets a new one; those who refer to the present one keep it.
  static void shutdown() {
    Slot& slot = Singleton::slot();
    const std::scoped_lock lock(slot.lock);
    slot.object = nullptr;
  }

 private:
  struct Slot {
    Common::CriticalSection lock;
    T* object = nullptr;
    const RefObject* counts = nullptr;  // kept apart: object can't be converted while it is being destroyed
    bool madeOnce = false;
  };
  static Slot& slot() {
    static Slot slot;
    return slot;
  }

  Singleton() = default;
  ~Singleton() override {
    Slot& slot = Singleton::slot();
    const std::scoped_lock lock(slot.lock);
    if (slot.object == this) slot.object = nullptr;
  }
};

}  // namespace Processor
