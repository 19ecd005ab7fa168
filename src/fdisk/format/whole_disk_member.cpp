#include "fdisk/format/whole_disk_member.h"

#include <algorithm>
#include <boost/endian/buffers.hpp>
#include <ctime>
#include <string_view>

#include "common/byte_view.h"
#include "fdisk/buffer.h"
#include "fdisk/format/gpt.h"
#include "fdisk/format/mbr.h"
#include "fdisk/kept_write.h"
#include "fdisk/ldm/group/disk.h"

namespace Fdisk::Format {

namespace {

using namespace std::string_view_literals;

/// Each superblock notes where it lies itself, in pieces of 512 bytes from its member's start. That of a partition says
/// something else.
struct Kind {
  std::string_view mark;
  std::size_t markPlace, ownPlace;
  std::size_t creationPlace, lastUsePlace;  // of times; 0: it notes none
};
constexpr Kind kinds[] = {{"\xFC\x4E\x2B\xA9\1\0\0\0"sv, 0, 144, 64, 192},
                          {"\xC6\x85\x73\xF6\x4E\x1A\x45\xCA"sv, 24, 8, 0, 200}};

Common::ByteView superblockIn(const AlignedBuffer& sector) {
  return Common::ByteView(sector.bytes()).part(memberPlace % sector.bytes().size());
}

/// Also reads the sector that holds the superblock. kind: null for none.
Common::Error findKind(SimpleDisk& disk, AlignedBuffer& sector, const Kind*& kind) {
  kind = nullptr;
  const std::uint64_t number = memberPlace / disk.sectorSize();
  if (number > disk.lastSector()) return {};
  if (Common::Error error = disk.readExactly(number, sector.data(), 1); error.failed()) return error;
  const Common::ByteView superblock = superblockIn(sector);
  const auto isThere = [&](const Kind& known) {
    const auto own = superblock.at<boost::endian::little_uint64_buf_t>(known.ownPlace);
    const auto mark = superblock.part(known.markPlace, known.mark.size()).bytes();
    return own && own->value() == memberPlace / 512 && std::ranges::equal(mark, std::as_bytes(std::span(known.mark)));
  };
  const Kind* found = std::ranges::find_if(kinds, isThere);
  if (found != std::end(kinds)) kind = found;
  return {};
}

/// isMember: the superblock is there, and not only its sector unreadable.
bool isGptLeftByMember(SimpleDisk& disk, bool isMember) {
  const std::optional<Gpt> gpt = Gpt::read(disk);
  if (!gpt) return true;
  bool isEmpty = true;
  for (std::uint32_t slot = 0; slot < gpt->slots(); ++slot) isEmpty &= gpt->entry(slot).isFree();
  if (!isMember) return isEmpty;
  const std::uint64_t place = memberPlace / disk.sectorSize(), entries = gpt->primaryArray();
  // Large sectors have the header there.
  return isEmpty || place == 1 || (place >= entries && place < entries + gpt->arraySectors(disk));
}

/// For how long a disk was something, in seconds since 1970. 0: nothing tells.
struct Lifetime {
  std::uint64_t start = 0, end = 0;

  /// Clocks differ by hours, and some were never set or have fallen back.
  bool endedBefore(const Lifetime& next) const {
    constexpr std::uint64_t day = 24 * 60 * 60, year2000 = 946'684'800;
    const std::uint64_t now = std::time(nullptr);
    const std::uint64_t nextUse = next.end < now + day ? next.end : next.start;  // this clock may have fallen back
    return end > year2000 && start <= end && end < next.start && next.start <= next.end + day && end + day < nextUse &&
           nextUse < now + day;
  }
};

Lifetime lifetimeOf(const Kind& member, Common::ByteView superblock) {
  const auto timeAt = [&](std::size_t place) -> std::uint64_t {
    return place ? superblock.at<boost::endian::little_uint32_buf_t>(place)->value() : 0;
  };
  return {timeAt(member.creationPlace), timeAt(member.lastUsePlace)};
}

std::uint64_t toSeconds(const Ldm::Big64& stamp) {
  constexpr std::uint64_t steps = 10'000'000, before1970 = 11'644'473'600;  // of a clock that began in 1601
  return std::max(stamp.value() / steps, before1970) - before1970;
}

MemberClaim claimOnDynamicDisk(SimpleDisk& disk, Lifetime inRaid, Ldm::DatabaseHeads heads) {
  // Windows notes in the headers when the disk became dynamic, and in the database when that was stored last.
  const std::uint64_t start = toSeconds(heads.privHead.timestamp);
  Lifetime inGroup{start, start};
  if (ValidateDatabase(disk, heads).ok()) {
    inGroup.end = std::max(start, toSeconds(heads.vmdb.timestamp));
  } else {
    inRaid.start = inRaid.end;  // its data may have taken the place
  }
  if (inGroup.endedBefore(inRaid)) return MemberClaim::certain;
  // An old RAID may be used again by a system that finds its mark, and a disk that joins one doesn't tell when.
  return inRaid.endedBefore(inGroup) ? MemberClaim::none : MemberClaim::doubtful;
}

}  // namespace

bool isWholeDiskMember(SimpleDisk& disk) {
  AlignedBuffer sector(disk.sectorSize());
  const Kind* kind = nullptr;
  return findKind(disk, sector, kind).ok() && kind;
}

MemberClaim claimOfMember(SimpleDisk& disk) {
  AlignedBuffer sector(disk.sectorSize());
  MbrSector mbr;
  const Kind* kind = nullptr;
  const bool isUnread = findKind(disk, sector, kind).failed();
  if (!kind && !isUnread) return MemberClaim::none;
  if (readTable(disk, 0, mbr).failed()) mbr = {};
  const Ldm::LdmDisk dynamic = Ldm::detectDiskStyle(0, disk);
  if (dynamic.diskType == Ldm::LdmDiskType::Dynamic) {
    return kind ? claimOnDynamicDisk(disk, lifetimeOf(*kind, superblockIn(sector)), dynamic.heads) : MemberClaim::none;
  }
  const MemberClaim claim = kind ? MemberClaim::certain : MemberClaim::doubtful;
  if (!mbr.isSigned()) return claim;
  bool namesGpt = false;
  for (unsigned slot = 0; slot < mbr.entries.size(); ++slot) {
    const std::uint8_t type = mbr.typeOf(slot).type;
    if (type == 0 || mbr.entries[slot].count.value() == 0) continue;
    if (type != MbrEntry::protectiveType) return MemberClaim::none;
    namesGpt = true;
  }
  return !namesGpt || isGptLeftByMember(disk, kind != nullptr) ? claim : MemberClaim::none;
}

Common::Error endWholeDiskMember(SimpleDisk& disk) {
  AlignedBuffer sector(disk.sectorSize());
  const Kind* kind = nullptr;
  if (findKind(disk, sector, kind).failed()) {
    std::ranges::fill(sector.bytes(), std::byte{0});
  } else if (kind) {
    std::fill_n(sector.data() + memberPlace % disk.sectorSize() + kind->markPlace, kind->mark.size(), std::byte{0});
  } else {
    return {};
  }
  const Common::Error error = writeKept(disk, memberPlace / disk.sectorSize(), sector.data(), 1);
  return error.ok() ? disk.sync() : error;
}

}  // namespace Fdisk::Format
