// The catalog: each file and folder under its parent and name, and under its id a thread that leads there.
#pragma once

#include "fsdrivers/hfsplus/btree/special_file_with_btree.h"
#include "fsdrivers/hfsplus/names.h"

namespace hfsplus {

struct CatalogFileKey {
  std::uint32_t parentId = 0;
  HFSPlusString name = {};  // empty for a thread

  static CatalogFileKey read(Common::ByteView bytes);
  Bytes bytes() const;
};

/// A copy of what the catalog has of a file or a folder.
struct CatalogEntry {
  CatalogFileKey key;
  CatalogRecord record;

  std::uint32_t id() const { return record.id.value(); }
};

/// One of EntryKind. A mode that was never set is a plain file's or folder's.
std::uint32_t entryKindOf(const CatalogRecord& record);
/// A hard link to a folder, as Time Machine makes them. Only for a record that a folder of the user holds.
bool isLinkToFolder(const CatalogRecord& record);

/// What an entry is to those who link to it.
struct LinkInfo {
  bool isHardLink, isFileOrSymbolicLink;
  std::uint32_t fileId;  // of the file behind a hard link; 0 for other entries
};

class CatalogFile : public SpecialFileWithBTree {
 public:
  CatalogFile(HFSPlusDriver& driver, ForkData& forkData);

  // Of a record alone.

  /// The type in a file's mode, and one more for a symbolic link. 0 for a folder.
  static std::uint16_t GetItemKind(const CatalogRecord& record);
  static bool IsHardLinkRecord(const CatalogRecord& record);
  /// Sockets and pipes too.
  static bool IsDeviceRecord(const CatalogRecord& record);
  static bool HasItems(const CatalogRecord& record) { return record.isFolder() && record.valence.value() != 0; }

  std::optional<CatalogEntry> FindRecord(const CatalogFileKey& key);
  /// The next item of its folder.
  std::optional<CatalogEntry> findAfter(const CatalogFileKey& key);
  std::optional<CatalogEntry> FindFirstChild(std::uint32_t folderId) { return findAfter({folderId}); }
  /// The key of the item with that id, and whether it is a folder.
  std::optional<std::pair<CatalogFileKey, bool>> FindThreadRecord(std::uint32_t id);
  std::optional<CatalogEntry> FindRecordById(std::uint32_t id);
  // These throw FileNotFound.
  CatalogEntry GetRecord(const CatalogFileKey& key);
  CatalogEntry GetRecordById(std::uint32_t id);
  std::uint32_t GetParentId(std::uint32_t id);
  /// Throws FileCannotCreate for a file.
  CatalogEntry GetFolderRecord(std::uint32_t id);
  HFSPlusString GetRootFolderName();

  /// The folder of the files that have hard links. A volume gets it with its first one.
  std::optional<std::uint32_t> GetPrivateDataFolderId();
  /// Whether it is a name in the private folder. Only the links to what lies there are changed.
  bool isBehindLinks(const CatalogFileKey& key) { return key.parentId == GetPrivateDataFolderId(); }
  /// The file behind a hard link. Any other entry stays as it is.
  CatalogEntry ResolveHardLink(CatalogEntry entry);
  LinkInfo GetLinkInfo(const CatalogEntry& entry);

  // catalog_changes.cpp.

  // Inside an edit, which has made room for them.

  // These store the record under its key. FileCorrupt where there is none of its kind.
  void ReplaceFileRecord(const CatalogEntry& file);
  void ReplaceFolderRecord(const CatalogEntry& folder);
  void TouchFolder(std::uint32_t id);

