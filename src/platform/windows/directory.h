// The directories of the whole program, whatever holds them: the running system, a volume on a disk, memory.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

#include "common/file_object.h"
#include "platform/windows/directory_entry.h"

class rio_dir;

/// A directory's error is the outcome of its last operation: each one that can fail clears it first. What an operation
/// returns is null when it failed. Names are relative paths; a leading separator begins at the volume's root.
class i_dir : public virtual file_object {
 public:
  class iterator;
  using Iter = std::unique_ptr<iterator>;
  using Dir = std::unique_ptr<rio_dir>;
  using In = std::unique_ptr<ri_file>;

  virtual In openReadById(const file_identifier* id, bool shared = false) = 0;
  virtual In openReadAt(iterator* entry, bool shared = false) = 0;
  virtual In openRead(const char16_t* name, bool shared = false) = 0;
  virtual Dir openDirById(const file_identifier* id) = 0;
  virtual Dir openDirAt(iterator* entry) = 0;
  virtual Dir openDir(const char16_t* name) = 0;
  /// Opens the directory that holds the path's last component and moves the pointer there, within the caller's text.
  virtual Dir openParentDir(const char16_t*& path) = 0;
  virtual Dir openSelf();
  virtual Dir openTempDir();

  virtual Iter findById(const file_identifier* id) = 0;
  virtual Iter findByName(const char16_t* name) = 0;
  /// Stands on the first entry. An empty directory gives an iterator with the error 0x40002.
  virtual Iter list() = 0;
  /// This directory's own entry.
  virtual Iter selfEntry() = 0;

  /// Ends with a separator. Lives as long as the directory.
  virtual const char16_t* path() = 0;
  enum Relation : int { same = 0, otherIsBelow = 1, unrelated = 2 };
  virtual int relation(i_dir* other) = 0;
  virtual int compareIds(const file_identifier* first, const file_identifier* second) = 0;

  virtual std::uint32_t driveType();
  /// Of the volume, in bytes. Available is what remains for this user.
  virtual void sizes(std::uint64_t& total, std::uint64_t& free, std::uint64_t& available) = 0;
  /// The volume's label; the capacity counts the final NUL. With capacity 0 it only tells whether there is a volume.
  virtual void label(char16_t* buffer, std::size_t capacity);
  virtual bool isSeparator(char16_t unit) const;
  virtual char16_t separator() const;

 protected:
  /// Replaces what was recorded with 0x4000E.
  std::nullptr_t failNotSupported();
};

/// Stands on an entry of a directory. Its first error stops it; the end of a listing is the error 0x40002. Texts live
/// until next().
class i_dir::iterator : public virtual file_object {
 public:
  virtual void next() = 0;
  virtual std::unique_ptr<the_identifier> identifier() = 0;
  virtual const char16_t* name() = 0;
  virtual const char16_t* shortName() { return nullptr; }
  virtual const char16_t* displayName() { return name(); }
  virtual std::uint64_t size() { return 0; }
  virtual std::uint64_t allocatedSize() { return size(); }
  /// One of EntryKind.
  virtual std::uint32_t type() { return EntryKind::file; }

  // Milliseconds since 1970, UTC; 0 when not known
  virtual std::uint64_t modificationTime() { return 0; }
  virtual std::uint64_t changeTime() { return 0; }
  virtual std::uint64_t creationTime() { return 0; }
  virtual std::uint64_t accessTime() { return 0; }

  /// FileAttribute bits; all ones when not known, as with the permission bits and owners below.
  virtual std::uint32_t attributes() { return FileAttribute::unknown; }
  virtual std::uint32_t mode() { return 0xFFFFFFFF; }
  virtual bool isHidden() { return false; }
  virtual std::uint32_t uid() { return 0xFFFFFFFF; }
  virtual std::uint32_t gid() { return 0xFFFFFFFF; }
  virtual const char16_t* ownerName() { return nullptr; }
  virtual std::uint32_t linkCount() { return 1; }
  virtual std::uint32_t deviceMajor() { return 0; }
  virtual std::uint32_t deviceMinor() { return 0; }
  /// 1 local, 2 on the network.
  virtual std::uint32_t locationKind() { return 1; }
  virtual std::uint64_t fileId() { return 0; }
  virtual const char16_t* linkTarget() { return nullptr; }
};

