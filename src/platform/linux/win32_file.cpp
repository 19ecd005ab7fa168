/*
 * Puts the file interface on top of a descriptor and a position kept in the object. Reads and
 * writes share transfer, which hands the position to pread or pwrite and moves it on, so the
 * kernel's own file offset plays no part. Once an error is set, reading, writing, flushing and
 * resizing return without touching the file. Through control a caller learns which device holds
 * the file, or which sectors lie at the position.
 */
#include "platform/linux/win32_file.h"

#include <linux/fiemap.h>
#include <linux/fs.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <cerrno>
#include <limits>

#include "common/error_codes.h"
#include "common/rounding.h"
#include "platform/linux/disks/sysfs.h"

namespace ErrorCode = Common::ErrorCode;

// The errno is translated twice, to a Windows error and then to a file error, and is itself kept
// in the record.
Common::Error hostFileError(int number, std::uint32_t fallback, Common::Site site) {
  const std::uint32_t code = Common::win32ToFileError(Common::errnoToWin32(number), fallback);
  return Common::ErrorRecord::create(code, site).addErrno(number);
}

template <class Call>
void win32_file::transfer(std::size_t& done, std::uint32_t failure, Call call) {
  // Cleared first, so that a skipped or failed call reports no bytes.
  done = 0;
  if (hasError()) return;
  ssize_t count;
  // A signal may interrupt the call before anything was moved, and then it is simply repeated.
  do {
    count = call(static_cast<off_t>(position_));
  } while (count < 0 && errno == EINTR);
  if (count < 0) return setError(hostFileError(errno, failure));
  // May be less than was asked for. If 50 of 80 bytes arrive at position 100, done is 50 and the
  // position becomes 150.
  done = static_cast<std::size_t>(count);
  position_ += done;
}

void win32_file::read(void* buffer, std::size_t size, std::size_t& done) {
  transfer(done, ErrorCode::fileReadFailed, [&](off_t from) { return pread(descriptor_.get(), buffer, size, from); });
}

void win32_file::write(const void* buffer, std::size_t size, std::size_t& done) {
  transfer(done, ErrorCode::fileWriteFailed, [&](off_t to) { return pwrite(descriptor_.get(), buffer, size, to); });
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
  // off_t is signed, so a larger size would turn negative in the cast below.
  if (size > std::numeric_limits<off_t>::max()) return setError(Common::ErrorRecord::create(ErrorCode::filePosition));
  if (ftruncate(descriptor_.get(), static_cast<off_t>(size)) != 0) {
    setError(hostFileError(errno, ErrorCode::fileWriteFailed));
  }
}

std::uint64_t win32_file::seek(std::uint64_t position) {
  if (position > std::numeric_limits<off_t>::max()) {
    // The position stays where it was.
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

Common::Error locateDevice(const UniqueFd& file, HolderRequest& request) {
  struct stat status {};
  if (fstat(file.get(), &status) != 0) return hostFileError(errno, ErrorCode::fileReadFailed);
  request.location[0] = major(status.st_dev);
  request.location[1] = minor(status.st_dev);
  return {};
}

/// 0 where no disk holds the file: what its file system calls places then are no sectors of a volume.
static std::uint64_t sectorSizeUnder(const UniqueFd& file) {
  HolderRequest device;
  if (locateDevice(file, device).failed()) return 0;
  const std::string folder =
      "/sys/dev/block/" + std::to_string(device.location[0]) + ":" + std::to_string(device.location[1]);
  // A partition's folder has no queue of its own; its disk's folder, one level up, has it.
  return vx::readNumber(folder + "/queue/logical_block_size", vx::readNumber(folder + "/../queue/logical_block_size"));
}

Common::Error win32_file::mapPosition(FileSectorsRequest& request) const {
  const std::uint64_t sectorSize = sectorSizeUnder(descriptor_);
  if (sectorSize == 0) return Common::ErrorRecord::create(ErrorCode::fileNotSupported);
  // The kernel's structure ends in an array of open length, so room for one extent is added behind
  // it.
  alignas(fiemap) std::byte memory[sizeof(fiemap) + sizeof(fiemap_extent)] = {};
  auto* map = reinterpret_cast<fiemap*>(memory);
  map->fm_start = position_;
  map->fm_length = FIEMAP_MAX_OFFSET - position_;
  map->fm_flags = FIEMAP_FLAG_SYNC;  // data that is still in memory has no place yet
  map->fm_extent_count = 1;
  if (ioctl(descriptor_.get(), FS_IOC_FIEMAP, map) != 0) return hostFileError(errno, ErrorCode::fileReadFailed);

  // Boot code reads these sectors as they are: a hole, or data that is packed or lies inside metadata, has none.
  const fiemap_extent& extent = map->fm_extents[0];
  constexpr std::uint32_t harmless = FIEMAP_EXTENT_LAST | FIEMAP_EXTENT_MERGED | FIEMAP_EXTENT_SHARED;
  // Refused are a hole at the position, extents with other flags than the three above, and a
  // position that isn't on a sector border.
  if (map->fm_mapped_extents == 0 || extent.fe_logical > position_ || extent.fe_flags & ~harmless ||
      position_ % sectorSize) {
    return Common::ErrorRecord::create(ErrorCode::fileEnd);
  }
  // For position 8192 in an extent at 4096, with 16384 bytes from 1048576 on the device and
  // sectors of 512, 4096 bytes are skipped. The sector is 2056 and the count 24.
  const std::uint64_t skipped = position_ - extent.fe_logical;
  request.sector = (extent.fe_physical + skipped) / sectorSize;
  request.count = Common::divideUp(extent.fe_length - skipped, sectorSize);
  request.flag = false;
  return {};
}

void win32_file::control(ControlRequest& request) {
  if (hasError()) return;
  if (auto* holder = requestAs<HolderRequest>(request)) {
    setError(locateDevice(descriptor_, *holder));
  } else if (auto* sectors = requestAs<FileSectorsRequest>(request)) {
    // At or behind the file's end there is nothing to map, so the file system isn't asked.
    setError(position_ < getSize() ? mapPosition(*sectors) : Common::ErrorRecord::create(ErrorCode::fileEnd));
  } else {
    file_object::control(request);
  }
}
