// A node of a ReFS tree: rows in the order of their keys. It fills a page, or the value of a row of another tree.
#pragma once

#include "common/byte_view.h"
#include "resizer/refs/page.h"

namespace resizer::Refs {

/// The node's first word says where it stands. All its places count from there.
struct NodeHeader {
  u32 rowsStart, rowsEnd;
  std::array<std::byte, 8> unused;
  u32 keyArray;  // a place of a row each
  u32 rowCount;
  u32 end;
};
static_assert(sizeof(NodeHeader) == 28);

struct RowHeader {
  static constexpr std::uint16_t isBranch = 2;

  u32 size;
  u16 keyPlace, keySize;
  u16 flags;
  u16 valuePlace;
  u32 valueSize;
};
static_assert(sizeof(RowHeader) == 16);

struct Row {
  Common::ByteView key, value;
  std::uint16_t flags;

  /// Of a branch's row. The child's keys reach up to this row's.
  PageReference child() const;
};

/// In bytes that somebody else keeps. Throws CorruptNode for what is damaged.
class Node {
 public:
  explicit Node(Common::ByteView bytes);
  static Node ofPage(Common::ByteView page) { return Node(page.part(sizeof(PageHeader))); }

  std::size_t size() const { return header_.rowCount.value(); }
  Row operator[](std::size_t index) const;
  bool isBranch() const { return size() != 0 && (*this)[size() - 1].flags & RowHeader::isBranch; }

 private:
  Common::ByteView area_;
  NodeHeader header_;
};

}  // namespace resizer::Refs
