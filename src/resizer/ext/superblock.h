// The superblock of ext2, ext3 and ext4, and what its feature bits mean.
#pragma once

#include <array>
#include <boost/endian/buffers.hpp>
#include <cstddef>
#include <cstdint>

namespace resizer::Ext {

/// 1,024 bytes into the volume. Copies in other block groups differ in groupNumber.
struct Superblock {
  using u16 = boost::endian::little_uint16_buf_t;
  using u32 = boost::endian::little_uint32_buf_t;

  static constexpr std::uint64_t place = 1024;
  static constexpr std::uint16_t validMagic = 0xEF53;
  static constexpr std::uint16_t hasErrors = 2;  // in state: a check is due

  u32 inodeCount;
  u32 blockCountLow, reservedBlocksLow, freeBlocksLow;
  u32 freeInodes;
  u32 firstDataBlock;
  u32 blockSizeShift;  // block size = 1,024 << this
  u32 clusterSizeShift;
  u32 blocksPerGroup, clustersPerGroup, inodesPerGroup;
  u32 mountTime, writeTime;
  u16 mountCount, maximumMountCount;
  u16 magic;
  u16 state;
  u16 errorBehaviour;
  u16 minorRevision;
  u32 lastCheck, checkInterval;
  u32 creatorSystem;
  u32 revision;
  u16 ownerForReserved, groupForReserved;
  u32 firstInode;  // revision 1 and later, as all that follows
  u16 inodeSize;
  u16 groupNumber;  // 0 in the volume's own superblock
  u32 compatibleFeatures, incompatibleFeatures, readOnlyFeatures;
  std::array<std::uint8_t, 16> volumeId;
  std::array<char, 16> label;  // UTF-8
  std::array<char, 64> lastMounted;
  u32 compressionAlgorithms;
  std::uint8_t preallocatedBlocks, preallocatedDirectoryBlocks;
  u16 reservedDescriptorBlocks;
  std::array<std::uint8_t, 16> journalId;
  u32 journalInode, journalDevice;
  u32 orphans;
  std::array<u32, 4> hashSeed;
  std::uint8_t hashVersion, journalBackupType;
  u16 descriptorSize;  // with the 64-bit feature
  u32 mountOptions;
  u32 firstMetaGroup;
  u32 creationTime;
  std::array<u32, 17> journalBackup;
  u32 blockCountHigh, reservedBlocksHigh, freeBlocksHigh;  // with the 64-bit feature
  std::array<std::uint8_t, 24> unused1;
  std::uint8_t flexibleGroupShift;
  std::array<std::uint8_t, 647> unused2;
  u32 checksum;  // CRC-32C of all before it, with the checksum feature
};
static_assert(sizeof(Superblock) == 1024);
static_assert(offsetof(Superblock, groupNumber) == 90 && offsetof(Superblock, journalInode) == 224);
static_assert(offsetof(Superblock, blockCountHigh) == 336 && offsetof(Superblock, flexibleGroupShift) == 372);

enum CompatibleFeature : std::uint32_t { Journal = 0x4 };
enum IncompatibleFeature : std::uint32_t {
  FileTypes = 0x2,
  NeedsRecovery = 0x4,
  MetaGroups = 0x10,
  SixtyFourBit = 0x80,
  FlexibleGroups = 0x200
};
enum ReadOnlyFeature : std::uint32_t {
  SparseSuperblocks = 0x1,
  LargeFiles = 0x2,
  BigAllocation = 0x200,
  Checksums = 0x400
};

/// What recognition understands: everything that leaves the superblock's numbers as they are. The rest is a version of
/// the future, or one that never got beyond experiments.
inline constexpr std::uint32_t knownIncompatible = 0x3F7D6;
inline constexpr std::uint32_t knownReadOnly = 0x1FFFB;
inline constexpr std::uint32_t unknownCompatible = 0x2;

}  // namespace resizer::Ext
