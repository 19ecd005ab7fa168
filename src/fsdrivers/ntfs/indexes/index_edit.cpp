// Changes of an index. Blocks are split when they are full, and freed when they are empty; they are never merged.

#include "fsdrivers/ntfs/indexes/index.h"
#include "fsdrivers/ntfs/ntfs_driver.h"

namespace ntfs {

namespace {

template <class T>
auto at(std::vector<T>& items, std::size_t place) {
  return items.begin() + static_cast<std::ptrdiff_t>(place);
}

template <class T>
T take(std::vector<T>& items, std::size_t place) {
  T item = std::move(items[place]);
  items.erase(at(items, place));
  return item;
}

template <class T>
std::vector<T> takeFrom(std::vector<T>& items, std::size_t place) {
  std::vector<T> tail(std::make_move_iterator(at(items, place)), std::make_move_iterator(items.end()));
  items.erase(at(items, place), items.end());
  return tail;
}

}  // namespace

void Index::Insert(const IndexEntry& entry) {
  if (Find(entry.key())) throw FileExists();
  change([&] { InsertAt(entry); });
}

void Index::Exchange(const std::vector<Bytes>& keys, const std::vector<IndexEntry>& entries) {
  change([&] {
    for (const Bytes& key : keys) eraseKey(key);
    for (const IndexEntry& entry : entries) InsertAt(entry);
  });
}

void Index::Replace(const IndexEntry& entry) {
  change([&] {
    Path path;
    if (!search(path, entry.key(), true)) throw FileCorrupt();
    edit(path.back().vcn).entries[path.back().place] = entry;
    splitFullBlocks(path);
  });
}

void Index::change(const std::function<void()>& work) {
  record_->driver().PrepareBlockWrite();
  const auto finish = [&] {
    changed_.clear();
    taken_.clear();
    freed_.clear();
  };
  try {
    work();
    if (mustPushDownRoot()) PushDownRoot();
    writeChanges();
  } catch (...) {
    finish();
    throw;
  }
  trimNodes();
  for (auto& [vcn, node] : changed_) nodes_[vcn] = std::move(node);
  for (const std::uint64_t vcn : freed_) nodes_.erase(vcn);
  ++generation_;
  finish();
}

IndexNode& Index::edit(std::uint64_t vcn) {
  if (!changed_.contains(vcn)) changed_.emplace(vcn, std::make_shared<IndexNode>(*GetBlock(vcn)));
  return *changed_.at(vcn);
}

// ---- Growing

void Index::InsertAt(const IndexEntry& entry) {
  Path path;
  if (search(path, entry.key(), true)) throw FileCorrupt();
  std::vector<IndexEntry>& entries = edit(path.back().vcn).entries;
  entries.insert(at(entries, path.back().place), entry);
  splitFullBlocks(path);
}

void Index::splitFullBlocks(Path& path) {
  for (; path.size() > 1; path.pop_back()) {
    if (GetBlock(path.back().vcn)->entriesSize() <= IndexNode::CapacityOf(blockSize())) return;
    SplitBlock(path.back().vcn, path[path.size() - 2]);
  }
}

/// The middle entry goes up, and those behind it into a new block.
void Index::SplitBlock(std::uint64_t vcn, const IndexPosition& parent) {
  IndexNode& left = edit(vcn);
  if (left.entries.size() < 3) throw FileDiskFull();  // blocks too small for such names
  const std::size_t half = left.entriesSize() / 2;
  std::size_t middle = 1, before = left.sizeOf(left.entries[0]);
  while (middle + 2 < left.entries.size() && before + left.sizeOf(left.entries[middle]) < half) {
    before += left.sizeOf(left.entries[middle++]);
  }
  const std::uint64_t rightVcn = AllocateBlock();
  IndexNode& right = edit(rightVcn);
  right.entries = takeFrom(left.entries, middle + 1);
  if (!left.isLeaf()) right.children = takeFrom(left.children, middle + 1);

  IndexNode& above = edit(parent.vcn);
  above.entries.insert(at(above.entries, parent.place), take(left.entries, middle));
  above.children.insert(at(above.children, parent.place + 1), rightVcn);
}

/// A small root makes the record's other attributes give way.
bool Index::mustPushDownRoot() const {
  const auto root = changed_.find(rootVcn);
  if (root == changed_.end() || root->second->entries.empty()) return false;
  const std::size_t size = sizeof header_ + sizeof(disk::NodeHeader) + root->second->entriesSize();
  const StoredAttribute& stored = rootAttribute_->GetHeader();
  return size > rootAttribute_->GetSize() && !record_->CanGrowInPlace(stored, size) &&
         record_->CanMoveHeader(stored, size);
}

void Index::PushDownRoot() {
  const std::uint64_t vcn = AllocateBlock();
  IndexNode& root = edit(rootVcn);
  std::swap(root, edit(vcn));
  root.children = {vcn};
  Path path{{rootVcn, nullptr, 0}, {vcn, nullptr, 0}};
  splitFullBlocks(path);
}

// ---- Shrinking

void Index::eraseKey(ByteSpan key) {
  Path path;
  const auto findKey = [&] {
    if (!search(path, key, true)) throw FileCorrupt();
  };
  for (findKey(); !path.back().node->isLeaf(); findKey()) {
    // The entry before it lies in a leaf, and takes its place.
    while (!path.back().node->isLeaf()) {
      descend(path, path.back().node->children[path.back().place]);
      path.back().place = path.back().node->entries.size();
    }
    if (path.back().place == 0) {
      CollapseEmptyBlock(path);  // another system has left it
      continue;
    }
    const IndexEntry predecessor = path.back().node->entries[--path.back().place];
    eraseFromLeaf(path);
    findKey();
    edit(path.back().vcn).entries[path.back().place] = predecessor;
    return splitFullBlocks(path);
  }
  eraseFromLeaf(path);
}

void Index::eraseFromLeaf(Path& path) {
  IndexNode& leaf = edit(path.back().vcn);
  take(leaf.entries, path.back().place);
  if (leaf.entries.empty() && path.size() > 1) CollapseEmptyBlock(path);
}

/// The block goes, with those above it that lead to nothing else. An entry that loses its child is inserted anew.
void Index::CollapseEmptyBlock(Path& path) {
  do {
    FreeBlock(path.back().vcn);
    path.pop_back();
  } while (path.size() > 1 && GetBlock(path.back().vcn)->entries.empty());

  const std::size_t place = path.back().place;
  IndexNode& node = edit(path.back().vcn);
  take(node.children, place);
  if (!node.entries.empty()) InsertAt(take(node.entries, std::min(place, node.entries.size() - 1)));
}

// ---- Blocks

std::uint64_t Index::AllocateBlock() {
  std::uint64_t vcn = 0;
  if (!freed_.empty()) {
    vcn = freed_.extract(freed_.begin()).value();
  } else {
    // The lowest free one behind those that this change has taken already.
    std::vector<BitRun> free;
    if (blockCount() > 0) {
      free = Bitmap(record_->FindAttribute(AttributeType::Bitmap, kind_.name), blockCount())
                 .Allocate(taken_.size() + 1, false);
    }
    std::uint64_t found = 0;
    for (const BitRun& run : free) found += run.count;
    const std::uint64_t number =
        found > taken_.size() ? free.back().first + free.back().count - 1 : blockCount() + taken_.size() - found;
    vcn = number * header_.blockUnits;
    if (changed_.contains(vcn) || nodes_.contains(vcn)) throw FileCorrupt();
    taken_.insert(vcn);
  }
  changed_[vcn] = std::make_shared<IndexNode>();
  return vcn;
}

void Index::FreeBlock(std::uint64_t vcn) {
  changed_.erase(vcn);
  freed_.insert(vcn);
}

void Index::EnsureAllocation(std::uint64_t blocks) {
  AttributeRef allocation = record_->FindAttribute(AttributeType::IndexAllocation, kind_.name);
  AttributeRef bitmap = record_->FindAttribute(AttributeType::Bitmap, kind_.name);
  if (!allocation != !bitmap) throw FileCorrupt();
  if (!allocation) {
    allocation = record_->CreateAttribute(AttributeType::IndexAllocation, kind_.name, false);
    bitmap = record_->CreateAttribute(AttributeType::Bitmap, kind_.name);
  }
  allocation->SetSizeExactly(std::max(allocation->GetSize(), blocks * blockSize()));
  Bitmap(std::move(bitmap), blocks).Extend(blocks);
}

void Index::writeChanges() {
  std::map<std::uint64_t, Bytes> blocks;
  for (const auto& [vcn, node] : changed_) {
    if (vcn != rootVcn) blocks[vcn] = node->PackBlock(vcn, blockSize());
  }
  const auto writeBlocks = [&](bool areNew) {
    for (const auto& [vcn, bytes] : blocks) {
      if (taken_.contains(vcn) != areNew) continue;
      const AttributeRef allocation = record_->GetAttribute(AttributeType::IndexAllocation, kind_.name);
      allocation->SetPhase(areNew ? WritePhase::data : WritePhase::names);
      allocation->WriteExactly(numberOf(vcn) * blockSize(), bytes);
    }
  };
  // All that can fail for lack of space comes first, and is undone as one.
  if (changed_.contains(rootVcn) || !taken_.empty()) {
    record_->Change([&] {
      if (changed_.contains(rootVcn)) rootAttribute_->Assign(changed_.at(rootVcn)->PackRoot(header_));
      if (!taken_.empty()) EnsureAllocation(numberOf(*taken_.rbegin()) + 1);
      writeBlocks(true);
    });
  }
  writeBlocks(false);
  if (taken_.empty() && freed_.empty()) return;
  Bitmap bitmap(record_->FindAttribute(AttributeType::Bitmap, kind_.name), blockCount());
  for (const std::uint64_t vcn : taken_) bitmap.MarkUsed(numberOf(vcn));
  for (const std::uint64_t vcn : freed_) bitmap.Free(numberOf(vcn), 1);
}

}  // namespace ntfs
