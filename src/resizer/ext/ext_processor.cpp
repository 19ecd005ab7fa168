/*
 * Judges the superblock of an ext volume, keeps what it tells as a census, and changes the label
 * or the state on the disk. ReadSuperblock comes first: it sets the block size and the block count
 * that HasRootFolder and FindFirstBlock work with, and fills super_ and the census only once its
 * tests have passed. GetPartitionInfo and SetPartitionInfo carry the census out and back as raw
 * bytes. The questions about birth, last write, root folder and spare copies read the superblock
 * anew instead of going by super_.
 */
#include "resizer/ext/ext_processor.h"

#include "fdisk/buffer.h"
#include "resizer/ext/backup/backup.h"
#include "resizer/ext/check/folder_block.h"
#include "resizer/ext/checksums.h"
#include "resizer/ext/directory_entry.h"
#include "resizer/ext/extent_node.h"
#include "resizer/ext/features.h"
#include "resizer/framework/checksums.h"

namespace resizer {

using namespace Ext;

namespace {

// One feature bit outside the two short lists is enough for ext4, with or without a journal.
// ReadSuperblock compares the result with type_, so a volume fits just one of the three
// processors.
std::uint32_t typeOf(const Superblock& super) {
  const bool isOld = (super.incompatibleFeatures.value() & ~(FileTypes | NeedsRecovery | MetaGroups)) == 0 &&
                     (super.readOnlyFeatures.value() & ~(SparseSuperblocks | LargeFiles)) == 0;
  if (!isOld) return FSType::ext4;
  return super.compatibleFeatures.value() & Journal ? FSType::ext3 : FSType::ext2;
}

// A volume that asks for recovery must have a journal to recover from. Inode 0 is right only with
// the id of a journal elsewhere; any other number must be the usual journal inode or an ordinary
// one within the inode count.
bool hasPlausibleJournal(const Superblock& super) {
  if (!super.has(Journal)) return !super.has(NeedsRecovery);
  const std::uint32_t journal = super.journalInode.value();
  if (journal == 0) return super.journalId != decltype(super.journalId){};  // on a device of its own
  return journal == Inode::journal || (journal >= super.firstOrdinaryInode() && journal <= super.inodeCount.value());
}

bool isSupportedVersion(const Superblock& super) {
  return !(super.compatibleFeatures.value() & unknownCompatible) &&
         !(super.incompatibleFeatures.value() & ~knownIncompatible) &&
         !(super.readOnlyFeatures.value() & ~knownReadOnly) && hasKnownForm(super);
}

// True also where there is nothing to compare: without the feature Checksums the field has no
// meaning.
bool hasValidChecksum(const Superblock& super) {
  if (!checksumsCount || !(super.readOnlyFeatures.value() & Checksums)) return true;
  return checksumOf(super) == super.checksum.value();
}

// As much of an extent node as it takes to go down one level: its header and the entry behind it.
struct NodeStart {
  ExtentHeader header;
  ExtentEntry first;

