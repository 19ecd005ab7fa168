// ReFS. Volumes of its first generation give label and free space, later ones what their boot sector says.
#pragma once

#include "resizer/framework/fs_processor.h"
#include "resizer/refs/checkpoint.h"
#include "resizer/refs/page_tree.h"

namespace resizer {

/// The base of those that copy their file system as it is, and make no new one.
class NoResizeFSProcessor : public FSProcessor {};

class ReFSProcessor : public NoResizeFSProcessor {
 public:
  std::uint32_t GetType() const override { return FSType::refs; }
  void ReadSuperblock() override;
  void ReadControlStructures(CheckLevel, const GenericPartitionInfo*) override;
  void GetBitmap(Bitmap& used) override;
  void CalculateParameters(const DestinationOptions& options, const FSProcessor* source) override;
  void Resize(FSProcessor& source) override;

 private:
  /// The trees that a checkpoint names.
  using Roots = std::array<Refs::PageReference, Refs::CheckpointPage::RootCount>;
  /// Clusters from the first on, with a bit for each that is set for those in use.
  using OnRun = std::function<void(std::uint64_t first, std::uint64_t count, std::span<const std::byte> bits)>;

  Refs::BTreeTraverser trees() const;
  Refs::PageReference findInformation() const;
  void readLabel();
  /// All that zeros would damage, but for what files hold.
  Bitmap findMetadata() const;
  void addUpcaseTable(std::vector<std::uint64_t>& pages) const;
  void traverseAllocator(const OnRun& onRun) const;
  void CopyClusters(const ReFSProcessor& source, const Bitmap& used, bool isBackwards);
  void readClusters(std::span<const std::uint64_t> clusters, std::byte* buffer) const;

  std::uint8_t version_ = 0;
  Roots roots_{};
  std::vector<std::uint64_t> checkpoints_;
  Bitmap metadata_;  // after a full check
};

}  // namespace resizer
