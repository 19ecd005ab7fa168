// NTFS.
#pragma once

#include "resizer/framework/fs_processor.h"
#include "resizer/ntfs/master_file_table.h"

namespace resizer {

class NTFSProcessor : public FSProcessor {
 public:
  enum Flag : std::uint32_t { UnclaimedClusters = 0x8 };

  std::uint32_t GetType() const override { return FSType::ntfs; }
  void ReadSuperblock() override;
  void ReadControlStructures(CheckLevel level, const GenericPartitionInfo* known) override;
  bool HasRootFolder() const override;
  void GetPartitionInfo(GenericPartitionInfo& info) const override;

 private:
  class Check;

  void readLabel(const Ntfs::MasterFileTable& table);
  /// Hands over the bitmap of used clusters piece by piece: the first cluster of each and their number.
  void readBitmap(const Ntfs::MasterFileTable& table,
                  const std::function<void(std::uint64_t, std::uint64_t, std::span<const std::byte>)>& callback) const;
  void checkSystemFiles(const Ntfs::MasterFileTable& table) const;

  std::uint64_t sectorCount_ = 0;  // as the boot sector states it: without the copy of itself
  std::uint64_t mftCluster_ = 0, mirrorCluster_ = 0;
  std::uint32_t recordSize_ = 0;
  std::uint64_t furtherNames_ = 0;
};

}  // namespace resizer
