// The list by which a file of several records says which of them holds what.
#pragma once

#include "fsdrivers/ntfs/records/record_image.h"
#include "fsdrivers/ntfs/volume_tables.h"

namespace ntfs {

/// The order of attributes in a record and in the list.
bool comesBefore(const UpcaseTable& upcase, const Piece& first, const Piece& second);

/// Made from the records whenever they change, so the two can't disagree. It looks into their pieces.
class AttributeListMap {
 public:
  void Add(const RecordImage& record);
  std::size_t GetSerializedSize() const;
  Bytes Serialize(const UpcaseTable& upcase);

 private:
  struct Entry {
    const Piece* piece;
    FileReference record;
  };
  std::vector<Entry> entries_;
};

}  // namespace ntfs
