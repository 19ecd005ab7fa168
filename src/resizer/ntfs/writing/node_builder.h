// Makes a node of an index from its entries.
#pragma once

#include "resizer/ntfs/reading/index.h"

namespace resizer::Ntfs {

/// A child is a VCN, or noBlock in a leaf.
class NodeBuilder {
 public:
  /// Bytes of entries, with the one that ends them.
  static std::size_t capacityOf(std::size_t blockSize);

  /// The entry comes without its child.
  void add(ByteSpan entry, std::uint64_t child);
  void end(std::uint64_t child);

  /// The value of an $INDEX_ROOT attribute.
  Bytes asRoot(const IndexRoot& root) const;
  /// Ready for the disk.
  Bytes asBlock(std::uint64_t vcn, std::size_t size) const;

 private:
  NodeHeader header(std::size_t firstEntry, std::size_t size) const;

  Bytes entries_;
  bool hasChildren_ = false;
};

}  // namespace resizer::Ntfs
