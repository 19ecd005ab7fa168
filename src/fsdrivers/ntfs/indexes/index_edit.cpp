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

/// One after the other, for in one change two nodes might give to each other, and then no order of writes keeps every
/// name.
void Index::Erase(const std::vector<Bytes>& keys) {
  std::vector<IndexEntry> erased;
  for (const Bytes& key : keys) {
    const std::optional<IndexEntry> entry = Find(key);
    const Common::Error error = NewHandlerGuard::run([&] { change([&] { eraseKey(key); }); });
    if (error.ok()) {
      erased.push_back(*entry);
      continue;
    }
    const Common::Error failure = NewHandlerGuard::run([&] {
      for (const IndexEntry& each : erased) Insert(each);
    });
    // A name that doesn't come back is for the volume's system to find, and this error keeps the mark for it.
    if (failure.failed()) throw FileCorrupt().setCause(failure);
    throw error;
  }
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
  if (mayHoldLeftovers_) changeWithinRoom([this] { dropLeftovers(); });
  changeWithinRoom(work);
}

void Index::changeWithinRoom(const std::function<void()>& work) {
  const auto fits = [&] {
    const Common::Error error = NewHandlerGuard::run([&] { changeOnce(work); });
    if (error.failed() && error.code() != Common::ErrorCode::fileNoSpace) throw error;
    return error.ok();
  };
  if (fits()) return;
  // The room that it lacks may be in blocks that wait for a write-back.
  if (unwritten().HasFreed()) {
    unwritten().FreeBlocks();
    if (fits()) return;
  }
  // A full volume must still let names go.
  isCramped_ = true;
  const Common::Error error = NewHandlerGuard::run([&] { changeOnce(work); });
  isCramped_ = false;
  if (error.failed()) throw error;
}

void Index::changeOnce(const std::function<void()>& work) {
  const auto finish = [&] {
    changed_.clear();
    taken_.clear();
    freed_.clear();
    reused_.clear();
    givers_.clear();
    receivers_.clear();
    mustComeLater_ = false;
    ++generation_;
  };
  try {
    work();
    if (mustPushDownRoot()) PushDownRoot();
    writeChanges();
  } catch (...) {
    finish();
    nodes_.clear();  // after a failed transfer some of the new ones are in the cache
    throw;
  }
  trimNodes();
  for (auto& [vcn, node] : changed_) nodes_[vcn] = std::move(node);
  for (const std::uint64_t vcn : freed_) nodes_.erase(vcn);
  finish();
}

/// A power cut or a failed transfer leaves entries in a block that other nodes have got from it. They are out of order
/// there: a change that took them for the block's own would hide names.
void Index::dropLeftovers() {
  Leftovers left;
  cutLeftovers(rootVcn, {}, {}, 0, left);
  for (std::size_t i = 0; i < left.children.size(); ++i) {
    const std::uint64_t vcn = left.children[i];
    if (!left.visited.insert(vcn).second) continue;  // another node leads to it
    static_cast<void>(NewHandlerGuard::run([&] {
      const std::shared_ptr<const IndexNode> node = GetBlock(vcn);
      std::ranges::copy(node->entries, std::back_inserter(left.entries));
      std::ranges::copy(node->children, std::back_inserter(left.children));
    }));
    nodes_.erase(vcn);
  }
  for (const IndexEntry& entry : left.entries) {
    Path path;
    if (!search(path, entry.key(), true) && !isStale(entry)) noteReceiver(InsertAt(entry));
  }
  mustComeLater_ = !changed_.empty();
}

