// ReFS. Volumes of its first generation give label and free space, later ones what their boot sector says.
#pragma once

#include "resizer/framework/fs_processor.h"
#include "resizer/refs/checkpoint.h"
#include "resizer/refs/page_tree.h"

namespace resizer {

class ReFSProcessor : public FSProcessor {
 public:
  std::uint32_t GetType() const override { return FSType::refs; }
  void ReadSuperblock() override;
  void ReadControlStructures(CheckLevel, const GenericPartitionInfo*) override;

 private:
  /// The trees that a checkpoint names.
  using Roots = std::array<Refs::PageReference, Refs::CheckpointPage::RootCount>;

  Roots findRoots(const Refs::TreeReader& reader) const;
  void readLabel(const Refs::TreeReader& reader, const Refs::PageReference& objectTable);
  void countFreeClusters(const Refs::TreeReader& reader, const Refs::PageReference& allocator);

  std::uint8_t version_ = 0;
};

}  // namespace resizer
