// The base of every file-system driver: one object for each volume that is open.
//
// A driver derives from FileSystemDriverWindows or FileSystemDriverPosix, and its files, directories and iterators from
// the classes of driver_objects.h. It can count on this:
//  - One thread at a time is inside it, so it needs no locks. It throws the errors of errors.h.
//  - No transfer leaves the volume, and a failed one is thrown.
//  - The first change marks the volume for a check. Flush() takes the mark off, unless something went wrong.
// In return it writes nothing while it is only looked at, and never from a destructor, where a failure would be lost.
#pragma once

#include <list>
#include <map>
#include <optional>
#include <span>
#include <vector>

#include "common/threads.h"
#include "fsdrivers/framework/block_ref.h"
#include "fsdrivers/framework/errors.h"
#include "fsdrivers/framework/mount_handler.h"
#include "fsdrivers/framework/volume_device.h"

struct BackupRequest;
struct RestoreRequest;

/// What a probe is given.
struct VolumeSource {
  Fdisk::SimpleDisk& device;  // outlives the driver. It reports what it can't read: no zeros in its place.
  std::uint64_t firstSector;
  std::uint64_t length;
  std::uint32_t cacheKey = 0;                  // drivers with the same key share one budget of memory
  std::span<const std::byte> bootSector = {};  // the first sector, if it was read already; gone after the probe
  /// Of an image that holds only some files: a bit for each cluster, record or inode. Outlives the driver.
  const std::uint8_t* imageBitmap = nullptr;
  std::uint64_t imageBitmapSize = 0;
};

/// Sectors, counted from the volume's start.
struct SectorRun {
  std::uint64_t first = 0;
  std::uint64_t count = 0;
};

/// In bytes.
struct VolumeSizes {
  std::uint64_t total = 0;
  std::uint64_t free = 0;
};

class FileSystemDriver : public FileSystemMountHandler {
 public:
  class FileObject;
  class DirectoryObject;
  class IteratorObject;
  class BackupObject;
  class RestoreObject;
  class FileSystemCache;
  class FileReference;
  class IteratorReference;
  enum class BackupRecordKind : std::uint32_t;
  struct BackupFlags;
  struct RestoreFlags;
  using FilePtr = std::shared_ptr<FileObject>;
  using DirectoryPtr = std::shared_ptr<DirectoryObject>;
  using IteratorPtr = std::unique_ptr<IteratorObject>;

  ~FileSystemDriver() override;

  // ---- What each driver supplies

  virtual const char* GetFileSystemName() const = 0;
  virtual VolumeSizes GetSizes() = 0;
  virtual Common::WString GetLabel() = 0;
  /// 0 is the root. Everybody but a driver's constructor asks GetDirectoryObject, which keeps one object for each id.
  virtual DirectoryPtr OpenDirectoryById(std::uint64_t id) = 0;
  virtual int CompareIdentifiers(const the_identifier& first, const the_identifier& second) const = 0;
  /// Makes names equal that the file system takes for the same. The length stays.
  virtual void FoldName(Common::WString& /*name*/) const {}
  /// An override passes on what it doesn't know.
  virtual void Control(ControlRequest& request);
  virtual bool SupportsBackup() const { return false; }
  virtual bool SupportsRestore() const { return false; }
  virtual std::uint32_t GetBlockTailSize() const { return 0; }

  // ---- Sectors. A "block" is a sector of the device, counted from the volume's start.

  std::uint32_t GetBlockSize() const { return volume_.sectorSize(); }
  std::uint64_t GetBlockCount() const { return volume_.lastSector() + 1; }
  /// Throws FileNotSupported unless the bytes are whole sectors.
  std::uint64_t BytesToBlocks(std::uint64_t bytes) const;

  /// For the file system's own structures. A run of another shape that somebody holds there is FileCorrupt.
  BlockRef GetBlocks(std::uint64_t first, std::uint32_t count);
  /// The same for sectors that were just allocated: zeros, not read, and noted as changed.
  BlockRef NewBlocks(std::uint64_t first, std::uint32_t count, WritePhase phase = WritePhase::data);

