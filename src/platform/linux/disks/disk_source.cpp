/*
 * Carries out the transfers and the lock that the kinds of disks share, through two descriptors
 * for one path. The reader comes from open, which has to succeed first, and also carries the lock.
 * The writer is opened by the first write and closed by flush, so it comes and goes while the lock
 * stays.
 */
#include "platform/linux/disks/disk_source.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>

#include <cerrno>
#include <cstdio>
#include <fstream>

namespace vx {
namespace {

/// A damaged place is reported in a dozen ways, by the kind of disk and cable.
int mediumError(int error) {
  switch (error) {
    case ENODATA:
    case EREMOTEIO:
    case EILSEQ:
    case ETIMEDOUT:
    case ENOLINK:
      return EIO;
    default:
      return error;
  }
}

/// Repeats a transfer until all of it is done. The disk's end, or a device that is gone, gives EIO.
template <class Transfer>
int transferAll(Transfer transfer, std::size_t size) {
  // The system may move less than was asked: if 1024 of 4096 bytes are done, the next call starts
  // at 1024 and asks for 3072.
  for (std::size_t done = 0; done < size;) {
    const ssize_t count = transfer(done);
    if (count < 0 && errno == EINTR) continue;
    if (count < 0) return mediumError(errno);
    // Without this, a transfer that moves nothing would be repeated forever.
    if (count == 0) return EIO;
    done += static_cast<std::size_t>(count);
  }
  return 0;
}

}  // namespace

int DiskSource::open(int flags) {
  // Kept for the writer, so that both descriptors work with the same flags.
  flags_ = flags | O_CLOEXEC | O_NONBLOCK;
  reader_.reset(::open(path_.c_str(), O_RDONLY | flags_));
  return reader_.isOpen() ? 0 : errno;
}

int DiskSource::read(std::uint64_t offset, std::byte* data, std::size_t size) {
  return transferAll(
      [&](std::size_t done) {
        return pread(reader_.get(), data + done, size - done, static_cast<off_t>(offset + done));
      },
      size);
}

int DiskSource::write(std::uint64_t offset, const std::byte* data, std::size_t size) {
  if (!writer_.isOpen()) {
    writer_.reset(::open(path_.c_str(), O_RDWR | flags_));
    if (!writer_.isOpen()) return errno;
  }
  return transferAll(
      [&](std::size_t done) {
        return pwrite(writer_.get(), data + done, size - done, static_cast<off_t>(offset + done));
      },
      size);
}

// Without a writer nothing was written since the last flush, and that counts as success.
int DiskSource::sync() { return !writer_.isOpen() || fdatasync(writer_.get()) == 0 ? 0 : mediumError(errno); }

int DiskSource::flush() {
  // The sync needs the writer, so it comes before the closing. The writer is closed even if the
  // sync fails.
  const int error = sync();
  writer_.reset();
  return error;
}

int DiskSource::lock() {
  // With LOCK_NB a lock held elsewhere gives an error at once instead of a wait.
  if (flock(reader_.get(), LOCK_EX | LOCK_NB) != 0) return errno;
  locked_ = true;
  return 0;
}

void DiskSource::unlock() {
  flock(reader_.get(), LOCK_UN);
  locked_ = false;
}

int DiskSource::lockOwner() const {
  struct stat status {};
  if (fstat(reader_.get(), &status) != 0) return 0;
  char place[64];
  // Written the way /proc/locks shows it: major 0, minor 6 and inode 345 give 00:06:345.
  std::snprintf(place, sizeof place, "%02x:%02x:%ju", major(status.st_dev), minor(status.st_dev),
                static_cast<std::uintmax_t>(status.st_ino));
  std::ifstream table("/proc/locks");
  for (std::string line; std::getline(table, line);) {
    // 1: FLOCK  ADVISORY  WRITE 1234 00:06:345 0 EOF
    char kind[16], found[64];
    int process = 0;
    // The starred fields are skipped, so 3 means that kind, process and place were all read. The
    // widths leave room for the closing zero.
    if (std::sscanf(line.c_str(), "%*d: %15s %*s %*s %d %63s", kind, &process, found) == 3 &&
        std::string_view(kind) == "FLOCK" && std::string_view(found) == place) {
      return process;
    }
  }
  return 0;
}

}  // namespace vx
