// What can fail while the maker's boot loader is looked at or activated again.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <string>

#include "common/file_object.h"

namespace LoaderActivator {

namespace ActivationError {
inline constexpr std::uint32_t bootDiskMissing = 0x5F0000;
inline constexpr std::uint32_t noTarget = 0x5F0001;
inline constexpr std::uint32_t sourceNotOpened = 0x5F0005;
inline constexpr std::uint32_t invalidSource = 0x5F0006;
inline constexpr std::uint32_t sectorOfFileUnknown = 0x5F000B;
inline constexpr std::uint32_t partitionOutOfReach = 0x5F000C;
inline constexpr std::uint32_t sourceTooLarge = 0x5F000D;
inline constexpr std::uint32_t overflow = 0x5F000E;
inline constexpr std::uint32_t mbrNotRead = 0x5F000F;
inline constexpr std::uint32_t invalidBootSector = 0x5F0012;
inline constexpr std::uint32_t mbrNotPointed = 0x5F0013;
inline constexpr std::uint32_t fileFailed = 0x5F0014;
inline constexpr std::uint32_t unknownFileError = 0x5F0015;
inline constexpr std::uint32_t foreignMbr = 0x5F001A;
inline constexpr std::uint32_t bootPartitionMissing = 0x5F001B;
inline constexpr std::uint32_t sectorNotRead = 0x5F001C;
inline constexpr std::uint32_t sectorNotWritten = 0x5F001D;
inline constexpr std::uint32_t notRecovered = 0x5F0023;
inline constexpr std::uint32_t directoryNotChanged = 0x5F0024;
inline constexpr std::uint32_t notCopied = 0x5F0025;
inline constexpr std::uint32_t espNotKept = 0x5F0026;
}  // namespace ActivationError

/// With the text for its code, whose {0}, {1} are the fields, in UTF-8.
Common::Error activationError(std::uint32_t code, std::initializer_list<std::string> fields = {},
                              const Common::Error& cause = {});
/// Takes the file's error as the cause.
Common::Error fileError(file_object& file);

/// Lines of the activation in the trace.
void traceActivation(const char* text);

}  // namespace LoaderActivator
