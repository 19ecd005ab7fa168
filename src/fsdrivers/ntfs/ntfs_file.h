// An open file of an NTFS volume. Its contents are its unnamed $DATA, or what a WOF stream unpacks to.
#pragma once

#include "fsdrivers/framework/driver_objects.h"
#include "fsdrivers/ntfs/file_object.h"

namespace ntfs {

class NTFSFile final : public FileSystemDriver::FileObject, public NTFSFileObject {
 public:
  /// The one object of the file, new if it isn't open yet.
  static std::shared_ptr<NTFSFile> Open(const NTFSFileObject& file);
  explicit NTFSFile(const NTFSFileObject& file) : NTFSFileObject(file) {}
  ~NTFSFile() override;

  std::uint64_t GetSize() override;
  SectorRun MapOffset(std::uint64_t offset) override;
  void Read(std::span<std::byte> buffer, std::uint64_t offset, std::size_t& done) override;
  void Write(std::span<const std::byte> data, std::uint64_t offset, std::size_t& done) override;
  void SetSize(std::uint64_t size) override;
  void SetTimes(const FileTimes& times) override;
  void Flush() override;
  void Control(ControlRequest& request) override;
  std::vector<FileRange> GetAllocationMap(std::uint64_t offset, std::uint64_t length) override;
  std::unique_ptr<FileSystemDriver::BackupObject> CreateBackupObject(std::uint32_t flags) override;
  std::unique_ptr<FileSystemDriver::RestoreObject> CreateRestoreObject(std::uint32_t flags) override;

 private:
  /// Throws FileReparsePoint when the contents are somebody else's business.
  Attribute& EnsureDataAttribute();
  /// The same also for a WOF file.
  Attribute& writableData();
  ri_file& EnsureWofReader();
  void unpack();
  void rewrite(ByteSpan contents);

  AttributeRef data_;
  bool isWof_ = false;
  std::unique_ptr<ri_file> wofReader_;
  bool isWritten_ = false;  // since the last flush
};

}  // namespace ntfs
