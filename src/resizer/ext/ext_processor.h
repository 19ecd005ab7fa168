// ext2, ext3 and ext4: one superblock, three types by what its feature bits ask for.
//
// The structures on the disk stand in this folder. check/ finds out what a volume uses, writing/ lays out and writes a
// new one, resize/ brings the files of one into another, and backup/ serves those who copy only what matters.
#pragma once

#include <optional>

#include "resizer/ext/block_run_list.h"
#include "resizer/ext/census.h"
#include "resizer/ext/check/usage.h"
#include "resizer/ext/file_runs.h"
#include "resizer/ext/group_table.h"
#include "resizer/ext/inode.h"
#include "resizer/ext/journal_scan.h"
#include "resizer/ext/metadata_areas.h"
#include "resizer/framework/fs_processor.h"
#include "resizer/framework/unix_file_counts.h"

namespace resizer {

namespace Ext {
class IncrementalHash;
class InodeBlocksProcessor;
struct Backup;
struct Findings;
}  // namespace Ext

/// An inode's index is its number less one.
class ExtProcessor : public FSProcessor {
 public:
  ~ExtProcessor() override;

  std::uint32_t GetType() const override { return type_; }
  void ReadSuperblock() override;
  /// A volume with features that can't be rewritten has only the quick look, at its superblock.
  void ReadControlStructures(CheckLevel level, const GenericPartitionInfo* known) override;
  bool HasRootFolder() const override;
  bool HasSpareSuperblocks() const override;
  std::optional<FilePlace> FindFileAt(std::uint64_t sector) override;
  std::optional<std::uint64_t> ReadBirth() const override;
  std::optional<std::uint64_t> ReadLastWrite() const override;
  std::optional<std::uint64_t> FindLastWrite() override;
  void GetPartitionInfo(GenericPartitionInfo& info) const override;
  void SetPartitionInfo(const GenericPartitionInfo& info) override;
  void SetVolumeLabel(const DestinationOptions& options) override;

  void CalculateParameters(const DestinationOptions& options, const FSProcessor* source) override;
  std::uint64_t StartFor(const FSProcessor& source, const DestinationOptions& options) const override;
  void Format() override;
  /// The source has had its full check, and is used up.
  void Resize(FSProcessor& source) override;
  void MarkUnsound() override;

  // A volume that was not unmounted has its newest blocks in its journal (ext_processor_journal.cpp).

  /// Finds out which blocks these are, and writes nothing. From then on the superblock, the descriptors and all that
  /// is read through ReadBlocks are as they will be. Throws UnfinishedTransactions for a journal that can't be
  /// understood.
  void ReplayJournal();
  void ReadBlocks(std::uint64_t first, std::uint64_t count, std::byte* buffer,
                  Content content = Content::Structures) const;
  void ReadBlockList(std::span<const std::uint64_t> blocks, std::byte* buffer) const;
  void GetJournalReplayBlocks(NumberArray& blocks);
  std::unique_ptr<BlockRemapDisk> CreateReplayDisk();
  /// Writes them home and empties the journal. The volume is sound wherever that ends.
  void applyJournal();
  void GetRemappedBlocks(NumberArray& blocks) override { GetJournalReplayBlocks(blocks); }
  std::unique_ptr<BlockRemapDisk> CreateRemapDisk() override { return CreateReplayDisk(); }

  // For backups (backup/operations.cpp). A filter has a bit for each index of an inode.

  void GetBitmap(Bitmap& used) override;
  /// Lets the drive read the bitmaps, if it is an Ext::UsedBitmapBuilder.
  void GetBitmapFromDrive(Bitmap& used);
  void GetIncremetalHash(Bitmap& hashedFiles, std::vector<std::byte>& digests, Bitmap& unchangedBlocks) override;
  void GetMetadataBitmap(Bitmap& blocks) override;
  /// The callback outlives the processor. Deferred, it is asked while the files are hashed.
  void SetExclusionFilter(FilterCallback& callback, std::uint32_t cookie, bool isDeferred);
  void SwapInodeBitmap(Bitmap& inodes) { std::swap(inodes, usage_.inodes); }
  /// The files, by number, whose unwritten extents no backup needs.
  void SetUninitExtentInodes(std::span<const std::uint64_t> inodes);
  void SetFileFilter(Bitmap& files) override;
  /// Makes a sound volume of a copy of the blocks that GetBitmap named.
  void ApplyFileFilter() override;

  void GetBitmapForCopy(Bitmap& used) override { GetBitmapFromDrive(used); }
  void BuildFileFilter(FilterCallback& callback, std::uint32_t cookie, bool isDeferred) override {
    SetExclusionFilter(callback, cookie, isDeferred);
  }
  void TakeFileFilter(Bitmap& files) override { SwapInodeBitmap(files); }
  /// The address and the length of the list for SetUninitExtentInodes.
  void SetOptionPair(std::uint64_t address, std::uint32_t count) override {
    SetUninitExtentInodes({reinterpret_cast<const std::uint64_t*>(address), count});
  }

