// What has to be known of the blocks of all indexes until their changes are on the disk.
//
// A power cut may come between any two writes, and must hide no name that had nothing to do with the changes. So a
// block that passes entries on is written behind the one that gets them (index_edit.cpp), and what the tree on the disk
// still leads to isn't used for anything else.
#pragma once

#include <map>
#include <set>

#include "fsdrivers/ntfs/format.h"

namespace ntfs {

class NTFSDriver;

struct IndexBlockId {
  std::uint64_t record;
  Common::WStringView index;  // a constant
  std::uint64_t number;

  auto operator<=>(const IndexBlockId&) const = default;
};

class UnwrittenBlocks {
 public:
  enum class Role {
    none,
    isNew,  // nothing on the disk leads to it
    receives,
    gives,
  };

  explicit UnwrittenBlocks(NTFSDriver& driver) : driver_(driver) {}

  /// Since everything was last written back.
  Role RoleOf(const IndexBlockId& block);
  /// The first one holds.
  void NoteRole(const IndexBlockId& block, Role role);

  /// It can be taken again after FreeBlocks().
  void FreeLater(const IndexBlockId& block) { freed_.insert(block); }
  bool HasFreed() const { return !freed_.empty(); }
  /// Writes everything back first.
  void FreeBlocks();

  /// For a file that is deleted.
  void Forget(std::uint64_t record);

 private:
  void forgetWritten();

  NTFSDriver& driver_;
  std::map<IndexBlockId, Role> roles_;
  std::uint64_t writeBack_ = 0;  // since which they are noted
  std::set<IndexBlockId> freed_;
};

}  // namespace ntfs
