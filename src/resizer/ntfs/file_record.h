// A record of the master file table: a file, or a part of one.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "common/byte_view.h"
#include "resizer/ntfs/layout.h"

namespace resizer::Ntfs {

/// Records carry a mark at the end of every 512 bytes, which tells when one was written in part only. Puts the bytes
/// back that the marks stand for; false when a mark is wrong. The list of those bytes lies behind the header.
bool UnpatchRecord(std::span<std::byte> record, std::size_t headerSize);

/// A piece of an attribute. Its content belongs to the record.
struct Attribute {
  enum Flag : std::uint16_t { Compressed = 0x00FF, Encrypted = 0x4000, Sparse = 0x8000 };

  AttributeType type;
  std::uint16_t id = 0, flags = 0;
  std::u16string name;
  bool isResident = true;
  Common::ByteView content{{}};                     // the value itself, or its runs
  std::uint64_t firstCluster = 0, lastCluster = 0;  // of the value, that the runs describe
  std::uint64_t valueSize = 0;                      // in the first piece
};

class FileRecord {
 public:
  /// Takes a record as it lies on the disk. Throws CorruptFileRecord, or CorruptMFTBitmap when it isn't in use.
  FileRecord(std::uint64_t number, std::vector<std::byte> bytes);
  FileRecord(FileRecord&&) = default;
  FileRecord& operator=(FileRecord&&) = default;

  std::uint64_t number() const { return number_; }
  bool isDirectory() const { return header_.flags.value() & RecordHeader::Directory; }
  /// The file's first record.
  FileReference base() const;
  bool isBase() const { return header_.baseRecord.value() == 0; }
  /// Throws InvalidFileReference unless the reference means the file that the record holds now.
  void CheckReference(const FileReference& reference) const;

  const std::vector<Attribute>& attributes() const { return attributes_; }
  const Attribute* FindAttr(AttributeType type, std::uint64_t firstCluster = 0, std::u16string_view name = {}) const;

 private:
  void readAttributes();

  std::uint64_t number_;
  std::vector<std::byte> bytes_;
  RecordHeader header_;
  std::vector<Attribute> attributes_;
};

}  // namespace resizer::Ntfs
