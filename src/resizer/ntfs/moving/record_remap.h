// Makes the file records follow their clusters.
//
// Every record is first rewritten on trial, before anything is written. Most still fit, and are rewritten once more
// when their turn comes. A file of which one doesn't is built anew, and waits in memory.
#pragma once

#include <map>

#include "resizer/ntfs/moving/cluster_plan.h"
#include "resizer/ntfs/ntfs_processor.h"
#include "resizer/ntfs/records/attribute_image.h"

namespace resizer::Ntfs {

class FileLayout;

class RecordRemap {
 public:
  /// A new attribute list that lies in clusters.
  struct PendingValue {
    std::vector<Run> runs;
    Bytes bytes;
  };

  /// The filter is null while all files are kept.
  RecordRemap(const MasterFileTable& source, const VolumeMaps& maps, ClusterPlan& plan, const Bitmap* filter);

  /// The trial. Throws FullCopyingRequired when the plan leaves no room for what the files need.
  void RemapRecords();

  /// Those that change.
  const Bitmap& recordsToRemap() const { return recordsToRemap_; }
  /// Takes one of them as it lies on the source, and leaves it as it is to be. It reads nothing.
  void rewrite(std::uint64_t number, std::span<std::byte> image);
  const std::vector<PendingValue>& pendingClusters() const { return pendingClusters_; }
  const Bitmap& mftBitmap() const { return mftBitmap_; }
  /// Files whose index blocks need work once they lie on the destination.
  const Bitmap& indexWorkRecords() const { return indexWorkRecords_; }
  /// AttributeListReader::splitListSectors of the lists that are gone, and of those that came in their place.
  std::uint64_t oldSplitListSectors() const { return oldSplitListSectors_; }
  std::uint64_t newSplitListSectors() const { return newSplitListSectors_; }

 private:
  // record_remap.cpp
  bool clustersDiffer() const { return to_.clusterSectors != source_.geometry().clusterSectors; }
  void keepOnlySystemFiles();
  void RemapRecordOrRebuild(FileRecord record);
  bool RemapFileRecord(FileRecord& record);
  void remapAttributes(std::uint64_t file, std::vector<AttributeImage>& attributes);
  // Each answers whether it has changed something.
  bool remapAttribute(std::uint64_t file, AttributeImage& attribute);
  bool remapName(std::uint64_t file, AttributeImage& name) const;
  bool remapIndexRoot(std::uint64_t file, AttributeImage& root);
  bool remapValue(std::uint64_t file, AttributeImage& attribute) const;
  std::uint64_t rebuiltSizeOf(std::uint64_t file) const;
  void rescale(AttributeImage& attribute) const;

  // record_rebuild.cpp
  void RebuildFileRecords(const FileReference& base);
  std::vector<FileReference> recordsOf(const AttributeListReader& file) const;
  std::vector<std::uint64_t> clustersOfList(const FileRecord& base) const;
  FileReference takeMftExtension() const;
  FileReference takeFreeRecord();
  std::vector<Run> MakeAttrlistPatch(std::vector<std::uint64_t> clusters, std::uint64_t size);
  void WriteRebuiltRecords(const FileLayout& layout, std::span<const FileReference> records, const FileRecord& model);
  void addSpareRecord(const FileReference& reference, const FileRecord& model);
  void SavePendingRecord(FileRecord& record);
  bool IsRecordPending(std::uint64_t number) const { return pendingRecords_.contains(number); }

  const MasterFileTable& source_;
  ClusterPlan& plan_;
  const Geometry& to_;
  const Bitmap* const filter_;
  Bitmap recordsToRemap_, mftBitmap_, indexWorkRecords_;
  std::uint64_t initialisedRecords_ = 0;
  std::map<std::uint64_t, Bytes> pendingRecords_;
  std::vector<PendingValue> pendingClusters_;
  std::uint64_t oldSplitListSectors_ = 0, newSplitListSectors_ = 0;
};

}  // namespace resizer::Ntfs
