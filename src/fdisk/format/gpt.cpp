#include "fdisk/format/gpt.h"

#include <zlib.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <functional>
#include <iterator>
#include <utility>

#include "common/rounding.h"
#include "fdisk/buffer.h"
#include "fdisk/format/mbr.h"
#include "fdisk/format/remains.h"
#include "fdisk/kept_write.h"
#include "fdisk/table_errors.h"

namespace Fdisk::Format {

namespace {

constexpr std::array<char, 8> signature = {'E', 'F', 'I', ' ', 'P', 'A', 'R', 'T'};
constexpr std::uint64_t primaryPlace = 1;
constexpr std::uint32_t maxEntries = 16384;
constexpr std::uint64_t maxArrayBytes = 16 << 20;
constexpr std::uint64_t smallestArrayBytes = 16384;  // the format's least room for entries

std::uint32_t crc(std::span<const std::byte> bytes) {
  return static_cast<std::uint32_t>(crc32_z(0, reinterpret_cast<const Bytef*>(bytes.data()), bytes.size()));
}

std::uint64_t sectorsFor(std::uint64_t bytes, const SimpleDisk& disk) {
  return Common::divideUp(bytes, disk.sectorSize());
}

/// Where partitions begin today.
std::uint64_t firstMebibyte(const SimpleDisk& disk) { return (1 << 20) / disk.sectorSize(); }

/// Reads the sectors that the bytes take, and says whether the bytes stand there.
bool holds(SimpleDisk& disk, std::uint64_t sector, std::span<const std::byte> bytes, AlignedBuffer& buffer) {
  const std::uint64_t count = sectorsFor(bytes.size(), disk);
  buffer.allocate(count * disk.sectorSize());
  if (disk.io(IoOp::Read, sector, buffer.data(), count).ok()) {
    return std::memcmp(buffer.data(), bytes.data(), bytes.size()) == 0;
  }
  // What can't be read may still be written: the disk gives it a new place then.
  std::ranges::fill(buffer.bytes(), std::byte{0});
  return false;
}

/// Writes bytes from the start of a sector on, unless they stand there already. What follows them stays.
Common::Error putBytes(SimpleDisk& disk, std::uint64_t sector, std::span<const std::byte> bytes) {
  AlignedBuffer buffer(disk.sectorSize());
  if (holds(disk, sector, bytes, buffer)) return {};
  std::memcpy(buffer.data(), bytes.data(), bytes.size());
  return writeKept(disk, sector, buffer.data(), sectorsFor(bytes.size(), disk));
}

Common::Error eraseHeader(SimpleDisk& disk, std::uint64_t place) {
  return putBytes(disk, place, std::vector<std::byte>(sizeof(GptHeader)));
}

/// Whether a tool such as wipefs has erased the signatures of the whole disk, and nothing else. Sector 0 still names
/// the GPT then; a newer table has taken its place.
bool lostItsSignatures(SimpleDisk& disk) {
  MbrSector mbr;
  return readTable(disk, 0, mbr).ok() && mbr.bootSignature.value() == 0 &&
         std::ranges::count(mbr.entries, MbrEntry::protectiveType, &MbrEntry::type) != 0;
}

std::vector<std::byte> sealHeader(GptHeader header, std::span<const std::byte> rest) {
  header.headerCrc = 0;
  std::vector<std::byte> bytes(sizeof header + rest.size());
  std::memcpy(bytes.data(), &header, sizeof header);
  std::copy(rest.begin(), rest.end(), bytes.begin() + sizeof header);
  header.headerCrc = crc(bytes);
  std::memcpy(bytes.data(), &header, sizeof header);
  return bytes;
}

}  // namespace

Common::WString GptEntry::getName() const {
  Common::WString text;
  for (const auto& unit : name) {
    if (unit.value() == 0) break;
    text += static_cast<char16_t>(unit.value());
  }
  return text;
}

void GptEntry::setName(Common::WStringView text) {
  if (text.size() > name.size()) {
    const bool cutsPair = (text[name.size() - 1] & 0xFC00) == 0xD800;
    text = text.substr(0, name.size() - cutsPair);
  }
  name = {};
  std::copy(text.begin(), text.end(), name.begin());
}

std::optional<Gpt> Gpt::readHeader(SimpleDisk& disk, std::uint64_t place) {
  if (place == 0 || place > disk.lastSector()) return std::nullopt;
  AlignedBuffer buffer(disk.sectorSize());
  if (disk.io(IoOp::Read, place, buffer.data(), 1).failed()) return std::nullopt;

  Gpt gpt;
  std::memcpy(&gpt.header_, buffer.data(), sizeof gpt.header_);
  const std::uint32_t size = gpt.header_.headerSize.value();
  if (size < sizeof(GptHeader) || size > disk.sectorSize()) return std::nullopt;
  if (isZero(std::as_bytes(std::span(gpt.header_.signature))) && lostItsSignatures(disk)) {
    gpt.header_.signature = signature;
    std::memcpy(buffer.data(), signature.data(), signature.size());
  }
  if (gpt.header_.signature != signature) return std::nullopt;
  gpt.headerRest_.assign(buffer.data() + sizeof(GptHeader), buffer.data() + size);
  const std::vector<std::byte> good = sealHeader(gpt.header_, gpt.headerRest_);
  if (std::memcmp(good.data(), buffer.data(), size) != 0 || gpt.header_.ownSector.value() != place) return std::nullopt;

  gpt.current_ = place == primaryPlace ? primary : backup;
  gpt.copies_[gpt.current_] = {place, gpt.header_.arraySector.value()};
  if (!gpt.isSound(disk)) return std::nullopt;
  gpt.isCutOff_ = gpt.lastUsable() > disk.lastSector();
  return gpt;
}

/// Whether nothing that the table consists of lies where partitions do, or the next change would write over them. A
/// backup copy may lie between them: see keepBackup().
bool Gpt::isClear(std::uint64_t first, std::uint64_t count) const {
  if (first > lastUsable() || first + count <= firstUsable()) return true;
  for (std::uint32_t slot = 0; slot < slots(); ++slot) {
    const GptEntry used = entry(slot);
    if (!used.isFree() && used.first.value() < first + count && used.last.value() >= first) return false;
  }
  return true;
}

/// Some programs copy the first header to the disk's end with the place of its entries.
bool Gpt::sharesEntries() const { return current_ == backup && copies_[backup].array == primaryPlace + 1; }

bool Gpt::isSound(const SimpleDisk& disk) const {
  const std::uint64_t entrySize = header_.entrySize.value();
  if (slots() == 0 || slots() > maxEntries || entrySize < sizeof(GptEntry) || !std::has_single_bit(entrySize) ||
      slots() * entrySize > maxArrayBytes) {
    return false;
  }
  if (firstUsable() > std::min(lastUsable(), disk.lastSector())) return false;

  const Copy& own = copies_[current_];
  const std::uint64_t sectors = arraySectors(disk);
  const std::uint64_t begin = current_ == backup ? primaryPlace + 1 + sectors : primaryPlace;
  const auto isInside = [&](std::uint64_t first, std::uint64_t count) {
    return first >= begin && first <= disk.lastSector() && count <= disk.lastSector() + 1 - first;
  };
  const bool overItself = own.header >= own.array && own.header - own.array < sectors;
  return isInside(own.header, 1) && (sharesEntries() || isInside(own.array, sectors)) && !overItself &&
         (current_ == backup || firstUsable() > primaryPlace);
}

std::optional<Gpt> Gpt::readCopy(SimpleDisk& disk, std::uint64_t place) {
  std::optional<Gpt> gpt = readHeader(disk, place);
  if (!gpt) return std::nullopt;
  const std::size_t size = std::size_t{gpt->slots()} * gpt->header_.entrySize.value();
  const std::uint64_t sectors = gpt->arraySectors(disk);
  AlignedBuffer buffer(sectors * disk.sectorSize());
  if (disk.io(IoOp::Read, gpt->header_.arraySector.value(), buffer.data(), sectors).failed()) return std::nullopt;
  if (crc({buffer.data(), size}) != gpt->header_.arrayCrc.value()) return std::nullopt;
  gpt->array_.assign(buffer.data(), buffer.data() + size);
  const Copy& own = gpt->copies_[gpt->current_];
  return gpt->isClear(own.header, 1) && gpt->isClear(own.array, sectors) ? gpt : std::nullopt;
}

/// The sectors with a header among those where cutToDisk() may have put one.
std::vector<std::uint64_t> Gpt::findHeadersInFront(SimpleDisk& disk) {
  const std::uint64_t size = disk.sectorSize(), end = std::min(firstMebibyte(disk), disk.lastSector());
  std::vector<std::uint64_t> places;
  AlignedBuffer buffer(1 << 16);
  const auto look = [&](std::uint64_t first, std::uint64_t count) {
    if (disk.io(IoOp::Read, first, buffer.data(), count).failed()) return false;
    for (std::uint64_t i = 0; i < count; ++i) {
      const bool isSigned = std::memcmp(buffer.data() + i * size, signature.data(), signature.size()) == 0;
      if (isSigned && readHeader(disk, first + i)) places.push_back(first + i);
    }
    return true;
  };
  for (std::uint64_t first = primaryPlace + 1; first < end; first += buffer.size() / size) {
    const std::uint64_t count = std::min(end - first, buffer.size() / size);
    if (look(first, count)) continue;
    // Not all of them are bad. But a dying disk may take half a minute for each that is.
    for (std::uint64_t i = count, bad = 0; i-- > 0 && bad < 4;) bad += !look(first + i, 1);
  }
  return places;
}

/// Right in front of the partitions that the first copy's entries name.
std::vector<std::uint64_t> Gpt::findPlacesBetween(SimpleDisk& disk) {
  const std::uint64_t sectors = sectorsFor(smallestArrayBytes, disk);
  std::vector<std::uint64_t> places;
  AlignedBuffer buffer(sectors * disk.sectorSize());
  if (disk.io(IoOp::Read, primaryPlace + 1, buffer.data(), sectors).failed()) return places;
  for (std::size_t offset = 0; offset < smallestArrayBytes; offset += sizeof(GptEntry)) {
    GptEntry entry;
    std::memcpy(&entry, buffer.data() + offset, sizeof entry);
    if (!entry.isFree() && entry.first.value() != 0) places.push_back(entry.first.value() - 1);
  }
  return places;
}

bool Gpt::isRefutedBy(const MbrSector& hybrid) const {
  bool crosses = false;
  for (const MbrEntry& entry : hybrid.entries) {
    if (entry.type == 0 || entry.type == MbrEntry::protectiveType || entry.isLink()) continue;
    if (entry.count.value() == 0) continue;
    const std::uint64_t first = entry.start.value(), last = first + entry.count.value() - 1;
    for (std::uint32_t slot = 0; slot < slots(); ++slot) {
      const GptEntry own = this->entry(slot);
      if (own.isFree() || own.first.value() > last || own.last.value() < first) continue;
      if (own.first.value() == first && own.last.value() == last) return false;
      crosses |= own.first.value() != first;
    }
  }
  return crosses;
}

std::optional<Gpt> Gpt::readBackup(SimpleDisk& disk) {
  const std::optional<Gpt> damaged = readHeader(disk, primaryPlace);
  MbrSector mbr;
  if (readTable(disk, 0, mbr).failed()) mbr = {};
  std::vector<std::uint64_t> places;
  const auto add = [&](std::uint64_t place) {
    if (place <= disk.lastSector() && std::ranges::count(places, place) == 0) places.push_back(place);
  };
  if (damaged) add(damaged->header_.otherSector.value());
  // The protective entry of a hybrid MBR ends in front of a partition, any other one with the table. Windows lets it
  // count as far as it can, like everybody on a disk over 2 TiB: that names no place.
  const auto used = std::ranges::count_if(mbr.entries, std::not_fn(&MbrEntry::isFree));
  const bool namesNoPlace = std::ranges::any_of(mbr.entries, [](const MbrEntry& entry) {
    return entry.type == MbrEntry::protectiveType && entry.count.value() == UINT32_MAX;
  });
  if (used > 1 || namesNoPlace) add(disk.lastSector());
  bool mayBeGpt = used == 0;
  for (const MbrEntry& entry : mbr.entries) {
    if (entry.type != MbrEntry::protectiveType) continue;
    add(std::uint64_t{entry.start.value()} + entry.count.value() - 1);
    mayBeGpt = true;
  }
  add(disk.lastSector());

  std::vector<Gpt> copies = readCopies(disk, places);
  if (copies.empty()) return mayBeGpt ? readBackupElsewhere(disk, damaged) : std::nullopt;
  Gpt& newest = findNewest(disk, copies, damaged);
  // A disk that got the image of a smaller one still has the copy of its earlier table at its end. One that has grown
  // has an older copy of the same table where it used to end, and not every program lets the protective entry follow.
  const auto isRival = [&](const Gpt& other) {
    return other.diskGuid() == newest.diskGuid() && other.array_ != newest.array_;
  };
  const std::uint64_t expected = namesNoPlace ? copies.front().header_.ownSector.value() : places.front();
  const bool isInPlace = newest.header_.ownSector.value() == expected;
  if (newest.age_ == Age::unknown && isInPlace && std::ranges::none_of(copies, isRival)) {
    newest.age_ = (used > 1 || namesNoPlace) && !damaged ? Age::assumed : Age::current;
  }
  return newest;
}

/// Where cutToDisk() may have put it. Other programs' tables leave one there as it is.
std::optional<Gpt> Gpt::readBackupElsewhere(SimpleDisk& disk, const std::optional<Gpt>& damaged) {
  std::vector<std::uint64_t> places = findHeadersInFront(disk);
  if (!damaged) std::ranges::copy(findPlacesBetween(disk), std::back_inserter(places));
  std::vector<Gpt> copies = readCopies(disk, places);
  if (copies.empty()) return std::nullopt;
  const Gpt& newest = findNewest(disk, copies, damaged);
  return newest.age_ == Age::older ? std::nullopt : std::optional(newest);
}

std::vector<Gpt> Gpt::readCopies(SimpleDisk& disk, const std::vector<std::uint64_t>& places) {
  std::vector<Gpt> copies;
  for (const std::uint64_t place : places) {
    if (std::optional<Gpt> gpt = readCopy(disk, place)) copies.push_back(std::move(*gpt));
  }
  return copies;
}

/// The copy that agrees with what is left of the first one, or else one that doesn't contradict it, if there is any.
Gpt& Gpt::findNewest(SimpleDisk& disk, std::vector<Gpt>& copies, const std::optional<Gpt>& damaged) {
  for (Gpt& gpt : copies) {
    gpt.placeOtherCopy(disk);
    gpt.age_ = gpt.compareWithPrimary(disk, damaged);
  }
  return *std::ranges::min_element(copies, {}, &Gpt::age_);
}

/// How old this copy is, by what is left of the first one.
Gpt::Age Gpt::compareWithPrimary(SimpleDisk& disk, const std::optional<Gpt>& damaged) const {
  if (damaged && damaged->header_.arrayCrc.value() == header_.arrayCrc.value()) return Age::current;
  AlignedBuffer buffer(disk.sectorSize());
  // Zeros may be all that is left, and no sign of a table without partitions.
  if (holds(disk, copies_[primary].array, array_, buffer) && !isZero(array_)) return Age::current;
  if (damaged) {
    // A change that was cut off has reached this copy first.
    const bool isNamed = damaged->header_.otherSector.value() == header_.ownSector.value();
    return isNamed && damaged->diskGuid() == diskGuid() ? Age::unknown : Age::older;
  }
  for (std::size_t done = 0, size = 0; done < array_.size(); done += size) {
    size = std::min<std::size_t>(disk.sectorSize(), array_.size() - done);
    const std::span<const std::byte> found(buffer.data() + done, size);
    const bool isSame = std::ranges::equal(found, std::span(array_).subspan(done, size));
    // A sector that was wiped or written over says nothing. Entries that the copy doesn't have are newer.
    if (!isSame && !isZero(found) && areRemainsOfGpt(found)) return Age::older;
  }
  return Age::unknown;
}

std::optional<Gpt> Gpt::read(SimpleDisk& disk) {
  std::optional<Gpt> gpt = readCopy(disk, primaryPlace);
  if (!gpt) gpt = readBackup(disk);
  if (gpt) gpt->placeOtherCopy(disk);
  return gpt;
}

/// Whether a copy may be written where others may put something, too: only a copy has been there, or nothing. What
/// can't be read may be anything.
bool Gpt::mayTake(SimpleDisk& disk, const Copy& place) const {
  const std::optional<Gpt> there = readCopy(disk, place.header);
  if (there && there->copies_[backup].array == place.array) return true;
  AlignedBuffer buffer(disk.sectorSize());
  if (disk.io(IoOp::Read, place.header, buffer.data(), 1).failed()) return false;
  GptHeader old;
  std::memcpy(&old, buffer.data(), sizeof old);
  const bool wasHeader = old.revision.value() == header_.revision.value() && old.headerSize.value() == sizeof old;
  if (!wasHeader && !isZero(buffer.bytes())) return false;
  const std::uint64_t sectors = arraySectors(disk);
  buffer.allocate(sectors * disk.sectorSize());
  if (disk.io(IoOp::Read, place.array, buffer.data(), sectors).failed()) return false;
  const std::span<const std::byte> bytes(buffer.data(), sectors * disk.sectorSize());
  // The last bytes of a loader may look like an entry, but not like one of this disk.
  for (std::size_t offset = 0; offset < bytes.size(); offset += sizeof(GptEntry)) {
    GptEntry used;
    std::memcpy(&used, &bytes[offset], sizeof used);
    const bool isInside = used.first.value() >= firstUsable() && used.last.value() <= lastUsable();
    if (used.first.value() != 0 && !isInside) return false;
  }
  return areRemainsOfGpt(bytes);
}

/// The place of a backup that cutToDisk() or keepBackup() had put where partitions may lie, and whose header is lost.
/// It is where its entries still are. Others will do, for a loader may have been put over it.
Gpt::Copy Gpt::findLostBackup(SimpleDisk& disk) const {
  const std::uint64_t sectors = arraySectors(disk), begin = copies_[primary].array + sectors;
  const std::uint64_t place = header_.otherSector.value();
  if (place > disk.lastSector() || place < begin + sectors) return {};
  AlignedBuffer buffer(disk.sectorSize());
  const Copy old = {place, place - sectors};
  const bool isThere = isClear(old.array, sectors + 1) && holds(disk, old.array, array_, buffer);
  if (isThere && mayTake(disk, old)) return old;
  return place <= lastUsable() ? findRoom(disk, firstUsable()) : Copy{};
}

/// Where the other copy stands, or belongs when it is lost. Its place stays 0 when there is no room for it.
void Gpt::placeOtherCopy(SimpleDisk& disk) {
  const std::uint64_t sectors = arraySectors(disk);
  const auto arrayOf = [&](std::uint64_t place) -> std::uint64_t {
    const auto other = readHeader(disk, place);
    const bool matches = other && other->slots() == slots() && other->arraySectors(disk) == sectors &&
                         other->firstUsable() == firstUsable() && other->lastUsable() == lastUsable();
    return matches ? other->header_.arraySector.value() : 0;
  };
  const auto hasRoomBehind = [&](std::uint64_t place) {
    return place > lastUsable() && place - lastUsable() > sectors;
  };
  if (current_ == backup) {
    if (sharesEntries()) {
      const std::uint64_t place = copies_[backup].header;
      copies_[backup] = hasRoomBehind(place) ? Copy{place, place - sectors} : Copy{};
    }
    const std::uint64_t array = arrayOf(primaryPlace);
    copies_[primary] = {primaryPlace, array != 0 && array < firstUsable() ? array : primaryPlace + 1};
    // Some small computers have their boot loader behind the header, and the entries after it.
    const std::uint64_t lastPlace = std::max(firstUsable(), sectors) - sectors;
    AlignedBuffer buffer(disk.sectorSize());
    const auto isAt = [&](std::uint64_t place) { return holds(disk, place, array_, buffer); };
    if (array == 0 && lastPlace > primaryPlace && !isZero(array_) && !isAt(primaryPlace + 1) && isAt(lastPlace)) {
      copies_[primary].array = lastPlace;
    }
    return;
  }
  for (const std::uint64_t place : {header_.otherSector.value(), disk.lastSector()}) {
    if (place <= primaryPlace || place > disk.lastSector()) continue;
    const std::uint64_t array = arrayOf(place);
    const bool isThere = array > primaryPlace + 1 && isClear(place, 1) && isClear(array, sectors);
    if (!isThere && !hasRoomBehind(place)) continue;
    const Copy copy = {place, isThere ? array : place - sectors};
    if (copy.array <= lastUsable() && !mayTake(disk, copy)) continue;
    copies_[backup] = copy;
    break;
  }
  if (copies_[backup].header == 0) copies_[backup] = findLostBackup(disk);
  // A change that was cut off left the primary header with the backup's entries.
  const bool hasRoom = primaryPlace + sectors < firstUsable();
  if (copies_[primary].array == copies_[backup].array && hasRoom) copies_[primary].array = primaryPlace + 1;
}

std::optional<Gpt> Gpt::create(const SimpleDisk& disk, const Common::Guid& diskGuid) {
  Gpt gpt;
  gpt.header_.signature = signature;
  gpt.header_.revision = 0x00010000;
  gpt.header_.headerSize = sizeof(GptHeader);
  gpt.header_.diskGuid = diskGuid;
  gpt.header_.entrySize = sizeof(GptEntry);
  gpt.header_.entryCount = smallestArrayBytes / sizeof(GptEntry);
  gpt.array_.resize(smallestArrayBytes);
  gpt.copies_[primary] = {primaryPlace, primaryPlace + 1};
  if (!gpt.spread(disk)) return std::nullopt;
  return gpt;
}

bool Gpt::spread(const SimpleDisk& disk) {
  const std::uint64_t sectors = arraySectors(disk);
  const std::uint64_t first = copies_[primary].array + sectors;
  if (disk.lastSector() < first + sectors + 1) return false;
  header_.firstUsable = first;
  moveBackupToEnd(disk);
  return true;
}

bool Gpt::useWholeDisk(SimpleDisk& disk) {
  const Copy oldBackup = copies_[backup];
  if (!spread(disk)) return false;
  cutToDisk(disk, oldBackup);
  isCutOff_ = false;
  return true;
}

/// Empty sectors for the backup copy of a disk whose end is taken: the last ones between the first copy and the given
/// sector, for some small computers have their loader there, or those right in front of a partition.
Gpt::Copy Gpt::findRoom(SimpleDisk& disk, std::uint64_t end) const {
  const std::uint64_t wanted = arraySectors(disk) + 1, begin = copies_[primary].array + wanted - 1;
  AlignedBuffer buffer(disk.sectorSize());
  const auto countEmpty = [&](std::uint64_t first) {
    std::uint64_t count = 0;
    while (count < wanted && disk.io(IoOp::Read, first + count, buffer.data(), 1).ok() && isZero(buffer.bytes())) {
      ++count;
    }
    return count;
  };
  std::vector<std::pair<std::uint64_t, std::uint64_t>> taken;
  for (std::uint32_t slot = 0; slot < slots(); ++slot) {
    if (const GptEntry used = entry(slot); !used.isFree()) taken.emplace_back(used.first.value(), used.last.value());
  }
  std::ranges::sort(taken);
  if (!taken.empty()) end = std::min(end, taken[0].first);
  for (end = std::min(end, firstMebibyte(disk)); end >= begin + wanted;) {
    const std::uint64_t first = end - wanted, empty = countEmpty(first);
    if (empty == wanted) return {end - 1, first};
    end = first + empty;  // no room reaches past it
  }
  std::uint64_t free = begin;
  for (const auto& [first, last] : taken) {
    // In a larger gap there may be lost partitions.
    const bool isGap = first <= disk.lastSector() && first >= free + wanted && first - free < firstMebibyte(disk);
    if (isGap && countEmpty(first - wanted) == wanted) return {first - 1, first - wanted};
    free = std::max(free, std::min(last, disk.lastSector()) + 1);
  }
  return {};
}

void Gpt::cutToDisk(SimpleDisk& disk, const Copy& oldBackup) {
  std::uint64_t firstTaken = disk.lastSector();
  bool isEndTaken = false;
  for (std::uint32_t slot = 0; slot < slots(); ++slot) {
    const GptEntry used = entry(slot);
    if (used.isFree()) continue;
    firstTaken = std::min(firstTaken, used.first.value());
    isEndTaken |= used.first.value() <= lastUsable() && used.last.value() > lastUsable();
  }
  // Lost partitions begin there at the earliest.
  const std::uint64_t first = std::min(firstTaken, firstMebibyte(disk));
  // An old backup stays where it is, unless it only marks where the disk used to end.
  const bool stays = oldBackup.header != 0 && oldBackup.header < (isEndTaken ? lastUsable() : first);
  const Copy room = stays ? oldBackup : isEndTaken ? findRoom(disk, first) : Copy{};
  if (room.header != 0) {
    copies_[backup] = room;
    header_.firstUsable = first;
    header_.lastUsable = disk.lastSector();
  }
  for (std::uint32_t slot = 0; isCutOff_ && slot < slots(); ++slot) {
    GptEntry cut = entry(slot);
    if (cut.isFree() || cut.last.value() <= lastUsable()) continue;
    cut.last = lastUsable();
    setEntry(slot, cut.first.value() <= lastUsable() ? cut : GptEntry{});
  }
}

std::uint64_t Gpt::lastPossible(SimpleDisk& disk) const {
  const std::uint64_t sectors = arraySectors(disk) + 1, last = disk.lastSector() - sectors;
  if (copies_[backup].header == disk.lastSector() || last <= lastUsable()) return lastUsable();
  AlignedBuffer buffer(sectors * disk.sectorSize());
  if (disk.io(IoOp::Read, last + 1, buffer.data(), sectors).failed()) return lastUsable();
  if (isZero(buffer.bytes().first(sectors * disk.sectorSize())) || readHeader(disk, disk.lastSector())) return last;
  return copies_[backup].header ? disk.lastSector() : lastUsable();
}

void Gpt::moveBackupToEnd(const SimpleDisk& disk) {
  copies_[backup] = {disk.lastSector(), disk.lastSector() - arraySectors(disk)};
  header_.lastUsable = copies_[backup].array - 1;
}

std::uint64_t Gpt::findRoomInFront(SimpleDisk& disk) const {
  const std::uint64_t place = findRoom(disk, firstMebibyte(disk)).header;
  return place < firstMebibyte(disk) ? place : 0;
}

void Gpt::moveBackupInFront(const SimpleDisk& disk, std::uint64_t header) {
  copies_[backup] = {header, header - arraySectors(disk)};
  std::uint64_t first = header < firstMebibyte(disk) ? header + 1 : firstUsable();
  for (std::uint32_t slot = 0; slot < slots(); ++slot) {
    if (const GptEntry used = entry(slot); !used.isFree()) first = std::min(first, used.first.value());
  }
  header_.firstUsable = first;
  keepBackup(disk);
}

void Gpt::moveTo(const SimpleDisk& disk) {
  bool isEndTaken = false;
  for (std::uint32_t slot = 0; slot < slots(); ++slot) {
    const GptEntry used = entry(slot);
    isEndTaken |= !used.isFree() && used.last.value() >= disk.lastSector() - arraySectors(disk);
  }
  isEndTaken ? keepBackup(disk) : moveBackupToEnd(disk);
}

bool Gpt::hasHeader(SimpleDisk& disk) {
  return readHeader(disk, primaryPlace).has_value() || readHeader(disk, disk.lastSector()).has_value();
}

Gpt::CopyState Gpt::examine(SimpleDisk& disk, std::uint64_t place) {
  if (readHeader(disk, place)) return readCopy(disk, place) ? CopyState::good : CopyState::badEntries;
  AlignedBuffer buffer(disk.sectorSize());
  const bool isSigned = place <= disk.lastSector() && holds(disk, place, std::as_bytes(std::span(signature)), buffer);
  return isSigned ? CopyState::badHeader : CopyState::missing;
}

Common::Error Gpt::findErasableHeaders(SimpleDisk& disk, std::vector<std::uint64_t>& headers) {
  const std::optional<Gpt> gpt = read(disk);
  std::vector<std::uint64_t> places = findHeadersInFront(disk);
  places.push_back(disk.lastSector());
  if (gpt && gpt->backupHeader() != 0) places.push_back(gpt->backupHeader());
  places.push_back(primaryPlace);
  AlignedBuffer buffer(disk.sectorSize());
  for (const std::uint64_t place : places) {
    Common::Error error;
    if (disk.io(IoOp::Read, place, buffer.data(), 1).failed()) {
      // A header that can't be read may come back. It goes first, while the other copy still tells of it.
      const bool isHeader = gpt && (place == primaryPlace || place == gpt->backupHeader());
      if (isHeader) error = eraseHeader(disk, place);
    } else if (std::memcmp(buffer.data(), signature.data(), signature.size()) == 0) {
      // Damaged ones go, too: tools would offer to mend them.
      headers.push_back(place);
      error = writeKept(disk, place, buffer.data(), 1);
    }
    if (error.failed()) return error;
  }
  return {};
}

Common::Error Gpt::checkErasable(SimpleDisk& disk) {
  std::vector<std::uint64_t> headers;
  return findErasableHeaders(disk, headers);
}

Common::Error Gpt::eraseHeaders(SimpleDisk& disk) {
  std::vector<std::uint64_t> headers;
  if (Common::Error error = findErasableHeaders(disk, headers); error.failed()) return error;
  for (const std::uint64_t place : headers) {
    if (Common::Error error = eraseHeader(disk, place); error.failed()) return error;
  }
  return disk.sync();
}

std::uint64_t Gpt::arraySectors(const SimpleDisk& disk) const {
  return sectorsFor(std::uint64_t{slots()} * header_.entrySize.value(), disk);
}

GptEntry Gpt::entry(std::uint32_t slot) const {
  GptEntry entry;
  std::memcpy(&entry, array_.data() + std::size_t{slot} * header_.entrySize.value(), sizeof entry);
  return entry;
}

void Gpt::setEntry(std::uint32_t slot, const GptEntry& entry) {
  std::memcpy(array_.data() + std::size_t{slot} * header_.entrySize.value(), &entry, sizeof entry);
}

Common::Error Gpt::writeHeader(SimpleDisk& disk, CopyNumber number, std::uint64_t arraySector,
                               std::uint32_t arrayCrc) const {
  GptHeader header = header_;
  header.ownSector = copies_[number].header;
  header.otherSector = copies_[number == primary ? backup : primary].header;
  header.arraySector = arraySector;
  header.arrayCrc = arrayCrc;
  return putBytes(disk, copies_[number].header, sealHeader(header, headerRest_));
}

Common::Error Gpt::writeCopy(SimpleDisk& disk, CopyNumber number) const {
  Common::Error error = putBytes(disk, copies_[number].array, array_);
  return error.ok() ? writeHeader(disk, number, copies_[number].array, crc(array_)) : error;
}

Common::Error Gpt::write(SimpleDisk& disk) {
  if (copies_[backup].header == 0) return tableError(ErrorCode::gptNoRoomForBackup);
  // The backup copy vouches only for its own place, and may call that of a lost primary one usable.
  const std::uint64_t array = copies_[primary].array;
  const bool isArrayOutside = array > lastUsable() || array + arraySectors(disk) <= firstUsable();
  if (!isArrayOutside || firstUsable() <= primaryPlace) return tableError(ErrorCode::gptMissing);
  if (!isClear(copies_[backup].header, 1) || !isClear(copies_[backup].array, arraySectors(disk))) {
    return tableError(ErrorCode::gptNoRoomForBackup);
  }
  // Systems read only the primary copy. While its entries change, its header leads to those of the backup.
  const std::uint64_t usedArray = header_.arraySector.value();
  AlignedBuffer buffer(disk.sectorSize());
  Common::Error error;
  if (usedArray == copies_[primary].array && !holds(disk, usedArray, array_, buffer)) {
    error = writeCopy(disk, backup);
    if (error.ok()) error = writeHeader(disk, primary, copies_[backup].array, crc(array_));
  } else if (current_ == backup) {
    error = writeHeader(disk, primary, usedArray, header_.arrayCrc.value());
  }
  if (error.ok()) error = writeCopy(disk, primary);
  if (error.failed()) return error;
  current_ = primary;
  age_ = Age::current;
  header_.arraySector = copies_[primary].array;
  error = writeCopy(disk, backup);
  // What an older table left at the disk's end would be found before a copy that lies elsewhere.
  const bool isElsewhere = copies_[backup].header <= lastUsable();
  if (error.ok() && isElsewhere && readHeader(disk, disk.lastSector())) error = eraseHeader(disk, disk.lastSector());
  return error;
}

Common::Error Gpt::writeOver(SimpleDisk& disk) {
  if (readCopy(disk, primaryPlace)) header_.arraySector = copies_[primary].array;
  return write(disk);
}

bool Gpt::isSameTable(const Gpt& other) const {
  return diskGuid() == other.diskGuid() && firstUsable() == other.firstUsable() && lastUsable() == other.lastUsable() &&
         array_ == other.array_;
}

}  // namespace Fdisk::Format
