// Where the parts of a backup object lie: inside it, so that few of them are allocated on their own.
#pragma once

#include <array>
#include <memory>
#include <tuple>

#include "fsdrivers/framework/errors.h"

namespace hfsplus {

/// What a backup object may have. Each class of a part says which of these it is.
enum class BackupMember {
  attributes,
  fileTimes,
  posixAttributes,
  extendedAttributeHead,
  dataFork,
  resourceFork,
  attributeFork,
  inlineAttribute,
  finderInfo,
  symlinkTarget,
  attributesSequence,
  deviceContent
};

/// Storage for one object of each class.
template <class... Objects>
class Aggregate {
 public:
  /// Whether an object of the class has its own storage here, or none: never that of another class.
  template <class Object>
  static constexpr bool takes = ((Object::member != Objects::member || std::is_same_v<Object, Objects>)&&...);

  /// Null for a part that it has no storage for.
  void* find(BackupMember member) {
    void* found = nullptr;
    (void)((Objects::member == member && (found = &std::get<Storage<Objects>>(storages_))) || ...);
    return found;
  }

 private:
  template <class Object>
  struct Storage {
    alignas(Object) std::array<std::byte, sizeof(Object)> bytes;
  };

  std::tuple<Storage<Objects>...> storages_;
};

class MemoryAllocator {
 public:
  virtual ~MemoryAllocator() = default;
  /// Storage that no other part has. FileInvalidRecord where there is none for it.
  virtual void* Allocate(BackupMember member) = 0;

 protected:
  static void* check(void* storage) { return storage ? storage : throw FileInvalidRecord(); }
};

/// Each part once.
template <class Aggregate>
class AggregateMemoryAllocator final : public MemoryAllocator {
 public:
  void* Allocate(BackupMember member) override { return check(aggregate_.find(member)); }

 private:
  Aggregate aggregate_;
};

/// So many parts, of any of the classes.
template <class Aggregate>
class SequenceMemoryAllocator final : public MemoryAllocator {
 public:
  explicit SequenceMemoryAllocator(std::size_t capacity)
      : aggregates_(std::make_unique<Aggregate[]>(capacity)), capacity_(capacity) {}

  void* Allocate(BackupMember member) override {
    void* storage = check(used_ < capacity_ ? aggregates_[used_].find(member) : nullptr);
    ++used_;
    return storage;
  }

 private:
  const std::unique_ptr<Aggregate[]> aggregates_;
  const std::size_t capacity_;
  std::size_t used_ = 0;
};

}  // namespace hfsplus
