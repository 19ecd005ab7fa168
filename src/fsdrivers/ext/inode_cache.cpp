/*
 * Hands out one shared object for each inode index, so that its users share one state, and keeps
 * those used last. A list holds the order of use and a map finds the place in it; both must change
 * together.
 */
#include "fsdrivers/ext/inode_cache.h"

#include "fsdrivers/ext/ext_driver.h"

namespace extfs {

constexpr std::size_t cachedInodes = 32;

InodePtr ExtfsInodeCache::GetCachedInode(std::uint32_t index) {
  if (const auto known = byIndex_.find(index); known != byIndex_.end()) {
    recent_.splice(recent_.begin(), recent_, known->second);
    return recent_.front();
  }
  // No name leads to the journal and its like.
  if (index != rootIndex && index < driver_.superblock().firstOrdinaryInode() - 1) throw FileCorrupt();
  return Add(std::make_shared<ExtfsInode>(driver_, index));
}

InodePtr ExtfsInodeCache::CreateCachedInode(std::uint32_t index, const NewInode& wanted) {
  if (byIndex_.contains(index)) throw FileCorrupt();
  return Add(std::make_shared<ExtfsInode>(driver_, index, wanted));
}

InodePtr ExtfsInodeCache::Add(InodePtr inode) {
  // Starts at the end used longest ago and passes over inodes held elsewhere, so the cache can
  // outgrow its limit while many are in use.
  for (auto old = recent_.end(); recent_.size() >= cachedInodes && old != recent_.begin();) {
    if ((--old)->use_count() > 1) continue;
    byIndex_.erase((*old)->index());
    old = recent_.erase(old);
  }
  recent_.push_front(inode);
  byIndex_[inode->index()] = recent_.begin();
  return inode;
}

void ExtfsInodeCache::Forget(std::uint32_t index) {
  if (const auto known = byIndex_.extract(index)) recent_.erase(known.mapped());
}

}  // namespace extfs