  std::uint32_t AllocateCatalogNodeId();
  // With its thread, its folder's items and the volume's count. FileExists for a name that is taken.
  void InsertFileRecord(const CatalogEntry& file);
  void InsertFolderRecord(const CatalogEntry& folder);
  // The same for new ones.
  CatalogEntry CreateFileRecord(std::uint32_t id, const CatalogFileKey& key);
  CatalogEntry CreateFolderRecord(std::uint32_t id, const CatalogFileKey& key);
  /// Its data fork is to hold the target.
  CatalogEntry CreateSymlinkRecord(std::uint32_t id, const CatalogFileKey& key);
  /// Leads to the file with that number in the private folder.
  CatalogEntry CreateHardLinkRecord(std::uint32_t id, const CatalogFileKey& key, std::uint32_t number);

  // These take back what the insertion did, the first one all but the volume's count. Forks and attributes stay.
  void RemoveEntry(const CatalogEntry& entry);
  void DeleteFileEntry(const CatalogEntry& file);
  void DeleteFolderEntry(const CatalogEntry& folder);

  // Edits of their own: each is all or nothing, and a name that is taken is FileExists.

  CatalogEntry NewFile(const CatalogFileKey& key);
  CatalogEntry NewFolder(const CatalogFileKey& key);
  CatalogEntry NewSymlink(const CatalogFileKey& key);
  /// Answers the file behind it, which may have moved. FileCannotCreate unless the target is a file or symbolic link.
  CatalogEntry NewHardLink(const CatalogFileKey& key, const CatalogEntry& target);
  std::uint32_t CreatePrivateDataFolder();
  /// FileBadName for the same name in another case.
  void Rename(const CatalogEntry& entry, const CatalogFileKey& key);
  // A power cut finds the item under one of the names. FileBadName for an item of the other kind.
  void MoveFileEntry(const CatalogEntry& file, const CatalogFileKey& key);
  void MoveFolderEntry(const CatalogEntry& folder, const CatalogFileKey& key);
  /// With its forks and attributes, unless another hard link leads to them.
  void DeleteFile(const CatalogEntry& entry);
  /// Gives the file these blocks, frees its old ones, and removes the other entry. A power cut finds the file with the
  /// ones or the others. FileDiskFull where both need further extents.
  void ReplaceDataFork(CatalogEntry file, std::uint64_t size, const ExtentsDescriptorArray& extents,
                       const CatalogEntry* removed = nullptr);
  /// The same with the data of the other. Neither is a hard link.
  void ReplaceData(CatalogEntry file, CatalogEntry source);
  /// FileIsDirectory for a folder with items, and for what lies behind hard links, as in DeleteFile.
  void DeleteEmptyFolder(const CatalogEntry& entry);

 private:
  bool isValidKey(Common::ByteView key) const override;
  std::strong_ordering compare(Common::ByteView first, Common::ByteView second) const override;

  using CreateRecord = CatalogEntry (CatalogFile::*)(std::uint32_t id, const CatalogFileKey& key);

  /// Makes room first, or throws FileDiskFull.
  void editAdding(const std::function<void()>& change);
  void editRemoving(std::uint32_t id, const std::function<void(ExtentsDescriptorArray& freed)>& change);
  /// An item like this one comes into the folder, or with -1 leaves it.
  void countItem(std::uint32_t folderId, const CatalogRecord& item, int more);
  void insertEntry(const CatalogEntry& entry);
  /// With its folder's text encoding.
  CatalogEntry insertNew(std::uint32_t id, const CatalogFileKey& key, CatalogRecord record);
  CatalogEntry create(const CatalogFileKey& key, CreateRecord createRecord);
  void storeThread(const CatalogEntry& entry, bool isNew);
  void removeWithContents(const CatalogEntry& entry, ExtentsDescriptorArray& freed);
  void moveEntry(const CatalogEntry& entry, const CatalogFileKey& key, const std::function<void()>& inOldPlace);
  CatalogRecord MakeHardLinkRecord(std::uint32_t number);
  CatalogEntry putBehindLink(CatalogEntry file);
  void leaveChain(const CatalogEntry& link, CatalogEntry& file);

  bool isCaseSensitive_;
};

}  // namespace hfsplus
