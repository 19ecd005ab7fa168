// An NTFS file or directory as a tree of objects, whose leaves give the records of its backup in their order.
#pragma once

#include <deque>

#include "fsdrivers/ntfs/backup/stream_format.h"
#include "fsdrivers/ntfs/file_object.h"

namespace ntfs {

using BackupSubObject = FileSystemDriver::BackupObject;

/// Gives the records of its sub-objects, one after the other.
class BackupObject : public BackupSubObject {
 public:
  BackupObject() = default;
  /// All that belongs to a file or directory.
  BackupObject(const NTFSFileObject& file, std::uint32_t flags);

  template <class SubObject, class... Arguments>
  void AddSubObject(Arguments&&... arguments) {
    subObjects_.push_back(std::make_unique<SubObject>(std::forward<Arguments>(arguments)...));
    announce();
  }
  std::uint64_t ReadRecord(std::span<std::byte> buffer) final;

 private:
  void announce();

  std::deque<std::unique_ptr<BackupSubObject>> subObjects_;
};

/// One record that is known beforehand. An empty one is none.
class BackupRecord : public BackupSubObject {
 public:
  BackupRecord(RecordKind recordKind, Bytes record);
  std::uint64_t ReadRecord(std::span<std::byte> buffer) final;

 private:
  const Bytes record_;
};

// ---- What is said of the file (backup_objects.cpp)

struct BackupAttributes final : BackupRecord {
  BackupAttributes(const NTFSFileObject& file, std::uint32_t flags);
};

struct BackupFileTimes final : BackupRecord {
  explicit BackupFileTimes(const NTFSFileObject& file);
};

struct BackupSecurity final : BackupRecord {
  explicit BackupSecurity(const NTFSFileObject& file);
};

struct BackupObjectIds final : BackupRecord {
  explicit BackupObjectIds(const NTFSFileObject& file);
};

struct BackupReparse final : BackupRecord {
  explicit BackupReparse(const NTFSFileObject& file);
};

// ---- Its streams (backup_data.cpp)

struct BackupFileData final : BackupObject {
  BackupFileData(const NTFSFileObject& file, std::uint32_t flags);
};

/// As if it had never been packed.
struct BackupWofCompressedFileData final : BackupObject {
  BackupWofCompressedFileData(const NTFSFileObject& file, std::uint32_t flags);
};

struct BackupDirectoryData final : BackupObject {
  explicit BackupDirectoryData(const NTFSFileObject& directory);
};

// ---- An encrypted file as it is stored (backup_efs.cpp)

/// Its keys.
struct BackupEFSStream final : BackupRecord {
  explicit BackupEFSStream(const NTFSFileObject& file);
};

struct BackupEFSData final : BackupObject {
  explicit BackupEFSData(const NTFSFileObject& file);
};

}  // namespace ntfs
