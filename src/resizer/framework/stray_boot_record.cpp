#include "resizer/framework/stray_boot_record.h"

#include <bit>

#include "fdisk/buffer.h"
#include "fdisk/format/remains.h"
#include "resizer/framework/boot_record.h"

namespace resizer {

namespace {

using boost::endian::little_uint16_buf_t;
using boost::endian::little_uint32_buf_t;
using boost::endian::little_uint64_buf_t;

/// A partition's sectors, as far as they can be read.
class Reader {
 public:
  explicit Reader(const GenericPartitionInfo& partition) : partition_(partition), buffer_(partition.sectorSize) {}

  std::optional<BootRecord> bootRecord(std::uint64_t sector) {
    if (sector >= partition_.size || !read(sector)) return std::nullopt;
    BootRecord record;
    std::memcpy(&record, buffer_.data(), sizeof record);
    return record;
  }

  bool isBehindDisk(std::uint64_t sector) const { return sector > partition_.drive->lastSector() - partition_.start; }

  /// False for a sector outside the partition or the disk. One that can't be read may hold what is looked for.
  template <class T>
  bool startsWith(std::uint64_t sector, const T& bytes) {
    if (sector >= partition_.size || isBehindDisk(sector)) return false;
    return !read(sector) || std::memcmp(buffer_.data(), &bytes, sizeof bytes) == 0;
  }

 private:
  bool read(std::uint64_t sector) {
    return partition_.drive->io(IoOp::Read, partition_.start + sector, buffer_.data(), 1).ok();
  }

  const GenericPartitionInfo& partition_;
  Fdisk::AlignedBuffer buffer_;
};

template <class T>
T field(const BootRecord& record, std::size_t offset) {
  T value;
  std::memcpy(&value, reinterpret_cast<const std::byte*>(&record) + offset, sizeof value);
  return value;
}

bool hasFat(Reader& reader, const BootRecord& boot, std::uint32_t type) {
  const std::uint64_t reserved = field<little_uint16_buf_t>(boot, 14).value(), copies = field<std::uint8_t>(boot, 16);
  const std::uint64_t size = type == FSType::fat32 ? field<little_uint32_buf_t>(boot, 36).value()
                                                   : field<little_uint16_buf_t>(boot, 22).value();
  // The first entry repeats the media byte of the boot record.
  const std::array<std::uint8_t, 2> head = {field<std::uint8_t>(boot, 21), 0xFF};
  for (std::uint64_t copy = 0; copy < std::min<std::uint64_t>(copies, 2); ++copy) {
    if (reader.startsWith(reserved + copy * size, head)) return true;
  }
  return false;
}

/// Whether the record names the place where it lies, as no copy does. Older Windows counts that of a logical partition
/// from its table. A disk's own table in front of it would be that of an image.
bool liesWhereItSays(const GenericPartitionInfo& partition, const BootRecord& boot) {
  const std::uint32_t hidden = boot.hiddenSectors.value();
  if (hidden == static_cast<std::uint32_t>(partition.start)) return true;
  if (hidden == 0 || hidden > partition.start) return false;
  GenericPartitionInfo inFront = partition;
  inFront.start -= hidden;
  const std::optional<BootRecord> sector = Reader(inFront).bootRecord(0);
  if (!sector) return false;
  const auto table = std::bit_cast<Fdisk::Format::MbrSector>(*sector);
  return looksLikeTable(table) && !isBootRecord(table) && !isTableOfDisk(table);
}

bool hasMft(Reader& reader, const GenericPartitionInfo& partition, const BootRecord& boot) {
  for (const std::size_t table : {48, 56}) {  // the MFT and its mirror
    const std::uint64_t sector = field<little_uint64_buf_t>(boot, table).value() * partition.sectorsPerBlock;
    // Windows has it far from the start. Counted from a copy, that of a sound volume can lie there, too.
    if (reader.isBehindDisk(sector) && liesWhereItSays(partition, boot)) return true;
    for (const char* head : {"FILE", "BAAD"}) {
      const std::array<char, 4> magic = {head[0], head[1], head[2], head[3]};
      if (reader.startsWith(sector, magic)) return true;
    }
  }
  return false;
}

bool hasExFat(Reader& reader, const BootRecord& boot, std::uint32_t sectorSize) {
  const std::array<std::uint8_t, 8> head = {0xF8, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};
  const std::uint64_t fat = field<little_uint32_buf_t>(boot, 80).value();
  return reader.startsWith((fat << field<std::uint8_t>(boot, 108)) / sectorSize, head);
}

/// The copy of a ReFS boot record is its volume's last sector. Three pages before the end lies the superblock, which
/// begins with its own number.
bool isBehindRefsSuperblock(const GenericPartitionInfo& partition) {
  constexpr std::uint64_t pageSize = 16384;
  const std::uint64_t distance = 3 * pageSize / partition.sectorSize - 1;
  if (partition.start < distance) return false;
  GenericPartitionInfo pages = partition;
  pages.start -= distance;
  const std::optional<BootRecord> page = Reader(pages).bootRecord(0);
  const std::uint64_t number = partition.fileSystemSize * partition.sectorSize / pageSize - 3;
  return page && field<little_uint64_buf_t>(*page, 0).value() == number;
}

/// Whether the record is itself a copy, by the FAT that it leads to from there. When mtools names a FAT32, it leaves a
/// copy of the copy as far behind that.
bool isCopyWithCopy(const GenericPartitionInfo& partition, const BootRecord& boot, std::uint64_t backup) {
  if (partition.start < backup) return false;
  GenericPartitionInfo volume = partition;
  volume.start -= backup;
  Reader own(partition), reader(volume);
  return !hasFat(own, boot, FSType::fat32) && hasFat(reader, boot, FSType::fat32);
}

}  // namespace

bool isStrayBootRecord(const GenericPartitionInfo& partition) {
  const std::uint32_t type = partition.type;
  if (type == FSType::refs) return isBehindRefsSuperblock(partition);
  const bool isFat = type == FSType::fat16 || type == FSType::fat32;
  if (!isFat && type != FSType::ntfs && type != FSType::exFat) return false;

  Reader reader(partition);
  const std::optional<BootRecord> boot = reader.bootRecord(0);
  if (!boot) return false;
  if (const std::uint64_t backup = boot->backupSector(type)) {
    const std::optional<BootRecord> copy = reader.bootRecord(backup);
    if (copy && copy->system == boot->system && copy->isCopyOf(*boot)) {
      return type == FSType::fat32 && isCopyWithCopy(partition, *boot, backup);
    }
  }
  if (isFat) return !hasFat(reader, *boot, type);
  return type == FSType::ntfs ? !hasMft(reader, partition, *boot) : !hasExFat(reader, *boot, partition.sectorSize);
}

}  // namespace resizer
