// How the ext processor sees a volume whose journal waits, and the disk that shows it to others.
#include "common/byte_view.h"
#include "fdisk/buffer.h"
#include "resizer/ext/checksums.h"
#include "resizer/ext/ext_processor.h"
#include "resizer/ext/inode_blocks.h"
#include "resizer/ext/inode_fields.h"
#include "resizer/framework/entry.h"
#include "resizer/framework/replayed_reads.h"

namespace resizer {

using namespace Ext;

namespace {

// A block that happens to begin with the journal's magic is logged with those four bytes blanked,
// so that it can't pass for a part of the log. This puts them back, big-endian as the journal
// stores them, both for ReadBlocks and for Unescape.
void restoreMagic(std::byte* block) {
  const be32 magic(JournalHeader::validMagic);
  std::memcpy(block, &magic, sizeof magic);
}

// Shows the volume as it will be after the replay, and makes it so on the drive when applied. The
// replay map goes to the base class. Kept here is only what closing the journal takes.
class Ext3BlockRemapDisk : public BlockRemapDisk {
 public:
  Ext3BlockRemapDisk(Fdisk::SimpleDisk& drive, std::uint64_t start, std::uint32_t sectorsPerBlock, JournalState journal)
      : BlockRemapDisk(drive, start, sectorsPerBlock, std::move(journal.replayMap)),
        journalSuperblock_(journal.superblock),
        nextSequence_(journal.nextSequence) {}

  /// Each step is on the disk before the next: after a power cut the journal is replayed again, or needn't be.
  Common::Error Apply() override {
    if (Common::Error error = BlockRemapDisk::Apply(); error.failed()) return error;
    return runEntry([&] {
      // When the scan gave no journal superblock, only the flag is left to clear.
      if (journalSuperblock_) emptyJournal();
      markRecovered();
    });
  }

  void Unescape(std::byte* block) const override { restoreMagic(block); }

 private:
  // Edits one structure within its sectors, with place counted in bytes. The structure may begin
  // inside a sector, but must fit into as many sectors as its size alone needs: 1024 bytes at byte
  // 1024 are sectors 2 and 3 of 512 bytes, or lie 1024 bytes into sector 0 of 4096.
  template <class Structure, class Change>
  void change(std::uint64_t place, Change edit) {
    const std::uint64_t first = place / sectorSize_, count = (sizeof(Structure) - 1) / sectorSize_ + 1;
    Fdisk::AlignedBuffer sectors(count * sectorSize_);
    // Read only now, because the replay may just have put a newer superblock here, and an older
    // copy would undo it.
    RawTransfer(IoOp::Read, first, count, sectors.data());
    auto structure = *Common::ByteView(sectors.bytes()).at<Structure>(place % sectorSize_);
    edit(structure);
    std::memcpy(sectors.data() + place % sectorSize_, &structure, sizeof structure);
    RawTransfer(IoOp::Write, first, count, sectors.data());
    syncDrive();
  }

  void emptyJournal() {
    change<JournalSuperblock>(*journalSuperblock_ * blockSize(),
                              [&](JournalSuperblock& super) { ResetJournalSuperblock(super, nextSequence_); });
  }

  void markRecovered() {
    change<Superblock>(Superblock::place, [](Superblock& super) {
      // Thrown before anything is written back, so the sectors stay as they were.
      if (super.magic.value() != Superblock::validMagic) throw internalError("superblock got corrupted");
      super.clear(NeedsRecovery);
      // The checksum covers the feature masks, so it has to follow the change of the flag.
      if (super.has(Checksums)) keepChecksum(super);
    });
  }

