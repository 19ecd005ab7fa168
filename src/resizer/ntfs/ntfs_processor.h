// NTFS. The rooms beside this file hold the work: reading/ checks and measures, writing/ plans and formats, moving/
// copies and resizes, filter/ leaves files out. All reach the volume through records/.
#pragma once

#include "resizer/framework/fs_processor.h"
#include "resizer/ntfs/geometry.h"
#include "resizer/ntfs/runlist.h"

namespace resizer {

constexpr bool IsPowerOfTwoUpTo128(std::uint64_t value) { return std::has_single_bit(value) && value <= 128; }

namespace Ntfs {

class AttributeListReader;
struct Attribute;
class FileRecord;
class IndexTraverser;
class MasterFileTable;
class TableWriter;
struct RebuiltValue;

constexpr std::uint32_t usualIndexBlockSize = 4096;
constexpr std::uint64_t mostClusters = 0xFFFFFFFFFFFFFF00;

/// Sectors of index blocks, by the size of the block. The last class also has the lists of split attributes.
using SizeClasses = std::array<std::uint64_t, 7>;
/// -1 for blocks of 512 bytes, which are counted in the same way whatever the clusters are.
constexpr int sizeClassOf(std::uint64_t sectors, std::uint32_t sectorSize) {
  return std::min(6, static_cast<int>(HighestBitIndex(sectors)) - (sectorSize == 512));
}

/// What a check counts, and all that planning needs beyond the numbers of every file system.
struct Census {
  /// The clusters that a copy carries; entry k: if they were 2 to the power of k times as large.
  std::array<std::uint64_t, 8> reqBlocks{};
  /// What compression spares, in clusters.
  std::uint64_t savedClusters = 0;
  SizeClasses metadataScaleCounters{};
  std::uint64_t mftRecordCount = 0, freeMftRecords = 0, extraLinkNames = 0, logFileClusters = 0;
  std::uint32_t bootClusters = 0;
  bool backupBootInMiddle = false;  // where Windows NT 3 keeps it, with no file around it
  bool isUnfinished = false;        // Windows sleeps on the volume, or has a log to replay
};

/// What a full check leaves for a copy.
struct VolumeMaps {
  Bitmap usedClusters;       // without those of the values that a copy makes anew
  Bitmap structureClusters;  // those of them that aren't the data of a user's file
  Bitmap mftBitmap;
  Bitmap recordsToRemap;
};

}  // namespace Ntfs

class NTFSProcessor : public FSProcessor {
 public:
  enum Flag : std::uint32_t { UnclaimedClusters = 0x8, UnsupportedCompression = 0x20 };

  using FullCopyingRequired = resizer::FullCopyingRequired;
  using IndexTraverser = Ntfs::IndexTraverser;
  class FileList;
  class FileInfo;
  class ExcludePagefilesTraverser;
  class FileFilterTraverser;
  class DeleteFromIndexTraverser;

  NTFSProcessor();
  ~NTFSProcessor() override;

  std::uint32_t GetType() const override { return FSType::ntfs; }
  void ReadSuperblock() override;
  void ReadControlStructures(CheckLevel level, const GenericPartitionInfo* known) override;
  void ReadAll() override;
  bool HasRootFolder() const override;
  std::optional<FilePlace> FindFileAt(std::uint64_t sector) override;
  std::optional<FileBirths> ReadFileBirths() const override;
  std::optional<std::uint64_t> ReadBirth() const override;
  std::optional<std::uint64_t> ReadLastWrite() const override;
  void GetPartitionInfo(GenericPartitionInfo& info) const override;
  void SetPartitionInfo(const GenericPartitionInfo& info) override;

  void CalculateParameters(const DestinationOptions& options, const FSProcessor* source) override;
  std::uint64_t StartFor(const FSProcessor& source, const DestinationOptions& options) const override;
  void Resize(FSProcessor& source) override;
  void Format() override;
  void SetVolumeLabel(const DestinationOptions& options) override;
  void MarkUnsound() override { isMarkedUnsound_ = !setDirtyMark(true); }
  void TakeMarkBack() override {
    if (std::exchange(isMarkedUnsound_, false)) setDirtyMark(false);
  }
  void UpdateBootRecord(const DestinationOptions& options) override;

