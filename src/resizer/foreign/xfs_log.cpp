#include "resizer/foreign/xfs_log.h"

#include <algorithm>
#include <array>
#include <boost/endian/buffers.hpp>
#include <cstddef>
#include <cstring>
#include <optional>
#include <string>

#include "fdisk/buffer.h"
#include "resizer/foreign/read_sectors.h"

namespace resizer {

namespace {

using boost::endian::big_uint32_buf_t;
using boost::endian::big_uint64_buf_t;
using boost::endian::little_uint64_buf_t;

constexpr std::size_t piece = 512;  // what the log counts in, whatever the disk's sectors are
using VolumeId = std::array<std::byte, 16>;

/// As far as it leads to the log.
struct XfsSuperblock {
  std::array<std::byte, 4> magic;
  big_uint32_buf_t blockSize;
  std::array<std::byte, 24> sizes;
  VolumeId id;
  big_uint64_buf_t
      log;  // the group in front, then as many bits for the block in it as a group needs. 0: on another disk
  std::array<std::byte, 28> folders;
  big_uint32_buf_t blocksInGroup;
  std::array<std::byte, 8> otherSizes;
  big_uint32_buf_t logBlocks;
  std::array<std::byte, 24> shifts;
  std::uint8_t groupShift;
};
static_assert(offsetof(XfsSuperblock, id) == 32 && offsetof(XfsSuperblock, blocksInGroup) == 84 &&
              offsetof(XfsSuperblock, logBlocks) == 96 && offsetof(XfsSuperblock, groupShift) == 124);

/// Opens a record of the log.
struct XfsLogRecord {
  static constexpr std::uint32_t validMagic = 0xFEEDBABE;
  static constexpr std::size_t wordsInHeader = 64;

  big_uint32_buf_t magic, round, version;
  big_uint32_buf_t length;  // of its content, in bytes
  std::array<std::byte, 24> places;
  big_uint32_buf_t parts;
  std::array<big_uint32_buf_t, wordsInHeader> firstWords;  // of the content's pieces, which have the round there
  big_uint32_buf_t format;
  VolumeId volume;
  big_uint32_buf_t longest;  // over 32 KiB, there are more headers with first words
};
static_assert(offsetof(XfsLogRecord, firstWords) == 44 && offsetof(XfsLogRecord, longest) == 320);

/// Opens each part of a record's content.
struct XfsLogPart {
  big_uint32_buf_t transaction, length;
  std::array<std::byte, 4> flags;
};

/// A part that describes a file or folder. In the byte order of the computer that wrote it: only little-endian ones are
/// known here.
struct XfsLoggedInode {
  std::array<char, 2> magic;
  std::array<std::byte, 2> mode;
  std::uint8_t version;
  std::array<std::byte, 27> fields;
  little_uint64_buf_t access;  // reading alone may fill the log
  little_uint64_buf_t modification;
  little_uint64_buf_t change;  // by the system's own clock, which no program sets
  std::array<std::byte, 64> otherFields;
  little_uint64_buf_t moreFlags;  // from version 3 on

  /// Of a part with so many bytes. What doesn't fit into a record goes on in the next one.
  bool isWhole(std::uint32_t length) const {
    return magic == std::array{'N', 'I'} &&
           length >= (version < 3 ? offsetof(XfsLoggedInode, otherFields) : sizeof *this);
  }
  std::uint64_t lastUse() const { return std::max(toSeconds(access.value()), toSeconds(change.value())); }

