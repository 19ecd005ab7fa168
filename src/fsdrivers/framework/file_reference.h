// An open file of a driver, as the rest of the program sees it.
#pragma once

#include "fsdrivers/framework/driver_objects.h"

class FileSystemDriver::FileReference final : public rio_file {
 public:
  /// Under the driver's lock. Shared references put up with each other; of the others, only readers do.
  FileReference(FileSystemDriver& driver, FilePtr file, bool writable, bool shared);
  ~FileReference() override;

  void read(void* buffer, std::size_t size, std::size_t& done) override;
  void write(const void* buffer, std::size_t size, std::size_t& done) override;
  /// Of the whole volume.
  void flush() override;
  void setSize(std::uint64_t size) override;
  /// Answers also after an error.
  std::uint64_t getSize() override;

  std::uint64_t seek(std::uint64_t position) override;
  std::uint64_t seekRelative(std::int64_t distance) override;
  std::uint64_t seekFromEnd(std::int64_t distance) override;
  void control(ControlRequest& request) override;

 private:
  template <class Work>
  void call(Work work) {
    if (!hasError()) setError(driver_->Run(work));
  }
  FileObject& writableFile() const;

  const DriverPtr driver_;
  FilePtr file_;
  const bool isWritable_, isShared_;
  std::uint64_t position_ = 0;
};
