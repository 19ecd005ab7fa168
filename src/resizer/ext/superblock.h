// The superblock of ext2, ext3 and ext4, and what its feature bits mean.
#pragma once

#include <array>
#include <boost/endian/buffers.hpp>
#include <cstddef>
#include <cstdint>

namespace resizer::Ext {

using u16 = boost::endian::little_uint16_buf_t;
using u32 = boost::endian::little_uint32_buf_t;

enum CompatibleFeature : std::uint32_t {
  DirectoryPreallocation = 0x1,
  Journal = 0x4,
  ExtendedAttributes = 0x8,
  ResizeInode = 0x10,
  DirectoryIndex = 0x20,
  TwoSpareSuperblocks = 0x200
};
enum IncompatibleFeature : std::uint32_t {
  FileTypes = 0x2,
  NeedsRecovery = 0x4,
  MetaGroups = 0x10,
  Extents = 0x40,
  SixtyFourBit = 0x80,
  MountProtection = 0x100,
  FlexibleGroups = 0x200,
  ChecksumSeed = 0x2000
};
enum ReadOnlyFeature : std::uint32_t {
  SparseSuperblocks = 0x1,
  LargeFiles = 0x2,
  HugeFiles = 0x8,
  GroupChecksums = 0x10,
  ManySubdirectories = 0x20,
  ExtraInodeSize = 0x40,
  BigAllocation = 0x200,
  Checksums = 0x400,
  OrphansPresent = 0x10000
};

/// 1,024 bytes into the volume. Copies in other block groups differ in groupNumber.
struct Superblock {
  static constexpr std::uint64_t place = 1024;
  static constexpr std::uint16_t validMagic = 0xEF53;
  static constexpr std::uint16_t isClean = 1, hasErrors = 2;        // in state; a check is due unless it is just clean
  static constexpr std::uint32_t signedHash = 1, unsignedHash = 2;  // in flags: the char of the machine that made it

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
  u16 smallestExtraInodeSize, wantedExtraInodeSize;
  u32 flags;
  u16 raidStride;
  u16 protectionInterval;  // with MountProtection, as the next two
  u32 protectionBlockLow, protectionBlockHigh;
  u32 raidStripeWidth;
  std::uint8_t flexibleGroupShift;
  std::array<std::uint8_t, 211> unused2;
  u32 overheadBlocks;
  std::array<u32, 2> spareGroups;  // with two spare superblocks; 0: none
  std::array<std::uint8_t, 424> unused3;
  u32 checksum;  // CRC-32C of all before it, with the checksum feature

  bool has(CompatibleFeature feature) const { return compatibleFeatures.value() & feature; }
  bool has(IncompatibleFeature feature) const { return incompatibleFeatures.value() & feature; }
  bool has(ReadOnlyFeature feature) const { return readOnlyFeatures.value() & feature; }
  void set(CompatibleFeature feature) { compatibleFeatures = compatibleFeatures.value() | feature; }
  void set(IncompatibleFeature feature) { incompatibleFeatures = incompatibleFeatures.value() | feature; }
  void clear(IncompatibleFeature feature) { incompatibleFeatures = incompatibleFeatures.value() & ~feature; }

  std::uint64_t blockCount() const { return join(blockCountLow, blockCountHigh); }
  std::uint64_t reservedBlocks() const { return join(reservedBlocksLow, reservedBlocksHigh); }
  std::uint64_t freeBlocks() const { return join(freeBlocksLow, freeBlocksHigh); }
  void setBlockCount(std::uint64_t blocks) { split(blocks, blockCountLow, blockCountHigh); }
  void setReservedBlocks(std::uint64_t blocks) { split(blocks, reservedBlocksLow, reservedBlocksHigh); }
  void setFreeBlocks(std::uint64_t blocks) { split(blocks, freeBlocksLow, freeBlocksHigh); }
  void split(std::uint64_t value, u32& low, u32& high) const {
    low = static_cast<std::uint32_t>(value);
    if (has(SixtyFourBit)) high = static_cast<std::uint32_t>(value >> 32);
  }
  /// Of a structure whose high halves count with the 64-bit feature only.
  std::uint64_t join(const u32& low, const u32& high) const {
    return low.value() | (has(SixtyFourBit) ? std::uint64_t{high.value()} << 32 : 0);
  }

  std::uint32_t bytesPerInode() const { return revision.value() == 0 ? 128 : inodeSize.value(); }
  std::uint32_t firstOrdinaryInode() const { return revision.value() == 0 ? 11 : firstInode.value(); }
  std::uint32_t bytesPerDescriptor() const { return has(SixtyFourBit) ? descriptorSize.value() : 32; }
};
static_assert(sizeof(Superblock) == 1024);
static_assert(offsetof(Superblock, groupNumber) == 90 && offsetof(Superblock, journalInode) == 224);
static_assert(offsetof(Superblock, blockCountHigh) == 336 && offsetof(Superblock, flexibleGroupShift) == 372);
static_assert(offsetof(Superblock, flags) == 352 && offsetof(Superblock, overheadBlocks) == 584);

/// What recognition understands: everything that leaves the superblock's numbers as they are. The rest is a version of
/// the future, or one that never got beyond experiments.
inline constexpr std::uint32_t knownIncompatible = 0x3F7D6;
inline constexpr std::uint32_t knownReadOnly = 0x1FFFB;
inline constexpr std::uint32_t unknownCompatible = 0x2;

}  // namespace resizer::Ext
