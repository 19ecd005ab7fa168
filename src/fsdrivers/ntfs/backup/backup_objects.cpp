/*
 * Builds the tree of objects that gives a file's backup, and hands out its records one by one. The
 * constructor of BackupObject chooses the parts and their order from the flags and the kind of
 * file. After that, kind, bufferSize and bufferAlignment describe the next record, and
 * ReadRecord() passes the call down to the first sub-object that still has one. Records known
 * beforehand are made whole in the constructors, by the functions at the top.
 */
#include "fsdrivers/ntfs/backup/backup_objects.h"

#include "fsdrivers/ntfs/ntfs_driver.h"
#include "fsdrivers/ntfs/reparse_point.h"
#include "fsdrivers/ntfs/wof/wof_file.h"

namespace ntfs {

namespace {

using BackupFlags = FileSystemDriver::BackupFlags;

Bytes stream(std::uint32_t id, std::uint32_t flags, ByteSpan data) {
  return joined({streamHeader(id, flags, data.size()), data});
}

Bytes attributesRecord(const NTFSFileObject& file, std::uint32_t flags) {
  std::uint32_t bits = file.GetFileAttributes();
  // The directory bit of the file system is exchanged for the one that the backup format uses.
  if (file.record().isDirectory()) bits = (bits & ~FileFlag::directory) | FileAttribute::directory;
  // The streams go out decrypted, so the restored file must not claim to be encrypted.
  if (flags & BackupFlags::Decrypt) bits &= ~FileFlag::encrypted;
  if (file.record().number() == disk::RootDirectory) bits &= ~(FileAttribute::hidden | FileAttribute::system);
  return joined({bytesOf(u32(bits))});
}

// Modification comes before creation. Milliseconds are coarser than the ticks of NTFS, so a
// restored time can differ in its last digits.
Bytes timesRecord(const disk::Timestamps& times) {
  return joined({bytesOf(
      FileTimesRecord{u64(toMilliseconds(times.modification.value())), u64(toMilliseconds(times.creation.value()))})});
}

/// A file that doesn't say where it came from was born here.
Bytes objectIdRecord(const NTFSFileObject& file) {
  const AttributeRef attribute = file.record().FindAttribute(AttributeType::ObjectId);
  if (!attribute || !file.driver().HasSystemIndexes()) return {};
  ObjectIds ids{};
  // Fewer bytes than the id itself count as no id. If only the birth fields are missing, they stay
  // zero from the initialisation and are filled in below.
  if (attribute->Read(0, std::as_writable_bytes(std::span(&ids, 1))) < sizeof ids.id) return {};
  constexpr ObjectId none{};
  if (ids.birthVolume == none && ids.birthId == none && ids.domain == none) {
    ids.birthVolume = file.driver().volumeObjectId();
    ids.birthId = ids.id;
  }
  return stream(StreamId::objectId, 0, bytesOf(ids));
}

// Empty without a reparse point, which BackupRecord takes as no record at all.
Bytes reparseRecord(const NTFSFileObject& file) {
  const AttributeRef attribute = file.record().FindAttribute(AttributeType::ReparsePoint);
  return attribute ? stream(StreamId::reparseData, 0, attribute->ReadAll(largestReparseData + sizeof(ReparseHeader)))
                   : Bytes();
}

}  // namespace

BackupObject::BackupObject(const NTFSFileObject& file, std::uint32_t flags) {
  const bool isDirectory = file.record().isDirectory(), isWof = !isDirectory && IsWofFile(file.record());
  AddSubObject<BackupAttributes>(file, flags);
  AddSubObject<BackupFileTimes>(file);
  if (!(flags & BackupFlags::NoSecurity)) AddSubObject<BackupSecurity>(file);
  AddSubObject<BackupObjectIds>(file);
  // The contents of a WOF file go out unpacked, so its reparse point would describe data that
  // isn't in the backup.
  if (!isWof) AddSubObject<BackupReparse>(file);

  // An encrypted directory gives its keys only. With Decrypt, encrypted files fall through to the
  // branches for plain ones.
  if (file.HasEfsStream() && !(flags & BackupFlags::Decrypt)) {
    AddSubObject<BackupEFSStream>(file);
    if (!isDirectory) AddSubObject<BackupEFSData>(file);
  } else if (isDirectory) {
    AddSubObject<BackupDirectoryData>(file);
  } else if (isWof) {
    AddSubObject<BackupWofCompressedFileData>(file, flags);
  } else {
    AddSubObject<BackupFileData>(file, flags);
  }
}

void BackupObject::announce() {
  while (!subObjects_.empty() && subObjects_.front()->kind == RecordKind::EndOfRecords) subObjects_.pop_front();
  // Spent sub-objects are gone by now, so the front one, if there is one, has a record to give.
  // Its description is copied up, level by level, which is why this runs after each addition and
  // each read.
  kind = RecordKind::EndOfRecords;
  if (subObjects_.empty()) return;
  const BackupSubObject& current = *subObjects_.front();
  kind = current.kind;
  bufferSize = current.bufferSize;
  bufferAlignment = current.bufferAlignment;
}

// A buffer that is too small gives 0 and changes nothing, so the same record can be asked for
// again with a larger one.
std::uint64_t BackupObject::ReadRecord(std::span<std::byte> buffer) {
  if (subObjects_.empty() || buffer.size() < bufferSize) return 0;
  const std::uint64_t length = subObjects_.front()->ReadRecord(buffer);
  announce();
  return length;
}

// An empty record doesn't set the kind. That is how objectIdRecord() and reparseRecord() say that
// the file has nothing to give.
BackupRecord::BackupRecord(RecordKind recordKind, Bytes record) : record_(std::move(record)) {
  if (!record_.empty()) kind = recordKind;
  bufferSize = record_.size();
}

// Needs a buffer of at least bufferSize bytes, which BackupObject::ReadRecord() has checked. The
// record is given once, and the change of kind makes the parent drop it.
std::uint64_t BackupRecord::ReadRecord(std::span<std::byte> buffer) {
  std::ranges::copy(record_, buffer.begin());
  kind = RecordKind::EndOfRecords;
  return record_.size();
}

BackupAttributes::BackupAttributes(const NTFSFileObject& file, std::uint32_t flags)
    : BackupRecord(RecordKind::Attributes, attributesRecord(file, flags)) {}

BackupFileTimes::BackupFileTimes(const NTFSFileObject& file)
    : BackupRecord(RecordKind::FileTimes, timesRecord(file.GetStandardInformation().times)) {}

BackupSecurity::BackupSecurity(const NTFSFileObject& file)
    : BackupRecord(RecordKind::Win32Stream,
                   stream(StreamId::security, StreamFlag::holdsSecurity, file.GetSecurityDescriptor())) {}

BackupObjectIds::BackupObjectIds(const NTFSFileObject& file)
    : BackupRecord(RecordKind::Win32Stream, objectIdRecord(file)) {}

BackupReparse::BackupReparse(const NTFSFileObject& file) : BackupRecord(RecordKind::Win32Stream, reparseRecord(file)) {}

}  // namespace ntfs
