// Where evidence comes from. Each source only reads; survey.cpp has the order in which they are asked.
#pragma once

#include "boot/survey/evidence.h"

namespace kel {

inline constexpr std::uint32_t primarySlots = 4;  // of an MBR

/// Windows' stores, drive letters and boot.ini; the partition that its BIOS loader starts from.
void surveyWindows(Evidence& evidence);

/// Which finds are EFI system partitions, and what the firmware's entries know of them.
void surveyEfiSystemPartitions(Evidence& evidence);

/// The number in each GRUB's prefix; the partition that is active for it, where none is for a Windows.
void surveyGrub(Evidence& evidence);

/// The fstab and the menus of each Linux.
void surveyLinuxFiles(Evidence& evidence);

}  // namespace kel
