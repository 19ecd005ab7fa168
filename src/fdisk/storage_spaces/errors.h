// Why storage pools can't be read or changed.
#pragma once

#include <cstdint>

namespace Fdisk::ErrorCode {

inline constexpr std::uint32_t wmiNotInitialized = 0x1403E8;
inline constexpr std::uint32_t wmiNoLocator = 0x1403EA;  // nobody provides storage pools
inline constexpr std::uint32_t wmiNotConnected = 0x1403EC;
inline constexpr std::uint32_t wmiIterationFailed = 0x1403EE;
inline constexpr std::uint32_t wmiNoMethodInput = 0x1403EF;
inline constexpr std::uint32_t wmiEnumerationFailed = 0x1403F0;
inline constexpr std::uint32_t wmiParameterRefused = 0x1403F1;
inline constexpr std::uint32_t wmiNoMethodResult = 0x1403F2;
inline constexpr std::uint32_t wmiCallFailed = 0x1403F3;  // or a property that is no text

inline constexpr std::uint32_t storageUnknownAnswer = 0x104401;  // of a provider's method
inline constexpr std::uint32_t storagePropertyUnreadable = 0x104402;

}  // namespace Fdisk::ErrorCode
