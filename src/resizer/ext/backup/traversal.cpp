#include "resizer/ext/backup/traversal.h"

#include "resizer/ext/backup/file_info.h"
#include "resizer/ext/check/folder_block.h"
#include "resizer/ext/inode_fields.h"

namespace resizer::Ext {

static bool looksInside(const PendingInode& inode) {
  return inodeIn(inode.record).type() == Inode::folder && inode.decision != FilterDecision::keep;
}

class Traversal::TraverseInodeProcessor : public IncrementalHashInodeProcessorBase {
 public:
  TraverseInodeProcessor(Traversal& traversal, const PendingInode& pending, InodeState state)
      : IncrementalHashInodeProcessorBase(traversal.volume_, {pending.index, state, pending.record}, traversal.hash_),
        traversal_(traversal),
        pending_(pending) {}

  bool hasKeptChild = false;
  std::uint64_t waitingChildren = 0;

 private:
  void OnBlock(std::uint64_t block, std::span<const std::byte> mapContents) override {
    IncrementalHashInodeProcessorBase::OnBlock(block, mapContents);
    const bool holdsEntries = mapContents.empty() && looksInside(pending_);
    if (holdsEntries || !mapContents.empty()) traversal_.position_ = block + 1;
    if (!holdsEntries) return;

    Fdisk::AlignedBuffer contents(layout_.blockSize);
    volume_.ReadBlocks(block, 1, contents.data());
    const bool isFirst = position_ == 0;
    forEachEntry(contents.bytes(), layout_.inodeCount, index_, isFirst, [&](const FolderEntry& found) {
      if (isFirst && found.ordinal == 1 && found.index() != pending_.parent) throw CorruptDirectory();
      const Usage& usage = volume_.usage();
      if ((isFirst && found.ordinal < 2) || (usage.isFiltered && !usage.inodes.test(found.index()))) return;
      visit(traversal_.NewPendingInode(found.index(), pending_, found.entry.type, found.name));
    });
  }

  void visit(PendingInode child) {
    const Outcome outcome = traversal_.GetInodeSortBlock(child) == 0
                                ? traversal_.ProcessPendingInode(std::move(child), false)
                                : traversal_.QueuePendingInode(std::move(child));
    hasKeptChild |= outcome == Outcome::kept;
    waitingChildren += outcome == Outcome::waits;
  }

