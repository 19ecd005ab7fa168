// Directories and the other indexes of NTFS are trees of sorted entries: their nodes, and the walk over all of them.
#pragma once

#include "resizer/ntfs/index_node.h"
#include "resizer/ntfs/records/attribute_list.h"

namespace resizer::Ntfs {

inline constexpr std::u16string_view directoryIndex = u"$I30";
/// Stands for the VCN of the root, and for the child of an entry that has none.
inline constexpr std::uint64_t noBlock = ~std::uint64_t{0};

struct IndexEntry {
  Common::ByteView bytes;  // without its child; empty in the one that ends a node
  std::uint64_t child;     // a VCN
  std::size_t childPlace;  // from the node's header

  bool isLast() const { return bytes.size() == 0; }
};
/// Never empty.
using IndexEntries = std::vector<IndexEntry>;
inline bool hasChildren(const IndexEntries& node) { return node.back().child != noBlock; }

struct RootNode {
  IndexRoot header;
  IndexEntries entries;
};

// All throw CorruptIndex. Units: how far the VCNs of two blocks are apart.
IndexEntries CheckIndexNode(Common::ByteView node, std::uint32_t units);
RootNode CheckIndexRoot(const Attribute& root, const Geometry& geometry);
RootNode CheckIndexRoot(Common::ByteView value, const Geometry& geometry);
/// Takes the marks off a block as it was read.
IndexEntries checkIndexBlock(std::span<std::byte> block, std::uint64_t vcn, std::uint32_t units);

/// An entry of a directory.
struct NamedEntry {
  /// Throws CorruptIndex when the key is no whole name, or the record doesn't exist.
  NamedEntry(const IndexEntry& entry, const MasterFileTable& table);

  FileReference file;
  FileName key;
  std::u16string name;
};

/// The blocks of an index whose root has children.
class IndexBlocks {
 public:
  IndexBlocks(AttributeListReader& file, std::u16string_view name, std::uint32_t blockSize);

  const StoredRunlist& runs() const { return runs_; }
  const Bitmap& inUse() const { return inUse_; }
  std::uint32_t blockSize() const { return blockSize_; }
  std::uint64_t blockSectors() const { return blockSize_ / table_.geometry().sectorSize; }
  /// Reads those in use, as many at once as follow each other. The visitor gets the number of the first.
  void forEachBatch(const std::function<void(std::uint64_t, std::span<std::byte>)>& visit) const;

 private:
  const MasterFileTable& table_;
  const std::uint32_t blockSize_;
  StoredRunlist runs_;
  Bitmap inUse_;
};

class IndexTraverser {
 public:
  virtual ~IndexTraverser() = default;
  /// The entry's bytes stay until OnBatchEnd.
  virtual void OnEntry(std::uint64_t vcn, const IndexEntry& entry) = 0;
  virtual void OnBatchEnd() {}
  /// Root, allocation and bitmap, each before its content.
  virtual void OnAttribute(const Attribute&) {}
};

/// Hands over the entries as they lie on the disk, not as they are sorted.
void TraverseIndex(AttributeListReader& file, std::u16string_view name, IndexTraverser& traverser);

}  // namespace resizer::Ntfs
