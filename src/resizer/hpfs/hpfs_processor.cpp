/*
 * Recognises an HPFS volume and takes its size, bad sector count, volume id and label from three
 * sectors: the boot sector, the superblock and the spare block. A mismatch in signatures, sizes or
 * the directory band ends in InvalidFileSystem before the block count, id or label is set.
 */
#include "resizer/hpfs/hpfs_processor.h"

#include <boost/endian/buffers.hpp>

namespace resizer {

namespace {

using u16 = boost::endian::little_uint16_buf_t;
using u32 = boost::endian::little_uint32_buf_t;
using u64 = boost::endian::little_uint64_buf_t;

/// The only sector size that the format knows.
constexpr std::uint32_t hpfsSector = 512;

struct BootSector {
  std::array<std::byte, 19> code;
  u16 shortSectorCount;
  std::array<std::byte, 11> layout;
  u32 sectorCount;  // when the short one is 0
  std::array<std::byte, 3> drive;
  u32 volumeId;
  std::array<char, 11> label;
  std::array<char, 8> system;
  std::array<std::byte, 448> rest;
  u16 signature;
};
// The structure is laid directly over the sector, so a changed field length would shift those
// behind it. The buffer types have no alignment, which lets the id stand at the odd offset 39.
static_assert(sizeof(BootSector) == 512 && offsetof(BootSector, volumeId) == 39);

struct SuperBlock {
  static constexpr std::uint64_t sector = 16, validMagic = 0xFA53E9C5F995E849;

  u64 magic;
  u32 version, rootNode;
  u32 sectorCount, badSectors;
  std::array<std::byte, 24> lists;
  u32 bandLength, bandFirst, bandLast;  // the band of sectors that holds directories
};
static_assert(offsetof(SuperBlock, bandLength) == 48);

struct SpareBlock {
  static constexpr std::uint64_t sector = 17, validMagic = 0xFA5229C5F9911849;

  u64 magic;
};

}  // namespace

void HPFSProcessor::ReadSuperblock() {
  // Sector 17 is the last one read here, so at least 18 sectors are needed.
  constexpr std::uint64_t smallest = SpareBlock::sector + 1;
  if (sectorSize_ != hpfsSector || partitionSize_ < smallest) throw InvalidFileSystem();
  const auto boot = readStructure<BootSector>(0);
  if (boot.signature.value() != 0xAA55 || std::string_view(boot.system.data(), boot.system.size()) != "HPFS    ") {
    throw InvalidFileSystem();
  }
  // The 16-bit count holds for small volumes. Where it is 0, the 32-bit one counts.
  fileSystemSize_ = boot.shortSectorCount.value() ? boot.shortSectorCount.value() : boot.sectorCount.value();

  const auto super = readStructure<SuperBlock>(SuperBlock::sector * hpfsSector);
  const auto spare = readStructure<SpareBlock>(SpareBlock::sector * hpfsSector);
  // Widened to 64 bits, so that the sum for the band can't wrap. A band from sector 100 with
  // length 50 must end at 149: both sides give 150.
  const std::uint64_t sectors = super.sectorCount.value(), first = super.bandFirst.value();
  if (super.magic.value() != SuperBlock::validMagic || spare.magic.value() != SpareBlock::validMagic ||
      sectors < smallest || sectors > fileSystemSize_ ||
      first + super.bandLength.value() != std::uint64_t{super.bandLast.value()} + 1) {
    throw InvalidFileSystem();
  }
  blockCount_ = sectors;
  // A count beyond the volume's size is cut down to it instead of refused.
  badBlocks_ = std::min<std::uint64_t>(super.badSectors.value(), sectors);
  setVolumeId(boot.volumeId);
  setLabelFromOem({boot.label.data(), boot.label.size()});
  checkFileSystemFits();
}

}  // namespace resizer
