// The way to every file of an NTFS volume: its records by number, and what lies in its clusters.
#pragma once

#include "resizer/framework/fs_processor.h"
#include "resizer/ntfs/file_record.h"
#include "resizer/ntfs/geometry.h"
#include "resizer/ntfs/runlist.h"

namespace resizer::Ntfs {

class MasterFileTable {
 public:
  /// Reads the table's own record, which says where all others lie.
  MasterFileTable(const FSProcessor& volume, const Geometry& geometry, std::uint64_t firstCluster);
  MasterFileTable(const MasterFileTable&) = delete;
  MasterFileTable& operator=(const MasterFileTable&) = delete;

  const Geometry& geometry() const { return geometry_; }
  const StoredRunlist& runs() const { return runs_; }
  std::uint64_t recordCount() const { return recordCount_; }
  FileRecord Load(std::uint64_t number) const;

  /// Reads sectors of a value into a buffer that suits the disk.
  void ReadRunlistSectors(const StoredRunlist& runs, std::uint64_t first, std::uint64_t count, std::byte* buffer) const;

 private:
  const FSProcessor& volume_;
  const Geometry geometry_;
  StoredRunlist runs_;
  std::uint64_t recordCount_ = 1;
};

/// What to throw when an attribute isn't as it must be: each file's damage has its own name.
using Fail = void (*)();
template <class Error>
[[noreturn]] void fail() {
  throw Error();
}

/// Finds a file's attributes, whichever of its records hold them.
class AttributeListReader {
 public:
  /// The base record must outlive the reader.
  AttributeListReader(const MasterFileTable& table, const FileRecord& base);

  /// The piece that describes the value from a cluster on, or null. It stays until the next call.
  const Attribute* FindAttr(AttributeType type, std::uint64_t firstCluster = 0, std::u16string_view name = {});
  /// Hands over every piece of every attribute of the type.
  void EnumAttrs(AttributeType type, const std::function<void(const Attribute&)>& callback);

 private:
  using Entry = ListedAttribute;

  void readList(Common::ByteView list);
  const Attribute& LoadListEntryAttr(const Entry& entry);

  const MasterFileTable& table_;
  const FileRecord& base_;
  std::optional<FileRecord> extension_;
  std::vector<Entry> entries_;
};

/// Adds the runs of a plain value that lies in clusters, and answers its size.
std::uint64_t LoadRunlist(const MasterFileTable& table, AttributeListReader& file, AttributeType type,
                          std::u16string_view name, Fail fail, StoredRunlist& runs);

}  // namespace resizer::Ntfs
