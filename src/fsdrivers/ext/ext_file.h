// An open regular file of an ext volume.
#pragma once

#include "fsdrivers/ext/ext_inode.h"

namespace extfs {

class ExtfsFile final : public FileSystemDriver::FileObject {
 public:
  ExtfsFile(ExtfsDriver& driver, InodePtr inode);

  std::uint64_t GetSize() override { return inode_->ReadSizeField(); }
  SectorRun MapOffset(std::uint64_t offset) override;
  void Read(std::span<std::byte> buffer, std::uint64_t offset, std::size_t& done) override;
  void Write(std::span<const std::byte> data, std::uint64_t offset, std::size_t& done) override;
  void SetSize(std::uint64_t size) override { inode_->Resize(size); }
  void SetTimes(const FileTimes& times) override;
  void Flush() override;
  std::vector<FileRange> GetAllocationMap(std::uint64_t offset, std::uint64_t length) override;
  std::unique_ptr<FileSystemDriver::BackupObject> CreateBackupObject(std::uint32_t flags) override;

 private:
  /// As much as lies in one piece on the volume.
  std::size_t WriteRun(std::span<const std::byte> data, std::uint64_t offset);

  ExtfsDriver& driver_;
  const InodePtr inode_;
  bool isWritten_ = false, hasNewBlocks_ = false;  // since the last Flush()
};

}  // namespace extfs
