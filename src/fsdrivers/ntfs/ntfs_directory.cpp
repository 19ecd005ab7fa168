/*
 * Finds, makes, renames and removes the entries of one directory, and answers questions about
 * their files. A name leads through find() to an index entry, whose file reference leads to a
 * record, of which fileOf() or OpenEntryFile() makes an object. Each name is stored twice, in the
 * directory's index and in the file's record, so whatever changes names has to change both;
 * AddName() takes back the first step when the second fails. Names to be removed, renamed or
 * linked are looked up with lookupOwn(), which hides the volume's own files.
 */
#include "fsdrivers/ntfs/ntfs_directory.h"

#include "fsdrivers/ntfs/ntfs_driver.h"
#include "fsdrivers/ntfs/ntfs_file.h"
#include "fsdrivers/ntfs/ntfs_iterator.h"
#include "fsdrivers/ntfs/reparse_point.h"

namespace ntfs {

namespace {

/// Windows gives no file more.
constexpr std::size_t mostLinks = 1024;

Bytes withSpace(Bytes fileName, FileName::Space space) {
  store(fileName, offsetof(FileName, nameSpace), space);
  return fileName;
}

/// For what an entry can do without. A disk that fails is still an error.
template <class Read>
auto unlessDamaged(Read read) -> decltype(read()) {
  // Stays empty, as it was constructed, when read() fails with an error that isn't passed on.
  decltype(read()) result;
  const Common::Error error = NewHandlerGuard::run([&] { result = read(); });
  if (error.code() == Common::ErrorCode::fileReadFailed) throw error;
  return result;
}

}  // namespace

// ---- Finding

Index& NTFSDirectory::index() {
  // Opened at first use, so an object that is only asked about the directory's own record needs no
  // index.
  if (!index_) index_ = driver().OpenNameIndex(record_);
  return *index_;
}

bool NTFSDirectory::IsSystemEntry(const IndexEntry& entry) {
  const std::uint64_t parent = FileReference(entry.fileName().parent.value()).record;
  // Files in $Extend can have numbers beyond the limit, so the parent counts as well. The root is
  // excepted, because the users' files lie there, too.
  return entry.file().record < disk::firstUserFile || (parent < disk::firstUserFile && parent != disk::RootDirectory);
}

std::optional<IndexEntry> NTFSDirectory::find(Name name) {
  // The length of a stored name takes one byte, so no entry can have a longer name.
  if (name.size() > std::numeric_limits<std::uint8_t>::max()) return std::nullopt;
  return index().Find(makeFileName({}, name));
}

IndexEntry NTFSDirectory::LookupName(Name name) {
  std::optional<IndexEntry> entry = find(name);
  // An entry whose record is free leads to no file, and counts as missing.
  if (!entry || driver().IsMftRecordFree(entry->file().record)) throw FileNotFound();
  return std::move(*entry);
}

IndexEntry NTFSDirectory::lookupOwn(Name name) {
  IndexEntry entry = LookupName(name);
  if (IsSystemEntry(entry)) throw FileNotFound();
  return entry;
}

/// Whoever has lifted the protection of the volume's own files may change their attributes, too.
IndexEntry NTFSDirectory::lookupToDescribe(Name name) {
  IndexEntry entry = LookupName(name);
  // Lifting the protection helps only with files: a directory of the volume's own is refused in
  // either case.
  if (entry.isDirectory() ? IsSystemEntry(entry) : !isOpenableFile(entry)) throw FileNotFound();
  return entry;
}

NTFSFileObject NTFSDirectory::fileOf(const IndexEntry& entry) const {
  NTFSFileObject file(driver().GetFileRecord(entry.file()));
  // The index entry and the record both tell whether this is a directory. When they disagree, one
  // of them is damaged, and no object is handed out.
  if (file.record().isDirectory() != entry.isDirectory()) throw FileCorrupt();
  return file;
}

NTFSDirectory::IteratorPtr NTFSDirectory::FindByName(Name name) {
  return std::make_unique<NTFSIterator>(*this, LookupName(name));
}

NTFSDirectory::IteratorPtr NTFSDirectory::OpenFirstEntry() {
  IteratorPtr iterator = std::make_unique<NTFSIterator>(*this);
  // An empty directory gives a null pointer, not an iterator without an entry.
  return iterator->Next() ? std::move(iterator) : nullptr;
}

std::uint64_t NTFSDirectory::GetSubdirectoryId(Name name) {
  const IndexEntry entry = LookupName(name);
  if (!entry.isDirectory()) throw FileWrongKind();
  if (IsSystemEntry(entry)) throw FileNotFound();
  return entry.file().value();
}

bool NTFSDirectory::isOpenableFile(const IndexEntry& entry) const {
  return !entry.isDirectory() && !driver().IsMftRecordFree(entry.file().record) &&
         !(driver().areSystemFilesProtected() && IsSystemEntry(entry));
}

NTFSDirectory::FilePtr NTFSDirectory::OpenEntryFile(const IndexEntry& entry) const {
  if (!isOpenableFile(entry)) throw FileNotFound();
  return NTFSFile::Open(fileOf(entry));
}

NTFSDirectory::FilePtr NTFSDirectory::OpenFileAt(IteratorObject& entry) {
  // Only iterators of this driver may be passed. One that belongs to another directory object is
  // refused, even if both stand for the same directory.
  auto& iterator = static_cast<NTFSIterator&>(entry);
  if (&iterator.directory() != this) throw FileWrongKind();
  return OpenEntryFile(iterator.entry());
}

// ---- Making and removing

NTFSDirectory::FilePtr NTFSDirectory::CreateFile(Name name) {
  // Uses find() and not LookupName(): an entry that leads to a free record still occupies its
  // name, and ends in FileExists rather than in a second entry.
  const std::optional<IndexEntry> entry = find(name);
  if (!entry) return NTFSFile::Open(NTFSFileObject(*this, name, false));
  if (!isOpenableFile(*entry)) throw FileExists();
  return OpenEntryFile(*entry);
}

void NTFSDirectory::CreateDirectory(Name name) { const NTFSFileObject created(*this, name, true); }

void NTFSDirectory::CreateSymbolicLink(Name name, const Common::WString& target) {
  // Built before the directory is made, so that a failure here leaves nothing behind.
  const Bytes junction = makeJunction(target);
  if (!driver().HasSystemIndexes()) throw FileCannotCreate();
  CreateDirectory(name);
  try {
    // The link is a directory with a reparse point. If that can't be set, the directory, which is
    // still empty, is removed again.
    fileOf(LookupName(name)).SetReparsePoint(junction);
  } catch (const Common::Error&) {
    RemoveDirectory(name);
    throw;
  }
}

/// A DOS name and its long one go together. The entries go first, since only that can fail for lack of space.
void NTFSDirectory::RemoveName(const IndexEntry& entry) {
  FileRecordRef file = driver().GetFileRecord(entry.file());
  std::vector<Bytes> keys{joined({entry.key()})};
  // The pair begins with the name asked for and ends with its partner, if there is one. The
  // partner must be in this index and lead to the same file, or erasing it could take the name of
  // another file.
  if (const std::vector<Bytes> pair = file->FindFileNamePair(entry.key()); pair.size() > 1) {
    const std::optional<IndexEntry> partner = index().Find(pair.back());
    if (!partner || partner->file() != entry.file()) throw FileCorrupt();
    keys.push_back(joined({partner->key()}));
  }
  index().Erase(keys);
  file->RemoveFileName(entry.key());
  // A file that has further links stays; one without any is deleted.
  if (file->linkCount() == 0) driver().DeleteFile(std::move(file));
}

void NTFSDirectory::RemoveFile(Name name) {
  const IndexEntry entry = lookupOwn(name);
  if (fileOf(entry).record().isDirectory()) throw FileIsDirectory();
  RemoveName(entry);
}

void NTFSDirectory::RemoveDirectory(Name name) {
  const IndexEntry entry = lookupOwn(name);
  if (!entry.isDirectory()) throw FileIsDirectory();
  const auto directory = std::make_shared<NTFSDirectory>(driver().GetFileRecord(entry.file()), entry.file().value());
  // With another name it keeps what is in it.
  if (directory->CountNames() < 2 && NTFSIterator(*directory, false).Next()) throw FileIsDirectory();
  RemoveName(entry);
}

/// Closing a removed file may be all that has happened since the last flush, and that can't write.
void NTFSDirectory::Flush() { driver().DeleteClosedFiles(); }

// ---- Further names

/// For another name, in this directory, of the entry's file.
Bytes NTFSDirectory::newKey(const IndexEntry& model, Name name, FileName::Space space) const {
  checkNewName(name);
  // The remaining fields, such as the attributes, come from the present entry. The parent is part
  // of the key, so it must be set to this directory.
  FileName fields = model.fileName();
  fields.parent = GetFileReference().value();
  fields.nameSpace = space;
  return makeFileName(fields, name);
}

void NTFSDirectory::AddName(BaseFileRecord& file, ByteSpan key) {
  if (index().Find(key)) throw FileExists();
  // The record gets the name first. If the index then can't take the entry, removing the name from
  // the record again undoes everything.
  file.AddFileName(key);
  try {
    AddEntry(file.GetFileReference(), key);
  } catch (const Common::Error&) {
    file.RemoveFileName(key);
    throw;
  }
}

void NTFSDirectory::Rename(Name name, DirectoryObject& target, Name targetName) {
  auto& destination = static_cast<NTFSDirectory&>(target);
  const IndexEntry entry = lookupOwn(name);
  const NTFSFileObject file = fileOf(entry);
  // The new name is there before the old one goes, so the file is never without one. A file with a
  // long and a DOS name ends up with a single Posix name, since RemoveName() takes both.
  const Bytes key = destination.newKey(entry, targetName, FileName::Posix);
  destination.AddName(file.record(), key);
  try {
    // The phases don't order two nodes of an index: a power cut could take the old name before the new one is there.
    driver().WriteBackDirtyBlocks();
    RemoveName(entry);
  } catch (const Common::Error&) {
    if (find(name)) destination.RemoveName({entry.file(), key});  // else the new name is all that it has
    throw;
  }
}

void NTFSDirectory::CreateHardLink(Name name, DirectoryObject& source, Name sourceName) {
  const IndexEntry entry = static_cast<NTFSDirectory&>(source).lookupOwn(sourceName);
  const NTFSFileObject file = fileOf(entry);
  // A file with 1023 links can get one more, a file with 1024 can't. Directories get no further
  // link.
  if (entry.isDirectory() || file.record().linkCount() >= mostLinks) throw FileCannotCreate();
  AddName(file.record(), newKey(entry, name, FileName::Posix));
}

void NTFSDirectory::SetShortName(Name name, Name shortName) {
  // A short name that is in use is refused, even if the file itself has it.
  if (find(shortName)) throw FileBadName();
  const IndexEntry asked = lookupOwn(name);
  const NTFSFileObject file = fileOf(asked);
  BaseFileRecord& record = file.record();

  // The long name and the old short one, whichever of them was asked for.
  std::vector<Bytes> pair = record.FindFileNamePair(asked.key());
  // The name asked for comes first, so a pair found by its DOS name is turned round to have the
  // long one in front. A DOS name without a partner stays in front and is refused below.
  if (asked.fileName().nameSpace == FileName::Dos) std::ranges::reverse(pair);
  const IndexEntry entry = LookupName(nameOf(pair.front()));
  const auto space = static_cast<FileName::Space>(entry.fileName().nameSpace);
  const auto isWindowsName = [](const Bytes& each) { return load<FileName>(each).nameSpace != FileName::Posix; };
  // A file has one such pair at most.
  if (entry.file() != asked.file() || space == FileName::Dos ||
      (space == FileName::Posix && std::ranges::any_of(record.GetFileNames(), isWindowsName))) {
    throw FileBadName();
  }

  const Bytes shortKey = newKey(entry, shortName, FileName::Dos);
  // Also serves to go back after a failure, with the old names. The name to remove has to be the
  // one that the record holds at that time: first pair.front(), later longName.
  const auto setNames = [&](ByteSpan old, const std::vector<Bytes>& names) {
    record.Change([&] {
      record.RemoveFileName(old);
      for (const Bytes& each : names) record.AddFileName(each);
    });
  };
  const Bytes longName = withSpace(pair.front(), FileName::Win32);
  setNames(pair.front(), {longName, shortKey});
  // A change of the index for each name: a power cut in one of several could hide names of other files.
  try {
    // The long name can be found throughout: the new short name goes in, the old one goes out, and
    // the long one changes its name space last.
    index().Insert({entry.file(), shortKey});
    try {
      // If the old short name can't be erased, the new one is taken out, and the outer handler
      // then gives the record its former names.
      if (pair.size() > 1) index().Erase({pair.back()});
    } catch (const Common::Error&) {
      index().Erase({shortKey});
      throw;
    }
    // Only the name space differs from the stored key, so the entry keeps its size and its other
    // fields.
    index().Replace({entry.file(), withSpace(joined({entry.key()}), FileName::Win32)});
  } catch (const Common::Error&) {
    setNames(longName, pair);
    throw;
  }
}

// ---- Of the entries' files

std::uint32_t NTFSDirectory::CountLinks(BaseFileRecord& file) {
  // Each Posix name is a link of its own, and all other names together count as one: two Posix
  // names and a long name with its DOS name make 3. A record without names gives 0.
  const std::vector<Bytes> names = file.GetFileNames();
  const auto isPosix = [](const Bytes& name) { return load<FileName>(name).nameSpace == FileName::Posix; };
  return static_cast<std::uint32_t>(std::ranges::count_if(names, isPosix)) + !std::ranges::all_of(names, isPosix);
}

// A long name and its DOS name have the same parent, so only the first of them gets into the set
// and is counted, while each Posix name counts by itself. Such a pair and a Posix name in one
// directory make 2. RemoveDirectory() relies on this to tell whether the last name is about to go.
std::uint32_t NTFSDirectory::CountNames() const {
  std::uint32_t count = 0;
  std::set<std::uint64_t> parents;
  for (const Bytes& name : record_->GetFileNames()) {
    const auto fields = load<FileName>(name);
    count += fields.nameSpace == FileName::Posix || parents.insert(FileReference(fields.parent.value()).record).second;
  }
  return count;
}

Bytes NTFSDirectory::GetEntryReparseData(const IndexEntry& entry) {
  const AttributeRef reparse = driver().GetFileRecord(entry.file())->FindAttribute(AttributeType::ReparsePoint);
  // Data beyond the limit are treated like a missing reparse point and aren't read.
  return reparse && reparse->GetSize() <= largestReparseData ? reparse->ReadAll(largestReparseData) : Bytes();
}

Common::WString NTFSDirectory::ReadReparseTarget(const IndexEntry& entry) {
  const Bytes data = GetEntryReparseData(entry);
  return data.empty() ? Common::WString() : linkTargetOf(data);
}

std::uint64_t NTFSDirectory::GetFirstDataBlock(const IndexEntry& entry) {
  const FileRecordRef file = driver().GetFileRecord(entry.file());
  const AttributeRef data = file->FindAttribute(AttributeType::Data);
  // 0 is also the answer for a file that has no such attribute.
  return data ? data->GetFirstSector() : 0;
}

Common::WString NTFSDirectory::GetShortNameOf(const IndexEntry& entry) {
  // A DOS entry is its own short name. Of the others, only a Win32 name can have a separate one.
  if (entry.fileName().nameSpace == FileName::Dos) return nameOf(entry.key());
  if (entry.fileName().nameSpace != FileName::Win32) return {};
  return unlessDamaged([&] {
    const std::vector<Bytes> pair = driver().GetFileRecord(entry.file())->FindFileNamePair(entry.key());
    // The partner must be in this index as well. If it isn't, LookupName() throws FileNotFound,
    // which unlessDamaged() turns into an empty name.
    return pair.size() > 1 ? nameOf(LookupName(nameOf(pair.back())).key()) : u"";
  });
}

std::vector<std::byte> NTFSDirectory::GetEntrySecurity(const IndexEntry& entry) {
  return unlessDamaged([&] { return NTFSFileObject(driver().GetFileRecord(entry.file())).GetSecurityDescriptor(); });
}

void NTFSDirectory::SetEntrySecurity(Name name, std::span<const std::byte> descriptor) {
  fileOf(lookupToDescribe(name)).SetSecurityDescriptor(descriptor);
}

void NTFSDirectory::SetAttributes(Name name, std::uint32_t attributes) {
  const IndexEntry entry = lookupToDescribe(name);
  // An open file may have been told to leave its times alone.
  const std::shared_ptr<NTFSFile> open = driver().FindOpenObject(entry.file());
  open ? open->SetFileAttributes(attributes) : fileOf(entry).SetFileAttributes(attributes);
}

std::unique_ptr<FileSystemDriver::BackupObject> NTFSDirectory::CreateBackupObject(IteratorObject* entry,
                                                                                  std::uint32_t flags) {
  // Without an entry, the directory itself is backed up. An entry has to be a file; for a
  // subdirectory the caller must ask that directory's own object.
  if (!entry) return NTFSFileObject::CreateBackupObject(flags);
  if (entry->GetType() != EntryKind::linkToFile) throw FileNotSupported();
  return OpenFileAt(*entry)->CreateBackupObject(flags);
}

std::unique_ptr<FileSystemDriver::RestoreObject> NTFSDirectory::CreateRestoreObject(std::uint32_t flags) {
  // A copy: this object stays with the driver, and its times are to move again afterwards.
  return NTFSFileObject(*this).CreateRestoreObject(flags);
}

}  // namespace ntfs