  void GetBitmap(Bitmap& used) override;
  void GetIncremetalHash(Bitmap& hashedFiles, std::vector<std::byte>& digests, Bitmap& unchangedBlocks) override;
  void GetMetadataBitmap(Bitmap& blocks) override { std::swap(blocks, metadataClusters_); }
  void BuildFileFilter(FilterCallback& callback, std::uint32_t cookie, bool isDeferred) override;
  void TakeFileFilter(Bitmap& files) override;
  void SetFileFilter(Bitmap& files) override;
  void ApplyFileFilter() override;
  /// Whether page and hibernation files are left out of GetBitmap, digests and filters.
  void SetByteOption(std::uint8_t excludePagefiles) override { excludePagefiles_ = excludePagefiles; }
  /// The reference of one more file that GetBitmap and the digests leave out.
  void SetWordOption(std::uint64_t excludedFile) override { excludedFile_ = excludedFile; }

 private:
  class Check;
  class SinglePass;
  class Hashing;
  class Resizing;
  class Filtering;

  Ntfs::Geometry geometry() const { return {sectorSize_, sectorsPerBlock_, blockCount_, recordSize_, indexBlockSize_}; }
  /// Null while all files are kept.
  const Bitmap* filter() const { return filterActive_ ? &filterRecords_ : nullptr; }

  // reading/control_structures.cpp
  /// Reads it at the first call.
  const Ntfs::MasterFileTable& LoadMft();
  void readLabel();
  void findMirrorAndBootArea();
  Bitmap CheckMftBitmap() const;
  void measureFreeSpace();
  void readClusterBitmap();
  void checkQuickly(const GenericPartitionInfo* known);
  bool confirms(const GenericPartitionInfo& known);
  void takeOver(const GenericPartitionInfo& known);
  void excludeRebuiltValues();
  std::uint64_t ExcludeAttributeClusters(const Ntfs::RebuiltValue& value);

  /// Throws what would keep the filter from being applied.
  void tryFileFilter();
  /// What a check has counted was for other files.
  void useFilter(bool isActive);

  // reading/special_files.cpp
  FileList BuildExcludedFileList();
  void leaveOutExcludedFiles();
  bool isUnfinished();

  // writing/
  void ComputeFormatLayout(const DestinationOptions& options);
  void takeParameters(const DestinationOptions& options, const NTFSProcessor& source);
  void shareOutClusters(bool isSmallest, bool hasSource);
  void setSize(std::uint64_t sectors);
  /// With what describes the volume filled in.
  void writeBootSectors(std::span<const std::byte> sector);
  Ntfs::TableWriter writer();
  bool WriteVolumeName(std::u16string_view label);
  void writeBySectors(std::uint64_t record, std::vector<std::byte> contents);
  void changeAttribute(const Ntfs::FileRecord& record, const Ntfs::Attribute& attribute,
                       std::span<const std::byte> image);
  void changeVolumeFile(const Ntfs::FileRecord& record, const Ntfs::Attribute& attribute,
                        std::span<const std::byte> image);
  void setMirrorSize(std::uint64_t records);
  void MarkVolumeDirty() { setDirtyMark(true); }
  /// Answers whether it was there before.
  bool setDirtyMark(bool isDirty);

  std::uint64_t sectorCount_ = 0;  // as the boot sector states it: without the copy of itself
  std::uint64_t mftCluster_ = 0, mirrorCluster_ = 0, mirroredRecords_ = 0;
  std::uint32_t recordSize_ = 0;
  std::uint64_t indexBlockSize_ = 0;
  std::unique_ptr<Ntfs::MasterFileTable> table_;
  Ntfs::Census census_;
  Ntfs::VolumeMaps maps_;
  bool isMarkedUnsound_ = false;  // and wasn't dirty before

  // Of a volume that is to be written.
  std::uint32_t hiddenSectors_ = 0;
  bool fixedStart_ = false, markDirty_ = false;

  // For a backup.
  bool excludePagefiles_ = false, filterActive_ = false;
  std::uint64_t excludedFile_ = 0;
  std::vector<Ntfs::Run> leftOut_;  // of GetBitmap
  Bitmap filterRecords_, metadataClusters_;
  std::uint64_t indexEstimate_ = 0;           // the most sectors that it takes to write the filtered indexes anew
  std::vector<std::uint64_t> extendIndexes_;  // the records of $ObjId and $Reparse
};

}  // namespace resizer
