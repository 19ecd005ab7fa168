// The eleven files of a new, empty volume of version 1.2, which every Windows brings up to date when it mounts it.
#pragma once

#include "resizer/ntfs/records/attribute_image.h"

namespace resizer::Ntfs {

/// They lie one behind the other from the volume's start.
class SystemFiles {
 public:
  SystemFiles(const Geometry& geometry, std::uint64_t recordCount, std::uint64_t mirroredRecords,
              std::uint64_t logClusters);

  /// In bytes; 0 for a file without clusters.
  std::uint64_t SystemFileDataSize(std::uint64_t file) const;
  std::uint64_t FileFirstBlock(std::uint64_t file) const;
  Run data(std::uint64_t file) const { return {FileFirstBlock(file), geometry_.clustersFor(SystemFileDataSize(file))}; }
  Run mftBitmap() const;
  Run rootIndex() const;

  /// Fills an empty record with what belongs to its number.
  void BuildSystemRecord(FileRecord& record, std::u16string_view label, bool isDirty) const;
  /// Ready for the disk.
  Bytes rootIndexBlock() const;

 private:
  Bytes GetFileNameStream(std::uint64_t file) const;
  void AddNonResidentAttribute(FileRecord& record, AttributeType type, std::u16string_view name, const Run& run,
                               std::uint64_t size) const;
  void addData(FileRecord& record) const;
  void addRootIndex(FileRecord& record) const;

  const Geometry geometry_;
  const std::uint64_t recordCount_, mirroredRecords_, logClusters_;
  const Timestamps times_;
};

/// Fills an empty record that no file has: up to number 15 it is reserved, behind that free.
void buildSpareRecord(FileRecord& record);
/// The rows of $AttrDef.
Bytes attributeDefinitions();
/// Bitmaps are stored in whole words of 64 bits.
constexpr std::uint64_t bitmapValueSize(std::uint64_t bits) { return divideUp(bits, 64) * 8; }
/// Of as much of it as $Volume takes.
constexpr std::size_t LabelByteLength(std::u16string_view label) {
  constexpr std::size_t longest = 32;
  return sizeof(char16_t) * std::min({label.find(u'\0'), label.size(), longest});
}
constexpr std::u16string_view storedLabel(std::u16string_view label) {
  return label.substr(0, LabelByteLength(label) / sizeof(char16_t));
}

}  // namespace resizer::Ntfs
