// ReFS, which no tool here makes: a volume built byte by byte from its published layout.
#pragma once

#include <cstring>

#include "support/disk_image.h"

namespace rare {

using namespace std::string_literals;

// Overwrites in place and never lengthens the string, which must already reach past the number. T
// sets the width of the field, so callers name it or cast.
template <class T>
void putNumber(std::string& bytes, std::size_t place, T value) {
  std::memcpy(bytes.data() + place, &value, sizeof value);
}

// Works from the lowest bit up, starting from all ones and inverting the end result. Empty input
// gives 0.
inline std::uint64_t crc64(const std::string& bytes) {
  std::uint64_t crc = ~std::uint64_t{0};
  for (const char byte : bytes) {
    crc ^= static_cast<unsigned char>(byte);
    for (int bit = 0; bit < 8; ++bit) crc = crc >> 1 ^ (crc & 1 ? 0x9A6C9329AC4BC9B5 : 0);
  }
  return ~crc;
}

/// A ReFS volume of 8,192 clusters with 64 KiB each. Its pages have 16 KiB.
class RefsVolume : public DiskImage {
 public:
  // A cluster holds 4 pages, so there are 32,768 of them, and the superblock is page 32,765, the
  // third from the end.
  static constexpr std::uint64_t bytes = 512 << 20, pageSize = 16384, clusters = 8192, superblock = 4 * clusters - 3;

  // The arguments shape what the boot sector claims; the image keeps its full size whatever is
  // stated. Sectors of 4,096 bytes need 16 per cluster to keep clusters at 64 KiB.
  explicit RefsVolume(std::uint32_t clusterSectors = 128, std::uint64_t stated = bytes, std::uint32_t sector = 512,
                      char version = 1)
      : DiskImage(bytes / sector + 2048, sector) {
    std::string boot(sector, '\0');
    // The suffix s keeps the zeros, where a plain literal would end at the first one.
    boot.replace(3, 8, "ReFS\0\0\0\0"s).replace(16, 4, "FSRS");
    putNumber<std::uint16_t>(boot, 20, 512);
    putNumber<std::uint64_t>(boot, 24, stated / sector);
    putNumber<std::uint32_t>(boot, 32, sector);
    putNumber<std::uint32_t>(boot, 36, clusterSectors);
    boot[40] = version;
    putNumber<std::uint64_t>(boot, 56, 0x1122334455667788);
    // Rotates the sum right by one bit and adds the next byte: after 0x52 for "R", "e" gives 0x29
    // + 0x65 = 0x8E. The first three bytes and the sum's own field are left out. Every other field
    // must be in place by now.
    std::uint16_t sum = 0;
    for (std::size_t i = 3; i < boot.size(); ++i) {
      if (i == 22 || i == 23) continue;
      sum = static_cast<std::uint16_t>((sum >> 1 | sum << 15) + static_cast<unsigned char>(boot[i]));
    }
    putNumber(boot, 22, sum);
    addPages(0, boot);
  }

  struct Row {
    std::string key, value;
  };

  /// A node behind what its owner has to say.
  static std::string node(const std::vector<Row>& rows, const std::string& owner = {}, bool isBranch = false) {
    // The area begins with a header of 28 bytes, filled in once the rows are laid out. Offsets in
    // it count from the start of the area, not of the page. A first row with a key of 8 bytes and
    // a value of 24 lies at 28, has its value 24 bytes into the row, and takes 48 bytes, so the
    // next row lies at 76.
    std::string area(28, '\0'), places;
    for (const Row& row : rows) {
      std::string header(16, '\0'), place(4, '\0');
      putNumber(header, 0, static_cast<std::uint32_t>(16 + row.key.size() + row.value.size()));
      putNumber<std::uint16_t>(header, 4, 16);
      putNumber(header, 6, static_cast<std::uint16_t>(row.key.size()));
      putNumber<std::uint16_t>(header, 8, isBranch ? 2 : 0);
      putNumber(header, 10, static_cast<std::uint16_t>(16 + row.key.size()));
      putNumber(header, 12, static_cast<std::uint32_t>(row.value.size()));
      putNumber(place, 0, static_cast<std::uint32_t>(area.size()));
      places += place;
      area += header + row.key + row.value;
    }
    putNumber<std::uint32_t>(area, 0, 28);
    putNumber(area, 4, static_cast<std::uint32_t>(area.size()));
    putNumber(area, 16, static_cast<std::uint32_t>(area.size()));
    putNumber(area, 20, static_cast<std::uint32_t>(rows.size()));
    putNumber(area, 24, static_cast<std::uint32_t>(area.size() + places.size()));
    std::string start(8, '\0');
    // The first number leads past the owner's bytes to the area; without an owner it is 8.
    putNumber(start, 0, static_cast<std::uint32_t>(8 + owner.size()));
    putNumber<std::uint16_t>(start, 4, 8);
    return start + owner + area + places;
  }