/// Takes out of the node, and of those below it, what doesn't lie between the keys.
void Index::cutLeftovers(std::uint64_t vcn, std::optional<ByteSpan> lower, std::optional<ByteSpan> upper,
                         std::size_t depth, Leftovers& left) {
  if (depth == greatestDepth || !left.visited.insert(vcn).second) throw FileCorrupt();
  std::shared_ptr<const IndexNode> node = GetBlock(vcn);
  const std::vector<IndexEntry>& all = node->entries;
  const auto first = std::ranges::find_if(
      all, [&](const IndexEntry& each) { return !lower || compare(each.key(), *lower, true) > 0; });
  const auto end = std::find_if(
      first, all.end(), [&](const IndexEntry& each) { return upper && compare(each.key(), *upper, true) >= 0; });
  if (first != all.begin() || end != all.end()) {
    left.entries.insert(left.entries.end(), all.begin(), first);
    left.entries.insert(left.entries.end(), end, all.end());
    IndexNode& changed = edit(vcn);
    changed.entries.assign(first, end);
    if (!node->isLeaf()) {
      const auto firstChild = node->children.begin() + (first - all.begin());
      const auto endOfChildren = node->children.begin() + (end - all.begin()) + 1;
      left.children.insert(left.children.end(), node->children.begin(), firstChild);
      left.children.insert(left.children.end(), endOfChildren, node->children.end());
      changed.children.assign(firstChild, endOfChildren);
    }
    noteGiver(vcn);
    node = GetBlock(vcn);
  }
  for (std::size_t i = 0; i < node->children.size(); ++i) {
    // Damage in one part is no reason to leave the others as they are.
    static_cast<void>(NewHandlerGuard::run([&] {
      cutLeftovers(node->children[i], i > 0 ? node->entries[i - 1].key() : lower,
                   i < node->entries.size() ? node->entries[i].key() : upper, depth + 1, left);
    }));
  }
}

/// True for a name that its file no longer has. Whatever can't be read counts as sound.
bool Index::isStale(const IndexEntry& entry) const {
  if (kind_.collation != disk::Collation::FileName) return false;
  bool isStale = false;
  static_cast<void>(NewHandlerGuard::run([&] {
    NTFSDriver& driver = record_->driver();
    const FileReference file = entry.file();
    const auto header = load<disk::RecordHeader>(driver.mft().ReadRecord(file.record));
    isStale = !(header.flags.value() & disk::RecordHeader::InUse) || header.sequence.value() != file.sequence;
    if (isStale) return;
    isStale = std::ranges::none_of(driver.GetFileRecord(file)->GetFileNames(), [&](const Bytes& name) {
      return load<FileName>(name).parent.value() == entry.fileName().parent.value() &&
             compare(name, entry.key(), true) == 0;
    });
  }));
  return isStale;
}

IndexNode& Index::edit(std::uint64_t vcn) {
  if (!changed_.contains(vcn)) changed_.emplace(vcn, std::make_shared<IndexNode>(*GetBlock(vcn)));
  return *changed_.at(vcn);
}

// ---- Growing

/// Answers the leaf that has got it.
std::uint64_t Index::InsertAt(const IndexEntry& entry) {
  Path path;
  if (search(path, entry.key(), true)) throw FileCorrupt();
  const std::uint64_t leaf = path.back().vcn;
  std::vector<IndexEntry>& entries = edit(leaf).entries;
  entries.insert(at(entries, path.back().place), entry);
  splitFullBlocks(path);
  return leaf;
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
  noteGiver(vcn, true);
  noteReceiver(parent.vcn);
  IndexNode& right = edit(rightVcn);
  right.entries = takeFrom(left.entries, middle + 1);
  if (!left.isLeaf()) right.children = takeFrom(left.children, middle + 1);

  IndexNode& above = edit(parent.vcn);
  above.entries.insert(at(above.entries, parent.place), take(left.entries, middle));
  above.children.insert(at(above.children, parent.place + 1), rightVcn);
}

std::size_t Index::rootSize(std::size_t entriesSize) const {
  return sizeof header_ + sizeof(disk::NodeHeader) + entriesSize;
}

