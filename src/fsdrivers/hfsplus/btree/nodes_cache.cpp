/*
 * Hands out the nodes of a tree and holds back changes until Flush writes them in an order that
 * keeps the tree readable. Changed nodes go before those read from the file, which still has their
 * old state. Replacing, adding and removing all pass through note, which during an edit also
 * remembers what was there before, so that takeEditBack can restore it.
 */
#include "fsdrivers/hfsplus/btree/nodes_cache.h"

namespace hfsplus {

namespace {

// Turns of a write-back. The levels of the tree lie between the last two.
constexpr unsigned newNodes = 0, headerAndMaps = 1, removedNodes = 0x200;

}  // namespace

NodesCache::NodePtr NodesCache::Acquire(std::uint32_t number, const std::function<void(const NodeBlock&)>& check) {
  constexpr std::size_t mostBytes = 2 << 20;
  if (const auto found = changed_.find(number); found != changed_.end()) {
    // Something still leads to a node that was removed.
    if (!found->second.node) throw FileCorrupt();
    return found->second.node;
  }
  if (const auto found = unchanged_.find(number); found != unchanged_.end()) return found->second;

  Bytes bytes(nodeSize_);
  file_.Read(std::uint64_t{number} * nodeSize_, bytes);
  auto node = std::make_shared<const NodeBlock>(std::move(bytes));
  check(*node);
  // All go at once: with nodes of 8192 bytes, when 256 are here. Whoever holds one keeps it alive.
  if (unchanged_.size() * nodeSize_ >= mostBytes) unchanged_.clear();  // the driver's cache still has the busy ones
  return unchanged_[number] = std::move(node);
}

void NodesCache::note(std::uint32_t number, Change change) {
  const auto old = changed_.find(number);
  const bool wasChanged = old != changed_.end();
  // Only the first change of a node in an edit is remembered, as try_emplace keeps what is there.
  // No value means that the node was unchanged before.
  if (before_) before_->try_emplace(number, wasChanged ? std::optional(old->second) : std::nullopt);
  // One that was removed may come again after a write-back that failed. The disk still leads to it then.
  if (wasChanged) change.isNew = old->second.isNew;
  changed_[number] = std::move(change);
  // Otherwise the old state would turn up again once Flush has emptied changed_.
  unchanged_.erase(number);
}

void NodesCache::replace(std::uint32_t number, NodeBlock node) {
  note(number, {std::make_shared<NodeBlock>(std::move(node))});
}

void NodesCache::add(std::uint32_t number, NodeBlock node) {
  note(number, {std::make_shared<NodeBlock>(std::move(node)), true});
}

void NodesCache::remove(std::uint32_t number) { note(number, {}); }

std::vector<std::uint32_t> NodesCache::removed() const {
  std::vector<std::uint32_t> numbers;
  for (const auto& [number, change] : changed_) {
    if (!change.node) numbers.push_back(number);
  }
  return numbers;
}

// Compares with the file, so a node that was changed and then changed back does not count. A
// removed one does, unless it was new.
std::vector<std::uint32_t> NodesCache::changedInPlace() const {
  std::vector<std::uint32_t> numbers;
  Bytes onDisk(nodeSize_);
  for (const auto& [number, change] : changed_) {
    if (change.isNew) continue;
    file_.Read(std::uint64_t{number} * nodeSize_, onDisk);
    if (!change.node || change.node->bytes() != onDisk) numbers.push_back(number);
  }
  return numbers;
}

// Needs an edit under way. A node that was unchanged before it is dropped here, and the next
// Acquire reads it from the file.
void NodesCache::takeEditBack() {
  for (auto& [number, old] : *before_) {
    if (old) {
      changed_[number] = std::move(*old);
    } else {
      changed_.erase(number);
    }
  }
  endEdit();
}

unsigned NodesCache::Change::turn() const {
  if (!node) return removedNodes;
  const NodeDescriptor descriptor = node->GetDescriptor();
  // A higher level gets a lower turn: in a tree of three levels the root has 509 and the leaves
  // have 511, just before the removed nodes at 512.
  return isNew ? newNodes : descriptor.kind >= descriptor.header ? headerAndMaps : removedNodes - descriptor.height;
}

void NodesCache::Flush() {
  std::map<unsigned, std::vector<std::uint32_t>> turns;
  for (const auto& [number, change] : changed_) turns[change.turn()].push_back(number);
  for (const auto& [turn, numbers] : turns) {
    // What earlier turns wrote must be on the disk before anything that builds on it. Without new
    // nodes this also brings out what else was waiting.
    if (turn != newNodes) driver_.WriteBackDirtyBlocks();
    for (const std::uint32_t number : numbers) {
      const NodePtr& node = changed_.at(number).node;
      // A removed node is overwritten last, when the nodes that led to it have been written
      // without it.
      file_.Write(std::uint64_t{number} * nodeSize_, node ? node->bytes() : Bytes(nodeSize_));
    }
  }
  if (!turns.empty()) driver_.WriteBackDirtyBlocks();
  // Reached only if every write went well. After an error all changes are still here, and the next
  // Flush writes them again.
  changed_.clear();
}

}  // namespace hfsplus