  /// Writes a page of a tree and answers the reference to it.
  std::string addNode(std::uint64_t page, std::uint64_t object, const std::vector<Row>& rows, bool isBranch = false) {
    std::string bytes = emptyPage(page);
    putNumber(bytes, 24, object);
    const std::string content = node(rows, {}, isBranch);
    // The content replaces as many zeros as it has bytes, so the page keeps its size up to 16,336
    // bytes of content. The reference is made afterwards, because its checksum covers the finished
    // page. Children therefore have to be written before the branch that refers to them.
    addPages(page, bytes.replace(48, content.size(), content));
    return reference(page, bytes);
  }

  // Turns a page number into a sector: page 2 begins at sector 64 when sectors have 512 bytes.
  void addPages(std::uint64_t first, const std::string& bytes) {
    setSector(first * pageSize / sectorSize(), std::as_bytes(std::span(bytes)));
  }

  /// Roots: the object table and the allocator, by their references.
  void addCheckpoint(std::uint64_t page, std::uint64_t number, const std::string& objects,
                     const std::string& allocator) {
    std::string bytes = emptyPage(page);
    putNumber(bytes, 64, number);
    putNumber<std::uint32_t>(bytes, 88, 6);
    // Six offsets point to six references of 24 bytes, at 256, 280 and so on up to 376. The third
    // is the allocator's; the other five repeat the object table's.
    for (std::size_t i = 0; i < 6; ++i) {
      putNumber(bytes, 92 + 4 * i, static_cast<std::uint32_t>(256 + 24 * i));
      bytes.replace(256 + 24 * i, 24, i == 2 ? allocator : objects);
    }
    addOwned(page, 56, bytes);
  }

  void addSuperblock(std::uint64_t page, const std::vector<std::uint64_t>& checkpoints) {
    std::string bytes = emptyPage(page);
    putNumber<std::uint32_t>(bytes, 80, 512);
    putNumber(bytes, 84, static_cast<std::uint32_t>(checkpoints.size()));
    // The page numbers of the checkpoints stand from byte 512 on, 8 bytes apart, where the field
    // at 80 points.
    for (std::size_t i = 0; i < checkpoints.size(); ++i) putNumber(bytes, 512 + 8 * i, checkpoints[i]);
    addOwned(page, 88, bytes);
  }

 private:
  static std::string emptyPage(std::uint64_t page) {
    std::string bytes(pageSize, '\0');
    putNumber(bytes, 0, page);
    return bytes;
  }

  // The checksum is taken from the bytes as passed, so later changes to the page would make the
  // reference stale.
  static std::string reference(std::uint64_t page, const std::string& bytes) {
    std::string made(24, '\0');
    putNumber(made, 0, page);
    putNumber<std::uint32_t>(made, 8, 0x08020000);
    putNumber<std::uint32_t>(made, 12, 8);
    putNumber(made, 16, crc64(bytes));
    return made;
  }

  /// Puts the reference to a page into itself, and its place into the header.
  void addOwned(std::uint64_t page, std::size_t header, std::string bytes) {
    putNumber<std::uint32_t>(bytes, header, 160);
    putNumber<std::uint32_t>(bytes, header + 4, 24);
    // The checksum is computed while these 24 bytes are still zero, since a page can't contain a
    // sum of itself. The header fields come first because the sum covers them. Callers must keep
    // bytes 160 to 183 free.
    bytes.replace(160, 24, reference(page, bytes));
    addPages(page, bytes);
  }
};

// Eight bytes, lowest first on a little-endian machine, for use in keys and values.
inline std::string number(std::uint64_t value) {
  std::string bytes(8, '\0');
  putNumber(bytes, 0, value);
  return bytes;
}

// Two bytes per character, without a terminator.
inline std::string utf16(std::u16string_view text) {
  return {reinterpret_cast<const char*>(text.data()), 2 * text.size()};
}

}  // namespace rare
