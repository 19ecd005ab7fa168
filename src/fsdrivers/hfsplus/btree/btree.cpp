#include "fsdrivers/hfsplus/btree/btree.h"

#include <bit>

namespace hfsplus {

using Common::ByteView;

namespace {

constexpr std::size_t smallestNode = 512, largestNode = 32768, headerRecords = 3;
/// A tree this deep has more nodes than can be numbered.
constexpr unsigned deepest = 16;

/// It says how large a node is, so it is read before there are any.
TreeHeader ReadHeaderNode(const Fork& file) {
  Bytes start(smallestNode);
  file.Read(0, start);
  return load<TreeHeader>(ByteView(start), sizeof(NodeDescriptor));
}

std::size_t nodeSizeOf(const Fork& file) {
  const std::size_t size = ReadHeaderNode(file).nodeSize.value();
  if (!std::has_single_bit(size) || size < smallestNode || size > largestNode) throw FileCorrupt();
  return size;
}

}  // namespace

BTree::BTree(FileSystemDriver& driver, const Fork& file, std::uint64_t fileSize)
    : nodes_(driver, file, nodeSizeOf(file)) {
  const NodeDescriptor descriptor = nodes_.Acquire(0, [](const NodeBlock&) {})->GetDescriptor();
  if (descriptor.backwardLink.value() != 0 || descriptor.recordCount.value() != headerRecords) throw FileCorrupt();
  header_ = load<TreeHeader>(ByteView(GetNode(0, NodeDescriptor::header, 0)->GetRecord(0)));
  const std::uint64_t total = header_.totalNodes.value();
  if (total > std::min(fileSize, file.allocatedSize()) / nodeSize() || header_.freeNodes.value() >= total ||
      header_.nodeSize.value() != nodeSize()) {
    throw FileCorrupt();
  }
}

BTree::NodePtr BTree::GetNode(std::uint32_t number, NodeDescriptor::Kind kind, unsigned height) {
  if (number != 0 && number >= header_.totalNodes.value()) throw FileCorrupt();
  NodePtr node = nodes_.Acquire(number, [this](const NodeBlock& read) {
    if (read.GetDescriptor().kind >= NodeDescriptor::header) return;
    for (const NodeBlock::Record record : read.records()) {
      if (!isValidKey(NodeBlock::keyOf(record))) throw FileCorrupt();
    }
  });
  const NodeDescriptor descriptor = node->GetDescriptor();
  const bool mayBeEmpty = kind == NodeDescriptor::leaf && number == header_.rootNode.value();
  if (descriptor.kind != kind || descriptor.height != height || height > deepest ||
      (descriptor.recordCount.value() == 0 && !mayBeEmpty)) {
    throw FileCorrupt();
  }
  return node;
}

std::size_t BTree::countBefore(const NodeBlock& node, Key key, bool orEqual) const {
  std::size_t low = 0;
  for (std::size_t high = node.GetNumRecords(); low < high;) {
    const std::size_t middle = (low + high) / 2;
    const auto order = compare(node.KeyAt(middle), ByteView(key));
    if (order < 0 || (orEqual && order == 0)) {
      low = middle + 1;
    } else {
      high = middle;
    }
  }
  return low;
}

void BTree::descend(Path& path, Key key, bool passesEqual) {
  for (std::size_t height = header_.depth.value() - path.size(); height != 0; --height) {
    const std::uint32_t number =
        path.empty() ? header_.rootNode.value()
                     : load<u32>(NodeBlock::GetRecordData(path.back().node->GetRecord(path.back().index))).value();
    const bool isLeaf = height == 1;
    NodePtr node =
        GetNode(number, isLeaf ? NodeDescriptor::leaf : NodeDescriptor::index, static_cast<unsigned>(height));
    const std::size_t before = countBefore(*node, key, passesEqual || !isLeaf);
    path.push_back({number, std::move(node), isLeaf || before == 0 ? before : before - 1});
  }
}

BTree::Found BTree::seek(Key key, bool passesEqual) {
  if (header_.rootNode.value() == 0 || header_.depth.value() == 0) return std::nullopt;
  Path path;
  for (std::uint64_t leaves = 0; leaves < header_.totalNodes.value(); ++leaves) {
    descend(path, key, passesEqual);
    if (path.back().index < path.back().node->GetNumRecords())
      return RecordPosition{path.back().node, path.back().index};
    do {
      path.pop_back();
      if (path.empty()) return std::nullopt;
    } while (++path.back().index == path.back().node->GetNumRecords());
  }
  throw FileCorrupt();
}

BTree::Found BTree::exactly(Found found, Key key) const {
  return found && compare(found->key(), ByteView(key)) == 0 ? found : std::nullopt;
}

}  // namespace hfsplus
