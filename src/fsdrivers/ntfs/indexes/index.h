// A B-tree of NTFS: the names of a directory, or one of the system's tables.
//
// A change works on copies of the nodes (index_edit.cpp). They are written once everything that it needs has been
// found, so a full volume never leaves half a tree.
#pragma once

#include <map>
#include <set>

#include "fsdrivers/ntfs/indexes/index_buffer_allocator.h"
#include "fsdrivers/ntfs/indexes/index_node.h"
#include "fsdrivers/ntfs/indexes/unwritten_blocks.h"
#include "fsdrivers/ntfs/records/base_file_record.h"

namespace ntfs {

struct IndexKind {
  Common::WStringView name;
  AttributeType indexedType;
  disk::Collation collation;
  std::size_t smallestKey;
};

inline constexpr IndexKind fileNameIndex{u"$I30", AttributeType::FileName, disk::Collation::FileName, sizeof(FileName)};

/// A step of the way down: the entry that is meant, or the child that was taken.
struct IndexPosition {
  std::uint64_t vcn;
  std::shared_ptr<const IndexNode> node;
  std::size_t place;
};

class Index {
 public:
  Index(FileRecordRef record, const IndexKind& kind);
  /// Gives a new file an index without entries.
  static void ResetRoot(BaseFileRecord& record, const IndexKind& kind);

  /// Of a name, the entry that is spelled exactly so, else any that differs only in case.
  std::optional<IndexEntry> Find(ByteSpan key);
  /// Throws FileExists when Find() answers one.
  void Insert(const IndexEntry& entry);
  /// All of them or none. Throws FileCorrupt for a key that isn't there.
  void Erase(const std::vector<Bytes>& keys);
  /// The entry with the same key.
  void Replace(const IndexEntry& entry);

  /// Rises with every change: an iterator from before is no longer to be used.
  std::uint64_t generation() const { return generation_; }

 private:
  friend class IndexIterator;
  using Path = std::vector<IndexPosition>;
  using Role = UnwrittenBlocks::Role;
  static constexpr std::uint64_t rootVcn = ~std::uint64_t{0};
  static constexpr std::size_t greatestDepth = 32;

  struct Leftovers {
    std::set<std::uint64_t> visited;
    std::vector<IndexEntry> entries;
    std::vector<std::uint64_t> children;
  };

  void OpenRoot();
  std::shared_ptr<IndexNode> parse(Common::ByteView node) const;
  std::shared_ptr<const IndexNode> GetBlock(std::uint64_t vcn);
  void trimNodes();
  int compare(ByteSpan first, ByteSpan second, bool exact) const;
  void descend(Path& path, std::uint64_t vcn);
  bool search(Path& path, ByteSpan key, bool exact);
  std::uint32_t blockSize() const { return header_.blockSize.value(); }
  std::uint64_t numberOf(std::uint64_t vcn) const { return vcn / header_.blockUnits; }
  std::uint64_t blockCount() const;

  // index_edit.cpp
  void change(const std::function<void()>& work);
  void changeWithinRoom(const std::function<void()>& work);
  void changeOnce(const std::function<void()>& work);
  void dropLeftovers();
  void cutLeftovers(std::uint64_t vcn, std::optional<ByteSpan> lower, std::optional<ByteSpan> upper, std::size_t depth,
                    Leftovers& left);
  bool isStale(const IndexEntry& entry) const;
  IndexNode& edit(std::uint64_t vcn);
  std::uint64_t InsertAt(const IndexEntry& entry);
  void eraseKey(ByteSpan key);
  void DescendToPredecessor(Path& path);
  void eraseFromLeaf(Path& path);
  void CollapseEmptyBlock(Path& path);
  bool ReplaceEmptyLeaf(Path& path);
  void splitFullBlocks(Path& path);
  void SplitBlock(std::uint64_t vcn, const IndexPosition& parent);
  std::size_t rootSize(std::size_t entriesSize) const;
  bool canHold(std::uint64_t vcn, std::size_t entriesSize) const;
  bool mustPushDownRoot() const;
  void PushDownRoot();
  UnwrittenBlocks& unwritten() const;
  void noteGiver(std::uint64_t vcn, bool toParent = false);
  void noteReceiver(std::uint64_t vcn);
  std::uint64_t AllocateBlock();
  void FreeBlock(std::uint64_t vcn);
  void EnsureAllocation(std::uint64_t blocks);
  IndexBufferAllocator allocator() const;
  IndexBlockId idOf(std::uint64_t vcn) const { return {record_->number(), kind_.name, numberOf(vcn)}; }
  void WriteBlock(std::uint64_t vcn, Role role);
  void writeRootAndNewBlocks();
  void writeChanges();

  const FileRecordRef record_;
  const IndexKind kind_;
  const AttributeRef rootAttribute_;
  disk::IndexRoot header_;
  std::map<std::uint64_t, std::shared_ptr<const IndexNode>> nodes_;  // the root, and the blocks that were used of late
  std::uint64_t generation_ = 0;
  bool mayHoldLeftovers_;

  // Of the change in hand
  std::map<std::uint64_t, std::shared_ptr<IndexNode>> changed_;
  std::set<std::uint64_t> taken_, freed_;
  std::set<std::uint64_t> reused_;     // of those that it had freed
  std::vector<std::uint64_t> givers_;  // blocks that have passed entries on to other nodes, in that order
  std::set<std::uint64_t> receivers_;  // and those that have got them
  bool mustComeLater_ = false;         // than what was changed before it
  bool isCramped_ = false;             // there is no room for another block
};

/// Walks the entries in the order of their keys.
class IndexIterator {
 public:
  /// Before the first entry.
  explicit IndexIterator(Index& index) : index_(&index) {}

  /// False when there is no such entry; MoveNext() then leads to the first greater one.
  bool Find(ByteSpan key);
  bool MoveNext();
  const IndexEntry& entry() const { return path_.back().node->entries[path_.back().place]; }
  /// As the index does, and stands on the new entry.
  void Insert(const IndexEntry& entry);
  /// The entry on which it stands. MoveNext() then leads to the one behind.
  void Erase();

 private:
  void DescendFirst();

  Index* index_;
  Index::Path path_;
  enum class State { beforeFirst, beforeEntry, onEntry, atEnd } state_ = State::beforeFirst;
  std::set<std::uint64_t> visited_;  // a damaged tree may lead to a block again and again
};

}  // namespace ntfs
