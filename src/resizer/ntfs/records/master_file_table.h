// The way to every file of an NTFS volume: its records by number, and what lies in its clusters.
#pragma once

#include "resizer/framework/fs_processor.h"
#include "resizer/ntfs/bytes.h"
#include "resizer/ntfs/file_record.h"
#include "resizer/ntfs/runlist.h"

namespace resizer::Ntfs {

/// What to throw when an attribute isn't as it must be: each file's damage has its own name.
using Fail = void (*)();
template <class Error>
[[noreturn]] void fail() {
  throw Error();
}

/// Structures are read in pieces of this size.
constexpr std::uint64_t structureBatchSize = 256 << 10;

class MasterFileTable {
 public:
  /// Reads the table's own record, which says where all others lie.
  MasterFileTable(const FSProcessor& volume, const Geometry& geometry, std::uint64_t firstCluster);
  /// Of a volume that is being written.
  MasterFileTable(const FSProcessor& volume, const Geometry& geometry, StoredRunlist runs, std::uint64_t recordCount);
  MasterFileTable(const MasterFileTable&) = delete;
  MasterFileTable& operator=(const MasterFileTable&) = delete;

  const Geometry& geometry() const { return geometry_; }
  const StoredRunlist& runs() const { return runs_; }
  std::uint64_t recordCount() const { return recordCount_; }
  /// Those at the start, of the system files, that lie in one piece.
  std::uint64_t headRecords() const;

  /// As it lies on the disk.
  Bytes ReadMftRecord(std::uint64_t number) const;
  FileRecord Load(std::uint64_t number) const { return Load(number, ReadMftRecord(number)); }
  /// From what was read already.
  FileRecord Load(std::uint64_t number, ByteSpan image) const;
  /// Reads in large pieces. The visitor may change the bitmap: a record is visited if its bit is set at its turn.
  void forEachRecord(const Bitmap& wanted, const std::function<void(std::uint64_t, ByteSpan)>& visit) const;

  /// Where sectors of a value lie in the partition, as a run of sectors.
  Run MapSector(const StoredRunlist& runs, std::uint64_t sector) const;
  /// Reads sectors of a value into a buffer that suits the disk.
  void ReadRunlistSectors(const StoredRunlist& runs, std::uint64_t first, std::uint64_t count, std::byte* buffer) const;
  /// Reads bytes at any place of a value.
  void readValue(const StoredRunlist& runs, std::uint64_t offset, std::span<std::byte> bytes) const;

 private:
  const FSProcessor& volume_;
  const Geometry geometry_;
  StoredRunlist runs_;
  std::uint64_t recordCount_ = 1;
};

/// Whether it holds what depends on the volume's layout: clusters, an index, a list, or a size that a resize changes.
bool NeedsVisit(const FileRecord& record);

}  // namespace resizer::Ntfs
