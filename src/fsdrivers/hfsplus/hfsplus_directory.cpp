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
  if (stored.size() == 0) return find(identifier.name());
  return catalog().GetRecord(
      {folderId_, HFSPlusString::asStored(stored.wideText(0, stored.size() / sizeof(char16_t)))});
}

CatalogEntry Directory::find(IteratorObject& entry) {
  const CatalogFileKey& key = static_cast<HFSPlusIteratorObject&>(entry).key();
  if (key.parentId != folderId_) throw FileWrongKind();
  return catalog().GetRecord(key);
}

Directory::IteratorPtr Directory::FindByIdentifier(const the_identifier& identifier) {
  return std::make_unique<HFSPlusIteratorObject>(driver_, HFSPlusDirectoryItemsIterator(catalog(), find(identifier)));
}

Directory::IteratorPtr Directory::FindByName(Name name) {
  return std::make_unique<HFSPlusIteratorObject>(driver_, HFSPlusDirectoryItemsIterator(catalog(), find(name)));
}

Directory::IteratorPtr Directory::OpenFirstEntry() {
  auto entry = std::make_unique<HFSPlusIteratorObject>(driver_, content().Begin());
  return entry->Next() ? std::move(entry) : nullptr;
}

std::uint64_t Directory::GetSubdirectoryId(Name name) {
  const CatalogEntry entry = find(name);
  if (!entry.record.isFolder()) throw FileWrongKind();
  if (entry.id() == NodeId::rootFolder) throw FileCorrupt();
  return entry.id();
}

Directory::FilePtr Directory::openFile(const CatalogEntry& entry) {
  if (entry.record.isFolder()) throw FileWrongKind();
  return driver_.OpenFileObject(catalog().ResolveHardLink(entry));
}

std::unique_ptr<FileSystemDriver::BackupObject> Directory::CreateBackupObject(IteratorObject* entry,
                                                                              std::uint32_t flags) {
  return HFSPlusBackupObjectFactory(driver_).CreateBackupObject(entry ? find(*entry).id() : folderId_, flags);
}

// What may be changed.

bool Directory::isReserved(const HFSPlusString& name) {
  return isPrivateFolder_ || IsHiddenName(name.ToWideString(), folderId_) || isOwnFolder({folderId_, name});
}

template <class Refusal>
CatalogFileKey Directory::keyForNew(Name name) {
  const HFSPlusString stored(name);
  Bytes units;
  stored.appendTo(units);
  if (IsDotName(name) || compareFolded(units, {}) == 0 || isReserved(stored)) throw Refusal();
  return {folderId_, stored};
}

template <class Refusal>
CatalogEntry Directory::findToChange(Name name) {
  if (IsDotName(name)) throw Refusal();
  CatalogEntry entry = find(name);
  if (isReserved(entry.key.name)) throw Refusal();
  return entry;
}

// Creating.

Directory::FilePtr Directory::CreateFile(Name name) {
  const CatalogFileKey key = keyForNew<FileCannotCreate>(name);
  const std::optional<CatalogEntry> entry = content().Find(name);
  if (!entry) return driver_.OpenFileObject(catalog().NewFile(key));
  if (entry->record.isFolder()) throw FileIsDirectory();
  if (GetItemKind(catalog().ResolveHardLink(*entry).record) != EntryKind::file) throw FileCannotCreate();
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
  const std::string bytes = Common::toUtf8(target);
  if (bytes.empty() || bytes.size() > longestTarget) throw FileNotSupported();
  if (content().Find(name)) throw FileExists();
  const CatalogEntry link = catalog().NewSymlink(key);
  try {
    std::size_t done = 0;
    FileContent(driver_, link).Write(std::as_bytes(std::span(bytes)), 0, done);
    if (done < bytes.size()) throw FileDiskFull();
  } catch (const Common::Error&) {
    catalog().DeleteFile(catalog().GetRecord(key));
    throw;
  }
}

void Directory::CreateHardLink(Name name, DirectoryObject& source, Name sourceName) {
  const CatalogFileKey key = keyForNew<FileCannotCreate>(name);
  if (content().Find(name)) throw FileIsDirectory();
  const CatalogEntry target = static_cast<Directory&>(source).findToChange<FileCannotCreate>(sourceName);
  if (target.record.isFolder() || isLinkToFolder(target.record) || IsDeviceRecord(target.record))
    throw FileCannotCreate();
  catalog().NewHardLink(key, target);
}

