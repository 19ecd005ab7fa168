/*
 * Finds, takes and gives back the nodes of a B-tree by a bitmap whose first stretch is a record of
 * node 0, with further ones in map nodes chained by forward links. LoadMap walks that chain anew
 * whenever a bit is looked up or changed. AllocateNode, addNodes and freeRemovedNodes set bits
 * through SetBit, which keeps the header's count of free nodes in step. Flush clears the bits of
 * removed nodes before the cache writes.
 */
#include "fsdrivers/hfsplus/btree/btree_map.h"

#include "fsdrivers/hfsplus/btree/btree.h"

namespace hfsplus {

void BTreeMap::AddMapRecord(std::uint32_t number, NodesCache::NodePtr node, std::size_t index) {
  // The links come from the disk. A chain such as 0, 5, 9, 5 would keep LoadMap going forever;
  // here it ends at the second 5.
  if (std::ranges::count(records_, number, &MapRecord::number)) throw FileCorrupt();
  const std::uint64_t firstBit = records_.empty() ? 0 : last().endBit();
  records_.push_back({number, std::move(node), index, firstBit});
}

const BTreeMap::MapRecord& BTreeMap::find(std::uint64_t bit) const {
  const auto found = std::ranges::find_if(records_, [&](const MapRecord& record) { return bit < record.endBit(); });
  if (found == records_.end()) throw FileCorrupt();
  return *found;
}

std::uint64_t BTreeMap::GetFirstFree(std::uint64_t from) const {
  for (const MapRecord& record : records_) {
    // A later stretch is searched from its own start: with from 100 and firstBit 2048 the maximum
    // gives 0, where a plain difference would wrap.
    const std::uint64_t free = record.bits().GetFirstFree(std::max(from, record.firstBit) - record.firstBit);
    if (free < record.bits().size()) return record.firstBit + free;
  }
  throw FileCorrupt();
}

// What a tree does with it.

BTreeMap BTree::LoadMap() {
  constexpr std::size_t recordInHeader = 2;
  BTreeMap map;
  map.AddMapRecord(0, GetNode(0, NodeDescriptor::header, 0), recordInHeader);
  while (const std::uint32_t next = map.last().node->GetForwardLink())
    map.AddMapRecord(next, GetNode(next, NodeDescriptor::map, 0), 0);
  return map;
}

void BTree::SetBit(std::uint32_t number, bool isUsed) {
  const BTreeMap map = LoadMap();
  const BTreeMap::MapRecord& record = map.find(number);
  const std::uint64_t bit = number - record.firstBit;
  // A bit that is already right must not count in freeNodes again.
  if (record.bits().Test(bit) == isUsed) return;
  NodeBlock node = *record.node;
  Bitset(node.changeRecord(record.index)).SetBit(bit, isUsed);
  add(header_.freeNodes, isUsed ? -1 : 1);
  nodes_.replace(record.number, std::move(node));
}

std::uint32_t BTree::AllocateNode(NodeDescriptor descriptor, const Records& records) {
  if (header_.freeNodes.value() == 0) throw FileDiskFull();
  const std::uint64_t free = LoadMap().GetFirstFree(firstFree_);
  if (free == 0 || free >= header_.totalNodes.value()) throw FileCorrupt();
  firstFree_ = static_cast<std::uint32_t>(free);
  SetBit(firstFree_, true);
  nodes_.add(firstFree_, NodeBlock(nodeSize(), descriptor, records));
  return firstFree_;
}

void BTree::addNodes(std::uint32_t total) {
  std::uint32_t firstNew = header_.totalNodes.value();
  add(header_.freeNodes, total - firstNew);
  header_.totalNodes = total;
  for (BTreeMap map = LoadMap(); map.last().endBit() < total; map = LoadMap()) {
    constexpr std::size_t unusedOfMapNode = 20;  // as Macs make it
    NodeDescriptor descriptor{};
    descriptor.kind = NodeDescriptor::map;
    const Bytes bits(nodeSize() - unusedOfMapNode);
    nodes_.add(firstNew, NodeBlock(nodeSize(), descriptor, Records{bits}));
    NodeBlock linked = *map.last().node;
    linked.setLinks(std::nullopt, firstNew);
    nodes_.replace(map.last().number, std::move(linked));
    // Not before the new node is linked, for its own bit may lie in the stretch that it brings.
    SetBit(firstNew++, true);
  }
  storeHeader();
}

void BTree::freeRemovedNodes() {
  for (const std::uint32_t number : nodes_.removed()) {
    SetBit(number, false);
    firstFree_ = std::min(firstFree_, number);
    storeHeader();
  }
}

void BTree::Flush() {
  if (nodes_.changedBytes() == 0) return;
  freeRemovedNodes();
  nodes_.Flush();
}

}  // namespace hfsplus
