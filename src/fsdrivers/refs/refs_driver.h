// The driver for the first version of ReFS, which only reads. The volume is a set of tables, one for each directory.
#pragma once

#include "fsdrivers/framework/driver_objects.h"
#include "resizer/refs/page.h"

class ReFSDriver final : public FileSystemDriverWindows {
 public:
  class Comparison;
  class TableCursor;
  class ReFSDirectory;
  class ReFSIterator;
  class ReFSFile;

  /// Takes no image that holds only some of the files.
  static DriverPtr Probe(const VolumeSource& source, Common::Error& why) {
    return source.imageBitmapSize != 0 ? nullptr : TryMount<ReFSDriver>(source, why);
  }
  explicit ReFSDriver(const VolumeSource& source);
  ~ReFSDriver() override;

  const char* GetFileSystemName() const override { return "ReFS"; }
  /// Free space isn't counted.
  VolumeSizes GetSizes() override { return {pageCount_ * resizer::Refs::pageSize, 0}; }
  Common::WString GetLabel() override { return label_; }
  DirectoryPtr OpenDirectoryById(std::uint64_t id) override;
  int CompareIdentifiers(const the_identifier& first, const the_identifier& second) const override;
  std::uint32_t GetBlockTailSize() const override;

  std::uint64_t pageCount() const { return pageCount_; }
  std::uint32_t sectorsPerPage() const { return resizer::Refs::pageSize / GetBlockSize(); }
  /// Throws FileCorrupt unless it has that checksum.
  BlockRef GetCheckedPage(std::uint64_t page, std::uint64_t checksum);
  /// The root of an object's table. Throws FileNotFound.
  resizer::Refs::PageReference LookupObject(std::uint64_t id);
  Common::WString ToUpper(Common::WString name) const;

 private:
  [[noreturn]] static void refuseChange() { throw readOnlyError(ReadOnlyReason::driverOnlyReads); }
  bool SetCheckMark(bool) override { refuseChange(); }

  void ReadBootSector(const VolumeSource& source);
  void ReadVolumeInformation();
  void ReadUpcaseTable(TableCursor pieces);
  static void VerifyBlockChecksum(const BlockRef& page, std::uint64_t checksum);

  std::uint64_t pageCount_ = 0;
  std::unique_ptr<TableCursor> objects_;
  Common::WString label_;
  Common::WString upcase_;  // for each unit
};