// Moving and removing.

void Directory::Rename(Name name, DirectoryObject& target, Name targetName) {
  auto& destination = static_cast<Directory&>(target);
  const CatalogEntry entry = findToChange<FileBadName>(name);
  if (destination.folderId_ != folderId_ && driver_.isOpen(entry.id())) throw FileBadName();
  const CatalogFileKey key = destination.keyForNew<FileBadName>(targetName);
  // A name that is stored composed is taken too: the new one would hide it.
  const std::optional<CatalogEntry> other = destination.content().Find(targetName);
  if (other && other->id() != entry.id()) return catalog().Rename(entry, other->key);
  catalog().Rename(entry, key);
}

void Directory::ReplaceContents(Name name, Name source) {
  const CatalogEntry file = catalog().ResolveHardLink(findToChange<FileInUse>(name));
  const CatalogEntry other = findToChange<FileInUse>(source);
  for (const CatalogEntry* each : {&file, &other}) {
    if (GetItemKind(each->record) != EntryKind::file || IsHardLinkRecord(each->record)) throw FileWrongKind();
    if (file.id() == other.id() || driver_.isOpen(each->id())) throw FileInUse();
    FileContent(driver_, *each).beginChange();
  }
  catalog().ReplaceData(file, other);
}

bool Directory::CanDelete(const CatalogEntry& entry) {
  if (entry.record.isFolder()) return false;
  const CatalogEntry file = catalog().ResolveHardLink(entry);
  const bool hasOtherLinks = file.id() != entry.id() && file.record.permissions.special.value() > 1;
  return hasOtherLinks || !driver_.isOpen(file.id());
}

void Directory::RemoveFile(Name name) {
  const CatalogEntry entry = findToChange<FileIsDirectory>(name);
  if (!CanDelete(entry)) throw FileIsDirectory();
  catalog().DeleteFile(entry);
}

void Directory::RemoveDirectory(Name name) { catalog().DeleteEmptyFolder(findToChange<FileIsDirectory>(name)); }

// Properties.

void Directory::changeEntry(Name name, const std::function<void(CatalogRecord&, bool)>& change) {
  const CatalogEntry entry = findToChange<FileInUse>(name);
  CatalogEntry file = catalog().ResolveHardLink(entry);
  if (isLinkToFolder(entry.record)) throw FileNotSupported();
  change(file.record, file.id() != entry.id());
  file.record.attributeModDate = CurrentHFSDate();
  driver_.edit([&] {
    file.record.isFolder() ? catalog().ReplaceFolderRecord(file) : catalog().ReplaceFileRecord(file);
    catalog().TouchFolder(folderId_);
  });
}

void Directory::SetEntrySecurity(Name name, std::span<const std::byte> permissions) {
  if (permissions.size() != sizeof(Permissions)) throw FileCorrupt();
  changeEntry(name, [&](CatalogRecord& record, bool isLinked) {
    const u32 links = record.permissions.special;
    record.permissions = load<Permissions>(Common::ByteView(permissions));
    if (isLinked) record.permissions.special = links;
  });
}

void Directory::SetPosixMode(Name name, std::uint32_t mode) {
  changeEntry(name, [&](CatalogRecord& record, bool) {
    // The type stays: a mode without one would make a link a file.
    const std::uint16_t known = record.permissions.type();
    const std::uint16_t type =
        known ? known : std::uint16_t{record.isFolder() ? Permissions::folder : Permissions::regularFile};
    record.permissions.mode = static_cast<std::uint16_t>(type | (mode & ~std::uint32_t{Permissions::typeMask}));
  });
}

void Directory::SetOwner(Name name, std::uint32_t uid, std::uint32_t gid) {
  changeEntry(name, [&](CatalogRecord& record, bool) {
    record.permissions.owner = uid;
    record.permissions.group = gid;
  });
}

void Directory::SetEntryTimes(Name name, const FileTimes& times) {
  changeEntry(name, [&](CatalogRecord& record, bool) { setTimes(record, times); });
}

}  // namespace hfsplus
