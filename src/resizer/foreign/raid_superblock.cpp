#include "resizer/foreign/raid_superblock.h"

#include <algorithm>
#include <boost/endian/buffers.hpp>
#include <ctime>

#include "fdisk/buffer.h"
#include "fdisk/format/mbr.h"
#include "resizer/foreign/signatures.h"

namespace resizer {

namespace {

using be32 = boost::endian::big_uint32_buf_t;
using le32 = boost::endian::little_uint32_buf_t;
using le64 = boost::endian::little_uint64_buf_t;

constexpr std::uint64_t piece = 512;             // what version 1 counts in
constexpr std::uint64_t year2001 = 978'307'200;  // a clock that was never set begins in 1970, 1980 or 2000

std::uint64_t toBytes(std::uint64_t pieces) {
  constexpr std::uint64_t most = ~std::uint64_t{0};
  return pieces > most / piece ? most : pieces * piece;
}

RaidUse describeUse(std::uint32_t level, std::uint64_t creation, std::uint64_t lastUse) {
  // Stripes and chains are marked when they are assembled, the others before whatever is written to them. A clock that
  // has fallen back, or was never set, proves nothing.
  constexpr std::uint32_t mirror = 1, lastWithSpareData = 10;
  const bool hasSpareData = level >= mirror && level <= lastWithSpareData;
  return {level == mirror, lastUse, hasSpareData && creation > year2001 && creation <= lastUse};
}

}  // namespace

bool RaidUse::isOlderThan(std::uint64_t birth) const {
  return last > year2001 && birth > last + day && birth < static_cast<std::uint64_t>(std::time(nullptr)) + day;
}

bool RaidUse::isNewerThan(std::uint64_t write) const {
  return write > year2001 && last > write + day && last < static_cast<std::uint64_t>(std::time(nullptr)) + day;
}

std::optional<RaidSuperblock> RaidSuperblock::read(Common::ByteView bytes, std::uint64_t place) {
  constexpr std::uint32_t validMagic = 0xA92B4EFC;
  if (bytes.size() < piece) return std::nullopt;
  // The old version has the byte order of the computer, which in many boxes with disks was the other one.
  const bool isBigEndian = bytes.at<be32>(0)->value() == validMagic;
  const auto small = [&](std::size_t offset) {
    return isBigEndian ? bytes.at<be32>(offset)->value() : bytes.at<le32>(offset)->value();
  };
  const auto large = [&](std::size_t offset) { return bytes.at<le64>(offset)->value(); };
  if (small(0) != validMagic) return std::nullopt;

  const std::uint32_t major = small(4), minor = small(8);
  if (major == 0 && minor == 90) {  // behind the data
    constexpr std::size_t creation = 24, level = 28, kibibytes = 32, lastUse = 128;
    const std::uint64_t data = std::uint64_t{small(kibibytes)} * 1024;
    return RaidSuperblock{data, data + (64 << 10), 0, false,
                          describeUse(small(level), small(creation), small(lastUse))};
  }

  constexpr std::size_t creation = 64, level = 72, dataStart = 128, dataSize = 136, ownPlace = 144, lastUse = 192;
  constexpr std::uint64_t seconds = 0xFF'FFFF'FFFF;  // beside the microseconds
  const std::uint64_t own = large(ownPlace);
  if (major != 1 || isBigEndian || own > place / piece) return std::nullopt;
  const std::uint64_t end = std::max(large(dataStart) + large(dataSize), own + 16);
  return RaidSuperblock{own * piece, toBytes(end), toBytes(large(dataStart)), true,
                        describeUse(small(level), large(creation) & seconds, large(lastUse) & seconds)};
}

std::uint64_t findLostData(Fdisk::SimpleDisk& disk, std::uint64_t start, const RaidSuperblock& raid) {
  const std::uint64_t room = disk.lastSector() + 1 - start, data = raid.data / disk.sectorSize();
  if (!raid.use.isMirror || data == 0 || data >= room) return 0;
  // Whatever can't be read may be there.
  const std::uint64_t count = std::min<std::uint64_t>((1 << 20) / disk.sectorSize(), room - data);
  Fdisk::AlignedBuffer bytes(count * disk.sectorSize());
  if (disk.readExactly(start + data, bytes.data(), count).failed()) return 0;
  const auto first = *Common::ByteView(bytes.data(), disk.sectorSize()).at<Fdisk::Format::MbrSector>(0);
  const bool isThere = first.isSigned() || !findSignatures(disk, start + data, room - data, LookAt::start).empty();
  return isThere ? 0 : start + data;
}

}  // namespace resizer
