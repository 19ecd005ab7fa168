/*
 * Reads a B-tree from its root attribute and its index blocks, searches it, and walks it in key
 * order. search() records its way down in a Path, from which an iterator goes on. Nodes come
 * through GetBlock(), which prefers the copies of a change in hand to the cache, so a search in
 * the middle of a change sees what it has done. A Path shares ownership of its nodes, so trimming
 * the cache doesn't take them away.
 */
#include "fsdrivers/ntfs/indexes/index.h"

#include <bit>

#include "fsdrivers/ntfs/ntfs_driver.h"

namespace ntfs {

namespace {

constexpr std::uint32_t smallestBlock = 512, largestBlock = 64 << 10;
constexpr std::size_t keptNodes = 128;

// The first differing word decides: {5, 1} comes after {4, 9}. If none differs, the longer key is
// greater.
int compareNumbers(ByteSpan first, ByteSpan second) {
  for (std::size_t place = 0; place + sizeof(u32) <= std::min(first.size(), second.size()); place += sizeof(u32)) {
    const std::uint32_t a = load<u32>(first, place).value(), b = load<u32>(second, place).value();
    if (a != b) return a < b ? -1 : 1;
  }
  return (first.size() > second.size()) - (first.size() < second.size());
}

}  // namespace

// On a volume that was found marked, the first change looks for leftovers before its own work.
Index::Index(FileRecordRef record, const IndexKind& kind)
    : record_(std::move(record)),
      kind_(kind),
      rootAttribute_(record_->GetAttribute(AttributeType::IndexRoot, kind.name)),
      mayHoldLeftovers_(record_->driver().wasFoundMarked()) {
  OpenRoot();
}

void Index::OpenRoot() {
  const Bytes root = rootAttribute_->ReadAll(record_->driver().geometry().recordSize);
  header_ = load<disk::IndexRoot>(root);
  if (disk::Collation{header_.collation.value()} != kind_.collation || !std::has_single_bit(blockSize()) ||
      blockSize() < smallestBlock || blockSize() > largestBlock ||
      header_.blockUnits != disk::ClustersPerIndexBlock(rootAttribute_->GetClusterSize(), blockSize())) {
    throw FileCorrupt();
  }
  // parse() checks the children against blockUnits, so header_ must be set by now.
  nodes_[rootVcn] = parse(Common::ByteView(root).part(sizeof header_));
}

// Makes no allocation or bitmap: EnsureAllocation() adds them when the first block is taken.
void Index::ResetRoot(BaseFileRecord& record, const IndexKind& kind) {
  const disk::Geometry& geometry = record.driver().geometry();
  disk::IndexRoot root{};
  root.attributeType = static_cast<std::uint32_t>(kind.indexedType);
  root.collation = static_cast<std::uint32_t>(kind.collation);
  root.blockSize = static_cast<std::uint32_t>(geometry.indexBlockSize);
  root.blockUnits =
      static_cast<std::uint8_t>(disk::ClustersPerIndexBlock(geometry.clusterSize(), root.blockSize.value()));
  record.Change([&] {
    record.CreateAttribute(AttributeType::IndexRoot, kind.name)->Assign(IndexNode().PackRoot(root));
    record.MarkIndex(kind.name, kind.indexedType);
  });
}

std::shared_ptr<IndexNode> Index::parse(Common::ByteView bytes) const {
  auto node = std::make_shared<IndexNode>(IndexNode::Parse(bytes));
  for (const IndexEntry& entry : node->entries) {
    if (entry.key().size() < kind_.smallestKey) throw FileCorrupt();
    if (kind_.collation == disk::Collation::FileName && nameBytesOf(entry.key()).empty()) throw FileCorrupt();
  }
  for (const std::uint64_t child : node->children) {
    // rootVcn is the root's key in the maps, so no child may bear it. With 8 units to a block, VCN
    // 12 would pass for block 1, which is VCN 8.
    if (child == rootVcn || child % header_.blockUnits) throw FileCorrupt();
  }
  return node;
}

std::uint64_t Index::blockCount() const {
  const AttributeRef allocation = record_->FindAttribute(AttributeType::IndexAllocation, kind_.name);
  return allocation ? allocation->GetSize() / blockSize() : 0;
}

std::shared_ptr<const IndexNode> Index::GetBlock(std::uint64_t vcn) {
  // Must come first: a block freed by the change in hand may still be in nodes_ until that change
  // ends.
  if (freed_.contains(vcn)) throw FileCorrupt();
  if (const auto found = changed_.find(vcn); found != changed_.end()) return found->second;
  if (const auto found = nodes_.find(vcn); found != nodes_.end()) return found->second;

  // A failed change empties the cache, the root included.
  if (vcn == rootVcn) {
    OpenRoot();
    return nodes_.at(rootVcn);
  }
  if (numberOf(vcn) >= blockCount()) throw FileCorrupt();
  Bytes block(blockSize());
  record_->GetAttribute(AttributeType::IndexAllocation, kind_.name)->ReadExactly(numberOf(vcn) * blockSize(), block);
  const std::shared_ptr<IndexNode> node = parse(disk::UnpackIndexBlock(block, vcn));
  node->updateSequence = load<u16>(block, load<disk::IndexBlock>(block).fixupPlace.value()).value();
  // Ahead of the insertion, or a new leaf could be dropped from the cache at once.
  trimNodes();
  return nodes_[vcn] = node;
}

/// Leaves go first: every search needs the nodes above them.
void Index::trimNodes() {
  if (nodes_.size() < keptNodes) return;
  std::erase_if(nodes_, [](const auto& each) { return each.first != rootVcn && each.second->isLeaf(); });
  // Above 96 remaining nodes, all but the root go: rootVcn is the greatest key, so the root is
  // last in the map.
  if (nodes_.size() > keptNodes * 3 / 4) nodes_.erase(nodes_.begin(), nodes_.find(rootVcn));
}

int Index::compare(ByteSpan first, ByteSpan second, bool exact) const {
  if (kind_.collation != disk::Collation::FileName) return compareNumbers(first, second);
  const UpcaseTable& upcase = record_->driver().upcase();
  return exact ? collateNames(upcase, nameBytesOf(first), nameBytesOf(second))
               : compareNames(upcase, nameBytesOf(first), nameBytesOf(second), false);
}

void Index::descend(Path& path, std::uint64_t vcn) {
  // The limit on depth and the look for a repeated VCN end a descent through a damaged tree that
  // leads in a circle.
  if (path.size() == greatestDepth || std::ranges::count(path, vcn, &IndexPosition::vcn)) throw FileCorrupt();
  path.push_back({vcn, GetBlock(vcn), 0});
}

/// Ends on the entry, or in a leaf where it would belong.
bool Index::search(Path& path, ByteSpan key, bool exact) {
  path.clear();
  for (std::uint64_t vcn = rootVcn;;) {
    descend(path, vcn);
    IndexPosition& step = path.back();
    const std::vector<IndexEntry>& entries = step.node->entries;
    // Finds the first entry that isn't less, whose place is also that of the child to take. Among
    // 10, 20 and 30, a search for 25 gets place 2, and child 2 lies between 20 and 30.
    const auto next = std::ranges::partition_point(
        entries, [&](const IndexEntry& each) { return compare(each.key(), key, exact) < 0; });
    step.place = static_cast<std::size_t>(next - entries.begin());
    if (next != entries.end() && compare(next->key(), key, exact) == 0) return true;
    if (step.node->isLeaf()) return false;
    vcn = step.node->children[step.place];
  }
}

std::optional<IndexEntry> Index::Find(ByteSpan key) {
  Path path;
  if (!search(path, key, false)) return std::nullopt;
  const IndexEntry found = path.back().node->entries[path.back().place];
  // If "ReadMe" and "README" both exist, a search for "README" may meet "ReadMe" first, and the
  // exact search then finds the other. If that fails, the first find stands.
  if (compare(found.key(), key, true) == 0 || !search(path, key, true)) return found;
  return path.back().node->entries[path.back().place];
}

bool IndexIterator::Find(ByteSpan key) {
  visited_.clear();
  // If the search throws, MoveNext() answers false instead of using a half-built path.
  state_ = State::atEnd;
  state_ = index_->search(path_, key, true) ? State::onEntry : State::beforeEntry;
  return state_ == State::onEntry;
}

void IndexIterator::Insert(const IndexEntry& entry) {
  index_->Insert(entry);
  // The change may have split or replaced nodes on the old path.
  Find(entry.key());
}

void IndexIterator::Erase() {
  // A copy, because entry() lies in a node of the path, which Find() clears while it still needs
  // the key.
  const Bytes key = joined({entry().key()});
  index_->Erase({key});
  Find(key);
}

void IndexIterator::DescendFirst() {
  while (!path_.back().node->isLeaf()) {
    const std::uint64_t child = path_.back().node->children[path_.back().place];
    if (!visited_.insert(child).second) {
      // A power cut may leave two nodes that lead to it, and what it holds has been listed. But a folder that has lost
      // all its names to such a circle must not pass for an empty one.
      const bool hasNames =
          std::ranges::any_of(path_, [](const IndexPosition& step) { return !step.node->entries.empty(); });
      if (!hasNames || !index_->record_->driver().wasFoundMarked()) throw FileCorrupt();
      // The path stays on the upper node, and MoveNext() goes on with the entry behind the skipped
      // child.
      return;
    }
    index_->descend(path_, child);
  }
}

bool IndexIterator::MoveNext() {
  const State before = std::exchange(state_, State::atEnd);
  if (before == State::atEnd) return false;
  if (before == State::beforeFirst) index_->descend(path_, Index::rootVcn);
  // With root entries 10 and 20 and a first child holding 5, the walk leaves 5, climbs to the root
  // at place 0 and answers 10. The next call makes that place 1 and descends between 10 and 20.
  // After a failed Find() the place already means the next greater entry, so it isn't raised.
  if (before == State::onEntry) ++path_.back().place;
  DescendFirst();
  while (!path_.empty() && path_.back().place == path_.back().node->entries.size()) path_.pop_back();
  if (!path_.empty()) state_ = State::onEntry;
  return state_ == State::onEntry;
}

}  // namespace ntfs
