#include "resizer/foreign/signatures.h"

#include <blkid/blkid.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <string_view>

#include "fdisk/buffer.h"
#include "fdisk/format/remains.h"

namespace resizer {

namespace {

using Fdisk::Format::MbrEntry;
using Fdisk::Format::MbrSector;

/// Some tables leave the bytes of an MBR alone, and most tools that make an MBR leave theirs: sector 0 tells which is
/// the newer. One whose signature was wiped still has its entries.
bool hasNewerMbr(const MbrSector& sector) {
  const auto isPartition = [](const MbrEntry& e) {
    return e.type != 0 && e.start.value() != 0 && e.count.value() != 0;
  };
  return hasOnlyEntries(sector) &&
         ((sector.isSigned() && sector.diskSignature.value() != 0) || std::ranges::any_of(sector.entries, isPartition));
}

/// BSDs that have a disk to themselves put an entry over the start of it, sector 0 included, for the BIOS.
bool startsDiskOfBsd(const MbrSector& sector) {
  const auto isUsed = [](const MbrEntry& e) { return e.type != 0 && e.count.value() != 0; };
  const auto isOfBsd = [](const MbrEntry& e) {
    return (e.type == 0xA5 || e.type == 0xA6 || e.type == 0xA9) && e.start.value() == 0;
  };
  return std::ranges::count_if(sector.entries, isUsed) == 1 && std::ranges::any_of(sector.entries, isOfBsd);
}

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
    if (isBcachefs() && std::ranges::count(names, "bcachefs") == 0) names.emplace_back("bcachefs");
    return names;
  }

  /// Of a kind that other computers have: "mac", "sun". Empty for an MBR and a GPT.
  std::string foreignTable() const {
    if (isEmpty_) return {};
    if (std::string table = findTableBesideMbr(disk_, first_); !table.empty()) return table;
    const std::unique_ptr<blkid_struct_probe, void (*)(blkid_probe)> probe(blkid_new_probe(), blkid_free_probe);
    if (!probe || blkid_probe_set_device(probe.get(), file_, 0, 0) != 0) throw std::bad_alloc();
    blkid_probe_enable_superblocks(probe.get(), 0);
    blkid_probe_enable_partitions(probe.get(), 1);
    const char* name = nullptr;
    if (blkid_do_probe(probe.get()) != 0 || blkid_probe_lookup_value(probe.get(), "PTTYPE", &name, nullptr) != 0)
      return {};
    const std::string table = name;
    const bool liesBesideMbr = table == "mac" || table == "bsd";
    if (liesBesideMbr && hasNewerMbr(readFirstSector())) return {};
    return table == "dos" || table == "gpt" || table == "PMBR" ? std::string() : table;
  }

 private:
  MbrSector readFirstSector() const {
    MbrSector sector{};
    return pread(file_, &sector, sizeof sector, 0) < 0 ? MbrSector{} : sector;
  }

  /// The library wants to see its keys, too, which lie anywhere in it. On sticks it poses as a FAT32, but for a GUID.
  bool isBitLocker() const {
    std::array<char, 512> bytes{};
    if (pread(file_, bytes.data(), bytes.size(), 0) < 0) return false;
    const std::string_view sector(bytes.data(), bytes.size());
    return sector.substr(3, 8) == "-FVE-FS-" || sector.substr(424, 8) == "\x3B\xD6\x67\x49\x29\x2E\xD8\x4A";
  }

  /// Younger than many versions of the library that are in use.
  bool isBcachefs() const {
    constexpr off_t place = 4096 + 24;
    constexpr std::string_view magic = "\xC6\x85\x73\xF6\x66\xCE\x90\xA9\xD9\x6A\x60\xCF\x80\x3D\xF7\xEF";
    std::array<char, magic.size()> bytes{};
    return pread(file_, bytes.data(), bytes.size(), place) >= 0 &&
           std::string_view(bytes.data(), bytes.size()) == magic;
  }

  Fdisk::SimpleDisk& disk_;
  const std::uint64_t first_, count_;
  const int file_ = memfd_create("excerpt", MFD_CLOEXEC);
  bool isEmpty_ = true;
};

}  // namespace

std::string findTableBesideMbr(Fdisk::SimpleDisk& disk, std::uint64_t first) {
  constexpr std::size_t amigaBlocks = 16;  // the table begins in one of them
  const std::uint64_t unit = disk.sectorSize(), count = std::max<std::uint64_t>(amigaBlocks * 512 / unit, 2);
  Fdisk::AlignedBuffer buffer(count * unit);
  if (first + count - 1 > disk.lastSector() || disk.io(IoOp::Read, first, buffer.data(), count).failed()) return {};
  const std::string_view bytes(reinterpret_cast<const char*>(buffer.data()), count * unit);
  MbrSector mbr;
  std::memcpy(&mbr, bytes.data(), sizeof mbr);

  const auto isBsdLabel = [&](std::size_t place) {
    constexpr std::string_view magic = "\x57\x45\x56\x82";
    constexpr std::size_t second = 132;
    return bytes.substr(place, 4) == magic && bytes.substr(place + second, 4) == magic;
  };
  if (startsDiskOfBsd(mbr) && isBsdLabel(unit)) return "bsd";
  if (hasNewerMbr(mbr)) return {};
  for (std::size_t block = 0; block < amigaBlocks; ++block) {
    if (bytes.substr(block * 512, 4) == "RDSK") return "amiga";
  }
  // Without a BIOS it is in sector 0.
  if (isBsdLabel(64) || isBsdLabel(unit)) return "bsd";
  if (mbr.isSigned() && bytes.substr(4, 4) == "IPL1") return "pc98";
  // The library knows one with partitions.
  return bytes.substr(491, 11) == "PARTEDATARI" ? "atari" : "";
}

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
                                                                       {"ext2", "Ext2"},
                                                                       {"ext3", "Ext3"},
                                                                       {"ext4", "Ext4"},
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
                                                                       {"pc98", "PC-98 partitions"},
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
