// ReiserFS 3.6, and 3.5 as far as it can be told. It works on blocks: of files it knows only how many there are.
#pragma once

#include "resizer/framework/fs_processor.h"
#include "resizer/framework/unix_file_counts.h"
#include "resizer/reiserfs/file_starts.h"
#include "resizer/reiserfs/journal_scan.h"

namespace resizer {

class BlockGatherer;
namespace Reiser {
class BlockMap;
}

class ReiserFSProcessor : public FSProcessor {
 public:
  /// In a record's processorFlags.
  static constexpr std::uint32_t hasOldFormat = 512;

  ReiserFSProcessor() { files_.folders = directoryCount_; }

  std::uint32_t GetType() const override { return FSType::reiserFs; }
  void ReadSuperblock() override;
  bool HasRootFolder() const override;
  void GetPartitionInfo(GenericPartitionInfo& info) const override;
  void SetPartitionInfo(const GenericPartitionInfo& info) override;
  void SetVolumeLabel(const DestinationOptions& options) override;
  void MarkUnsound() override;

  // reiserfs_check.cpp
  void ReadControlStructures(CheckLevel level, const GenericPartitionInfo* known) override;
  void GetBitmap(Bitmap& used) override;
  std::optional<FilePlace> FindFileAt(std::uint64_t sector) override;
  void GetJournalReplayBlocks(NumberArray& blocks);
  /// Null when the journal holds nothing.
  std::unique_ptr<BlockRemapDisk> CreateReplayDisk();
  void GetRemappedBlocks(NumberArray& blocks) override { GetJournalReplayBlocks(blocks); }
  std::unique_ptr<BlockRemapDisk> CreateRemapDisk() override { return CreateReplayDisk(); }

  // reiserfs_writing.cpp
  void CalculateParameters(const DestinationOptions& options, const FSProcessor* source) override;
  void Format() override;
  void Resize(FSProcessor& source) override;

 private:
  enum class Stage { superblock, journal, bitmap, tree };

  /// Sets the size. False when the block size or the counts can't be those of a volume.
  bool measure(std::uint32_t blockSize, std::uint32_t blocks, std::uint32_t freeBlocks, std::uint32_t rootBlock);
  bool ProbeOldFormat();
  void takeSuperblock(const Reiser::Superblock& super);
  void reloadSuperblock();
  Reiser::Geometry geometry() const { return {blockSize(), blockCount_, journalBlocks_}; }
  /// The blocks in use, without the bitmaps.
  std::uint64_t DataCapacity() const { return geometry().DataCapacity() - freeBlocks_; }

  // Each stage runs once, after those in front of it.
  void ReadJournal();
  void ReadBitmap();
  void BuildPlan();
  void ReadJournaledBlocks(std::uint64_t first, std::uint64_t count, std::byte* buffer,
                           Content content = Content::Structures) const;
  void ReadBlockList(std::span<const std::uint64_t> blocks, std::byte* buffer) const;

  void chooseNewGeometry(const DestinationOptions& options);
  void alignTo(const ReiserFSProcessor& source);
  std::optional<std::int64_t> shiftFrom(const ReiserFSProcessor& source) const;
  void flushJournal();
  void RewriteBlocks(std::span<std::uint64_t> blocks, std::byte* buffer, const Reiser::BlockMap& map) const;
  void copyBlocks(const ReiserFSProcessor& source, const Bitmap& blocks, const Reiser::BlockMap& map);
  void copyPastOneAnother(const ReiserFSProcessor& source, const Reiser::BlockMap& map);
  void writeBitmaps(const Bitmap& tree, std::uint64_t firstGroup, BlockGatherer& out);
  void writeEmptyJournal(BlockGatherer& out) const;
  void writeSuperblock(std::span<const std::byte> inherited, BlockGatherer& out);

  Reiser::Superblock super_{};
  std::uint64_t journalBlocks_ = 0;
  std::uint64_t dataEnd_ = 0;  // behind the last block in use
  UnixFileCounts files_;

  Stage stage_ = Stage::superblock;
  Reiser::JournalState journal_;
  std::optional<Reiser::FileStarts> fileStarts_;
  Bitmap tree_;                   // its nodes, and the blocks of data
  Bitmap nodes_, pointingNodes_;  // the latter: those that hold numbers of blocks
};

}  // namespace resizer
