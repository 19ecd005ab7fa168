// Objects that live as long as somebody refers to them.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <type_traits>
#include <utility>

#include "common/error.h"

namespace Processor {

/// An error of the object runtime itself.
class Error : public Common::Error {
 public:
  using Common::Error::Error;
  explicit Error(Common::Error error) : Common::Error(std::move(error)) {}
};

/// Throws Error 0x10001.
[[noreturn]] void throwNullReference();

/// The count starts at 1 and belongs to whoever made the object; any thread may change it.
class RefObject {
 public:
  RefObject() = default;
  RefObject(const RefObject&) {}
  RefObject& operator=(const RefObject&) { return *this; }

  void addRef() const { count_.fetch_add(1, std::memory_order_relaxed); }
  /// False when the last reference is gone already and the object is being destroyed.
  bool addRefIfAlive() const;
  void release() const;

 protected:
  virtual ~RefObject() = default;

 private:
  mutable std::atomic<std::uint32_t> count_{1};
};

/// A reference that counts. Using an empty one throws Error 0x10001 instead of crashing.
template <class T>
class CountedPtr {
 public:
  CountedPtr() = default;
  CountedPtr(std::nullptr_t) {}
  CountedPtr(const CountedPtr& other) : CountedPtr(share(other.object_)) {}
  CountedPtr(CountedPtr&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
  template <class U>
  requires std::is_convertible_v<U*, T*> CountedPtr(const CountedPtr<U>& other) : CountedPtr(share(other.get())) {}
  template <class U>
  requires std::is_convertible_v<U*, T*> CountedPtr(CountedPtr<U>&& other) : object_(other.detach()) {}
  CountedPtr& operator=(CountedPtr other) noexcept {
    std::swap(object_, other.object_);
    return *this;
  }
  ~CountedPtr() {
    if (object_) object_->release();
  }

  /// Takes over the count of a new object.
  static CountedPtr adopt(T* object) {
    CountedPtr pointer;
    pointer.object_ = object;
    return pointer;
  }
  /// Adds a count to an object that others refer to as well, such as this.
  static CountedPtr share(T* object) {
    if (object) object->addRef();
    return adopt(object);
  }

  T* get() const { return object_; }
  /// Leaves the count to the caller.
  T* detach() { return std::exchange(object_, nullptr); }
  T& operator*() const {
    if (!object_) throwNullReference();
    return *object_;
  }
  T* operator->() const { return &**this; }
  explicit operator bool() const { return object_ != nullptr; }

  template <class U>
  bool operator==(const CountedPtr<U>& other) const {
    return object_ == other.get();
  }
  bool operator==(std::nullptr_t) const { return !object_; }

 private:
  T* object_ = nullptr;
};
template <class T>
using RefPtr = CountedPtr<T>;
template <class T>
using GCMember = CountedPtr<T>;

template <class T, class... Arguments>
CountedPtr<T> makeCounted(Arguments&&... arguments) {
  return CountedPtr<T>::adopt(new T(std::forward<Arguments>(arguments)...));
}

}  // namespace Processor
