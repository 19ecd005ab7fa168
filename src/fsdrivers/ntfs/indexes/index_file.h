// $ObjId or $Reparse: the files of $Extend that list who has an object id, and who is a reparse point.
#pragma once

#include "fsdrivers/ntfs/indexes/index.h"

namespace ntfs {

using ObjectId = std::array<std::byte, 16>;

/// An object id, and where its file came from.
struct ObjectIds {
  ObjectId id, birthVolume, birthId, domain;
};

/// On a volume that lacks the file, nothing is found and changes do nothing.
class IndexFile {
 public:
  enum Which { objectIds, reparsePoints };

  IndexFile(NTFSDriver& driver, Which which);

  std::optional<IndexEntry> FindObjectId(const ObjectId& id);
  /// Only if it is that file's.
  void RemoveObjectId(const ObjectId& id, FileReference file);

  void AddReparsePoint(std::uint32_t tag, FileReference file);
  void RemoveReparsePoint(std::uint32_t tag, FileReference file);

 private:
  std::optional<Index> index_;
};

}  // namespace ntfs
