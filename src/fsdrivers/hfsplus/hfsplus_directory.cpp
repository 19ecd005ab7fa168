/*
 * Serves one folder: finds its entries, opens them, and creates, renames, links and removes them
 * or changes their properties. The catalog does the work on disk; what is decided here is whether
 * a request may go ahead and how it is refused. Changes pass through keyForNew for a name that is
 * to come, or findToChange for one that is there, and both check the volume before they look at
 * the name. A hard link is resolved to the file behind it wherever contents or open files matter.
 */
#include "fsdrivers/hfsplus/hfsplus_directory.h"

#include "fsdrivers/hfsplus/backup/backup_objects.h"
#include "fsdrivers/hfsplus/hfsplus_file.h"
#include "fsdrivers/hfsplus/hfsplus_iterator.h"

namespace hfsplus {

using Directory = HFSPlusDirectoryObject;

namespace {

/// In the root folder. Folders that have hard links lie in it.
constexpr Common::WStringView linkedFolders = u".HFS+ Private Directory Data\r";

bool isOwnFolder(const CatalogFileKey& key) {
  return key.parentId == NodeId::rootFolder &&
         (key.name == HFSPlusString::MakePrivateDataFolderName() || key.name.units() == linkedFolders);
}

}  // namespace

Directory::HFSPlusDirectoryObject(HFSPlusDriver& driver, std::uint64_t id)
    : DirectoryObject(id), driver_(driver), folderId_(id == 0 ? NodeId::rootFolder : static_cast<std::uint32_t>(id)) {
  // The thread record leads from the id back to the folder's own key, which tells whether it is
  // one of the private folders.
  const auto thread = catalog().FindThreadRecord(folderId_);
  if (!thread) throw FileCorrupt();
  if (!thread->second) throw FileWrongKind();
  isPrivateFolder_ = isOwnFolder(thread->first);
}

// Finding.

CatalogEntry Directory::find(Name name) {
  std::optional<CatalogEntry> entry = content().Find(name);
  if (!entry) throw FileNotFound();
  return std::move(*entry);
}

CatalogEntry Directory::find(const the_identifier& identifier) {
  const Common::ByteView stored(identifier.key());
  // An identifier with a key has the name in UTF-16, two bytes a unit, and goes straight to that
  // record. One without is looked up by name.
  if (stored.size() == 0) return find(identifier.name());
  return catalog().GetRecord(
      {folderId_, HFSPlusString::asStored(stored.wideText(0, stored.size() / sizeof(char16_t)))});
}

CatalogEntry Directory::find(IteratorObject& entry) {
  const CatalogFileKey& key = static_cast<HFSPlusIteratorObject&>(entry).key();
  // An entry of another folder would otherwise be found and changed through this one.
  if (key.parentId != folderId_) throw FileWrongKind();
  return catalog().GetRecord(key);
}

Directory::IteratorPtr Directory::FindByIdentifier(const the_identifier& identifier) {
  return std::make_unique<HFSPlusIteratorObject>(driver_, HFSPlusDirectoryItemsIterator(catalog(), find(identifier)));
}

Directory::IteratorPtr Directory::FindByName(Name name) {
  return std::make_unique<HFSPlusIteratorObject>(
      driver_, HFSPlusDirectoryItemsIterator(catalog(), find(name), HFSPlusString(name)));
}

Directory::IteratorPtr Directory::OpenFirstEntry() {
  auto entry = std::make_unique<HFSPlusIteratorObject>(driver_, content().Begin());
  // Begin stands before the first entry, so an empty folder shows at the first step and gives
  // null.
  return entry->Next() ? std::move(entry) : nullptr;
}

std::uint64_t Directory::GetSubdirectoryId(Name name) {
  const CatalogEntry entry = find(name);
  if (!entry.record.isFolder()) throw FileWrongKind();
  // The root folder lies in no other: following such an entry would lead round in a circle.
  if (entry.id() == NodeId::rootFolder) throw FileCorrupt();
  return entry.id();
}

Directory::FilePtr Directory::openFile(const CatalogEntry& entry) {
  if (entry.record.isFolder()) throw FileWrongKind();
  return driver_.OpenFileObject(catalog().ResolveHardLink(entry));
}

std::unique_ptr<FileSystemDriver::BackupObject> Directory::CreateBackupObject(IteratorObject* entry,
                                                                              std::uint32_t flags) {
  // Without an entry it is the folder itself that is backed up.
  return HFSPlusBackupObjectFactory(driver_).CreateBackupObject(entry ? find(*entry).id() : folderId_, flags);
}

// What may be changed.

bool Directory::isReserved(const HFSPlusString& name) {
  // Inside a private folder no name may be touched, since hard links depend on what lies there.
  // Elsewhere it is only certain names.
  return isPrivateFolder_ || IsHiddenName(name.ToWideString(), folderId_) || isOwnFolder({folderId_, name});
}

/// Before anything is looked up: only a volume that takes changes is asked for what they are about.
void Directory::checkTakesChanges() {
  if (driver_.IsReadOnly()) driver_.PrepareBlockWrite();
}

// Gives the key for a new entry, or throws the error that suits the operation. It doesn't look
// whether the name is taken; callers do that, as they treat it differently.
template <class Refusal>
CatalogFileKey Directory::keyForNew(Name name) {
  checkTakesChanges();
  const HFSPlusString stored(name);
  Bytes units;
  stored.appendTo(units);
  // Some characters don't count in comparisons, so a name made of them equals the empty one. That
  // is the name in the key of a folder's thread record.
  if (IsDotName(name) || compareFolded(units, {}) == 0 || isReserved(stored)) throw Refusal();
  return {folderId_, stored};
}

template <class Refusal>
CatalogEntry Directory::findToChange(Name name) {
  checkTakesChanges();
  if (IsDotName(name)) throw Refusal();
  CatalogEntry entry = find(name);
  // Tests the name as stored, which may be spelt differently from the one asked for.
  if (isReserved(entry.key.name)) throw Refusal();
  return entry;
}

// Creating.

Directory::FilePtr Directory::CreateFile(Name name) {
  const CatalogFileKey key = keyForNew<FileCannotCreate>(name);
  const std::optional<CatalogEntry> entry = content().Find(name);
  if (!entry) return driver_.OpenFileObject(catalog().NewFile(key));
  if (entry->record.isFolder()) throw FileIsDirectory();
  const CatalogEntry file = catalog().ResolveHardLink(*entry);
  // Whoever creates a file empties it: a link would lose its target.
  if (entryKindOf(file.record) != EntryKind::file) throw FileCannotCreate();
  // Emptying a file through one of its links would take the contents from whoever has it open.
  if (file.id() != entry->id() && driver_.isOpen(file.id())) throw FileIsDirectory();
  return openFile(*entry);
}

void Directory::CreateDirectory(Name name) {
  const CatalogFileKey key = keyForNew<FileCannotCreate>(name);
  if (const auto entry = content().Find(name)) {
    if (entry->record.isFolder()) throw FileCannotCreate();
    throw FileExists();
  }
  catalog().NewFolder(key);
}

void Directory::CreateSymbolicLink(Name name, const Common::WString& target) {
  constexpr std::size_t longestTarget = 1023;  // that a Mac follows
  const CatalogFileKey key = keyForNew<FileCannotCreate>(name);
  // The limit is in bytes of UTF-8, so letters outside ASCII count more than once.
  const std::string bytes = Common::toUtf8(target);
  if (bytes.empty() || bytes.size() > longestTarget) throw FileNotSupported();
  if (content().Find(name)) throw FileExists();
  // The link exists before its target is written. If that fails it is deleted again, by a fresh
  // record, as the write may have changed the first.
  const CatalogEntry link = catalog().NewSymlink(key);
  try {
    std::size_t done = 0;
    FileContent(driver_, link).Write(std::as_bytes(std::span(bytes)), 0, done);
  } catch (const Common::Error&) {
    catalog().DeleteFile(catalog().GetRecord(key));
    throw;
  }
}

void Directory::CreateHardLink(Name name, DirectoryObject& source, Name sourceName) {
  const CatalogFileKey key = keyForNew<FileCannotCreate>(name);
  if (content().Find(name)) throw FileIsDirectory();
  // The source is checked like an entry that is to be changed, so reserved names can't be linked.
  catalog().NewHardLink(key, static_cast<Directory&>(source).findToChange<FileCannotCreate>(sourceName));
}

// Moving and removing.

void Directory::Rename(Name name, DirectoryObject& target, Name targetName) {
  auto& destination = static_cast<Directory&>(target);
  const CatalogEntry entry = findToChange<FileBadName>(name);
  // Within one folder everything found may be renamed. Into another one, neither a folder with
  // items nor a file that is open can go.
  if (destination.folderId_ != folderId_ &&
      (CatalogFile::HasItems(entry.record) || driver_.isOpen(catalog().ResolveHardLink(entry).id()))) {
    throw FileBadName();
  }
  const CatalogFileKey key = destination.keyForNew<FileBadName>(targetName);
  // A name that is stored composed is taken too: the new one would hide it.
  const std::optional<CatalogEntry> other = destination.content().Find(targetName);
  // Where both are the same entry only the spelling changes, such as readme to README, and the new
  // key counts. Another entry passes on its key as it is stored.
  if (other && other->id() != entry.id()) return catalog().Rename(entry, other->key);
  catalog().Rename(entry, key);
}

void Directory::ReplaceContents(Name name, Name source) {
  // The target may be a hard link and is then replaced behind it, under all its names. The source
  // must be a plain file: the check below refuses links.
  const CatalogEntry file = catalog().ResolveHardLink(findToChange<FileInUse>(name));
  const CatalogEntry other = findToChange<FileInUse>(source);
  for (const CatalogEntry* each : {&file, &other}) {
    if (entryKindOf(each->record) != EntryKind::file || CatalogFile::IsHardLinkRecord(each->record))
      throw FileWrongKind();
    if (file.id() == other.id() || driver_.isOpen(each->id())) throw FileInUse();
  }
  FileContent old(driver_, file), contents(driver_, other);
  const CatalogEntry entry = old.beginChange();
  contents.beginChange();
  // At most one of the two may have extents in the overflow file when the data is exchanged. If
  // both do, the source moves to newly allocated blocks first.
  if (old.extents().recordCount() > 1 && contents.extents().recordCount() > 1)
    contents.MoveToExtents(driver_.GetAllocationFile().Reallocate(0, contents.extents()));
  // Begun again, because the move has changed the record that was read before.
  catalog().ReplaceData(entry, contents.beginChange());
}

bool Directory::CanDelete(const CatalogEntry& entry) {
  if (entry.record.isFolder()) return false;
  const CatalogEntry file = catalog().ResolveHardLink(entry);
  // With 2 links only a name goes and the file stays, so it may even be open. With the last one
  // the file goes too, and then nobody may have it open.
  const bool hasOtherLinks = file.id() != entry.id() && file.record.permissions.special.value() > 1;
  return hasOtherLinks || !driver_.isOpen(file.id());
}

/// One that isn't there is refused like one that can't go.
CatalogEntry Directory::findToRemove(Name name) {
  try {
    return findToChange<FileIsDirectory>(name);
  } catch (const FileNotFound&) {
    throw FileIsDirectory();
  }
}

void Directory::RemoveFile(Name name) {
  const CatalogEntry entry = findToRemove(name);
  if (!CanDelete(entry)) throw FileIsDirectory();
  catalog().DeleteFile(entry);
}

void Directory::RemoveDirectory(Name name) { catalog().DeleteEmptyFolder(findToRemove(name)); }

// Properties.

template <class... Values>
void Directory::changeEntry(Name name, void (HFSPlusFileObject::*changeFile)(Values...),
                            void (*changeFolder)(CatalogRecord&, Values...), std::type_identity_t<Values>... values) {
  CatalogEntry entry = findToChange<FileInUse>(name);
  // A link to a folder is stored as a file, but neither way of changing properties below would
  // reach that folder.
  if (isLinkToFolder(entry.record)) throw FileNotSupported();
  if (!entry.record.isFolder()) {
    const CatalogEntry file = catalog().ResolveHardLink(entry);
    // Unless somebody has it open it isn't in use, and its access date stays.
    driver_.isOpen(file.id()) ? ((*driver_.OpenFileObject(file)).*changeFile)(values...)
                              : (HFSPlusFileObject(driver_, file).*changeFile)(values...);
  }
  // A file's record has been stored by now, in an edit of its own. A folder's is changed here, and
  // in both cases the folder around it is touched.
  driver_.edit([&] {
    if (entry.record.isFolder()) {
      entry.record.attributeModDate = CurrentHFSDate();
      changeFolder(entry.record, values...);
      catalog().ReplaceFolderRecord(entry);
    }
    catalog().TouchFolder(folderId_);
  });
}

void Directory::SetEntrySecurity(Name name, std::span<const std::byte> permissions) {
  // The first function serves files, the second folders. Both end in the same setPermissions, so
  // the two kinds follow the same rules.
  changeEntry(name, &HFSPlusFileObject::SetPermissions, setPermissions, permissions);
}

void Directory::SetPosixMode(Name name, std::uint32_t mode) {
  changeEntry(name, &HFSPlusFileObject::SetMode, setMode, mode);
}

void Directory::SetOwner(Name name, std::uint32_t uid, std::uint32_t gid) {
  changeEntry(name, &HFSPlusFileObject::SetOwner, setOwner, uid, gid);
}

void Directory::SetEntryTimes(Name name, const FileTimes& times) {
  changeEntry(name, &HFSPlusFileObject::SetTimes, setTimes, times);
}

}  // namespace hfsplus
