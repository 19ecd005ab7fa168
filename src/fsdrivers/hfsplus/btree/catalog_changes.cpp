// Creating, linking, moving and removing the entries of the catalog.
#include "fsdrivers/hfsplus/hfsplus_driver.h"

namespace hfsplus {

namespace {

/// Macs show what has it as their present user's.
constexpr std::uint32_t unknownOwner = 99;

// What new records share. Fields not set here stay zero, so the forks are empty; insertNew fills
// in the id, the text encoding and, on extended volumes, a folder's flags.
CatalogRecord newRecord(Permissions::Type type, std::uint16_t rights) {
  const bool isFolder = type == Permissions::folder;
  CatalogRecord record{};
  record.type = isFolder ? CatalogRecord::folder : CatalogRecord::file;
  record.flags = isFolder ? 0 : CatalogRecord::hasThread;
  record.createDate = record.contentModDate = record.attributeModDate = record.accessDate = u32(CurrentHFSDate());
  record.permissions.owner = record.permissions.group = u32(unknownOwner);
  record.permissions.mode = type | rights;
  return record;
}

CatalogRecord newPrivateFolder() {
  CatalogRecord record = newRecord(Permissions::folder, 0);
  record.permissions.owner = record.permissions.group = u32(0);
  record.finder.flags = FinderInfo::invisible | FinderInfo::nameLocked;
  return record;
}

// The number in both records names the file in the private folder, so equal numbers mean two names
// of one file. Rename then does nothing, as POSIX has it.
bool areLinksOfOneFile(const CatalogRecord& one, const CatalogRecord& other) {
  return CatalogFile::IsHardLinkRecord(one) && CatalogFile::IsHardLinkRecord(other) &&
         one.permissions.special.value() == other.permissions.special.value();
}

// A CatalogRecord has room for either kind, but the tree gets no more than the size that goes with
// the record's type. entryAt reads back the same length.
std::span<const std::byte> storedPartOf(const CatalogRecord& record) { return bytesOf(record).first(record.size()); }

}  // namespace

// Steps.

void CatalogFile::editAdding(const std::function<void()>& change) {
  driver_.PrepareBlockWrite();
  // Room is made before the edit begins, so a full disk is noticed while the records are still
  // untouched.
  if (!makeRoom()) throw FileDiskFull();
  driver_.edit(change);
}

void CatalogFile::editRemoving(std::uint32_t id, const std::function<void(ExtentsDescriptorArray&)>& change) {
  driver_.PrepareBlockWrite();
  // Mostly they need none.
  makeRoom();
  // The attributes tree is changed only if this id has attributes, so without them it needs no
  // room.
  if (driver_.Has(HFSPlusMetadata::Part::attributesFile) && !driver_.GetAttributesFile().ListAttributes(id).empty())
    driver_.GetAttributesFile().makeRoom();
  ExtentsDescriptorArray freed;
  // The change only collects the blocks it gives up. They are checked inside the edit, where a
  // wrong extent still undoes the whole change, and freed after it: an edit that fails leaves them
  // with their file.
  driver_.edit([&] {
    change(freed);
    driver_.GetAllocationFile().checkOwnedByFile(freed);
  });
  driver_.GetAllocationFile().Free(freed);
}

void CatalogFile::ReplaceFileRecord(const CatalogEntry& file) {
  if (file.record.isFolder()) throw FileCorrupt();
  ReplaceRecord(file.key.bytes(), storedPartOf(file.record));
}

void CatalogFile::ReplaceFolderRecord(const CatalogEntry& folder) {
  if (!folder.record.isFolder()) throw FileCorrupt();
  ReplaceRecord(folder.key.bytes(), storedPartOf(folder.record));
}

void CatalogFile::TouchFolder(std::uint32_t id) {
  CatalogEntry folder = GetFolderRecord(id);
  folder.record.accessDate = CurrentHFSDate();
  ReplaceFolderRecord(folder);
}

void CatalogFile::countItem(std::uint32_t folderId, const CatalogRecord& item, int more) {
  CatalogEntry folder = GetFolderRecord(folderId);
  CatalogRecord& record = folder.record;
  // Keeps valence from wrapping below zero when an item leaves a folder that counts none.
  if (more < 0 && !HasItems(record)) throw FileCorrupt();
  record.accessDate = record.contentModDate = record.attributeModDate = CurrentHFSDate();
  add(record.valence, more);
  // Older Linux made folders without counting them.
  const bool canFollow = more > 0 || record.folderCount.value() != 0;
  // A folder made without counting may hold folders while its folderCount is 0. When one of them
  // leaves, the count stays 0 instead of wrapping to a huge number.
  if (item.isFolder() && record.has(CatalogRecord::countsFolders) && canFollow) add(record.folderCount, more);
  ReplaceFolderRecord(folder);
}

// Starts at the volume's next id and takes the first one without a thread. With ids reused, 100
// and 101 taken and the next id 100, it answers 102 and stores 103. Without reuse a taken id means
// a damaged volume. The search wraps from the top to firstOfUsers, and coming back to its start
// means that no id is left.
std::uint32_t CatalogFile::AllocateCatalogNodeId() {
  constexpr std::uint32_t none = 0xFFFFFFFF;
  VolumeHeader& volume = driver_.GetVolumeHeader();
  const std::uint32_t first = volume.nextCatalogId.value();
  if (first < NodeId::firstOfUsers) throw FileCorrupt();
  std::uint32_t id = first;
  while (id == none || FindThreadRecord(id)) {
    if (id != none && !volume.has(volume.idsReused)) throw FileCorrupt();
    if (!volume.has(volume.idsReused)) throw FileDiskFull();
    id = id == none ? NodeId::firstOfUsers : id + 1;
    if (id == first) throw FileDiskFull();
  }
  // After 0xFFFFFFFE this stores the value of none, and the next call then wraps or reports a full
  // disk.
  volume.nextCatalogId = id + 1;
  return id;
}

// The thread's key is the entry's id with an empty name, and its data are the parent and name. A
// move keeps the id, so it replaces the data under the same key; isNew is for an id that has no
// thread yet.
void CatalogFile::storeThread(const CatalogEntry& entry, bool isNew) {
  const HFSPlusString& name = entry.key.name;
  const u16 type(entry.record.isFolder() ? CatalogRecord::folderThread : CatalogRecord::fileThread);
  Bytes thread;
  append(thread, bytesOf(ThreadRecord{type, u16(0), u32(entry.key.parentId),
                                      u16(static_cast<std::uint16_t>(name.units().size()))}));
  name.appendTo(thread);
  const Bytes key = CatalogFileKey{entry.id()}.bytes();
  isNew ? InsertRecord(key, thread) : ReplaceRecord(key, thread);
}

// Four things have to agree: the folder's counts, the record, the thread and the volume's count.
// The folder comes first, so a parent that is missing or is a file throws before anything is
// inserted. Call it inside an edit, which takes back the earlier steps if a later one fails.
void CatalogFile::insertEntry(const CatalogEntry& entry) {
  countItem(entry.key.parentId, entry.record, 1);
  InsertRecord(entry.key.bytes(), storedPartOf(entry.record));
  storeThread(entry, true);
  add(entry.record.isFolder() ? driver_.GetVolumeHeader().folderCount : driver_.GetVolumeHeader().fileCount, 1);
}

void CatalogFile::InsertFileRecord(const CatalogEntry& file) {
  if (file.record.isFolder()) throw FileCorrupt();
  insertEntry(file);
}

void CatalogFile::InsertFolderRecord(const CatalogEntry& folder) {
  if (!folder.record.isFolder()) throw FileCorrupt();
  insertEntry(folder);
}

void CatalogFile::RemoveEntry(const CatalogEntry& entry) {
  // The thread goes by the id and the record by the key, so the entry has to carry the key under
  // which it is stored now.
  DeleteRecord(CatalogFileKey{entry.id()}.bytes());
  DeleteRecord(entry.key.bytes());
  countItem(entry.key.parentId, entry.record, -1);
}

void CatalogFile::DeleteFileEntry(const CatalogEntry& file) {
  RemoveEntry(file);
  add(driver_.GetVolumeHeader().fileCount, -1);
}

void CatalogFile::DeleteFolderEntry(const CatalogEntry& folder) {
  RemoveEntry(folder);
  add(driver_.GetVolumeHeader().folderCount, -1);
}

// Creating.

CatalogEntry CatalogFile::insertNew(std::uint32_t id, const CatalogFileKey& key, CatalogRecord record) {
  // The given id replaces whatever the record had, which lets the callers build records without
  // knowing it.
  record.id = id;
  record.textEncoding = GetFolderRecord(key.parentId).record.textEncoding;
  // Also below a root folder without it, as mkfs makes them.
  if (record.isFolder() && driver_.GetVolumeHeader().isExtended()) record.flags = CatalogRecord::countsFolders;
  const CatalogEntry entry{key, record};
  insertEntry(entry);
  return entry;
}

CatalogEntry CatalogFile::CreateFileRecord(std::uint32_t id, const CatalogFileKey& key) {
  CatalogRecord record = newRecord(Permissions::regularFile, 0644);
  record.finder.creator = fourCharacters("hfs+");
  return insertNew(id, key, record);
}

CatalogEntry CatalogFile::CreateFolderRecord(std::uint32_t id, const CatalogFileKey& key) {
  return insertNew(id, key, newRecord(Permissions::folder, 0755));
}

CatalogEntry CatalogFile::CreateSymlinkRecord(std::uint32_t id, const CatalogFileKey& key) {
  CatalogRecord record = newRecord(Permissions::symbolicLink, 0644);
  record.finder.fileType = fourCharacters("slnk");
  record.finder.creator = fourCharacters("rhap");
  return insertNew(id, key, record);
}

CatalogEntry CatalogFile::CreateHardLinkRecord(std::uint32_t id, const CatalogFileKey& key, std::uint32_t number) {
  return insertNew(id, key, MakeHardLinkRecord(number));
}

// The common part of NewFile, NewFolder and NewSymlink, which differ in the member function they
// pass. A taken name is found before the edit, so it costs neither an id nor any room.
CatalogEntry CatalogFile::create(const CatalogFileKey& key, CreateRecord createRecord) {
  if (FindRecord(key)) throw FileExists();
  CatalogEntry entry;
  editAdding([&] { entry = (this->*createRecord)(AllocateCatalogNodeId(), key); });
  return entry;
}

CatalogEntry CatalogFile::NewFile(const CatalogFileKey& key) { return create(key, &CatalogFile::CreateFileRecord); }

CatalogEntry CatalogFile::NewFolder(const CatalogFileKey& key) { return create(key, &CatalogFile::CreateFolderRecord); }

CatalogEntry CatalogFile::NewSymlink(const CatalogFileKey& key) {
  return create(key, &CatalogFile::CreateSymlinkRecord);
}

// Moving.

void CatalogFile::moveEntry(const CatalogEntry& entry, const CatalogFileKey& key,
                            const std::function<void()>& inOldPlace) {
  driver_.PrepareBlockWrite();
  if (!makeRoom(nodeSize())) throw FileDiskFull();
  // Stores the caller's copy of the record, not what the tree has. Changes made to the copy
  // beforehand move along, as putBehindLink needs, but an outdated copy would bring back old
  // values.
  const auto insert = [&] { InsertRecord(key.bytes(), storedPartOf(entry.record)); };
  const auto leaveOldPlace = [&] {
    DeleteRecord(entry.key.bytes());
    storeThread({key, entry.record}, false);
    // Each call reads its folder anew, so a rename within one folder comes out even: a valence of
    // 5 goes to 4 and back to 5. Reading both folders first would lose one of the changes.
    countItem(entry.key.parentId, entry.record, -1);
    countItem(key.parentId, entry.record, 1);
    inOldPlace();
  };
  // True means that both halves are done. After false the insertion runs again below, so nothing
  // of the first try may remain.
  if (editAtOnce([&] {
        insert();
        leaveOldPlace();
      })) {
    return;
  }

  // The new name is on the disk before the old one goes. A power cut may leave both, which no checker can mend.
  driver_.edit(insert);
  try {
    driver_.writeTreesBack();
    driver_.edit(leaveOldPlace);
  } catch (const Common::Error&) {
    // The failed edit left the old name and its thread as they were. Taking the new name away
    // again leaves the item where it was, and the caller still gets the error.
    driver_.edit([&] { DeleteRecord(key.bytes()); });
    throw;
  }
}

void CatalogFile::MoveFileEntry(const CatalogEntry& file, const CatalogFileKey& key) {
  if (file.record.isFolder()) throw FileBadName();
  moveEntry(file, key, [] {});
}

void CatalogFile::MoveFolderEntry(const CatalogEntry& folder, const CatalogFileKey& key) {
  if (!folder.record.isFolder()) throw FileBadName();
  moveEntry(folder, key, [] {});
}

void CatalogFile::Rename(const CatalogEntry& entry, const CatalogFileKey& key) {
  if (isBehindLinks(entry.key) || isBehindLinks(key)) throw FileBadName();
  if (key.parentId == entry.key.parentId && key.name == entry.key.name) return;
  if (const auto other = FindRecord(key)) {
    // On a volume that folds case, changing "a" to "A" finds the entry itself under the new name.
    if (other->id() == entry.id()) throw FileBadName();  // in another case
    if (areLinksOfOneFile(entry.record, other->record)) return;
    throw FileExists();
  }
  // All folders above a link to a folder are flagged: by that a Mac keeps a folder from being linked into itself.
  const bool needsFlags = isLinkToFolder(entry.record) || entry.record.has(CatalogRecord::holdsLinkToFolder);
  // A new name in the same folder keeps the folders above the same, so that is still allowed.
  if (needsFlags && key.parentId != entry.key.parentId) throw FileBadName();

  entry.record.isFolder() ? MoveFolderEntry(entry, key) : MoveFileEntry(entry, key);
}

// Hard links. Their file lies in the private folder, under its number.

CatalogRecord CatalogFile::MakeHardLinkRecord(std::uint32_t number) {
  CatalogRecord record = newRecord(Permissions::regularFile, 0);
  // By this date systems tell a link from a file that only has its type.
  record.createDate = record.contentModDate = record.attributeModDate = record.accessDate =
      GetFolderRecord(NodeId::rootFolder).record.createDate;
  record.permissions.owner = record.permissions.group = u32(0);
  // In a link this field is the number from which ResolveHardLink makes the file's name. In the
  // file behind it, the same field counts the links.
  record.permissions.special = number;
  record.finder.fileType = fourCharacters("hlnk");
  record.finder.creator = fourCharacters("hfs+");
  record.finder.flags = FinderInfo::hasBeenInited;
  return record;
}

std::uint32_t CatalogFile::CreatePrivateDataFolder() {
  const CatalogFileKey key{NodeId::rootFolder, HFSPlusString::MakePrivateDataFolderName()};
  if (FindRecord(key)) throw FileExists();
  std::uint32_t id = 0;
  editAdding([&] { id = insertNew(AllocateCatalogNodeId(), key, newPrivateFolder()).id(); });
  return id;
}

/// Answers the link that takes its place.
CatalogEntry CatalogFile::putBehindLink(CatalogEntry file) {
  const std::optional<std::uint32_t> existing = GetPrivateDataFolderId();
  const std::uint32_t folder = existing ? *existing : CreatePrivateDataFolder();
  // Starts with the file's own id, which is mostly free as a number. For id 57 with 57 and 58
  // taken, the file gets 59, so the number in a link need not be the file's id.
  std::uint32_t number = file.id();
  while (FindRecord({folder, HFSPlusString::MakeINodeName(number)})) ++number;  // other systems draw theirs

  CatalogEntry link;
  // One link for now: the one made below in the file's old place. NewHardLink then raises it to 2.
  file.record.permissions.special = 1;
  // The link takes the old key, so it can come only after the file has left it. moveEntry calls
  // back at just that point, inside the same edit. The file keeps its id and with it its forks and
  // attributes; the link gets a new id.
  moveEntry(file, {folder, HFSPlusString::MakeINodeName(number)},
            [&] { link = CreateHardLinkRecord(AllocateCatalogNodeId(), file.key, number); });
  return link;
}

CatalogEntry CatalogFile::NewHardLink(const CatalogFileKey& key, const CatalogEntry& target) {
  if (FindRecord(key)) throw FileExists();
  if (isBehindLinks(key) || isBehindLinks(target.key) || isLinkToFolder(target.record) ||
      !GetLinkInfo(target).isFileOrSymbolicLink) {
    throw FileCannotCreate();
  }
  // A link can be followed as it is. Any other file first moves to the private folder in an edit
  // of its own, so if the next edit fails, it stays there behind a single link, still reachable by
  // its old name.
  const CatalogEntry other = IsHardLinkRecord(target.record) ? target : putBehindLink(target);
  CatalogEntry file = ResolveHardLink(other);
  editAdding([&] {
    CatalogEntry link = CreateHardLinkRecord(AllocateCatalogNodeId(), key, other.record.permissions.special.value());
    // Links of a chained file form a list in both directions: owner holds the id of the one
    // before, group that of the one behind, and 0 ends it. The new link goes to the front. With
    // 40, 30 in the chain, link 50 gets group 40, link 40 gets owner 50, and the file's firstLink
    // becomes 50.
    if (file.record.has(CatalogRecord::hasLinkChain)) {
      link.record.flags = link.record.flags.value() | CatalogRecord::hasLinkChain;
      link.record.permissions.group = file.record.firstLink;
      ReplaceFileRecord(link);
      CatalogEntry second = GetRecordById(file.record.firstLink.value());
      file.record.firstLink = second.record.permissions.owner = link.record.id;
      ReplaceFileRecord(second);
    }
    add(file.record.permissions.special, 1);
    file.record.attributeModDate = CurrentHFSDate();
    ReplaceFileRecord(file);
  });
  return file;
}

// Closes the gap that a link leaves in its chain. From 50, 40, 30 without 40, link 50 gets group
// 30 and link 30 gets owner 50. Without 50, link 40 gets owner 0 and firstLink becomes 40. The
// file is changed only in memory, so the caller has to store it.
void CatalogFile::leaveChain(const CatalogEntry& link, CatalogEntry& file) {
  const u32 before = link.record.permissions.owner, behind = link.record.permissions.group;
  const auto redirect = [&](std::uint32_t id, u32 Permissions::*field, u32 to) {
    CatalogEntry neighbour = GetRecordById(id);
    // A neighbour that doesn't point back at this link belongs to another chain or a damaged one,
    // and is not written to.
    if (!IsHardLinkRecord(neighbour.record) || (neighbour.record.permissions.*field).value() != link.id())
      throw FileCorrupt();
    neighbour.record.permissions.*field = to;
    ReplaceFileRecord(neighbour);
  };
  if (before.value() != 0) redirect(before.value(), &Permissions::group, behind);
  if (behind.value() != 0) redirect(behind.value(), &Permissions::owner, before);
  if (file.record.firstLink.value() == link.id()) file.record.firstLink = behind;
}

// Removing.

void CatalogFile::removeWithContents(const CatalogEntry& entry, ExtentsDescriptorArray& freed) {
  if (!entry.record.isFolder()) {
    for (const ForkType type : {ForkType::data, ForkType::resource}) {
      // The extents are read before their overflow records go, for afterwards the further ones
      // could not be found. The blocks are only noted here; editRemoving frees them.
      freed.AppendAll(driver_.openFork(entry.id(), type, entry.record.fork(type)).extents);
      driver_.GetExtentsOverflowFile().RemoveForkExtents(entry.id(), type);
    }
  }
  if (driver_.Has(HFSPlusMetadata::Part::attributesFile))
    driver_.GetAttributesFile().RemoveAttributes(entry.id(), freed);
  entry.record.isFolder() ? DeleteFolderEntry(entry) : DeleteFileEntry(entry);
}

void CatalogFile::DeleteFile(const CatalogEntry& entry) {
  if (entry.record.isFolder() || isBehindLinks(entry.key)) throw FileIsDirectory();
  const bool isLink = IsHardLinkRecord(entry.record), isChained = entry.record.has(CatalogRecord::hasLinkChain);
  if (isLinkToFolder(entry.record)) throw FileNotSupported();
  // For an entry that is no hard link this is the entry itself, so the id below is the right one
  // in both cases.
  CatalogEntry file = ResolveHardLink(entry);
  editRemoving(file.id(), [&](ExtentsDescriptorArray& freed) {
    removeWithContents(entry, freed);
    if (!isLink) return;
    // This was the last link, so the file behind it goes too, and no chain is left to mend. With a
    // count of 2 the file stays in the private folder behind the one that remains.
    if (file.record.permissions.special.value() == 1) return removeWithContents(file, freed);
    if (isChained) leaveChain(entry, file);
    add(file.record.permissions.special, -1);
    file.record.attributeModDate = CurrentHFSDate();
    ReplaceFileRecord(file);
  });
}

/// A file's further extents stand in another tree than its record. So new ones are on the disk before the record that
/// needs them, and old ones leave it afterwards. They can't be there together, for they may have the same keys.
void CatalogFile::ReplaceDataFork(CatalogEntry file, std::uint64_t size, const ExtentsDescriptorArray& extents,
                                  const CatalogEntry* removed) {
  ExtentsOverflowFile& overflow = driver_.GetExtentsOverflowFile();
  ForkData& fork = file.record.dataFork;
  // Has to be read before fork is overwritten below, for fork is a reference into the record.
  const ExtentsDescriptorArray old = driver_.openFork(file.id(), ForkType::data, fork).extents;
  // The first record of extents stands in the catalog, the others in the overflow tree. With eight
  // extents to a record, as HFS+ has them, a fork of 12 makes two records and keeps 4 extents over
  // there.
  const bool needsFurther = extents.recordCount() > 1, hadFurther = old.recordCount() > 1;
  if (needsFurther && (hadFurther || !overflow.makeRoomFor(extents))) throw FileDiskFull();
  const auto removeFurther = [&] { driver_.edit([&] { overflow.RemoveForkExtents(file.id(), ForkType::data); }); };

  fork.logicalSize = size;
  fork.totalBlocks = extents.totalBlocks();
  fork.extents = extents.GetRecord(0);
  if (needsFurther) driver_.edit([&] { overflow.StoreOverflowExtents(file.id(), ForkType::data, extents, 1); });
  try {
    if (needsFurther) driver_.writeTreesBack();
    editRemoving(removed ? removed->id() : file.id(), [&](ExtentsDescriptorArray& freed) {
      ReplaceFileRecord(file);
      freed.AppendAll(old);
      if (removed) removeWithContents(*removed, freed);
    });
  } catch (const Common::Error&) {
    // The record still has its old extents, so the new further ones lead nowhere and are taken out
    // again.
    if (needsFurther) removeFurther();
    throw;
  }
  if (!hadFurther) return;
  driver_.writeTreesBack();
  // This removes whatever the overflow tree has for the fork. It can't hit new extents, for a file
  // that had further ones gets here only if it needs none now.
  removeFurther();
}

void CatalogFile::ReplaceData(CatalogEntry file, CatalogEntry source) {
  // The blocks change hands: emptying the fork in this copy keeps removeWithContents from freeing
  // them along with the source. Its overflow records still go, as they are removed by id.
  const ForkData data = std::exchange(source.record.dataFork, {});
  file.record.contentModDate = file.record.attributeModDate = u32(CurrentHFSDate());
  ReplaceDataFork(std::move(file), data.logicalSize.value(),
                  driver_.openFork(source.id(), ForkType::data, data).extents, &source);
}

void CatalogFile::DeleteEmptyFolder(const CatalogEntry& entry) {
  // The folder's count alone is not relied on: with a valence of 0 and an item still in the tree,
  // deleting would leave that item without a parent.
  if (!entry.record.isFolder() || HasItems(entry.record) || FindFirstChild(entry.id()) || isBehindLinks(entry.key) ||
      entry.id() == GetPrivateDataFolderId()) {
    throw FileIsDirectory();
  }
  editRemoving(entry.id(), [&](ExtentsDescriptorArray& freed) { removeWithContents(entry, freed); });
}

}  // namespace hfsplus