  // What the passes over a volume stand on (ext_processor_tables.cpp), once its descriptors are read or laid out.

  const Ext::Superblock& super() const { return super_; }
  Ext::Superblock& super() { return super_; }
  const Ext::GroupTable& groups() const { return *groups_; }
  Ext::GroupTable& groups() { return *groups_; }
  const Ext::Layout& layout() const { return groups_->layout(); }
  const Ext::MetadataAreas& metadata() const { return *metadata_; }
  const Ext::JournalState& journal() const { return journal_; }
  const Ext::Census& census() const { return census_; }
  const Ext::Usage& usage() const { return usage_; }
  Ext::Usage& usage() { return usage_; }
  const Ext::ReadBlock& reader() const { return reader_; }

  /// The blocks that are kept for more descriptors are none: the resize inode owns them.
  bool IsMetadataBlock(std::uint64_t block) const;
  Bitmap BuildMetadataBitmap() const;
  /// That of a group without files: all of a block's bits are set but for the blocks that files may have.
  void BuildUninitBlockBitmap(std::uint32_t group, std::span<std::byte> bitmap) const;
  /// What was never written is built.
  void forEachBlockBitmap(const std::function<void(std::uint32_t group, const Bitmap& bits)>& use) const;
  Bitmap readInodeBitmap() const;

  using InodeUser = std::function<void(std::uint32_t index, std::span<const std::byte> record)>;
  /// All inodes that were ever written; with a selection, only the blocks that hold one of it are read.
  void forEachInode(const Bitmap* selection, const InodeUser& use) const;
  std::vector<std::byte> readInode(std::uint32_t index) const;
  void WalkInode(Ext::InodeBlocksProcessor& visitor, std::span<const std::byte> record) const;
  BlockRunList LocateInode(std::span<const std::byte> record) const;
  Ext::Inode ReadJournalInode() const;

  using BootBlock = std::array<std::byte, Ext::Superblock::place>;
  BootBlock readBootBlock() const;

 protected:
  explicit ExtProcessor(std::uint32_t type);

 private:
  std::optional<std::uint64_t> FindFirstBlock(const Ext::Inode& inode) const;

  // ext_processor_files.cpp
  bool isFree(std::uint64_t block) const;
  std::uint32_t countWrittenInodes(std::uint32_t group) const;
  void forEachFile(const std::function<void(const Ext::Inode&)>& use) const;
  void readFileRuns();
  void readMapsOfFiles();

  void takeCensusFromSuperblock();
  void takeKnownCounts(const GenericPartitionInfo& known);
  std::uint64_t CountDataBlocks() const;

  void ReadGroupDescriptors();
  BlockRunList BuildJournalBlockList() const;
  void ReadJournalBlock(std::uint64_t block, std::byte* buffer, std::uint64_t count);
  void ReloadSuperblock();
  void ReloadGroupDescriptors();
  void checkJournal() const;

  // check/operations.cpp
  void readSoundDescriptors();
  void readReplayedVolume();
  void measure();
  void CollectOrphans();
  void checkFully(const GenericPartitionInfo* known);
  void takeFindings(const Ext::Findings& findings);

  // writing/operations.cpp
  std::uint32_t chooseFeatures(const DestinationOptions& options, const ExtProcessor* source) const;
  std::uint32_t chooseBlockSize(const DestinationOptions& options, const ExtProcessor* source) const;
  std::uint64_t latestStart(const DestinationOptions& options, const ExtProcessor* source) const;
  std::uint64_t roomFor(const DestinationOptions& options, const ExtProcessor* source);
  void takeContents(const ExtProcessor* source);
  void InitSuperblockAndLayout(const Ext::Superblock& inherited);
  void takeWrittenCounts(std::uint64_t minimumBlocks);

  // backup/operations.cpp
  Ext::Backup& backup();
  void walkFiles(Ext::IncrementalHash* hash);
  void handOut(Bitmap blocks, Bitmap& used);

  const std::uint32_t type_;
  const Ext::ReadBlock reader_;
  Ext::Superblock super_{};
  std::optional<Ext::GroupTable> groups_;
  std::optional<Ext::MetadataAreas> metadata_;
  Ext::JournalState journal_;
  std::vector<Ext::MetadataAreas::Area> journalReads_;
  bool isReplayed_ = false;
  Ext::Census census_;
  UnixFileCounts files_;
  Ext::Usage usage_;
  std::optional<Ext::FileRuns> fileRuns_;
  bool checksAtNextStart_ = false;
  std::unique_ptr<Ext::Backup> backup_;
};

class Ext2fsProcessor : public ExtProcessor {
 public:
  Ext2fsProcessor() : ExtProcessor(FSType::ext2) {}
};

class Ext3fsProcessor : public ExtProcessor {
 public:
  Ext3fsProcessor() : ExtProcessor(FSType::ext3) {}
};

class Ext4fsProcessor : public ExtProcessor {
 public:
  Ext4fsProcessor() : ExtProcessor(FSType::ext4) {}
};

}  // namespace resizer
