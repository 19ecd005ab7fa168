// The error codes of the partitioning core. Fdisk::Error and coreError give each its text.
#pragma once

#include "fdisk/error.h"
#include "fdisk/table_errors.h"

namespace Fdisk::ErrorCode {

using Common::ErrorCode::noComputer;
using Common::ErrorCode::noDisk;
using Common::ErrorCode::operationNotSupported;

inline constexpr std::uint32_t badArgument = 0x100404;
inline constexpr std::uint32_t noStage = 0x101C02;
inline constexpr std::uint32_t noPortion = 0x101C09;
inline constexpr std::uint32_t noDriver = 0x101C0A;
inline constexpr std::uint32_t noLayer = 0x101C0B;
inline constexpr std::uint32_t noObject = 0x101C10;
inline constexpr std::uint32_t noPlexOfNumber = 0x101C11;
inline constexpr std::uint32_t outsideWindow = 0x102001;
inline constexpr std::uint32_t diskNotLocked = 0x102002;
inline constexpr std::uint32_t diskReadOnly = 0x102003;
inline constexpr std::uint32_t tablesChanged = 0x102004;  // by somebody else, since they were read
inline constexpr std::uint32_t volumeInUse = 0x102005;
inline constexpr std::uint32_t entriesMisplaced = 0x102006;  // they overlap, or lie where no partition can
inline constexpr std::uint32_t simulatedFailure = 0x102801;

inline constexpr std::uint32_t beyondColumn = 0x102C01;
inline constexpr std::uint32_t subDiskFailed = 0x102C02;
inline constexpr std::uint32_t allPlexesFailed = 0x102C03;
inline constexpr std::uint32_t somePlexesFailed = 0x102C04;
inline constexpr std::uint32_t noPlex = 0x102C05;
inline constexpr std::uint32_t plexFailed = 0x102C06;

inline constexpr std::uint32_t mbrTableUnsigned = 0x108401;
inline constexpr std::uint32_t mbrMissing = 0x108402;
inline constexpr std::uint32_t mbrTableUnreadable = 0x108403;
inline constexpr std::uint32_t mbrNothingLeft = 0x108404;  // of a partition, once it is aligned and has its table
inline constexpr std::uint32_t mbrPlaceTaken = 0x108405;
inline constexpr std::uint32_t mbrEndNotAligned = 0x108406;
inline constexpr std::uint32_t mbrUnreadable = 0x108407;
inline constexpr std::uint32_t mbrNoPartition = 0x108408;
inline constexpr std::uint32_t mbrChainDamaged = 0x108409;
inline constexpr std::uint32_t badPartitionType = 0x10840B;
inline constexpr std::uint32_t mbrNotWritten = 0x10840D;
inline constexpr std::uint32_t mbrTableNotWritten = 0x10840E;

inline constexpr std::uint32_t gptEntryRequired = 0x108803;
inline constexpr std::uint32_t gptOverBootLoader = 0x108805;
inline constexpr std::uint32_t gptCopyMayBeOld = 0x108806;  // and the first one is lost

}  // namespace Fdisk::ErrorCode
