/*
 * Keeps the old contents of the VBLK sectors that a store will change, and can put them back.
 * drawStoreLog only builds the sectors in memory and leaves writing them to its caller. A log is
 * one sector of head, followed by the entries as zlib packed them. Its place is noted nowhere: the
 * functions work it out from the heads with findRoomForLog, so a log is found again only while the
 * heads describe the same layout. The functions that look for a log first check the signature at
 * that place.
 */
#include "fdisk/ldm/store_log.h"

#include <zlib.h>

#include <algorithm>
#include <cstring>

#include "common/rounding.h"
#include "texts/ldm_errors.h"

namespace Fdisk::Ldm {

namespace {

constexpr std::string_view logSignature = "OLDVBLKS";

struct LogHead {
  FixedText<8> signature;
  Big32 checksum;                      // a CRC of the packed entries
  Big32 count;                         // of entries
  Big64 stamp;                         // of the store
  Big32 size;                          // of the packed entries, in bytes
  std::array<Big64, 60> formerStores;  // 0 for none
  std::array<std::uint8_t, 4> rest;
};
// The packed entries start in the sector right behind the head, so it must fill exactly one.
static_assert(sizeof(LogHead) == sectorSize);

/// A sector of the VBLK area, as it was.
struct Entry {
  Big32 place;
  std::array<std::byte, sectorSize> bytes;
};
// Entries are packed and unpacked as raw memory, so padding would become part of the log.
static_assert(sizeof(Entry) == 4 + sectorSize);

struct Stretch {
  std::uint64_t start = 0, count = 0;
};

/// The longest one of the private region that nothing of the format lies in.
Stretch findRoomForLog(const DatabaseHeads& heads) {
  const std::uint64_t length = heads.privHead.privLen.value();
  // With a length of 0, length - 1 wraps round to the largest number. The loop stops before it,
  // and the count stays 0, which the callers test for.
  std::vector<Stretch> taken = {{0, 1}, {length - 1, 1}, {length, 0}};
  for (const std::uint64_t place : tocBlockSectors) taken.push_back({place, 1});
  for (const Big64& place : heads.privHead.copyOffsets) taken.push_back({place.value(), 1});
  for (const TocBlock::Region& region : heads.toc.regions) taken.push_back({region.start.value(), region.size.value()});
  std::ranges::sort(taken, {}, &Stretch::start);

  Stretch longest;
  std::uint64_t next = 0;
  for (const Stretch& stretch : taken) {
    if (stretch.start > length) break;
    // If next is 2 and the next stretch starts at 17, the gap is sectors 2 to 16, a count of 15.
    // Of gaps equally long the first one stays, so the same heads give the same place.
    if (stretch.start > next && stretch.start - next > longest.count) longest = {next, stretch.start - next};
    // A stretch inside an earlier one must not move next back. Cutting start and count at the
    // length keeps a huge size in the heads from wrapping the sum round.
    next = std::max(next, std::min(length, stretch.start) + std::min(length, stretch.count));
  }
  // Up to here sectors count from the start of the private region, from here on from that of the
  // disk.
  longest.start += heads.privHead.privStart.value();
  return longest;
}

const Bytef* forZlib(const void* bytes) { return static_cast<const Bytef*>(bytes); }

std::uint32_t checksumOf(const std::vector<std::byte>& packed) {
  return static_cast<std::uint32_t>(crc32(0, forZlib(packed.data()), static_cast<uInt>(packed.size())));
}

constexpr std::uint64_t sectorsFor(std::uint64_t bytes) { return Common::divideUp(bytes, sectorSize); }

std::vector<std::byte> pack(const std::vector<Entry>& entries) {
  const uLong size = entries.size() * sizeof(Entry);
  // The bound covers the worst case, so the buffer is large enough even for data that doesn't
  // shrink. compress2 then sets packedSize to the bytes really used.
  uLongf packedSize = compressBound(size);
  std::vector<std::byte> packed(packedSize);
  compress2(reinterpret_cast<Bytef*>(packed.data()), &packedSize, forZlib(entries.data()), size, Z_BEST_COMPRESSION);
  packed.resize(packedSize);
  return packed;
}

// The caller gives entries its expected count first. Data that unpacks to fewer bytes fails just
// like data that needs more.
bool unpack(const std::vector<std::byte>& packed, std::vector<Entry>& entries) {
  const uLong size = entries.size() * sizeof(Entry);
  uLongf found = size;
  const int result =
      uncompress(reinterpret_cast<Bytef*>(entries.data()), &found, forZlib(packed.data()), packed.size());
  return result == Z_OK && found == size;
}

}  // namespace

// Both spans start with the area's first sector, and after must be at least as long as before.
Common::Error drawStoreLog(const DatabaseHeads& heads, std::uint64_t stamp, std::span<const std::byte> before,
                           std::span<const std::byte> after, StoreLog& log,
                           const std::vector<std::uint64_t>& formerStores) {
  std::vector<Entry> entries;
  for (std::size_t i = 0; i < before.size() / sectorSize; ++i) {
    const std::span<const std::byte> old = before.subspan(i * sectorSize, sectorSize);
    // Sector 0 is kept even if it stays the same, for it has the VMDB. So a log of a non-empty
    // area has at least one entry.
    if (i != 0 && std::memcmp(old.data(), &after[i * sectorSize], sectorSize) == 0) continue;
    Entry& entry = entries.emplace_back();
    entry.place = static_cast<std::uint32_t>(i);
    std::ranges::copy(old, entry.bytes.begin());
  }
  const std::vector<std::byte> packed = pack(entries);
  const Stretch room = findRoomForLog(heads);
  // The head needs a sector too: room for 10 takes at most 9 packed ones. No room at all fails
  // here as well.
  if (sectorsFor(packed.size()) >= room.count) {
    ldmTrace("No room to keep what the store changes");
    return Common::ErrorRecord::createWide(ErrorCode::ldmNotEnoughSpace, catalogueTexts[Text::ldmTooManyChanges]);
  }

  LogHead head{};
  std::ranges::copy(logSignature, head.signature.begin());
  head.checksum = checksumOf(packed);
  head.count = static_cast<std::uint32_t>(entries.size());
  head.stamp = stamp;
  head.size = static_cast<std::uint32_t>(packed.size());
  const std::size_t kept = std::min(formerStores.size(), head.formerStores.size());
  // Of 70 numbers the first 10 are dropped. With fewer than 60 the places behind them stay 0,
  // which readFormerStores passes over.
  std::copy(formerStores.end() - static_cast<std::ptrdiff_t>(kept), formerStores.end(), head.formerStores.begin());
  log.place = room.start;
  // Only whole sectors are written, so 700 packed bytes take two and the log three. The end of the
  // last one stays zero.
  log.sectors.assign((1 + sectorsFor(packed.size())) * sectorSize, std::byte{});
  std::ranges::copy(bytesOf(head), log.sectors.begin());
  std::ranges::copy(packed, log.sectors.begin() + sectorSize);
  return {};
}

bool hasStoreLog(SimpleDisk& disk, const DatabaseHeads& heads) {
  const Stretch room = findRoomForLog(heads);
  LogHead head;
  return room.count != 0 && readSigned(disk, room.start, logSignature, head).ok();
}

std::vector<std::uint64_t> readFormerStores(SimpleDisk& disk, const DatabaseHeads& heads) {
  const Stretch room = findRoomForLog(heads);
  LogHead head;
  std::vector<std::uint64_t> found;
  if (room.count == 0 || readSigned(disk, room.start, logSignature, head).failed()) return found;
  for (const Big64& store : head.formerStores) {
    if (store.value() != 0) found.push_back(store.value());
  }
  return found;
}

bool applyStoreLog(SimpleDisk& disk, const DatabaseHeads& heads, std::uint64_t stamp, std::span<std::byte> vblkArea) {
  const Stretch room = findRoomForLog(heads);
  LogHead head;
  if (room.count == 0 || readSigned(disk, room.start, logSignature, head).failed()) return false;
  const std::uint64_t sectors = vblkArea.size() / sectorSize, size = head.size.value();
  if (stamp != 0 && head.stamp.value() != stamp) return false;
  // A sector has at most one entry, so a larger count is wrong. Both limits come before the
  // allocations, which a damaged head could otherwise make huge.
  if (head.count.value() > sectors || sectorsFor(size) >= room.count) return false;
  std::vector<std::byte> packed(sectorsFor(size) * sectorSize);
  if (readSectors(disk, room.start + 1, packed).failed()) return false;
  // The checksum is of the packed bytes alone, without the zeros that fill up the last sector.
  packed.resize(size);
  std::vector<Entry> entries(head.count.value());
  if (head.checksum.value() != checksumOf(packed) || !unpack(packed, entries)) return false;
  // All places are checked before the first copy, so that false leaves the area untouched.
  if (std::ranges::any_of(entries, [&](const Entry& entry) { return entry.place.value() >= sectors; })) return false;
  for (const Entry& entry : entries) {
    std::ranges::copy(entry.bytes, vblkArea.begin() + std::ptrdiff_t{entry.place.value()} * sectorSize);
  }
  return true;
}

Common::Error eraseStoreLog(SimpleDisk& disk, const DatabaseHeads& heads) {
  const Stretch room = findRoomForLog(heads);
  LogHead head;
  if (room.count == 0 || readSigned(disk, room.start, logSignature, head).failed()) return {};
  // A damaged size must not make the zeros reach past the room. The count isn't 0 here, so the
  // subtraction can't wrap.
  const std::uint64_t kept = std::min(sectorsFor(head.size.value()), room.count - 1);
  return writeSectors(disk, room.start, std::vector<std::byte>((1 + kept) * sectorSize));
}

}  // namespace Fdisk::Ldm
