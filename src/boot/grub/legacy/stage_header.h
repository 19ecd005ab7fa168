// The second sector of a stage 1.5 or a stage 2 of GRUB legacy, which says where the next file lies.
#pragma once

#include <optional>

#include "boot/grub/image_bytes.h"

namespace kel {

/// No image is shorter: its header ends here.
inline constexpr std::size_t shortestStageImage = 0x270;

enum class StageKind { neither, stage1_5, stage2 };
StageKind kindOfStage(std::string_view image);
/// Where its first sector is loaded.
std::uint16_t firstSegmentOf(StageKind kind);

struct LocationWord {
  std::uint8_t unused, bsdPartition;
  std::uint8_t partition;  // from 0
  std::uint8_t drive;      // 0xFF: that of the image
};
static_assert(sizeof(LocationWord) == 4);

/// Of a stage 2, the partition with its menu.
inline constexpr std::size_t installPartitionAt = 0x208;
/// Of a stage 1.5, the partition with stage 2. Nothing where the version's text leaves no room.
std::optional<std::size_t> findStage2Location(std::string_view image);
/// All zeros then.
LocationWord stage2LocationOf(std::string_view image);

// Both take the whole image, and answer an empty text where it has none.
std::string stage2PathOf(std::string_view stage1_5);
/// It may begin with a device.
std::string configPathOf(std::string_view stage2);
/// That of the image's kind.
std::string pathOfStage(std::string_view image);
/// False when it doesn't fit. Nothing is changed then.
[[nodiscard]] bool setPathOfStage(std::string& image, const std::string& path);

bool isVisibleChar(char byte);
inline std::string stage2FileName() { return "stage2"; }

}  // namespace kel