  std::optional<std::uint64_t> journalSuperblock_;
  std::uint32_t nextSequence_;
};

/// What a mounted volume never changes. It may come to need recovery, to hold large files, and to have orphans.
auto identityOf(const Superblock& super) {
  // A field that means something only with a feature counts as 0 without it, so that leftovers in
  // it can't make two superblocks differ.
  return std::array<std::uint64_t, 19>{super.magic.value(),
                                       super.blockSizeShift.value(),
                                       super.blockCount(),
                                       super.revision.value(),
                                       super.blocksPerGroup.value(),
                                       super.inodesPerGroup.value(),
                                       super.firstDataBlock.value(),
                                       super.inodeCount.value(),
                                       super.compatibleFeatures.value(),
                                       super.incompatibleFeatures.value() & ~NeedsRecovery,
                                       super.readOnlyFeatures.value() & ~(LargeFiles | OrphansPresent),
                                       super.journalInode.value(),
                                       super.journalDevice.value(),
                                       super.firstOrdinaryInode(),
                                       super.bytesPerInode(),
                                       super.bytesPerDescriptor(),
                                       super.has(MetaGroups) ? super.firstMetaGroup.value() : 0,
                                       super.reservedDescriptorBlocks.value(),
                                       super.has(FlexibleGroups) ? super.flexibleGroupShift : 0u};
}

}  // namespace

// Blocks that the replay map holds come from their copies in the journal, the others from their
// own places. While the map is empty, this is a plain read.
void ExtProcessor::ReadBlocks(std::uint64_t first, std::uint64_t count, std::byte* buffer, Content content) const {
  readReplayed(*this, journal_.replayMap, first, count, buffer, content, restoreMagic);
}

void ExtProcessor::ReadBlockList(std::span<const std::uint64_t> blocks, std::byte* buffer) const {
  forEachReadOf(
      blocks, [](std::uint64_t) { return Content::Structures; },
      [&](std::size_t first, std::size_t count, Content content) {
        // One call covers blocks that follow one another on the volume, and each lands in the
        // buffer at its place in the list.
        ReadBlocks(blocks[first], count, buffer + first * blockSize(), content);
      });
}

void ExtProcessor::ReadGroupDescriptors() {
  // The metadata areas are derived from the groups, so they are built second, and again whenever
  // descriptors are reloaded.
  groups_.emplace(Layout(super_), reader_);
  metadata_.emplace(*groups_);
}

Inode ExtProcessor::ReadJournalInode() const {
  // Inodes count from 1 on the disk and from 0 here. A journal inode of 0 wraps round to the
  // largest index and fails the check below.
  const std::uint32_t index = super_.journalInode.value() - 1;
  if (index >= layout().inodeCount) throw internalError("invalid journal inode");
  return inodeIn(readInode(index));
}

BlockRunList ExtProcessor::BuildJournalBlockList() const {
  const Inode inode = ReadJournalInode();
  const std::uint64_t length = inode.size() / blockSize();
  // The journal has to be a linked regular file of whole blocks, and not an empty one. The length
  // is bounded before the map is walked.
  if (inode.type() != Inode::regularFile || inode.links.value() == 0 || length == 0 || length > blockCount_ ||
      inode.size() % blockSize()) {
    throw CorruptInode();
  }
  const BlockRunList all = locateInode(inode, groups_->layout(), reader_).data;
  // Equal counts mean that the file has no holes. It may have more blocks than its size tells, but
  // not fewer.
  if (all.logicalLength() != all.mappedBlocks() || all.mappedBlocks() < length) throw CorruptInode();
  BlockRunList journal;
  for (const BlockRun& run : all.runs()) {
    if (run.logical >= length) break;
    // Also those that the scan needn't read: they would be copied home.
    if (!metadata_->isForFiles(run.physical, run.length)) throw InvalidBlockList();
    // Blocks behind the end of the file are no part of the log: with a length of 1024, a run from
    // 1000 to 1100 gives only its first 24 blocks.
    journal.insert(run.part(0, length));
  }
  return journal;
}

// The scan reads the log through this. The blocks are checked before the read, and each range read
// is remembered with its end exclusive.
void ExtProcessor::ReadJournalBlock(std::uint64_t block, std::byte* buffer, std::uint64_t count) {
  if (!metadata_->isForFiles(block, count)) throw InvalidBlockList();
  ReadSectors(block * sectorsPerBlock_, count * sectorsPerBlock_, buffer);
  journalReads_.push_back({block, block + count});
}

// Scans the log and takes over what it says of the superblock and the descriptors, in memory
// alone. Writing is left to the replay disk.
void ExtProcessor::ReplayJournal() {
  if (isReplayed_ || !super_.has(NeedsRecovery)) return;
  if (super_.journalInode.value() == 0) throw UnfinishedTransactions();  // on a device of its own
  // With an empty map, the descriptors and the journal's inode are read from their own places on
  // the disk.
  journal_ = {};
  if (!groups_) ReadGroupDescriptors();
  journal_ = scanJournal(
      BuildJournalBlockList(), groups_->layout(),
      [this](std::uint64_t first, std::uint64_t count, std::byte* buffer) { ReadJournalBlock(first, buffer, count); });
  if (!journal_.superblock) super_.clear(NeedsRecovery);
  // The superblock begins at byte 1024, which is in block 1 when blocks have 1024 bytes, and in
  // block 0 when they are larger.
  if (journal_.replayMap.holds(Superblock::place / blockSize())) {
    ReloadSuperblock();
    super_.set(NeedsRecovery);  // the disk still does, whatever the logged superblock says
  }
  ReloadGroupDescriptors();
  // Set last, so that after a throw the next call scans again.
  isReplayed_ = true;
}

void ExtProcessor::ReloadSuperblock() {
  Fdisk::AlignedBuffer block(blockSize());
  ReadBlocks(Superblock::place / blockSize(), 1, block.data());
  const auto super = *Common::ByteView(block.bytes()).at<Superblock>(Superblock::place % blockSize());
  const std::uint32_t inodes = super.inodeCount.value();
  // The identity is compared first: it proves the inode count equal to the one already accepted,
  // on which the limits after it rely. Nothing is taken over until all of them hold.
  if (identityOf(super) != identityOf(super_) || !hasKnownForm(super) || super.orphans.value() > inodes ||
      super.freeInodes.value() > inodes - super.firstOrdinaryInode() || super.freeBlocks() >= blockCount_) {
    throw UnfinishedTransactions();
  }
  super_ = super;
  freeBlocks_ = super.freeBlocks();
  takeCensusFromSuperblock();
  setLabelFromUtf8({super.label.data(), super.label.size()});
  setVolumeId(super.volumeId);
}

void ExtProcessor::ReloadGroupDescriptors() {
  const Layout& layout = groups_->layout();
  // One step is one block of descriptors: with 64 to a block, the groups 0, 64, 128 and so on.
  for (std::uint32_t group = 0; group < layout.groupCount; group += layout.descriptorsPerBlock) {
    if (journal_.replayMap.holds(layout.descriptorBlock(group))) groups_->reload(group, reader_);
  }
  metadata_.emplace(*groups_);
}

void ExtProcessor::GetJournalReplayBlocks(NumberArray& blocks) {
  ReplayJournal();
  journal_.replayMap.ToNumberArray(blocks);
}

std::unique_ptr<BlockRemapDisk> ExtProcessor::CreateReplayDisk() {
  ReplayJournal();
  return std::make_unique<Ext3BlockRemapDisk>(*drive_, start_, sectorsPerBlock_, journal_);
}

void ExtProcessor::applyJournal() {
  if (!super_.has(NeedsRecovery)) return;
  // The map is dropped only after the blocks are home. Until then, reads still need the copies in
  // the journal.
  if (Common::Error error = CreateReplayDisk()->Apply(); error.failed()) throw error;
  journal_ = {};
  super_.clear(NeedsRecovery);
}

/// The journal is carried along as a file, and must be one that can be emptied.
void ExtProcessor::checkJournal() const {
  if (!super_.has(Journal)) return;
  const BlockRunList blocks = BuildJournalBlockList();
  for (const BlockRun& run : blocks.runs()) {
    // A logged block whose home is in the journal itself would overwrite the log during the
    // replay.
    if (journal_.replayMap.Find(run.physical).target < run.physical + run.length) throw UnfinishedTransactions();
  }
  // There is a first run, because BuildJournalBlockList refuses an empty journal. The journal's
  // superblock is the first block of the file, and a start of 0 in it means that the log is empty.
  const std::uint64_t first = blocks.runs()[0].physical;
  const auto journal = readStructure<JournalSuperblock>(first * blockSize());
  // A log that the superblock doesn't know of would be replayed onto blocks that have moved.
  const bool isUnderstood = journal_.superblock ? *journal_.superblock == first : journal.start.value() == 0;
  if (!journal.isValid() || !isUnderstood) throw UnfinishedTransactions();
}

}  // namespace resizer
