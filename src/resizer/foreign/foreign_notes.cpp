#include "resizer/foreign/foreign_notes.h"

#include <algorithm>
#include <boost/endian/buffers.hpp>
#include <charconv>
#include <cstring>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <utility>

#include "common/byte_view.h"
#include "common/rounding.h"
#include "fdisk/buffer.h"
#include "fdisk/format/remains.h"
#include "resizer/ext/checksums.h"
#include "resizer/ext/features.h"
#include "resizer/ext/group_descriptor.h"
#include "resizer/ext/layout.h"
#include "resizer/ext/superblock.h"
#include "resizer/file_finder.h"
#include "resizer/foreign/btrfs_use.h"
#include "resizer/foreign/guest_table.h"
#include "resizer/foreign/lost_boot_record.h"
#include "resizer/foreign/lost_superblock.h"
#include "resizer/foreign/read_sectors.h"
#include "resizer/foreign/repaired_disk.h"
#include "resizer/foreign/signatures.h"
#include "resizer/foreign/xfs_log.h"
#include "resizer/framework/journal_copy.h"
#include "resizer/framework/stray_boot_record.h"
#include "resizer/fs_type.h"
#include "resizer/ntfs/bytes.h"
#include "resizer/recognition.h"

namespace resizer {

namespace {

using namespace std::string_view_literals;
using be16 = boost::endian::big_uint16_buf_t;
using be32 = boost::endian::big_uint32_buf_t;
using be64 = boost::endian::big_uint64_buf_t;
using le16 = boost::endian::little_uint16_buf_t;
using le32 = boost::endian::little_uint32_buf_t;
using le64 = boost::endian::little_uint64_buf_t;

constexpr std::uint64_t pieceSize = 512;

/// The piece of a disk that has a magic.
struct Superblock {
  Fdisk::SimpleDisk& disk;
  Common::ByteView bytes;
  std::uint64_t place;  // in bytes

