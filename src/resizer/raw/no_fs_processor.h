// A partition as mere sectors: what is left when nothing is recognised, and how a partition is put back in its place.
#pragma once

#include "resizer/framework/fs_processor.h"

namespace resizer {

/// Accepts any content. Its stored record says which file system the sectors belong to.
class NoFSProcessor : public FSProcessor {
 public:
  std::uint32_t GetType() const override { return FSType::none; }
  void ReadSuperblock() override { blockCount_ = fileSystemSize_; }
  void ReadControlStructures(CheckLevel, const GenericPartitionInfo*) override {}
  /// Only a source in its own place: no copy to another one is made.
  void CalculateParameters(const DestinationOptions& options, const FSProcessor* source) override;
  /// No sector changes but the boot records, and they only where their hidden-sectors field is wrong.
  void Resize(FSProcessor& source) override;
  /// Clears both ends, where file systems are recognised by.
  void Format() override;
  void GetPartitionInfo(GenericPartitionInfo& info) const override;
  void SetPartitionInfo(const GenericPartitionInfo& info) override;

 private:
  void updateBootRecords();

  GenericPartitionInfo stored_;
  bool updatesBootRecords_ = false;
  std::uint32_t hiddenSectors_ = 0;
};

}  // namespace resizer
