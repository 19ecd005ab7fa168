/*
 * Carries out operations on the names of one directory. A name is turned into UTF-8 and looked up
 * through entries_; the entry gives an inode index, and the driver gives the inode. Changes touch
 * both sides, the entry and the inode's link count: create, link and rename get room from MakeRoom
 * before they raise a link count and call AddEntry. Entries whose inode is gone count as absent
 * when a name is created and are cleared on the way.
 */
#include "fsdrivers/ext/ext_directory.h"

#include "fsdrivers/ext/ext_backup_object.h"
#include "fsdrivers/ext/ext_driver.h"
#include "fsdrivers/ext/ext_iterator.h"

namespace extfs {

namespace {

// Id 0 stands for the root, as GetSubdirectoryId returns it; other ids are inode indexes. The
// range is checked before the cast, which would cut off high bits.
InodePtr inodeOfDirectory(ExtfsDriver& driver, std::uint64_t id) {
  if (id >= driver.layout().inodeCount) throw FileCorrupt();
  return driver.GetInode(id == 0 ? rootIndex : static_cast<std::uint32_t>(id));
}

/// For what is to be stored: half a surrogate pair must not become "?".
std::string exactUtf8(const Common::WString& text) {
  std::string bytes;
  // c_str() ends at the first zero, so a name with one inside would be stored cut short.
  if (text.find(u'\0') != text.npos || !Common::wideToUtf8(bytes, text.c_str())) throw FileCannotCreate();
  return bytes;
}

}  // namespace

ExtfsDirectory::ExtfsDirectory(ExtfsDriver& driver, std::uint64_t id)
    : DirectoryObject(id), driver_(driver), entries_(driver, inodeOfDirectory(driver, id)) {}

// ---- Finding

Entry ExtfsDirectory::Find(Name name) const {
  std::optional<Entry> entry = entries_.LookupName(Common::toUtf8(name));
  if (!entry) throw FileNotFound();
  return std::move(*entry);
}

std::optional<Entry> ExtfsDirectory::Lookup(const the_identifier& identifier) const {
  const IdentifierKey key = IdentifierKey::of(identifier);
  return entries_.LookupName(key.name, key.block);
}

Entry ExtfsDirectory::EntryOf(IteratorObject& iterator) const {
  auto& own = static_cast<ExtfsBaseIterator&>(iterator);
  // An identifier means something just within its own directory. It is looked up afresh, so an
  // entry that has gone since is noticed.
  std::optional<Entry> entry = own.directoryId() == GetId() ? Lookup(own.GetIdentifier()) : std::nullopt;
  if (!entry) throw FileWrongKind();
  return std::move(*entry);
}

std::uint32_t ExtfsDirectory::KindOf(const Entry& entry) const {
  return entry.kind != unknownKind ? entry.kind : driver_.GetInode(entry.inode)->GetKind();
}

ExtfsDirectory::IteratorPtr ExtfsDirectory::FindByIdentifier(const the_identifier& identifier) {
  std::optional<Entry> entry = Lookup(identifier);
  if (!entry) throw FileNotFound();
  return std::make_unique<ExtfsBaseIterator>(driver_, GetId(), std::move(*entry));
}

ExtfsDirectory::IteratorPtr ExtfsDirectory::FindByName(Name name) {
  return std::make_unique<ExtfsBaseIterator>(driver_, GetId(), Find(name));
}

ExtfsDirectory::IteratorPtr ExtfsDirectory::OpenFirstEntry() {
  std::optional<Entry> entry = entries_.First();
  if (!entry) return nullptr;
  return std::make_unique<ExtfsIterator>(driver_, GetId(), std::move(*entry), entries_);
}

std::uint64_t ExtfsDirectory::GetSubdirectoryId(Name name) {
  const Entry entry = Find(name);
  if (KindOf(entry) != EntryKind::directory) throw FileWrongKind();
  // Index 0 is no directory, but its number would pass for the root's. And only ".." leads back to the root.
  if (entry.inode == 0 || (entry.inode == rootIndex && !isDotName(entry.name))) throw FileCorrupt();
  // The root's index becomes id 0, the form that inodeOfDirectory turns back.
  return entry.inode == rootIndex ? 0 : entry.inode;
}

// ---- Opening files

ExtfsDirectory::FilePtr ExtfsDirectory::OpenFile(const Entry& entry) const {
  if (KindOf(entry) != EntryKind::file) throw FileWrongKind();
  return driver_.OpenFileObject(driver_.GetInode(entry.inode));
}

ExtfsDirectory::FilePtr ExtfsDirectory::OpenFileByIdentifier(const the_identifier& identifier) {
  const std::optional<Entry> entry = Lookup(identifier);
  if (!entry) throw FileWrongKind();
  return OpenFile(*entry);
}

ExtfsDirectory::FilePtr ExtfsDirectory::OpenFileAt(IteratorObject& entry) { return OpenFile(EntryOf(entry)); }

ExtfsDirectory::FilePtr ExtfsDirectory::OpenFileByName(Name name) { return OpenFile(Find(name)); }

// ---- Creating

InodePtr ExtfsDirectory::CreateObject(std::string_view name, NewInode wanted, std::string_view linkTarget) {
  const bool isDirectory = wanted.kind == EntryKind::directory, isLink = wanted.kind == EntryKind::linkToFile;
  if ((isLink && linkTarget.empty()) || (isDevice(wanted.kind) && wanted.major == 0 && wanted.minor == 0)) {
    throw FileCorrupt();
  }
  // Whatever can be refused is refused before there is an inode.
  namesOfKind(wanted.kind);
  const std::uint64_t blocks = isDirectory ? 1 : ExtfsInode::BlocksForSymlink(linkTarget, driver_.layout().blockSize);
  // MakeRoom may add a block to the directory, so the space for the new object is gathered after
  // it. If the name exists it throws here, before an inode is created.
  const std::uint64_t room = entries_.MakeRoom(name);
  ExtfsInode& parent = entries_.inode();
  if (isDirectory) parent.RequireRoomForLink();
  driver_.GatherSpace(blocks, 1);
  driver_.GetBlockAllocator().Require(blocks);

  wanted.parentFlags = parent.GetFlags();
  InodePtr inode = driver_.CreateInode(wanted);
  if (isLink) inode->SetSymlinkTarget(linkTarget);
  if (isDirectory) {
    DirectoryEntries::InitializeDirectoryBlock(driver_, *inode, parent.index());
    // The ".." just written is a link to the parent; RequireRoomForLink above has checked for it.
    parent.AddLink();
  }
  driver_.HideInode(inode->index(), parent.index());
  // This link stands for the entry that follows, so the count is raised before the name exists.
  inode->AddLink();
  entries_.AddEntry(room, name, inode->index(), wanted.kind);
  return inode;
}

ExtfsDirectory::FilePtr ExtfsDirectory::CreateFile(Name name) {
  const std::string bytes = exactUtf8(name);
  const std::optional<Entry> entry = entries_.LookupName(bytes);
  // An entry of an inode that is gone counts as no file; MakeRoom clears it and the name is used
  // anew.
  if (!entry || driver_.IsInodeGone(entry->inode)) {
    return driver_.OpenFileObject(CreateObject(bytes, {EntryKind::file}));
  }
  if (KindOf(*entry) != EntryKind::file) throw FileCannotCreate();
  return OpenFile(*entry);
}

void ExtfsDirectory::CreateDirectory(Name name) { CreateObject(exactUtf8(name), {EntryKind::directory}); }

void ExtfsDirectory::CreateSpecialFile(Name name, std::uint32_t kind, std::uint32_t mode, std::uint32_t major,
                                       std::uint32_t minor) {
  CreateObject(exactUtf8(name), {kind, mode, major, minor});
}

void ExtfsDirectory::CreateSymbolicLink(Name name, const Common::WString& target) {
  const std::string bytes = exactUtf8(name), targetBytes = exactUtf8(target);
  if (isDotName(bytes) || target.empty()) throw FileCannotCreate();
  const std::optional<Entry> entry = entries_.LookupName(bytes);
  if (!entry || driver_.IsInodeGone(entry->inode)) {
    CreateObject(bytes, {EntryKind::linkToFile}, targetBytes);
    return;
  }
  // An existing link gets the new target and keeps its inode; another kind is left alone.
  if (KindOf(*entry) != EntryKind::linkToFile) throw FileExists();
  driver_.GetInode(entry->inode)->SetSymlinkTarget(targetBytes);
}

void ExtfsDirectory::CreateHardLink(Name name, DirectoryObject& source, Name sourceName) {
  const std::string bytes = exactUtf8(name);
  if (isDotName(bytes)) throw FileCannotCreate();
  const InodePtr inode = driver_.GetInode(static_cast<ExtfsDirectory&>(source).Find(sourceName).inode);
  const std::uint32_t kind = inode->GetKind();
  // A directory's ".." can name one parent, so it gets no second name.
  if (kind == EntryKind::directory) throw FileCannotCreate();
  inode->RequireRoomForLink();
  // Throws if the name is taken, so it has to come before AddLink; otherwise the inode would count
  // a link without an entry.
  const std::uint64_t room = entries_.MakeRoom(bytes);
  inode->AddLink();
  entries_.AddEntry(room, bytes, inode->index(), kind);
}

// ---- Renaming and removing

void ExtfsDirectory::Rename(Name name, DirectoryObject& target, Name targetName) {
  const std::string oldName = Common::toUtf8(name), newName = exactUtf8(targetName);
  if (isDotName(oldName)) throw FileCannotCreate();
  const std::optional<Entry> entry = entries_.LookupName(oldName);
  if (!entry) throw FileWrongKind();
  DirectoryEntries& destination = static_cast<ExtfsDirectory&>(target).entries_;
  const InodePtr inode = driver_.GetInode(entry->inode);
  const std::uint32_t kind = inode->GetKind();

  driver_.ShowInodes();  // a file that takes another's place must be whole
  const std::uint64_t room = destination.MakeRoom(newName);
  // Within one directory ".." stays right. Otherwise the new parent's count goes up before ".."
  // points to it and the old one's goes down after, so neither is too low in between.
  if (kind == EntryKind::directory && &destination.inode() != &entries_.inode()) {
    DirectoryEntries moved(driver_, inode);
    const std::optional<Entry> parent = moved.LookupName("..");
    // With a ".." that names another parent, the link would be taken from the wrong directory.
    if (!parent || parent->inode != entries_.inode().index()) throw FileCorrupt();
    entries_.inode().RequireSpareLink();
    destination.inode().AddLink();
    moved.Redirect(*parent, destination.inode().index());
    entries_.inode().DropLink();
  }
  // Between AddEntry and Clear two entries name the inode, hence one more than the link field: 2
  // for a file with one name.
  if (kind != EntryKind::directory) driver_.KeepLinks(entry->inode, inode->GetLinkField() + 1u);
  destination.AddEntry(room, newName, entry->inode, kind);
  // The new name is added before the old one goes, so the inode isn't left without one. The
  // position is still right, for AddEntry doesn't move records.
  entries_.Clear(*entry, WritePhase::removal);
}

void ExtfsDirectory::ReplaceContents(Name name, Name source) {
  driver_.ShowInodes();  // or a new file would hide the contents that it gets
  {
    // The scope drops both pointers before RemoveFile is called, so this method no longer holds
    // the inodes then.
    const InodePtr file = driver_.GetInode(Find(name).inode), other = driver_.GetInode(Find(source).inode);
    if (file->GetKind() != EntryKind::file || other->GetKind() != EntryKind::file) throw FileWrongKind();
    // Two names of one inode are refused too: there is nothing to exchange, and the source name
    // would be removed.
    if (file == other || ExtfsInodeCache::IsInUse(file) || ExtfsInodeCache::IsInUse(other)) throw FileInUse();
    file->ExchangeData(*other);
  }
  RemoveFile(source);
}

void ExtfsDirectory::RemoveEntry(Name name, bool isDirectory) {
  if (isDotName(Common::toUtf8(name))) throw FileIsDirectory();
  const Entry entry = Find(name);
  if (driver_.IsInodeGone(entry.inode)) return entries_.Clear(entry, WritePhase::names);  // whatever it was
  if ((KindOf(entry) == EntryKind::directory) != isDirectory) throw FileIsDirectory();
  const InodePtr inode = driver_.GetInode(entry.inode);
  if (ExtfsInodeCache::IsInUse(inode)) throw FileInUse();
  // The entry's type can disagree with the inode, so the inode is asked as well. First() passes
  // over "." and "..", so whatever it returns means that the directory isn't empty.
  if (inode->IsDirectory() != isDirectory || (isDirectory && DirectoryEntries(driver_, inode).First())) {
    throw FileIsDirectory();
  }
  // The removed directory's ".." was a link to this one, so the count must be able to drop by one.
  if (isDirectory) entries_.inode().RequireSpareLink();
  inode->Unlink();
  entries_.Clear(entry, WritePhase::names);
  if (isDirectory) entries_.inode().DropLink();
}

// ---- Properties

void ExtfsDirectory::SetPosixMode(Name name, std::uint32_t mode) {
  driver_.GetInode(Find(name).inode)->ChangeMode(mode);
}

void ExtfsDirectory::SetOwner(Name name, std::uint32_t uid, std::uint32_t gid) {
  driver_.GetInode(Find(name).inode)->ChangeOwner(uid, gid);
}

void ExtfsDirectory::SetEntryTimes(Name name, const FileTimes& times) {
  driver_.GetInode(Find(name).inode)->SetTimes(times);
}

std::unique_ptr<FileSystemDriver::BackupObject> ExtfsDirectory::CreateBackupObject(IteratorObject* entry,
                                                                                   std::uint32_t flags) {
  // Without an entry the backup is of this directory itself.
  const std::uint32_t index = entry ? EntryOf(*entry).inode : entries_.inode().index();
  return std::make_unique<ExtfsBackupObject>(driver_, driver_.GetInode(index), flags);
}

}  // namespace extfs
