// Writes the records of a volume, and the values that they describe, where they lie.
#pragma once

#include "resizer/ntfs/records/attribute_list.h"

namespace resizer::Ntfs {

/// Data is moved, and long values are written, in pieces of this size.
constexpr std::uint64_t dataBatchSize = 16 << 20;

/// Fills a piece of a value that begins at an offset.
using ValueSource = std::function<void(std::uint64_t, std::span<std::byte>)>;
/// Behind the last bit everything is the filler. The bitmap outlives the source.
ValueSource sourceOf(const Bitmap& bitmap, std::byte filler);
/// Zeros follow the bytes, which outlive the source.
ValueSource sourceOf(ByteSpan bytes);
/// A log that has nothing to replay.
void emptyLog(std::uint64_t offset, std::span<std::byte> piece);

/// The copy of the table's first records. It lies in one piece.
struct Mirror {
  std::uint64_t cluster = 0, records = 0;
};

class TableWriter {
 public:
  TableWriter(FSProcessor& volume, const MasterFileTable& table, const Mirror& mirror)
      : volume_(volume), table_(table), mirror_(mirror) {}

  const MasterFileTable& table() const { return table_; }
  /// One that does all but the writing.
  TableWriter forTrial() const {
    TableWriter trial = *this;
    trial.isTrial_ = true;
    return trial;
  }

  /// Into the table, and into the mirror if that has it.
  void WriteMftRecord(FileRecord& record);
  /// Copies all of the mirror's records anew.
  void writeMirror();

  void WriteRunlistSectors(const StoredRunlist& runs, std::uint64_t first, std::uint64_t count,
                           const std::byte* buffer);
  /// All clusters of the runs.
  void writeValue(const StoredRunlist& runs, const ValueSource& source);
  /// In its record or in its clusters, whichever it has.
  void WriteBitmapAttribute(const Bitmap& bitmap, std::byte filler, AttributeListReader& file, AttributeType type,
                            std::u16string_view name, Fail fail);
  /// Gives a resident attribute that the reader has just found another value.
  void changeValue(const AttributeListReader& file, const Attribute& attribute, Bytes value);

 private:
  void WriteSectors(std::uint64_t sector, std::uint64_t count, const std::byte* buffer);

  FSProcessor& volume_;
  const MasterFileTable& table_;
  const Mirror mirror_;
  bool isTrial_ = false;
};

}  // namespace resizer::Ntfs
