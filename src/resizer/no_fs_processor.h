// A partition as mere sectors: what is left when nothing is recognised, and how a partition is put back in its place.
#pragma once

#include "resizer/fs_processor.h"

namespace resizer {

/// Accepts any content. Its stored record says which file system the sectors belong to.
class NoFSProcessor : public FSProcessor {
 public:
  std::uint32_t GetType() const override { return FSType::none; }
  void ReadSuperblock() override { blockCount_ = fileSystemSize_; }
  void ReadControlStructures(CheckLevel, const GenericPartitionInfo*) override {}
  void CalculateParameters(const DestinationOptions& options, const FSProcessor* source) override;
  /// Puts the source back in its own place: no sector changes but the boot records, and they only where their
  /// hidden-sectors field is wrong. A copy to another place is refused.
  void Resize(FSProcessor& source) override;
  void GetPartitionInfo(GenericPartitionInfo& info) const override;
  void SetPartitionInfo(const GenericPartitionInfo& info) override;

 private:
  void updateBootRecords();

  GenericPartitionInfo stored_;
  bool updatesBootRecords_ = false;
  std::uint32_t hiddenSectors_ = 0;
};

/// Brings the partition's file system, as source describes it, to the destination. The only way so far is back into its
/// own place, with options of type none. changed becomes true when a failure comes after the first write.
Common::Error CopyPartition(GenericPartitionInfo& destination, const GenericPartitionInfo& source,
                            const DestinationOptions& options, bool& changed);

}  // namespace resizer
