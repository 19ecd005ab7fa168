// Moves the records of one entry between a driver and the caller's streams. Other threads get their turn in between.
#include "fsdrivers/framework/backup_object.h"
#include "fsdrivers/framework/driver_objects.h"
#include "platform/windows/directory_requests.h"

namespace {

using Driver = FileSystemDriver;
using Kind = Driver::BackupRecordKind;

constexpr std::size_t restorePiece = 256 << 10;

template <class Work>
void locked(Driver& driver, Work work) {
  if (const Common::Error error = driver.Run(work); error.failed()) throw error;
}

/// A backup or restore object, with what must stay open while it lives.
template <class Object>
struct Transfer {
  explicit Transfer(Driver& owner) : driver(owner) {}
  ~Transfer() {
    driver.Drop(object);
    file.reset();
    driver.Drop(directory);
  }

  Driver& driver;
  Driver::DirectoryPtr directory;
  std::unique_ptr<rio_file> file;
  std::unique_ptr<Object> object;
};

void throwIfCancelled(backup_callback* progress) {
  if (progress && progress->stop()) throw FileCancelled();
}

void beginBackup(Transfer<Driver::BackupObject>& backup, Driver::DirectoryObject& parent, Driver::IteratorObject* entry,
                 std::uint32_t flags) {
  Driver& driver = backup.driver;
  if (entry && entry->GetType() == EntryKind::file) {
    const Driver::FilePtr file = parent.OpenFileAt(*entry);
    backup.file = driver.NewFileReference(file, false, false);
    backup.object = file->CreateBackupObject(flags);
  } else if (entry && entry->GetType() >= EntryKind::directory) {
    backup.directory = driver.GetDirectoryObject(parent.GetSubdirectoryId(entry->GetName()));
    backup.object = backup.directory->CreateBackupObject(nullptr, flags);
  } else {
    backup.object = parent.CreateBackupObject(entry, flags);
  }
}

/// Answers its length.
std::uint64_t moveRecord(Driver& driver, Driver::BackupObject& object, file_backup_stream& stream) {
  const std::uint64_t size = object.bufferSize, alignment = object.bufferAlignment;
  std::unique_ptr<RawData> record = stream.allocate(size + alignment - 1);
  if (!record || !record->data) throw FileNoMemory();
  record->offset = (alignment - reinterpret_cast<std::uintptr_t>(record->data.get()) % alignment) % alignment;
  locked(driver, [&] { record->used = object.ReadRecord({record->data.get() + record->offset, size}); });

  const std::uint64_t length = record->used;
  if (length != 0) stream.write(std::move(record));
  if (stream.hasError()) throw stream.error();
  return length;
}

/// Only attributes in front say that it is a directory.
bool isDirectoryBackup(Kind kind, std::span<const std::byte> firstPiece) {
  if (kind != Kind::Attributes) return false;
  const auto attributes = Common::ByteView(firstPiece).at<boost::endian::little_uint32_buf_t>(0);
  if (!attributes) throw FileCorrupt();
  return attributes->value() & FileAttribute::directory;
}

void beginRestore(Transfer<Driver::RestoreObject>& restore, Driver::DirectoryObject& parent,
                  const Common::WString& name, bool isDirectory, std::uint32_t flags) {
  if (isDirectory) {
    parent.CreateDirectory(name);
    restore.directory = restore.driver.GetDirectoryObject(parent.GetSubdirectoryId(name));
    restore.object = restore.directory->CreateRestoreObject(flags);
  } else {
    const Driver::FilePtr file = parent.CreateFile(name);
    restore.file = restore.driver.NewFileReference(file, true, false);
    restore.object = file->CreateRestoreObject(flags);
  }
}

}  // namespace

void FileSystemDriver::BackupEntry(const DirectoryPtr& directory, IteratorObject* entry, const BackupRequest& request) {
  if (!SupportsBackup()) throw FileNotSupported();
  if (!request.writer) throw FileWrongKind();
  Transfer<BackupObject> backup(*this);
  locked(*this, [&] { beginBackup(backup, *directory, entry, request.flags); });

  std::unique_ptr<file_backup_stream> stream;
  Kind streamKind = Kind::EndOfRecords;
  std::uint64_t total = 0;
  while (backup.object->kind != Kind::EndOfRecords) {
    throwIfCancelled(request.progress);
    if (backup.object->kind != streamKind) {
      streamKind = backup.object->kind;
      stream.reset();
      stream = request.writer->open(static_cast<std::uint8_t>(streamKind));
      if (!stream) throw request.writer->hasError() ? request.writer->error() : FileWriteFailed();
    }
    const std::uint64_t length = moveRecord(*this, *backup.object, *stream);
    total += length;
    if (length != 0 && request.progress) request.progress->total(total);
  }
}

void FileSystemDriver::RestoreEntry(const DirectoryPtr& directory, const Common::WString& name,
                                    const RestoreRequest& request) {
  if (!SupportsRestore()) throw FileNotSupported();
  if (!request.reader) throw FileWrongKind();
  Transfer<RestoreObject> restore(*this);
  std::vector<std::byte> buffer(restorePiece);
  std::uint64_t total = 0;

  const auto restorePieceOf = [&](i_file& stream, Kind kind, bool isFirst) {
    std::size_t length = 0;
    stream.read(buffer.data(), buffer.size(), length);
    if (stream.hasError()) throw stream.error();
    if (length == 0 && !isFirst) return false;
    const std::span<const std::byte> piece(buffer.data(), length);
    locked(*this, [&] {
      if (!restore.object) beginRestore(restore, *directory, name, isDirectoryBackup(kind, piece), request.flags);
      restore.object->Write(kind, piece);
    });
    total += length;
    if (request.progress) request.progress->total(total);
    throwIfCancelled(request.progress);
    return length != 0;
  };

  throwIfCancelled(request.progress);
  for (std::uint8_t kind = 0; const std::unique_ptr<i_file> stream = request.reader->next(kind);) {
    for (bool isFirst = true; restorePieceOf(*stream, Kind{kind}, isFirst);) isFirst = false;
  }
  if (request.reader->hasError()) throw request.reader->error();
  if (!restore.object) throw FileCorrupt();
  locked(*this, [&] { restore.object->Finish(); });
}
