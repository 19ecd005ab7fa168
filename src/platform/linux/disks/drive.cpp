/*
 * Serves sector reads and writes of one open disk on top of its source, and remembers what is
 * asked for often: a window of data, the partition table and the list of volumes. io() checks the
 * range and turns sectors into bytes for read() and write(). Each write drops all three, and
 * forget() does so on request. One mutex guards them together with the buffer; it is not
 * recursive, so the methods that fill the lists let go of it before they read the disk.
 */
#include "platform/linux/disks/drive.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "common/error_codes.h"
#include "platform/linux/disks/disk_access.h"
#include "texts/drive_errors.h"

namespace {

// Also the largest piece copied at once for unaligned memory. The member windowSize_ is something
// else: how many bytes of the buffer are valid as a window now.
constexpr std::size_t windowSize = 128 * 1024;

/// Other programs may write to the disk as well.
constexpr std::chrono::seconds windowLife{1};

}  // namespace

VxDrive::VxDrive(std::uint32_t number, std::unique_ptr<vx::DiskSource> source, const VxDriveInfo& info)
    : number(number), source(std::move(source)), buffer_(windowSize) {
  sectorSize_ = info.sectorSize;
  // Inclusive: 1000 sectors give 999. The disk must have at least one sector, or this wraps
  // around.
  lastSector_ = info.sectorCount - 1;
  geometry_ = Fdisk::AdvancedLocus(static_cast<std::uint8_t>(info.sectorsPerTrack),
                                   static_cast<std::uint8_t>(info.heads - 1), lastSector_);
}

Common::Error VxDrive::io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) {
  if (operation == IoOp::Invalidate || count == 0) return {};
  // Compares without adding first and count, whose sum could overflow. With 999 as the last sector
  // and first = 998, at most 999 - 998 + 1 = 2 sectors are allowed.
  if (first > lastSector_ || count > lastSector_ - first + 1) return failure(EINVAL);
  const std::uint64_t offset = first * sectorSize_;
  const std::size_t size = count * sectorSize_;
  auto* bytes = static_cast<std::byte*>(buffer);
  const bool isWrite = operation == IoOp::Write;
  if (isWrite) writes.enter(*this, first, count);
  const vx::DiskAccess access(source->path());
  const int error = isWrite ? write(offset, bytes, size) : read(offset, bytes, size);
  // Left after a failed write too, so each enter() has its leave().
  if (isWrite) writes.leave();
  return error ? failure(error) : Common::Error();
}

// Takes one of three ways: straight into the caller's memory, out of the window, or piece by piece
// through the buffer when the memory is not aligned as the source needs it.
int VxDrive::read(std::uint64_t offset, std::byte* data, std::size_t size) {
  const std::size_t alignment = source->memoryAlignment();
  const bool isAligned = reinterpret_cast<std::uintptr_t>(data) % alignment == 0;
  // Windows start at multiples of 128 KiB. Offset 200704 gives start 131072 and an end at 262144:
  // a read of 4096 bytes fits, one of 65536 would end at 266240 and does not.
  const std::uint64_t start = offset / windowSize * windowSize;
  const bool fitsWindow = alignment > 1 && offset + size <= start + windowSize;
  // Touches neither the buffer nor anything else under the lock, so large aligned reads need not
  // wait for each other here.
  if (isAligned && !fitsWindow) return source->read(offset, data, size);

  const std::scoped_lock guard(lock_);
  if (fitsWindow && readWindow(start)) {
    std::memcpy(data, buffer_.data() + (offset - start), size);
    return 0;
  }
  // The window could not be read as a whole, but the sectors asked for may still be good.
  if (isAligned) return source->read(offset, data, size);
  // The pieces overwrite the buffer. Were the window still valid, a later read would take them for
  // its data.
  windowSize_ = 0;
  for (std::size_t done = 0; done < size;) {
    const std::size_t piece = std::min(size - done, windowSize);
    if (const int error = source->read(offset + done, buffer_.data(), piece)) return error;
    std::memcpy(data + done, buffer_.data(), piece);
    done += piece;
  }
  return 0;
}

int VxDrive::write(std::uint64_t offset, const std::byte* data, std::size_t size) {
  const std::scoped_lock guard(lock_);
  // Dropped before writing and whatever the result, since a failed write may have changed part of
  // the disk. The lock is held to the end, so no window can be filled halfway through.
  windowSize_ = 0;
  table_.reset();
  volumes_.reset();
  if (reinterpret_cast<std::uintptr_t>(data) % source->memoryAlignment() == 0) return source->write(offset, data, size);
  for (std::size_t done = 0; done < size;) {
    // 300 KiB, for example, go out as 128, 128 and 44.
    const std::size_t piece = std::min(size - done, windowSize);
    std::memcpy(buffer_.data(), data + done, piece);
    if (const int error = source->write(offset + done, buffer_.data(), piece)) return error;
    done += piece;
  }
  return 0;
}

// Needs lock_ held. On false the buffer holds nothing usable, and the caller has to read just its
// own sectors.
bool VxDrive::readWindow(std::uint64_t start) {
  const auto now = std::chrono::steady_clock::now();
  // The age counts from before the window was read, and hits do not extend it, so data is served
  // from here for less than a second.
  if (windowSize_ != 0 && windowStart_ == start && now - windowTime_ < windowLife) return true;
  // Spares each small read near a bad sector another failing attempt at the whole window. Only the
  // latest refused window is remembered.
  if (refusedWindow_ == start) return false;
  const std::uint64_t end = (lastSector_ + 1) * sectorSize_;
  windowStart_ = start;
  windowTime_ = now;
  // The last window ends with the disk: with 2049 sectors of 512 bytes, the one at 1048576 holds
  // only 512 bytes.
  windowSize_ = std::min<std::uint64_t>(windowSize, end - start);
  if (source->read(start, buffer_.data(), windowSize_) == 0) return true;
  windowSize_ = 0;
  refusedWindow_ = start;
  return false;
}