 private:
  std::uint64_t toSeconds(std::uint64_t time) const {
    constexpr std::uint64_t countsNanoseconds = 8, nanoseconds = 1'000'000'000, first = std::uint64_t{1} << 31;
    if (version < 3 || (moreFlags.value() & countsNanoseconds) == 0) {
      return static_cast<std::uint64_t>(std::max(static_cast<std::int32_t>(time), 0));
    }
    return time / nanoseconds - std::min(time / nanoseconds, first);
  }
};
static_assert(offsetof(XfsLoggedInode, change) == 48 && offsetof(XfsLoggedInode, moreFlags) == 120);

/// By the records that begin in these bytes of the log.
std::uint64_t findLatestUse(std::string log, const VolumeId& volume) {
  constexpr std::size_t wordsPerHeader = XfsLogRecord::wordsInHeader, longestByOneHeader = wordsPerHeader * piece;
  const Common::ByteView view(log.data(), log.size());
  std::uint64_t latest = 0;
  for (std::size_t place = 0; place < log.size(); place += piece) {
    const auto record = view.at<XfsLogRecord>(place);
    if (!record || record->magic.value() != XfsLogRecord::validMagic || record->volume != volume) continue;
    const std::size_t headers = std::max<std::size_t>(1, record->longest.value() / longestByOneHeader);
    const std::size_t first = place + headers * piece;
    if (first >= log.size()) break;
    const std::size_t end = first + std::min<std::size_t>(record->length.value(), log.size() - first);
    for (std::size_t i = 0; first + i * piece < end; ++i) {
      const std::size_t header = i / wordsPerHeader, word = i % wordsPerHeader * sizeof(big_uint32_buf_t);
      if (header >= headers) break;
      const std::size_t from = header == 0 ? place + offsetof(XfsLogRecord, firstWords) + word
                                           : place + header * piece + sizeof(big_uint32_buf_t) + word;
      std::memcpy(&log[first + i * piece], &log[from], sizeof(big_uint32_buf_t));
    }
    // Behind the last part, the room up to the next piece or stripe has remains.
    std::size_t part = first;
    for (std::uint32_t i = 0; i < record->parts.value() && part < end; ++i) {
      const auto head = view.at<XfsLogPart>(part);
      const auto inode = view.part(part + sizeof(XfsLogPart)).at<XfsLoggedInode>(0);
      if (!head || !inode) break;
      if (inode->isWhole(head->length.value())) latest = std::max(latest, inode->lastUse());
      part += sizeof(XfsLogPart) + head->length.value();
    }
    place = (end - 1) / piece * piece;
  }
  return latest;
}

}  // namespace

XfsLogUse readXfsLog(Fdisk::SimpleDisk& disk, Common::ByteView superblock, std::uint64_t place) {
  constexpr std::uint64_t step = 4096, mostRead = 1 << 20, longestLog = std::uint64_t{2} << 30;
  const auto super = superblock.at<XfsSuperblock>(0);
  if (!super || super->log.value() == 0 || super->groupShift > 31 || super->blockSize.value() > 65536) return {};
  const std::uint64_t group = super->log.value() >> super->groupShift;
  const std::uint64_t block = super->log.value() & ((std::uint64_t{1} << super->groupShift) - 1);
  const std::uint64_t length = std::uint64_t{super->logBlocks.value()} * super->blockSize.value();
  if (group > UINT32_MAX || length < step || length > longestLog) return {};
  const std::uint64_t start = place + (group * super->blocksInGroup.value() + block) * super->blockSize.value();
  // The log is a ring. Each piece has the number of the round that wrote it, or 0 if none has since a repair.
  const std::uint32_t sectorSize = disk.sectorSize();
  Fdisk::AlignedBuffer sector(sectorSize);
  const auto readRound = [&](std::uint64_t number) -> std::optional<std::uint32_t> {
    const std::uint64_t first = start + number * step;
    if (first % sectorSize != 0 || first / sectorSize > disk.lastSector()) return std::nullopt;
    // What can't be read is no lost log.
    if (disk.readExactly(first / sectorSize, sector.data(), 1).failed()) return std::nullopt;
    const auto words = *Common::ByteView(sector.data(), sectorSize).at<std::array<big_uint32_buf_t, 2>>(0);
    return words[words[0].value() == XfsLogRecord::validMagic ? 1 : 0].value();
  };
  const std::optional<std::uint32_t> latest = readRound(0);
  if (latest == 0) return {.lostLog = start};  // making the volume begins the first round
  std::uint64_t last = 0, next = length / step;
  while (next - last > 1) {
    const std::uint64_t middle = last + (next - last) / 2;
    const std::optional<std::uint32_t> round = readRound(middle);
    if (!round || !latest) return {};  // a worn disk takes long over each try
    if (*round != 0 && *round != *latest && *round + 1 != *latest) return {.lostLog = start + middle * step};
    (round == latest ? last : next) = middle;
  }
  for (const std::uint64_t end : {next * step, length / step * step}) {
    const std::uint64_t count = std::min(end, mostRead);
    const std::uint64_t time = findLatestUse(readSectors(disk, start + end - count, count), super->id);
    // What lies farther back may be years older than what it doesn't tell of.
    if (time != 0 || count == mostRead) return {.last = time};
  }
  return {};
}

}  // namespace resizer
