// What the backup objects of HFS+ are made of.
#pragma once

#include <vector>

#include "fsdrivers/framework/backup_object.h"
#include "fsdrivers/hfsplus/backup/memory_allocator.h"

namespace hfsplus {

// Makes one backup object out of several: parts are appended in order, and their records are
// played back as if they came from one source. The kind, bufferSize and bufferAlignment describe
// the next record, so a caller looks at them before each ReadRecord.
class HFSPlusBackupedItem : public FileSystemDriver::BackupObject {
 public:
  using Kind = FileSystemDriver::BackupRecordKind;
};

/// Gives the records of its parts, one part after the other.
template <class Aggregate, class Allocator = AggregateMemoryAllocator<Aggregate>>
class HFSPlusBackupObject : public HFSPlusBackupedItem {
 public:
  template <class... Arguments>
  explicit HFSPlusBackupObject(Arguments... ofAllocator) : allocator_(ofAllocator...) {}
  HFSPlusBackupObject(const HFSPlusBackupObject&) = delete;

  template <class Object, class... Arguments>
  void Append(Arguments&&... arguments) {
    static_assert(Aggregate::template takes<Object>);
    void* const storage = allocator_.Allocate(Object::member);
    // Owned from here on, so that the object is destroyed if push_back throws.
    SubObject made(new (storage) Object(std::forward<Arguments>(arguments)...));
    subObjects_.push_back(std::move(made));
    announce();
  }

  std::uint64_t ReadRecord(std::span<std::byte> buffer) final {
    if (current_ == subObjects_.size()) return 0;
    const std::uint64_t length = subObjects_[current_]->ReadRecord(buffer);
    announce();
    return length;
  }

 private:
  // Runs the destructor and frees nothing, since the memory belongs to allocator_.
  struct DestroyInPlace {
    void operator()(FileSystemDriver::BackupObject* object) const { std::destroy_at(object); }
  };
  using SubObject = std::unique_ptr<FileSystemDriver::BackupObject, DestroyInPlace>;

  // Passes over parts that have ended, even before their first record, and takes on the values of
  // the next one.
  void announce() {
    while (current_ < subObjects_.size() && subObjects_[current_]->kind == Kind::EndOfRecords) ++current_;
    kind = Kind::EndOfRecords;
    if (current_ == subObjects_.size()) return;
    kind = subObjects_[current_]->kind;
    bufferSize = subObjects_[current_]->bufferSize;
    bufferAlignment = subObjects_[current_]->bufferAlignment;
  }

  // Declared before subObjects_ and therefore destroyed after it: the parts live in its storage.
  Allocator allocator_;
  std::vector<SubObject> subObjects_;
  std::size_t current_ = 0;
};

}  // namespace hfsplus
