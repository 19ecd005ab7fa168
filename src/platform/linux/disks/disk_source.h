// What stands behind a drive: a device of the kernel, or a file that holds a disk's bytes.
#pragma once

#include <cerrno>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/linux/unique_fd.h"

struct VxDriveInfo;

namespace vx {

class FaultPlan;

/// A partition as the kernel numbers it, in sectors of its disk.
struct KernelPartition {
  std::uint32_t number = 0;
  std::uint64_t first = 0, count = 0;

  bool operator==(const KernelPartition&) const = default;
};

/// An open disk. Places and lengths are in bytes, and whole sectors. Each operation answers 0 or an errno.
class DiskSource {
 public:
  virtual ~DiskSource() = default;
  DiskSource(const DiskSource&) = delete;
  DiskSource& operator=(const DiskSource&) = delete;

  const std::string& path() const { return path_; }

  /// Asks anew each time: a disk may have lost its medium, or itself.
  virtual int describe(VxDriveInfo& info) const = 0;

  virtual int read(std::uint64_t offset, std::byte* data, std::size_t size);
  /// Refused where a partition is in use that lockPartition hasn't got.
  virtual int write(std::uint64_t offset, const std::byte* data, std::size_t size);
  /// What was written stands on the disk afterwards.
  virtual int sync();
  /// The same, and nothing keeps the disk open for writing any more.
  int flush();
  /// What the start of memory must be a multiple of.
  virtual std::size_t memoryAlignment() const { return 1; }
  /// The first place from here on that may hold anything but zeros.
  virtual std::uint64_t nextData(std::uint64_t offset) const { return offset; }

  /// Keeps other programs that ask for this lock away from the whole disk. It says nothing about mounts.
  int lock();
  void unlock();
  bool isLocked() const { return locked_; }
  /// The process that holds the lock; 0 when that can't be told.
  int lockOwner() const;

  /// The partitions that can be mounted, and the disk itself as number 0 when it is used as a whole. Nothing for an
  /// image: the kernel knows none of it.
  virtual std::optional<std::vector<KernelPartition>> volumes() const { return std::nullopt; }
  /// Whether a mount, a RAID or the like has the disk itself, not partitions of it.
  virtual bool isHeldAsWhole() { return false; }
  /// Makes the kernel's partitions these ones and leaves alone those that are the same already. EBUSY when one that
  /// would have to go is in use; everything else is done all the same.
  virtual int setPartitions(const std::vector<KernelPartition>&) { return 0; }
  /// Takes the disk out of the system. ENOTSUP where its driver can't.
  virtual int remove() { return ENOTSUP; }

  /// Keeps a partition, told by its first byte, from being mounted, until it is unlocked as often. EBUSY when something
  /// uses it.
  virtual int lockPartition(std::uint64_t) { return 0; }
  virtual void unlockPartition(std::uint64_t) {}
  /// EBUSY where write would be refused.
  virtual int checkUnused(std::uint64_t /*offset*/, std::uint64_t /*size*/) { return 0; }

  /// A number that changes when anybody writes to the partition with this number.
  virtual std::uint64_t writeStamp(std::uint32_t partition) const = 0;

 protected:
  explicit DiskSource(std::string path) : path_(std::move(path)) {}
  int open(int flags);

  UniqueFd reader_;

 private:
  const std::string path_;
  int flags_ = 0;
  UniqueFd writer_;  // only while something is being written: closing it makes udev look at the disk
  bool locked_ = false;
};

/// A whole disk of the kernel's, read and written past its caches.
int openBlockDevice(const std::string& path, std::unique_ptr<DiskSource>& out);

/// The file's bytes through the page cache.
int openDiskImage(const std::string& path, std::uint32_t sectorSize, std::shared_ptr<FaultPlan> faults,
                  std::unique_ptr<DiskSource>& out);

}  // namespace vx
