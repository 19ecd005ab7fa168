/*
 * Reads an exFAT volume through its boot sector, FAT and root directory, and can set its dirty
 * flag. ReadSuperblock must come first: it checks the geometry and converts it to disk sectors, on
 * which Chain and its users rest. ReadRootFolder walks the root with a Chain, takes the label, and
 * has countFreeClusters count the bitmap found there. FindFileAt looks up one bit of that bitmap,
 * and reads the root itself if no bitmap is known yet. File times come from the start of the root
 * alone.
 */
#include "resizer/exfat/exfat_processor.h"

#include <bit>
#include <boost/endian/buffers.hpp>
#include <vector>

#include "common/byte_view.h"
#include "fdisk/buffer.h"
#include "resizer/fat/dos_time.h"

namespace resizer {

namespace {

using u16 = boost::endian::little_uint16_buf_t;
using u32 = boost::endian::little_uint32_buf_t;
using u64 = boost::endian::little_uint64_buf_t;

struct BootSector {
  static constexpr std::uint16_t isDirty = 2;  // of the flags, which no checksum covers
  std::uint8_t jump;
  std::array<std::uint8_t, 2> code;
  std::array<char, 8> system;
  std::array<std::byte, 53> zeros;
  u64 partitionStart, volumeLength;  // in sectors, as all that follow
  u32 fatOffset, fatLength, heapOffset;
  u32 clusterCount, rootCluster;
  u32 serialNumber;
  u16 revision, flags;
  std::uint8_t sectorSizeShift, clusterSectorsShift, fatCount, driveNumber, percentUsed;
  std::array<std::byte, 397> rest;
  u16 signature;
};
static_assert(sizeof(BootSector) == 512 && offsetof(BootSector, serialNumber) == 100);

// One layout serves several kinds of entry, so type decides what a field means. A label of eleven
// units takes bytes 2 to 23 and runs on over firstCluster, as text ends at byte 20.
struct DirectoryEntry {
  enum Type : std::uint8_t { end = 0, bitmap = 0x81, label = 0x83 };
  std::uint8_t type;
  std::uint8_t length;  // of a label; for a bitmap the number of its FAT
  std::array<u16, 9> text;
  u32 firstCluster;
  u64 size;
};
static_assert(sizeof(DirectoryEntry) == 32 && offsetof(DirectoryEntry, firstCluster) == 20);

struct FileEntry {
  static constexpr std::uint8_t usualType = 0x85;
  std::uint8_t type, furtherEntries;
  u16 checksum, attributes, reserved;
  u32 creation, modification, access;
  std::uint8_t creationHundredths;
  std::array<std::byte, 11> rest;
};
static_assert(sizeof(FileEntry) == sizeof(DirectoryEntry));

constexpr std::uint32_t firstCluster = 2;
// Numbers start at 2, so the highest is count + 1 = 0xFFFFFFF6, just below the marks for a bad
// cluster and the end of a chain.
constexpr std::uint32_t largestClusterCount = 0xFFFFFFF5;
/// The format allows no larger directory.
constexpr std::uint64_t largestDirectory = 256 << 20;

}  // namespace

/// Follows a file's clusters through the FAT. Whoever walks it sets the bound: a damaged chain may be a ring.
class ExFATProcessor::Chain {
 public:
  Chain(const ExFATProcessor& volume, std::uint32_t cluster)
      : volume_(volume), sector_(volume.sectorSize_), cluster_(cluster) {}

  // False for the end mark, for a free entry's 0 and for numbers past the heap. Ask before
  // sector(), where a number below 2 would wrap around.
  bool isAtCluster() const { return cluster_ >= firstCluster && cluster_ - firstCluster < volume_.blockCount_; }
  std::uint64_t sector() const {
    return volume_.heapStart_ + (cluster_ - firstCluster) * std::uint64_t{volume_.sectorsPerBlock_};
  }

  void advance() {
    // Entries have four bytes. With 512-byte sectors cluster 300 is at byte 1200, which is byte
    // 176 of FAT sector 2. That sector stays loaded for the steps that follow.
    const std::uint64_t place = cluster_ * std::uint64_t{sizeof(u32)}, number = place / volume_.sectorSize_;
    if (number != loaded_) volume_.ReadSectors(volume_.fatStart_ + number, 1, sector_.data());
    loaded_ = number;
    u32 next;
    std::memcpy(&next, sector_.data() + place % volume_.sectorSize_, sizeof next);
    cluster_ = next.value();
  }

