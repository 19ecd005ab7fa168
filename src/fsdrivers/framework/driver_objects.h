// The files, directories and directory positions that a driver implements. Only the references see them.
//
// They are made and destroyed under the driver's lock, and before the driver goes. No destructor writes. What isn't
// overridden throws FileNotSupported. Times are milliseconds since 1970, UTC.
#pragma once

#include "fsdrivers/framework/driver.h"

/// One object for each open file, however often it is opened: the driver finds it again through a weak_ptr.
class FileSystemDriver::FileObject {
 public:
  virtual ~FileObject() = default;

  virtual std::uint64_t GetSize() = 0;
  /// The sectors that follow each other from there. FileEnd for an offset past the end, inside a sector or in a hole.
  virtual SectorRun MapOffset(std::uint64_t offset) = 0;
  // Both add to done as they go. The file's end cuts a read short, a full volume a write.
  virtual void Read(std::span<std::byte> buffer, std::uint64_t offset, std::size_t& done) = 0;
  virtual void Write(std::span<const std::byte> data, std::uint64_t offset, std::size_t& done) = 0;
  virtual void SetSize(std::uint64_t size) = 0;
  virtual void SetTimes(const FileTimes& times) = 0;
  /// Puts the file's own metadata into the cache. Runs when its last writer goes, and in the driver's Flush().
  virtual void Flush() = 0;

  /// An override passes on what it doesn't know.
  virtual void Control(ControlRequest& request);
  /// The parts that are no holes.
  virtual std::vector<FileRange> GetAllocationMap(std::uint64_t offset, std::uint64_t length);
  virtual std::unique_ptr<BackupObject> CreateBackupObject(std::uint32_t flags);
  virtual std::unique_ptr<RestoreObject> CreateRestoreObject(std::uint32_t flags);

 private:
  friend class FileReference;
  std::uint32_t references_ = 0, writers_ = 0, exclusive_ = 0;
};

/// Whoever keeps a DirectoryPtr to it, as its iterators and files may, keeps it in memory and from being removed.
/// A name is one component. One that isn't there is FileNotFound.
class FileSystemDriver::DirectoryObject : public std::enable_shared_from_this<DirectoryObject> {
 public:
  using Name = const Common::WString&;

  explicit DirectoryObject(std::uint64_t id) : id_(id) {}
  virtual ~DirectoryObject() = default;
  /// 0 for the root.
  std::uint64_t GetId() const { return id_; }

  virtual IteratorPtr FindByIdentifier(const the_identifier& identifier) = 0;
  virtual IteratorPtr FindByName(Name name) = 0;
  /// Null for an empty directory. "." and ".." are never listed.
  virtual IteratorPtr OpenFirstEntry() = 0;
  /// FileWrongKind, and nothing else, says that the entry is no directory.
  virtual std::uint64_t GetSubdirectoryId(Name name) = 0;

  virtual FilePtr OpenFileByIdentifier(const the_identifier& identifier) = 0;
  /// The iterator is one of this driver. FileWrongKind when it is another directory's.
  virtual FilePtr OpenFileAt(IteratorObject& entry) = 0;
  virtual FilePtr OpenFileByName(Name name) = 0;

  /// Opens the file as it is when it exists.
  virtual FilePtr CreateFile(Name name) = 0;
  virtual void RemoveFile(Name name) = 0;
  /// Only called for an empty directory that nobody holds.
  virtual void RemoveDirectory(Name name) = 0;
  virtual void CreateDirectory(Name name) = 0;
  /// Replaces nothing: FileExists. Never called to move a directory into itself.
  virtual void Rename(Name name, DirectoryObject& target, Name targetName) = 0;
  /// As ReplaceContentsRequest.
  virtual void ReplaceContents(Name name, Name source);
  virtual void CreateHardLink(Name name, DirectoryObject& source, Name sourceName);
  virtual void CreateSymbolicLink(Name name, const Common::WString& target);
  /// Kind is one of EntryKind.
  virtual void CreateSpecialFile(Name name, std::uint32_t kind, std::uint32_t mode, std::uint32_t major,
                                 std::uint32_t minor);

  virtual void SetEntrySecurity(Name name, std::span<const std::byte> descriptor);
  virtual void SetAttributes(Name name, std::uint32_t attributes);
  virtual void SetPosixMode(Name name, std::uint32_t mode);
  virtual void SetOwner(Name name, std::uint32_t uid, std::uint32_t gid);
  virtual void SetEntryTimes(Name name, const FileTimes& times);
  virtual void SetShortName(Name name, Name shortName);

  /// Without an entry, for the directory itself.
  virtual std::unique_ptr<BackupObject> CreateBackupObject(IteratorObject* entry, std::uint32_t flags);
  virtual std::unique_ptr<RestoreObject> CreateRestoreObject(std::uint32_t flags);

  /// Puts what the object keeps in memory into the cache: in the driver's Flush(), and before the object is destroyed.
  virtual void Flush() {}

 private:
  const std::uint64_t id_;
};

/// Stands on an entry of a directory.
class FileSystemDriver::IteratorObject {
 public:
  static constexpr std::uint32_t unknown = 0xFFFFFFFF;

  virtual ~IteratorObject() = default;
  /// False at the end. Nothing more is asked of it then.
  virtual bool Next() = 0;

  virtual the_identifier GetIdentifier() = 0;
  virtual Common::WString GetName() = 0;
  virtual std::uint64_t GetSize() = 0;
  virtual std::uint64_t GetAllocatedSize() = 0;
  /// One of EntryKind.
  virtual std::uint32_t GetType() = 0;
  virtual std::uint64_t GetModificationTime() = 0;
  virtual std::uint64_t GetChangeTime() { return 0; }
  virtual std::uint64_t GetCreationTime() = 0;
  virtual std::uint64_t GetAccessTime() = 0;
  virtual bool IsHidden() = 0;
  virtual std::uint64_t GetFileId() = 0;
  /// The first sector of its data; 0 when it has none.
  virtual std::uint64_t GetDataLocation() = 0;

  virtual std::uint32_t GetWindowsAttributes() { return unknown; }
  virtual std::uint32_t GetPosixMode() { return unknown; }
  virtual std::uint32_t GetLinkCount() { return 1; }
  virtual std::uint32_t GetUid() { return unknown; }
  virtual std::uint32_t GetGid() { return unknown; }
  virtual std::uint32_t GetDeviceMajor() { return 0; }
  virtual std::uint32_t GetDeviceMinor() { return 0; }

  // Empty when it has none
  virtual Common::WString GetShortName() { return {}; }
  virtual Common::WString GetLinkTarget() { return {}; }
  virtual std::vector<std::byte> GetSecurity() { return {}; }
  virtual std::vector<std::byte> GetReparseData() { return {}; }
};
