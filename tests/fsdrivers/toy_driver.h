// The least that a driver can be, so that tests reach the framework itself.
#pragma once

#include "fsdrivers/framework/backup_object.h"
#include "fsdrivers/framework/driver_objects.h"

/// Its mark is the first byte of the volume. Every name that begins with "d" is a directory, every other one a file.
class ToyDriver final : public FileSystemDriverPosix {
 public:
  struct Record {
    BackupRecordKind kind;
    std::string bytes;
    bool operator==(const Record&) const = default;
  };

  explicit ToyDriver(const VolumeSource& source) : FileSystemDriverPosix(source) {}
  using FileSystemDriver::SetDeviceOverlay;

  const char* GetFileSystemName() const override { return "Toy"; }
  VolumeSizes GetSizes() override { return {}; }
  Common::WString GetLabel() override { return {}; }
  bool SupportsBackup() const override { return true; }
  bool SupportsRestore() const override { return true; }
  // Takes any id and makes a new object each time, so liveDirectories shows how many are held at
  // once.
  DirectoryPtr OpenDirectoryById(std::uint64_t id) override { return std::make_shared<Directory>(*this, id); }

  std::vector<Record> records;  // what the root backs up, and what a restore adds to
  // Filled by note, as in "rm a;mv b;". A rename leaves only its old name.
  std::string calls;
  // Only the first argument of each FreeNow is kept.
  std::vector<std::uint64_t> freed;
  int liveDirectories = 0, lookups = 0;

 private:
  bool SetCheckMark(bool marked) override {
    // The old mark is the result, so it has to be loaded before the store.
    const BlockRef first = GetBlocks(0, 1);
    const bool was = first.load<bool>(0);
    first.store(0, marked, WritePhase::records);
    return was;
  }
  void FreeNow(std::uint64_t first, std::uint64_t) override { freed.push_back(first); }

  // kind belongs to the next record, and left holds those not read yet. left looks into the
  // driver's own records, so none may be added while a backup is open.
  struct Backup : BackupObject {
    explicit Backup(std::span<const Record> all) : left(all) {
      bufferSize = 4;
      bufferAlignment = 4096;
      if (!left.empty()) kind = left[0].kind;
    }
    // Needs a record in left, so a caller has to stop once kind is EndOfRecords.
    std::uint64_t ReadRecord(std::span<std::byte> buffer) override {
      const std::string& bytes = left[0].bytes;
      if (reinterpret_cast<std::uintptr_t>(buffer.data()) % bufferAlignment) throw FileCorrupt();
      // A buffer that is too small takes nothing: the call returns 0, raises bufferSize and keeps
      // the record. With the 4 bytes set at first, a record of 6 gives 0 and a bufferSize of 6; a
      // second call with 6 bytes returns 6.
      if (bytes.size() > buffer.size()) return bufferSize = bytes.size(), 0;
      std::ranges::copy(std::as_bytes(std::span(bytes)), buffer.begin());
      left = left.subspan(1);
      kind = left.empty() ? BackupRecordKind::EndOfRecords : left[0].kind;
      return bytes.size();
    }
    std::span<const Record> left;
  };

  struct Restore : RestoreObject {
    explicit Restore(ToyDriver& owner) : driver(owner) {}
    // Takes each piece whole as a record of its own, so a record that arrives in two pieces
    // becomes two.
    std::uint64_t Write(BackupRecordKind kind, std::span<const std::byte> piece) override {
      driver.records.push_back({kind, {reinterpret_cast<const char*>(piece.data()), piece.size()}});
      return piece.size();
    }
    ToyDriver& driver;
  };

  struct Directory : DirectoryObject {
    Directory(ToyDriver& owner, std::uint64_t id) : DirectoryObject(id), driver(owner) { ++driver.liveDirectories; }
    ~Directory() override { --driver.liveDirectories; }

    // Nothing is stored: the id follows from the parent's id and the name, so a path keeps its id
    // throughout a run. lookups rises before the throw and so counts the failed ones too.
    std::uint64_t GetSubdirectoryId(Name name) override {
      ++driver.lookups;
      if (!name.starts_with(u'd')) throw FileWrongKind();
      return GetId() * 31 + std::hash<Common::WString>()(name);
    }
    IteratorPtr OpenFirstEntry() override { return nullptr; }
    IteratorPtr FindByIdentifier(const the_identifier&) override { throw FileNotFound(); }
    // This throws a standard exception, its neighbours a driver's error and OpenFileByName a
    // record made from a code, so a test picks the kind by the call it makes.
    IteratorPtr FindByName(Name) override { throw std::bad_alloc(); }
    FilePtr OpenFileByIdentifier(const the_identifier&) override { throw FileNotFound(); }
    FilePtr OpenFileAt(IteratorObject&) override { throw FileNotFound(); }
    FilePtr OpenFileByName(Name) override { throw Common::ErrorRecord::create(0x70019); }
    FilePtr CreateFile(Name) override { throw FileDiskFull(); }
    void RemoveFile(Name name) override { note("rm", name); }
    void RemoveDirectory(Name name) override { note("rmdir", name); }
    void CreateDirectory(Name name) override { note("mkdir", name); }
    void Rename(Name name, DirectoryObject&, Name) override { note("mv", name); }
    void SetPosixMode(Name name, std::uint32_t) override { note("chmod", name); }
    void SetEntryTimes(Name name, const FileTimes&) override { note("touch", name); }
    // The entry is ignored: whatever is backed up, the driver's records come out.
    std::unique_ptr<BackupObject> CreateBackupObject(IteratorObject*, std::uint32_t) override {
      return std::make_unique<Backup>(driver.records);
    }
    std::unique_ptr<RestoreObject> CreateRestoreObject(std::uint32_t) override {
      return std::make_unique<Restore>(driver);
    }

    void note(const char* what, Name name) { driver.calls += what + (' ' + Common::toUtf8(name)) + ';'; }
    ToyDriver& driver;
  };
};
