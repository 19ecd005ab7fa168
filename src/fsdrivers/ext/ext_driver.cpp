/*
 * Mounts an ext2, ext3 or ext4 volume and keeps what its files and directories share: the
 * superblock, the group descriptors, the free counts, and the inodes whose form on the disk still
 * differs from that in memory. Mounting goes in a fixed order, in which each step relies on the
 * checks before it. Afterwards blocks and inodes are found through the descriptors, and a changed
 * descriptor corrects the free counts when its copy goes. Released space waits in FreeLater()
 * until FreeNow() hands it to the allocators. Meanwhile WriteBack() puts interim records in the
 * place of inodes whose names aren't on the disk yet.
 */
#include "fsdrivers/ext/ext_driver.h"

#include "common/rounding.h"
#include "fsdrivers/ext/ext_directory.h"
#include "fsdrivers/ext/ext_file.h"
#include "fsdrivers/ext/marks.h"
#include "resizer/ext/checksums.h"
#include "resizer/ext/inode_fields.h"
#include "resizer/framework/checksums.h"
#include "resizer/recognition.h"

namespace extfs {

using namespace Ext;

namespace {

// One bit of this set or the next makes GetKind() answer ext4. So a bit added here changes the
// link limit, the extra inode size and the name of the file system, besides what can be mounted.
constexpr std::uint32_t ext4Incompatible = Extents | SixtyFourBit | FlexibleGroups;
constexpr std::uint32_t ext4ReadOnly = HugeFiles | GroupChecksums | ManySubdirectories | ExtraInodeSize;
// NeedsRecovery has to be among these: if the journal can't be replayed, the bit stays set and the
// volume is still mounted for reading.
constexpr std::uint32_t readableFeatures = ext4Incompatible | FileTypes | NeedsRecovery | MetaGroups | ChecksumSeed;
constexpr std::uint32_t writableFeatures = ext4ReadOnly | SparseSuperblocks | LargeFiles;

/// Where inodes are counted among the units of FreeLater: far behind all blocks.
constexpr std::uint64_t firstInodeUnit = std::uint64_t{1} << 62;

}  // namespace

// ---- Mounting

ExtfsDriver::ExtfsDriver(const VolumeSource& source)
    : FileSystemDriverPosix(source), inodeFilter_(source.imageBitmap), inodeFilterLength_(source.imageBitmapSize) {
  // The device must reach to the superblock's last byte. With a superblock of 1024 bytes at 1024
  // and sectors of 512, that byte is 2047 in sector 3, so three sectors are too few and four will
  // do.
  if (GetBlockCount() <= (Superblock::place + sizeof(Superblock) - 1) / GetBlockSize()) throw MissingSignature();
  ReadSuperblock();
  if (super_.magic.value() != Superblock::validMagic) throw MissingSignature();
  if (inodeFilterLength_ != 0) RefuseChanges(ReadOnlyReason::partialImage);
  // Comes before the other checks, since the replay can bring a newer superblock, and that is the
  // one to be checked.
  if (super_.has(NeedsRecovery)) RecoverJournal();
  CheckFeatures();
  CheckSuperblock();
  LoadGroupDescriptors();
}

BlockRef ExtfsDriver::GetSuperblockSectors() {
  // Sectors larger than the superblock would make the quotient 0, hence the lower limit of one.
  // With sectors of 4096 bytes this is sector 0, and the superblock starts 1024 bytes into it.
  return GetBlocks(Superblock::place / GetBlockSize(), std::max<std::uint32_t>(sizeof super_ / GetBlockSize(), 1));
}

void ExtfsDriver::ReadSuperblock() {
  super_ = GetSuperblockSectors().load<Superblock>(Superblock::place % GetBlockSize());
}

void ExtfsDriver::RecoverJournal() {
  resizer::GenericPartitionInfo partition;
  partition.drive = &GetBaseDevice();
  partition.size = GetBlockCount();
  partition.candidates = 1u << resizer::FSType::ext4 | 1u << resizer::FSType::ext3;
  std::unique_ptr<resizer::BlockRemapDisk> view;
  const Common::Error error = resizer::GetRemapDisk(partition, view);
  // A failed read or a lack of memory says nothing about the journal, so the mount fails. Other
  // errors leave the view empty and lead to a read-only mount below.
  if (error.code() == resizer::ErrorCode::readFailed || error.code() == resizer::ErrorCode::notEnoughMemory) {
    throw FileCorrupt().setCause(error);
  }
  // Without its journal the volume is as it was some seconds before its end: most files can still be had.
  if (!view) return RefuseChanges(ReadOnlyReason::journalNotUnderstood);

  // Taken before the move, which empties view. The overlay then owns the disk, and the callback
  // that is stored with it uses this plain pointer.
  JournalReplayDisk* const journal = view.get();
  SetDeviceOverlay(std::move(view), [journal] { return journal->Apply(); });
  ReadSuperblock();
  // Cleared in memory, so the next WriteBackSuperblock() stores the superblock without it.
  super_.clear(NeedsRecovery);
}

void ExtfsDriver::CheckFeatures() {
  // An unknown incompatible feature makes even reading impossible, while an unknown read-only
  // feature, further down, just rules out changes. Creator 0 is Linux.
  if (GetIncompatFeatures() & ~readableFeatures || super_.revision.value() > 1 || super_.creatorSystem.value() != 0) {
    throw FileNotSupported();
  }
  if (GetRoCompatFeatures() & ~writableFeatures) RefuseChanges(ReadOnlyReason::newerFeatures);
}

void ExtfsDriver::CheckSuperblock() const {
  // Must precede the Layout, which is computed from these very fields.
  if (!hasPlausibleLayout(super_, GetBlockSize())) throw FileCorrupt();
  const Layout layout(super_);
  // Divides the device's size, because multiplying a damaged block count could overflow. With
  // blocks of 4096 bytes on 1000 sectors of 512, at most 1000 / 8 = 125 blocks are accepted.
  if (layout.blockCount > GetBlockCount() / (layout.blockSize / GetBlockSize())) throw FileCorrupt();
  const std::uint32_t extra = super_.wantedExtraInodeSize.value();
  if (super_.has(ExtraInodeSize) &&
      (super_.smallestExtraInodeSize.value() > extra || sizeof(Inode) + extra > layout.inodeSize)) {
    throw FileCorrupt();
  }
  if (!hasKnownForm(super_) || super_.has(BigAllocation)) throw FileNotSupported();
  // Reserved inodes can't be free: if the first ordinary one is 11, then 10 of 8192 are taken off
  // and 8182 is the limit. WriteBackSuperblock() keeps to the same limits, so a change here is
  // needed there, too.
  if (super_.freeInodes.value() > layout.inodeCount - (super_.firstOrdinaryInode() - 1) ||
      super_.freeBlocks() >= layout.blockCount || super_.reservedBlocks() >= layout.blockCount ||
      (layout.reservedDescriptorBlocks != 0 && !super_.has(ResizeInode))) {
    throw FileCorrupt();
  }
}

void ExtfsDriver::LoadGroupDescriptors() {
  const Layout layout(super_);
  const std::uint32_t sectors = layout.blockSize / GetBlockSize();
  // The table reads its blocks through this callback, which turns block numbers into sectors
  // itself. GetBlock() can't serve here, as it asks layout(), which comes from the table being
  // built.
  groups_.emplace(layout,
                  [&](std::uint64_t block, std::byte* buffer) { ReadDirect(buffer, block * sectors, sectors); });
  if (HasGroupChecksums() && resizer::checksumsCount) VerifyGroupDescriptorChecksums();
  // The superblock's own sums are brought up to date only when a volume is unmounted.
  for (std::uint32_t group = 0; group < layout.groupCount; ++group) {
    freeBlocks_ += GetGroupDescriptor(group).freeBlocks();
    freeInodes_ += GetGroupDescriptor(group).freeInodes();
  }
}

void ExtfsDriver::VerifyGroupDescriptorChecksums() const {
  for (std::uint32_t group = 0; group < layout().groupCount; ++group) {
    if (checksumOfDescriptor(super_, group, groups_->bytes(group)) != GetGroupDescriptor(group).checksum.value()) {
      throw FileCorrupt();
    }
  }
}

// ---- The volume

ExtfsDriver::Kind ExtfsDriver::GetKind() const {
  constexpr std::uint32_t largestOldBlock = 8192;
  if (GetRoCompatFeatures() & ext4ReadOnly || GetIncompatFeatures() & ext4Incompatible ||
      layout().blockSize > largestOldBlock) {
    return Kind::ext4;
  }
  return super_.has(Journal) ? Kind::ext3 : Kind::ext2;
}

const char* ExtfsDriver::GetFileSystemName() const {
  const Kind kind = GetKind();
  return kind == Kind::ext4 ? "Ext4" : kind == Kind::ext3 ? "Ext3" : "Ext2";
}

VolumeSizes ExtfsDriver::GetSizes() {
  // Waiting inodes are units of FreeLater just as blocks are, so they are taken off again. With
  // 100 free blocks, and 10 blocks and 2 inodes waiting, that is 100 + 12 - 2 = 110. The upper
  // limit covers descriptors with impossible counts.
  const std::uint64_t free = std::min(freeBlocks_ + GetWaitingSpace() - waitingInodes_, layout().blockCount);
  return {layout().blockCount * layout().blockSize, free * layout().blockSize};
}

Common::WString ExtfsDriver::GetLabel() { return Common::fromUtf8({super_.label.data(), super_.label.size()}); }

FileSystemDriver::DirectoryPtr ExtfsDriver::OpenDirectoryById(std::uint64_t id) {
  return std::make_shared<ExtfsDirectory>(*this, id);
}

bool ExtfsDriver::EnableRoCompatFeature(ReadOnlyFeature feature) {
  if (super_.has(feature)) return true;
  const bool isForExt4 = feature == HugeFiles || feature == ManySubdirectories;
  // HugeFiles and ManySubdirectories are switched on just for a volume that is ext4 already, so an
  // ext3 volume doesn't turn into ext4 by the way. LargeFiles needs a revision above 0, and other
  // features are refused.
  if (isForExt4 ? GetKind() != Kind::ext4 : feature != LargeFiles || super_.revision.value() == 0) return false;
  PrepareBlockWrite();
  super_.readOnlyFeatures = GetRoCompatFeatures() | feature;
  WriteBackSuperblock();
  return true;
}

std::uint16_t ExtfsDriver::GetMaxLinkCount() const { return GetKind() == Kind::ext4 ? 65000 : 32000; }

std::uint16_t ExtfsDriver::GetNewInodeExtraSize() const {
  constexpr std::uint16_t usualSize = 28;
  // An inode of the basic size has no room behind its fixed fields. Ext2 and ext3 volumes get no
  // extra fields even where there is room.
  if (layout().inodeSize == sizeof(Inode) || GetKind() != Kind::ext4) return 0;
  return super_.has(ExtraInodeSize) ? super_.wantedExtraInodeSize.value() : usualSize;
}

DirHashInfo ExtfsDriver::GetHashParameters() const {
  DirHashInfo info{super_.hashVersion, {}};
  if (super_.flags.value() & Superblock::unsignedHash) info.version = HashVersion::halfMd4Unsigned;
  for (std::size_t i = 0; i < info.seed.size(); ++i) info.seed[i] = super_.hashSeed[i].value();
  return info;
}

GroupDescriptor ExtfsDriver::GetGroupDescriptor(std::uint32_t group) const {
  if (group >= layout().groupCount) throw FileCorrupt();
  return (*groups_)[group];
}

// The change takes effect when the returned copy is destroyed, not when its fields are set. Two
// copies of one group alive at the same time would lose a change, since the later one to go
// overwrites the other's.
ExtfsDriver::ChangedDescriptor ExtfsDriver::GetGroupDescriptorForChange(std::uint32_t group) {
  if (group >= layout().groupCount) throw FileCorrupt();
  PrepareBlockWrite();
  changedGroups_.insert(group);
  return {*this, group};
}

ExtfsDriver::ChangedDescriptor::~ChangedDescriptor() {
  // The old counts must be read before set() replaces them. If a group goes from 40 free blocks to
  // 37, a total of 500 becomes 500 - 40 + 37 = 497.
  const GroupDescriptor old = (*driver_.groups_)[group_];
  driver_.freeBlocks_ = driver_.freeBlocks_ - old.freeBlocks() + freeBlocks();
  driver_.freeInodes_ = driver_.freeInodes_ - old.freeInodes() + freeInodes();
  driver_.groups_->set(group_, *this);
}

// ---- Blocks

std::uint64_t ExtfsDriver::PositionOf(std::uint64_t block, std::uint64_t bytes) const {
  const std::uint64_t blocks = layout().blockCount;
  // The first test keeps the subtraction in the second from wrapping around. The byte count is
  // compared with all that follows the block, so a range may run over many blocks but not past the
  // volume's end.
  if (block >= blocks || bytes > (blocks - block) * layout().blockSize) throw FileCorrupt();
  return block * layout().blockSize;
}

BlockRef ExtfsDriver::GetBlock(std::uint64_t block) {
  if (block >= layout().blockCount) throw FileCorrupt();
  return GetBlocks(block * sectorsPerBlock(), sectorsPerBlock());
}

ReadBlock ExtfsDriver::GetBlockReader() {
  return [this](std::uint64_t block, std::byte* buffer) { std::ranges::copy(GetBlock(block).bytes(), buffer); };
}

BlockRef ExtfsDriver::NewBlock(std::uint64_t block) {
  if (block >= layout().blockCount) throw FileCorrupt();
  return NewBlocks(block * sectorsPerBlock(), sectorsPerBlock());
}

void ExtfsDriver::ReadBlockRange(std::uint64_t block, std::uint64_t offset, std::span<std::byte> buffer) {
  ReadBytes(PositionOf(block, offset + buffer.size()) + offset, buffer);
}

const MetadataAreas& ExtfsDriver::GetMetadataAreas() {
  // Built at the first call and kept from then on. It takes in the places of the volume's own
  // structures, so those must not move while it is mounted.
  if (!metadata_) metadata_.emplace(*groups_);
  return *metadata_;
}

void ExtfsDriver::CheckFileBlocks(std::uint64_t first, std::uint64_t count) {
  if (!GetMetadataAreas().isForFiles(first, count)) throw FileCorrupt();
}

std::span<std::byte> ExtfsDriver::ChangeFileBlock(const BlockRef& block, WritePhase phase) {
  CheckFileBlocks(block.first() / sectorsPerBlock(), 1);
  // A new block must be on the disk before anything points to it, for what lay there before isn't ours.
  const bool isNew = block.changedFor() == WritePhase::data;
  return block.change(isNew ? WritePhase::data : phase);
}

void ExtfsDriver::WriteBlockRange(std::uint64_t block, std::uint64_t offset, std::span<const std::byte> data,
                                  std::uint64_t zeros) {
  // Whole blocks without zeros go straight from the caller's memory. WriteBlocksDirect() makes the
  // check for file blocks itself, so it isn't left out on this way.
  if (offset == 0 && zeros == 0 && data.size() % layout().blockSize == 0) {
    return WriteBlocksDirect(data.data(), block, data.size() / layout().blockSize);
  }
  const std::uint64_t end = offset + data.size() + zeros;
  CheckFileBlocks(block, Common::divideUp(end, layout().blockSize));
  WriteBytes(PositionOf(block, end) + offset, data, zeros);
}

void ExtfsDriver::WriteBlocksDirect(const void* buffer, std::uint64_t first, std::uint64_t count) {
  CheckFileBlocks(first, count);
  WriteBlocks(buffer, first * sectorsPerBlock(), count * sectorsPerBlock());
}

void ExtfsDriver::ZeroBlocks(std::uint64_t first, std::uint64_t count) {
  WriteBlockRange(first, 0, {}, count * layout().blockSize);
}

// ---- Space

ExtfsBlockAllocator& ExtfsDriver::GetBlockAllocator() {
  // Called each time, not just when the allocator is made, as whoever asks for it is about to
  // change a bitmap.
  PrepareBlockWrite();
  if (!blockAllocator_) blockAllocator_.emplace(*this);
  return *blockAllocator_;
}

ExtfsInodeAllocator& ExtfsDriver::GetInodeAllocator() {
  PrepareBlockWrite();
  if (!inodeAllocator_) inodeAllocator_.emplace(*this);
  return *inodeAllocator_;
}

void ExtfsDriver::GatherSpace(std::uint64_t blocks, std::uint64_t inodes) {
  if (freeBlocks_ < blocks || freeInodes_ < inodes) ReclaimFreedSpace();
}

void ExtfsDriver::ReleaseBlocks(std::uint64_t first, std::uint64_t count) {
  // Comes first, so that a damaged map can't hand the volume's own structures to the allocator.
  // The bitmap itself is changed later, in FreeNow().
  CheckFileBlocks(first, count);
  DiscardBlock(first * sectorsPerBlock(), count * sectorsPerBlock());
  FreeLater(first, count);
}

void ExtfsDriver::ReleaseInode(std::uint32_t index, std::uint32_t kind) {
  inodes_.Forget(index);
  if (kind == EntryKind::directory) GetInodeAllocator().CountDirectory(index, -1);
  FreeLater(firstInodeUnit + index, 1);
  // Counted after FreeLater() has taken the inode: if that throws, the count stays in step with
  // what waits.
  ++waitingInodes_;
}

void ExtfsDriver::RemoveFromOrphans(std::uint32_t index) {
  // An orphan keeps the number of the next one in place of its time of deletion.
  const auto recordOf = [this](std::uint32_t number) {
    const InodePlace place = GetInodeBlock(number - 1);
    return place.block.load<Inode>(place.offset);
  };
  // Numbers already met, for a damaged list may run in a circle. Such a list, or one that ends
  // without this inode, is left as it is.
  std::set<std::uint32_t> seen;
  std::uint32_t before = 0;
  for (std::uint32_t number = super_.orphans.value(); number != index + 1;) {
    if (number == 0 || number > layout().inodeCount || !seen.insert(number).second) return;
    before = std::exchange(number, recordOf(number).deletionTime.value());
  }
  // Takes the inode out of a singly linked list, so its predecessor must be changed. In a list 15,
  // 12, 0 without number 12, record 15 gets the 0. Without a predecessor, the superblock holds the
  // head.
  const Ext::u32 next = recordOf(index + 1).deletionTime;
  if (before == 0) {
    super_.orphans = next;
    return WriteBackSuperblock();
  }
  const InodePlace place = GetInodeBlock(before - 1);
  place.block.store(place.offset + offsetof(Inode, deletionTime), next, WritePhase::records);
}

void ExtfsDriver::FreeNow(std::uint64_t first, std::uint64_t count) {
  // Must come before the bits are freed: interim inodes get their final form first. A count of 0
  // comes from GetInterimInode() or a failed StoreInterimInodes(), which want just this step.
  StoreInterimInodes();
  if (first < firstInodeUnit) return GetBlockAllocator().FreeRun(first, count);
  waitingInodes_ -= count;
  GetInodeAllocator().FreeRun(first - firstInodeUnit, count);
}

// ---- Inodes

bool ExtfsDriver::IsInodeExcluded(std::uint32_t index) const {
  // One bit for each inode, set if the image holds it: index 11 is bit 3 of byte 1. An index
  // behind the filter's end counts as excluded, and without a filter none is.
  return inodeFilterLength_ != 0 && (index >= inodeFilterLength_ || !(inodeFilter_[index / 8] >> index % 8 & 1));
}

ExtfsDriver::InodePlace ExtfsDriver::GetInodeBlock(std::uint32_t index) {
  const Layout& volume = layout();
  if (index >= volume.inodeCount || IsInodeExcluded(index)) throw FileCorrupt();
  const std::uint64_t table = GetGroupDescriptor(index / volume.inodesPerGroup).inodeTable();
  if (table >= volume.blockCount) throw FileCorrupt();
  // With 8192 inodes in a group, 16 in a block and 256 bytes for each, index 8210 is number 18 of
  // group 1: block 1 of its table, at byte 2 * 256 = 512.
  return {GetBlock(table + index % volume.inodesPerGroup / volume.inodesPerBlock),
          index % volume.inodesPerBlock * volume.inodeSize};
}

InodePtr ExtfsDriver::CreateInode(const NewInode& wanted) {
  return inodes_.CreateCachedInode(GetInodeAllocator().AllocateObject(wanted.kind), wanted);
}

bool ExtfsDriver::IsInodeGone(std::uint32_t index) {
  const InodePlace place = GetInodeBlock(index);
  return place.block.load<Inode>(place.offset).links.value() == 0;
}

ExtfsDriver::InterimInode& ExtfsDriver::GetInterimInode(std::uint32_t index) {
  if (interimInodes_.empty()) FreeLater(firstInodeUnit + index, 0);  // so that FreeNow() comes when all names are there
  // An inode that is listed already keeps its links, depth and hidden state, so HideInode() and
  // KeepLinks() can both apply to it.
  return interimInodes_.try_emplace(index, InterimInode{GetInodeBlock(index)}).first->second;
}

void ExtfsDriver::HideInode(std::uint32_t index, std::uint32_t directory) {
  const auto above = interimInodes_.find(directory);
  // A new directory in the root has depth 0, a new file in it depth 1. Once the directory has been
  // shown, what is made in it starts at 0 again.
  const unsigned depth = above != interimInodes_.end() && above->second.isHidden ? above->second.depth + 1 : 0;
  InterimInode& inode = GetInterimInode(index);
  inode.depth = std::max(inode.depth, depth);
  inode.isHidden = true;
}

void ExtfsDriver::ShowInodes() {
  // Entries that just keep a link count don't matter here, so they cause no write-back.
  if (std::ranges::any_of(interimInodes_, [](const auto& each) { return each.second.isHidden; })) ReclaimFreedSpace();
}

void ExtfsDriver::KeepLinks(std::uint32_t index, std::uint32_t links) {
  InterimInode& inode = GetInterimInode(index);
  // The highest count asked for wins, so several changes to one inode before a write-back can't
  // lower it.
  inode.links = static_cast<std::uint16_t>(std::max<std::uint32_t>(inode.links, links));
  inode.place.block.change(WritePhase::records);
}

/// What they lead to is on the disk already. But a directory must be there before what is in it.
void ExtfsDriver::StoreInterimInodes() {
  for (unsigned depth = 0; !interimInodes_.empty(); ++depth) {
    // Taking an entry off the list ends its interim form, and changing its block gets it written
    // once more, now as it is in memory. Deeper entries stay listed, so a write-back in between
    // still hides them. The last level is just marked here, for the write-back that follows.
    std::erase_if(interimInodes_, [&](const auto& each) {
      if (each.second.depth > depth) return false;
      each.second.place.block.change(WritePhase::data);
      return true;
    });
    if (interimInodes_.empty()) return;
    try {
      WriteBackDirtyBlocks();
    } catch (...) {
      // Without a new unit nothing would call FreeNow() for the inodes still listed, and they
      // would stay hidden.
      FreeLater(firstInodeUnit + interimInodes_.begin()->first, 0);  // the next write-back goes on
      throw;
    }
  }
}

void ExtfsDriver::WriteBack(std::uint64_t first, std::span<const std::byte> sectors) {
  std::vector<std::byte> stored;
  // Changes a copy of the sectors, made when the first interim inode lies among them. The cached
  // block keeps the real inode, which StoreInterimInodes() later has written.
  for (const auto& [index, interim] : interimInodes_) {
    const std::uint64_t block = interim.place.block.first(), start = (block - first) * GetBlockSize();
    // If the block lies before the range, the subtraction has wrapped around; the first test
    // discards that value.
    if (block < first || start >= sectors.size()) continue;
    if (stored.empty()) stored.assign(sectors.begin(), sectors.end());
    const std::span<std::byte> record = std::span(stored).subspan(start + interim.place.offset);
    auto inode = inodeIn(record);
    const bool isFile = inode.type() == Inode::regularFile;
    if (interim.isHidden && isFile) {
      // The flags choose the form of the empty map, so it still agrees with the inode's own
      // extents flag.
      GetLocationProcessor(inode.flags.value()).InitializeMap(inode.map());
      inode.sizeLow = inode.sizeHigh = inode.sectorsLow = inode.deletionTime = Ext::u32(0);
      inode.sectorsHigh = 0;
    }
    if (interim.isHidden && !isFile) {
      // No links and a time of deletion are the marks of a freed inode, so a hidden directory or
      // special file looks unused.
      inode.links = 0;
      inode.deletionTime = inode.changeTime;
    } else {
      // A hidden file gets at least one link, the default of InterimInode. For KeepLinks(), if
      // memory already says 1 but 2 were asked for, the disk gets 2.
      inode.links = std::max(inode.links.value(), interim.links);
    }
    store(record, inode);
  }
  FileSystemDriver::WriteBack(first, stored.empty() ? sectors : stored);
}

InodeLocationProcessor& ExtfsDriver::GetLocationProcessor(std::uint32_t inodeFlags) {
  if (!(inodeFlags & Inode::hasExtents)) return legacyMaps_;
  // An inode with extents on a volume without that feature is damaged; reading its map in either
  // form would give false blocks.
  if (!super_.has(Extents)) throw FileCorrupt();
  return extentMaps_;
}

FileSystemDriver::FilePtr ExtfsDriver::OpenFileObject(InodePtr inode) {
  FilePtr file = inode->openFile.lock();
  // The inode holds its file weakly: the object lives as long as somebody uses it, and the next
  // opening makes a new one.
  if (!file) inode->openFile = file = std::make_shared<ExtfsFile>(*this, inode);
  return file;
}

// ---- Writing back

/// Without a journal, a system that wasn't shut down may have written files but not the bitmaps that hold them. And
/// Linux calls a volume clean that it has found errors on, also in the bitmaps.
bool ExtfsDriver::AreMarksWhole() {
  // The answer is kept because SetCheckMark() later takes isClean away itself; asked anew, the
  // state would no longer tell how the volume was found.
  if (areMarksWhole_) return *areMarksWhole_;
  Common::Error error;
  const unsigned state = super_.state.value() & (Superblock::isClean | Superblock::hasErrors);
  if (state != Superblock::isClean) error = NewHandlerGuard::run([this] { requireAllMarked(*this); });
  // A failed read, say, proves nothing about the bitmaps. It is passed on and no answer is kept,
  // so the next call checks again.
  if (error.failed() && error.code() != Common::ErrorCode::fileCorrupt) throw error;
  areMarksWhole_ = error.ok();
  return *areMarksWhole_;
}

void ExtfsDriver::CheckWritable() {
  if (!GetMetadataAreas().areSound()) throw readOnlyError(ReadOnlyReason::damaged);
  if (!AreMarksWhole()) throw readOnlyError(ReadOnlyReason::notShutDown);
}

bool ExtfsDriver::SetCheckMark(bool marked) {
  const std::uint16_t state = super_.state.value();
  super_.state = static_cast<std::uint16_t>(marked ? state & ~Superblock::isClean : state | Superblock::isClean);
  try {
    WriteBackSuperblock();
  } catch (...) {
    // The disk didn't take the new state, so memory goes back to the old one and a later call
    // starts from there.
    super_.state = state;
    throw;
  }
  return !(state & Superblock::isClean);
}

void ExtfsDriver::FlushMetadata() {
  // The free counts change together with a descriptor, so without changed groups the superblock's
  // sums are current, too.
  if (changedGroups_.empty()) return;
  WriteBackSuperblock();
  WriteBackGroupDescriptors();
}

/// The spare copies stay as they are, as under Linux.
void ExtfsDriver::WriteBackGroupDescriptors() {
  for (const std::uint32_t group : changedGroups_) {
    GroupDescriptor descriptor = GetGroupDescriptor(group);
    descriptor.checksum = checksumOfDescriptor(super_, group, groups_->bytes(group));
    // Must precede the copying below, which takes the bytes from the table and would otherwise
    // store the old checksum.
    groups_->set(group, descriptor);
    const BlockRef home = GetBlock(layout().descriptorBlock(group));
    // With 128 descriptors of 32 bytes in a block, group 130 lies at 2 * 32 = 64.
    const std::size_t place = std::size_t{group % layout().descriptorsPerBlock} * GetDescriptorSize();
    std::ranges::copy(groups_->bytes(group), home.change(WritePhase::allocation).subspan(place).begin());
  }
  // Emptied after the whole loop: if a block can't be had, the groups stay listed for the next
  // attempt.
  changedGroups_.clear();
}

void ExtfsDriver::WriteBackSuperblock() {
  // Sums that the next mount would refuse come only from damaged descriptors.
  if (freeBlocks_ < layout().blockCount) super_.setFreeBlocks(freeBlocks_);
  if (freeInodes_ <= layout().inodeCount - (super_.firstOrdinaryInode() - 1)) {
    super_.freeInodes = static_cast<std::uint32_t>(freeInodes_);
  }
  GetSuperblockSectors().store(Superblock::place % GetBlockSize(), super_, WritePhase::allocation);
}

}  // namespace extfs
