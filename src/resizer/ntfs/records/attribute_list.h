// A file whose attributes need more than one record lists which one holds what.
#pragma once

#include "resizer/ntfs/records/master_file_table.h"

namespace resizer::Ntfs {

/// Finds a file's attributes, whichever of its records hold them. What it answers stays until the next call.
class AttributeListReader {
 public:
  using Visitor = std::function<void(const Attribute&)>;

  /// The base record must outlive the reader.
  AttributeListReader(const MasterFileTable& table, const FileRecord& base);

  const MasterFileTable& table() const { return table_; }
  const FileRecord& base() const { return base_; }
  /// None without a list.
  const std::vector<ListedAttribute>& entries() const { return entries_; }
  /// The size of a list that lies in clusters and names an attribute of several pieces; else 0.
  std::uint64_t splitListSectors() const { return splitListSectors_; }

  /// The piece that describes the value from a cluster on, or null.
  const Attribute* FindAttr(AttributeType type, std::uint64_t firstCluster = 0, std::u16string_view name = {});
  const Attribute& LoadListEntryAttr(const ListedAttribute& entry);
  /// The record of the attribute that was found last.
  const FileRecord& holder() const { return *holder_; }
  /// Hands over every piece of every attribute of the type.
  void EnumAttrs(AttributeType type, const Visitor& visit);
  /// The file's records by their numbers, each once. All must be in use.
  std::vector<FileReference> CollectListRecords(const Bitmap& mftBitmap) const;

 private:
  void readList(Common::ByteView list);

  const MasterFileTable& table_;
  const FileRecord& base_;
  const FileRecord* holder_;
  std::optional<FileRecord> extension_;
  std::vector<ListedAttribute> entries_;
  std::uint64_t splitListSectors_ = 0;
};

/// A file by the number of its first record.
struct OpenFile {
  OpenFile(const MasterFileTable& table, std::uint64_t number) : record(table.Load(number)), reader(table, record) {}
  OpenFile(const OpenFile&) = delete;
  OpenFile& operator=(const OpenFile&) = delete;

  const FileRecord record;
  AttributeListReader reader;
};

/// Adds the runs of a plain value that lies in clusters, and answers its size.
std::uint64_t LoadRunlist(AttributeListReader& file, AttributeType type, std::u16string_view name, Fail fail,
                          StoredRunlist& runs);
/// The runs of an unnamed attribute that has at least so many bits.
StoredRunlist LoadBitmapRunlist(const MasterFileTable& table, std::uint64_t file, AttributeType type,
                                std::uint64_t bitCount, Fail fail);
/// Reads an attribute that has a bit for each of something.
Bitmap LoadAttributeBitmap(AttributeListReader& file, AttributeType type, std::u16string_view name,
                           std::uint64_t bitCount, Fail fail);

}  // namespace resizer::Ntfs