  // The magic is tested first, so a block that holds no node ends the descent in FindFirstBlock
  // instead of lending it a depth.
  bool isIndex() const { return header.magic.value() == ExtentHeader::validMagic && header.depth.value() != 0; }
};

}  // namespace

// The reader goes through ReadBlocks, so whoever uses it sees the blocks of the journal once that
// is replayed. It holds this object's address and must not outlive it.
ExtProcessor::ExtProcessor(std::uint32_t type)
    : type_(type), reader_([this](std::uint64_t block, std::byte* buffer) { ReadBlocks(block, 1, buffer); }) {
  files_.folders = directoryCount_;
}

// Stands here because the header only declares Ext::Backup, and the unique_ptr needs the whole
// type to delete it.
ExtProcessor::~ExtProcessor() = default;

// Goes from "not this file system" to "this one, but not usable". The first tests throw
// InvalidFileSystem; the later ones throw ErrorInSuperblock, and the last two of those find the
// size, the label and the id already taken over.
void ExtProcessor::ReadSuperblock() {
  const auto super = readStructure<Superblock>(Superblock::place);
  // The main superblock bears group number 0. Another number marks a spare copy, which is no start
  // of a volume.
  if (super.magic.value() != Superblock::validMagic || super.groupNumber.value() != 0) throw InvalidFileSystem();
  if (typeOf(super) != type_) throw InvalidFileSystem();
  const std::uint64_t blocks = super.blockCount();
  if (!hasPlausibleLayout(super, sectorSize_) || !hasPlausibleJournal(super)) throw InvalidFileSystem();

  // With a shift of 2 and sectors of 512 bytes: 1024 << 2 = 4096, so 8 sectors per block.
  sectorsPerBlock_ = (1024u << super.blockSizeShift.value()) / sectorSize_;
  blockCount_ = blocks;
  // Dividing the partition's size can't overflow, as multiplying an absurd block count could. It
  // rounds down: 1003 sectors hold 125 blocks of 8.
  if (blocks > partitionSize_ / sectorsPerBlock_) throw ErrorInSuperblock(ErrorCode::invalidPartitionSize);
  fileSystemSize_ = blocks * sectorsPerBlock_;
  setLabelFromUtf8({super.label.data(), super.label.size()});
  setVolumeId(super.volumeId);
  if (!isSupportedVersion(super)) throw ErrorInSuperblock(ErrorCode::unsupportedFSVersion);
  const std::uint64_t free = super.freeBlocks();
  // Not even an empty volume is all free, since its own structures take blocks. CountDataBlocks
  // relies on this when it subtracts the free blocks.
  if (free >= blocks || super.reservedBlocks() >= blocks || !hasValidChecksum(super)) {
    throw ErrorInSuperblock(ErrorCode::corruptStructure);
  }
  freeBlocks_ = free;
  super_ = super;
  // Must come last, as it works from super_, blockCount_ and freeBlocks_.
  takeCensusFromSuperblock();
}

void ExtProcessor::takeCensusFromSuperblock() {
  const Layout layout(super_);
  census_.features = ReadFeatureWord(super_);
  census_.canBeRewritten = canBeRewritten(super_, type_);
  census_.hasLargeFiles = super_.has(LargeFiles);
  census_.inodeSize = layout.inodeSize;
  census_.inodeCount = layout.inodeCount;
  // The superblock's counter may claim more than there can be; inodes that are reserved don't
  // count as free.
  census_.freeInodes = std::min(super_.freeInodes.value(), layout.inodeCount - layout.reservedInodes);
  census_.reservedInodes = layout.reservedInodes;
  census_.bytesPerInode = layout.roomPerInode();
  census_.journalInode = super_.has(Journal) ? super_.journalInode.value() : 0;
  census_.blocksInUse = CountDataBlocks();
}

std::uint64_t ExtProcessor::CountDataBlocks() const {
  const std::uint64_t used = blockCount_ - freeBlocks_;
  // The difference stops at 0 instead of wrapping: with 500 blocks used and 520 reckoned for
  // metadata, no data blocks are left.
  return used - std::min(used, Layout(super_).MetadataBlocksTotal());
}

void ExtProcessor::GetPartitionInfo(GenericPartitionInfo& info) const {
  FSProcessor::GetPartitionInfo(info);
  files_.storeIn(info);
  info.typeValue2 = census_.features;
  info.typeValue5 = census_.inodeSize;
  info.typeValue6 = census_.inodeCount;
  info.typeWide = census_.freeInodes;
  info.typeValue7 = census_.bytesPerInode;
  static_assert(sizeof census_ <= sizeof info.typeArea);
  // The census travels as it lies in memory, and censusIn reads it back the same way. So it may
  // hold no pointers, and a change to its fields changes what the area means.
  std::memcpy(info.typeArea.data(), &census_, sizeof census_);
}

// Can be dereferenced unchecked, because GetPartitionInfo asserts at compile time that a census
// fits into the area.
static Census censusIn(const GenericPartitionInfo& info) {
  return *Common::ByteView(info.typeArea.data(), info.typeArea.size()).at<Census>(0);
}

void ExtProcessor::SetPartitionInfo(const GenericPartitionInfo& info) {
  FSProcessor::SetPartitionInfo(info);
  files_ = UnixFileCounts(info);
  census_ = censusIn(info);
}

// Replaces the superblock's own counts by those of an earlier look. The flags are added, so that
// those already set stay.
void ExtProcessor::takeKnownCounts(const GenericPartitionInfo& known) {
  census_.freeInodes = censusIn(known).freeInodes;
  census_.minimalEnd = censusIn(known).minimalEnd;
  freeBlocks_ = known.freeBlocks;
  minimumSize_ = known.minimumSize;
  processorFlags_ |= known.processorFlags;
}

std::optional<std::uint64_t> ExtProcessor::ReadBirth() const {
  const auto super = readStructure<Superblock>(Superblock::place);
  const std::uint32_t birth = super.creationTime.value();
  // Boxes with disks often have no clock of their own: what they wrote before a volume was made, they wrote later.
  const bool isKnown = birth != 0 && birth <= super.writeTime.value();
  return isKnown ? std::optional<std::uint64_t>(birth) : std::nullopt;
}

std::optional<std::uint64_t> ExtProcessor::ReadLastWrite() const {
  if (!ReadBirth()) return std::nullopt;  // the clock can't be trusted
  return readStructure<Superblock>(Superblock::place).writeTime.value();
}

std::optional<std::uint64_t> ExtProcessor::FindLastWrite() {
  // The superblock tells when the volume was mounted or unmounted, which may be years apart.
  const auto super = readStructure<Superblock>(Superblock::place);
  // A computer that is shut down only makes its root volume read-only. That looks the same, but notes no time.
  constexpr std::uint64_t longestMounting = 60;
  // The margin in seconds tells a real unmounting from a write soon after mounting. Mounted at
  // 1000, a last write at 1030 proves nothing, while one at 5000 counts.
  const bool wasUnmounted = !super.has(NeedsRecovery) && (super.state.value() & Superblock::isClean) &&
                            super.writeTime.value() > super.mountTime.value() + longestMounting;
  if (wasUnmounted) return ReadLastWrite();
  if (!super.has(NeedsRecovery)) return std::nullopt;
  // Fills journal_, whose last commit is then the newest time known. It throws for a journal that
  // can't be understood.
  ReplayJournal();
  return journal_.lastCommit != 0 ? std::optional(journal_.lastCommit) : std::nullopt;
}

/// Of its data. Nothing for an empty one.
std::optional<std::uint64_t> ExtProcessor::FindFirstBlock(const Inode& inode) const {
  const std::uint64_t blockSize = std::uint64_t{sectorsPerBlock_} * sectorSize_;
  const auto exists = [&](std::uint64_t block) { return block != 0 && block < blockCount_; };
  // In the old map this is the first direct block. A 0 stands for a hole and ends as nothing.
  std::uint64_t block = inode.blocks[0].value();
  if (inode.flags.value() & Inode::hasExtents) {
    // The first entry of each level leads to the first block.
    auto node = *Common::ByteView(inode.map()).at<NodeStart>(0);
    for (int level = 0; node.isIndex(); ++level) {
      block = node.first.child();
      // Bounds the descent, so that nodes that lead in a circle can't hold it forever, and tests
      // each block number before it is read.
      if (level == ExtentHeader::deepest || !exists(block)) return std::nullopt;
      node = readStructure<NodeStart>(block * blockSize);
    }
    if (node.header.magic.value() != ExtentHeader::validMagic) return std::nullopt;
    block = node.first.run().physical;
  }
  return exists(block) ? std::optional(block) : std::nullopt;
}

bool ExtProcessor::HasRootFolder() const {
  const auto super = readStructure<Superblock>(Superblock::place);
  const std::uint64_t blockSize = 1024u << super.blockSizeShift.value();
  // The descriptors begin in the block after the superblock's. With blocks of 1 KiB that is 1024 /
  // 1024 + 1 = 2, with 4 KiB it is 0 + 1 = 1.
  const auto descriptor = readStructure<GroupDescriptor>((Superblock::place / blockSize + 1) * blockSize);
  const std::uint64_t inodes = super.join(descriptor.inodeTableLow, descriptor.inodeTableHigh);
  const std::uint64_t inodeSize = super.bytesPerInode();
  if (inodes == 0 || inodes >= blockCount_) return false;

  const auto root = readStructure<Inode>(inodes * blockSize + (Inode::rootFolder - 1) * inodeSize);
  if (root.type() != Inode::folder) return false;
  // Such a folder keeps its entries in the inode, so there is no block whose first entry could be
  // tested.
  if (root.flags.value() & Inode::holdsItsContent) return true;
  const std::optional<std::uint64_t> block = FindFirstBlock(root);
  if (!block) return false;
  // A folder's first entry is "." and names the folder itself; here it must name the root. The
  // name follows right behind the entry's fixed part.
  const auto itself = readStructure<DirectoryEntry>(*block * blockSize);
  return itself.inode.value() == Inode::rootFolder && itself.nameLength == 1 &&
         readStructure<char>(*block * blockSize + sizeof itself) == '.';
}

bool ExtProcessor::HasSpareSuperblocks() const {
  const Layout layout(readStructure<Superblock>(Superblock::place));
  // Only foreign content at the place of a copy counts against the volume. A group that has no
  // copy says nothing.
  const auto isOverwritten = [&](std::uint32_t group) {
    if (!layout.hasSuperblock(group)) return false;
    const auto spare = readStructure<Superblock>(layout.groupStart(group) * layout.blockSize);
    // What was discarded, or can't be read, proves nothing.
    const bool isBlank = spare.magic.value() == 0 && spare.inodeCount.value() == 0;
    return spare.magic.value() != Superblock::validMagic && !isBlank;
  };
  // Old volumes have one in each group. These are enough.
  for (const std::uint32_t base : {3, 5, 7}) {
    // Visits groups 1, 3, 9, 27, then 5, 25, then 7, 49, and so on; only base 3 starts at 1, so
    // that group 1 comes once. A volume of one group has none to visit and passes.
    for (std::uint64_t group = base == 3 ? 1 : base; group < layout.groupCount; group *= base) {
      if (isOverwritten(static_cast<std::uint32_t>(group))) return false;
    }
  }
  return true;
}

void ExtProcessor::SetVolumeLabel(const DestinationOptions& options) {
  auto super = readStructure<Superblock>(Superblock::place);
  // What the journal still holds could bring the old superblock back.
  if (super.incompatibleFeatures.value() & NeedsRecovery) throw UnfinishedTransactions();
  if (options.labelPresent) Utf16LabelToUtf8(super.label, options.label.data());
  if (options.checkAtNextStart) super.state = super.state.value() | Superblock::hasErrors;
  // Has to follow the last change to the superblock, since it makes the old checksum fit the
  // contents as they are now.
  if (super.has(Checksums)) keepChecksum(super);
  // From here on the write may not be broken off.
  DisableCancel();
  writeStructure(Superblock::place, super);
  setLabelFromUtf8({super.label.data(), super.label.size()});
}

void ExtProcessor::MarkUnsound() {
  auto super = readStructure<Superblock>(Superblock::place);
  // Replaces the whole state, so the clean bit goes too. SetVolumeLabel only adds the error bit.
  super.state = Superblock::hasErrors;
  if (super.has(Checksums)) keepChecksum(super);
  writeStructure(Superblock::place, super);
}

}  // namespace resizer
