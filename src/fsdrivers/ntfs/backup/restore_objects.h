// Writes the records of a backup into an NTFS file or directory. A piece may end anywhere in a record.
#pragma once

#include <map>

#include "fsdrivers/ntfs/backup/stream_format.h"
#include "fsdrivers/ntfs/file_object.h"

namespace ntfs {

/// Takes the records of one kind.
class RestoreSubObject {
 public:
  virtual ~RestoreSubObject() = default;
  /// Answers how many bytes it had a use for.
  virtual std::uint64_t Write(ByteSpan piece) = 0;
  virtual void Finish() {}
};

/// For a sub-object that changes the file: a hold of its own.
class FileObjectHolder {
 protected:
  explicit FileObjectHolder(const NTFSFileObject& file) : file_(file) {}

  NTFSFileObject file_;
};

class RestoreObject final : public FileSystemDriver::RestoreObject {
 public:
  RestoreObject(const NTFSFileObject& file, std::uint32_t flags);

  std::uint64_t Write(RecordKind kind, ByteSpan piece) override;
  void Finish() override;

 private:
  std::map<RecordKind, std::unique_ptr<RestoreSubObject>> subObjects_;
};

/// Gathers so many bytes from the pieces.
class Collector {
 public:
  explicit Collector(std::size_t size = 0) : size_(size) {}

  /// Takes what it lacks from the start of the piece, and answers whether it is full.
  bool take(ByteSpan& piece);
  bool isBegun() const { return !bytes_.empty(); }
  bool isFull() const { return bytes_.size() == size_; }
  ByteSpan bytes() const { return bytes_; }

 private:
  std::size_t size_;
  Bytes bytes_;
};

/// The stream of that name, made or emptied.
AttributeRef openEmptyStream(NTFSFileObject& file, const Common::WString& name);

}  // namespace ntfs
