#include "platform/linux/win32_file.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <limits>

#include "common/error_codes.h"

namespace ErrorCode = Common::ErrorCode;

Common::Error hostFileError(int number, std::uint32_t fallback, Common::Site site) {
  const std::uint32_t code = Common::win32ToFileError(Common::errnoToWin32(number), fallback);
  return Common::ErrorRecord::create(code, site).addErrno(number);
}

void win32_file::read(void* buffer, std::size_t size, std::size_t& done) {
  done = 0;
  if (hasError()) return;
  ssize_t count;
  do {
    count = pread(descriptor_.get(), buffer, size, static_cast<off_t>(position_));
  } while (count < 0 && errno == EINTR);
  if (count < 0) return setError(hostFileError(errno, ErrorCode::fileReadFailed));
  done = static_cast<std::size_t>(count);
  position_ += done;
}

void win32_file::write(const void* buffer, std::size_t size, std::size_t& done) {
  done = 0;
  if (hasError()) return;
  ssize_t count;
  do {
    count = pwrite(descriptor_.get(), buffer, size, static_cast<off_t>(position_));
  } while (count < 0 && errno == EINTR);
  if (count < 0) return setError(hostFileError(errno, ErrorCode::fileWriteFailed));
  done = static_cast<std::size_t>(count);
  position_ += done;
}

void win32_file::flush() {
  if (!hasError() && fdatasync(descriptor_.get()) != 0) setError(hostFileError(errno, ErrorCode::fileWriteFailed));
}

std::uint64_t win32_file::getSize() {
  if (hasError()) return 0;
  struct stat status {};
  if (fstat(descriptor_.get(), &status) == 0) return static_cast<std::uint64_t>(status.st_size);
  setError(hostFileError(errno, ErrorCode::fileReadFailed));
  return 0;
}

void win32_file::setSize(std::uint64_t size) {
  if (hasError()) return;
  if (size > std::numeric_limits<off_t>::max()) return setError(Common::ErrorRecord::create(ErrorCode::filePosition));
  if (ftruncate(descriptor_.get(), static_cast<off_t>(size)) != 0) {
    setError(hostFileError(errno, ErrorCode::fileWriteFailed));
  }
}

std::uint64_t win32_file::seek(std::uint64_t position) {
  if (position > std::numeric_limits<off_t>::max()) {
    setFirstError(Common::ErrorRecord::create(ErrorCode::filePosition));
    return position_;
  }
  return position_ = position;
}

std::uint64_t win32_file::seekRelative(std::int64_t distance) { return seekFrom(position_, distance); }
std::uint64_t win32_file::seekFromEnd(std::int64_t distance) { return seekFrom(getSize(), distance); }

std::uint64_t win32_file::seekFrom(std::uint64_t origin, std::int64_t distance) {
  // A place before the file's start wraps around to one that seek refuses.
  return seek(origin + static_cast<std::uint64_t>(distance));
}