 private:
  const ExFATProcessor& volume_;
  Fdisk::AlignedBuffer sector_;
  std::uint64_t loaded_ = ~std::uint64_t{0};
  std::uint32_t cluster_;
};

void ExFATProcessor::ReadSuperblock() {
  const auto boot = readStructure<BootSector>(0);
  if ((boot.jump != 0xE9 && boot.jump != 0xEB) || boot.signature.value() != 0xAA55 ||
      std::string_view(boot.system.data(), boot.system.size()) != "EXFAT   ") {
    throw InvalidFileSystem();
  }
  const std::uint64_t length = boot.volumeLength.value(), clusters = boot.clusterCount.value();
  const std::uint64_t fat = boot.fatOffset.value(), fatLength = boot.fatLength.value(), heap = boot.heapOffset.value();
  const unsigned sectorShift = boot.sectorSizeShift, clusterShift = boot.clusterSectorsShift;
  // The sector shift is checked first because later terms subtract it and shift by it. Both shifts
  // together stay within 25, or 32 MiB per cluster. The FAT must hold four bytes for each cluster
  // and for the two entries before them: 1000 clusters take 4008 bytes, or 8 sectors of 512. heap
  // > length comes before length - heap, which would wrap otherwise. Flag bit 0 picks the second
  // FAT, so it needs two.
  if (sectorShift < 9 || sectorShift > 12 || clusterShift > 25 - sectorShift || fat < 12 || boot.fatCount == 0 ||
      boot.fatCount > 127 || fatLength < ((clusters + firstCluster) * 4 + (1u << sectorShift) - 1) >> sectorShift ||
      heap < fat + fatLength * boot.fatCount || clusters == 0 || clusters > largestClusterCount || heap > length ||
      clusters > (length - heap) >> clusterShift || boot.rootCluster.value() < firstCluster ||
      boot.rootCluster.value() - firstCluster >= clusters || (boot.flags.value() & 1u) >= boot.fatCount) {
    throw InvalidFileSystem();
  }

  // The volume counts in its own sectors. They differ from the disk's when it was copied, or sits behind an adapter.
  const std::uint32_t volumeSectorSize = 1u << sectorShift;
  if (volumeSectorSize < sectorSize_) throw ErrorInSuperblock(ErrorCode::unsupportedFSVersion);
  const std::uint32_t ratio = volumeSectorSize / sectorSize_;
  // Dividing the partition's size avoids multiplying a 64-bit length from the disk, which could
  // overflow.
  if (length > partitionSize_ / ratio) throw ErrorInSuperblock(ErrorCode::invalidPartitionSize);
  volumeLength_ = length * ratio;
  activeFat_ = boot.flags.value() & 1;
  fatStart_ = (fat + activeFat_ * fatLength) * ratio;
  heapStart_ = heap * ratio;
  rootCluster_ = boot.rootCluster.value();
  sectorsPerBlock_ = ratio << clusterShift;
  blockCount_ = clusters;
  fileSystemSize_ = heapStart_ + sectorsPerBlock_ * clusters;
  setVolumeId(boot.serialNumber);
  if (boot.revision.value() != 0x0100) throw ErrorInSuperblock(ErrorCode::unsupportedFSVersion);
}

void ExFATProcessor::ReadControlStructures(CheckLevel level, const GenericPartitionInfo*) {
  ReadRootFolder();
  if (level == CheckLevel::Full) throw UnsupportedFS();  // nobody has looked at the tables and the other folders
}

void ExFATProcessor::ReadRootFolder() {
  const std::uint64_t clusterSize = std::uint64_t{sectorsPerBlock_} * sectorSize_;
  Fdisk::AlignedBuffer sector(sectorSize_);
  std::uint64_t read = 0;
  // The byte limit ends the walk if the chain is a ring. With 4 KiB clusters it allows 65536 of
  // them.
  for (Chain directory(*this, rootCluster_); directory.isAtCluster() && read < largestDirectory; directory.advance()) {
    read += clusterSize;
    for (std::uint32_t i = 0; i < sectorsPerBlock_; ++i) {
      ReadSectors(directory.sector() + i, 1, sector.data());
      for (std::size_t place = 0; place < sectorSize_; place += sizeof(DirectoryEntry)) {
        DirectoryEntry entry;
        std::memcpy(&entry, sector.data() + place, sizeof entry);
        if (entry.type == DirectoryEntry::end) return;
        if (entry.type == DirectoryEntry::label) {
          std::u16string label;
          for (std::size_t c = 0; c < std::min<std::size_t>(entry.length, 11); ++c) {
            u16 unit;
            // Read from the sector, because the last two of eleven units lie beyond entry.text.
            std::memcpy(&unit, sector.data() + place + 2 + 2 * c, sizeof unit);
            label += static_cast<char16_t>(unit.value());
          }
          setLabel(label);
        }
        // A volume with two FATs has a bitmap for each, and the low bit tells which. The one that
        // goes with the active FAT is counted.
        if (entry.type == DirectoryEntry::bitmap && (entry.length & 1u) == activeFat_) {
          bitmapCluster_ = entry.firstCluster.value();
          countFreeClusters(entry.size.value());
        }
      }
    }
  }
}

/// Formatting puts the bitmap's entry among the first.
bool ExFATProcessor::HasRootFolder() const {
  Fdisk::AlignedBuffer sector(sectorSize_);
  ReadSectors(Chain(*this, rootCluster_).sector(), 1, sector.data());
  for (std::size_t place = 0; place < sectorSize_; place += sizeof(DirectoryEntry)) {
    DirectoryEntry entry;
    std::memcpy(&entry, sector.data() + place, sizeof entry);
    // These bytes are reserved in a bitmap's entry. Asking for zeros keeps stray data that has
    // 0x81 in the right place from passing for a root folder.
    const bool hasNoText = std::ranges::all_of(entry.text, [](const u16& unit) { return unit.value() == 0; });
    if (entry.type == DirectoryEntry::bitmap && entry.length <= 1 && hasNoText) return true;
  }
  return false;
}

std::vector<std::byte> ExFATProcessor::readStartOfRoot() const {
  // At most 128 sectors of 512 bytes, and never past the first cluster, since the next may lie
  // elsewhere.
  const std::uint64_t count = std::min<std::uint64_t>(sectorsPerBlock_, (64 << 10) / sectorSize_);
  Fdisk::AlignedBuffer sectors(count * sectorSize_);
  ReadSectors(Chain(*this, rootCluster_).sector(), count, sectors.data());
  return {sectors.data(), sectors.data() + sectors.size()};
}

// Passes visit the byte offset and a copy of each file's entry, up to the end entry. Deleted
// files, and the entries that carry a file's name, have other types and are passed over.
template <class Visit>
static void forEachFile(std::span<const std::byte> folder, Visit visit) {
  for (std::size_t place = 0; place < folder.size(); place += sizeof(FileEntry)) {
    const auto entry = *Common::ByteView(folder).at<FileEntry>(place);
    if (entry.type == DirectoryEntry::end) break;
    if (entry.type == FileEntry::usualType) visit(place, entry);
  }
}

static Fat::DosTime toDosTime(const u32& time) {
  return {static_cast<std::uint16_t>(time.value() >> 16), static_cast<std::uint16_t>(time.value())};
}

std::optional<FileBirths> ExFATProcessor::ReadFileBirths() const {
  FileBirths births;
  // The vector is a temporary that lives until this whole call is over, so the span on it stays
  // valid. Births are keyed by the entry's byte offset in the root.
  forEachFile(readStartOfRoot(), [&](std::size_t place, const FileEntry& entry) {
    Fat::DosTime creation = toDosTime(entry.creation);
    creation.hundredths = entry.creationHundredths;
    births[place] = Fat::fromDosDateTime(creation);
  });
  return births;
}

std::optional<std::uint64_t> ExFATProcessor::ReadLastWrite() const {
  std::uint64_t latest = 0;
  forEachFile(readStartOfRoot(), [&](std::size_t, const FileEntry& entry) {
    for (const u32& time : {entry.creation, entry.modification, entry.access}) {
      latest = std::max(latest, Fat::toTrustedSeconds(toDosTime(time)));
    }
  });
  return latest != 0 ? std::optional(latest) : std::nullopt;
}

bool ExFATProcessor::HasValidChecksums() const {
  constexpr std::size_t coveredSectors = 11;
  // The sum covers eleven of the volume's own sectors and is stored in the next: with 512-byte
  // sectors, at byte 5632.
  std::vector<std::uint8_t> bytes(coveredSectors << readStructure<BootSector>(0).sectorSizeShift);
  readBytes(0, bytes.data(), bytes.size());
  std::uint32_t sum = 0;
  for (std::size_t i = 0; i < bytes.size(); ++i) {
    // Bytes 106, 107 and 112 are left out, as they change while the volume is in use. Before the
    // flags the subtraction wraps to a huge number, so one comparison tests both ends.
    const bool changesInUse = i - offsetof(BootSector, flags) < sizeof(u16) || i == offsetof(BootSector, percentUsed);
    if (!changesInUse) sum = std::rotr(sum, 1) + bytes[i];
  }
  return sum == readStructure<u32>(bytes.size()).value();
}

void ExFATProcessor::MarkUnsound() {
  auto boot = readStructure<BootSector>(0);
  // Keeps the other flags, as bit 0 picks the active FAT.
  boot.flags = boot.flags.value() | BootSector::isDirty;
  writeStructure(0, boot);
}

void ExFATProcessor::countFreeClusters(std::uint64_t bytes) {
  if (bytes < (blockCount_ + 7) / 8) throw CorruptBlockBitmap();
  constexpr std::uint64_t bufferSize = 64 << 10;
  const std::uint64_t clusterSize = std::uint64_t{sectorsPerBlock_} * sectorSize_;
  const std::uint64_t step = std::min(clusterSize, bufferSize);
  Fdisk::AlignedBuffer buffer(step);
  std::uint64_t used = 0, left = blockCount_;
  // left falls with each cluster, so the loop ends even if the chain is a ring.
  for (Chain file(*this, bitmapCluster_); left; file.advance()) {
    if (!file.isAtCluster()) throw CorruptBlockBitmap();
    for (std::uint64_t done = 0; done < clusterSize && left; done += step) {
      ReadSectors(file.sector() + done / sectorSize_, step / sectorSize_, buffer.data());
      // Bits beyond the last cluster are not counted. For 100000 clusters and 4 KiB steps there
      // are three steps of 32768 bits and one of 1696.
      const std::uint64_t bits = std::min(left, 8 * step);
      used += CountSetBits(buffer.bytes(), bits);
      left -= bits;
    }
  }
  freeBlocks_ = blockCount_ - used;
}

std::optional<FilePlace> ExFATProcessor::FindFileAt(std::uint64_t sector) {
  constexpr std::uint64_t bootRegions = 2 * 12;
  if (sector < bootRegions) return FilePlace{.isInTables = true};
  // min keeps a sector before the heap from wrapping, and the next line turns it away. The index
  // counts from 0, as the bitmap's bits do.
  const std::uint64_t cluster = (sector - std::min(sector, heapStart_)) / sectorsPerBlock_;
  if (sector < heapStart_ || cluster >= blockCount_) return FilePlace{};
  // No cluster has the number 0, so it means that no bitmap was found yet. If the root has none,
  // the chain below starts outside the heap and CorruptBlockBitmap follows.
  if (bitmapCluster_ == 0) ReadRootFolder();
  const std::uint64_t place = cluster / 8 / sectorSize_;  // of the sector in the bitmap
  Chain file(*this, bitmapCluster_);
  // Index 110000 is in byte 13750, which is in sector 26 of the bitmap if sectors have 512 bytes.
  // With 8 sectors per cluster that takes 3 steps, then sector 2 there and bit 3504 in it.
  for (std::uint64_t passed = place / sectorsPerBlock_; passed != 0 && file.isAtCluster(); --passed) file.advance();
  if (!file.isAtCluster()) throw CorruptBlockBitmap();
  Fdisk::AlignedBuffer bits(sectorSize_);
  ReadSectors(file.sector() + place % sectorsPerBlock_, 1, bits.data());
  const std::uint64_t bit = cluster % (8 * sectorSize_);
  return FilePlace::ofSector(CountSetBits(bits.bytes(), bit, bit + 1) != 0);
}

void ExFATProcessor::GetPartitionInfo(GenericPartitionInfo& info) const {
  FSProcessor::GetPartitionInfo(info);
  // Zero until ReadSuperblock has accepted the length. Until then the base class's answer stands.
  if (volumeLength_) info.bootSectorSize = volumeLength_;
}

}  // namespace resizer
