/*
 * Remembers what part each index block plays in changes that aren't on the disk yet, and which
 * blocks are to be freed once they are. Both methods for roles first drop what an earlier
 * write-back has settled, while freed blocks wait for FreeBlocks(), which forces one.
 */
#include "fsdrivers/ntfs/indexes/unwritten_blocks.h"

#include "fsdrivers/ntfs/ntfs_driver.h"

namespace ntfs {

void UnwrittenBlocks::forgetWritten() {
  // exchange() returns the count under which the roles were noted. If the driver has counted on
  // since, they no longer hold.
  if (std::exchange(writeBack_, driver_.GetWriteBackCount()) != driver_.GetWriteBackCount()) roles_.clear();
}

UnwrittenBlocks::Role UnwrittenBlocks::RoleOf(const IndexBlockId& block) {
  forgetWritten();
  const auto found = roles_.find(block);
  return found == roles_.end() ? Role::none : found->second;
}

void UnwrittenBlocks::NoteRole(const IndexBlockId& block, Role role) {
  forgetWritten();
  roles_.emplace(block, role);
}

void UnwrittenBlocks::FreeBlocks() {
  if (freed_.empty()) return;
  driver_.WriteBackDirtyBlocks();
  // Goes over a copy, since the loop erases from the set. Blocks of a record that is changing stay
  // there for the next call.
  for (const IndexBlockId& block : std::set(freed_)) {
    const FileRecordRef record = driver_.records().Get(block.record);
    if (record->isChanging()) continue;  // a full volume is written back in the middle of that
    constexpr std::uint64_t noLimit = ~std::uint64_t{0};
    Bitmap(record->FindAttribute(AttributeType::Bitmap, block.index), noLimit).Free(block.number, 1);
    freed_.erase(block);
  }
}

void UnwrittenBlocks::Forget(std::uint64_t record) {
  std::erase_if(roles_, [&](const auto& each) { return each.first.record == record; });
  std::erase_if(freed_, [&](const IndexBlockId& block) { return block.record == record; });
}

}  // namespace ntfs
