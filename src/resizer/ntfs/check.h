// The full check of an NTFS volume: every file record, every index, and the clusters that they claim.
#pragma once

#include "resizer/framework/bitmap.h"
#include "resizer/ntfs/ntfs_processor.h"

namespace resizer {

/// Counts files, directories, further names and bytes as it goes. Throws at the first damage.
class NTFSProcessor::Check {
 public:
  Check(NTFSProcessor& volume, const Ntfs::MasterFileTable& table);

  void run();

 private:
  void checkRecord(const Ntfs::FileRecord& record);
  void checkFile(const Ntfs::FileRecord& record);
  std::uint64_t countNames(Ntfs::AttributeListReader& file) const;
  void claimClusters(const Ntfs::FileRecord& record);
  void compareWithBitmap();
  void countBadClusters();

  NTFSProcessor& volume_;
  const Ntfs::MasterFileTable& table_;
  Bitmap records_;  // in use
  Bitmap claimed_;  // clusters that belong to a file
};

}  // namespace resizer
