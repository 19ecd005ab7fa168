#include "resizer/foreign/signatures.h"

#include <blkid/blkid.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <string_view>

#include "fdisk/buffer.h"

namespace resizer {

namespace {

/// The library reads only from files. This one, in memory, has the length of a volume and the bytes near its ends: the
/// disk itself is read in one way only, which knows of damage and can be watched.
class Excerpt {
 public:
  Excerpt(Fdisk::SimpleDisk& disk, std::uint64_t first, std::uint64_t count)
      : disk_(disk), first_(first), count_(count) {
    if (file_ >= 0 && ftruncate(file_, static_cast<off_t>(count * disk.sectorSize())) == 0) return;
    if (file_ >= 0) close(file_);
    throw std::bad_alloc();
  }
  ~Excerpt() { close(file_); }
  Excerpt(const Excerpt&) = delete;
  Excerpt& operator=(const Excerpt&) = delete;

  /// In sectors of the volume. Reads of damaged places are slow, so none is tried twice.
  void add(std::uint64_t from, std::uint64_t to) {
    to = std::min(to, count_);
    if (from >= to) return;
    const std::size_t size = (to - from) * disk_.sectorSize();
    Fdisk::AlignedBuffer bytes(size);
    if (disk_.io(IoOp::Read, first_ + from, bytes.data(), to - from).failed()) return;
    if (bytes.data()[0] == std::byte{0} && std::memcmp(bytes.data(), bytes.data() + 1, size - 1) == 0) return;
    const auto place = static_cast<off_t>(from * disk_.sectorSize());
    if (pwrite(file_, bytes.data(), size, place) != static_cast<ssize_t>(size)) throw std::bad_alloc();
    isEmpty_ = false;
  }

  std::vector<std::string> signatures() const {
    std::vector<std::string> names;
    if (isEmpty_) return names;
    const std::unique_ptr<blkid_struct_probe, void (*)(blkid_probe)> probe(blkid_new_probe(), blkid_free_probe);
    if (!probe || blkid_probe_set_device(probe.get(), file_, 0, 0) != 0) throw std::bad_alloc();
    // A volume with a wrong checksum may still be mended.
    blkid_probe_set_superblocks_flags(probe.get(), BLKID_SUBLKS_TYPE | BLKID_SUBLKS_BADCSUM);
    while (blkid_do_probe(probe.get()) == 0) {
      const char* name = nullptr;
      if (blkid_probe_lookup_value(probe.get(), "TYPE", &name, nullptr) == 0) names.emplace_back(name);
    }
    if (isBitLocker()) names.emplace_back("BitLocker");
    return names;
  }

  /// Of a kind that other computers have: "mac", "sun". Empty for an MBR and a GPT.
  std::string foreignTable() const {
    if (isEmpty_) return {};
    if (isAmigaDisk()) return "amiga";
    const std::unique_ptr<blkid_struct_probe, void (*)(blkid_probe)> probe(blkid_new_probe(), blkid_free_probe);
    if (!probe || blkid_probe_set_device(probe.get(), file_, 0, 0) != 0) throw std::bad_alloc();
    blkid_probe_enable_superblocks(probe.get(), 0);
    blkid_probe_enable_partitions(probe.get(), 1);
    const char* name = nullptr;
    if (blkid_do_probe(probe.get()) != 0 || blkid_probe_lookup_value(probe.get(), "PTTYPE", &name, nullptr) != 0)
      return {};
    const std::string table = name;
    return table == "dos" || table == "gpt" || table == "PMBR" ? std::string() : table;
  }

 private:
  /// The library doesn't know this table. It begins in one of the first 16 blocks.
  bool isAmigaDisk() const {
    std::array<char, 16 * 512> bytes{};
    if (pread(file_, bytes.data(), bytes.size(), 0) < 0) return false;
    for (std::size_t place = 0; place < bytes.size(); place += 512) {
      if (std::string_view(&bytes[place], 4) == "RDSK") return true;
    }
    return false;
  }

