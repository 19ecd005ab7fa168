// What the engine's commands and queries can leave as the last error.
#pragma once

#include <cstdint>

namespace EngineError {

inline constexpr std::uint32_t noOperation = 0x2160001;  // none is being prepared
inline constexpr std::uint32_t doesNotFit = 0x2160002;   // no room at this place
inline constexpr std::uint32_t noDisk = 0x2160003;
inline constexpr std::uint32_t noBackupBuilder = 0x2160004;
inline constexpr std::uint32_t sizesUnknown = 0x2160005;  // with the cause
inline constexpr std::uint32_t unknownCommand = 0x2160006;
inline constexpr std::uint32_t noPartition = 0x2160007;
inline constexpr std::uint32_t fileSystemFailed = 0x2160008;  // or the find is no longer there; with the cause
inline constexpr std::uint32_t noSourceDisk = 0x216000B;
inline constexpr std::uint32_t notCreated = 0x216000C;
inline constexpr std::uint32_t labelNotSet = 0x216000D;
inline constexpr std::uint32_t nothingToRestore = 0x216000E;
inline constexpr std::uint32_t parametersRefused = 0x216000F;
inline constexpr std::uint32_t operationFailed =
    0x2160010;  // the table could not be written, a text not read; with the cause
inline constexpr std::uint32_t alignmentImpossible = 0x2160011;
inline constexpr std::uint32_t noValue = 0x2160012;
inline constexpr std::uint32_t noComputer = 0x2160013;
inline constexpr std::uint32_t refusedWhileLocked = 0x2160014;
inline constexpr std::uint32_t backupFailed = 0x2160015;  // with the cause
inline constexpr std::uint32_t notWritable = 0x2160016;
inline constexpr std::uint32_t refusedByCaller = 0x2160017;
inline constexpr std::uint32_t wipeFailed = 0x2160018;
// An identifier named the object that is selected now, but
inline constexpr std::uint32_t identifierGoesOn = 0x2160019;  // names something in it, too
inline constexpr std::uint32_t identifierUncertain = 0x216001A;
inline constexpr std::uint32_t identifierGoesOnUncertain = 0x216001B;
inline constexpr std::uint32_t volumeNotLocked = 0x216001C;
inline constexpr std::uint32_t notInTrial = 0x216001D;
inline constexpr std::uint32_t partitionBusy = 0x216001F;  // takes no new operation before the commit
inline constexpr std::uint32_t rollBackFailed = 0x2160027;
inline constexpr std::uint32_t levelOutOfRange = 0x2160029;
inline constexpr std::uint32_t notSupported = 0x216002A;
inline constexpr std::uint32_t disksNotRestored = 0x216002C;  // from an archive; with the cause
inline constexpr std::uint32_t selectionNotRestored = 0x216002D;
inline constexpr std::uint32_t diskStartNotRestored = 0x216002E;
inline constexpr std::uint32_t bootRecordFailed = 0x2160031;  // the partition is back; with the cause
inline constexpr std::uint32_t tableNotChanged = 0x2160034;   // with the cause
inline constexpr std::uint32_t diskNotChanged = 0x2160035;    // not as it should be; with the cause
inline constexpr std::uint32_t noTable = 0x2160036;
inline constexpr std::uint32_t filesNotReplaced = 0x2160037;  // with the cause
inline constexpr std::uint32_t notMounted = 0x2160038;
inline constexpr std::uint32_t diskTooSmall = 0x2160039;  // for what is to come onto it
inline constexpr std::uint32_t diskIsItsSource = 0x216003A;
inline constexpr std::uint32_t mayBeInRaid = 0x216003B;    // under an empty table; a new one ends that
inline constexpr std::uint32_t groupNotJoined = 0x103010;  // of dynamic disks; with the cause

}  // namespace EngineError
