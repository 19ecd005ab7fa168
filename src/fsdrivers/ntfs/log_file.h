// $LogFile. We write no log of our own, so Windows must find nothing in its log that it would apply to our changes.
#pragma once

#include "common/file_object.h"
#include "fsdrivers/ntfs/attributes/attribute.h"
#include "resizer/ntfs/restart_page.h"

namespace ntfs {

/// As a file it keeps its first failure, that of opening it too.
class LogFile final : public rio_file {
 public:
  explicit LogFile(NTFSDriver& driver);

  // These two throw: a log that can't be read or reset lets no change begin.
  bool IsClean();
  /// Takes the restart point of the file system out of both restart pages.
  void Reset();
  /// Answers whether the page is at its position now. One that fails a check, or that has no client in use, isn't
  /// written.
  bool writeRestartPage(disk::RestartPage page);

  void read(void* buffer, std::size_t size, std::size_t& done) override;
  /// A full volume makes it short, without an error.
  void write(const void* buffer, std::size_t size, std::size_t& done) override;
  std::uint64_t getSize() override { return data_ ? data_->GetSize() : 0; }
  void setSize(std::uint64_t) override { setFirstError(FileNotSupported()); }
  std::uint64_t seek(std::uint64_t position) override { return hasError() ? position_ : position_ = position; }
  std::uint64_t seekRelative(std::int64_t distance) override { return seek(position_ + distance); }
  std::uint64_t seekFromEnd(std::int64_t distance) override { return seek(getSize() + distance); }

 private:
  void throwIfFailed() const;
  disk::LogSource source();

  AttributeRef data_;
  std::uint64_t position_ = 0;
};

}  // namespace ntfs
