/*
 * Looks up the catalog's entries and tells what their records stand for. An entry is found by its
 * parent's id and its name. A look-up by id takes two steps: the thread under that id gives the
 * parent and name, and these give the record. CatalogFileKey turns keys into bytes and back,
 * compare sets the order that these searches rely on, and entryAt checks a record while copying it
 * out. ResolveHardLink goes on from a link to its file in the private folder.
 */
#include "fsdrivers/hfsplus/btree/catalog_file.h"

#include "fsdrivers/hfsplus/hfsplus_driver.h"
#include "platform/windows/directory_entry.h"

namespace hfsplus {

using Common::ByteView;

namespace {

std::span<const std::byte> unitsOf(ByteView key) {
  return key.part(sizeof(CatalogKeyStart), load<CatalogKeyStart>(key).nameLength.value() * sizeof(u16)).bytes();
}

CatalogEntry entryAt(const RecordPosition& position) {
  CatalogEntry entry{CatalogFileKey::read(position.key()), {}};
  CatalogRecord& record = entry.record;
  // The type is read alone first, because the record's size depends on it. Only that many bytes
  // are copied, so the rest of the struct stays zero.
  record.type = load<u16>(position.data());
  if ((!record.isFolder() && record.type.value() != record.file) || position.data().size() < record.size()) {
    throw FileCorrupt();
  }
  std::memcpy(static_cast<void*>(&record), position.data().bytes().data(), record.size());
  // The lower ids are those of the volume's own files.
  if (entry.id() < NodeId::firstOfUsers && !(record.isFolder() && entry.id() == NodeId::rootFolder))
    throw FileCorrupt();
  return entry;
}

}  // namespace

CatalogFileKey CatalogFileKey::read(ByteView bytes) {
  const auto start = load<CatalogKeyStart>(bytes);
  return {start.parentId.value(), HFSPlusString::read(bytes, sizeof start, start.nameLength.value())};
}

Bytes CatalogFileKey::bytes() const {
  const auto length = static_cast<std::uint16_t>(name.units().size());
  // The length doesn't count its own two bytes. A name of three units gives 8 - 2 + 6 = 12, and
  // the key takes 14 bytes in all.
  const auto keyLength = static_cast<std::uint16_t>(sizeof(CatalogKeyStart) - sizeof(u16) + length * sizeof(u16));
  Bytes key;
  key.reserve(sizeof(u16) + keyLength);
  append(key, bytesOf(CatalogKeyStart{u16(keyLength), u32(parentId), u16(length)}));
  name.appendTo(key);
  return key;
}

std::uint32_t entryKindOf(const CatalogRecord& record) {
  if (record.isFolder()) return EntryKind::directory;
  switch (CatalogFile::GetItemKind(record)) {
    case Permissions::symbolicLink + 1:
      return EntryKind::linkToFile;
    case Permissions::characterDevice:
      return EntryKind::characterDevice;
    case Permissions::blockDevice:
      return EntryKind::blockDevice;
    case Permissions::socket:
      return EntryKind::socket;
    case Permissions::fifo:
      return EntryKind::fifo;
    default:
      return EntryKind::file;
  }
}

// The file behind a chain of hard links has the same flag and is no link record either, so for an
// entry of the private folder the answer would be wrong.
bool isLinkToFolder(const CatalogRecord& record) {
  return record.has(CatalogRecord::hasLinkChain) && !CatalogFile::IsHardLinkRecord(record);
}

// entryKindOf expects the added one in its case for symbolic links, so the two have to change
// together.
std::uint16_t CatalogFile::GetItemKind(const CatalogRecord& record) {
  const std::uint16_t type = record.permissions.type();
  return record.isFolder() ? 0 : static_cast<std::uint16_t>(type + (type == Permissions::symbolicLink));
}

bool CatalogFile::IsHardLinkRecord(const CatalogRecord& record) {
  return entryKindOf(record) == EntryKind::file && record.finder.fileType.value() == fourCharacters("hlnk") &&
         record.finder.creator.value() == fourCharacters("hfs+");
}

bool CatalogFile::IsDeviceRecord(const CatalogRecord& record) {
  const std::uint32_t kind = entryKindOf(record);
  return kind != EntryKind::directory && kind != EntryKind::file && kind != EntryKind::linkToFile;
}

// Names differ by case only on an extended volume whose tree says so. On others compareType is not
// looked at and names are folded.
CatalogFile::CatalogFile(HFSPlusDriver& driver, ForkData& forkData)
    : SpecialFileWithBTree(driver, NodeId::catalogFile, forkData),
      isCaseSensitive_(driver.GetVolumeHeader().isExtended() && header().compareType == TreeHeader::binaryCompare) {}

// The name has to lie wholly within the key: where the stated length runs past the end, unitsOf
// gives fewer bytes than that and the key is refused.
bool CatalogFile::isValidKey(ByteView key) const {
  const auto start = key.at<CatalogKeyStart>(0);
  return start && start->nameLength.value() <= HFSPlusString::longest &&
         unitsOf(key).size() == start->nameLength.value() * sizeof(u16);
}

// The parent's id decides first, so the items of a folder stand together, behind the thread with
// its empty name: (20, ""), (20, "a"), (20, "b"), (21, ""). findAfter and FindFirstChild rely on
// this.
std::strong_ordering CatalogFile::compare(ByteView first, ByteView second) const {
  const auto order = load<CatalogKeyStart>(first).parentId.value() <=> load<CatalogKeyStart>(second).parentId.value();
  return order != 0 ? order : (isCaseSensitive_ ? compareExactly : compareFolded)(unitsOf(first), unitsOf(second));
}

std::optional<CatalogEntry> CatalogFile::FindRecord(const CatalogFileKey& key) {
  const Found found = Find(key.bytes());
  // A name of nothing but units that don't count finds the folder's thread.
  if (!found || unitsOf(found->key()).empty()) return std::nullopt;
  return entryAt(*found);
}

// Passing the key of each answer in turn walks through a folder. The first key with another parent
// ends it; for an empty folder that is the very next one.
std::optional<CatalogEntry> CatalogFile::findAfter(const CatalogFileKey& key) {
  const Found found = NextPosition(key.bytes());
  if (!found || load<CatalogKeyStart>(found->key()).parentId.value() != key.parentId) return std::nullopt;
  return entryAt(*found);
}

std::optional<std::pair<CatalogFileKey, bool>> CatalogFile::FindThreadRecord(std::uint32_t id) {
  const Found found = Find(CatalogFileKey{id}.bytes());
  if (!found) return std::nullopt;
  const auto thread = load<ThreadRecord>(found->data());
  const bool isFolder = thread.type.value() == CatalogRecord::folderThread;
  if (!isFolder && thread.type.value() != CatalogRecord::fileThread) throw FileCorrupt();
  const auto name = HFSPlusString::read(found->data(), sizeof thread, thread.nameLength.value());
  return std::pair(CatalogFileKey{thread.parentId.value(), name}, isFolder);
}

CatalogEntry CatalogFile::GetRecord(const CatalogFileKey& key) {
  std::optional<CatalogEntry> entry = FindRecord(key);
  if (!entry) throw FileNotFound();
  return std::move(*entry);
}

std::optional<CatalogEntry> CatalogFile::FindRecordById(std::uint32_t id) {
  const auto thread = FindThreadRecord(id);
  // A thread that leads to no record counts as not found, but one that leads to an item with
  // another id is damage: a change by id would hit the wrong item.
  std::optional<CatalogEntry> entry = thread ? FindRecord(thread->first) : std::nullopt;
  if (entry && entry->id() != id) throw FileCorrupt();
  return entry;
}

CatalogEntry CatalogFile::GetRecordById(std::uint32_t id) {
  std::optional<CatalogEntry> entry = FindRecordById(id);
  if (!entry) throw FileNotFound();
  return std::move(*entry);
}

std::uint32_t CatalogFile::GetParentId(std::uint32_t id) {
  const auto thread = FindThreadRecord(id);
  if (!thread) throw FileNotFound();
  return thread->first.parentId;
}

CatalogEntry CatalogFile::GetFolderRecord(std::uint32_t id) {
  CatalogEntry entry = GetRecordById(id);
  if (!entry.record.isFolder()) throw FileCannotCreate();
  return entry;
}

// The volume's name is that of its root folder, and the thread alone has it, so the folder's
// record isn't read.
HFSPlusString CatalogFile::GetRootFolderName() {
  const auto thread = FindThreadRecord(NodeId::rootFolder);
  if (!thread || !thread->second) throw FileNotFound();
  return thread->first.name;
}

std::optional<std::uint32_t> CatalogFile::GetPrivateDataFolderId() {
  const auto folder = FindRecord({NodeId::rootFolder, HFSPlusString::MakePrivateDataFolderName()});
  if (folder && !folder->record.isFolder()) throw FileCorrupt();
  return folder ? std::optional(folder->id()) : std::nullopt;
}

CatalogEntry CatalogFile::ResolveHardLink(CatalogEntry entry) {
  if (!IsHardLinkRecord(entry.record)) return entry;
  const auto folder = GetPrivateDataFolderId();
  const auto name = HFSPlusString::MakeINodeName(entry.record.permissions.special.value());
  std::optional<CatalogEntry> file = folder ? FindRecord({*folder, name}) : std::nullopt;
  // This link itself should be counted, so a count of 0 can't be right, and DeleteFile would take
  // one from it.
  if (!file || file->record.isFolder() || file->record.permissions.special.value() == 0) throw FileCorrupt();
  return std::move(*file);
}

// Throws FileCorrupt for a hard link whose file is missing, since it has to resolve the link for
// the id.
LinkInfo CatalogFile::GetLinkInfo(const CatalogEntry& entry) {
  const std::uint32_t kind = entryKindOf(entry.record);
  const bool isHardLink = IsHardLinkRecord(entry.record);
  return {isHardLink, kind == EntryKind::file || kind == EntryKind::linkToFile,
          isHardLink ? ResolveHardLink(entry).id() : 0};
}

}  // namespace hfsplus
