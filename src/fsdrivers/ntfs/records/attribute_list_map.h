// The list by which a file of several records says which of them holds what.
#pragma once

#include "fsdrivers/ntfs/records/record_image.h"
#include "fsdrivers/ntfs/volume_tables.h"

namespace ntfs {

/// The order of attributes in a record and in the list.
bool comesBefore(const UpcaseTable& upcase, const disk::ListedAttribute& first, const disk::ListedAttribute& second);

/// A file makes its list from its records whenever they change, so the two can't disagree.
class AttributeListMap {
 public:
  using Entry = disk::ListedAttribute;
  using Position = std::vector<Entry>::const_iterator;

  static AttributeListMap Parse(ByteSpan value);
  static Entry MakeEntry(FileReference record, const Piece& piece);

  Position begin() const { return entries_.begin(); }
  Position end() const { return entries_.end(); }
  // Both answer end() when there is none
  Position Find(AttributeType type, Common::WStringView name, std::uint64_t firstVcn,
                std::optional<FileReference> record = {}, std::optional<std::uint16_t> id = {}) const;
  Position FindById(AttributeType type, FileReference record, std::uint16_t id) const;

  void Add(Entry entry) { entries_.push_back(std::move(entry)); }
  /// False for end().
  bool Erase(Position position);
  void Clear() { entries_.clear(); }

  std::size_t GetSerializedSize() const;
  /// Sorts the entries.
  Bytes Serialize(const UpcaseTable& upcase);

 private:
  std::vector<Entry> entries_;
};

}  // namespace ntfs
