// Two FAT volumes as one source of a copy: the second becomes a directory in the root directory of the first.
#pragma once

#include "common/text.h"
#include "resizer/fat/fat_processor.h"

namespace resizer {

/// A source around another one, which outlives it and answers all that isn't overridden.
class FATSourceProcessorEx : public FATSourceProcessor {
 public:
  std::uint32_t GetType() const override { return inner_->GetType(); }
  void ReadSuperblock() override { throw internalError("FATSourceProcessorEx::ReadSuperblock is dummy"); }

  FATProcessor& GetFATProcessor() override { return inner_->GetFATProcessor(); }
  Fat::ClusterNeeds clusterNeeds() const override { return inner_->clusterNeeds(); }
  void SetDestination(const FATProcessor& destination) override { inner_->SetDestination(destination); }
  std::uint32_t blocksPerCluster() const override { return inner_->blocksPerCluster(); }
  std::uint64_t GetUsedBlockCount() const override { return inner_->GetUsedBlockCount(); }
  std::uint64_t GetRootDirectoryBlocks() const override { return inner_->GetRootDirectoryBlocks(); }
  void InvertFAT() override { inner_->InvertFAT(); }
  std::uint64_t firstBlockCount() const override { return inner_->firstBlockCount(); }
  std::uint64_t GetFirstBlockIndex(Fat::Block block) const override { return inner_->GetFirstBlockIndex(block); }
  Fat::Block GetBlockPosition(std::uint64_t index) const override { return inner_->GetBlockPosition(index); }
  Fat::Block GetNextBlock(Fat::Block block) const override { return inner_->GetNextBlock(block); }
  Fat::Block GetRootFirstBlock() const override { return inner_->GetRootFirstBlock(); }
  std::vector<std::uint32_t> GetDataAlignments(std::uint32_t unit) const override {
    return inner_->GetDataAlignments(unit);
  }
  unsigned GetSectorState(std::uint64_t sector, std::uint64_t count) const override {
    return inner_->GetSectorState(sector, count);
  }
  void StartCoping(const FATProcessor* destination) override { inner_->StartCoping(destination); }
  Fat::Block GetExactBlock(std::uint64_t sector) override { return inner_->GetExactBlock(sector); }
  std::size_t GetBlocks(std::span<Fat::Block> list) override { return inner_->GetBlocks(list); }
  bool isHandedOut() const override { return inner_->isHandedOut(); }
  std::uint64_t GetSourceSector() const override { return inner_->GetSourceSector(); }
  void ReadBlocks(std::span<std::byte> buffer, std::span<const Fat::Block> list, const Fat::BlockMap& map) override {
    inner_->ReadBlocks(buffer, list, map);
  }

 protected:
  /// Takes over its place and its counts.
  explicit FATSourceProcessorEx(FATSourceProcessor& inner);

  FATSourceProcessor* inner_;
};

/// Lists each block of a volume as several smaller ones, so that its lists count as those of the other volume do.
class FATAdapterProcessor : public FATSourceProcessorEx {
 public:
  FATAdapterProcessor(FATSourceProcessor& inner, std::uint32_t ratio) : FATSourceProcessorEx(inner), ratio_(ratio) {}

  std::uint32_t blocksPerCluster() const override { return inner_->blocksPerCluster() * ratio_; }
  std::uint64_t GetRootDirectoryBlocks() const override { return inner_->GetRootDirectoryBlocks() * ratio_; }
  std::size_t GetBlocks(std::span<Fat::Block> list) override;
  void ReadBlocks(std::span<std::byte> buffer, std::span<const Fat::Block> list, const Fat::BlockMap& map) override;

 private:
  const std::uint32_t ratio_;
};

/// Shows the root directory as an ordinary one. Its clusters get the numbers behind the volume's own blocks.
class FATSecondProcessor : public FATSourceProcessorEx {
 public:
  explicit FATSecondProcessor(FATProcessor& inner);

  std::uint64_t GetUsedBlockCount() const override { return inner_->GetUsedBlockCount() + rootClusters(); }
  std::uint64_t firstBlockCount() const override { return inner_->firstBlockCount() + rootClusters(); }
  std::uint64_t GetFirstBlockIndex(Fat::Block block) const override;
  Fat::Block GetBlockPosition(std::uint64_t index) const override;
  Fat::Block GetNextBlock(Fat::Block block) const override;
  Fat::Block GetRootFirstBlock() const override { return static_cast<Fat::Block>(inner_->GetUsedBlockCount()); }
  std::size_t GetBlocks(std::span<Fat::Block> list) override;
  void ReadBlocks(std::span<std::byte> buffer, std::span<const Fat::Block> list, const Fat::BlockMap& map) override;

 private:
  std::uint64_t rootClusters() const { return GetRootDirectoryBlocks() / blocksPerCluster(); }
};

/// The blocks of the second volume, and the indexes of its first blocks, follow those of the first.
class FATMergeProcessor : public FATSourceProcessorEx {
 public:
  /// Without a name there is room for the longest.
  FATMergeProcessor(FATProcessor& first, FATProcessor& second, const char16_t* name);

  Fat::ClusterNeeds clusterNeeds() const override;
  void SetDestination(const FATProcessor& destination) override;
  std::uint64_t GetUsedBlockCount() const override {
    return inner_->GetUsedBlockCount() + second_->GetUsedBlockCount();
  }
  void InvertFAT() override;
  std::uint64_t firstBlockCount() const override { return inner_->firstBlockCount() + second_->firstBlockCount(); }
  std::uint64_t GetFirstBlockIndex(Fat::Block block) const override;
  Fat::Block GetBlockPosition(std::uint64_t index) const override;
  Fat::Block GetNextBlock(Fat::Block block) const override;
  std::vector<std::uint32_t> GetDataAlignments(std::uint32_t unit) const override;
  unsigned GetSectorState(std::uint64_t sector, std::uint64_t count) const override;
  void StartCoping(const FATProcessor* destination) override;
  Fat::Block GetExactBlock(std::uint64_t sector) override;
  std::size_t GetBlocks(std::span<Fat::Block> list) override;
  bool isHandedOut() const override { return inner_->isHandedOut() && second_->isHandedOut(); }
  std::uint64_t GetSourceSector() const override;
  void ReadBlocks(std::span<std::byte> buffer, std::span<const Fat::Block> list, const Fat::BlockMap& map) override;

 private:
  Fat::Block firstSize() const { return static_cast<Fat::Block>(inner_->GetUsedBlockCount()); }
  /// A block of the second volume by its number here. Marks stay.
  Fat::Block fromSecond(Fat::Block block) const { return block < 0 ? block : block + firstSize(); }
  /// The one that hands out now: what is in the destination's way goes first, from the lower sectors up.
  FATSourceProcessor& current() const;

  FATProcessor& firstVolume_;
  FATSecondProcessor secondVolume_;
  std::array<std::optional<FATAdapterProcessor>, 2> adapters_;
  FATSourceProcessor* second_;  // as inner_ is the first: the volume, or its adapter
  bool isSecondFirst_ = false;
  Common::WString name_;
};

}  // namespace resizer
