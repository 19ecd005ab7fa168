// Why dynamic disks can't be read or changed as asked.
#pragma once

#include <cstdint>

#include "fdisk/error.h"

namespace Fdisk {

namespace ErrorCode {
inline constexpr std::uint32_t ldmInternal = 0x109001;  // a volume or disk that was there before is gone
inline constexpr std::uint32_t ldmStructureDamaged = 0x109002;
inline constexpr std::uint32_t ldmTransferFailed = 0x109003;
inline constexpr std::uint32_t ldmVersionUnknown = 0x109005;
inline constexpr std::uint32_t ldmNoSuchSlot = 0x109006;
inline constexpr std::uint32_t ldmNoDiskRecord = 0x109007;
inline constexpr std::uint32_t ldmBadParameter = 0x109009;
inline constexpr std::uint32_t ldmDiskStalled = 0x10900A;  // it missed changes of its group
inline constexpr std::uint32_t ldmNotEnoughSpace = 0x10900B;
inline constexpr std::uint32_t ldmNoSuchDisk = 0x10900C;
inline constexpr std::uint32_t ldmDiskMissing = 0x10900D;
inline constexpr std::uint32_t ldmWrongVolumeType = 0x10900E;
inline constexpr std::uint32_t ldmNoFreeExtent = 0x10900F;
inline constexpr std::uint32_t ldmVolumeFailed = 0x109010;
inline constexpr std::uint32_t ldmWayRefused = 0x109012;
inline constexpr std::uint32_t ldmWayUnavailable = 0x109013;
inline constexpr std::uint32_t ldmSeveralGroups = 0x109016;
inline constexpr std::uint32_t ldmNoSuitableDisks = 0x109017;
inline constexpr std::uint32_t ldmNoGroup = 0x109018;
inline constexpr std::uint32_t ldmNoRoomForDatabase = 0x10901B;
inline constexpr std::uint32_t ldmNoReservedPartition = 0x10901C;
inline constexpr std::uint32_t ldmDiskNotEmpty = 0x10901D;

// What the running Windows doesn't let its own group hold.
inline constexpr std::uint32_t ldmNotRootGroup = 0x109020;
inline constexpr std::uint32_t ldmSizeZero = 0x109021;
inline constexpr std::uint32_t ldmNoDisks = 0x109022;
inline constexpr std::uint32_t ldmTooManyDisks = 0x109023;
inline constexpr std::uint32_t ldmNotSupported = 0x109024;
inline constexpr std::uint32_t ldmGptNotSupported = 0x109025;
inline constexpr std::uint32_t ldmStripedChunk = 0x109026;
inline constexpr std::uint32_t ldmStripedOnOneDisk = 0x109028;
inline constexpr std::uint32_t ldmNoMirrors = 0x10902A;
inline constexpr std::uint32_t ldmTooManyMirrors = 0x10902B;
inline constexpr std::uint32_t ldmMirrorOnManyDisks = 0x10902C;
inline constexpr std::uint32_t ldmNoRaid5OnClient = 0x10902D;
inline constexpr std::uint32_t ldmRaid5Chunk = 0x10902E;
inline constexpr std::uint32_t ldmRaid5OnOneDisk = 0x10902F;
inline constexpr std::uint32_t ldmRaid5Size = 0x109030;
inline constexpr std::uint32_t ldmTypeNotSupported = 0x109031;
inline constexpr std::uint32_t ldmSizeNotAligned = 0x1090B2;

// The Virtual Disk Service. The numbers tell where it refused.
inline constexpr std::uint32_t vdsNoContext = 0x10907F;
inline constexpr std::uint32_t vdsNoService = 0x109080;
inline constexpr std::uint32_t vdsNotBound = 0x109081;
inline constexpr std::uint32_t vdsRefreshFailed = 0x109082;
inline constexpr std::uint32_t vdsReenumerateFailed = 0x109083;
inline constexpr std::uint32_t vdsDeleteFailed = 0x109084;
inline constexpr std::uint32_t vdsCreateFailed = 0x109088;
inline constexpr std::uint32_t vdsAccessPathFailed = 0x10908B;
inline constexpr std::uint32_t vdsMigrateFailed = 0x10908E;
inline constexpr std::uint32_t vdsPackUnreadable = 0x10908F;
inline constexpr std::uint32_t vdsCreatePackFailed = 0x109090;
inline constexpr std::uint32_t vdsNoVolumeToDelete = 0x109093;
inline constexpr std::uint32_t vdsNoDisk = 0x109097;
inline constexpr std::uint32_t vdsNoPack = 0x109098;
inline constexpr std::uint32_t vdsNoVolumeToMount = 0x10909E;
inline constexpr std::uint32_t vdsDiskNotMoved = 0x1090A3;
inline constexpr std::uint32_t vdsMoveWithoutContext = 0x1090A4;
inline constexpr std::uint32_t vdsMoveWithoutService = 0x1090A5;
inline constexpr std::uint32_t vdsNewPackWithoutContext = 0x1090A6;
inline constexpr std::uint32_t vdsNewPackWithoutService = 0x1090A7;
inline constexpr std::uint32_t vdsNewPackWithoutProvider = 0x1090A8;

/// Of a change that was made. Windows shows it after it was started anew.
inline constexpr std::uint32_t windowsNeedsRestart = 0x100C0E;

inline constexpr std::uint32_t ldmDiskNotDynamic = 0x1090D4;
inline constexpr std::uint32_t ldmGroupNotUnderstood = 0x1090D5;  // storing it would erase what we don't know
}  // namespace ErrorCode

namespace Ldm {

/// An error with the text that the user reads. The detail goes to the trace log alone.
Common::Error ldmError(std::uint32_t code, const char* detail = nullptr, Common::Site site = {});
/// The same with the RID of what the error is about, or another number, in place of the detail's "%x".
[[gnu::format(printf, 2, 0)]] Common::Error ldmError(std::uint32_t code, const char* detail, std::uint64_t number,
                                                     Common::Site site = {});

}  // namespace Ldm
}  // namespace Fdisk
