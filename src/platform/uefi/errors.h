// What can fail between the program and the firmware's variables.
#pragma once

#include <cstdint>

#include "common/error.h"
#include "common/text.h"

namespace Uefi {

namespace ErrorCode {
inline constexpr std::uint32_t functionMissing = 0x12F0001;
inline constexpr std::uint32_t notPermitted = 0x12F0002;
inline constexpr std::uint32_t valueNotHeld = 0x12F0003;
inline constexpr std::uint32_t callFailed = 0x12F0004;
inline constexpr std::uint32_t nodeMissing = 0x12F0005;  // or the bytes are no load option
inline constexpr std::uint32_t noVariables = 0x12F0006;  // the computer didn't start through UEFI
inline constexpr std::uint32_t otherPartitionStyle = 0x12F0007;
inline constexpr std::uint32_t notFound = 0x12F0008;
inline constexpr std::uint32_t accessRefused = 0x12F000B;
inline constexpr std::uint32_t invalidLoadOptions = 0x12F000D;
inline constexpr std::uint32_t noRoom = 0x12F000E;
inline constexpr std::uint32_t copyFailed = 0x12F000F;
inline constexpr std::uint32_t noNumber = 0x12F0010;  // for a new entry
}  // namespace ErrorCode

/// The error for a Windows::NtStatus that isn't success, with that status as its cause.
Common::Error statusToError(std::uint32_t status, Common::WStringView variableName, Common::Site site = {});

[[nodiscard]] Common::Error enableEnvironmentPrivilege();

}  // namespace Uefi

/// Puts the argument in the place of every "{0}".
Common::WString formatOneArgument(const char16_t* pattern, Common::WStringView argument);
Common::Error makeErrorWithArgument(std::uint32_t code, const char16_t* pattern, Common::WStringView argument,
                                    Common::Site site = {});
/// The flags are Common::NumberFormatFlag.
Common::WString formatUInt64Text(std::uint64_t value, unsigned flags = 0);
