// How the ext processor plans a volume, and has it formatted or filled from another.
#include <bit>

#include "common/guid.h"
#include "resizer/ext/features.h"
#include "resizer/ext/resize/resize_pass.h"
#include "resizer/ext/writing/formatter.h"
#include "resizer/ext/writing/geometry.h"
#include "resizer/ext/writing/indirects_builder.h"

namespace resizer {

using namespace Ext;

namespace {

constexpr std::uint32_t smallestBlock = 1024, usualBlock = 4096, largestNewBlock = 8192;
constexpr std::uint32_t usualBytesPerInode = 8192, usualReservedInodes = 10;
constexpr std::uint64_t shortestJournal = 1024;
constexpr std::uint8_t usualFlexShift = 4;

constexpr std::uint64_t spareBlocks = 16;

/// What a volume leaves free where it can, so that the smallest one still takes a file. With extents, the kernel keeps
/// a fiftieth of the blocks to itself.
Demand withSpare(const Demand& least, std::uint32_t inodesPerBlock, bool hasExtents) {
  constexpr std::uint64_t mostOfKernel = 4096, ofSmallGroups = 1024;
  // Estimates the volume around the data: inode tables, a sixteenth of the blocks on top, and a
  // fixed amount for small groups.
  const std::uint64_t volume = least.blocks + least.inodes / inodesPerBlock + least.blocks / 16 + ofSmallGroups;
  // A forty-ninth of the rest is a fiftieth of the sum. For 32000 blocks and 16 inodes at 16 per
  // block, the volume is taken as 35025 blocks, which gives 714 for the kernel and 32730 in all.
  return {least.blocks + spareBlocks + (hasExtents ? std::min(volume / 49, mostOfKernel) : 0), least.inodes + 1};
}

std::uint64_t wantedJournalLength(std::uint64_t blocks) {
  // Powers of two, so that halving in CalculateParameters() meets shortestJournal exactly: 8192,
  // 4096, 2048, 1024.
  return blocks >= 262'144 ? 8192 : blocks >= 32'768 ? 4096 : shortestJournal;
}

}  // namespace

// Planning.

std::uint32_t ExtProcessor::chooseFeatures(const DestinationOptions& options, const ExtProcessor* source) const {
  using namespace Feature;
  constexpr std::uint32_t ofExt4 = groupChecksums | extents | flexibleGroups,
                          ofLargeExt4 = hugeFiles | manySubdirectories;
  constexpr std::uint32_t ofAll = sparseSuperblocks | fileTypes | directoryPreallocation | directoryIndex;
  const std::uint32_t choosable = type_ == FSType::ext4 ? ofAll | ofExt4 : ofAll;

  std::uint32_t features = DefaultFeatures(type_);
  if (source) {
    // The features make the type: what becomes an ext4 gets those of a new one.
    features &= source->type_ == FSType::ext4 ? 0 : ofExt4;
    features |= source->census_.features & (choosable | extendedAttributes | ofLargeExt4);
    if (source->census_.hasLargeFiles) features |= largeFiles;
  }
  const std::uint32_t chosen = options.extFeatureMask & choosable;
  // The mask says which features the caller decides; the others stay as they were. Bits outside
  // choosable are ignored in both words.
  features = (features & ~chosen) | (options.extFeatures & chosen);
  // Files mapped by extents can't go to a volume without them.
  if (source && source->census_.features & extents & ~features) throw ResizeImpossible();
  // An ext4 with none of these features would pass for an older type, so one is set that stands
  // for it.
  if (type_ == FSType::ext4 && !(features & (ofExt4 | ofLargeExt4))) features |= manySubdirectories;
  return features;
}

std::uint32_t ExtProcessor::chooseBlockSize(const DestinationOptions& options, const ExtProcessor* source) const {
  std::uint64_t size = std::uint64_t{options.sectorsPerBlock} * sectorSize_;
  if (source) {
    // A copy keeps the block size of its source. That has to be a multiple of the sector here, and
    // a size asked for must be the same; 0 means that none was.
    if (source->blockSize() % sectorSize_ || (size != 0 && size != source->blockSize())) throw ResizeImpossible();
    return static_cast<std::uint32_t>(source->blockSize());
  }
  if (size == 0) {
    constexpr std::uint64_t smallVolume = 512 << 20;
    const bool isSmall = options.minimumSize || partitionSize_ < smallVolume / sectorSize_;
    const std::uint64_t physical = std::uint64_t{options.physicalSectorRatio} * sectorSize_;
    size = std::max(isSmall ? smallestBlock : usualBlock, sectorSize_);
    // Blocks no smaller than a physical sector: with 512-byte sectors and a ratio of 8, a small
    // volume goes from 1024 to 4096. Odd ratios and physical sectors above 4096 are passed over.
    if (std::has_single_bit(physical) && physical <= usualBlock) size = std::max(size, physical);
  }
  if (!std::has_single_bit(size) || size < smallestBlock || size > largestNewBlock) throw FormatImpossible();
  return static_cast<std::uint32_t>(size);
}

/// Over its source, a volume begins where the blocks of both coincide.
std::uint64_t ExtProcessor::StartFor(const FSProcessor& source, const DestinationOptions& options) const {
  if (!IsExtFamily(source.GetType())) throw ResizeImpossible();
  if (!overlaps(source)) return start_;
  if (source.badBlocks() != 0) throw BadBlocks();
  const std::uint64_t lost = sectorsToBlocksOf(source);
  // The start can't move if the caller wants it kept, or if the volume begins at sector 0.
  if (lost != 0 && (options.keepStart || start_ == 0)) throw ResizeImpossible();
  return start_ + lost;
}

/// Planning allows for the worst until the start is settled.
std::uint64_t ExtProcessor::latestStart(const DestinationOptions& options, const ExtProcessor* source) const {
  if (!source) return start_;
  if (drive_) return StartFor(*source, options);
  // Without a drive the overlap is unknown. At 8 sectors per block, up to 7 may be lost until the
  // blocks coincide. sectorsPerBlock_ must be set by then.
  return options.keepStart ? start_ : start_ + sectorsPerBlock_ - 1;
}

/// In blocks.
std::uint64_t ExtProcessor::roomFor(const DestinationOptions& options, const ExtProcessor* source) {
  const std::uint64_t lost = latestStart(options, source) - start_;
  // At least two blocks must be left after the shift.
  if (partitionSize_ < lost + 2 * sectorsPerBlock_) throw FormatImpossible();
  // Without a drive this is an estimate, and the partition stays as it is. With one, the start
  // moves for good and the size shrinks by as much, so the end stays in place.
  if (!drive_) return (partitionSize_ - lost) / sectorsPerBlock_;
  start_ += lost;
  partitionSize_ -= lost;
  return partitionSize_ / sectorsPerBlock_;
}

/// The census of what the volume is to hold. Its inodes are only those in use so far.
void ExtProcessor::takeContents(const ExtProcessor* source) {
  if (source) {
    census_ = source->census_;
    // Takes off the free inodes and zeroes their count: 1000 with 300 free become 700.
    // CalculateParameters() sets both anew once the geometry is known.
    census_.inodeCount -= std::exchange(census_.freeInodes, 0);
    files_ = source->files_;
    processorFlags_ = source->processorFlags_ & hasIrregularLink;
  } else {
    census_.blocksInUse = files_.folders = 2;  // the root, and lost+found
    census_.reservedInodes = usualReservedInodes;
    // The reserved inodes include the root; the one more is for lost+found.
    census_.inodeCount = usualReservedInodes + 1;
    census_.inodeSize = type_ == FSType::ext2 ? sizeof(Inode) : 2 * sizeof(Inode);
    census_.bytesPerInode = usualBytesPerInode;
    census_.canBeRewritten = true;
  }
  if (type_ != FSType::ext2) return;
  // An ext2 has no journal, so its blocks are not taken over. The minimum keeps the unsigned count
  // from wrapping.
  census_.blocksInUse -= std::min(census_.blocksInUse, census_.journalBlocks);
  census_.journalInode = 0;
  census_.journalLength = census_.journalBlocks = 0;
}

// Plans in steps that build on each other: features and block size first, then the room, then the
// contents, then a geometry that holds them, and last the journal's final length. Whatever does
// not fit ends in an exception, after which the members may be partly changed.
void ExtProcessor::CalculateParameters(const DestinationOptions& options, const FSProcessor* anySource) {
  const auto* source = dynamic_cast<const ExtProcessor*>(anySource);
  // An ext4 can become nothing but an ext4, and a source that isn't of this family is refused.
  if (anySource && (!source || (source->type_ == FSType::ext4 && type_ != FSType::ext4))) throw ResizeImpossible();
  if (source && !source->census_.canBeRewritten) throw UnsupportedFSVersion();
  if (source && source->blockCount_ > mostBlocks) throw LimitOf32Bit();
  const std::uint32_t features = chooseFeatures(options, source), size = chooseBlockSize(options, source);
  sectorsPerBlock_ = size / sectorSize_;
  const std::uint64_t room = roomFor(options, source);
  takeContents(source);
  takeIdentity(options, source);
  checksAtNextStart_ = options.checkAtNextStart;

  writeFeatureWord(super_, features);
  super_.revision = 1;
  // The shift counts doublings of 1024: 4096 / 1024 = 4 gives 2.
  super_.blockSizeShift = super_.clusterSizeShift = u32(HighestBitIndex(size / smallestBlock));
  // The superblock lies 1024 bytes into the volume. With blocks of 1024 that is block 1; larger
  // blocks have it inside block 0.
  super_.firstDataBlock = size == smallestBlock;
  // One bitmap block has to cover a group: 4096 bytes have bits for 32768 blocks.
  super_.blocksPerGroup = super_.clustersPerGroup = u32(std::min(8 * size, largestSmallGroup));
  super_.inodeSize = static_cast<std::uint16_t>(census_.inodeSize);
  super_.firstInode = census_.reservedInodes + 1;
  super_.flexibleGroupShift = super_.has(FlexibleGroups) ? usualFlexShift : 0;

  const auto setJournalLength = [&](std::uint64_t length) {
    const std::uint64_t blocks = BlocksWithIndirects(length, size, super_.has(Extents));
    // Exchanges the old journal's blocks for the new one's in the total, so it can be called
    // repeatedly. For a shorter journal the unsigned difference wraps, and the addition wraps it
    // back.
    census_.blocksInUse += blocks - std::exchange(census_.journalBlocks, blocks);
    census_.journalLength = length;
    census_.journalInode = Inode::journal;
  };
  const bool hasNewJournal = type_ != FSType::ext2 && census_.journalInode == 0;
  // The geometry is planned with the shortest journal. A longer one is tried later, out of room
  // that is left over.
  if (hasNewJournal) setJournalLength(shortestJournal);

  const Demand least{census_.blocksInUse + census_.extentReserve, census_.inodeCount};
  const auto fits = [&](const Demand& demand) {
    if (options.minimumSize) return calculateSmallest(super_, room, demand);
    return DoCalculateParameters(super_, room, demand,
                                 options.bytesPerInode ? options.bytesPerInode : census_.bytesPerInode);
  };
  const Demand ample = withSpare(least, size / census_.inodeSize, super_.has(Extents));
  // A try leaves its geometry in super_, so the bare minimum is tried only after the ample demand
  // has failed.
  if (!fits(ample) && !fits(least)) {
    if (source) throw ResizeImpossible();
    throw FormatImpossible();
  }
  trimOnlyGroup(super_);

  blockCount_ = super_.blockCount();
  // Blocks for files and the journal, without metadata and without what extent trees may still
  // need.
  const std::uint64_t forFiles = blockCount_ - Layout(super_).MetadataBlocksTotal() - census_.extentReserve;
  for (auto length = wantedJournalLength(blockCount_); hasNewJournal && !options.minimumSize; length /= 2) {
    setJournalLength(length);
    // Takes the first length that leaves the spare untouched. The shortest needs no test, since
    // the geometry was made for it.
    if (length == shortestJournal || census_.blocksInUse + ample.blocks - least.blocks <= forFiles) break;
  }
  freeBlocks_ = forFiles - census_.blocksInUse;
  fileSystemSize_ = blockCount_ * sectorsPerBlock_;
  // Without a drive, the sectors that the start may still move by are counted in.
  if (!drive_) fileSystemSize_ += latestStart(options, source) - start_;
  census_.features = features;
  // Must come before the next line, which turns the count of used inodes into that of all.
  census_.freeInodes = super_.inodeCount.value() - census_.inodeCount;
  census_.inodeCount = super_.inodeCount.value();
  census_.bytesPerInode = Layout(super_).roomPerInode();
  census_.minimalEnd = blockCount_;
}

// Writing.

/// All that the parameters don't decide is inherited.
void ExtProcessor::InitSuperblockAndLayout(const Superblock& inherited) {
  if (super_.has(MetaGroups) || super_.has(ResizeInode)) throw internalError("invalid options for destination fs");
  // Starts from the inherited superblock and brings the planned geometry and features back into
  // it. A field that planning sets but that is not named here would be lost.
  const Superblock planned = std::exchange(super_, inherited);
  for (const auto field :
       {&Superblock::inodeCount, &Superblock::blockCountLow, &Superblock::blockCountHigh, &Superblock::freeBlocksHigh,
        &Superblock::reservedBlocksHigh, &Superblock::firstDataBlock, &Superblock::blockSizeShift,
        &Superblock::clusterSizeShift, &Superblock::blocksPerGroup, &Superblock::clustersPerGroup,
        &Superblock::inodesPerGroup, &Superblock::revision, &Superblock::firstInode, &Superblock::compatibleFeatures,
        &Superblock::incompatibleFeatures, &Superblock::readOnlyFeatures}) {
    super_.*field = planned.*field;
  }
  // These two have other widths than the fields in the list, so they can't share its member
  // pointer type.
  super_.inodeSize = planned.inodeSize;
  super_.flexibleGroupShift = planned.flexibleGroupShift;
  super_.readOnlyFeatures = super_.readOnlyFeatures.value() | (inherited.readOnlyFeatures.value() & ExtraInodeSize);

  super_.magic = Superblock::validMagic;
  super_.volumeId = volumeId_;
  Utf16LabelToUtf8(super_.label, label_.data());
  // Reads the label back from the field, so that the name in memory is the one the volume stores.
  setLabelFromUtf8({super_.label.data(), super_.label.size()});
  super_.mountTime = super_.writeTime = super_.lastCheck = u32(CurrentTime32());
  // What a kernel has found wrong may be nothing that our check looks at.
  const bool isCheckDue = checksAtNextStart_ || inherited.state.value() & Superblock::hasErrors;
  super_.state = Superblock::isClean | (isCheckDue ? Superblock::hasErrors : 0);
  // Directory hashes depend on whether characters count as signed. Where the inherited flags don't
  // say unsigned, signed is recorded.
  if (super_.has(DirectoryIndex) && !(super_.flags.value() & Superblock::unsignedHash)) {
    super_.flags = super_.flags.value() | Superblock::signedHash;
  }

  // Inherited values here would describe the layout, orphans and journal of the source. They have
  // to be cleared before Layout reads the superblock below.
  super_.mountCount = super_.reservedDescriptorBlocks = super_.descriptorSize = super_.protectionInterval = u16(0);
  super_.orphans = super_.journalDevice = super_.firstMetaGroup = super_.overheadBlocks = u32(0);
  super_.protectionBlockLow = super_.protectionBlockHigh = u32(0);
  super_.journalId = {};
  super_.journalBackup = {};
  super_.journalBackupType = 0;
  super_.journalInode = census_.journalInode;
  if (census_.journalInode != 0) super_.set(Journal);

  groups_.emplace(Layout(super_));
  placeMetadata(*groups_);
  metadata_.emplace(*groups_);
}

void ExtProcessor::takeWrittenCounts(std::uint64_t minimumBlocks) {
  freeBlocks_ = super_.freeBlocks();
  minimumSize_ = minimumBlocks * sectorsPerBlock_;
  // What the trees have grown by, or were spared, comes out of their reserve.
  const std::uint64_t planned = census_.blocksInUse + census_.extentReserve;
  // planned is computed above because this overwrites one of its parts. With 1000 blocks in use
  // and a reserve of 50, a count of 1030 leaves 20, and one of 1060 leaves none.
  census_.blocksInUse = CountDataBlocks();
  census_.extentReserve = planned - std::min(planned, census_.blocksInUse);
  census_.journalInode = super_.journalInode.value();
  CheckCopiedSectors();
}

void ExtProcessor::Format() {
  constexpr std::uint16_t goOnAfterErrors = 1, mountsBetweenChecks = 20;
  constexpr std::uint32_t secondsBetweenChecks = 180 * 24 * 3600, reservedShare = 20;
  constexpr std::uint8_t halfMd4 = 1;
  Superblock fresh{};
  fresh.errorBehaviour = goOnAfterErrors;
  fresh.maximumMountCount = mountsBetweenChecks;
  fresh.checkInterval = secondsBetweenChecks;
  // A twentieth of the room for files: 5000 of 100000 blocks. Both counts come from
  // CalculateParameters(), which must have run.
  fresh.setReservedBlocks((freeBlocks_ + census_.blocksInUse) / reservedShare);
  fresh.hashVersion = halfMd4;
  Common::randomBytes(fresh.hashSeed.data(), sizeof fresh.hashSeed);
  InitSuperblockAndLayout(fresh);
  // Only now is writeTime set, by the call above.
  super_.creationTime = super_.writeTime;

  Formatter formatter(*this);
  startProgress(formatter.blocksToWrite() * sectorsPerBlock_);
  takeWrittenCounts(formatter.write());
}

void ExtProcessor::Resize(FSProcessor& anySource) {
  auto& source = dynamic_cast<ExtProcessor&>(anySource);
  // Uses up the check, so the source has to be checked again before another resize.
  if (!std::exchange(source.usage_.isChecked, false)) throw internalError("the source has not been checked");
  InitSuperblockAndLayout(source.super_);

  // The share of the room for files that only the administrator may use.
  const auto roomIn = [](const ExtProcessor& volume) {
    return static_cast<double>(volume.blockCount_ - volume.layout().MetadataBlocksTotal());
  };
  const double share = std::min(static_cast<double>(source.super_.reservedBlocks()) / roomIn(source), 1.0);
  // Rounded to the nearest block, and at most half the volume. If 5000 of 100000 were reserved, a
  // room of 40000 gets 2000.
  super_.setReservedBlocks(std::min(static_cast<std::uint64_t>(roomIn(*this) * share + 0.5), blockCount_ / 2));

  // Puts the blocks of both volumes on one line of numbers. If they don't overlap, the
  // destination's come behind all of the source's, so that no number means two places.
  Axis axis{0, source.blockCount_, overlaps(source)};
  if (axis.isShared) {
    const std::uint64_t origin = std::min(start_, source.start_);
    // Over each other, both count from the earlier start. With starts at sectors 2048 and 2064 and
    // 8 sectors per block, the origins are 0 and 2.
    axis = {(source.start_ - origin) / sectorsPerBlock_, (start_ - origin) / sectorsPerBlock_, true};
  }
  ResizePass pass(source, *this, axis);
  startProgress(pass.blocksToWrite() * sectorsPerBlock_);
  takeWrittenCounts(pass.write());
}

}  // namespace resizer
