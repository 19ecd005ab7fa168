// An open directory of an ext volume: what is done with files by their names. Its id is its inode's index.
#pragma once

#include "fsdrivers/ext/directory_entries.h"

namespace extfs {

// Unlike an ExtfsFile, which OpenFileObject() shares for each inode, a new one of these is made by
// every OpenDirectoryById(), so two may stand for the same directory at once. What both must agree
// on belongs in the driver or its inodes, not in a member here.
class ExtfsDirectory final : public FileSystemDriver::DirectoryObject {
 public:
  using FilePtr = FileSystemDriver::FilePtr;
  using IteratorPtr = FileSystemDriver::IteratorPtr;
  using IteratorObject = FileSystemDriver::IteratorObject;

  ExtfsDirectory(ExtfsDriver& driver, std::uint64_t id);

  IteratorPtr FindByIdentifier(const the_identifier& identifier) override;
  IteratorPtr FindByName(Name name) override;
  IteratorPtr OpenFirstEntry() override;
  std::uint64_t GetSubdirectoryId(Name name) override;

  FilePtr OpenFileByIdentifier(const the_identifier& identifier) override;
  FilePtr OpenFileAt(IteratorObject& entry) override;
  FilePtr OpenFileByName(Name name) override;

  FilePtr CreateFile(Name name) override;
  // The flag is all that tells the two removals apart, so a change in RemoveEntry() reaches files
  // and directories alike.
  void RemoveFile(Name name) override { RemoveEntry(name, false); }
  void RemoveDirectory(Name name) override { RemoveEntry(name, true); }
  void CreateDirectory(Name name) override;
  void Rename(Name name, DirectoryObject& target, Name targetName) override;
  void ReplaceContents(Name name, Name source) override;
  void CreateHardLink(Name name, DirectoryObject& source, Name sourceName) override;
  void CreateSymbolicLink(Name name, const Common::WString& target) override;
  void CreateSpecialFile(Name name, std::uint32_t kind, std::uint32_t mode, std::uint32_t major,
                         std::uint32_t minor) override;

  void SetPosixMode(Name name, std::uint32_t mode) override;
  void SetOwner(Name name, std::uint32_t uid, std::uint32_t gid) override;
  void SetEntryTimes(Name name, const FileTimes& times) override;

  std::unique_ptr<FileSystemDriver::BackupObject> CreateBackupObject(IteratorObject* entry,
                                                                     std::uint32_t flags) override;

 private:
  /// Throws FileNotFound.
  Entry Find(Name name) const;
  // Has an empty optional for an entry that isn't there, so the result must be tested before use.
  std::optional<Entry> Lookup(const the_identifier& identifier) const;
  /// Where an iterator stands, if that is still there. Throws FileWrongKind.
  Entry EntryOf(IteratorObject& iterator) const;
  std::uint32_t KindOf(const Entry& entry) const;
  FilePtr OpenFile(const Entry& entry) const;
  // Both texts are views that own nothing: what they point to must stay alive until the call
  // returns.
  InodePtr CreateObject(std::string_view name, NewInode wanted, std::string_view linkTarget = {});
  void RemoveEntry(Name name, bool isDirectory);

  // A reference, not a share in ownership: the driver must outlive its directories.
  ExtfsDriver& driver_;
  DirectoryEntries entries_;
};

}  // namespace extfs
