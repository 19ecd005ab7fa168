// What happens to a disk over the years, step by step, and a recovery of it without any window.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "app/recovery/undelete_class.h"
#include "support/volume.h"

inline constexpr std::uint64_t MiB = 2048;

/// Commands that make volumes.
namespace Make {
inline const std::string ext4 = "mke2fs -q -t ext4 -b 4096", swap = "mkswap", exFat = "mkfs.exfat";
inline const std::string fat16 = "mkfs.fat -F 16 -s 1", fat32 = "mkfs.fat -F 32 -s 1", ntfs = "mkntfs -q -Q -F";
inline const std::string reiserFs = "mkreiserfs -q -f -f";
inline const std::string btrfs = "mkfs.btrfs -q -f -K -M", f2fs = "mkfs.f2fs -q -f -t 0", bcache = "make-bcache -B";
/// The variables let it make small ones.
inline const std::string xfs = "TEST_DIR=1 TEST_DEV=1 QA_CHECK_FS=1 mkfs.xfs -q -f -K";
inline const std::string luks =
    "echo key | cryptsetup luksFormat -q --pbkdf pbkdf2 --pbkdf-force-iterations 1000 --luks2-keyslots-size 256k";
}  // namespace Make

using Step = std::function<void(DiskImage&)>;

/// What the command doesn't write stays as it was.
Step volume(std::uint64_t first, std::uint64_t count, const std::string& command);
/// $disk stands for the image.
Step shell(const std::string& commands);
/// A script for sfdisk, which wipes nothing.
Step table(const std::string& script);
/// One after the other, by the numbers that they have then.
Step deleted(const std::string& numbers);
Step zeroed(std::uint64_t first, std::uint64_t count);
Step copied(std::uint64_t from, std::uint64_t to, std::uint64_t count);
/// The superblock of a member of a Linux mirror, of version "0.90", "0.90 big-endian", "1.0" or "1.2". mdadm needs a
/// kernel's help for it.
Step raidMember(std::uint64_t first, std::uint64_t count, const std::string& version, int daysUnused = 0);
/// The label of an LVM's physical volume.
Step lvmLabel(std::uint64_t first, std::uint64_t count);
/// What its group had when it was last changed, which began in 2014: half a mirror of so many MiB, behind so many free
/// ones, or a part of a volume with stripes. The group's other disk is full. A pool holds pieces of other volumes.
Step lvmVolume(std::uint64_t first, std::uint64_t freeMiB, std::uint64_t usedMiB, std::uint64_t lastChange = 1400000000,
               bool isPool = false, unsigned stripes = 1);
/// As if a file of the XFS that begins there had been changed and read then, by what its log has.
Step xfsInUse(std::uint64_t first, std::uint64_t lastChange, std::uint64_t lastRead = 0);
/// As if its log had come round since, and told of no file in the first 2 MiB: mounting alone does that in time.
Step xfsLogWentRound(std::uint64_t first);
/// The boot record of an encrypted Windows volume, and the block that tells its length if there is one. birth: in
/// seconds since 1970.
Step bitLocker(std::uint64_t first, std::uint64_t count = 0, std::uint64_t birth = 0);
/// Code in the first sector, which goes on in so many behind it.
Step bootLoader(std::uint64_t sectors);
/// A virtual machine's disk as a plain file lies there.
Step guestDisk(std::uint64_t first, std::uint64_t count, std::vector<Step> steps);

/// Ascending.
std::vector<std::uint64_t> changedSectors(DiskImage& before, DiskImage& after);

/// The engine with one disk, searched until the user has seen enough.
class SearchedDisk : public undelete_class {
 public:
  SearchedDisk(const std::string& path, Method how, std::size_t enoughFinds = 1000);
  ~SearchedDisk() override;

  std::uint64_t disk() const { return disk_; }
  /// Writes what is queued. What failed, or nothing.
  std::string commit();

 private:
  std::uint64_t disk_;
};
