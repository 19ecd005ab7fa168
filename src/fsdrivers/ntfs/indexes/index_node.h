// The entries and nodes of an index while they are in memory, and their way to the disk and back.
#pragma once

#include "fsdrivers/ntfs/format.h"
#include "resizer/ntfs/index_node.h"

namespace ntfs {

/// Its header, key and data. Which node lies below it is its node's business.
class IndexEntry {
 public:
  /// Of a directory.
  IndexEntry(FileReference file, ByteSpan key);
  /// Of any other index.
  IndexEntry(ByteSpan key, ByteSpan data);
  /// As ParseIndexNode has checked it.
  explicit IndexEntry(Common::ByteView stored) : bytes_(stored.bytes().begin(), stored.bytes().end()) {}

  ByteSpan bytes() const { return bytes_; }
  ByteSpan key() const { return bytes().subspan(sizeof(disk::EntryHeader), header().keySize.value()); }
  ByteSpan data() const;
  FileReference file() const { return FileReference(header().file.value()); }
  FileName fileName() const { return load<FileName>(key()); }
  bool isDirectory() const { return fileName().attributes.value() & FileFlag::directory; }

 private:
  disk::EntryHeader header() const { return load<disk::EntryHeader>(bytes_); }

  Bytes bytes_;
};

struct IndexNode {
  static IndexNode Parse(Common::ByteView node);

  std::vector<IndexEntry> entries;
  std::vector<std::uint64_t> children;  // none, or one before each entry and one behind the last
  std::uint16_t updateSequence = 1;     // of its block

  bool isLeaf() const { return children.empty(); }
  std::size_t sizeOf(const IndexEntry& entry) const { return entry.bytes().size() + (isLeaf() ? 0 : sizeof(u64)); }
  /// Of all entries, with the one that ends them.
  std::size_t entriesSize() const;

  Bytes PackRoot(const disk::IndexRoot& root) const;
  /// Under its next update sequence number. Throws FileDiskFull when it doesn't fit.
  Bytes PackBlock(std::uint64_t vcn, std::uint32_t blockSize);
  /// The room for entries in a block.
  static std::size_t CapacityOf(std::uint32_t blockSize);
};

}  // namespace ntfs
