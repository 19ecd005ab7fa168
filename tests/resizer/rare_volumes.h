// ReFS and HPFS, which no tool here makes: volumes built byte by byte from their published layouts.
#pragma once

#include "analysis.h"

namespace rare {

using namespace std::string_literals;

template <class T>
void putNumber(std::string& bytes, std::size_t place, T value) {
  std::memcpy(bytes.data() + place, &value, sizeof value);
}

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
  static constexpr std::uint64_t bytes = 512 << 20, clusters = 8192, superblock = 4 * clusters - 3;

  explicit RefsVolume(std::uint32_t clusterSectors = 128, std::uint64_t stated = bytes)
      : DiskImage(bytes / 512 + 2048) {
    std::string boot(512, '\0');
    boot.replace(3, 8, "ReFS\0\0\0\0"s).replace(16, 4, "FSRS");
    putNumber<std::uint16_t>(boot, 20, 512);
    putNumber<std::uint64_t>(boot, 24, stated / 512);
    putNumber<std::uint32_t>(boot, 32, 512);
    putNumber<std::uint32_t>(boot, 36, clusterSectors);
    boot[40] = 1;
    putNumber<std::uint64_t>(boot, 56, 0x1122334455667788);
    std::uint16_t sum = 0;
    for (std::size_t i = 3; i < boot.size(); ++i) {
      if (i == 22 || i == 23) continue;
      sum = static_cast<std::uint16_t>((sum >> 1 | sum << 15) + static_cast<unsigned char>(boot[i]));
    }
    putNumber(boot, 22, sum);
    edit(*this, {{0, boot}});
  }

  struct Row {
    std::string key, value;
  };

  /// Writes a page of a tree and answers the reference to it.
  std::string addNode(std::uint64_t page, std::uint64_t object, const std::vector<Row>& rows, bool isBranch = false) {
    std::string bytes = emptyPage(page);
    putNumber(bytes, 24, object);
    constexpr std::size_t header = 48 + 8;
    std::size_t place = 28;
    std::vector<std::size_t> places;
    for (const Row& row : rows) {
      places.push_back(place);
      const std::size_t at = header + place, size = 16 + row.key.size() + row.value.size();
      putNumber(bytes, at, static_cast<std::uint32_t>(size));
      putNumber<std::uint16_t>(bytes, at + 4, 16);
      putNumber(bytes, at + 6, static_cast<std::uint16_t>(row.key.size()));
      putNumber<std::uint16_t>(bytes, at + 8, isBranch ? 2 : 0);
      putNumber(bytes, at + 10, static_cast<std::uint16_t>(16 + row.key.size()));
      putNumber(bytes, at + 12, static_cast<std::uint32_t>(row.value.size()));
      bytes.replace(at + 16, size - 16, row.key + row.value);
      place += size;
    }
    putNumber<std::uint32_t>(bytes, 48, 8);
    putNumber<std::uint32_t>(bytes, header, 28);
    putNumber(bytes, header + 4, static_cast<std::uint32_t>(place));
    putNumber(bytes, header + 16, static_cast<std::uint32_t>(place));
    putNumber(bytes, header + 20, static_cast<std::uint32_t>(rows.size()));
    for (const std::size_t each : places) {
      putNumber(bytes, header + place, static_cast<std::uint32_t>(each));
      place += 4;
    }
    putNumber(bytes, header + 24, static_cast<std::uint32_t>(place));
    edit(*this, {{page * bytes.size(), bytes}});
    return reference(page, bytes);
  }

  /// Roots: the object table and the allocator, by their references.
  void addCheckpoint(std::uint64_t page, std::uint64_t number, const std::string& objects,
                     const std::string& allocator) {
    std::string bytes = emptyPage(page);
    putNumber(bytes, 64, number);
    putNumber<std::uint32_t>(bytes, 88, 6);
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
    for (std::size_t i = 0; i < checkpoints.size(); ++i) putNumber(bytes, 512 + 8 * i, checkpoints[i]);
    addOwned(page, 88, bytes);
  }

 private:
  static std::string emptyPage(std::uint64_t page) {
    std::string bytes(16384, '\0');
    putNumber(bytes, 0, page);
    return bytes;
  }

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
    bytes.replace(160, 24, reference(page, bytes));
    edit(*this, {{page * bytes.size(), bytes}});
  }
};

inline std::string number(std::uint64_t value) {
  std::string bytes(8, '\0');
  putNumber(bytes, 0, value);
  return bytes;
}

/// The row of an allocator that says which of some clusters are used, a bit each.
inline RefsVolume::Row used(std::uint64_t firstCluster, const std::string& bits) {
  std::string value(56, '\0');
  putNumber(value, 0, 4 * firstCluster);
  putNumber(value, 8, 4 * 8 * std::uint64_t{bits.size()});
  putNumber<std::uint32_t>(value, 24, 2);
  putNumber<std::uint32_t>(value, 48, 56);
  putNumber(value, 52, static_cast<std::uint32_t>(bits.size()));
  return {value.substr(0, 16), value + bits};
}

inline std::string utf16(std::u16string_view text) {
  return {reinterpret_cast<const char*>(text.data()), 2 * text.size()};
}

inline constexpr std::uint64_t objectTable = 2, information = 0x500, allocator = 13;

/// The object table, with a label behind it.
inline std::string addLabel(RefsVolume& volume, std::uint64_t page, std::u16string_view label) {
  const std::string root =
      volume.addNode(page, information, {{number(0x500), "x"}, {number(0x510), utf16(label)}, {number(0x520), ""}});
  return volume.addNode(page + 1, objectTable, {{number(0) + number(0x500), root}});
}

inline constexpr std::uint32_t hpfsSectors = 2000;

/// A boot record and two blocks that hold nothing.
inline void addHpfs(Fdisk::SimpleDisk& disk) {
  std::string boot(512, '\0'), super(512, '\0');
  putNumber<std::uint32_t>(boot, 32, hpfsSectors);
  boot.replace(39, 4, "\x78\x56\x34\x12").replace(43, 11, "DATA\0\0\0\0\0\0\0"s).replace(54, 8, "HPFS    ");
  boot.replace(510, 2, "\x55\xAA").replace(0, 1, "\xEB");
  putNumber<std::uint64_t>(super, 0, 0xFA53E9C5F995E849);
  putNumber<std::uint32_t>(super, 16, hpfsSectors);
  putNumber<std::uint32_t>(super, 20, 3);
  putNumber<std::uint32_t>(super, 48, 100);
  putNumber<std::uint32_t>(super, 52, 1000);
  putNumber<std::uint32_t>(super, 56, 1099);
  edit(disk, {{0, boot}, {16 * 512, super}, {17 * 512, "\x49\x18\x91\xF9\xC5\x29\x52\xFA"}});
}

}  // namespace rare
