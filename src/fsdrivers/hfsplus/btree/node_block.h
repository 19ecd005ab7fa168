// A node of a B-tree: its descriptor, its records, and from its end backwards their offsets.
#pragma once

#include "fsdrivers/hfsplus/layout.h"

namespace hfsplus {

class NodeBlock {
 public:
  using Record = std::span<const std::byte>;

  /// Throws FileCorrupt unless its offsets are even, rising and inside.
  explicit NodeBlock(Bytes bytes);
  /// The records must fit.
  NodeBlock(std::size_t size, NodeDescriptor descriptor, std::span<const Record> records);

  /// What a record takes of it, and how much of that there is.
  static std::size_t costOf(Record record) { return record.size() + sizeof(u16); }
  static std::size_t capacity(std::size_t size) { return size - sizeof(NodeDescriptor) - sizeof(u16); }

  const Bytes& bytes() const { return bytes_; }
  NodeDescriptor GetDescriptor() const { return load<NodeDescriptor>(Common::ByteView(bytes_)); }
  std::size_t GetNumRecords() const { return GetDescriptor().recordCount.value(); }
  Record GetRecord(std::size_t index) const;
  std::vector<Record> records() const;

  /// 0 at the end of its level.
  std::uint32_t GetForwardLink() const { return GetDescriptor().forwardLink.value(); }

  // In index nodes and leaves. The key begins with its length.
  Common::ByteView KeyAt(std::size_t index) const { return keyOf(GetRecord(index)); }
  static Common::ByteView keyOf(Record record);
  static Common::ByteView GetRecordData(Record record);
  /// Both parts are filled up to an even length.
  static Bytes BuildRecord(std::span<const std::byte> key, std::span<const std::byte> data);

  // Changes that move no record.
  void setLinks(std::optional<std::uint32_t> backward, std::optional<std::uint32_t> forward);
  std::span<std::byte> changeRecord(std::size_t index);

 private:
  std::size_t offsetOf(std::size_t index) const;

  Bytes bytes_;
};

}  // namespace hfsplus
