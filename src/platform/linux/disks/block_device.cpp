// Disks of the kernel, and the partitions that it knows on them.

#include <fcntl.h>
#include <linux/blkpg.h>
#include <linux/fs.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <filesystem>
#include <map>
#include <mutex>
#include <sstream>

#include "platform/linux/disks/disk_source.h"
#include "platform/linux/disks/sysfs.h"
#include "platform/linux/voltrax.h"

namespace vx {
namespace {

class BlockDevice final : public DiskSource {
 public:
  explicit BlockDevice(const std::string& path) : DiskSource(path) {}

  int open() {
    // A table stays whole when the power goes only if writes reach the medium one after the other.
    if (const int error = DiskSource::open(O_DIRECT | O_DSYNC)) return error;
    struct stat status {};
    if (fstat(reader_.get(), &status) != 0) return errno;
    device_ = status.st_rdev;
    std::error_code failed;
    folder_ = std::filesystem::canonical(
        "/sys/dev/block/" + std::to_string(major(device_)) + ":" + std::to_string(minor(device_)), failed);
    if (failed || std::filesystem::exists(folder_ / "partition")) return ENOTBLK;
    sequence_ = number("diskseq");
    sectorSize_ = static_cast<std::uint32_t>(number("queue/logical_block_size", sysfsSector));
    return 0;
  }

  int describe(VxDriveInfo& info) const override {
    // Another disk may have taken the name meanwhile; this one stays gone.
    if (number("diskseq") != sequence_) return ENODEV;
    info.sectorSize = sectorSize_;
    info.physicalSectorSize = static_cast<std::uint32_t>(number("queue/physical_block_size", sectorSize_));
    info.alignmentOffset = static_cast<std::uint32_t>(number("alignment_offset"));
    info.sectorCount = number("size") * sysfsSector / sectorSize_;
    info.isReadOnly = number("ro") != 0;
    info.isRemovable = number("removable") != 0;
    info.model = model();
    info.identity = identity();
    const std::string place = folder_.string();
    info.bus = place.find("/usb") != std::string::npos         ? VxDriveInfo::usb
               : folder_.filename().string().starts_with("hd") ? VxDriveInfo::ide
                                                               : VxDriveInfo::other;
    return info.sectorCount == 0 ? ENOMEDIUM : 0;
  }

  std::size_t memoryAlignment() const override { return sectorSize_; }

  int write(std::uint64_t offset, const std::byte* data, std::size_t size) override {
    ++ownWrites_;
    std::vector<UniqueFd> claims;
    const int error = claim(offset, size, claims);
    return error ? error : DiskSource::write(offset, data, size);
  }

  std::optional<std::vector<KernelPartition>> volumes() const override {
    const std::vector<SystemPartition> partitions = readPartitions(folder_);
    std::vector<KernelPartition> found;
    if (partitions.empty() && isUsedAsWhole()) found.push_back({0, 0, number("size") * sysfsSector / sectorSize_});
    for (const SystemPartition& partition : partitions) {
      if (!isExtended(partition)) {
        found.push_back({partition.number, partition.first / sectorSize_, partition.size / sectorSize_});
      }
    }
    return found;
  }

  bool isHeldAsWhole() override {
    if (isUsedAsWhole()) return true;
    // Of a file system on several disks, the list of mounts names only one.
    UniqueFd claim;
    const std::scoped_lock guard(lock_);
    return !claims_.contains(0) && readPartitions(folder_).empty() && openClaim(path(), claim) == EBUSY;
  }

  int setPartitions(const std::vector<KernelPartition>& wanted) override {
    int result = 0;
    const auto change = [&](int operation, std::uint32_t number, std::uint64_t first, std::uint64_t size) {
      blkpg_partition partition{};
      partition.pno = static_cast<int>(number);
      partition.start = static_cast<long long>(first);
      partition.length = static_cast<long long>(size);
      blkpg_ioctl_arg argument{operation, 0, sizeof partition, &partition};
      if (ioctl(reader_.get(), BLKPG, &argument) != 0 && result != EBUSY) result = errno;
    };
    const auto sizeOf = [this](const KernelPartition& partition) { return partition.count * sectorSize_; };
    const auto find = [&](const SystemPartition& old) {
      return std::find_if(wanted.begin(), wanted.end(), [&](const KernelPartition& p) {
        return p.number == old.number && p.first * sectorSize_ == old.first;
      });
    };
    // What goes or shrinks makes room for the rest.
    const std::vector<SystemPartition> before = readPartitions(folder_);
    for (const SystemPartition& old : before) {
      const auto now = find(old);
      if (now == wanted.end()) {
        change(BLKPG_DEL_PARTITION, old.number, 0, 0);
      } else if (sizeOf(*now) < old.size) {
        change(BLKPG_RESIZE_PARTITION, old.number, old.first, sizeOf(*now));
      }
    }
    for (const KernelPartition& partition : wanted) {
      const auto old = std::find_if(before.begin(), before.end(), [&](const SystemPartition& p) {
        return p.number == partition.number && p.first == partition.first * sectorSize_;
      });
      if (old == before.end()) {
        change(BLKPG_ADD_PARTITION, partition.number, partition.first * sectorSize_, sizeOf(partition));
      } else if (sizeOf(partition) > old->size) {
        change(BLKPG_RESIZE_PARTITION, partition.number, old->first, sizeOf(partition));
      }
    }
    return result;
  }