  template <class Number>
  std::uint64_t number(std::size_t offset) const {
    return bytes.at<Number>(offset)->value();
  }
  bool has(std::size_t offset, std::string_view text) const {
    return std::memcmp(bytes.bytes().data() + offset, text.data(), text.size()) == 0;
  }
  /// What stands so many bytes farther on, as far as its sector goes. Empty when that can't be read.
  std::string readBehind(std::uint64_t distance) const {
    const std::uint64_t offset = (place + distance) % disk.sectorSize();
    const std::string sector = readSectors(disk, place + distance - offset, disk.sectorSize());
    return sector.empty() ? sector : sector.substr(offset);
  }
  bool isFollowedBy(std::uint64_t distance, std::string_view text) const {
    return readBehind(distance).starts_with(text);
  }
};

/// In bytes.
struct Extent {
  std::uint64_t before;  // from the volume's start to the superblock
  std::uint64_t length;  // 0: not told
  RaidUse raid = {};
  std::uint64_t lostData = 0;
  std::uint64_t lastUse = 0;
  bool notesWrites = false;
  bool isWrittenOver = false;
  bool isNoSpare = false;  // it leads to something that only lies behind the first one
};
using Measure = std::optional<Extent>;  // nothing for a spare superblock

std::uint64_t product(std::uint64_t count, std::uint64_t size) {
  return size != 0 && count > ~std::uint64_t{0} / size ? ~std::uint64_t{0} : count * size;
}

template <std::uint64_t before>
Measure tellsNoLength(const Superblock&) {
  return Extent{before, 0};
}

/// Neither zeros nor noise.
bool isInTheClear(std::string_view piece) {
  constexpr std::ptrdiff_t fewest = pieceSize / 4;  // noise has twice as many, give or take a tenth
  const auto isHigh = [](char byte) { return (byte & 0x80) != 0; };
  return std::ranges::count_if(piece, isHigh) < fewest && std::ranges::any_of(piece, std::identity());
}

/// Whether a LUKS volume has lost both its headers, or something lies in the room for its keys. Making the volume fills
/// that with noise. The superblock may be that of either header.
bool hasLostKeys(const Superblock& super) {
  constexpr std::size_t version = 6, size = 8, ownPlace = 256;
  constexpr std::uint64_t textPlace = 4096, largestHeader = 4 << 20, mostRead = 16 << 20, step = 1 << 20;
  const std::uint64_t header = super.number<be64>(size);
  if (super.number<be16>(version) != 2 || header <= textPlace || header > largestHeader) return false;
  const bool isFirst = super.number<be64>(ownPlace) == 0;
  const std::string text = readSectors(super.disk, super.place + textPlace, header - textPlace);
  if (isFirst && !text.starts_with('{') && !super.isFollowedBy(header, "SKUL\xBA\xBE")) return true;
  constexpr std::string_view name = "\"keyslots_size\":\"";
  const std::size_t place = text.find(name);
  std::uint64_t room = 0;
  if (place != text.npos) std::from_chars(text.data() + place + name.size(), text.data() + text.size(), room);
  room = std::min(room, mostRead);
  const std::uint64_t firstKey = isFirst ? 2 * header : header;
  for (std::uint64_t done = 0; done < room; done += step) {
    const std::string keys = readSectors(super.disk, super.place + firstKey + done, std::min(step, room - done));
    for (std::size_t piece = 0; piece < keys.size(); piece += pieceSize) {
      if (isInTheClear(std::string_view(keys).substr(piece, pieceSize))) return true;
    }
  }
  return false;
}

/// Windows offers to put a table in the place of the first header. With the second one such a volume can be repaired.
bool hasLuksWithoutFirstHeader(Fdisk::SimpleDisk& disk) {
  constexpr std::uint64_t usualPlace = 16 << 10;
  Fdisk::AlignedBuffer buffer(std::max<std::uint64_t>(disk.sectorSize(), pieceSize));
  if (disk.io(IoOp::Read, usualPlace / disk.sectorSize(), buffer.data(), 1).failed()) return false;
  const Superblock second{disk, Common::ByteView(buffer.data(), pieceSize), usualPlace};
  return second.has(0, "SKUL\xBA\xBE") && !hasLostKeys(second);
}

/// The room is large, so it is read only where partitions begin that may have such keys.
Measure measureLuks(const Superblock& super) {
  const bool isAtBoundary = super.place % (1 << 20) == 0;
  return Extent{.before = 0, .length = 0, .isWrittenOver = isAtBoundary && hasLostKeys(super)};
}

/// It notes when it was last attached to its cache.
Measure measureBcache(const Superblock& super) {
  constexpr std::size_t lastMount = 200;
  return Extent{.before = 4096, .length = 0, .lastUse = super.number<le32>(lastMount)};
}

/// The boot record leads to a block that tells it, and when the volume was encrypted.
template <std::size_t blockPlace>
Measure measureBitLocker(const Superblock& super) {
  constexpr std::size_t volumeSize = 16, creation = 104;
  const std::string block = super.readBehind(super.number<le64>(blockPlace));
  if (!block.starts_with("-FVE-FS-") || block.size() < creation + sizeof(le64)) return Extent{0, 0};
  const Common::ByteView bytes(std::as_bytes(std::span(block)));
  const std::uint64_t made = bytes.at<le64>(creation)->value();
  return Extent{.before = 0,
                .length = bytes.at<le64>(volumeSize)->value(),
                .lastUse = made != 0 ? Ntfs::toMilliseconds(made) / 1000 : 0,
                .isNoSpare = true};
}

/// When a folder of an XFS was last used, by any of its times, in seconds since 1970; 0: there is none.
std::uint64_t readXfsFolderUse(const std::string& inode) {
  constexpr std::size_t mode = 2, version = 4, flags = 120, size = 152;
  constexpr std::size_t times[] = {32, 40, 48, 144};  // read, written, changed, made: version 3 alone tells the last
  constexpr std::uint64_t typeOfFile = 0xF000, folder = 0x4000, countsNanoseconds = 8, nanoseconds = 1'000'000'000,
                          first = std::uint64_t{1} << 31;
  if (inode.size() < size || !inode.starts_with("IN")) return 0;
  const Common::ByteView bytes(std::as_bytes(std::span(inode)));
  const bool isNew = inode[version] == 3;
  if ((bytes.at<be16>(mode)->value() & typeOfFile) != folder || inode[version] < 1 || inode[version] > 3) return 0;
  std::uint64_t latest = 0;
  for (const std::size_t place : std::span(times).first(isNew ? 4 : 3)) {
    latest = std::max(latest, bytes.at<be64>(place)->value());
  }
  if (!isNew || (bytes.at<be64>(flags)->value() & countsNanoseconds) == 0) return latest >> 32;
  return latest / nanoseconds > first ? latest / nanoseconds - first : 0;
}

std::uint64_t readXfsLastUse(const Superblock& super) {
  constexpr std::size_t blockSize = 4, rootFolder = 56, inodeSize = 104, inodesShift = 123;
  const std::uint64_t number = super.number<be64>(rootFolder), shift = super.number<be32>(inodesShift) >> 24;
  if (shift > 16 || number >> shift > UINT32_MAX) return 0;
  return readXfsFolderUse(super.readBehind((number >> shift) * super.number<be32>(blockSize) +
                                           (number & ((1u << shift) - 1)) * super.number<be16>(inodeSize)));
}

Measure measureXfs(const Superblock& super) {
  constexpr std::size_t blockSize = 4, blocks = 8, sectorSize = 102;
  // Each group begins with a superblock. The sector behind it has the group's number.
  if (!super.isFollowedBy(super.number<be16>(sectorSize), "XAGF\0\0\0\1\0\0\0\0"sv)) return std::nullopt;
  const XfsLogUse log = readXfsLog(super.disk, super.bytes, super.place);
  return Extent{.before = 0,
                .length = product(super.number<be64>(blocks), super.number<be32>(blockSize)),
                .lostData = log.lostLog / super.disk.sectorSize(),
                .lastUse = std::max(readXfsLastUse(super), log.last),
                .notesWrites = log.last != 0};
}

Measure measureBtrfs(const Superblock& super) {
  constexpr std::size_t ownPlace = 48, deviceBytes = 209;
  constexpr std::uint64_t first = 64 << 10;
  if (super.number<le64>(ownPlace) != first || super.place < first) return std::nullopt;
  const std::uint64_t lastUse = readBtrfsLastUse(super.disk, super.place - first);
  return Extent{
      .before = first, .length = super.number<le64>(deviceBytes), .lastUse = lastUse, .notesWrites = lastUse != 0};
}

Measure measureF2fs(const Superblock& super) {
  constexpr std::size_t blocks = 36, blockSize = 4096;
  // The spare one is a block farther on.
  if (!super.isFollowedBy(blockSize, "\x10\x20\xF5\xF2")) return std::nullopt;
  return Extent{1024, product(super.number<le64>(blocks), blockSize)};
}

Measure measureHfsPlus(const Superblock& super) {
  constexpr std::size_t lastWrite = 20, blockSize = 40, blocks = 44, extentsTree = 208, nodeKind = 8, before = 1024;
  constexpr std::uint64_t from1904To1970 = 2'082'844'800;
  // Only from the first header the way leads to a tree's first node.
  const std::uint64_t tree = super.number<be32>(extentsTree) * super.number<be32>(blockSize);
  if (tree < before || !super.isFollowedBy(tree - before + nodeKind, "\1\0\0\3"sv)) return std::nullopt;
  const std::uint64_t time = super.number<be32>(lastWrite);
  return Extent{.before = before,
                .length = super.number<be32>(blocks) * super.number<be32>(blockSize),
                .lastUse = time - std::min(time, from1904To1970)};
}

Measure measureApfs(const Superblock& super) {
  constexpr std::size_t blockSize = 36, blocks = 40;
  return Extent{0, product(super.number<le64>(blocks), super.number<le32>(blockSize))};
}

Measure measureRaid(const Superblock& super) {
  const std::optional<RaidSuperblock> raid = RaidSuperblock::read(super.bytes, super.place);
  if (!raid) return std::nullopt;
  const std::uint64_t start = (super.place - std::min(super.place, raid->before)) / super.disk.sectorSize();
  return Extent{raid->before, raid->length, raid->use, findLostData(super.disk, start, *raid), raid->use.last};
}

/// Nothing for the first superblock.
Measure measureExtBySpare(const Superblock& super) {
  constexpr std::size_t blocks = 4, firstBlock = 20, blockShift = 24, blocksInGroup = 32, magic = 56, ownGroup = 90,
                        features = 96, blocksHigh = 336;
  constexpr std::uint64_t largestShift = 6, has64Bits = 0x80;
  if (!super.has(magic, "\x53\xEF") || super.number<le32>(blockShift) > largestShift) return std::nullopt;
  const std::uint64_t blockSize = 1024 << super.number<le32>(blockShift);
  const std::uint64_t high = super.number<le32>(features) & has64Bits ? super.number<le32>(blocksHigh) : 0;
  const std::uint64_t count = high << 32 | super.number<le32>(blocks);
  const std::uint64_t group = super.number<le16>(ownGroup) * super.number<le32>(blocksInGroup);
  if (group == 0 || group >= count) return std::nullopt;
  return Extent{product(group + super.number<le32>(firstBlock), blockSize), product(count, blockSize)};
}

/// The files of an ext that began with the disk, by a spare superblock in place of the first.
class FilesBySpare {
 public:
  explicit FilesBySpare(const Superblock& spare) : disk_(spare.disk, makeStart(spare)) {
    GenericPartitionInfo volume;
    volume.drive = &disk_;
    volume.size = disk_.lastSector() + 1;
    volume.candidates = 1u << FSType::ext2 | 1u << FSType::ext3 | 1u << FSType::ext4;
    if (ProbePartition(volume).ok() && volume.type != FSType::none) files_.emplace(volume);
  }
  /// What nothing tells of counts as free.
  FilePlace findAt(std::uint64_t sector) { return files_ ? files_->findAt(sector).value_or(FilePlace()) : FilePlace(); }

