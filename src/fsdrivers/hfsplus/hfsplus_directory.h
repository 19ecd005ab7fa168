// An open folder. It decides what is allowed; the catalog does it.
#pragma once

#include "fsdrivers/hfsplus/hfsplus_directory_content.h"
#include "fsdrivers/hfsplus/hfsplus_driver.h"

namespace hfsplus {

class HFSPlusDirectoryObject final : public FileSystemDriver::DirectoryObject {
 public:
  using FilePtr = FileSystemDriver::FilePtr;
  using IteratorPtr = FileSystemDriver::IteratorPtr;
  using IteratorObject = FileSystemDriver::IteratorObject;

  HFSPlusDirectoryObject(HFSPlusDriver& driver, std::uint64_t id);

  IteratorPtr FindByIdentifier(const the_identifier& identifier) override;
  IteratorPtr FindByName(Name name) override;
  IteratorPtr OpenFirstEntry() override;
  std::uint64_t GetSubdirectoryId(Name name) override;
  FilePtr OpenFileByIdentifier(const the_identifier& identifier) override { return openFile(find(identifier)); }
  FilePtr OpenFileAt(IteratorObject& entry) override { return openFile(find(entry)); }
  FilePtr OpenFileByName(Name name) override { return openFile(find(name)); }

  FilePtr CreateFile(Name name) override;
  void CreateDirectory(Name name) override;
  void CreateSymbolicLink(Name name, const Common::WString& target) override;
  void CreateHardLink(Name name, DirectoryObject& source, Name sourceName) override;
  void Rename(Name name, DirectoryObject& target, Name targetName) override;
  void ReplaceContents(Name name, Name source) override;
  void RemoveFile(Name name) override;
  void RemoveDirectory(Name name) override;

  // Of a hard link they change its file.
  void SetEntrySecurity(Name name, std::span<const std::byte> permissions) override;
  void SetPosixMode(Name name, std::uint32_t mode) override;
  void SetOwner(Name name, std::uint32_t uid, std::uint32_t gid) override;
  void SetEntryTimes(Name name, const FileTimes& times) override;

  std::unique_ptr<FileSystemDriver::BackupObject> CreateBackupObject(IteratorObject* entry,
                                                                     std::uint32_t flags) override;

 private:
  CatalogFile& catalog() { return driver_.GetCatalogFile(); }
  HFSPlusDirectoryContent content() { return {catalog(), folderId_}; }
  CatalogEntry find(Name name);
  CatalogEntry find(const the_identifier& identifier);
  CatalogEntry find(IteratorObject& entry);
  FilePtr openFile(const CatalogEntry& entry);

  /// Whether the name is the volume's own, or the folder is.
  bool isReserved(const HFSPlusString& name);
  void checkTakesChanges();
  /// Throws the refusal for a name that no entry may get.
  template <class Refusal>
  CatalogFileKey keyForNew(Name name);
  /// Throws the refusal for an entry that is the volume's own.
  template <class Refusal>
  CatalogEntry findToChange(Name name);
  CatalogEntry findToRemove(Name name);
  /// Whether it is a file that nobody has open, or that keeps another hard link.
  bool CanDelete(const CatalogEntry& entry);
  /// The first changes a file, through its object, the second the record of a folder.
  template <class... Values>
  void changeEntry(Name name, void (HFSPlusFileObject::*changeFile)(Values...),
                   void (*changeFolder)(CatalogRecord&, Values...), std::type_identity_t<Values>... values);

  HFSPlusDriver& driver_;
  const std::uint32_t folderId_;
  bool isPrivateFolder_ = false;
};

}  // namespace hfsplus