  /// The library wants to see its keys, too, which lie anywhere in it. On sticks it poses as a FAT32, but for a GUID.
  bool isBitLocker() const {
    std::array<char, 512> bytes{};
    if (pread(file_, bytes.data(), bytes.size(), 0) < 0) return false;
    const std::string_view sector(bytes.data(), bytes.size());
    return sector.substr(3, 8) == "-FVE-FS-" || sector.substr(424, 8) == "\x3B\xD6\x67\x49\x29\x2E\xD8\x4A";
  }

  Fdisk::SimpleDisk& disk_;
  const std::uint64_t first_, count_;
  const int file_ = memfd_create("excerpt", MFD_CLOEXEC);
  bool isEmpty_ = true;
};

}  // namespace

std::vector<std::string> findSignatures(Fdisk::SimpleDisk& disk, std::uint64_t first, std::uint64_t count,
                                        LookAt where) {
  // Most stand in the first few KiB, which a damaged place farther on must not hide.
  const std::uint64_t near = (72 << 10) / disk.sectorSize(), far = (1032 << 10) / disk.sectorSize();
  const std::uint64_t end = (2 << 20) / disk.sectorSize();
  Excerpt excerpt(disk, first, count);
  excerpt.add(0, near);
  if (where != LookAt::head) excerpt.add(near, far);
  if (where == LookAt::startAndEnd) excerpt.add(std::max(far, count - std::min(count, end)), count);
  std::vector<std::string> names = excerpt.signatures();
  if (where == LookAt::head || !names.empty()) return names;
  if (std::string table = excerpt.foreignTable(); !table.empty()) names.push_back(std::move(table));
  return names;
}

std::string foreignKindOf(const std::string& signature) {
  static constexpr std::string_view own[] = {"ext2",  "ext3", "ext4",        "ext4dev",   "vfat",
                                             "exfat", "ntfs", "swap",        "swsuspend", "reiserfs",
                                             "hpfs",  "ReFS", "LVM2_member", "oracleasm"};
  return std::ranges::count(own, signature) ? std::string() : kindOf(signature);
}

std::string kindOf(const std::string& signature) {
  static constexpr std::pair<std::string_view, const char*> kinds[] = {{"crypto_LUKS", "LUKS"},
                                                                       {"linux_raid_member", "Linux RAID"},
                                                                       {"xfs", "XFS"},
                                                                       {"btrfs", "Btrfs"},
                                                                       {"f2fs", "F2FS"},
                                                                       {"zfs_member", "ZFS"},
                                                                       {"hfsplus", "HFS+"},
                                                                       {"apfs", "APFS"},
                                                                       {"jfs", "JFS"},
                                                                       {"udf", "UDF"},
                                                                       {"ufs", "UFS"},
                                                                       {"iso9660", "ISO 9660"},
                                                                       {"vfat", "FAT"},
                                                                       {"exfat", "exFAT"},
                                                                       {"ntfs", "NTFS"},
                                                                       {"LVM2_member", "LVM"},
                                                                       {"mac", "Mac partitions"},
                                                                       {"sun", "Sun partitions"},
                                                                       {"sgi", "SGI partitions"},
                                                                       {"bsd", "BSD partitions"},
                                                                       {"amiga", "Amiga partitions"},
                                                                       {"atari", "Atari partitions"},
                                                                       {"aix", "AIX partitions"}};
  for (const auto& [name, kind] : kinds) {
    if (name == signature) return kind;
  }
  return signature.ends_with("_raid_member") ? "RAID" : signature;
}

std::string foreignKindOf(Fdisk::SimpleDisk& disk, std::uint64_t first, std::uint64_t count, LookAt where) {
  for (const std::string& signature : findSignatures(disk, first, count, where)) {
    if (std::string kind = foreignKindOf(signature); !kind.empty()) return kind;
  }
  return {};
}

}  // namespace resizer
