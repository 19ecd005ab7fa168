// A file, directory, link or device as a sequence of records, and the way back.
#pragma once

#include <boost/endian/buffers.hpp>

#include "fsdrivers/framework/driver.h"

/// Numbers in the records are little-endian, whatever the volume's are.
enum class FileSystemDriver::BackupRecordKind : std::uint32_t {
  EndOfRecords = 0,
  Attributes = 1,          // 32 bits of FileAttribute
  Win32Stream = 2,         // streams, each behind a Win32StreamHeader
  EfsRawData = 3,          // an encrypted file as it is stored
  RawData = 4,             // the next bytes of the file
  FileTimes = 5,           // FileTimesRecord
  PosixAttributes = 6,     // PosixAttributesRecord
  ExtendedAttributes = 7,  // entries, each behind an ExtendedAttributeHeader
  InodeFlags = 8,          // 32 bits, of ext
};

struct FileSystemDriver::BackupFlags {
  static constexpr std::uint32_t NoSecurity = 1, Decrypt = 2, NoFileData = 4;
};

struct FileSystemDriver::RestoreFlags {
  static constexpr std::uint32_t NoSecurity = 1, NoFileTimes = 2;
};

/// The stream's name follows, in UTF-16, then its data.
struct Win32StreamHeader {
  static constexpr std::uint32_t data = 1, sparseBlock = 9;  // a sparse block begins with its offset, 64 bits

  boost::endian::little_uint32_buf_t id, attributes;
  boost::endian::little_uint64_buf_t size;
  boost::endian::little_uint32_buf_t nameSize;  // in bytes
};
static_assert(sizeof(Win32StreamHeader) == 20);

struct FileTimesRecord {
  boost::endian::little_uint64_buf_t modification, creation;  // milliseconds since 1970, UTC
};
static_assert(sizeof(FileTimesRecord) == 16);

/// For a device its major and minor number follow, 32 bits each. For a link: the size of its target in 16 bits, the
/// target in UTF-16, and a NUL.
struct PosixAttributesRecord {
  boost::endian::little_uint32_buf_t length;  // with what follows
  boost::endian::little_uint32_buf_t kind;    // EntryKind
  boost::endian::little_uint32_buf_t uid, gid, mode;
};
static_assert(sizeof(PosixAttributesRecord) == 20);

/// The name follows, a NUL, and the value.
struct ExtendedAttributeHeader {
  boost::endian::little_uint16_buf_t nameLength;  // ext counts the NUL, HFS+ doesn't
  boost::endian::little_uint64_buf_t valueLength;
};
static_assert(sizeof(ExtendedAttributeHeader) == 10);

/// Moves forward only. It is destroyed before the file or directory that made it.
class FileSystemDriver::BackupObject {
 public:
  virtual ~BackupObject() = default;

  /// Writes the announced record, announces the next one, and answers the length. One that finds the buffer too small
  /// answers 0, keeps its kind and raises bufferSize.
  virtual std::uint64_t ReadRecord(std::span<std::byte> buffer) = 0;

  // Of the next record
  BackupRecordKind kind = BackupRecordKind::EndOfRecords;
  std::uint64_t bufferSize = 65536;
  std::uint64_t bufferAlignment = 1;
};

class FileSystemDriver::RestoreObject {
 public:
  virtual ~RestoreObject() = default;

  /// Takes the records of a backup in pieces of any size, and answers how many bytes it had a use for.
  virtual std::uint64_t Write(BackupRecordKind kind, std::span<const std::byte> piece) = 0;
  /// After the last piece: stores what it has only collected so far, and throws when a record was cut short.
  virtual void Finish() {}
};
