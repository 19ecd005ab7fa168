// What files and directories have alike: times, attribute bits, security, an object id, a reparse point.
#pragma once

#include "fsdrivers/framework/backup_object.h"
#include "fsdrivers/ntfs/indexes/index_file.h"

namespace ntfs {

class NTFSDirectory;

/// What is to change. NTFS keeps most of it three times: in the standard information, in each name, and in each name's
/// entry in its directory.
struct MetadataUpdate {
  std::optional<std::uint64_t> creation, modification, access;  // in ticks
  std::uint32_t attributes = 0, attributeMask = 0;
  std::optional<std::uint64_t> dataSize, allocatedSize;
  std::optional<std::uint32_t> reparseTag;
};

/// A copy is another hold on the same file.
class NTFSFileObject {
 public:
  explicit NTFSFileObject(FileRecordRef record) : record_(std::move(record)) {}
  /// Makes an empty file or directory.
  NTFSFileObject(NTFSDirectory& parent, const Common::WString& name, bool isDirectory);
  NTFSFileObject(const NTFSFileObject&) = default;
  virtual ~NTFSFileObject() = default;

  NTFSDriver& driver() const { return record_->driver(); }
  BaseFileRecord& record() const { return *record_; }
  FileReference GetFileReference() const { return record_->GetFileReference(); }

  /// Zeros for the fields that an old one lacks.
  disk::StandardInformation GetStandardInformation() const;
  std::uint32_t GetFileAttributes() const { return GetStandardInformation().attributes.value(); }
  std::uint32_t GetSecurityId() const { return GetStandardInformation().securityId.value(); }
  Bytes GetSecurityDescriptor() const;
  /// Null when it isn't encrypted.
  AttributeRef FindEfsStream() const;
  bool HasEfsStream() const { return FindEfsStream() != nullptr; }

  /// Only the bits that a user may set.
  void SetFileAttributes(std::uint32_t bits);
  /// From then on this object changes no time by itself. Without an access time, that stays.
  void SetTimes(std::uint64_t modification, std::uint64_t creation, std::optional<std::uint64_t> access);
  void FreezeTimes() { timesEnabled_ = false; }
  /// After a change of the file's contents.
  void UpdateSizes();
  /// After the way in which they are stored has changed. No time moves.
  void UpdateStorage() { Update(sizesUpdate()); }
  void SetSecurityDescriptor(ByteSpan descriptor);
  /// Only on a volume that HasSystemIndexes().
  void SetReparsePoint(ByteSpan data);

  // The steps of all these. While times are frozen, they leave them alone.
  void SetStandardInformation(const MetadataUpdate& update);
  /// Also in its directory.
  void UpdateFileName(Attribute& name, const MetadataUpdate& update);
  void UpdateAllFileNames(const MetadataUpdate& update);

  std::unique_ptr<FileSystemDriver::BackupObject> CreateBackupObject(std::uint32_t flags) const;
  std::unique_ptr<FileSystemDriver::RestoreObject> CreateRestoreObject(std::uint32_t flags);

 protected:
  const FileRecordRef record_;

 private:
  MetadataUpdate sizesUpdate() const;
  MetadataUpdate allowedOf(MetadataUpdate update) const;
  void Update(const MetadataUpdate& update);

  bool timesEnabled_ = true;
};

/// Throws FileBadName unless a new entry can be called so.
void checkNewName(Common::WStringView name);

}  // namespace ntfs
