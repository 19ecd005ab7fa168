// Which part of which file a sector of a volume holds.
#pragma once

#include <cstdint>
#include <optional>

namespace resizer {

/// In bytes.
struct FilePlace {
  std::uint64_t offset = 0;
  std::uint64_t fileSize = 0;  // 0: it is in none, or only in one that can't hold a volume
  bool isInDiskImage = false;
  bool isInTables = false;  // of a FAT, or the boot regions of an exFAT: formatting writes them whole

  /// Whether a volume that begins there may be one in that file.
  bool mayBeginVolume() const { return fileSize != 0 && (offset == 0 || isInDiskImage); }
  /// Of a volume that tells only what is in use: somebody's file may lie there.
  static std::optional<FilePlace> ofSector(bool isInUse) { return isInUse ? std::nullopt : std::optional(FilePlace{}); }
};

}  // namespace resizer