  // For the contents of files: pass each extent whole. Small transfers go through the cache, large ones past it, and
  // all agree with what GetBlocks shows. Positions are bytes from the volume's start; nothing needs to be aligned.
  void ReadBytes(std::uint64_t position, std::span<std::byte> buffer);
  /// The zeros follow the data. Filling up a new cluster with them saves reading it, and joins its write to the next.
  void WriteBytes(std::uint64_t position, std::span<const std::byte> data, std::uint64_t zeros = 0);
  void ReadBlocks(void* buffer, std::uint64_t first, std::uint64_t count);
  void WriteBlocks(const void* buffer, std::uint64_t first, std::uint64_t count);
  /// As ReadBlocks, but never adds to the cache.
  void ReadDirect(void* buffer, std::uint64_t first, std::uint64_t count);

  /// Forgets sectors that were freed, changed or not. Runs that are held stay.
  void DiscardBlock(std::uint64_t first, std::uint64_t count = 1);
  /// Moves a held run to other sectors, as changed.
  void RelocateBlock(const BlockRef& run, std::uint64_t newFirst, WritePhase phase = WritePhase::data);

  // ---- Changes

  /// Throws FileWriteProtected unless the volume takes changes, and marks it for a check. Every write does that itself;
  /// call it before you change what the driver keeps in memory.
  void PrepareBlockWrite();
  bool IsReadOnly() const { return refusal_.failed(); }
  /// Whether the running system may change a volume that this driver only reads. It may take long to find out.
  virtual bool CanSystemChange() { return false; }

  /// Space that is no longer used, in the driver's own units. FreeNow() gets it once nothing on the disk points to it:
  /// new data must not land in a file that a power cut would bring back.
  void FreeLater(std::uint64_t first, std::uint64_t count);
  /// So many units wait for that. They count as free.
  std::uint64_t GetWaitingSpace() const { return waitingUnits_; }
  /// For an allocator that finds nothing: writes back, and frees what waits. False when nothing did.
  bool ReclaimFreedSpace();

  /// Open files and directories, FlushMetadata(), the cache, freed space; then the mark comes off.
  void Flush() final;
  /// All changed runs, phase by phase, and a sync. What can't be written stays changed, and is thrown.
  void WriteBackDirtyBlocks();
  /// Rises with each of these that has succeeded.
  std::uint64_t GetWriteBackCount() const { return writeBacks_; }
  /// The same for the runs that meet the areas. Empties the list.
  void WriteBackAreas(std::vector<SectorRun>& areas);

  // ---- Directories and paths. Paths begin with "/".

  DirectoryPtr GetDirectoryObject(std::uint64_t id);
  DirectoryPtr WalkPath(Common::WStringView path);
  void RenamePath(Common::WStringView from, Common::WStringView to);
  void LinkPath(Common::WStringView link, Common::WStringView existing);
  void SymlinkPath(Common::WStringView path, const Common::WString& target);
  void RemoveFilePath(Common::WStringView path);
  void RemoveDirectoryPath(Common::WStringView path);
  /// After a change that may give a known path another meaning.
  void ForgetPaths() { paths_.clear(); }

  // ---- For the references

  /// Runs one operation: under the driver's lock, with what it throws as the answer.
  template <class Work>
  [[nodiscard]] Common::Error Run(Work&& work) {
    const Common::ScopedLock lock(operationLock_);
    if (isRetired_) return FileNotReady();
    const std::uint64_t changesBefore = changes_;
    return FinishOperation(NewHandlerGuard::run(work), changesBefore);
  }
  /// Lets go of an object of the driver under its lock, also after it has retired.
  template <class Pointer>
  void Drop(Pointer& object) {
    const Common::ScopedLock lock(operationLock_);
    object = nullptr;
  }
  /// Throws FileWrongKind when the file is open in a way that excludes this one.
  std::unique_ptr<rio_file> NewFileReference(FilePtr file, bool writable, bool shared);
  i_dir::Iter NewIteratorReference(IteratorPtr entry);
  /// Without an entry, the directory itself. Both take the lock only for each piece, and throw.
  void BackupEntry(const DirectoryPtr& directory, IteratorObject* entry, const BackupRequest& request);
  void RestoreEntry(const DirectoryPtr& directory, const Common::WString& name, const RestoreRequest& request);

 protected:
  explicit FileSystemDriver(const VolumeSource& source);

  /// The body of each driver's Probe.
  template <class Driver>
  static DriverPtr TryMount(const VolumeSource& source, Common::Error& why) {
    DriverPtr driver;
    why = NewHandlerGuard::run([&] {
      try {
        driver = new Driver(source);
      } catch (const MissingSignature&) {
      }
    });
    return driver;
  }

