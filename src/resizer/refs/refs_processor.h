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

  Refs::TreeReader treeReader() const;
  Roots findRoots() const;
  void readLabel();
  void traverseAllocator(const OnRun& onRun) const;
  void CopyClusters(FSProcessor& source, const Bitmap& used, bool isBackwards);

  std::uint8_t version_ = 0;
  Roots roots_{};
};

}  // namespace resizer
