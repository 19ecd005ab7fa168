// A partition as mere sectors: what is left when nothing is recognised, and how any partition is copied or put back.
#pragma once

#include <map>

#include "resizer/framework/fs_processor.h"

namespace resizer {

/// Accepts any content. Its stored record says which file system the sectors belong to.
class NoFSProcessor : public FSProcessor {
 public:
  NoFSProcessor() { directoryCount_ = 0; }

  std::uint32_t GetType() const override { return FSType::none; }
  void ReadSuperblock() override { blockCount_ = fileSystemSize_; }
  void ReadControlStructures(CheckLevel, const GenericPartitionInfo*) override {}
  void ReadAll() override {}
  void CalculateParameters(const DestinationOptions& options, const FSProcessor* source) override;
  /// All bytes arrive as they are but for the hidden-sectors field of boot records, where that would be wrong. In the
  /// source's own place nothing else is written. What the user gives up may have been the file system's own: the error
  /// that follows says isAllWritten.
  void Resize(FSProcessor& source) override;
  /// Clears both ends, where file systems are recognised by.
  void Format() override;
  void UpdateBootRecord(const DestinationOptions& options) override;
  void GetBitmap(Bitmap&) override {}
  void GetPartitionInfo(GenericPartitionInfo& info) const override;
  void SetPartitionInfo(const GenericPartitionInfo& info) override;
  /// Has the processor of the stored type do it, if there is one. A copy gets the sectors as they were before.
  void MarkUnsound() override;
  void TakeMarkBack() override;

 private:
  class MarkedDisk;
  using SectorsByNumber = std::map<std::uint64_t, std::vector<std::byte>>;

  void fitSource();
  void prepareBootRecords(const DestinationOptions& options);
  /// Of the volume that the processor reads, those that would be wrong here. The first sector comes last.
  std::vector<std::uint64_t> findWrongBootRecords(const FSProcessor& volume);
  void PatchBootSector(std::byte* sector) const;
  void updateBootRecords();
  /// Reads sectors of the source. Zeros may take the place of those that the user gives up.
  void readContents(const NoFSProcessor& source, std::uint64_t first, std::uint64_t count, std::byte* buffer);
  /// Fills the buffer with what belongs into these sectors of the destination.
  void readPiece(const NoFSProcessor& source, std::uint64_t first, std::uint64_t count, std::byte* buffer);

  GenericPartitionInfo stored_;
  bool updatesBootRecords_ = false;
  std::uint32_t hiddenSectors_ = 0;
  std::vector<std::uint64_t> wrongBootRecords_;  // of a copy
  Common::Error givenUp_;                        // the first sectors that are zeros in a copy
  SectorsByNumber unmarked_;                     // as they were on the drive before the mark
};

}  // namespace resizer
