#include "fdisk/format/whole_disk_member.h"

#include <algorithm>
#include <boost/endian/buffers.hpp>
#include <string_view>

#include "common/byte_view.h"
#include "fdisk/buffer.h"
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

}  // namespace

bool isWholeDiskMember(SimpleDisk& disk) {
  AlignedBuffer sector(disk.sectorSize());
  return findKind(disk, sector) != nullptr;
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
