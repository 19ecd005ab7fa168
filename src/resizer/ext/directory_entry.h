// The blocks of an ext directory as they lie on the disk: chains of entries, and the hash index that hides among them.
#pragma once

#include <optional>
#include <string_view>

#include "common/byte_view.h"
#include "resizer/ext/superblock.h"

namespace resizer::Ext {

/// Followed by its name. The entries of a block cover it exactly.
struct DirectoryEntry {
  /// With the feature FileTypes; else all are unknown.
  enum Type : std::uint8_t { unknown, regularFile, folder, characterDevice, blockDevice, fifo, socket, symbolicLink };
  static constexpr std::size_t longestName = 255;

  /// The least that an entry with such a name takes.
  static constexpr std::uint32_t sizeFor(std::size_t nameLength) {
    return static_cast<std::uint32_t>((8 + nameLength + 3) / 4 * 4);
  }

  u32 inode;         // 0: unused
  u16 storedLength;  // up to the next entry
  std::uint8_t nameLength, type;

  /// An entry that fills a block of 64 KiB is one byte too long for its field.
  std::uint32_t length() const {
    return storedLength.value() == 0 || storedLength.value() == 0xFFFF ? 0x10000 : storedLength.value();
  }
  void setLength(std::uint32_t length) { storedLength = static_cast<std::uint16_t>(std::min(length, 0xFFFFu)); }

  /// The entry at a place of a block. Nothing when it, or its name, doesn't fit there.
  static std::optional<DirectoryEntry> in(Common::ByteView block, std::uint32_t place) {
    const auto entry = block.at<DirectoryEntry>(place);
    if (!entry) return std::nullopt;
    const std::uint32_t length = entry->length();
    if ((place | length) % 4 || length < sizeFor(entry->nameLength) || length > block.size() - place) {
      return std::nullopt;
    }
    return entry;
  }
  /// Of the entry that was found there.
  std::string_view name(Common::ByteView block, std::uint32_t place) const {
    return {reinterpret_cast<const char*>(block.bytes().data()) + place + sizeof *this, nameLength};
  }
  static bool isValidName(std::string_view name) {
    return !name.empty() && name.size() <= longestName && name.find('/') == name.npos && name.find('\0') == name.npos;
  }
};
static_assert(sizeof(DirectoryEntry) == 8);

/// In the first block of an indexed directory, inside its entry "..". The index's top table follows.
struct IndexRoot {
  static constexpr std::size_t place = 24;

  u32 reserved;
  std::uint8_t hashVersion, size, levels, flags;  // levels: of tables between this one and the names
};
static_assert(sizeof(IndexRoot) == 8);

/// Names whose hash is this or more lie in or below that block of the directory. The lowest bit of the hash says that
/// the block before has names with the same one.
struct IndexEntry {
  u32 hash, block;
};

/// Stands in place of the first entry of a table, whose hash is 0. A lower table lies inside one unused entry.
struct IndexTable {
  u16 capacity, count;
  u32 firstBlock;
};
static_assert(sizeof(IndexTable) == sizeof(IndexEntry));

}  // namespace resizer::Ext
