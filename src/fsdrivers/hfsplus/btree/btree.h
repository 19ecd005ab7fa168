// The B-tree that the catalog, the further extents and the attributes are kept in. Its keys are its subclasses'
// business.
#pragma once

#include <compare>

#include "fsdrivers/hfsplus/btree/btree_map.h"

namespace hfsplus {

/// A record of a leaf, as it was when it was found.
struct RecordPosition {
  NodesCache::NodePtr node;
  std::size_t index;

  Common::ByteView key() const { return node->KeyAt(index); }
  Common::ByteView data() const { return NodeBlock::GetRecordData(node->GetRecord(index)); }
};

/// It is searched from its root alone: the links between neighbours are kept right, but never followed.
class BTree {
 public:
  using Key = std::span<const std::byte>;
  using Found = std::optional<RecordPosition>;

  virtual ~BTree() = default;

  Found Find(Key key) { return exactly(FindFrom(key), key); }
  /// The first whose key is this or a later one, or only a later one.
  Found FindFrom(Key key) { return seek(key, false); }
  Found NextPosition(Key key) { return seek(key, true); }

  // Only inside an edit of the driver, which has made room for them. Without room: FileDiskFull.

  /// Throws FileExists.
  void InsertRecord(Key key, std::span<const std::byte> data);
  // Both throw FileCorrupt where there is none.
  void ReplaceRecord(Key key, std::span<const std::byte> data);
  void DeleteRecord(Key key);

  NodesCache& nodes() { return nodes_; }
  std::size_t nodeSize() const { return nodes_.nodeSize(); }
  void beginEdit();
  void takeEditBack();
  /// Grows with each of them.
  std::uint64_t changeCount() const { return changeCount_; }
  /// To the disk.
  void Flush();

 protected:
  /// Reads the header node. The file outlives it.
  BTree(FileSystemDriver& driver, const Fork& file, std::uint64_t fileSize);

  virtual bool isValidKey(Common::ByteView key) const = 0;
  virtual std::strong_ordering compare(Common::ByteView first, Common::ByteView second) const = 0;

  const TreeHeader& header() const { return header_; }
  /// Marks them as free. Only what a write-back is about to follow, for until then the disk leads to them.
  void freeRemovedNodes();
  /// The file has grown to so many.
  void addNodes(std::uint32_t total);

 private:
  using NodePtr = NodesCache::NodePtr;
  using Records = std::vector<NodeBlock::Record>;

  struct Step {
    std::uint32_t number;
    NodePtr node;
    std::size_t index;
  };
  using Path = std::vector<Step>;  // from the root to a leaf

  // btree.cpp
  NodePtr GetNode(std::uint32_t number, NodeDescriptor::Kind kind, unsigned height);
  /// Of the node's records: how many have a key below this one, or up to it.
  std::size_t countBefore(const NodeBlock& node, Key key, bool orEqual) const;
  /// In a leaf the path ends at the first record that isn't passed over.
  void descend(Path& path, Key key, bool passesEqual);
  Found seek(Key key, bool passesEqual);
  Found exactly(Found found, Key key) const;

  // btree_changes.cpp
  /// Leads to the place of the key, and answers whether a record has it.
  bool findPlace(Path& path, Key key);
  void splice(Path& path, std::size_t removed, const std::vector<Bytes>& added);
  std::vector<Records> distribute(const Records& records, bool growsAtEnd) const;
  Bytes indexRecordFor(std::uint32_t child, NodeBlock::Record first) const;
  std::uint32_t InsertNodeAfter(std::uint32_t number, unsigned height, const Records& records);
  void AddRootLevel(const std::vector<Bytes>& records);
  void dropNeedlessRoots();
  void link(std::uint32_t before, std::uint32_t behind, unsigned height);
  void FreeNode(const Step& step);
  void storeHeader();

  // btree_map.cpp
  BTreeMap LoadMap();
  void SetBit(std::uint32_t number, bool isUsed);
  std::uint32_t AllocateNode(NodeDescriptor descriptor, const Records& records);

  NodesCache nodes_;
  TreeHeader header_{};  // as in node 0, whenever no change is under way
  TreeHeader headerBeforeEdit_{};
  std::uint64_t changeCount_ = 0;
  std::uint32_t firstFree_ = 0;  // none in front of it is
};

}  // namespace hfsplus
