// Error codes of the layers that everything else stands on. Each later layer names its own.
#pragma once

#include <cstdint>

namespace Common::ErrorCode {

// Gives each failure a number that an ErrorRecord can be created with, so that callers can tell
// causes apart without comparing texts. The constants are inline, so every source that includes
// them shares one definition. The high half of a code separates the groups, and the low half tells
// the members of a group apart. The numbers have gaps, so a loop or a table can't count on their
// following one another.
inline constexpr std::uint32_t systemStatus = 9;
inline constexpr std::uint32_t operatingSystem = 0xFFF0;
inline constexpr std::uint32_t noMemory = 0xFFF2;
inline constexpr std::uint32_t nullReference = 0x10001;

// For the whole file group the high half is 4: 0x40011 >> 16 is 4, with 0x11 left below.
inline constexpr std::uint32_t fileReadFailed = 0x40001;
// i_file::readAll records this once a read delivers nothing, even if earlier rounds have filled
// part of the buffer.
inline constexpr std::uint32_t fileEnd = 0x40002;  // short read, or the end of a listing
inline constexpr std::uint32_t fileWriteFailed = 0x40003;
// o_file::writeAll takes a write of zero bytes without an error of its own for a full medium.
inline constexpr std::uint32_t fileNoSpace = 0x40004;
// The growing memory file records this when the end of a write would lie beyond what its vector
// can hold.
inline constexpr std::uint32_t filePosition = 0x40005;
inline constexpr std::uint32_t fileNoMemory = 0x40006;
inline constexpr std::uint32_t fileWrongKind = 0x40007;
inline constexpr std::uint32_t fileIsDirectory = 0x40008;
inline constexpr std::uint32_t fileBadName = 0x40009;
inline constexpr std::uint32_t fileNameTaken = 0x4000A;
inline constexpr std::uint32_t fileNotReady = 0x4000B;
inline constexpr std::uint32_t fileWriteProtected = 0x4000C;
inline constexpr std::uint32_t fileCorrupt = 0x4000D;
inline constexpr std::uint32_t fileNotSupported = 0x4000E;
inline constexpr std::uint32_t fileCancelled = 0x4000F;
inline constexpr std::uint32_t fileNameHeld = 0x40010;
inline constexpr std::uint32_t fileNotFound = 0x40011;
inline constexpr std::uint32_t fileExists = 0x40013;
inline constexpr std::uint32_t fileAccessDenied = 0x40014;
inline constexpr std::uint32_t fileNetwork = 0x40015;
inline constexpr std::uint32_t fileSharing = 0x40017;
inline constexpr std::uint32_t fileInvalidRecord = 0x40019;  // of a kind that can't stand there
inline constexpr std::uint32_t fileEncrypted = 0x4001B;
inline constexpr std::uint32_t fileBadResource = 0x4001F;  // packed data whose description contradicts itself
inline constexpr std::uint32_t fileReparsePoint =
    0x40021;  // its contents lie elsewhere, or in a form that we can't use

// From here on the high half is 0x10, as in 0x100019 >> 16.
inline constexpr std::uint32_t badSectorSizeZero = 0x100019;
inline constexpr std::uint32_t badSectorSizePower = 0x10001A;
inline constexpr std::uint32_t noSectorBuffer = 0x10001B;
inline constexpr std::uint32_t volumeNotLocked = 0x10003A;
inline constexpr std::uint32_t volumeLockFailed = 0x10003B;
inline constexpr std::uint32_t volumeDismountFailed = 0x10003C;
inline constexpr std::uint32_t noTransfer = 0x1000E1;
inline constexpr std::uint32_t noRightsToDisks = 0x100154;

inline constexpr std::uint32_t operationNotSupported = 0x100401;
inline constexpr std::uint32_t portionRefused = 0x100403;
inline constexpr std::uint32_t noBufferMemory = 0x100405;
inline constexpr std::uint32_t valueReadOnly = 0x100801;
inline constexpr std::uint32_t valueWrongType = 0x100802;
inline constexpr std::uint32_t valueMissing = 0x100803;
inline constexpr std::uint32_t parameterMissing = 0x101C03;
inline constexpr std::uint32_t noComputer = 0x101C05;
inline constexpr std::uint32_t noDisk = 0x101C06;

}  // namespace Common::ErrorCode
