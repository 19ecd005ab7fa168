#include "fdisk/format/whole_disk_member.h"

#include <algorithm>
#include <boost/endian/buffers.hpp>
#include <string_view>

#include "common/byte_view.h"
#include "fdisk/buffer.h"
#include "fdisk/format/gpt.h"
#include "fdisk/format/mbr.h"
#include "fdisk/gpt_types.h"
#include "fdisk/kept_write.h"

namespace Fdisk::Format {

namespace {

using namespace std::string_view_literals;

/// Each superblock notes where it lies itself, in pieces of 512 bytes from its member's start. That of a partition says
/// something else.
struct Kind {
  std::string_view mark;
  std::size_t markPlace, ownPlace;
};
constexpr Kind kinds[] = {{"\xFC\x4E\x2B\xA9\1\0\0\0"sv, 0, 144}, {"\xC6\x85\x73\xF6\x4E\x1A\x45\xCA"sv, 24, 8}};

/// Also reads the sector that holds the superblock.
const Kind* findKind(SimpleDisk& disk, AlignedBuffer& sector) {
  const std::uint64_t number = memberPlace / disk.sectorSize();
  if (number > disk.lastSector() || disk.readExactly(number, sector.data(), 1).failed()) return nullptr;
  const Common::ByteView superblock = Common::ByteView(sector.bytes()).part(memberPlace % disk.sectorSize());
  const auto isThere = [&](const Kind& kind) {
    const auto own = superblock.at<boost::endian::little_uint64_buf_t>(kind.ownPlace);
    const auto mark = superblock.part(kind.markPlace, kind.mark.size()).bytes();
    return own && own->value() == memberPlace / 512 && std::ranges::equal(mark, std::as_bytes(std::span(kind.mark)));
  };
  const Kind* found = std::ranges::find_if(kinds, isThere);
  return found == std::end(kinds) ? nullptr : found;
}

bool isGptLeftByMember(SimpleDisk& disk) {
  const std::optional<Gpt> gpt = Gpt::read(disk);
  if (!gpt) return true;
  bool isEmpty = true;
  for (std::uint32_t slot = 0; slot < gpt->slots(); ++slot) {
    const GptEntry entry = gpt->entry(slot);
    const bool isDynamic = entry.type == GptType::ldmMetadata || entry.type == GptType::ldmData;
    if (isDynamic && !gpt->mayBeOld()) return false;
    isEmpty &= entry.isFree();
  }
  const std::uint64_t place = memberPlace / disk.sectorSize(), entries = gpt->primaryArray();
  // Large sectors have the header there.
  return isEmpty || place == 1 || (place >= entries && place < entries + gpt->arraySectors(disk));
}

}  // namespace

bool isWholeDiskMember(SimpleDisk& disk) {
  AlignedBuffer sector(disk.sectorSize());
  return findKind(disk, sector) != nullptr;
}

bool isLeftByMember(SimpleDisk& disk) {
  MbrSector mbr;
  if (!isWholeDiskMember(disk) || readTable(disk, 0, mbr).failed()) return false;
  if (!mbr.isSigned()) return true;
  bool namesGpt = false;
  for (unsigned slot = 0; slot < mbr.entries.size(); ++slot) {
    const std::uint8_t type = mbr.typeOf(slot).type;
    if (type == 0 || mbr.entries[slot].count.value() == 0) continue;
    if (type != MbrEntry::protectiveType) return false;
    namesGpt = true;
  }
  return !namesGpt || isGptLeftByMember(disk);
}

Common::Error endWholeDiskMember(SimpleDisk& disk) {
  AlignedBuffer sector(disk.sectorSize());
  const Kind* kind = findKind(disk, sector);
  if (!kind) return {};
  std::fill_n(sector.data() + memberPlace % disk.sectorSize() + kind->markPlace, kind->mark.size(), std::byte{0});
  const Common::Error error = writeKept(disk, memberPlace / disk.sectorSize(), sector.data(), 1);
  return error.ok() ? disk.sync() : error;
}

}  // namespace Fdisk::Format
