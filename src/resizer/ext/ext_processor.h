// ext2, ext3 and ext4: one superblock, three types by what its feature bits ask for.
#pragma once

#include <optional>

#include "resizer/ext/block_run_list.h"
#include "resizer/ext/group_table.h"
#include "resizer/ext/inode.h"
#include "resizer/ext/journal_scan.h"
#include "resizer/ext/metadata_areas.h"
#include "resizer/framework/fs_processor.h"

namespace resizer {

class ExtProcessor : public FSProcessor {
 public:
  std::uint32_t GetType() const override { return type_; }
  void ReadSuperblock() override;
  /// The superblock has said all that a quick look wants. A full check is not offered.
  void ReadControlStructures(CheckLevel level, const GenericPartitionInfo* known) override;
  bool HasRootFolder() const override;
  void SetVolumeLabel(const DestinationOptions& options) override;
  void GetRemappedBlocks(NumberArray& blocks) override;
  std::unique_ptr<BlockRemapDisk> CreateRemapDisk() override;

  // A volume that was not unmounted has its newest blocks in its journal (ext_processor_journal.cpp).

  /// Finds out which blocks these are, and writes nothing. From then on the superblock, the descriptors and all that
  /// is read through ReadReplayedBlocks are as they will be. Throws UnfinishedTransactions for a journal that can't be
  /// understood.
  void ReplayJournal();
  void ReadReplayedBlocks(std::uint64_t first, std::uint64_t count, std::byte* buffer) const;
  void ReadReplayedBlockList(std::span<const std::uint64_t> blocks, std::byte* buffer) const;

 protected:
  explicit ExtProcessor(std::uint32_t type) : type_(type) {}

 private:
  Ext::ReadBlock replayedReader() const;
  void ReadGroupDescriptors();
  Ext::Inode ReadJournalInode() const;
  BlockRunList BuildJournalBlockList() const;
  void ReadJournalBlocks(std::uint64_t first, std::uint64_t count, std::byte* buffer) const;
  void ReloadSuperblock();
  void ReloadGroupDescriptors();

  const std::uint32_t type_;
  Ext::Superblock super_{};
  std::optional<Ext::GroupTable> groups_;  // once they are read
  std::optional<Ext::MetadataAreas> metadata_;
  Ext::JournalState journal_;
  bool isReplayed_ = false;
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
