#include "resizer/ntfs/filter/tree_builder.h"

namespace resizer::Ntfs {

namespace {

/// All entries of one height in the tree.
struct Level {
  struct Item {
    ByteSpan entry;
    std::uint64_t child;
  };

  std::size_t childSize() const { return lastChild == noBlock ? 0 : sizeof(u64); }
  std::size_t sizeOf(std::size_t index) const { return roundUp(items[index].entry.size(), alignment) + childSize(); }
  std::size_t endSize() const { return sizeof(EntryHeader) + childSize(); }
  std::size_t size() const {
    std::size_t bytes = endSize();
    for (std::size_t i = 0; i < items.size(); ++i) bytes += sizeOf(i);
    return bytes;
  }

  /// The child of the entry behind them ends it.
  NodeBuilder node(std::size_t first, std::size_t end) const {
    NodeBuilder node;
    for (std::size_t i = first; i < end; ++i) node.add(items[i].entry, items[i].child);
    node.end(end < items.size() ? items[end].child : lastChild);
    return node;
  }

  std::vector<Item> items;
  std::uint64_t lastChild = noBlock;
};

/// The entries that stand between the blocks, and so move up, in their order.
std::vector<std::size_t> chooseSeparators(const Level& level, std::size_t capacity) {
  constexpr std::uint64_t costOfBlock = std::uint64_t{1} << 32, impossible = ~std::uint64_t{0};
  /// Of the entries up to one that ends a block. No separator is entry 0.
  struct Choice {
    std::uint64_t cost = impossible;
    std::size_t separator = 0;
  };
  std::vector<Choice> best(level.items.size());
  for (std::size_t last = 0; last < best.size(); ++last) {
    std::size_t bytes = level.endSize();
    for (std::size_t first = last + 1; first-- > 0 && (bytes += level.sizeOf(first)) <= capacity;) {
      if (first == 0) best[last] = {0, 0};
      if (first < 2 || best[first - 2].cost == impossible) continue;
      const std::uint64_t cost = best[first - 2].cost + level.sizeOf(first - 1) + costOfBlock;
      if (cost < best[last].cost) best[last] = {cost, first - 1};
    }
  }
  if (best.empty() || best.back().cost == impossible) throw internalError("index increased in size");
  std::vector<std::size_t> separators;
  for (std::size_t each = best.back().separator; each != 0; each = best[each - 1].separator) separators.push_back(each);
  std::ranges::reverse(separators);
  return separators;
}

}  // namespace

IndexTree buildIndexTree(const std::vector<Bytes>& entries, const IndexRoot& header, std::size_t rootRoom) {
  const std::size_t blockSize = header.blockSize.value(), capacity = NodeBuilder::capacityOf(blockSize);
  IndexTree tree;
  Level level;
  for (const Bytes& entry : entries) level.items.push_back({entry, noBlock});
  const auto addBlock = [&](std::size_t first, std::size_t end) {
    const std::uint64_t vcn = tree.blocks.size() / blockSize * header.blockUnits;
    append(tree.blocks, level.node(first, end).asBlock(vcn, blockSize));
    return vcn;
  };
  while (level.size() > capacity || sizeof header + sizeof(NodeHeader) + level.size() > rootRoom) {
    Level above;
    std::size_t first = 0;
    for (const std::size_t separator : chooseSeparators(level, capacity)) {
      above.items.push_back({level.items[separator].entry, addBlock(first, separator)});
      first = separator + 1;
    }
    above.lastChild = addBlock(first, level.items.size());
    level = std::move(above);
  }
  tree.root = level.node(0, level.items.size()).asRoot(header);
  return tree;
}

}  // namespace resizer::Ntfs