 private:
  static std::string makeStart(const Superblock& spare) {
    const std::size_t size = std::max<std::size_t>(sizeof(Ext::Superblock), spare.disk.sectorSize());
    const std::string bytes = readSectors(spare.disk, spare.place, size);
    std::string start(std::max(Ext::Superblock::place + sizeof(Ext::Superblock), size), '\0');
    if (bytes.size() < sizeof(Ext::Superblock)) return start;
    auto super = *Common::ByteView(std::as_bytes(std::span(bytes))).at<Ext::Superblock>(0);
    super.groupNumber = 0;
    // Only the first one tells whether the journal has changes that the volume hasn't.
    if (super.has(Ext::Journal)) super.set(Ext::NeedsRecovery);
    addGroups(spare, super, start);
    if (super.has(Ext::Checksums)) super.checksum = Ext::checksumOf(super);
    std::memcpy(&start[Ext::Superblock::place], &super, sizeof super);
    return start;
  }

  /// Where something lies over the descriptors of groups, as a new GPT does, their copies stand in. These are mostly as
  /// old as the volume: they tell where the bitmaps of a group are, but not whether it is in use.
  static void addGroups(const Superblock& spare, Ext::Superblock& super, std::string& start) {
    if (!Ext::hasPlausibleLayout(super, spare.disk.sectorSize())) return;
    constexpr std::uint64_t mostLost = 1 << 20;  // to whoever clears the start of a disk
    constexpr std::size_t places = offsetof(Ext::GroupDescriptor, freeBlocksLow);
    const Ext::Layout layout(super);
    const std::uint64_t blockSize = layout.blockSize, size = layout.descriptorSize;
    // Of meta groups, only the first has its descriptors there.
    const std::uint64_t length = std::min(std::max(layout.descriptorBlocks, 1u) * blockSize, mostLost);
    const std::uint64_t first = std::max<std::uint64_t>(blockSize, start.size());
    std::string groups = readSectors(spare.disk, first, length);
    const std::string copies = readSectors(spare.disk, spare.place + blockSize, groups.size());
    if (copies.empty()) return;
    for (std::size_t place = 0; place < groups.size(); place += size) {
      if (groups.compare(place, places, copies, place, places) == 0) continue;
      groups.replace(place, size, size, '\0').replace(place, places, copies, place, places);
      super.readOnlyFeatures = super.readOnlyFeatures.value() & ~(Ext::GroupChecksums | Ext::Checksums);
    }
    start.resize(first);
    start += groups;
    // A GPT may lie over the first bitmaps, too, which end where the first inodes begin. These tell just as well which
    // blocks have files.
    const auto firstGroup = Common::ByteView(std::as_bytes(std::span(groups))).at<Ext::GroupDescriptor>(0);
    const std::uint64_t inodes = firstGroup->inodeTableLow.value() * blockSize;
    if (inodes > start.size() && inodes <= mostLost) start.resize(inodes, '\xFF');
  }

