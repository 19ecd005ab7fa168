// Files of the running system.
#pragma once

#include <memory>

#include "common/file_object.h"
#include "platform/linux/unique_fd.h"

/// The file error that stands for an errno, with the system's own number and text behind it.
Common::Error hostFileError(int number, std::uint32_t fallback, Common::Site site = {});

/// Answers the request with the number of the device that holds the file or directory.
Common::Error locateDevice(const UniqueFd& file, HolderRequest& request);

class win32_file final : public rio_file {
 public:
  /// The owner lives until the file is closed.
  explicit win32_file(UniqueFd descriptor, std::shared_ptr<const void> owner = nullptr)
      : owner_(std::move(owner)), descriptor_(std::move(descriptor)) {}

  void read(void* buffer, std::size_t size, std::size_t& done) override;
  void write(const void* buffer, std::size_t size, std::size_t& done) override;
  /// What was written is on the disk when it returns without an error.
  void flush() override;
  std::uint64_t seek(std::uint64_t position) override;
  std::uint64_t seekRelative(std::int64_t distance) override;
  std::uint64_t seekFromEnd(std::int64_t distance) override;
  std::uint64_t getSize() override;
  void setSize(std::uint64_t size) override;
  void control(ControlRequest& request) override;

 private:
  /// At the position, which moves on by what the system call answers.
  template <class Call>
  void transfer(std::size_t& done, std::uint32_t failure, Call call);
  Common::Error mapPosition(FileSectorsRequest& request) const;
  std::uint64_t seekFrom(std::uint64_t origin, std::int64_t distance);

  std::shared_ptr<const void> owner_;
  UniqueFd descriptor_;
  std::uint64_t position_ = 0;
};