  /// Every change ends in this error from now on.
  void RefuseChanges(ReadOnlyReason reason);
  /// Before the first change, and again after each Flush(): throws readOnlyError() for what takes long to find out.
  virtual void CheckWritable() {}
  /// Stores the mark that makes the volume's system check it, also if it is there already, and answers whether it was.
  /// It changes cached runs as everything does; they are written and synced before anything else is.
  virtual bool SetCheckMark(bool marked) = 0;
  /// Puts what the driver keeps in memory into the cache. ReclaimFreedSpace() calls it in the middle of an operation.
  virtual void FlushMetadata() {}
  /// See FreeLater().
  virtual void FreeNow(std::uint64_t /*first*/, std::uint64_t /*count*/) {}
  /// Takes changed runs from the cache to the device. An override adds copies.
  virtual void WriteBack(std::uint64_t first, std::span<const std::byte> sectors);

  /// The volume as it lies on the disk, past the cache: what an overlay is built on.
  Fdisk::SimpleDisk& GetBaseDevice() { return volume_; }
  /// All reads go through the overlay, whose sector 0 is the volume's, until the first change commits it. No run may be
  /// held: the cache is emptied.
  void SetDeviceOverlay(std::unique_ptr<Fdisk::SimpleDisk> overlay, std::function<Common::Error()> commit);
  virtual void CommitDeviceOverlay();

 private:
  friend class BlockRef;
  enum class WriteState { untouched, marking, markUnwritten, changing };

  Common::Error Retire() final;
  Common::Error TryFlush() final;
  Common::Error FinishOperation(Common::Error error, std::uint64_t changesBefore);
  void CheckRange(std::uint64_t first, std::uint64_t count) const;
  void ReadDevice(void* buffer, std::uint64_t first, std::uint64_t count);
  void WriteDevice(const void* buffer, std::uint64_t first, std::uint64_t count);
  void MarkForCheck();
  void WriteBackMark();
  void TakeMarkOff();
  void WriteRuns(const std::vector<CachedRun*>& runs);
  void WritePhases(std::vector<CachedRun*> runs);
  void Sync();
  void WriteBackAll();
  void MakeRoom();
  void PrepareMove(Common::WStringView to);
  void PrepareRemoval();
  void TrimDirectories();
  void DestroyDirectories();

  Common::CriticalSection operationLock_;
  bool isRetired_ = false;
  VolumeDevice volume_;
  std::unique_ptr<Fdisk::SimpleDisk> overlay_;
  std::function<Common::Error()> commitOverlay_;
  std::unique_ptr<FileSystemCache> cache_;

  Common::Error refusal_;
  WriteState writeState_ = WriteState::untouched;
  bool keepsMark_ = false;  // it was there before, or a change was left half done
  bool needsSync_ = false, isWritingBack_ = false;
  std::uint64_t changes_ = 0, writeBacks_ = 0;
  Common::Error unreported_;  // of closing a file: the next Flush() throws it
  Common::Error lostWrites_;  // of a sync: every Flush() throws it
  std::vector<SectorRun> waitingSpace_;
  std::uint64_t waitingUnits_ = 0;
  Common::WString vacatedPath_;  // by a move that isn't on the disk yet

  std::vector<FileObject*> writtenFiles_;
  std::list<DirectoryPtr> directories_;                          // the one used last in front
  std::map<Common::WString, std::uint64_t, std::less<>> paths_;  // folded, without the first "/"
};

/// Presents its volume as drive "C:".
class FileSystemDriverWindows : public FileSystemDriver {
 public:
  class DirReference;
  class RootSelfIterator;
  std::unique_ptr<rio_dir> OpenRootDirectory() final;
  std::unique_ptr<rio_dir> OpenDirectory(const char16_t* path) final;

 protected:
  using FileSystemDriver::FileSystemDriver;
};

/// Presents its volume as "/".
class FileSystemDriverPosix : public FileSystemDriver {
 public:
  class DirReference;
  class RootSelfIterator;
  std::unique_ptr<rio_dir> OpenRootDirectory() final;
  std::unique_ptr<rio_dir> OpenDirectory(const char16_t* path) final;
  /// By their names.
  int CompareIdentifiers(const the_identifier& first, const the_identifier& second) const override;

 protected:
  using FileSystemDriver::FileSystemDriver;
};