Common::Error VxDrive::sync() {
  const std::scoped_lock guard(lock_);
  const vx::DiskAccess access(source->path());
  const int error = source->sync();
  return error ? failure(error) : Common::Error();
}

int VxDrive::flush() {
  const std::scoped_lock guard(lock_);
  const vx::DiskAccess access(source->path());
  return source->flush();
}

void VxDrive::forget() {
  const std::scoped_lock guard(lock_);
  windowSize_ = 0;
  // Gives a refused window another chance, which write() does not. The value can stand for none
  // because it is no multiple of the window size.
  refusedWindow_ = ~std::uint64_t{0};
  table_.reset();
  volumes_.reset();
}

// Never during a write, which claims the whole device for itself.

int VxDrive::lockPartition(std::uint64_t first) {
  const std::scoped_lock guard(lock_);
  return source->lockPartition(first * sectorSize_);
}

void VxDrive::unlockPartition(std::uint64_t first) {
  const std::scoped_lock guard(lock_);
  source->unlockPartition(first * sectorSize_);
}

int VxDrive::checkUnused(std::uint64_t first, std::uint64_t count) {
  const std::scoped_lock guard(lock_);
  return source->checkUnused(first * sectorSize_, count * sectorSize_);
}

Common::Error VxDrive::table(std::vector<vx::TablePartition>& partitions) {
  {
    const std::scoped_lock guard(lock_);
    if (table_) {
      partitions = *table_;
      return {};
    }
  }
  // Runs without the lock, because reading the table comes back to read(), which takes it. Two
  // threads may thus both read the table; the later result stays. A failure is not remembered.
  if (Common::Error error = vx::readPartitionTable(*this, partitions); error.failed()) return error;
  const std::scoped_lock guard(lock_);
  table_ = partitions;
  return {};
}

std::vector<vx::KernelPartition> VxDrive::volumes() {
  // Not stored, so the volumes are there again as soon as the flag is cleared.
  if (isOffline) return {};
  {
    const std::scoped_lock guard(lock_);
    if (volumes_) return *volumes_;
  }
  std::vector<vx::KernelPartition> found;
  std::vector<vx::TablePartition> partitions;
  // A source without a list of its own gets one from the table, less the extended partitions,
  // which only contain others. If the table cannot be read either, the empty list is kept until a
  // write or forget().
  if (auto volumes = source->volumes()) {
    found = std::move(*volumes);
  } else if (table(partitions).ok()) {
    for (const vx::TablePartition& partition : partitions) {
      if (!partition.isExtended) found.push_back(partition);
    }
  }
  const std::scoped_lock guard(lock_);
  volumes_ = found;
  return found;
}

// Returns a copy, which stays good after the lock is released and the list dropped.
template <class Partition>
static std::optional<Partition> findAt(const std::vector<Partition>& partitions, std::uint64_t first) {
  const auto found = std::ranges::find(partitions, first, &Partition::first);
  return found == partitions.end() ? std::nullopt : std::optional(*found);
}

std::optional<vx::TablePartition> VxDrive::tablePartitionAt(std::uint64_t first) {
  {
    const std::scoped_lock guard(lock_);
    // Searches the stored list in place; going through table() would copy all of it for each
    // question.
    if (table_) return findAt(*table_, first);
  }
  std::vector<vx::TablePartition> partitions;
  return table(partitions).ok() ? findAt(partitions, first) : std::nullopt;
}

std::optional<vx::KernelPartition> VxDrive::volumeAt(std::uint64_t first) {
  if (isOffline) return std::nullopt;
  {
    const std::scoped_lock guard(lock_);
    if (volumes_) return findAt(*volumes_, first);
  }
  return findAt(volumes(), first);
}

std::string VxDrive::partitionPath(std::uint32_t partition) const {
  const std::string& path = source->path();
  if (partition == 0) return path;
  // Without the "p", partition 1 of nvme0n1 would read as nvme0n11.
  const bool endsInDigit = path.back() >= '0' && path.back() <= '9';
  return path + (endsInDigit ? "p" : "") + std::to_string(partition);
}

std::uint64_t VxDrive::nextWritten(std::uint64_t sector) {
  // The source counts in bytes. Data at byte 1049000 lies in sector 2048 of 512 bytes, as the
  // division rounds down. One past the last sector means that nothing more follows.
  return std::min(source->nextData(sector * sectorSize_) / sectorSize_, lastSector_ + 1);
}

Common::Error vx::failure(const std::string& name, int error, Common::Site site) {
  if (error == EBUSY) return failure(name, VxStatus::accessDenied, Text::driveInUse, site);
  return Common::ErrorRecord::createNarrow(Common::ErrorCode::systemStatus, name, site).addErrno(error);
}

Common::Error vx::failure(const std::string& name, std::uint32_t status, TextId text, Common::Site site) {
  Common::Error reason =
      Common::ErrorRecord::createWide(Common::ErrorCode::operatingSystem, catalogueTexts[text], site);
  // The form Windows gives its system errors as an HRESULT: status 5 becomes 0x80070005. In 64
  // bits the number stays positive.
  reason.setField("code", std::int64_t{0x80070000 | status});
  return Common::ErrorRecord::createNarrow(Common::ErrorCode::systemStatus, name, site).setCause(std::move(reason));
}
