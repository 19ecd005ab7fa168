/*
 * Hands each record of a backup to the sub-object for its kind, which gathers or writes the pieces
 * as they come. Attributes and times are applied once their fixed-size record is complete, while
 * plain data is written at once. Finish() must be called after the last piece, since it finds
 * records that were cut short and updates the file's sizes. Files packed by WOF and encrypted
 * files are refused before anything is written.
 */
#include "fsdrivers/ntfs/backup/restore_objects.h"

#include "fsdrivers/ntfs/backup/restore_win_streams.h"
#include "fsdrivers/ntfs/wof/wof_file.h"

namespace ntfs {

namespace {

using RestoreFlags = FileSystemDriver::RestoreFlags;

/// A record of a fixed size.
template <class Record>
class RestoreRecord : public RestoreSubObject, protected FileObjectHolder {
 public:
  explicit RestoreRecord(const NTFSFileObject& file) : FileObjectHolder(file) {}

  // take() shortens the piece by what it used, so the difference is the answer. Bytes beyond the
  // record are left to the caller.
  std::uint64_t Write(ByteSpan piece) final {
    const std::size_t offered = piece.size();
    if (record_.take(piece)) apply(load<Record>(record_.bytes()));
    return offered - piece.size();
  }
  // A record that never came is no error, but one that stopped halfway is.
  void Finish() final {
    if (record_.isBegun() && !record_.isFull()) throw FileCorrupt();
  }

 protected:
  virtual void apply(const Record& record) = 0;

 private:
  Collector record_{sizeof(Record)};
};

class RestoreAttributes final : public RestoreRecord<u32> {
 public:
  using RestoreRecord::RestoreRecord;

 private:
  void apply(const u32& bits) override { file_.SetFileAttributes(bits.value()); }
};

class RestoreFileTimes final : public RestoreRecord<FileTimesRecord> {
 public:
  RestoreFileTimes(const NTFSFileObject& file, std::uint32_t flags)
      : RestoreRecord(file), skips_(flags & RestoreFlags::NoFileTimes) {}

 private:
  // The record is gathered and checked for completeness even when the times are to be skipped.
  void apply(const FileTimesRecord& times) override {
    if (!skips_) file_.SetTimes(toTicks(times.modification.value()), toTicks(times.creation.value()), std::nullopt);
  }

  const bool skips_;
};

// Raw encrypted data is refused at its first piece, so a backup fails only if it really holds
// some.
class RestoreEFSStreams final : public RestoreSubObject {
 public:
  std::uint64_t Write(ByteSpan) override { throw FileEncrypted(); }
};

/// The contents of a file from a system that knows no streams.
class RestorePlainStreams final : public RestoreSubObject, FileObjectHolder {
 public:
  explicit RestorePlainStreams(const NTFSFileObject& file) : FileObjectHolder(file) {}

  // The first piece empties the old contents, and each piece is then added at the current end.
  // Without any piece the file keeps what it had.
  std::uint64_t Write(ByteSpan piece) override {
    if (!data_) data_ = openEmptyStream(file_, u"");
    data_->WriteExactly(data_->GetSize(), piece);
    return piece.size();
  }
  void Finish() override {
    if (data_) file_.UpdateSizes();
  }

 private:
  AttributeRef data_;
};

}  // namespace

// With 12 of 20 bytes gathered, a piece of 30 gives 8 and keeps 22. A collector of size 0 is full
// from the start.
bool Collector::take(ByteSpan& piece) {
  const std::size_t count = std::min(piece.size(), size_ - bytes_.size());
  append(bytes_, piece.first(count));
  piece = piece.subspan(count);
  return isFull();
}

// A directory may have named streams but no unnamed one. An existing stream is emptied rather than
// replaced.
AttributeRef openEmptyStream(NTFSFileObject& file, const Common::WString& name) {
  BaseFileRecord& record = file.record();
  if (name.empty() && record.isDirectory()) throw FileCorrupt();
  AttributeRef stream = record.FindAttribute(AttributeType::Data, name);
  if (!stream) return record.CreateAttribute(AttributeType::Data, name);
  stream->SetSize(0);
  return stream;
}

RestoreObject::RestoreObject(const NTFSFileObject& file, std::uint32_t flags) {
  // Whatever we wrote, Windows would go on showing the old contents.
  if (IsWofFile(file.record())) throw FileReparsePoint();
  if (file.HasEfsStream()) throw FileEncrypted();
  subObjects_[RecordKind::Attributes] = std::make_unique<RestoreAttributes>(file);
  subObjects_[RecordKind::FileTimes] = std::make_unique<RestoreFileTimes>(file, flags);
  subObjects_[RecordKind::Win32Stream] = std::make_unique<RestoreWinStreams>(file, flags);
  subObjects_[RecordKind::EfsRawData] = std::make_unique<RestoreEFSStreams>();
  // Without this entry, Write() answers 0 for the plain data of a directory.
  if (!file.record().isDirectory()) subObjects_[RecordKind::RawData] = std::make_unique<RestorePlainStreams>(file);
}

// Answering 0 tells the caller that nothing here had a use for the kind.
std::uint64_t RestoreObject::Write(RecordKind kind, ByteSpan piece) {
  const auto found = subObjects_.find(kind);
  return found == subObjects_.end() ? 0 : found->second->Write(piece);
}

// Goes by the order of the kinds in the map, not by that in which the records came.
void RestoreObject::Finish() {
  for (const auto& [kind, subObject] : subObjects_) subObject->Finish();
}

}  // namespace ntfs
