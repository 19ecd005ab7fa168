// Which part of which file a sector of a volume holds.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>

namespace resizer {

/// In bytes.
struct FilePlace {
  static constexpr std::uint64_t smallestVolume = 256 << 10;

  std::uint64_t offset = 0;
  std::uint64_t fileSize = 0;  // 0: it is in none, or only in one that can't hold a volume
  bool isInDiskImage = false;
  bool isInTables = false;  // of a FAT, or the boot regions of an exFAT: formatting writes them whole

  /// Whether a volume that begins there may be one in that file.
  bool mayBeginVolume() const { return fileSize != 0 && (offset == 0 || isInDiskImage); }
  /// Whether a volume of so many bytes is that file: it need only round its length to pages or tracks.
  bool isVolume(std::uint64_t length) const {
    constexpr std::uint64_t mostRounded = 64 << 10;
    return offset == 0 && fileSize >= length && fileSize - length < mostRounded;
  }
  /// Of a volume that tells only what is in use: somebody's file may lie there.
  static std::optional<FilePlace> ofSector(bool isInUse) { return isInUse ? std::nullopt : std::optional(FilePlace{}); }
};

/// What a volume has at a sector. Nothing where that may be a file.
using FindFile = std::function<std::optional<FilePlace>(std::uint64_t)>;

}  // namespace resizer
