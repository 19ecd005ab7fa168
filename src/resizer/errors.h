// What the file-system processors throw. Every entry of the resizer catches them and answers the plain error.
#pragma once

#include <string_view>

#include "common/error.h"
#include "resizer/fs_type.h"

namespace resizer {

namespace ErrorCode {
inline constexpr std::uint32_t internal = 0x70001;  // the only one whose record has a text of its own
inline constexpr std::uint32_t notEnoughMemory = 0x70002;
inline constexpr std::uint32_t readFailed = 0x70003;   // the disk's error is the cause
inline constexpr std::uint32_t writeFailed = 0x70004;  // the disk's error is the cause
inline constexpr std::uint32_t invalidFileSystem = 0x70005;
inline constexpr std::uint32_t invalidPartitionSize = 0x70006;
inline constexpr std::uint32_t formatImpossible = 0x70007;
inline constexpr std::uint32_t resizeImpossible = 0x70008;
inline constexpr std::uint32_t unableToSetVolumeLabel = 0x70009;
inline constexpr std::uint32_t unsupportedFSVersion = 0x7000A;
inline constexpr std::uint32_t corruptFAT = 0x7000B;
inline constexpr std::uint32_t corruptDirectory = 0x7000E;
inline constexpr std::uint32_t invalidFileSize = 0x7000F;
inline constexpr std::uint32_t unsupportedFS = 0x70010;
inline constexpr std::uint32_t corruptGroupDescriptor = 0x70011;
inline constexpr std::uint32_t corruptInode = 0x70012;
inline constexpr std::uint32_t inconsistentLinkCount = 0x70013;
inline constexpr std::uint32_t invalidBlockList = 0x70014;
inline constexpr std::uint32_t corruptBlockBitmap = 0x70016;
inline constexpr std::uint32_t corruptInodeBitmap = 0x70017;
inline constexpr std::uint32_t corruptMFTBitmap = 0x70018;
inline constexpr std::uint32_t corruptFileRecord = 0x70019;
inline constexpr std::uint32_t invalidFileReference = 0x7001A;
inline constexpr std::uint32_t corruptAttributeList = 0x7001B;
inline constexpr std::uint32_t corruptRunList = 0x7001C;
inline constexpr std::uint32_t corruptNode = 0x7001D;
inline constexpr std::uint32_t unfinishedTransactions = 0x7001E;
inline constexpr std::uint32_t corruptStructure = 0x70020;
inline constexpr std::uint32_t snapshotError = 0x70021;
inline constexpr std::uint32_t canceled = 0x70022;
inline constexpr std::uint32_t badBlocks = 0x70023;
inline constexpr std::uint32_t mergeImpossible = 0x70024;
inline constexpr std::uint32_t corruptIndex = 0x70025;
inline constexpr std::uint32_t limitOf32Bit = 0x70026;
inline constexpr std::uint32_t sectorSizeMismatch = 0x7002D;
}  // namespace ErrorCode

/// An error that can be caught by its kind. Each kind has one code.
template <std::uint32_t errorCode>
class CodedError : public Common::Error {
 public:
  explicit CodedError(Common::Site site = {}) : Common::Error(Common::ErrorRecord::create(errorCode, site)) {}
};

using NotEnoughMemory = CodedError<ErrorCode::notEnoughMemory>;
using InvalidFileSystem = CodedError<ErrorCode::invalidFileSystem>;  // not this type: the next one gets its turn
using InvalidPartitionSize = CodedError<ErrorCode::invalidPartitionSize>;
using FormatImpossible = CodedError<ErrorCode::formatImpossible>;
using ResizeImpossible = CodedError<ErrorCode::resizeImpossible>;
using UnableToSetVolumeLabel = CodedError<ErrorCode::unableToSetVolumeLabel>;
using UnsupportedFSVersion = CodedError<ErrorCode::unsupportedFSVersion>;
using CorruptFAT = CodedError<ErrorCode::corruptFAT>;
using CorruptDirectory = CodedError<ErrorCode::corruptDirectory>;
using InvalidFileSize = CodedError<ErrorCode::invalidFileSize>;
using UnsupportedFS = CodedError<ErrorCode::unsupportedFS>;
using CorruptGroupDescriptor = CodedError<ErrorCode::corruptGroupDescriptor>;
using CorruptInode = CodedError<ErrorCode::corruptInode>;
using InconsistentLinkCount = CodedError<ErrorCode::inconsistentLinkCount>;
using InvalidBlockList = CodedError<ErrorCode::invalidBlockList>;
using CorruptBlockBitmap = CodedError<ErrorCode::corruptBlockBitmap>;
using CorruptInodeBitmap = CodedError<ErrorCode::corruptInodeBitmap>;
using CorruptMFTBitmap = CodedError<ErrorCode::corruptMFTBitmap>;
using CorruptFileRecord = CodedError<ErrorCode::corruptFileRecord>;
using InvalidFileReference = CodedError<ErrorCode::invalidFileReference>;
using CorruptAttributeList = CodedError<ErrorCode::corruptAttributeList>;
using CorruptRunList = CodedError<ErrorCode::corruptRunList>;
using CorruptNode = CodedError<ErrorCode::corruptNode>;
using UnfinishedTransactions = CodedError<ErrorCode::unfinishedTransactions>;
using SnapshotError = CodedError<ErrorCode::snapshotError>;
using Canceled = CodedError<ErrorCode::canceled>;
using BadBlocks = CodedError<ErrorCode::badBlocks>;
using MergeImpossible = CodedError<ErrorCode::mergeImpossible>;
using CorruptIndex = CodedError<ErrorCode::corruptIndex>;
using LimitOf32Bit = CodedError<ErrorCode::limitOf32Bit>;
using SectorSizeMismatch = CodedError<ErrorCode::sectorSizeMismatch>;

/// The label fits only if the file system is built anew.
class ResizeRequired : public ResizeImpossible {
 public:
  explicit ResizeRequired(Common::Site site = {}) : ResizeImpossible(site) {}
};

/// A copy that was to leave some of its source where it is has to take all of it.
class FullCopyingRequired : public ResizeImpossible {
 public:
  explicit FullCopyingRequired(Common::Site site = {}) : ResizeImpossible(site) {}
};

/// The file system is of this type, but damaged or of a version that can't be used. A sound one of another type in the
/// same place counts before it. What the processor had measured before it threw reaches the caller's record.
class ErrorInSuperblock : public Common::Error {
 public:
  explicit ErrorInSuperblock(std::uint32_t code, Common::Site site = {})
      : Common::Error(Common::ErrorRecord::create(code, site)) {}

  std::uint32_t type = FSType::none;  // recognition fills it in
};

/// A fault of this program, not of the disk. The text is for the log.
inline Common::Error internalError(std::string_view what, Common::Site site = {}) {
  return Common::ErrorRecord::createNarrow(ErrorCode::internal, "Internal error: " + std::string(what), site);
}

/// Of an error that was found only after the last write: the destination is whole, and where its record says.
inline constexpr std::string_view allIsWrittenField = "allIsWritten";
inline bool isAllWritten(const Common::Error& error) { return error.field(allIsWrittenField); }

}  // namespace resizer
