// Creating, linking, moving and removing the entries of the catalog.
#include "fsdrivers/hfsplus/hfsplus_driver.h"

namespace hfsplus {

namespace {

/// Macs show what has it as their present user's.
constexpr std::uint32_t unknownOwner = 99;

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

bool areLinksOfOneFile(const CatalogRecord& one, const CatalogRecord& other) {
  return CatalogFile::IsHardLinkRecord(one) && CatalogFile::IsHardLinkRecord(other) &&
         one.permissions.special.value() == other.permissions.special.value();
}

std::span<const std::byte> storedPartOf(const CatalogRecord& record) { return bytesOf(record).first(record.size()); }

}  // namespace

// Steps.

void CatalogFile::editAdding(const std::function<void()>& change) {
  driver_.PrepareBlockWrite();
  if (!makeRoom()) throw FileDiskFull();
  driver_.edit(change);
}

void CatalogFile::editRemoving(std::uint32_t id, const std::function<void(ExtentsDescriptorArray&)>& change) {
  driver_.PrepareBlockWrite();
  // Mostly they need none.
  makeRoom();
  if (driver_.Has(HFSPlusMetadata::Part::attributesFile) && !driver_.GetAttributesFile().ListAttributes(id).empty())
    driver_.GetAttributesFile().makeRoom();
  ExtentsDescriptorArray freed;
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

void CatalogFile::TouchFolder(std::uint32_t id, int moreItems) {
  CatalogEntry folder = GetFolderRecord(id);
  CatalogRecord& record = folder.record;
  if (moreItems < 0 && !HasItems(record)) throw FileCorrupt();
  record.accessDate = CurrentHFSDate();
  if (moreItems != 0) record.contentModDate = record.attributeModDate = record.accessDate;
  add(record.valence, moreItems);
  ReplaceFolderRecord(folder);
}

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
  volume.nextCatalogId = id + 1;
  return id;
}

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

void CatalogFile::insertEntry(CatalogEntry& entry) {
  entry.record.id = AllocateCatalogNodeId();
  entry.record.textEncoding = GetFolderRecord(entry.key.parentId).record.textEncoding;
  InsertRecord(entry.key.bytes(), storedPartOf(entry.record));
  storeThread(entry, true);
  TouchFolder(entry.key.parentId, 1);
  add(entry.record.isFolder() ? driver_.GetVolumeHeader().folderCount : driver_.GetVolumeHeader().fileCount, 1);
}

// Creating.

CatalogEntry CatalogFile::create(const CatalogFileKey& key, const CatalogRecord& record) {
  if (FindRecord(key)) throw FileExists();
  CatalogEntry entry{key, record};
  editAdding([&] { insertEntry(entry); });
  return entry;
}

CatalogEntry CatalogFile::NewFile(const CatalogFileKey& key) {
  CatalogRecord record = newRecord(Permissions::regularFile, 0644);
  record.finder.creator = fourCharacters("hfs+");
  return create(key, record);
}

CatalogEntry CatalogFile::NewFolder(const CatalogFileKey& key) {
  return create(key, newRecord(Permissions::folder, 0755));
}

CatalogEntry CatalogFile::NewSymlink(const CatalogFileKey& key) {
  CatalogRecord record = newRecord(Permissions::symbolicLink, 0644);
  record.finder.fileType = fourCharacters("slnk");
  record.finder.creator = fourCharacters("rhap");
  return create(key, record);
}

// Moving.

void CatalogFile::leaveOldPlace(const CatalogEntry& entry, const CatalogFileKey& newKey) {
  DeleteRecord(entry.key.bytes());
  storeThread({newKey, entry.record}, false);
  TouchFolder(entry.key.parentId, -1);
  TouchFolder(newKey.parentId, 1);
}

/// The new name is on the disk before the old one goes: a power cut leaves one of them, or both.
void CatalogFile::moveEntry(const CatalogEntry& entry, const CatalogFileKey& key,
                            const std::function<void()>& inOldPlace) {
  driver_.PrepareBlockWrite();
  if (!makeRoom(nodeSize())) throw FileDiskFull();
  driver_.edit([&] { InsertRecord(key.bytes(), storedPartOf(entry.record)); });
  try {
    driver_.writeTreesBack();
    driver_.edit([&] {
      leaveOldPlace(entry, key);
      inOldPlace();
    });
  } catch (const Common::Error&) {
    driver_.edit([&] { DeleteRecord(key.bytes()); });
    throw;
  }
}

void CatalogFile::Rename(const CatalogEntry& entry, const CatalogFileKey& key) {
  if (key.parentId == entry.key.parentId && key.name == entry.key.name) return;
  if (const auto other = FindRecord(key)) {
    if (other->id() == entry.id()) throw FileBadName();  // in another case
    if (areLinksOfOneFile(entry.record, other->record)) return;
    throw FileExists();
  }
  // All folders above a link to a folder are flagged: by that a Mac keeps a folder from being linked into itself.
  const bool needsFlags = isLinkToFolder(entry.record) || entry.record.has(CatalogRecord::holdsLinkToFolder);
  if (needsFlags && key.parentId != entry.key.parentId) throw FileBadName();

  driver_.PrepareBlockWrite();
  if (!makeRoom()) throw FileDiskFull();
  const std::size_t growth = 2 * key.bytes().size() + storedPartOf(entry.record).size();  // with that of the thread
  if (!staysInLeaf(entry.key.bytes(), key.bytes(), growth)) return moveEntry(entry, key, [] {});
  // One write changes the name: a Mac's check can't mend a volume on which an item has two.
  driver_.edit([&] {
    InsertRecord(key.bytes(), storedPartOf(entry.record));
    leaveOldPlace(entry, key);
  });
  driver_.writeTreesBack();
}

// Hard links. Their file lies in the private folder, under its number.

CatalogRecord CatalogFile::MakeHardLinkRecord(std::uint32_t number) {
  CatalogRecord record = newRecord(Permissions::regularFile, 0);
  // By this date systems tell a link from a file that only has its type.
  record.createDate = record.contentModDate = record.attributeModDate = record.accessDate =
      GetFolderRecord(NodeId::rootFolder).record.createDate;
  record.permissions.owner = record.permissions.group = u32(0);
  record.permissions.special = number;
  record.finder.fileType = fourCharacters("hlnk");
  record.finder.creator = fourCharacters("hfs+");
  record.finder.flags = FinderInfo::hasBeenInited;
  return record;
}

std::uint32_t CatalogFile::CreatePrivateDataFolder() {
  return create({NodeId::rootFolder, HFSPlusString::MakePrivateDataFolderName()}, newPrivateFolder()).id();
}

/// Answers the link that takes its place.
CatalogEntry CatalogFile::putBehindLink(CatalogEntry file) {
  const std::optional<std::uint32_t> existing = GetPrivateDataFolderId();
  const std::uint32_t folder = existing ? *existing : CreatePrivateDataFolder();
  std::uint32_t number = file.id();
  while (FindRecord({folder, HFSPlusString::MakeINodeName(number)})) ++number;  // other systems draw theirs

  CatalogEntry link{file.key, MakeHardLinkRecord(number)};
  file.record.permissions.special = 1;
  moveEntry(file, {folder, HFSPlusString::MakeINodeName(number)}, [&] { insertEntry(link); });
  return link;
}

CatalogEntry CatalogFile::NewHardLink(const CatalogFileKey& key, const CatalogEntry& target) {
  if (FindRecord(key)) throw FileExists();
  const CatalogEntry other = IsHardLinkRecord(target.record) ? target : putBehindLink(target);
  CatalogEntry file = ResolveHardLink(other), link{key, MakeHardLinkRecord(other.record.permissions.special.value())};
  const bool isChained = file.record.has(CatalogRecord::hasLinkChain);
  if (isChained) {
    link.record.flags = link.record.flags.value() | CatalogRecord::hasLinkChain;
    link.record.permissions.group = file.record.firstLink;
  }
  editAdding([&] {
    insertEntry(link);
    if (isChained) {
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

void CatalogFile::leaveChain(const CatalogEntry& link, CatalogEntry& file) {
  const u32 before = link.record.permissions.owner, behind = link.record.permissions.group;
  const auto redirect = [&](std::uint32_t id, u32 Permissions::*field, u32 to) {
    CatalogEntry neighbour = GetRecordById(id);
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

void CatalogFile::RemoveEntry(const CatalogEntry& entry, ExtentsDescriptorArray& freed) {
  if (!entry.record.isFolder()) {
    for (const ForkType type : {ForkType::data, ForkType::resource}) {
      freed.AppendAll(driver_.openFork(entry.id(), type, entry.record.fork(type)).extents);
      driver_.GetExtentsOverflowFile().RemoveForkExtents(entry.id(), type);
    }
  }
  if (driver_.Has(HFSPlusMetadata::Part::attributesFile))
    driver_.GetAttributesFile().RemoveAttributes(entry.id(), freed);
  DeleteRecord(CatalogFileKey{entry.id()}.bytes());
  DeleteRecord(entry.key.bytes());
  TouchFolder(entry.key.parentId, -1);
  add(entry.record.isFolder() ? driver_.GetVolumeHeader().folderCount : driver_.GetVolumeHeader().fileCount, -1);
}

void CatalogFile::DeleteFile(const CatalogEntry& entry) {
  const bool isLink = IsHardLinkRecord(entry.record), isChained = entry.record.has(CatalogRecord::hasLinkChain);
  if (isLinkToFolder(entry.record)) throw FileNotSupported();
  CatalogEntry file = ResolveHardLink(entry);
  editRemoving(file.id(), [&](ExtentsDescriptorArray& freed) {
    RemoveEntry(entry, freed);
    if (!isLink) return;
    if (file.record.permissions.special.value() == 1) return RemoveEntry(file, freed);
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
  const ExtentsDescriptorArray old = driver_.openFork(file.id(), ForkType::data, fork).extents;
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
      if (removed) RemoveEntry(*removed, freed);
    });
  } catch (const Common::Error&) {
    if (needsFurther) removeFurther();
    throw;
  }
  if (!hadFurther) return;
  driver_.writeTreesBack();
  removeFurther();
}

void CatalogFile::ReplaceData(CatalogEntry file, CatalogEntry source) {
  const ForkData data = std::exchange(source.record.dataFork, {});
  file.record.contentModDate = file.record.attributeModDate = u32(CurrentHFSDate());
  ReplaceDataFork(std::move(file), data.logicalSize.value(),
                  driver_.openFork(source.id(), ForkType::data, data).extents, &source);
}

void CatalogFile::DeleteEmptyFolder(const CatalogEntry& entry) {
  if (!entry.record.isFolder() || HasItems(entry.record) || FindFirstChild(entry.id())) throw FileIsDirectory();
  editRemoving(entry.id(), [&](ExtentsDescriptorArray& freed) { RemoveEntry(entry, freed); });
}

}  // namespace hfsplus
