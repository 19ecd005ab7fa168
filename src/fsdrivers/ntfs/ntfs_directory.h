// A directory of an NTFS volume. Every name stands in its index and in its file's record; both change together here.
#pragma once

#include "fsdrivers/framework/driver_objects.h"
#include "fsdrivers/ntfs/file_object.h"

namespace ntfs {

inline Common::WString nameOf(const the_identifier& identifier) { return identifier.name() ? identifier.name() : u""; }

class NTFSDirectory final : public FileSystemDriver::DirectoryObject, public NTFSFileObject {
 public:
  using FilePtr = FileSystemDriver::FilePtr;
  using IteratorPtr = FileSystemDriver::IteratorPtr;
  using IteratorObject = FileSystemDriver::IteratorObject;

  NTFSDirectory(FileRecordRef record, std::uint64_t id) : DirectoryObject(id), NTFSFileObject(std::move(record)) {}

  IteratorPtr FindByIdentifier(const the_identifier& identifier) override { return FindByName(nameOf(identifier)); }
  IteratorPtr FindByName(Name name) override;
  IteratorPtr OpenFirstEntry() override;
  std::uint64_t GetSubdirectoryId(Name name) override;

  FilePtr OpenFileByIdentifier(const the_identifier& identifier) override { return OpenFileByName(nameOf(identifier)); }
  FilePtr OpenFileAt(IteratorObject& entry) override;
  FilePtr OpenFileByName(Name name) override { return OpenEntryFile(LookupName(name)); }

  FilePtr CreateFile(Name name) override;
  void RemoveFile(Name name) override;
  void RemoveDirectory(Name name) override;
  void CreateDirectory(Name name) override;
  void Rename(Name name, DirectoryObject& target, Name targetName) override;
  void CreateHardLink(Name name, DirectoryObject& source, Name sourceName) override;
  /// Makes a junction.
  void CreateSymbolicLink(Name name, const Common::WString& target) override;

  void SetEntrySecurity(Name name, std::span<const std::byte> descriptor) override;
  void SetAttributes(Name name, std::uint32_t attributes) override;
  void SetShortName(Name name, Name shortName) override;

  std::unique_ptr<FileSystemDriver::BackupObject> CreateBackupObject(IteratorObject* entry,
                                                                     std::uint32_t flags) override;
  std::unique_ptr<FileSystemDriver::RestoreObject> CreateRestoreObject(std::uint32_t flags) override;

  void Flush() override;

  Index& index();
  /// Throws FileNotFound.
  IndexEntry LookupName(Name name);
  FilePtr OpenEntryFile(const IndexEntry& entry) const;
  /// Whether it is one of the files that make up the volume itself.
  static bool IsSystemEntry(const IndexEntry& entry);

  // These change the index alone. A key is a $FILE_NAME value.
  /// Throws FileExists.
  void AddEntry(FileReference file, ByteSpan key) { index().Insert({file, key}); }
  void RemoveEntry(ByteSpan key) { index().Erase({joined({LookupName(nameOf(key)).key()})}); }
  void UpdateEntry(FileReference file, ByteSpan key) { index().Replace({file, key}); }
  /// From the index and from its file, which goes with its last name.
  void RemoveName(const IndexEntry& entry);

  /// All names but those of POSIX count as one.
  static std::uint32_t CountLinks(BaseFileRecord& file);
  /// Of this directory. Here they count as one for each directory that holds some.
  std::uint32_t CountNames() const;
  // Empty without a reparse point
  Bytes GetEntryReparseData(const IndexEntry& entry);
  /// Throws FileWrongKind for one that is no link.
  Common::WString ReadReparseTarget(const IndexEntry& entry);
  /// 0 without data in clusters.
  std::uint64_t GetFirstDataBlock(const IndexEntry& entry);
  // Empty when the file has none, or is damaged
  Common::WString GetShortNameOf(const IndexEntry& entry);
  std::vector<std::byte> GetEntrySecurity(const IndexEntry& entry);

 private:
  std::optional<IndexEntry> find(Name name);
  /// As LookupName, for an entry that is to change.
  IndexEntry lookupOwn(Name name);
  IndexEntry lookupToDescribe(Name name);
  bool isOpenableFile(const IndexEntry& entry) const;
  NTFSFileObject fileOf(const IndexEntry& entry) const;
  Bytes newKey(const IndexEntry& model, Name name, FileName::Space space) const;
  void AddName(BaseFileRecord& file, ByteSpan key);

  std::shared_ptr<Index> index_;
};

}  // namespace ntfs
