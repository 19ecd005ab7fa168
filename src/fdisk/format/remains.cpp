#include "fdisk/format/remains.h"

#include <algorithm>
#include <string_view>

#include "common/byte_view.h"
#include "fdisk/format/gpt.h"

namespace Fdisk::Format {

namespace {

using namespace std::string_view_literals;

template <class Bytes>
bool contains(const Bytes& bytes, std::string_view text) {
  return std::string_view(reinterpret_cast<const char*>(bytes.data()), bytes.size()).find(text) != text.npos;
}

/// Code and text of others hardly pass for one.
bool isEntry(const GptEntry& entry) {
  constexpr std::uint64_t largestDisk = std::uint64_t{1} << 48, reservedAttributes = 0x0000FFFFFFFFFFF8;
  const auto isEnd = [](const auto& unit) { return unit.value() == 0; };
  return entry.first.value() != 0 && entry.first.value() <= entry.last.value() && entry.last.value() < largestDisk &&
         (entry.attributes.value() & reservedAttributes) == 0 &&
         std::all_of(std::ranges::find_if(entry.name, isEnd), entry.name.end(), isEnd);
}

bool isPartOfGpt(Common::ByteView piece) {
  const auto header = piece.at<GptHeader>(0);
  const auto entry = piece.at<GptEntry>(0);
  if (isZero(piece.bytes())) return true;
  if (!header || !entry) return false;
  if (header->revision.value() == 0x10000 && header->headerSize.value() == sizeof(GptHeader)) return true;
  return isEntry(*entry);
}

}  // namespace

bool isZero(std::span<const std::byte> bytes) {
  return std::ranges::all_of(bytes, [](std::byte byte) { return byte == std::byte{0}; });
}

bool looksLikeTable(const MbrSector& sector) { return sector.isSigned() && hasOnlyEntries(sector); }

bool hasOnlyEntries(const MbrSector& sector) {
  return std::ranges::all_of(sector.entries, [](const MbrEntry& e) { return e.status == 0 || e.status == 0x80; });
}

bool hasEntries(const MbrSector& sector) {
  return looksLikeTable(sector) && !std::ranges::all_of(sector.entries, &MbrEntry::isFree);
}

bool isBootRecord(const MbrSector& sector) {
  const unsigned bytesPerSector = sector.bootCode[11] | sector.bootCode[12] << 8;
  const std::string_view name(reinterpret_cast<const char*>(&sector.bootCode[3]), 5);
  return bytesPerSector == 512 || bytesPerSector == 1024 || bytesPerSector == 2048 || bytesPerSector == 4096 ||
         name == "EXFAT" || name.starts_with("ReFS");
}

void dropBootRecord(MbrSector& sector) {
  // The parameters alone make it one. The code behind them may be what the computer starts by.
  constexpr std::size_t parameters = 3, code = 62;
  if (isBootRecord(sector)) std::fill_n(sector.bootCode.begin() + parameters, code - parameters, std::uint8_t{0});
}

bool hasBootCode(const MbrSector& sector) {
  // Each asks the BIOS for sectors, and names the address at which it was loaded.
  return hasGrubCode(sector) || (contains(sector.bootCode, "\xCD\x13") && contains(sector.bootCode, "\0\x7C"sv));
}

bool hasGrubCode(const MbrSector& sector) { return contains(sector.bootCode, "GRUB"); }

bool mayStartVolume(const MbrSector& sector) {
  return sector.isSigned() && !hasEntries(sector) && std::ranges::none_of(sector.entries, &MbrEntry::coversImage) &&
         sector.diskSignature.value() == 0 && hasBootCode(sector);
}

// Where GRUB's first sector tells the place of the next one.
constexpr std::size_t startOfImage = 92, startOfLegacyImage = 68;

/// Whether GRUB goes on in a disk's second sector. From an extended partition it goes on elsewhere.
static bool startsLoaderImage(const MbrSector& sector) {
  const Common::ByteView code(&sector, sizeof sector);
  return hasGrubCode(sector) && (code.at<boost::endian::little_uint64_buf_t>(startOfImage)->value() == 1 ||
                                 code.at<boost::endian::little_uint32_buf_t>(startOfLegacyImage)->value() == 1);
}

bool isTableOfDisk(const MbrSector& sector) {
  if (!looksLikeTable(sector)) return false;
  const auto isData = [](const MbrEntry& e) { return e.type != 0 && e.count.value() != 0 && !e.isLink(); };
  const auto isProtective = [](const MbrEntry& e) { return e.type == MbrEntry::protectiveType; };
  if (std::ranges::count_if(sector.entries, isData) > 1 || std::ranges::any_of(sector.entries, isProtective))
    return true;
  const bool hasSignature = sector.diskSignature.value() != 0;
  if (isZero(std::as_bytes(std::span(sector.bootCode)))) return hasSignature;
  // GRUB can start from an extended partition, too. The images of disks for small devices have no signature either.
  if (hasGrubCode(sector) && !startsLoaderImage(sector) && !hasSignature) return false;
  return hasBootCode(sector) && !isBootRecord(sector);
}

bool beginsLoaderImage(std::span<const std::byte> sector) { return contains(sector, "Geom\0Read\0 Error"sv); }

/// Its parts need not follow one another. The first sector lists where the rest is loaded from, back from its end.
static std::uint64_t endOfLoaderImage(const Common::ByteView& firstSector, std::uint64_t diskEnd) {
  struct Part {
    boost::endian::little_uint64_buf_t start;
    boost::endian::little_uint16_buf_t count, address;
  };
  std::uint64_t end = 2;
  for (std::size_t place = sizeof(MbrSector) - sizeof(Part); place >= sizeof(Part); place -= sizeof(Part)) {
    const Part part = *firstSector.at<Part>(place);
    if (part.count.value() == 0) break;
    if (part.start.value() < diskEnd) end = std::max(end, part.start.value() + part.count.value());
  }
  return end;
}

Common::Error findEndOfLoaderImage(SimpleDisk& disk, std::uint64_t& end) {
  constexpr std::size_t lengthOfLegacyImage = 508;
  end = 0;
  MbrSector first, second;
  Common::Error error = readTable(disk, 0, first);
  if (error.failed() || !first.isSigned() || !startsLoaderImage(first)) return error;
  const Common::ByteView code(&first, sizeof first), image(&second, sizeof second);
  // GRUB 2 leaves the bytes of a legacy one that it replaces where that had its start.
  const bool isLegacy = code.at<boost::endian::little_uint64_buf_t>(startOfImage)->value() != 1;
  error = readTable(disk, 1, second);
  if (error.failed() || !beginsLoaderImage(image.bytes())) return error;
  end = isLegacy ? 2 + image.at<boost::endian::little_uint16_buf_t>(lengthOfLegacyImage)->value()
                 : endOfLoaderImage(image, disk.lastSector() + 1);
  return error;
}

bool areRemainsOfGpt(std::span<const std::byte> bytes) {
  for (std::size_t place = 0; place < bytes.size(); place += sizeof(GptEntry)) {
    if (!isPartOfGpt(Common::ByteView(bytes).part(place, sizeof(GptEntry)))) return false;
  }
  return true;
}

}  // namespace Fdisk::Format