  Traversal& traversal_;
  const PendingInode& pending_;
};

Traversal::Traversal(ExtProcessor& volume, FilterCallback& callback, std::uint32_t cookie, Bitmap& blocks,
                     IncrementalHash* hash)
    : volume_(volume),
      layout_(volume.layout()),
      callback_(callback),
      cookie_(cookie),
      blocks_(blocks),
      hash_(hash),
      reachable_(layout_.inodeCount),
      walkedFolders_(layout_.inodeCount),
      table_(layout_.blockSize) {}

// Inodes that wait.

std::uint64_t Traversal::tableBlockOf(std::uint32_t index) const {
  return volume_.groups().tableBlock(index / layout_.inodesPerBlock);
}

/// The block that it waits for; 0: none.
std::uint64_t Traversal::GetInodeSortBlock(const PendingInode& pending) const {
  if (pending.record.empty()) return tableBlockOf(pending.index);
  const Inode inode = inodeIn(pending.record);
  if (!pending.decision || !hasMap(inode, volume_.super())) return 0;
  return looksInside(pending) ? GetFirstBlockPointer(inode) : GetFirstIndirectPointer(inode);
}

void Traversal::LoadPendingInode(PendingInode& inode) {
  if (!inode.record.empty()) throw internalError("data already loaded");
  const std::uint64_t block = tableBlockOf(inode.index);
  if (block != tableBlock_) {
    tableBlock_ = 0;
    volume_.ReadBlocks(block, 1, table_.data());
    tableBlock_ = position_ = block;
  }
  const auto record =
      table_.bytes().subspan(inode.index % layout_.inodesPerBlock * layout_.inodeSize, layout_.inodeSize);
  inode.record.assign(record.begin(), record.end());
}

PendingInode Traversal::NewPendingInode(std::uint32_t index, const PendingInode& parent, std::uint8_t entryType,
                                        std::string_view name) {
  PendingInode inode{index, parent.index, std::nullopt, entryType, parent.path + u"/" + Common::fromUtf8(name), {}};
  if (parent.decision == FilterDecision::keepAll) {
    inode.decision = FilterDecision::keepAll;
  } else if (index + 1 == volume_.census().journalInode || inode.path == u"/lost+found") {
    inode.decision = FilterDecision::keep;
  }
  if (tableBlockOf(index) == tableBlock_) LoadPendingInode(inode);
  return inode;
}

Traversal::Outcome Traversal::QueuePendingInode(PendingInode inode) {
  const std::pair key(GetInodeSortBlock(inode), inode.index);
  if (key.first == 0) throw internalError("inode must be processed immediantly");
  queue_.emplace(key, std::move(inode));
  return Outcome::waits;
}

// Deciding.

Traversal::Outcome Traversal::ProcessPendingInode(PendingInode inode, bool isItsTurn) {
  if (!inode.decision) {
    FileInfo file(*this, inode);
    const FilterDecision answer = callback_.decide(file);
    if (file.loadingError().failed()) throw file.loadingError();
    if (answer < FilterDecision::keep || answer > FilterDecision::keepIfNotEmpty) throw Canceled();
    if (answer == FilterDecision::leaveOut) return Outcome::dropped;
    inode.decision = answer;
  }
  const bool dependsOnContents = inode.decision == FilterDecision::keepIfNotEmpty;
  if (reachable_.test(inode.index)) return dependsOnContents ? Outcome::dropped : Outcome::kept;
  if (inode.record.empty()) {
    LoadPendingInode(inode);
    isItsTurn = false;
  }
  if (dependsOnContents && !looksInside(inode)) return Outcome::dropped;
  if (!isItsTurn && GetInodeSortBlock(inode) != 0) return QueuePendingInode(std::move(inode));
  return walk(inode);
}

Traversal::Outcome Traversal::walk(const PendingInode& inode) {
  if (looksInside(inode)) {
    // A folder without its first block would be walked from within its parent's walk, however deep that goes.
    if (walkedFolders_.test(inode.index) || GetInodeSortBlock(inode) == 0) throw CorruptDirectory();
    walkedFolders_.SetRange(inode.index, inode.index + 1, true);
  }
  const bool mayBeOrphan = volume_.usage().isOrphanToTruncate(inode.index);
  TraverseInodeProcessor processor(*this, inode, mayBeOrphan ? InodeState::unsettled : InodeState::inUse);
  processor.Process();
  Walked walked{inode.index,
                inode.parent,
                processor.waitingChildren,
                processor.attributeBlock(),
                processor.ranges(),
                processor.finishDigest()};
  if (inode.decision != FilterDecision::keepIfNotEmpty || processor.hasKeptChild) {
    keep(walked);
    return Outcome::kept;
  }
  if (walked.waitingChildren == 0) return Outcome::dropped;
  undecided_.emplace(inode.index, std::move(walked));
  return Outcome::waits;
}

void Traversal::keep(const Walked& inode) {
  reachable_.SetRange(inode.index, inode.index + 1, true);
  if (inode.attributeBlock != 0) blocks_.SetRange(inode.attributeBlock, inode.attributeBlock + 1, true);
  mergeRanges(blocks_, inode.ranges);
  if (inode.digest) hash_->RecordInodeDigest(inode.index, *inode.digest, inode.ranges);
}

/// What became of a child may decide its folder, and that the folders above it.
void Traversal::tellFolders(std::uint32_t parent, Outcome outcome) {
  if (outcome == Outcome::waits) return;
  for (auto folder = undecided_.find(parent); folder != undecided_.end(); folder = undecided_.find(parent)) {
    if (outcome == Outcome::kept) keep(folder->second);
    if (outcome == Outcome::dropped && --folder->second.waitingChildren != 0) return;
    parent = folder->second.parent;
    undecided_.erase(folder);
  }
}

/// ApplyFileFilter makes these anew.
void Traversal::dropUnneededMetadata() {
  const GroupTable& groups = volume_.groups();
  const auto drop = [&](std::uint64_t block) { blocks_.SetRange(block, block + 1, false); };
  for (std::uint32_t group = 0; group < layout_.groupCount; ++group) {
    drop(groups.GetBlockBitmapBlock(group));
    drop(groups.GetInodeBitmapBlock(group));
  }
  for (std::uint64_t first = 0; first < layout_.inodeCount; first += layout_.inodesPerBlock) {
    if (reachable_.CountSet(first, first + layout_.inodesPerBlock) == 0)
      drop(groups.tableBlock(first / layout_.inodesPerBlock));
  }
}

Bitmap Traversal::TraverseDirectoryTree() {
  constexpr std::uint32_t root = Inode::rootFolder - 1;
  for (std::uint32_t index = 0; index < layout_.reservedInodes; ++index) {
    const FilterDecision decision = index == root ? FilterDecision::keepAndAsk : FilterDecision::keepAll;
    QueuePendingInode({index, root, decision, DirectoryEntry::unknown, {}, {}});
  }
  while (!queue_.empty()) {
    auto next = queue_.upper_bound({position_, 0});
    if (next != queue_.begin()) --next;
    PendingInode inode = std::move(queue_.extract(next).mapped());
    const std::uint32_t parent = inode.parent;
    tellFolders(parent, ProcessPendingInode(std::move(inode), true));
  }
  if (!undecided_.empty()) throw internalError("directories stack not empty");
  const std::uint32_t journal = volume_.census().journalInode;
  if (journal != 0 && !reachable_.test(journal - 1)) throw internalError("unsupported case - journal filtered out");
  dropUnneededMetadata();
  return std::move(reachable_);
}

}  // namespace resizer::Ext
