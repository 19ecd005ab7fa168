// Why a partition table can't be changed as asked.
#pragma once

#include <cstdint>

#include "common/error.h"

namespace Fdisk {

namespace ErrorCode {
inline constexpr std::uint32_t placeTaken = 0x108001;  // or outside the usable area
inline constexpr std::uint32_t mbrTableFull = 0x10840A;
inline constexpr std::uint32_t mbrHiddenTypeRefused = 0x10840C;
inline constexpr std::uint32_t startReadableAgain = 0x108420;  // it counted as empty while it couldn't be read
inline constexpr std::uint32_t startNotWritten = 0x108421;     // nor can it be read
inline constexpr std::uint32_t gptMissing = 0x108801;          // neither copy can be read, or it is another disk's
inline constexpr std::uint32_t gptTableFull = 0x108802;
inline constexpr std::uint32_t gptNoRoomForBackup = 0x108804;
}  // namespace ErrorCode

/// An error with the text that the user reads.
Common::Error tableError(std::uint32_t code, Common::Site site = {});

}  // namespace Fdisk
