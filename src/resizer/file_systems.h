// The table of file systems. Names, partition types, recognition and the search all follow from it.
#pragma once

#include <algorithm>

#include "resizer/exfat/exfat_processor.h"
#include "resizer/ext/ext_processor.h"
#include "resizer/fat/fat_processor.h"
#include "resizer/framework/file_system_kind.h"
#include "resizer/hpfs/hpfs_processor.h"
#include "resizer/ntfs/ntfs_processor.h"
#include "resizer/raw/no_fs_processor.h"
#include "resizer/refs/refs_processor.h"
#include "resizer/reiserfs/reiserfs_processor.h"
#include "resizer/swap/linux_swap_processor.h"
#include "resizer/volume_managers/volume_managers.h"
#include "texts/file_systems.h"

namespace resizer {

// An x86 boot sector starts with a short jump (EB) or a near one (E9) over its parameters. The two
// bytes at 510 alone would also match other sectors that end in the same way.
constexpr bool beginsWithJump(const std::byte* piece) {
  return piece[0] == std::byte{0xEB} || piece[0] == std::byte{0xE9};
}
// The piece is the 512-byte sector in which the signature lies: 1080 is in the one at 1024, where
// the ext superblock begins. Its field at 24 holds the block size as a power, 1024 << n, so 6
// stands for 64 KiB. The byte behind it has to be 0 in any such number.
constexpr bool hasExtBlockSize(const std::byte* piece) {
  return piece[24] <= std::byte{6} && piece[25] == std::byte{0};
}
// Completes the "SW" at 4086: that sector begins at 3584, so its bytes 504 and 505 are those at
// 4088 and 4089 of the volume.
constexpr bool hasSwapText(const std::byte* piece) {
  return piece[504] == std::byte{'A'} && piece[505] == std::byte{'P'};
}

/// In the order in which recognition tries them.
inline constexpr auto fileSystems = [] {
  using namespace Family;
  constexpr unsigned ofLinux = linuxSystem | detailed, ofWindows = windowsSystem | detailed;
  constexpr unsigned ofExt = ofLinux | ext | commonResize | freeSpaceA | freeSpaceB;
  constexpr unsigned ofFat = ofWindows | fat | commonResize;
  // Offset in bytes, the bytes expected there, and a further check of their sector. Five rows
  // share bootRecord and three share extMagic, so a match doesn't settle the type: the processors
  // have to tell them apart, and the order of the rows matters.
  constexpr Signature bootRecord{510, "\x55\xAA", beginsWithJump}, extMagic{1080, "\x53\xEF", hasExtBlockSize};

  // clang-format off
  return std::to_array<FileSystemKind>({
      // type, name, MBR type, lengths of label and serial number, families, processor, signatures
      {FSType::none, Text::fsNone, 0xBB, 0, 0, 0, makeProcessor<NoFSProcessor>},
      {FSType::reiser4, Text::fsReiser4, 0x83, 16, 16, ofLinux},
      {FSType::reiserFs, Text::fsReiserFs, 0x83, 16, 16, ofLinux | freeSpaceA | freeSpaceB,
       makeProcessor<ReiserFSProcessor>, {{{65588, "ReIs"}, {8244, "ReIs"}, {8212, "ReIs"}}}},
      {FSType::jfs, Text::fsJfs, 0x83, 16, 16, ofLinux | freeSpaceB},
      {FSType::ext4, Text::fsExt4, 0x83, 16, 16, ofExt, makeProcessor<Ext4fsProcessor>, {extMagic}},
      {FSType::ext3, Text::fsExt3, 0x83, 16, 16, ofExt, makeProcessor<Ext3fsProcessor>, {extMagic}},
      {FSType::ext2, Text::fsExt2, 0x83, 16, 16, ofExt, makeProcessor<Ext2fsProcessor>, {extMagic}},
      {FSType::hfsPlus, u"HFS+", 0xAF, 32, 8, detailed | freeSpaceA},
      {FSType::hfsx, u"HFSX", 0xAF, 32, 8, detailed | freeSpaceA},
      {FSType::xfs, Text::fsXfs, 0x83, 12, 16, ofLinux},
      {FSType::ntfs, Text::fsNtfs, 0x07, 32, 8, ofWindows | commonResize, makeProcessor<NTFSProcessor>, {bootRecord}},
      {FSType::refs, Text::fsRefs, 0x07, 32, 8, ofWindows, makeProcessor<ReFSProcessor>, {{{16, "FSRS"}}}},
      {FSType::hpfs, Text::fsHpfs, 0x07, 11, 4, windowsSystem, makeProcessor<HPFSProcessor>, {bootRecord}},
      {FSType::fat16, Text::fsFat16, 0x06, 11, 4, ofFat, makeProcessor<FAT16Processor>, {bootRecord}},
      {FSType::fat32, Text::fsFat32, 0x0B, 11, 4, ofFat, makeProcessor<FAT32Processor>, {bootRecord}},
      {FSType::exFat, Text::fsExFat, 0x07, 0, 4, fat | windowsSystem, makeProcessor<ExFATProcessor>, {bootRecord}},
      {FSType::linuxSwap, Text::fsLinuxSwap, 0x82, 16, 16, 0, makeProcessor<LinuxSwapProcessor>,
       {{{4086, "SW", hasSwapText}, {4088, "SUSP"}, {4080, "SPAC"}}}},
      {FSType::lvm, Text::fsLvm, 0x8E, 0, 16, 0, makeProcessor<LvmPvProcessor>, {{{536, "LVM2"}}}},
      {FSType::oracleAsm, Text::fsOracleAsm, 0, 0, 0, 0, makeProcessor<OracleASMProcessor>, {{{32, "ORCL"}}}},
      {FSType::vinum, Text::fsVinum, 0x8E, 0, 16, freeSpaceB, makeProcessor<VinumVmProcessor>,
       {{{4096, "VINU"}, {4100, {"INO\0", 4}}}}},
  });
  // clang-format on
}();

/// Null for a number that stands for nothing.
constexpr const FileSystemKind* findFileSystem(std::uint32_t type) {
  // Compares the bare number with the type in each row, so callers may pass one that they haven't
  // checked.
  const auto found = std::ranges::find(fileSystems, type, &FileSystemKind::type);
  // Points into the constant table, so it stays valid while the program runs and nobody has to
  // free it.
  return found == fileSystems.end() ? nullptr : &*found;
}

}  // namespace resizer
