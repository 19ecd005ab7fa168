// A record of the master file table: a file, or a part of one.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "common/byte_view.h"
#include "resizer/ntfs/layout.h"

namespace resizer::Ntfs {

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
  Common::ByteView bytes{{}};                       // all of the piece, from its header on

  bool isUnnamed(AttributeType wanted) const { return type == wanted && name.empty(); }
  /// Of one that isn't resident.
  NonResidentHeader extent() const { return *bytes.at<NonResidentHeader>(sizeof(AttributeHeader)); }
};

/// Letters from A to Z are equal in either case.
bool AttrNameEquals(std::u16string_view one, std::u16string_view other);

class FileRecord {
 public:
  /// Takes a record as it lies on the disk. Throws CorruptFileRecord, or CorruptMFTBitmap when it isn't in use.
  FileRecord(std::uint64_t number, std::vector<std::byte> bytes);
  FileRecord(FileRecord&&) = default;
  FileRecord& operator=(FileRecord&&) = default;
  /// An empty one that is in use, with the model's header if there is one.
  static FileRecord Init(std::uint64_t number, std::uint32_t size, const FileRecord* model = nullptr);

  std::uint64_t RecordNumber() const { return number_; }
  const RecordHeader& header() const { return header_; }
  /// Without the marks of the update sequence.
  std::span<const std::byte> bytes() const { return bytes_; }
  bool isDirectory() const { return header_.flags.value() & RecordHeader::Directory; }
  FileReference reference() const { return {number_, header_.sequence.value()}; }
  /// The file's first record.
  FileReference base() const;
  bool IsBaseRecord() const { return header_.baseRecord.value() == 0; }
  /// Throws InvalidFileReference unless the reference means the file that the record holds now.
  void CheckReference(const FileReference& reference) const;

  const std::vector<Attribute>& attributes() const { return attributes_; }
  const Attribute* FindAttr(AttributeType type, std::uint64_t firstCluster = 0, std::u16string_view name = {}) const;

  /// For flags, sequence, links and base.
  RecordHeader& header() { return header_; }
  /// Puts the image in the place of one of this record's attributes; an empty one removes it. All attributes that were
  /// found before are gone afterwards. Throws FullCopyingRequired, with nothing changed, when the record has no room.
  void ResizeAttr(const Attribute& attribute, std::span<const std::byte> image);
  /// Likewise, behind the last attribute.
  void append(std::span<const std::byte> image);
  /// Takes it out of use, and ends what refers to it.
  void release();
  /// Fills the image with the record as it goes to the disk.
  void Save(std::span<std::byte> image);

 private:
  explicit FileRecord(std::uint64_t number) : number_(number), header_{} {}

  void replace(std::size_t place, std::size_t size, std::span<const std::byte> image);
  void readAttributes();

  std::uint64_t number_;
  std::vector<std::byte> bytes_;
  RecordHeader header_;
  std::vector<Attribute> attributes_;
};

/// Whether bytes as they lie in the table claim to be a record in use.
bool isRecordInUse(Common::ByteView bytes);
/// No record has the sequence number 0.
constexpr std::uint16_t nextSequence(std::uint16_t sequence) { return sequence == 0xFFFF ? 1 : sequence + 1; }

/// Says which record holds a piece of an attribute.
struct ListedAttribute {
  AttributeType type;
  std::uint64_t firstCluster;
  FileReference record;
  std::uint16_t id;
  std::u16string name;

  bool means(const Attribute& piece) const {
    return piece.type == type && piece.id == id && piece.firstCluster == firstCluster && piece.name == name;
  }
};

/// Windows writes no longer list.
constexpr std::uint64_t largestAttributeList = 256 << 10;

/// Throws CorruptAttributeList.
std::vector<ListedAttribute> ParseAttributeList(Common::ByteView list);

}  // namespace resizer::Ntfs
