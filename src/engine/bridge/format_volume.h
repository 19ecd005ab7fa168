// Gives a volume that the core has made its file system, through the resizer.
#pragma once

#include "fdisk/core/computer.h"

struct ResizerCallback;

/// One of resizer::FSType.
enum fs_type : std::uint32_t {};

namespace Fdisk {

namespace Keys {
// All may be left out. That gives FAT16, and leaves the rest to the resizer.
inline constexpr KeyOf<fs_type> fs{"FS"};
inline constexpr KeyOf<unsigned char> blockSize{"BlockSize"};  // in sectors
inline constexpr KeyOf<unsigned short> reservedSectors{"ReservedSectors"};
inline constexpr KeyOf<unsigned char> fatCount{"FATCount"};
inline constexpr KeyOf<unsigned short> rootSize{"RootSize"};
inline constexpr KeyOf<bool> enable64KClusters{"Enable64KClusters"};
inline constexpr KeyOf<ULong> bytesPerInode{"BytesPerInode"};
inline constexpr KeyOf<ULong> fsOptions{"FSOptions"};
inline constexpr KeyOf<ULong> fsOptionsMask{"FSOptionsMask"};
inline constexpr KeyOf<bool> disableFitting{"DisableFitting"};
inline constexpr KeyOf<bool> minimizeSize{"MinimizeSize"};
inline constexpr KeyOf<bool> newSerialNumber{"NewSerialNumber"};
inline constexpr KeyOf<ULong> extPartitionStart{"ExtPartitionStart"};
inline constexpr KeyOf<bool> doNotFixGeometry{"DoNotFixGeometry"};
inline constexpr KeyOf<Common::WString> mergeDirName{"MergeDirName"};
inline constexpr KeyOf<ResizerCallback*> callback{"Callback"};
// Not for formatting.
inline constexpr Key setVolumeLabel{"SetVolumeLabel"};
inline constexpr Key volumeLabel{"VolumeLabel"};
}  // namespace Keys

// Both throw for a parameter of another type, and answer what the resizer says.
[[nodiscard]] Common::Error checkVolumeFormat(std::uint32_t sectorSize, std::uint64_t sectors,
                                              const Parameters& parameters);
[[nodiscard]] Common::Error formatVolume(const FormatTarget& target, const Parameters& parameters);

}  // namespace Fdisk