/// Without a new block, and without moving anything else in a record.
bool Index::canHold(std::uint64_t vcn, std::size_t entriesSize) const {
  if (vcn != rootVcn) return entriesSize <= IndexNode::CapacityOf(blockSize());
  const std::size_t size = rootSize(entriesSize);
  return size <= rootAttribute_->GetSize() || record_->CanGrowInPlace(rootAttribute_->GetHeader(), size);
}

/// A small root makes the record's other attributes give way.
bool Index::mustPushDownRoot() const {
  const auto root = changed_.find(rootVcn);
  if (root == changed_.end() || root->second->entries.empty()) return false;
  const std::size_t entriesSize = root->second->entriesSize();
  return !canHold(rootVcn, entriesSize) && record_->CanMoveHeader(rootAttribute_->GetHeader(), rootSize(entriesSize));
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
    DescendToPredecessor(path);
    if (path.back().place == 0) {
      CollapseEmptyBlock(path);  // another system has left it
      continue;
    }
    const IndexEntry predecessor = path.back().node->entries[--path.back().place];
    noteGiver(path.back().vcn);
    eraseFromLeaf(path);
    findKey();
    noteReceiver(path.back().vcn);
    edit(path.back().vcn).entries[path.back().place] = predecessor;
    return splitFullBlocks(path);
  }
  eraseFromLeaf(path);
}

/// Ends behind it.
void Index::DescendToPredecessor(Path& path) {
  while (!path.back().node->isLeaf()) {
    descend(path, path.back().node->children[path.back().place]);
    path.back().place = path.back().node->entries.size();
  }
}

void Index::eraseFromLeaf(Path& path) {
  IndexNode& leaf = edit(path.back().vcn);
  take(leaf.entries, path.back().place);
  if (leaf.entries.empty() && path.size() > 1) CollapseEmptyBlock(path);
}

/// The block goes, with those above it that lead to nothing else. An entry that loses its child is inserted anew.
void Index::CollapseEmptyBlock(Path& path) {
  if (ReplaceEmptyLeaf(path)) return splitFullBlocks(path);
  do {
    FreeBlock(path.back().vcn);
    path.pop_back();
  } while (path.size() > 1 && GetBlock(path.back().vcn)->entries.empty());

  const std::size_t place = path.back().place;
  IndexNode& node = edit(path.back().vcn);
  take(node.children, place);
  noteGiver(path.back().vcn);
  if (!node.entries.empty()) noteReceiver(InsertAt(take(node.entries, std::min(place, node.entries.size() - 1))));
}

/// Where the next leaf is too full for the entry that lies between the two, that gets a new leaf, and the nearest entry
/// of the full one takes its place. To split that would let two nodes give to each other, and then no order of writes
/// keeps every name.
bool Index::ReplaceEmptyLeaf(Path& path) {
  std::size_t level = path.size() - 2;
  while (level > 0 && GetBlock(path[level].vcn)->entries.empty()) --level;
  const IndexPosition& above = path[level];
  const std::shared_ptr<const IndexNode> node = GetBlock(above.vcn);
  if (node->entries.empty()) return false;
  const bool isLast = above.place == node->entries.size();
  const std::size_t between = isLast ? above.place - 1 : above.place;
  std::uint64_t next = node->children[isLast ? between : between + 1];
  for (std::size_t i = level + 2; i < path.size() && !GetBlock(next)->isLeaf(); ++i) {
    next = isLast ? GetBlock(next)->children.back() : GetBlock(next)->children.front();
  }
  const std::shared_ptr<const IndexNode> leaf = GetBlock(next);
  const std::size_t needed = leaf->entriesSize() + leaf->sizeOf(node->entries[between]);
  if (!leaf->isLeaf() || leaf->entries.size() < 2 || needed <= IndexNode::CapacityOf(blockSize())) return false;
  const IndexEntry& nearest = isLast ? leaf->entries.back() : leaf->entries.front();
  // Without room for a new leaf the old one has to do.
  const bool keepsLeaf = isCramped_;
  const std::size_t sizeAbove = node->entriesSize() - node->entries[between].bytes().size() + nearest.bytes().size();
  if (keepsLeaf && !canHold(above.vcn, sizeAbove)) return false;

  IndexEntry moved = std::exchange(edit(above.vcn).entries[between], nearest);
  std::vector<IndexEntry>& given = edit(next).entries;
  take(given, isLast ? given.size() - 1 : 0);
  if (keepsLeaf) {
    edit(path.back().vcn).entries = {std::move(moved)};
    noteReceiver(path.back().vcn);
    path.erase(at(path, level + 1), path.end());
  } else {
    std::uint64_t fresh = AllocateBlock();
    edit(fresh).entries = {std::move(moved)};
    for (; path.size() > level + 2; path.pop_back()) {
      const std::uint64_t child = std::exchange(fresh, AllocateBlock());
      edit(fresh).children = {child};
      FreeBlock(path.back().vcn);
    }
    FreeBlock(path.back().vcn);
    path.pop_back();
    edit(above.vcn).children[above.place] = fresh;
  }
  noteGiver(next);
  noteGiver(above.vcn);
  noteReceiver(above.vcn);
  return true;
}