  RepairedDisk disk_;
  std::optional<FileFinder> files_;
};

using FormerVolume = std::optional<ForeignNotes::Volume>;

/// By the spare superblock there, which tells when the volume was made or last repaired, and the folder that holds all
/// files, if that is still where its first group begins. Without it, a repair brings little back, and only the other
/// files tell.
FormerVolume findFormerExt(Fdisk::SimpleDisk& disk, std::uint64_t place) {
  constexpr std::size_t blockShift = 24, lastWrite = 48, inodeSize = 88, compatible = 92, incompatible = 96,
                        inodeTable = 8;
  constexpr std::size_t timesOfFolder[] = {8, 12, 16}, deletion = 20;  // read, changed, written
  constexpr std::uint64_t hasJournal = 0x4, hasExtents = 0x40, typeOfFile = 0xF000, folder = 0x4000;
  const Superblock start{disk, Common::ByteView({}), 0};
  const std::string sector = start.readBehind(place);
  if (sector.size() < pieceSize) return std::nullopt;
  const Superblock spare{disk, Common::ByteView(sector.data(), pieceSize), place};
  const Measure extent = measureExtBySpare(spare);
  if (!extent || extent->before != place) return std::nullopt;
  const std::uint64_t blockSize = 1024 << spare.number<le32>(blockShift);
  const std::string group = spare.readBehind(blockSize);
  if (group.size() < pieceSize) return std::nullopt;
  const std::uint64_t table = Common::ByteView(group.data(), pieceSize).at<le32>(inodeTable)->value();
  const auto readFolder = [&](std::uint64_t number) {
    const std::string inode = start.readBehind(table * blockSize + (number - 1) * spare.number<le16>(inodeSize));
    const Common::ByteView bytes(inode.data(), inode.size());
    // One in sixteen pieces of a later file has the type of a folder there, but few have the zeros.
    const bool isFolder = inode.size() >= 128 && (bytes.at<le16>(0)->value() & typeOfFile) == folder &&
                          bytes.at<le32>(deletion)->value() == 0;
    return isFolder ? inode : std::string();
  };
  // A new GPT may end over the root folder. Then lost+found is left.
  const std::string root = readFolder(2), first = root.empty() ? readFolder(11) : root;
  std::uint64_t lastUse = 0;
  if (!first.empty()) {
    const Common::ByteView inode(first.data(), first.size());
    lastUse = spare.number<le32>(lastWrite);
    for (const std::size_t time : timesOfFolder)
      lastUse = std::max<std::uint64_t>(lastUse, inode.at<le32>(time)->value());
  }
  const char* signature = spare.number<le32>(incompatible) & hasExtents ? "ext4"
                          : spare.number<le32>(compatible) & hasJournal ? "ext3"
                                                                        : "ext2";
  const auto files = std::make_shared<FilesBySpare>(spare);
  return ForeignNotes::Volume{.length = std::min(extent->length / disk.sectorSize(), disk.lastSector() + 1),
                              .kind = kindOf(signature),
                              .lastUse = lastUse,
                              .isWrittenOver = first.empty(),
                              .findFileAt = [files](std::uint64_t sought) { return files->findAt(sought); }};
}

/// By the second group of an ext with blocks of 64 KiB, or with clusters of blocks, which is a long one. To look for it
/// on each disk would take long: that is done only where the first superblock is lost with 4 KiB.
FormerVolume findFormerExtOfLongGroups(Fdisk::SimpleDisk& disk) {
  constexpr std::uint64_t usualGroup = 128 << 20, longestGroup = 256 * usualGroup;
  constexpr std::uint64_t largestBlock = 64 << 10, mostBlocks = 65528;  // in a group without clusters
  if (!holdsOnlyZeros(disk, 0, 4096)) return std::nullopt;
  // The first group's description follows in the second block.
  if (holdsOnlyZeros(disk, 4096, 4096)) return findFormerExt(disk, mostBlocks * largestBlock);
  for (std::uint64_t place = 2 * usualGroup; place <= longestGroup; place *= 2) {
    if (FormerVolume ext = findFormerExt(disk, place)) return ext;
  }
  return std::nullopt;
}

/// In bytes. 0: nothing tells.
struct XfsLengths {
  std::uint64_t volume = 0, group = 0;
  std::uint64_t groupOfLog = 0, endOfLog = 0;  // that from the start of its group
};

/// What an XFS tells by the superblock of a group, if one begins in this MiB. Not by the first.
XfsLengths measureXfsByGroupIn(Fdisk::SimpleDisk& disk, std::uint64_t mebibyte) {
  constexpr std::size_t blockSize = 4, blocks = 8, log = 48, blocksInGroup = 84, logBlocks = 96, sectorSize = 102,
                        groupShift = 124, ownGroup = 8;
  constexpr std::uint64_t length = 1 << 20, largestSector = 32 << 10;
  const std::uint64_t start = mebibyte * length;
  const std::string read = readSectors(disk, start, length + 2 * largestSector);
  for (std::uint64_t offset = 0; offset < length && !read.empty(); offset += pieceSize) {
    const Superblock super{disk, Common::ByteView(read.data() + offset, pieceSize), start + offset};
    if (!super.has(0, "XFSB") || super.number<be16>(sectorSize) > largestSector) continue;
    const Superblock header{disk, Common::ByteView(&read[offset + super.number<be16>(sectorSize)], pieceSize), 0};
    const std::uint64_t group = header.number<be32>(ownGroup), size = super.number<be32>(blockSize);
    const std::uint64_t groupLength = product(super.number<be32>(blocksInGroup), size);
    if (!header.has(0, "XAGF\0\0\0\1"sv) || group == 0 || product(group, groupLength) != super.place) continue;
    const std::uint64_t shift = super.number<be32>(groupShift) >> 24 & 63, logStart = super.number<be64>(log);
    const std::uint64_t logEnd = (logStart & ((std::uint64_t{1} << shift) - 1)) + super.number<be32>(logBlocks);
    return {product(super.number<be64>(blocks), size), groupLength, logStart >> shift, product(logEnd, size)};
  }
  return {};
}

constexpr std::uint64_t usualXfsBlock = 4096;

/// In blocks, from the start of an XFS's group.
struct XfsRun {
  std::uint64_t first = 0, count = 0;
  std::uint64_t end() const { return first + count; }
};

/// The last free blocks of a group that begin at or in front of one, by the leaves of the tree that has them all.
/// Nothing where that is gone. group: where it begins, in bytes.
std::optional<XfsRun> findXfsFreeRun(Fdisk::SimpleDisk& disk, std::uint64_t group, std::uint64_t block) {
  constexpr std::size_t level = 4, records = 6, next = 12, newHeader = 56, oldHeader = 16, size = 8;
  constexpr std::uint32_t mostLeaves = 100, firstLeaf = 1, firstBehindLargeSectors = 4;
  XfsRun last;
  std::uint32_t leaf = firstLeaf;
  for (std::uint32_t read = 0; leaf != UINT32_MAX && read < mostLeaves; ++read) {
    const std::string node = readSectors(disk, group + leaf * usualXfsBlock, usualXfsBlock);
    if (leaf == firstLeaf && node.starts_with("XAGF")) {
      leaf = firstBehindLargeSectors;
      continue;
    }
    const bool isNew = node.starts_with("AB3B");
    if (!isNew && !node.starts_with("ABTB")) return std::nullopt;
    const Common::ByteView bytes(std::as_bytes(std::span(node)));
    if (bytes.at<be16>(level)->value() != 0) return std::nullopt;
    const std::size_t end = (isNew ? newHeader : oldHeader) + size * bytes.at<be16>(records)->value();
    for (std::size_t place = isNew ? newHeader : oldHeader; place < std::min(end, node.size()); place += size) {
      const XfsRun run{bytes.at<be32>(place)->value(), bytes.at<be32>(place + sizeof(be32))->value()};
      if (run.first > block) return last;
      last = run;
    }
    leaf = bytes.at<be32>(next)->value();
  }
  return last;
}

/// The length of an XFS's first group in bytes, by the header behind the superblock. Where that is gone, too, the last
/// free blocks mostly end with the group. 0: nothing tells.
std::uint64_t readXfsGroupLength(Fdisk::SimpleDisk& disk) {
  constexpr std::size_t blocks = 12;
  const Superblock start{disk, Common::ByteView({}), 0};
  for (const std::uint64_t place : {512, 4096}) {
    const std::string header = start.readBehind(place);
    if (!header.starts_with("XAGF\0\0\0\1\0\0\0\0"sv) || header.size() < pieceSize) continue;
    return Common::ByteView(header.data(), pieceSize).at<be32>(blocks)->value() * usualXfsBlock;
  }
  return findXfsFreeRun(disk, 0, UINT32_MAX).value_or(XfsRun()).end() * usualXfsBlock;
}

/// Whether an XFS with groups of that length, in bytes, has something there. Hardly a file begins where the first
/// partition does, which may be a logical one.
bool isInUseByXfs(Fdisk::SimpleDisk& disk, std::uint64_t groupLength, std::uint64_t sector) {
  constexpr std::uint64_t lastFirstPartition = 2 << 20;
  const std::uint64_t place = sector * disk.sectorSize(), block = place % groupLength / usualXfsBlock;
  if (place <= lastFirstPartition) return false;
  const std::optional<XfsRun> free = findXfsFreeRun(disk, place - place % groupLength, block);
  return free && free->end() <= block;
}

struct XfsFolder {
  std::uint64_t lastUse = 0;  // in seconds since 1970; 0: there is none
  std::uint64_t place = 0;    // in bytes, from the start of its group
};

/// The first one of the group that begins there: behind the first blocks, where the next stripe or the next room for 64
/// files begins.
XfsFolder findFirstXfsFolder(Fdisk::SimpleDisk& disk, std::uint64_t group) {
  constexpr std::uint64_t first = 32 << 10, last = 1 << 20;
  XfsFolder found;
  for (std::uint64_t place = first; place <= last; place *= 2) {
    const std::uint64_t use = readXfsFolderUse(Superblock{disk, Common::ByteView({}), group}.readBehind(place));
    if (use != 0) found = {std::max(found.lastUse, use), place};
  }
  return found;
}

/// When an XFS was last used that has lost its root folder. The folders in that are spread over all groups.
std::uint64_t findXfsUseInGroups(Fdisk::SimpleDisk& disk, const XfsLengths& lengths) {
  constexpr std::uint64_t mostGroups = 32;  // hardly a disk has more
  constexpr std::uint64_t unit = 32 << 10;  // folders begin at such
  std::uint64_t lastUse = 0;
  for (std::uint64_t group = 1; group < std::min(mostGroups, lengths.volume / lengths.group); ++group) {
    std::uint64_t start = group * lengths.group;
    // The log comes first in its group, which may be the only one that is left.
    if (group == lengths.groupOfLog && lengths.endOfLog != 0 && lengths.endOfLog < lengths.group)
      start += Common::roundUp(lengths.endOfLog, unit) - unit;
    lastUse = std::max(lastUse, findFirstXfsFolder(disk, start).lastUse);
  }
  return lastUse;
}

/// If a folder still tells when it was used, and the superblock of a group is left. The number of groups is mostly
/// even, and often a multiple of 4, so that one begins near the disk's middle and one near its first quarter. Else it
/// is a small odd one. Not so once the volume was enlarged.
FormerVolume findFormerXfs(Fdisk::SimpleDisk& disk) {
  constexpr std::uint64_t mostGroupsInFront = 16, usualFolder = 64 << 10;
  const XfsFolder root = findFirstXfsFolder(disk, 0);
  if (root.lastUse == 0 && !holdsOnlyZeros(disk, 0, 1 << 20)) return std::nullopt;
  // For each group is rounded to stripes.
  const std::uint64_t farthest = mostGroupsInFront * (root.lastUse != 0 ? root.place : usualFolder);
  constexpr std::uint64_t largestGroup = (std::uint64_t{1} << 40) - 4096;  // all have that on a disk of 4 TiB and more
  const std::uint64_t size = (disk.lastSector() + 1) * disk.sectorSize();
  for (std::uint64_t start :
       {size / 2, size / 4, size / 3, size / 5, size / 7, largestGroup, 2 * largestGroup, std::uint64_t{0}}) {
    if (start == 0) start = readXfsGroupLength(disk);  // takes longer
    const std::uint64_t last = (start + farthest) >> 20;
    for (std::uint64_t mebibyte = (start - std::min(start, farthest)) >> 20; mebibyte <= last; ++mebibyte) {
      const XfsLengths lengths = measureXfsByGroupIn(disk, mebibyte);
      if (lengths.volume < disk.sectorSize() || lengths.group == 0) continue;
      const std::uint64_t lastUse = root.lastUse != 0 ? root.lastUse : findXfsUseInGroups(disk, lengths);
      if (lastUse == 0) return std::nullopt;
      const auto known = std::make_shared<std::map<std::uint64_t, bool>>();  // each new find asks for all of them again
      return ForeignNotes::Volume{.length = std::min(lengths.volume / disk.sectorSize(), disk.lastSector() + 1),
                                  .kind = kindOf("xfs"),
                                  .lastUse = lastUse,
                                  .findFileAt = [&disk, lengths, known](std::uint64_t sector) {
                                    const auto [place, isNew] = known->try_emplace(sector);
                                    if (isNew) place->second = isInUseByXfs(disk, lengths.group, sector);
                                    return FilePlace::ofSector(place->second);
                                  }};
    }
  }
  return std::nullopt;
}

struct Kind {
  const char* signature;  // libblkid's name
  std::size_t offset;
  std::string_view magic;
  Measure (*measure)(const Superblock&);
  bool mayBeSpare = false;
  bool isEncrypted = false;
  bool erasesStart = false;
};

constexpr const char* linuxRaid = "linux_raid_member";
constexpr Kind kinds[] = {
    {"crypto_LUKS", 0, "LUKS\xBA\xBE", measureLuks, false, true},
    {"BitLocker", 3, "-FVE-FS-", measureBitLocker<176>, true, true},
    {"BitLocker", 424, "\x3B\xD6\x67\x49", measureBitLocker<440>, true, true},
    {linuxRaid, 0, "\xFC\x4E\x2B\xA9", measureRaid},
    {linuxRaid, 0, "\xA9\x2B\x4E\xFC", measureRaid},
    {"xfs", 0, "XFSB", measureXfs},
    {"btrfs", 64, "_BHRfS_M", measureBtrfs, false, false, true},
    {"f2fs", 0, "\x10\x20\xF5\xF2", measureF2fs},
    {"zfs_member", 20, "\0\0\0\7version"sv, tellsNoLength<16 << 10>, true},
    {"bcache", 24, "\xC6\x85\x73\xF6\x4E\x1A\x45\xCA", measureBcache},
    // It has a list of its superblocks in front of the first one.
    {"bcachefs", 0, "\xC6\x85\x73\xF6\x66\xCE\x90\xA9", tellsNoLength<3584>},
    {"hfsplus", 0, "H+\0\4"sv, measureHfsPlus},
    {"hfsplus", 0, "HX\0\5"sv, measureHfsPlus},
    {"apfs", 32, "NXSB", measureApfs, true},
};

std::optional<ForeignNotes::Volume> recognise(const Kind& kind, const Superblock& super) {
  const std::uint64_t sectorSize = super.disk.sectorSize();
  const Measure extent = kind.measure(super);
  if (!extent || extent->before > super.place || (super.place - extent->before) % sectorSize) return std::nullopt;
  const std::uint64_t start = (super.place - extent->before) / sectorSize, room = super.disk.lastSector() + 1 - start;
  // The library finds a RAID's superblock only when it is told the exact end.
  if (kind.signature != linuxRaid &&
      !std::ranges::count(findSignatures(super.disk, start, room, LookAt::start), kind.signature)) {
    return std::nullopt;
  }
  const std::uint64_t length = extent->length / sectorSize;
  return ForeignNotes::Volume{.start = start,
                              .length = std::min(length, room),
                              .signature = super.place / sectorSize,
                              .kind = foreignKindOf(kind.signature),
                              .mayBeSpare = kind.mayBeSpare && !extent->isNoSpare,
                              .isCutOff = length > room,
                              .isEncrypted = kind.isEncrypted,
                              .erasesStart = kind.erasesStart,
                              .raid = extent->raid,
                              .lostData = extent->lostData,
                              .lastUse = extent->lastUse,
                              .notesWrites = extent->notesWrites,
                              .isWrittenOver = extent->isWrittenOver};
}

bool isOfLibraryAlone(const std::string& signature) {
  return !foreignKindOf(signature).empty() &&
         std::ranges::none_of(kinds, [&](const Kind& one) { return one.signature == signature; });
}

/// Of one that begins with the disk. 0 when it holds no files: it is a swap area, or was written over.
std::uint64_t measureOwnVolume(Fdisk::SimpleDisk& disk) {
  GenericPartitionInfo volume;
  volume.drive = &disk;
  volume.size = disk.lastSector() + 1;
  volume.candidates = allTypes;
  if (ProbePartition(volume).failed() || volume.type == FSType::none) return disk.lastSector() + 1;
  const bool isGone = volume.type == FSType::linuxSwap || HasLostItsFolders(volume) || hasPartitionInTables(volume);
  return isGone ? 0 : volume.fileSystemSize;
}

/// Of an image for a CD that was written to a stick: nothing else of it tells where it ends.
std::uint64_t measureIso9660(Fdisk::SimpleDisk& disk) {
  constexpr std::uint64_t place = 32 << 10;
  constexpr std::size_t blocks = 80, blockSize = 128;
  Fdisk::AlignedBuffer buffer(disk.sectorSize());
  if (disk.io(IoOp::Read, place / disk.sectorSize(), buffer.data(), 1).failed()) return 0;
  const Common::ByteView volume(buffer.data(), disk.sectorSize());
  return product(volume.at<le32>(blocks)->value(), volume.at<le16>(blockSize)->value()) / disk.sectorSize();
}

}  // namespace

void ForeignNotes::examine(Fdisk::SimpleDisk& disk, const std::byte* piece, std::uint64_t place) {
  const Superblock super{disk, Common::ByteView(piece, pieceSize), place};
  if (const Measure ext = measureExtBySpare(super); ext && ext->before <= place) {
    extVolumes.emplace((place - ext->before) / disk.sectorSize(), ext->length / disk.sectorSize());
  }
  const Kind* kind = std::ranges::find_if(kinds, [&](const Kind& one) { return super.has(one.offset, one.magic); });
  const auto table = *super.bytes.at<Fdisk::Format::MbrSector>(0);
  const bool isGuest = place != 0 && place % disk.sectorSize() == 0 && isTableOfDisk(table);
  if ((kind == std::end(kinds) && !isGuest) || !examined_.insert(place).second) return;
  if (kind == std::end(kinds)) {
    guestPartitions.merge(readGuestTable(disk, place / disk.sectorSize(), table));
  } else if (auto volume = recognise(*kind, super)) {
    volumes.push_back(std::move(*volume));
  }
}

void ForeignNotes::examineWholeDisk(Fdisk::SimpleDisk& disk, bool hasPartitions) {
  if (std::exchange(isWholeDiskExamined_, true)) return;
  const std::uint64_t sectors = disk.lastSector() + 1;
  if (std::ranges::count(volumes, 0u, &Volume::start) == 0 && hasLuksWithoutFirstHeader(disk))
    volumes.push_back({.kind = foreignKindOf("crypto_LUKS"), .isEncrypted = true});
  for (const std::string& signature : findSignatures(disk, 0, sectors, LookAt::startAndEnd)) {
    if (isOfLibraryAlone(signature)) {
      // The controller of a RAID takes a disk whole.
      const std::uint64_t length = signature.ends_with("_raid_member") ? sectors
                                   : signature == "iso9660"            ? measureIso9660(disk)
                                                                       : 0;
      volumes.push_back({.length = std::min(length, sectors),
                         .kind = kindOf(signature),
                         .obstacle = signature == "iso9660" ? Obstacle::discImage : Obstacle::kind});
    } else if (!hasPartitions && foreignKindOf(signature).empty()) {
      if (const std::uint64_t length = measureOwnVolume(disk))
        volumes.push_back({.length = length, .kind = kindOf(signature), .obstacle = Obstacle::diskStart});
    }
  }
  for (const std::uint32_t size : {512, 4096}) {
    if (hasPartitions ? !hasMbrOnlyFor(size, disk) : !hasGptOnlyFor(size, disk)) continue;
    const std::string table = hasPartitions ? "MBR" : "GPT";
    const std::string kind = table + " (" + std::to_string(size) + " B/sector)";
    volumes.push_back({.length = sectors, .kind = kind, .obstacle = Obstacle::sectorSize});
  }
  if (std::ranges::count(volumes, 0u, &Volume::start) != 0) return;
  // The first groups with a spare superblock, of which one is enough. Small volumes have blocks of 1 KiB, and one in
  // front of the first group.
  for (const std::uint64_t blockSize : {4096, 2048, 1024}) {
    for (const std::uint64_t group : {1, 3, 5, 7}) {
      const std::uint64_t place = group * 8 * blockSize * blockSize + (blockSize == 1024 ? blockSize : 0);
      const FormerVolume ext = findFormerExt(disk, place);
      if (!ext) continue;
      formerVolumes.push_back(*ext);
      break;
    }
  }
  if (formerVolumes.empty()) {
    if (const FormerVolume ext = findFormerExtOfLongGroups(disk)) formerVolumes.push_back(*ext);
  }
  if (const FormerVolume xfs = findFormerXfs(disk)) formerVolumes.push_back(*xfs);
  if (const auto other = findVolumeWithoutSuperblock(disk)) {
    // mkfs.btrfs erases it, unless the volume ends in front of it.
    const bool reachesEnd = other->length + (1 << 20) / disk.sectorSize() > disk.lastSector();
    formerVolumes.push_back({.length = other->length,
                             .kind = kindOf(other->signature),
                             .lastUse = other->lastUse,
                             .leavesGptCopy = other->signature != "btrfs" || !reachesEnd,
                             .findFileAt = other->findFileAt});
  }
  if (const auto own = findVolumeWithoutBootRecord(disk)) {
    formerVolumes.push_back({.length = own->length,
                             .kind = Common::toUtf8(nameOfType(own->type)),
                             .lastUse = own->lastUse,
                             .leavesGptCopy = own->type != FSType::ntfs,
                             .findFileAt = own->findFileAt});
  }
}

void ForeignNotes::addCutOff(const GenericPartitionInfo& volume) {
  if (std::ranges::count(volumes, volume.start, &Volume::start) != 0) return;
  GenericPartitionInfo whole = volume;
  whole.size = std::uint64_t{1} << 48;
  if (ProbePartition(whole).failed() || whole.type == FSType::linuxSwap || isStrayBootRecord(whole) ||
      isJournalCopy(whole) || HasLostItsFolders(whole)) {
    return;
  }
  const std::uint64_t room = volume.drive->lastSector() + 1 - volume.start;
  const bool tellsUse = FindBirth(whole).has_value();  // FAT and exFAT tell how old their files are
  volumes.push_back({.start = volume.start,
                     .length = room,
                     .signature = volume.start,
                     .kind = Common::toUtf8(nameOfType(whole.type)),
                     .isCutOff = true,
                     .lastUse = tellsUse ? FindLastWrite(whole).value_or(0) : 0,
                     .obstacle = Obstacle::diskEnd});
}

void ForeignNotes::examineNextBoundary(Fdisk::SimpleDisk& disk, std::uint64_t sector) {
  const std::uint64_t mebibyte = (1 << 20) / disk.sectorSize(), start = Common::roundUp(sector, mebibyte);
  if (start > disk.lastSector() || !boundaries_.insert(start).second) return;
  const std::vector<std::string> found = findSignatures(disk, start, disk.lastSector() + 1 - start, LookAt::head);
  if (!found.empty() && std::ranges::all_of(found, isOfLibraryAlone)) {
    volumes.push_back({start, 0, start, kindOf(found.front())});
  }
}

}  // namespace resizer
