// An open disk of the library.
#pragma once

#include <atomic>
#include <chrono>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "common/catalogue.h"
#include "fdisk/buffer.h"
#include "fdisk/simple_disk.h"
#include "platform/linux/disks/disk_source.h"
#include "platform/linux/disks/partition_table.h"
#include "platform/linux/disks/write_gate.h"
#include "platform/linux/voltrax.h"

namespace vx {

/// A failure that names a disk or file, with the reason for an errno, or a text of the catalogue, as its cause.
Common::Error failure(const std::string& name, int error, Common::Site site = {});
Common::Error failure(const std::string& name, std::uint32_t status, TextId text, Common::Site site = {});

}  // namespace vx

/// Reads ahead on devices: the recognition of file systems asks for a dozen small pieces of one place.
class VxDrive final : public Fdisk::SimpleDisk, public std::enable_shared_from_this<VxDrive> {
 public:
  VxDrive(std::uint32_t number, std::unique_ptr<vx::DiskSource> source, const VxDriveInfo& info);
  ~VxDrive() override { flush(); }

  [[nodiscard]] Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override;
  [[nodiscard]] Common::Error sync() override;
  std::uint64_t nextWritten(std::uint64_t sector) override;
  /// What was written stands on the disk afterwards. Answers an errno.
  int flush();
  /// What was read before may be old by now.
  void forget();

  // Of partitions, told by their first sector. Those that answer do so with an errno.
  /// Keeps it from being mounted, until each lock is taken back.
  int lockPartition(std::uint64_t first);
  void unlockPartition(std::uint64_t first);
  /// EBUSY where a write would be refused.
  int checkUnused(std::uint64_t first, std::uint64_t count);

  /// The table's partitions, read once until something changes.
  [[nodiscard]] Common::Error table(std::vector<vx::TablePartition>& partitions);
  /// Those that can be mounted, as the kernel has them; of an image, as the table has them. Read once, like the table.
  std::vector<vx::KernelPartition> volumes();
  // The one that begins there. A disk may have thousands, and each is asked for many times.
  std::optional<vx::TablePartition> tablePartitionAt(std::uint64_t first);
  std::optional<vx::KernelPartition> volumeAt(std::uint64_t first);
  /// "/dev/sda1", "/dev/nvme0n1p1"; the disk's own for number 0.
  std::string partitionPath(std::uint32_t partition) const;

  /// A failure with the disk's name and the reason for this errno.
  Common::Error failure(int error, Common::Site site = {}) const { return vx::failure(source->path(), error, site); }

  const std::uint32_t number;
  const std::unique_ptr<vx::DiskSource> source;
  vx::WriteGate writes;
  std::atomic<bool> isOffline = false;  // the system is to show none of its partitions
  Common::WString lockOwner;            // as whom this program has locked it

 private:
  int read(std::uint64_t offset, std::byte* data, std::size_t size);
  int write(std::uint64_t offset, const std::byte* data, std::size_t size);
  bool readWindow(std::uint64_t start);

  std::mutex lock_;              // of what follows
  Fdisk::AlignedBuffer buffer_;  // the window, or a piece on its way to or from unaligned memory
  std::uint64_t windowStart_ = 0;
  std::size_t windowSize_ = 0;                       // 0: nothing was read ahead
  std::uint64_t refusedWindow_ = ~std::uint64_t{0};  // could not be read as a whole
  std::chrono::steady_clock::time_point windowTime_;
  std::optional<std::vector<vx::TablePartition>> table_;
  std::optional<std::vector<vx::KernelPartition>> volumes_;
};
