// One ext inode as the records of a backup: attributes, owner and mode, extended attributes, data, times and flags.
#pragma once

#include "fsdrivers/ext/ext_inode.h"
#include "fsdrivers/framework/backup_object.h"

namespace extfs {

class ExtfsBackupObject final : public FileSystemDriver::BackupObject {
 public:
  ExtfsBackupObject(ExtfsDriver& driver, InodePtr inode, std::uint32_t flags);

  std::uint64_t ReadRecord(std::span<std::byte> buffer) override;

 private:
  using Kind = FileSystemDriver::BackupRecordKind;
  class Record;

  void Announce(Kind next, std::uint64_t size);
  void Advance();
  void PutPosixProperties(Record& record);
  void PutExtendedAttributes(Record& record);
  void PutData(Record& record);
  void BeginRun(Record& record);
  /// The first place from here on where the file's blocks are not in that state; at most its size.
  std::uint64_t Skip(std::uint64_t offset, bool areStored);

  ExtfsDriver& driver_;
  const InodePtr inode_;
  const std::uint32_t flags_;
  std::uint64_t offset_ = 0, runEnd_ = 0;  // in the file
};

}  // namespace extfs
