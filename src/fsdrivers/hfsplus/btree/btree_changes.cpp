// Records come and go. A node that overflows gives its tail to new ones, and one that is empty is freed; none are
// merged.
#include "fsdrivers/hfsplus/btree/btree.h"

namespace hfsplus {

using Common::ByteView;

namespace {

NodeDescriptor::Kind kindAt(unsigned height) { return height == 1 ? NodeDescriptor::leaf : NodeDescriptor::index; }

NodeDescriptor describeNode(unsigned height) {
  NodeDescriptor descriptor{};
  descriptor.kind = kindAt(height);
  descriptor.height = static_cast<std::uint8_t>(height);
  return descriptor;
}

}  // namespace

void BTree::beginEdit() {
  nodes_.beginEdit();
  headerBeforeEdit_ = header_;
}

void BTree::takeEditBack() {
  nodes_.takeEditBack();
  header_ = headerBeforeEdit_;
  firstFree_ = 0;
}

bool BTree::findPlace(Path& path, Key key) {
  ++changeCount_;
  if (header_.rootNode.value() == 0) return false;
  descend(path, key, false);
  if (path.empty()) throw FileCorrupt();
  const Step& place = path.back();
  return place.index < place.node->GetNumRecords() && exactly(RecordPosition{place.node, place.index}, key);
}

void BTree::InsertRecord(Key key, std::span<const std::byte> data) {
  Path path;
  if (findPlace(path, key)) throw FileExists();
  const Bytes record = NodeBlock::BuildRecord(key, data);
  if (path.empty()) {
    header_.rootNode = header_.firstLeafNode = header_.lastLeafNode = u32(AllocateNode(describeNode(1), {record}));
    header_.depth = 1;
  } else {
    splice(path, 0, {record});
  }
  add(header_.leafRecords, 1);
  storeHeader();
}

void BTree::ReplaceRecord(Key key, std::span<const std::byte> data) {
  Path path;
  if (!findPlace(path, key)) throw FileCorrupt();
  const NodeBlock::Record old = path.back().node->GetRecord(path.back().index);
  const Bytes record = NodeBlock::BuildRecord(NodeBlock::keyOf(old).bytes(), data);
  if (record.size() == old.size()) {
    NodeBlock changed = *path.back().node;
    std::ranges::copy(record, changed.changeRecord(path.back().index).begin());
    return nodes_.replace(path.back().number, std::move(changed));
  }
  splice(path, 1, {record});
  storeHeader();
}

void BTree::DeleteRecord(Key key) {
  Path path;
  if (!findPlace(path, key) || header_.leafRecords.value() == 0) throw FileCorrupt();
  splice(path, 1, {});
  dropNeedlessRoots();
  add(header_.leafRecords, -1);
  storeHeader();
}

/// Puts other records in the place of those at the path's end, and has the levels above follow.
void BTree::splice(Path& path, std::size_t removed, const std::vector<Bytes>& added) {
  const Step step = path.back();
  path.pop_back();
  Records records = step.node->records();
  const bool growsAtEnd = step.index + removed == records.size();
  const auto place = records.begin() + static_cast<std::ptrdiff_t>(step.index);
  records.insert(records.erase(place, place + static_cast<std::ptrdiff_t>(removed)), added.begin(), added.end());
  if (records.empty()) {
    FreeNode(step);
    if (!path.empty()) return splice(path, 1, {});
    header_.rootNode = 0;
    header_.depth = 0;
    return;
  }

  const NodeDescriptor descriptor = step.node->GetDescriptor();
  const std::vector<Records> shares = distribute(records, growsAtEnd);
  nodes_.replace(step.number, NodeBlock(nodeSize(), descriptor, shares[0]));
  if (shares.size() == 1 && (path.empty() || step.index != 0)) return;

  std::vector<Bytes> above{indexRecordFor(step.number, shares[0][0])};
  std::uint32_t last = step.number;
  for (const Records& share : std::span(shares).subspan(1)) {
    last = InsertNodeAfter(last, descriptor.height, share);
    above.push_back(indexRecordFor(last, share[0]));
  }
  path.empty() ? AddRootLevel(above) : splice(path, 1, above);
}

/// In halves. But where records arrive in the order of their keys, a half would never be filled again: then only one
/// goes along with the new one. Without it, records in falling order would each find this node full, and get their own.
std::vector<BTree::Records> BTree::distribute(const Records& records, bool growsAtEnd) const {
  const std::size_t capacity = NodeBlock::capacity(nodeSize());
  std::size_t total = 0;
  for (const NodeBlock::Record record : records) total += NodeBlock::costOf(record);
  if (total <= capacity) return {records};

  std::size_t staying = total / 2;
  if (growsAtEnd && records.size() > 2)
    staying = total - NodeBlock::costOf(records.back()) - NodeBlock::costOf(records[records.size() - 2]);

  std::vector<Records> shares(1);
  std::size_t filled = 0;
  for (const NodeBlock::Record record : records) {
    const bool hasItsShare = shares.size() == 1 && filled >= staying;
    if (filled != 0 && (hasItsShare || filled + NodeBlock::costOf(record) > capacity)) {
      shares.emplace_back();
      filled = 0;
    }
    shares.back().push_back(record);
    filled += NodeBlock::costOf(record);
  }
  return shares;
}

Bytes BTree::indexRecordFor(std::uint32_t child, NodeBlock::Record first) const {
  Bytes key;
  append(key, NodeBlock::keyOf(first).bytes());
  if (!(header_.attributes.value() & TreeHeader::variableIndexKeys)) {
    key.resize(sizeof(u16) + header_.longestKey.value());
    std::ranges::copy(bytesOf(header_.longestKey), key.begin());
    if (!isValidKey(ByteView(key))) throw FileCorrupt();
  }
  return NodeBlock::BuildRecord(key, bytesOf(u32(child)));
}

// Nodes.

/// Either may be 0, for the end of the level.
void BTree::link(std::uint32_t before, std::uint32_t behind, unsigned height) {
  const auto change = [&](std::uint32_t number, std::optional<std::uint32_t> backward,
                          std::optional<std::uint32_t> forward) {
    NodeBlock node = *GetNode(number, kindAt(height), height);
    node.setLinks(backward, forward);
    nodes_.replace(number, std::move(node));
  };
  if (before != 0) change(before, std::nullopt, behind);
  if (behind != 0) change(behind, before, std::nullopt);
  if (height == 1 && before == 0) header_.firstLeafNode = behind;
  if (height == 1 && behind == 0) header_.lastLeafNode = before;
}

std::uint32_t BTree::InsertNodeAfter(std::uint32_t number, unsigned height, const Records& records) {
  const std::uint32_t behind = GetNode(number, kindAt(height), height)->GetDescriptor().forwardLink.value();
  if (behind != 0 && GetNode(behind, kindAt(height), height)->GetDescriptor().backwardLink.value() != number) {
    throw FileCorrupt();
  }
  const std::uint32_t made = AllocateNode(describeNode(height), records);
  link(number, made, height);
  link(made, behind, height);
  return made;
}

void BTree::FreeNode(const Step& step) {
  const NodeDescriptor own = step.node->GetDescriptor();
  const std::uint32_t before = own.backwardLink.value(), behind = own.forwardLink.value();
  const auto neighbour = [&](std::uint32_t number) {
    return GetNode(number, kindAt(own.height), own.height)->GetDescriptor();
  };
  if ((before != 0 && neighbour(before).forwardLink.value() != step.number) ||
      (behind != 0 && neighbour(behind).backwardLink.value() != step.number)) {
    throw FileCorrupt();
  }
  link(before, behind, own.height);
  nodes_.remove(step.number);
}

void BTree::AddRootLevel(const std::vector<Bytes>& records) {
  add(header_.depth, 1);
  header_.rootNode = AllocateNode(describeNode(header_.depth.value()), {records.begin(), records.end()});
}

void BTree::dropNeedlessRoots() {
  while (header_.depth.value() > 1) {
    const NodePtr root = GetNode(header_.rootNode.value(), NodeDescriptor::index, header_.depth.value());
    if (root->GetNumRecords() != 1) return;
    nodes_.remove(header_.rootNode.value());
    header_.rootNode = load<u32>(NodeBlock::GetRecordData(root->GetRecord(0)));
    add(header_.depth, -1);
  }
}

void BTree::storeHeader() {
  NodeBlock node = *GetNode(0, NodeDescriptor::header, 0);
  std::ranges::copy(bytesOf(header_), node.changeRecord(0).begin());
  nodes_.replace(0, std::move(node));
}

}  // namespace hfsplus
