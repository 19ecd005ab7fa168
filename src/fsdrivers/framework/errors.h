// What drivers throw. Nothing thrown leaves the layer: the references record it as their error.
#pragma once

#include <new>

#include "common/error.h"
#include "common/error_codes.h"

/// An error that can be caught by its kind. With a cause: throw FileCorrupt().setCause(error).
template <std::uint32_t errorCode>
class FileError : public Common::Error {
 public:
  explicit FileError(Common::Site site = {}) : Common::Error(Common::ErrorRecord::create(errorCode, site)) {}
};

using FileReadFailed = FileError<Common::ErrorCode::fileReadFailed>;
using FileEnd = FileError<Common::ErrorCode::fileEnd>;
using FileWriteFailed = FileError<Common::ErrorCode::fileWriteFailed>;
using FileDiskFull = FileError<Common::ErrorCode::fileNoSpace>;
using FileBadPosition = FileError<Common::ErrorCode::filePosition>;
using FileNoMemory = FileError<Common::ErrorCode::fileNoMemory>;
using FileWrongKind = FileError<Common::ErrorCode::fileWrongKind>;
using FileIsDirectory = FileError<Common::ErrorCode::fileIsDirectory>;  // also: the directory can't be removed
using FileBadName = FileError<Common::ErrorCode::fileBadName>;
using FileCannotCreate = FileError<Common::ErrorCode::fileNameTaken>;  // a name or a place that takes no new entry
using FileNotReady = FileError<Common::ErrorCode::fileNotReady>;
using FileWriteProtected = FileError<Common::ErrorCode::fileWriteProtected>;
using FileCorrupt = FileError<Common::ErrorCode::fileCorrupt>;
using FileNotSupported = FileError<Common::ErrorCode::fileNotSupported>;
using FileCancelled = FileError<Common::ErrorCode::fileCancelled>;
using FileNameHeld = FileError<Common::ErrorCode::fileNameHeld>;
using FileNotFound = FileError<Common::ErrorCode::fileNotFound>;
using FileExists = FileError<Common::ErrorCode::fileExists>;
using FileInUse = FileError<Common::ErrorCode::fileAccessDenied>;
using FileInvalidRecord = FileError<Common::ErrorCode::fileInvalidRecord>;
using FileEncrypted = FileError<Common::ErrorCode::fileEncrypted>;
using FileBadResource = FileError<Common::ErrorCode::fileBadResource>;
using FileReparsePoint = FileError<Common::ErrorCode::fileReparsePoint>;

/// A driver's constructor throws it where the volume lacks its signature. Every other error says that the volume is of
/// this kind but can't be used, and reaches the user.
class MissingSignature : public FileCorrupt {
  using FileCorrupt::FileCorrupt;
};

enum class ReadOnlyReason {
  driverOnlyReads,
  newerFeatures,  // the volume uses something that the driver can read but not keep right
  journalNotUnderstood,
  hibernated,
  notShutDown,   // its system has unfinished work on it
  partialImage,  // an image that holds only some of the files
  ambiguous,     // systems disagree on how it is to be read
  damaged,
  locked,  // the volume itself says that it is not to be changed
};

/// The error "write protected" with a text that tells the user why.
Common::Error readOnlyError(ReadOnlyReason reason, Common::Site site = {});

/// The border of the layer: whatever is thrown inside, lack of memory too, comes out as an error of files.
struct NewHandlerGuard {
  template <class Work>
  [[nodiscard]] static Common::Error run(Work&& work) {
    try {
      work();
      return {};
    } catch (const Common::Error& error) {
      return asFileError(error);
    } catch (const std::bad_alloc&) {
      return FileNoMemory();
    }
  }

  /// What the resizer's readers of structures throw becomes the cause of "corrupt".
  static Common::Error asFileError(const Common::Error& error);
};