// ---- Blocks

UnwrittenBlocks& Index::unwritten() const { return record_->driver().unwrittenBlocks(); }

/// In one write-back no block can both give and get: whatever its turn, a power cut could hide something. Only a new
/// one may pass entries on to its parent, for nothing else leads to it.
void Index::noteGiver(std::uint64_t vcn, bool toParent) {
  givers_.push_back(vcn);
  if (vcn == rootVcn) return;
  const Role role = unwritten().RoleOf(idOf(vcn));
  mustComeLater_ |= role == Role::receives || (role == Role::isNew && !toParent);
}

void Index::noteReceiver(std::uint64_t vcn) {
  receivers_.insert(vcn);
  mustComeLater_ |= vcn != rootVcn && unwritten().RoleOf(idOf(vcn)) == Role::gives;
}

IndexBufferAllocator Index::allocator() const {
  return {record_->FindAttribute(AttributeType::Bitmap, kind_.name), blockCount(), header_.blockUnits};
}

/// One that nothing on the disk leads to, unless there is no other. The tree there still has what this change has
/// freed.
std::uint64_t Index::AllocateBlock() {
  if (isCramped_ && !freed_.empty()) {
    const std::uint64_t vcn = *reused_.insert(freed_.extract(freed_.begin()).value()).first;
    changed_[vcn] = std::make_shared<IndexNode>();
    return vcn;
  }
  const std::uint64_t vcn =
      blockCount() > 0 ? allocator().FindFreeBlock(taken_.size()) : taken_.size() * header_.blockUnits;
  if (changed_.contains(vcn) || nodes_.contains(vcn)) throw FileCorrupt();
  taken_.insert(vcn);
  changed_[vcn] = std::make_shared<IndexNode>();
  return vcn;
}

void Index::FreeBlock(std::uint64_t vcn) {
  changed_.erase(vcn);
  freed_.insert(vcn);
}

void Index::EnsureAllocation(std::uint64_t blocks) {
  AttributeRef allocation = record_->FindAttribute(AttributeType::IndexAllocation, kind_.name);
  if (!allocation != !record_->FindAttribute(AttributeType::Bitmap, kind_.name)) throw FileCorrupt();
  if (!allocation) {
    allocation = record_->CreateAttribute(AttributeType::IndexAllocation, kind_.name, false);
    record_->CreateAttribute(AttributeType::Bitmap, kind_.name);
  }
  allocation->SetSizeExactly(std::max(allocation->GetSize(), blocks * blockSize()));
  allocator().Extend(blocks);
}

// ---- Writing

