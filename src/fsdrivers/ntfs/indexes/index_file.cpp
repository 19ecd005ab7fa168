/*
 * Looks up and edits the entries of one index in the $Extend directory, chosen when the object is
 * made. The constructor finds the index file by name and opens it with the matching key size, or
 * leaves index_ empty, which the methods check before they touch anything.
 */
#include "fsdrivers/ntfs/indexes/index_file.h"

#include "fsdrivers/ntfs/ntfs_driver.h"

namespace ntfs {

namespace {

constexpr IndexKind objectIdIndex{u"$O", AttributeType::None, disk::Collation::Numbers, sizeof(ObjectId)};
constexpr IndexKind reparseIndex{u"$R", AttributeType::None, disk::Collation::Numbers, sizeof(u32) + sizeof(u64)};

// The key holds all there is to store, 4 bytes of tag and 8 of file reference, so these entries
// carry no data.
Bytes reparseKey(std::uint32_t tag, FileReference file) {
  return joined({bytesOf(u32(tag)), bytesOf(u64(file.value()))});
}

}  // namespace

IndexFile::IndexFile(NTFSDriver& driver, Which which) {
  if (!driver.HasSystemIndexes()) return;
  const auto entry = driver.OpenNameIndex(driver.records().Get(disk::ExtendDirectory))
                         ->Find(makeFileName({}, which == objectIds ? u"$ObjId" : u"$Reparse"));
  if (entry) index_.emplace(driver.GetFileRecord(entry->file()), which == objectIds ? objectIdIndex : reparseIndex);
}

std::optional<IndexEntry> IndexFile::FindObjectId(const ObjectId& id) {
  return index_ ? index_->Find(id) : std::nullopt;
}

void IndexFile::RemoveObjectId(const ObjectId& id, FileReference file) {
  const std::optional<IndexEntry> entry = FindObjectId(id);
  // The data begin with the reference of the file that owns the id, so an id that belongs to
  // another file stays.
  if (entry && load<u64>(entry->data()).value() == file.value()) index_->Erase({joined({id})});
}

void IndexFile::AddReparsePoint(std::uint32_t tag, FileReference file) {
  const Bytes key = reparseKey(tag, file);
  if (index_ && !index_->Find(key)) index_->Insert({key, ByteSpan()});
}

void IndexFile::RemoveReparsePoint(std::uint32_t tag, FileReference file) {
  if (!index_) return;
  if (IndexIterator entry(*index_); entry.Find(reparseKey(tag, file))) entry.Erase();
}

}  // namespace ntfs
