// The master file table: reads, writes, hands out and frees records, and grows when none is left.
#pragma once

#include <map>

#include "fsdrivers/ntfs/records/base_file_record.h"

namespace ntfs {

class Mft {
 public:
  explicit Mft(NTFSDriver& driver) : driver_(driver) {}
  /// Reads its own record. Apart from the constructor, since that may take further records from it.
  void Load(std::uint64_t firstCluster);

  const FileRecordRef& ownRecord() const { return record_; }

  /// Checked, and in use.
  disk::FileRecord ReadRecord(std::uint64_t number);
  /// If it has changed. The first ones go to the mirror too.
  void WriteRecord(RecordImage& image);

  /// Takes a record's bit. The record itself is still to be written.
  RecordImage AllocateRecord();
  /// The same without growing, for the table's own attributes while it grows.
  RecordImage AllocateOwnExtension(bool isFirst);
  void ReleaseUnwritten(std::uint64_t number);
  /// The system's own records stay as they are.
  void FreeRecord(RecordImage& image);

 private:
  class FileRecordAllocator final : public Bitmap {
   public:
    using Bitmap::Bitmap;
    void Free(std::uint64_t first, std::uint64_t count) override;

    std::optional<std::uint64_t> reserved;  // for AllocateOwnExtension

   private:
    bool IsExcluded(std::uint64_t bit) const override;
  };

  std::uint32_t recordSize() const;
  std::uint64_t recordCount() const { return data_->GetHeader().initialisedSize / recordSize(); }
  disk::RecordHeader ReadHeader(std::uint64_t number);
  std::optional<RecordImage> AllocateRecordAt(std::uint64_t number);
  std::uint64_t FindFreeRecord();
  void Grow();
  void WriteMirrorRecord(std::uint64_t number, ByteSpan bytes);

  NTFSDriver& driver_;
  FileRecordRef record_;
  AttributeRef data_;
  std::optional<FileRecordAllocator> allocator_;
};

/// Keeps one object for each file that somebody holds.
class FileRecordCache {
 public:
  explicit FileRecordCache(NTFSDriver& driver) : driver_(driver) {}

  FileRecordRef Get(std::uint64_t number);
  /// A file without attributes.
  FileRecordRef Create();

 private:
  FileRecordRef enter(std::unique_ptr<BaseFileRecord> record);

  NTFSDriver& driver_;
  std::map<std::uint64_t, std::weak_ptr<BaseFileRecord>> records_;
};

}  // namespace ntfs
