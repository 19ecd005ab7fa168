// The full check of an NTFS volume: every file record, every index, and the clusters that they claim.
#pragma once

#include "resizer/ntfs/reading/index_check.h"
#include "resizer/ntfs/records/cluster_claims.h"

namespace resizer {

namespace Ntfs {

/// A $FILE_NAME attribute. Throws unless it is whole and its parent exists.
struct LinkName {
  LinkName(const Attribute& attribute, const MasterFileTable& table);

  /// Whether a user reaches the file by it, and it is no short form of another.
  bool isCounted() const;
  /// $ObjId and $Reparse: their indexes name the records of other files.
  bool isOfExtendIndex() const;

  FileReference parent;
  std::uint8_t nameSpace;
  std::u16string name;
};

}  // namespace Ntfs

/// Fills the processor's census and maps, which hold the volume's two bitmaps before. Throws at the first damage.
class NTFSProcessor::Check {
 public:
  explicit Check(NTFSProcessor& volume);

  void run();

 private:
  void checkRecord(const Ntfs::FileRecord& record);
  void checkFile(const Ntfs::FileRecord& record);
  void checkIndexes(Ntfs::AttributeListReader& file);
  std::uint64_t countNames(Ntfs::AttributeListReader& file);
  void claim(std::uint64_t file, const Ntfs::Attribute& piece);
  void compareWithBitmap();

  NTFSProcessor& volume_;
  const Ntfs::MasterFileTable& table_;
  Ntfs::Census& census_;
  Ntfs::VolumeMaps& maps_;
  Ntfs::IndexCheck indexes_;
  Bitmap claimed_;  // clusters that belong to a file
  Bitmap rebuilt_;  // system files whose value that a copy makes anew was met
};

}  // namespace resizer
