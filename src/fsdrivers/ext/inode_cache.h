// One object for each ext inode that is in use, and for the few that were used last.
#pragma once

#include <list>
#include <unordered_map>

#include "fsdrivers/ext/ext_inode.h"

namespace extfs {

class ExtfsInodeCache {
 public:
  explicit ExtfsInodeCache(ExtfsDriver& driver) : driver_(driver) {}

  /// One without links is FileWrongKind.
  InodePtr GetCachedInode(std::uint32_t index);
  /// For an index that was just allocated.
  InodePtr CreateCachedInode(std::uint32_t index, const NewInode& wanted);
  /// Whether anybody holds it besides the caller and the cache.
  static bool IsInUse(const InodePtr& inode) { return inode.use_count() > 2; }
  void Forget(std::uint32_t index);

 private:
  InodePtr Add(InodePtr inode);

  ExtfsDriver& driver_;
  std::list<InodePtr> recent_;  // the one used last in front
  std::unordered_map<std::uint32_t, std::list<InodePtr>::iterator> byIndex_;
};

}  // namespace extfs
