// Error codes of the partitioning code.
#pragma once

#include <cstdint>

namespace Fdisk::ErrorCode {

inline constexpr std::uint32_t placeTaken = 0x108001;  // outside the usable area, or over another partition

inline constexpr std::uint32_t mbrNoSignature = 0x108401;
inline constexpr std::uint32_t mbrUnreadable = 0x108403;
inline constexpr std::uint32_t mbrNoSuchPartition = 0x108408;
inline constexpr std::uint32_t mbrTableFull = 0x10840A;
inline constexpr std::uint32_t mbrHiddenTypeRefused = 0x10840C;

inline constexpr std::uint32_t gptMissing = 0x108801;
inline constexpr std::uint32_t gptTableFull = 0x108802;
inline constexpr std::uint32_t gptPartitionRequired = 0x108803;
inline constexpr std::uint32_t gptNoRoomForBackup = 0x108804;

}  // namespace Fdisk::ErrorCode
