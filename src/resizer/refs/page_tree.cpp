#include "resizer/refs/page_tree.h"

#include "fdisk/buffer.h"

namespace resizer::Refs {

/// A tree this deep has more rows than any disk.
constexpr unsigned deepest = 12;

std::vector<std::byte> BTreeTraverser::readPages(std::uint64_t first, std::uint64_t count) const {
  Fdisk::AlignedBuffer buffer(count * pageSize);
  const std::uint64_t pageSectors = pageSize / sectorSize_;
  volume_.ReadSectors(first * pageSectors, count * pageSectors, buffer.data());
  return {buffer.data(), buffer.data() + count * pageSize};
}

void BTreeTraverser::Traverse(const PageReference& root, std::uint64_t objectId, const OnRow& onRow) const {
  Walk walk{objectId, onRow, {}};
  traverse(root, walk, 0);
}

bool BTreeTraverser::traverse(const PageReference& reference, Walk& walk, unsigned depth) const {
  // A sum can be forged: pages that hold each other, or share a child, must not keep the search busy for ever.
  if (!isValid(reference) || depth == deepest || !walk.visited.insert(reference.page.value()).second) {
    throw CorruptNode();
  }
  const std::vector<std::byte> page = readPages(reference.page.value());
  const Common::ByteView view(page);
  if (!checkRefsPageReference(std::span(page).first<pageSize>(), reference) ||
      !view.at<PageHeader>(0)->belongsTo(walk.objectId)) {
    throw CorruptNode();
  }
  const Node node = Node::ofPage(view);
  const bool isBranch = node.isBranch();
  for (std::size_t i = 0; i < node.size(); ++i) {
    const Row row = node[i];
    if (isBranch ? traverse(row.child(), walk, depth + 1) : walk.onRow(row.key, row.value)) return true;
  }
  return false;
}

}  // namespace resizer::Refs
