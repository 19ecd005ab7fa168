// The errors of the views and of detection.
#pragma once

#include <cstdint>
#include <string_view>

#include "common/error.h"
#include "fdisk/simple_disk.h"

namespace kel {

namespace DetectionError {
// Callers can tell the cases apart by these codes, so each value has to stay unique. The numbering
// has gaps.
inline constexpr std::uint32_t unsupported = 0x600000;
inline constexpr std::uint32_t invalidBootSector = 0x600001;
inline constexpr std::uint32_t missing = 0x600002;  // a view, an iterator, a BIOS number
inline constexpr std::uint32_t notFound = 0x600003;
// The finders that return an error give this one when no element fits, and they set their result
// to null.
inline constexpr std::uint32_t noMatch = 0x600005;
inline constexpr std::uint32_t onArchive = 0x600006;
// The texts for this code and the three after it name the disk or the strid concerned.
inline constexpr std::uint32_t diskIo = 0x600064;
inline constexpr std::uint32_t smartLock = 0x600065;
inline constexpr std::uint32_t noDiskObject = 0x600066;
inline constexpr std::uint32_t unresolvedStrId = 0x600067;
inline constexpr std::uint32_t labelNotApplied = 0x600068;
}  // namespace DetectionError

// It stands outside DetectionError, and its value is outside the range of the codes there.
inline constexpr std::uint32_t sectorOutOfRange = 0x100404;

Common::Error unsupportedError(Common::Site site = {});
Common::Error invalidBootSectorError(Common::Site site = {});
Common::Error noBiosNumberError(Common::Site site = {});
// The flag isLocal only chooses between "(local)" and "(archive)" in the text.
Common::Error diskIoError(IoOp operation, std::uint32_t disk, bool isLocal, std::uint32_t partition,
                          std::uint64_t sector, Common::Site site = {});
Common::Error smartLockError(std::uint32_t disk, Common::Site site = {});
Common::Error noDiskObjectError(std::uint32_t disk, Common::Site site = {});
Common::Error unresolvedStrIdError(const Common::WString& strId, Common::Site site = {});

/// The text, widened byte by byte, takes the place of "{0}".
Common::Error makeFormattedError(std::uint32_t code, const Common::WString& pattern, const std::string& text,
                                 Common::Site site = {});

}  // namespace kel
