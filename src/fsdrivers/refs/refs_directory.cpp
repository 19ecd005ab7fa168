/*
 * Finds a directory's table through its object id and opens cursors and iterators on it.
 */
#include "fsdrivers/refs/refs_directory.h"

#include "fsdrivers/refs/comparisons.h"

using namespace resizer::Refs;

// Id 0 stands for the root directory. An id without an object makes LookupObject throw, so no
// directory exists without a root page.
ReFSDriver::ReFSDirectory::ReFSDirectory(ReFSDriver& driver, std::uint64_t id)
    : DirectoryObject(id),
      driver_(driver),
      objectId_(id == 0 ? ObjectId::rootDirectory : id),
      root_(driver.LookupObject(objectId_)) {}

std::unique_ptr<ReFSDriver::ReFSIterator> ReFSDriver::ReFSDirectory::Seek(Name name) const {
  auto entry = std::make_unique<ReFSIterator>(driver_, OpenTable());
  entry->SeekName(name);
  return entry;
}

FileSystemDriver::IteratorPtr ReFSDriver::ReFSDirectory::OpenFirstEntry() {
  auto entry = std::make_unique<ReFSIterator>(driver_, OpenTable());
  // An empty directory gives null instead of an iterator.
  if (!entry->Next()) return nullptr;
  return entry;
}

FileSystemDriver::FilePtr ReFSDriver::ReFSDirectory::OpenFileAt(IteratorObject& entry) {
  return static_cast<ReFSIterator&>(entry).OpenCurrentFile();
}

ReFSDriver::TableCursor ReFSDriver::ReFSDirectory::OpenSelfTable() const {
  TableCursor table = OpenTable();
  const std::optional<Row> own = table.Find(DirectorySelfComparison());
  // The search compares only the key's type, so its length and entry type are checked before the
  // value is opened as a table.
  if (!own || own->key.size() != sizeof(DirectoryKey) || own->key.at<DirectoryKey>(0)->entryType.value() != 0) {
    throw FileCorrupt();
  }
  return table.Embedded(*own);
}
