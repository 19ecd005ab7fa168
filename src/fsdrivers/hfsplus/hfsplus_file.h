// An open file, as the references see it: one object, whichever of its hard links lead to it.
#pragma once

#include "fsdrivers/hfsplus/file_content.h"

namespace hfsplus {

// Passes reads, writes and changes on to its FileContent. HFSPlusDriver::OpenFileObject() creates
// it and keeps only a weak reference, so the object lives as long as its users hold it.
class HFSPlusFileObject final : public FileSystemDriver::FileObject {
 public:
  /// Not a hard link, but the file behind it.
  HFSPlusFileObject(HFSPlusDriver& driver, const CatalogEntry& file)
      : driver_(driver), id_(file.id()), content_(driver, file) {}

  std::uint64_t GetSize() override { return content_.GetSize(); }
  SectorRun MapOffset(std::uint64_t offset) override { return content_.MapOffset(offset); }
  // The count is the caller's own variable, so what content_ has set there before an exception
  // still reaches the caller.
  void Read(std::span<std::byte> buffer, std::uint64_t offset, std::size_t& done) override {
    content_.Read(buffer, offset, done);
  }
  void Write(std::span<const std::byte> data, std::uint64_t offset, std::size_t& done) override {
    content_.Write(data, offset, done);
  }
  void SetSize(std::uint64_t size) override { content_.SetSize(size); }
  // This is no override, and neither are SetMode() and SetOwner(): they are called through the
  // concrete type, as the folder's changeEntry() does.
  void SetPermissions(std::span<const std::byte> permissions) { content_.SetPermissions(permissions); }
  void SetMode(std::uint32_t mode) { content_.SetMode(mode); }
  void SetOwner(std::uint32_t uid, std::uint32_t gid) { content_.SetOwner(uid, gid); }
  void SetTimes(const FileTimes& times) override { content_.SetTimes(times); }
  // Writes nothing itself. Changed trees and the header go out through the driver's
  // FlushMetadata().
  void Flush() override {}
  std::vector<FileRange> GetAllocationMap(std::uint64_t offset, std::uint64_t length) override {
    return content_.GetAllocationMap(offset, length);
  }
  std::unique_ptr<FileSystemDriver::BackupObject> CreateBackupObject(std::uint32_t flags) override;

 private:
  HFSPlusDriver& driver_;
  const std::uint32_t id_;
  FileContent content_;
};

}  // namespace hfsplus