void Index::WriteBlock(std::uint64_t vcn, Role role) {
  if (role != Role::none) unwritten().NoteRole(idOf(vcn), role);
  role = unwritten().RoleOf(idOf(vcn));
  const AttributeRef allocation = record_->GetAttribute(AttributeType::IndexAllocation, kind_.name);
  allocation->SetPhase(role == Role::isNew   ? WritePhase::allocation
                       : role == Role::gives ? WritePhase::removal
                                             : WritePhase::names);
  allocation->WriteExactly(numberOf(vcn) * blockSize(), changed_.at(vcn)->PackBlock(vcn, blockSize()));
}

/// All that can fail for lack of space, and is undone as one.
void Index::writeRootAndNewBlocks() {
  if (!changed_.contains(rootVcn) && taken_.empty()) return;
  try {
    record_->Change([&] {
      if (changed_.contains(rootVcn)) rootAttribute_->Assign(changed_.at(rootVcn)->PackRoot(header_));
      if (!taken_.empty()) EnsureAllocation(numberOf(*taken_.rbegin()) + 1);
      for (const std::uint64_t vcn : taken_) {
        if (changed_.contains(vcn)) WriteBlock(vcn, Role::isNew);
        allocator().MarkBlock(vcn);  // before anything on the disk leads to it
      }
    });
  } catch (const Common::Error& error) {
    // A bitmap that has clusters isn't undone with its record.
    for (const std::uint64_t vcn : taken_) {
      if (error.code() == Common::ErrorCode::fileNoSpace && numberOf(vcn) < blockCount()) allocator().FreeBlock(vcn);
    }
    mayHoldLeftovers_ |= error.code() != Common::ErrorCode::fileNoSpace;
    throw;
  }
}

/// An entry that moves reaches the disk in its new node first: a power cut may leave it there twice, but loses no name
/// that had nothing to do with the change. The phases see to that, but for rare cases that take a write-back.
void Index::writeChanges() {
  std::set<std::uint64_t> left;
  for (const auto& [vcn, node] : changed_) {
    if (vcn == rootVcn) continue;
    if (node->entriesSize() > IndexNode::CapacityOf(blockSize())) throw FileDiskFull();
    if (!taken_.contains(vcn)) left.insert(vcn);
  }
  if (!reused_.empty()) {
    record_->driver().WriteBackDirtyBlocks();
    const auto root = changed_.find(rootVcn);
    // Else there could be no room for the rest, when it is too late to go back.
    if (taken_.empty() && (root == changed_.end() || canHold(rootVcn, root->second->entriesSize()))) {
      mayHoldLeftovers_ = true;
      for (const std::uint64_t vcn : reused_) {
        if (left.erase(vcn)) WriteBlock(vcn, Role::none);
      }
      record_->driver().WriteBackDirtyBlocks();  // ahead of what now leads to them for other names
    }
  }
  std::vector<std::uint64_t> givers;  // the uppermost first
  std::copy_if(givers_.rbegin(), givers_.rend(), std::back_inserter(givers), [&](auto vcn) { return left.erase(vcn); });

  if (mustComeLater_) record_->driver().WriteBackDirtyBlocks();
  // Records go ahead of blocks, so a root that gives has to wait.
  const bool rootWaits = std::ranges::count(givers_, rootVcn) && !left.empty() && taken_.empty() &&
                         canHold(rootVcn, changed_.at(rootVcn)->entriesSize());
  if (!rootWaits) writeRootAndNewBlocks();
  mayHoldLeftovers_ = true;  // until all is written
  for (const std::uint64_t vcn : left) WriteBlock(vcn, receivers_.contains(vcn) ? Role::receives : Role::none);
  if (rootWaits) {
    record_->driver().WriteBackDirtyBlocks();
    writeRootAndNewBlocks();
  }
  for (const std::uint64_t vcn : givers) {
    WriteBlock(vcn, Role::gives);
    // It takes from those below it.
    if (receivers_.contains(vcn) && !changed_.at(vcn)->isLeaf()) record_->driver().WriteBackDirtyBlocks();
  }
  for (const std::uint64_t vcn : freed_) unwritten().FreeLater(idOf(vcn));
  mayHoldLeftovers_ = false;
}

}  // namespace ntfs
