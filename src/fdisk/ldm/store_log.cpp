#include "fdisk/ldm/store_log.h"

#include <zlib.h>

#include <algorithm>
#include <cstring>

namespace Fdisk::Ldm {

namespace {

constexpr std::string_view logSignature = "OLDVBLKS";

struct LogHead {
  FixedText<8> signature;
  Big32 checksum;  // a CRC of the kept sectors and their places
  Big32 count;
  Big64 stamp;  // of the store
  std::array<Big16, 244> places;
};
static_assert(sizeof(LogHead) == sectorSize);

struct Stretch {
  std::uint64_t start = 0, count = 0;
};

/// The longest one of the private region that nothing of the format lies in.
Stretch findRoomForLog(const DatabaseHeads& heads) {
  const std::uint64_t length = heads.privHead.privLen.value();
  std::vector<Stretch> taken = {{0, 1}, {length - 1, 1}, {length, 0}};
  for (const std::uint64_t place : tocBlockSectors) taken.push_back({place, 1});
  for (const Big64& place : heads.privHead.copyOffsets) taken.push_back({place.value(), 1});
  for (const TocBlock::Region& region : heads.toc.regions) taken.push_back({region.start.value(), region.size.value()});
  std::ranges::sort(taken, {}, &Stretch::start);

  Stretch longest;
  std::uint64_t next = 0;
  for (const Stretch& stretch : taken) {
    if (stretch.start > length) break;
    if (stretch.start > next && stretch.start - next > longest.count) longest = {next, stretch.start - next};
    next = std::max(next, std::min(length, stretch.start) + std::min(length, stretch.count));
  }
  longest.start += heads.privHead.privStart.value();
  return longest;
}

std::uint32_t checksumOf(const LogHead& head, std::span<const std::byte> sectors) {
  const auto add = [](uLong sum, const void* bytes, std::size_t size) {
    return crc32(sum, static_cast<const Bytef*>(bytes), static_cast<uInt>(size));
  };
  return static_cast<std::uint32_t>(
      add(add(0, head.places.data(), sizeof head.places), sectors.data(), sectors.size()));
}

}  // namespace

Common::Error writeStoreLog(SimpleDisk& disk, const DatabaseHeads& heads, std::uint64_t stamp,
                            std::span<const std::uint16_t> places, std::span<const std::byte> vblkArea) {
  const Stretch room = findRoomForLog(heads);
  LogHead head{};
  if (places.size() > head.places.size() || places.size() >= room.count) {
    return ldmError(ErrorCode::ldmNotEnoughSpace, "No room to keep what the store changes");
  }
  std::vector<std::byte> sectors;
  for (std::size_t i = 0; i < places.size(); ++i) {
    head.places[i] = places[i];
    const std::span<const std::byte> old = vblkArea.subspan(std::size_t{places[i]} * sectorSize, sectorSize);
    sectors.insert(sectors.end(), old.begin(), old.end());
  }
  std::ranges::copy(logSignature, head.signature.begin());
  head.count = static_cast<std::uint32_t>(places.size());
  head.stamp = stamp;
  head.checksum = checksumOf(head, sectors);
  const std::span<const std::byte> headBytes = bytesOf(head);
  sectors.insert(sectors.begin(), headBytes.begin(), headBytes.end());
  return writeSectors(disk, room.start, sectors);
}

bool applyStoreLog(SimpleDisk& disk, const DatabaseHeads& heads, std::uint64_t stamp, std::span<std::byte> vblkArea) {
  const Stretch room = findRoomForLog(heads);
  LogHead head;
  if (room.count == 0 || readSigned(disk, room.start, logSignature, head).failed()) return false;
  const std::size_t count = head.count.value();
  if (head.stamp.value() != stamp || count > head.places.size() || count >= room.count) return false;
  std::vector<std::byte> sectors(count * sectorSize);
  if (readSectors(disk, room.start + 1, sectors).failed() || head.checksum.value() != checksumOf(head, sectors)) {
    return false;
  }
  for (std::size_t i = 0; i < count; ++i) {
    if (head.places[i].value() >= vblkArea.size() / sectorSize) return false;
    std::memcpy(&vblkArea[std::size_t{head.places[i].value()} * sectorSize], &sectors[i * sectorSize], sectorSize);
  }
  return true;
}

Common::Error eraseStoreLog(SimpleDisk& disk, const DatabaseHeads& heads) {
  const Stretch room = findRoomForLog(heads);
  LogHead head;
  if (room.count == 0 || readSigned(disk, room.start, logSignature, head).failed()) return {};
  const std::uint64_t kept = std::min<std::uint64_t>(head.count.value(), room.count - 1);
  return writeSectors(disk, room.start, std::vector<std::byte>((1 + kept) * sectorSize));
}

}  // namespace Fdisk::Ldm
