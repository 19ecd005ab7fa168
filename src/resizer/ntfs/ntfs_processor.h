// NTFS.
#pragma once

#include "resizer/fs_processor.h"
#include "resizer/ntfs/master_file_table.h"

namespace resizer {

class NTFSProcessor : public FSProcessor {
 public:
  std::uint32_t GetType() const override { return FSType::ntfs; }
  void ReadSuperblock() override;
  void ReadControlStructures(CheckLevel level, const GenericPartitionInfo* known) override;
  void GetPartitionInfo(GenericPartitionInfo& info) const override;

 private:
  void readLabel(const Ntfs::MasterFileTable& table);
  void countFreeClusters(const Ntfs::MasterFileTable& table);
  void checkSystemFiles(const Ntfs::MasterFileTable& table) const;

  std::uint64_t sectorCount_ = 0;  // as the boot sector states it: without the copy of itself
  std::uint64_t mftCluster_ = 0, mirrorCluster_ = 0;
  std::uint32_t recordSize_ = 0;
};

}  // namespace resizer
