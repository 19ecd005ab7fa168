#include "resizer/foreign/lost_superblock.h"

#include <algorithm>
#include <array>
#include <boost/endian/buffers.hpp>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "common/byte_view.h"
#include "resizer/file_finder.h"
#include "resizer/foreign/btrfs_use.h"
#include "resizer/foreign/lvm_group.h"
#include "resizer/foreign/read_sectors.h"
#include "resizer/foreign/repaired_disk.h"
#include "resizer/framework/entry.h"
#include "resizer/recognition.h"
#include "resizer/reiserfs/geometry.h"

namespace resizer {

namespace {

using namespace std::string_view_literals;
using le16 = boost::endian::little_uint16_buf_t;
using le32 = boost::endian::little_uint32_buf_t;
using le64 = boost::endian::little_uint64_buf_t;

constexpr std::uint64_t blockSize = 4096;

Common::ByteView viewOf(const std::string& bytes) { return Common::ByteView(std::as_bytes(std::span(bytes))); }

/// When the root folder was last used, if a block there holds it; else 0.
std::uint64_t readF2fsFolderUse(Fdisk::SimpleDisk& disk, std::uint64_t block, std::uint32_t number) {
  constexpr std::size_t ownNumber = 4072, ownFile = 4076;  // behind what the block holds
  constexpr std::size_t times[] = {32, 40, 48};            // read, changed, written
  constexpr std::uint64_t typeOfFile = 0xF000, folder = 0x4000;
  const std::string inode = readSectors(disk, block * blockSize, blockSize);
  if (block == 0 || inode.size() < blockSize) return 0;
  const Common::ByteView bytes = viewOf(inode);
  if (bytes.at<le32>(ownNumber)->value() != number || bytes.at<le32>(ownFile)->value() != number ||
      (bytes.at<le16>(0)->value() & typeOfFile) != folder) {
    return 0;
  }
  std::uint64_t latest = 0;
  for (const std::size_t place : times) latest = std::max(latest, bytes.at<le64>(place)->value());
  return latest;
}

/// By the second superblock. Two tables in turn tell where the root folder is.
std::optional<VolumeWithoutSuperblock> findF2fs(Fdisk::SimpleDisk& disk) {
  constexpr std::size_t super = 1024, blocks = 36, nodeTable = 84, rootFolder = 96, entrySize = 9, address = 5;
  constexpr std::uint64_t blocksInSegment = 512;
  const std::string second = readSectors(disk, blockSize, blockSize);
  if (second.size() < blockSize || !std::string_view(second).substr(super).starts_with("\x10\x20\xF5\xF2"))
    return std::nullopt;
  const Common::ByteView bytes = viewOf(second);
  const std::uint64_t table = bytes.at<le32>(super + nodeTable)->value();
  const std::uint32_t root = bytes.at<le32>(super + rootFolder)->value();
  std::uint64_t lastUse = 0;
  for (const std::uint64_t copy : {table, table + blocksInSegment}) {
    const std::string entries = readSectors(disk, copy * blockSize, blockSize);
    const auto block = viewOf(entries).at<le32>(std::uint64_t{root} * entrySize + address);
    if (block) lastUse = std::max(lastUse, readF2fsFolderUse(disk, block->value(), root));
  }
  if (lastUse == 0) return std::nullopt;
  const std::uint64_t perBlock = std::max<std::uint64_t>(blockSize / disk.sectorSize(), 1);
  const std::uint64_t count = std::min(bytes.at<le64>(super + blocks)->value(), (disk.lastSector() + 1) / perBlock);
  return VolumeWithoutSuperblock{"f2fs", count * perBlock, lastUse, {}};
}

/// By the second superblock. The whole first MiB is unused but for the first one, so nothing else is lost with it.
std::optional<VolumeWithoutSuperblock> findBtrfs(Fdisk::SimpleDisk& disk) {
  constexpr std::uint64_t first = 64 << 10, second = 64 << 20, unused = 1 << 20;
  constexpr std::size_t ownPlace = 48, magic = 64, deviceBytes = 209;
  const std::string copy = readSectors(disk, second, blockSize);
  if (copy.size() < blockSize || !std::string_view(copy).substr(magic).starts_with("_BHRfS_M") ||
      viewOf(copy).at<le64>(ownPlace)->value() != second || !holdsOnlyZeros(disk, 0, unused)) {
    return std::nullopt;
  }
  RepairedDisk repaired(disk, std::string(first, '\0') + copy);
  const std::uint64_t lastUse = readBtrfsLastUse(repaired, 0);
  if (lastUse == 0) return std::nullopt;
  const std::uint64_t length = viewOf(copy).at<le64>(deviceBytes)->value() / disk.sectorSize();
  return VolumeWithoutSuperblock{"btrfs", std::min(length, disk.lastSector() + 1), lastUse, {}};
}

/// One that no volume was made in counts as none.
std::optional<VolumeWithoutSuperblock> findLvm(Fdisk::SimpleDisk& disk) {
  const auto read = readLvmGroup(disk, 0);
  if (!read || read->pieces.empty()) return std::nullopt;
  const auto group = std::make_shared<const LvmGroup>(*read);
  return VolumeWithoutSuperblock{"LVM2_member", disk.lastSector() + 1, group->lastChange, [=](std::uint64_t sector) {
                                   return FilePlace::ofSector(!group->piecesAt(sector).empty());
                                 }};
}

/// When the root folder was last used, with which the first leaf of the tree begins; 0 where that is lost.
std::uint64_t readReiserFolderUse(Fdisk::SimpleDisk& disk) {
  using namespace Reiser;
  const std::string start = readSectors(disk, Superblock::place, blockSize);
  if (start.empty()) return 0;
  const auto super = *viewOf(start).at<Superblock>(0);
  std::uint64_t block = super.rootBlock.value();
  for (unsigned level = super.treeHeight.value() - 1u; level >= NodeHead::leaf && level <= NodeHead::highestLevel;
       --level) {
    const std::string node = readSectors(disk, block * super.blockSize.value(), super.blockSize.value());
    const auto head = viewOf(node).at<NodeHead>(0);
    if (!head || head->level.value() != level) return 0;
    if (level == NodeHead::leaf) {
      const auto first = viewOf(node).at<ItemHead>(sizeof(NodeHead));
      const auto folder = viewOf(node).at<StatData>(first->place.value());
      if (!folder || first->isOld() || !first->isStatData()) return 0;
      return std::max({folder->accessTime.value(), folder->modificationTime.value(), folder->changeTime.value()});
    }
    const auto child = viewOf(node).at<Child>(sizeof(NodeHead) + head->count.value() * sizeof(Key));
    if (!child) return 0;
    block = child->block.value();
  }
  return 0;
}

/// It keeps its superblock. What came after it has mostly written over the first leaf, which lies where the first
/// partition does, or over some bitmaps, for these lie all over the disk. The files that are left still tell.
std::optional<VolumeWithoutSuperblock> findReiserFs(Fdisk::SimpleDisk& disk) {
  GenericPartitionInfo whole, volume;
  whole.drive = &disk;
  whole.size = disk.lastSector() + 1;
  whole.type = FSType::reiserFs;
  if (runEntry([&] { RecogniseFileSystem(whole, volume); }).failed()) return std::nullopt;
  std::uint64_t lastUse = readReiserFolderUse(disk);
  const std::uint64_t perBlock = volume.sectorsPerBlock;
  const Reiser::Geometry its{perBlock * disk.sectorSize(), volume.fileSystemSize / perBlock, volume.typeValue3};
  const auto isWrittenOver = [&](std::uint64_t bitmap) {
    const std::string bits = readSectors(disk, bitmap * its.blockSize, its.blockSize);
    const std::uint64_t itself = bitmap % its.groupSize();
    return bits.empty() || (bits[itself / 8] >> itself % 8 & 1) == 0;
  };
  // A large disk has thousands. Other file systems fill it in steps of a power of two.
  constexpr std::uint64_t mostRead = 100;
  for (std::uint64_t group = 0; group < its.groupCount(); group += its.groupCount() / mostRead | 1) {
    if (lastUse != 0 && isWrittenOver(its.bitmapOf(group))) lastUse = 0;
  }
  const auto files = std::make_shared<FileFinder>(whole);
  return VolumeWithoutSuperblock{"reiserfs", volume.fileSystemSize, lastUse,
                                 [=](std::uint64_t sector) { return files->findAt(sector); }};
}

}  // namespace

std::optional<VolumeWithoutSuperblock> findVolumeWithoutSuperblock(Fdisk::SimpleDisk& disk) {
  for (const auto find : {findF2fs, findLvm, findBtrfs, findReiserFs}) {
    if (const auto volume = find(disk)) return volume;
  }
  return std::nullopt;
}

}  // namespace resizer
