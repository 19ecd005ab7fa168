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
  std::uint64_t recordCount() const { return data_->GetHeader().initialisedSize / recordSize(); }

  /// Checked, and in use.
  disk::FileRecord GetRawRecord(std::uint64_t number);
  /// If it has changed.
  void WriteRecord(RecordImage& image);
  /// In any case. The first ones go to the mirror too.
  void FlushRawRecord(RecordImage& image);
  /// A power cut between the two writes of a record leaves the mirror different, and ntfs-3g then refuses the volume.
  void repairMirror();
  /// None until something was written there.
  const SectorRun& mirrorSectors() const { return mirrorSectors_; }

  /// Takes a record's bit. The record itself is still to be written.
  RecordImage AllocateRecord();
  /// The same without growing, for the table's own attributes while it grows.
  RecordImage AllocateOwnExtension(bool isFirst);
  /// Takes back a record that either of them has handed out for a change that failed.
  void ReleaseRawRecord(std::uint64_t number);
  /// The system's own records stay as they are.
  void FreeRecord(RecordImage& image);

  // The bytes of a record as they lie on the disk
  Bytes ReadRecord(std::uint64_t number);
  void WriteRecordData(std::uint64_t number, ByteSpan bytes);
  void WriteMirrorRecord(std::uint64_t number, ByteSpan bytes);
  // The same for the table's own, where the boot sector says that it is
  Bytes ReadRecordDirect();
  void WriteRecordDirect(ByteSpan bytes);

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
  disk::RecordHeader ReadHeader(std::uint64_t number);
  std::optional<RecordImage> AllocateRecordAt(std::uint64_t number);
  std::uint64_t FindFreeRecord();
  void Grow();
  AttributeRef findMirrorOf(std::uint64_t number);
  void renewMirrorAround(std::uint64_t number);

  NTFSDriver& driver_;
  std::uint64_t start_ = 0;  // in bytes
  FileRecordRef record_;
  AttributeRef data_;
  std::optional<FileRecordAllocator> allocator_;
  SectorRun mirrorSectors_;
};

/// Keeps one object for each file that somebody holds.
class FileRecordCache {
 public:
  explicit FileRecordCache(NTFSDriver& driver) : driver_(driver) {}

  FileRecordRef Get(std::uint64_t number);
  /// A file without attributes.
  FileRecordRef Create();
  /// When its last FileRecordRef goes.
  void Release(std::unique_ptr<BaseFileRecord> record) { records_.erase(record->number()); }

 private:
  FileRecordRef enter(std::unique_ptr<BaseFileRecord> record);

  NTFSDriver& driver_;
  std::map<std::uint64_t, std::weak_ptr<BaseFileRecord>> records_;
};

}  // namespace ntfs
