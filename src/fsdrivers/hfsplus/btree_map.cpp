// Which nodes of a B-tree are in use: a bit for each, in the header node and a chain of further nodes behind it.
#include <bit>

#include "fsdrivers/hfsplus/btree.h"

namespace hfsplus {

// Follows the forward links from the header node until one is 0. Each map record goes on where the
// one before it ended, so the order of the chain decides which node a bit stands for.
std::vector<BTree::MapRecord> BTree::LoadMap() {
  constexpr std::size_t recordInHeader = 2;
  std::vector<MapRecord> map{{0, GetNode(0, NodeDescriptor::header, 0), recordInHeader, 0}};
  while (const std::uint32_t next = map.back().node->GetDescriptor().forwardLink.value()) {
    // A link back into the chain would keep this loop going for ever.
    if (std::ranges::count(map, next, &MapRecord::number)) throw FileCorrupt();
    map.push_back({next, GetNode(next, NodeDescriptor::map, 0), 0, map.back().endBit()});
  }
  return map;
}

void BTree::SetBit(std::uint32_t number, bool isUsed) {
  for (const MapRecord& record : LoadMap()) {
    if (number >= record.endBit()) continue;
    NodeBlock node = *record.node;
    std::byte& bits = node.changeRecord(record.index)[(number - record.firstBit) / 8];
    // The highest bit of a byte is its lowest node: number 10 is bit 0x20 of byte 1.
    const std::byte bit = std::byte{0x80} >> number % 8;
    // A bit that is right already must leave the count of free nodes alone.
    if (((bits & bit) == bit) == isUsed) return;
    bits ^= bit;
    add(header_.freeNodes, isUsed ? -1 : 1);
    return nodes_.replace(record.number, std::move(node));
  }
  throw FileCorrupt();
}

std::uint32_t BTree::AllocateNode(NodeDescriptor descriptor, const Records& records) {
  if (header_.freeNodes.value() == 0) throw FileDiskFull();
  for (const MapRecord& record : LoadMap()) {
    const NodeBlock::Record bits = record.node->GetRecord(record.index);
    // No node below firstFree_ is free, so the search starts at its byte: 13 starts at bit 8, and
    // a byte of 0xE0 there gives node 11.
    for (std::uint64_t bit = std::max<std::uint64_t>(firstFree_ / 8 * 8, record.firstBit); bit < record.endBit();
         bit += 8) {
      const int used = std::countl_one(std::to_integer<std::uint8_t>(bits[(bit - record.firstBit) / 8]));
      if (used == 8) continue;
      // Node 0 is the header, and bits from totalNodes on have no node behind them.
      if (bit + used == 0 || bit + used >= header_.totalNodes.value()) throw FileCorrupt();
      firstFree_ = static_cast<std::uint32_t>(bit + used);
      SetBit(firstFree_, true);
      nodes_.add(firstFree_, NodeBlock(nodes_.nodeSize(), descriptor, records));
      return firstFree_;
    }
  }
  throw FileCorrupt();
}

void BTree::addNodes(std::uint32_t total) {
  std::uint32_t firstNew = header_.totalNodes.value();
  add(header_.freeNodes, total - firstNew);
  header_.totalNodes = total;
  // The first new nodes become map nodes themselves until the map covers the total. It is loaded
  // again each time, since the last record is then another one.
  for (MapRecord last = LoadMap().back(); last.endBit() < total; last = LoadMap().back()) {
    constexpr std::size_t unusedOfMapNode = 20;  // as Macs make it
    NodeDescriptor descriptor{};
    descriptor.kind = NodeDescriptor::map;
    const Bytes bits(nodes_.nodeSize() - unusedOfMapNode);
    nodes_.add(firstNew, NodeBlock(nodes_.nodeSize(), descriptor, Records{bits}));
    NodeBlock linked = *last.node;
    linked.setLinks(std::nullopt, firstNew);
    nodes_.replace(last.number, std::move(linked));
    // Only after the new node is linked: its own bit may lie in the very record it brings.
    SetBit(firstNew++, true);
  }
  // SetBit changes the count in header_ alone, so the header is stored after the last one.
  storeHeader();
}

/// A node that was removed is free only now: until here the disk led to it.
void BTree::Flush() {
  if (nodes_.changedBytes() == 0) return;
  for (const std::uint32_t number : nodes_.removed()) {
    SetBit(number, false);
    // Keeps firstFree_ a lower bound, or AllocateNode would pass over this node.
    firstFree_ = std::min(firstFree_, number);
    storeHeader();
  }
  nodes_.Flush();
}

}  // namespace hfsplus