  int remove() override {
    const UniqueFd control(::open((folder_ / "device/delete").c_str(), O_WRONLY | O_CLOEXEC));
    if (!control.isOpen()) return errno == ENOENT ? ENOTSUP : errno;
    return ::write(control.get(), "1", 1) == 1 ? 0 : errno;
  }

  int lockPartition(std::uint64_t first) override {
    const std::scoped_lock guard(lock_);
    const auto known = claims_.find(first);
    if (known != claims_.end()) {
      ++known->second.locks;
      return 0;
    }
    Claim claim;
    const std::string node = nodeAt(first);
    if (node.empty()) return ENXIO;
    if (const int error = openClaim(node, claim.device)) return error;
    // What others wrote through the partition's own cache is to be on the disk before it is read there.
    ioctl(claim.device.get(), BLKFLSBUF, 0);
    claims_[first] = std::move(claim);
    return 0;
  }

  void unlockPartition(std::uint64_t first) override {
    const std::scoped_lock guard(lock_);
    const auto found = claims_.find(first);
    if (found == claims_.end() || --found->second.locks != 0) return;
    ioctl(found->second.device.get(), BLKFLSBUF, 0);  // what the cache holds is older than what was written past it
    claims_.erase(found);
  }

  int checkUnused(std::uint64_t offset, std::uint64_t size) override {
    std::vector<UniqueFd> claims;
    return claim(offset, size, claims);
  }

  std::uint64_t writeStamp(std::uint32_t partition) const override {
    std::filesystem::path folder = folder_;
    for (const SystemPartition& known : readPartitions(folder_)) {
      if (known.number == partition) folder /= known.name;
    }
    std::istringstream fields(readSmallFile(folder / "stat").value_or(""));
    std::uint64_t sectors = 0;
    for (int i = 0; i < 7; ++i) fields >> sectors;  // the seventh counts those written through the partition
    return sectors + ownWrites_;
  }

 private:
  /// Of an extended partition the kernel shows no more than the room for a boot loader.
  bool isExtended(const SystemPartition& partition) const {
    return partition.size <= std::max<std::uint64_t>(1024, sectorSize_);
  }

  std::uint64_t number(const char* name, std::uint64_t fallback = 0) const {
    return readNumber(folder_ / name, fallback);
  }

  /// The first of these files that says anything.
  std::string firstOf(std::initializer_list<const char*> names) const {
    for (const char* name : names) {
      const auto text = readSmallFile(folder_ / name);
      if (text && !text->empty()) return *text;
    }
    return {};
  }

  std::string model() const { return firstOf({"device/model", "device/name", "loop/backing_file"}); }

  std::uint64_t identity() const {
    const std::string text = firstOf({"wwid", "device/wwid", "serial", "device/serial", "loop/backing_file"});
    return text.empty() ? 0 : std::hash<std::string>()(text);
  }

  /// The node of the partition that begins there, or of the disk itself when it has none.
  std::string nodeAt(std::uint64_t first) const {
    const std::vector<SystemPartition> partitions = readPartitions(folder_);
    for (const SystemPartition& partition : partitions) {
      if (partition.first == first && !isExtended(partition)) return devicePath(partition.name);
    }
    return partitions.empty() && first == 0 ? path() : std::string();
  }

  /// Only one program at a time gets a device this way, and a mount, swap, RAID or LVM counts as one.
  static int openClaim(const std::string& node, UniqueFd& claim) {
    claim.reset(::open(node.c_str(), O_RDONLY | O_EXCL | O_CLOEXEC | O_NONBLOCK));
    return claim.isOpen() ? 0 : errno;
  }

  /// Holds what is about to be written, so that nobody mounts it meanwhile. EBUSY when somebody has.
  int claim(std::uint64_t offset, std::size_t size, std::vector<UniqueFd>& claims) {
    UniqueFd claim;
    if (openClaim(path(), claim) == 0) {
      claims.push_back(std::move(claim));
      return 0;
    }
    // Something on this disk is in use, maybe only by a lock of ours.
    const std::scoped_lock guard(lock_);
    const std::vector<SystemPartition> partitions = readPartitions(folder_);
    if (partitions.empty() && !claims_.contains(0)) return EBUSY;
    if (!partitions.empty() && isUsedAsWhole()) return EBUSY;
    for (const SystemPartition& partition : partitions) {
      if (partition.first >= offset + size || partition.first + partition.size <= offset) continue;
      if (isExtended(partition) || claims_.contains(partition.first)) continue;
      if (const int error = openClaim(devicePath(partition.name), claim)) return error;
      claims.push_back(std::move(claim));
    }
    return 0;
  }

  bool isUsedAsWhole() const {
    std::error_code ignored;
    return !std::filesystem::is_empty(folder_ / "holders", ignored) || isSwappedOn(device_) ||
           !mountPointsOf(device_, readMounts()).empty();
  }

  struct Claim {
    UniqueFd device;
    int locks = 1;
  };

  std::filesystem::path folder_;  // in /sys
  std::uint64_t device_ = 0, sequence_ = 0;
  std::uint32_t sectorSize_ = sysfsSector;
  std::atomic<std::uint64_t> ownWrites_ = 0;
  std::mutex lock_;
  std::map<std::uint64_t, Claim> claims_;  // of locked partitions, by their first byte
};

}  // namespace

int openBlockDevice(const std::string& path, std::unique_ptr<DiskSource>& out) {
  auto device = std::make_unique<BlockDevice>(path);
  const int error = device->open();
  if (error == 0) out = std::move(device);
  return error;
}

}  // namespace vx