/// An entry as a file-level backup describes it.
class BackupFileInfo : public i_dir::iterator {
 public:
  virtual std::uint64_t cookie() { return 0; }
  virtual const char16_t* fullPath() { return nullptr; }
};

class si_dir : public i_dir {};
class ri_dir : public si_dir {};

/// The changing side. What a directory doesn't support replaces its error with 0x4000E, which is also the default here.
class o_dir : public virtual file_object {
 public:
  using Out = std::unique_ptr<o_file>;

  /// Opens an existing file.
  virtual Out openWrite(const char16_t* name, bool shared = false) = 0;
  virtual void removeFile(const char16_t* name) = 0;
  virtual void rename(const char16_t* from, const char16_t* to) = 0;
  virtual void makeDir(const char16_t* name) = 0;
  virtual void removeDir(const char16_t* name) = 0;

  virtual void createHardLink(const char16_t* name, const char16_t* existing);
  virtual void createLink(const char16_t* name, const char16_t* target);
  virtual void setSecurity(const char16_t* name, std::span<const std::byte> descriptor);
  virtual void setAttributes(const char16_t* name, std::uint32_t attributes);
  virtual void setMode(const char16_t* name, std::uint32_t mode);
  virtual void setOwner(const char16_t* name, std::uint32_t uid, std::uint32_t gid);
  /// Kind is one of EntryKind.
  virtual void makeNode(const char16_t* name, std::uint32_t kind, std::uint32_t mode, std::uint32_t major,
                        std::uint32_t minor);

  void control(ControlRequest& request) override;
};

class ro_dir : public o_dir {};

/// Every directory of the program is one; those that can only be read record 0x4000E on writes.
class rio_dir : public ri_dir, public ro_dir {
 public:
  using Both = std::unique_ptr<rio_file>;

  virtual Both openReadWriteById(const file_identifier* id, bool shared = false);
  virtual Both openReadWriteAt(iterator* entry, bool shared = false);
  /// Opens an existing file.
  virtual Both openReadWrite(const char16_t* name, bool shared = false);
  /// Makes the file, or empties the one that is there.
  virtual Both create(const char16_t* name, bool shared = false);

  // By default these are the operations above.
  virtual Out openWriteById(const file_identifier* id, bool shared = false);
  virtual Out openWriteAt(iterator* entry, bool shared = false);
  Out openWrite(const char16_t* name, bool shared = false) override;

  // For callers that are only to write
  Out createForWrite(const char16_t* name, bool shared = false) { return create(name, shared); }
  std::unique_ptr<o_dir> openDirForWrite(const char16_t* name) { return openDir(name); }
  std::unique_ptr<o_dir> openParentDirForWrite(const char16_t*& path) { return openParentDir(path); }
};

/// Files whose transfers pass no cache.
class nocache_dir : public virtual file_object {
 public:
  enum Disposition : int { createOrTruncate = 0, openExisting = 1, openOrCreate = 2 };
  virtual std::unique_ptr<rio_file> openUnbuffered(const char16_t* name, int disposition, bool shared = false) = 0;
  /// What places, lengths and memory of such transfers must be multiples of.
  virtual std::uint32_t alignment() = 0;
};

/// Asks for a user and password where a network path refuses access. There are no network paths here, so the callback
/// is kept and never called. Answers the one before.
using CredentialsCallback = bool (*)(file_object& path, const char16_t* user);
CredentialsCallback setNetworkCredentialsCallback(CredentialsCallback callback, bool processWide);
