// A directory of a driver, as the rest of the program sees it: all that doesn't depend on how paths are written.
#pragma once

#include "fsdrivers/framework/iterator_reference.h"
#include "fsdrivers/framework/volume_path.h"
#include "platform/windows/directory_requests.h"

/// Holds a path, not an open directory: each operation walks it anew. Base is rio_dir or a refinement of it.
template <class Base>
class DirReferenceBase : public Base, public nocache_dir {
 public:
  using In = i_dir::In;
  using Iter = i_dir::Iter;
  using Dir = i_dir::Dir;
  using Both = rio_dir::Both;

  explicit DirReferenceBase(FileSystemDriver& driver) : driver_(&driver) {}

  // These six differ only in key and access. open() picks the fileOf() overload by the key's type:
  // an identifier or an iterator is looked for in this directory, while a name may lead through
  // others. On an error they answer null, and the error stays on this object.
  In openReadById(const file_identifier* id, bool shared) final { return open(id, false, shared); }
  In openReadAt(i_dir::iterator* entry, bool shared) final { return open(entry, false, shared); }
  In openRead(const char16_t* name, bool shared) final { return open(name, false, shared); }
  Both openReadWriteById(const file_identifier* id, bool shared) final { return open(id, true, shared); }
  Both openReadWriteAt(i_dir::iterator* entry, bool shared) final { return open(entry, true, shared); }
  Both openReadWrite(const char16_t* name, bool shared) final { return open(name, true, shared); }

  Both create(const char16_t* name, bool shared) final {
    Both file;
    onEntry(name, Common::ErrorCode::fileNameTaken, [&](Directory& parent, Name leaf) {
      file = driver_->NewFileReference(parent.CreateFile(leaf), true, shared);
    });
    // Whatever CreateFile() handed out, the caller gets it with size 0. If onEntry() failed, file
    // is null, and emptied() asks hasError() before it touches it.
    return emptied(std::move(file));
  }

  // Takes a single name and no path, for it works on self(). openExisting opens, other
  // dispositions go to CreateFile(), and only createOrTruncate cuts the file to size 0 afterwards.
  Both openUnbuffered(const char16_t* name, int disposition, bool shared) final {
    const bool mustExist = disposition == openExisting;
    Both file;
    call([&] {
      const Common::WString leaf =
          plainName(name, mustExist ? Common::ErrorCode::fileWrongKind : Common::ErrorCode::fileNameTaken);
      const FileSystemDriver::DirectoryPtr directory = self();
      file = driver_->NewFileReference(mustExist ? directory->OpenFileByName(leaf) : directory->CreateFile(leaf), true,
                                       shared);
    });
    return disposition == createOrTruncate ? emptied(std::move(file)) : std::move(file);
  }
  std::uint32_t alignment() final { return driver_->GetBlockSize(); }

  Dir openDir(const char16_t* name) final {
    Dir directory;
    setError(NewHandlerGuard::run([&] { directory = referenceTo(name); }));
    return directory;
  }
  Dir openDirById(const file_identifier* id) final {
    const auto* known = dynamic_cast<const the_identifier*>(id);
    // An identifier of another class has no name to offer and goes on as null, as an entry with an
    // error does below; referenceTo() decides what null means.
    return openDir(known ? known->name() : nullptr);
  }
  Dir openDirAt(i_dir::iterator* entry) final { return openDir(entry && !entry->hasError() ? entry->name() : nullptr); }

  Iter findById(const file_identifier* id) final {
    return iterate([&] { return self()->FindByIdentifier(identifierOf(id)); });
  }
  Iter findByName(const char16_t* name) final {
    return iterate([&] { return self()->FindByName(plainName(name, Common::ErrorCode::fileWrongKind)); });
  }
  Iter list() final {
    return iterate([&] { return self()->OpenFirstEntry(); });
  }
  Iter selfEntry() final {
    if (isRoot()) {
      // No call() runs on this way, so the error of an earlier operation has to be cleared by
      // hand.
      setError({});
      return rootEntry();
    }
    return iterate([&] {
      const SplitPath own(ownPath());
      return driver_->WalkPath(own.parent)->FindByName(own.name);
    });
  }

  // A null or foreign identifier is replaced by an empty one, so CompareIdentifiers() gets two
  // objects in any case. It runs outside call() and leaves the error as it was.
  int compareIds(const file_identifier* first, const file_identifier* second) final {
    const the_identifier none(nullptr);
    const auto orNone = [&](const file_identifier* id) {
      const auto* known = dynamic_cast<const the_identifier*>(id);
      return known ? known : &none;
    };
    return driver_->CompareIdentifiers(*orNone(first), *orNone(second));
  }

  void sizes(std::uint64_t& total, std::uint64_t& free, std::uint64_t& available) final {
    VolumeSizes sizes;
    call([&] { sizes = driver_->GetSizes(); });
    total = sizes.total;
    free = available = sizes.free;
  }

  // The buffer is made an empty string first, which it stays on failure. With a capacity of 12,
  // the label DATA copies 4 characters and the NUL goes to index 4; a longer label is cut to 11.
  void label(char16_t* buffer, std::size_t capacity) final {
    if (capacity != 0) *buffer = 0;
    call([&] {
      if (!isRoot()) throw FileNotSupported();
      if (capacity != 0) buffer[driver_->GetLabel().copy(buffer, capacity - 1)] = 0;
    });
  }

  void removeFile(const char16_t* name) final {
    call([&] { driver_->RemoveFilePath(volumePath(name, Common::ErrorCode::fileIsDirectory)); });
  }
  void makeDir(const char16_t* name) final {
    onEntry(name, Common::ErrorCode::fileNameTaken, [](Directory& parent, Name leaf) { parent.CreateDirectory(leaf); });
  }
  void removeDir(const char16_t* name) final {
    call([&] { driver_->RemoveDirectoryPath(volumePath(name, Common::ErrorCode::fileIsDirectory)); });
  }
  // Each name is resolved by itself, so the two may lie in different directories.
  void rename(const char16_t* from, const char16_t* to) final {
    call([&] {
      driver_->RenamePath(volumePath(from, Common::ErrorCode::fileBadName),
                          volumePath(to, Common::ErrorCode::fileBadName));
    });
  }
  void createHardLink(const char16_t* name, const char16_t* existing) final {
    call([&] {
      driver_->LinkPath(volumePath(name, Common::ErrorCode::fileNameTaken),
                        volumePath(existing, Common::ErrorCode::fileNameTaken));
    });
  }
  void createLink(const char16_t* name, const char16_t* target) final {
    call([&] {
      // The target is the text of the link and doesn't go through volumePath(), so null and empty
      // have to be refused here.
      if (!target || !*target) throw FileCannotCreate();
      driver_->SymlinkPath(volumePath(name, Common::ErrorCode::fileNameTaken), target);
    });
  }

  void control(ControlRequest& request) override {
    if (auto* security = requestAs<SetSecurityRequest>(request)) {
      onEntry(security->name.c_str(), Common::ErrorCode::fileWrongKind,
              [&](Directory& parent, Name leaf) { parent.SetEntrySecurity(leaf, security->descriptor); });
    } else if (auto* reparse = requestAs<ReparseDataRequest>(request)) {
      onEntry(reparse->name.c_str(), Common::ErrorCode::fileWrongKind, [&](Directory& parent, Name leaf) {
        const std::vector<std::byte> data = parent.FindByName(leaf)->GetReparseData();
        // Never a part of the data: a buffer that is too small fails like an entry without any,
        // and length stays untouched.
        if (data.empty() || data.size() > reparse->buffer.size()) throw FileWrongKind();
        std::ranges::copy(data, reparse->buffer.begin());
        reparse->length = static_cast<std::uint32_t>(data.size());
      });
    } else if (auto* unbuffered = requestAs<UnbufferedDirRequest>(request)) {
      // The request gets a bare pointer, good only as long as this object lives. call() is there
      // to replace an older error.
      call([&] { unbuffered->directory = this; });
    } else if (auto* backup = requestAs<BackupRequest>(request)) {
      backUp(*backup);
    } else if (auto* restore = requestAs<RestoreRequest>(request)) {
      restoreFrom(*restore);
    } else {
      call([&] { driver_->Control(request); });
    }
  }

 protected:
  using Directory = FileSystemDriver::DirectoryObject;
  using Name = Directory::Name;

  // What depends on the paths. For a name that is none they throw the given code.
  virtual Common::WString volumePath(const char16_t* name, std::uint32_t code) const = 0;
  /// A single name, without a way to it.
  virtual Common::WString plainName(const char16_t* name, std::uint32_t code) const = 0;
  virtual Common::WString ownPath() const = 0;
  virtual bool isRoot() const = 0;
  virtual Dir referenceTo(const char16_t* name) const = 0;
  virtual Iter rootEntry() const = 0;

  template <class Work>
  void call(Work work) {
    // Replaces the last error even when the work succeeds. So hasError() right behind a call()
    // speaks of this work alone, and open(), emptied() and backUp() rely on that.
    setError(driver_->Run(work));
  }

  /// Hands the directory that holds the entry, and the entry's own name, to the work.
  template <class Work>
  void onEntry(const char16_t* name, std::uint32_t code, Work work) {
    call([&] {
      const SplitPath entry = entryPath(name, code);
      // For a file a.txt in docs the work gets the directory docs and the name a.txt. The pointer
      // from WalkPath() is a temporary that lives until the work returns, so the work must not
      // keep the reference.
      work(*driver_->WalkPath(entry.parent), entry.name);
    });
  }

  // Walks the path again each time and may throw, so it belongs inside a call().
  FileSystemDriver::DirectoryPtr self() { return driver_->WalkPath(ownPath()); }

  const DriverPtr driver_;

 private:
  static const the_identifier& identifierOf(const file_identifier* id) {
    const auto* known = dynamic_cast<const the_identifier*>(id);
    if (!known) throw FileWrongKind();
    return *known;
  }

  SplitPath entryPath(const char16_t* name, std::uint32_t code) const {
    SplitPath entry(volumePath(name, code));
    // The root's path has no last name, and no directory holds it as an entry.
    if (entry.name.empty()) throw Common::ErrorRecord::create(code);
    return entry;
  }

  FileSystemDriver::FilePtr fileOf(const file_identifier* id) { return self()->OpenFileByIdentifier(identifierOf(id)); }
  FileSystemDriver::FilePtr fileOf(i_dir::iterator* entry) {
    return self()->OpenFileAt(FileSystemDriver::IteratorReference::objectOf(entry, *driver_));
  }
  FileSystemDriver::FilePtr fileOf(const char16_t* name) {
    const SplitPath entry = entryPath(name, Common::ErrorCode::fileWrongKind);
    return driver_->WalkPath(entry.parent)->OpenFileByName(entry.name);
  }

  template <class Key>
  Both open(Key key, bool writable, bool shared) {
    Both file;
    call([&] { file = driver_->NewFileReference(fileOf(key), writable, shared); });
    return hasError() ? nullptr : std::move(file);
  }

  Both emptied(Both file) {
    if (hasError()) return nullptr;
    // The file is an object with an error of its own, which has to be carried over to this one;
    // otherwise the caller would see success.
    file->setSize(0);
    setError(file->takeError());
    return hasError() ? nullptr : std::move(file);
  }

  template <class Find>
  Iter iterate(Find find) {
    Iter entry;
    call([&] { entry = driver_->NewIteratorReference(find()); });
    return entry;
  }

  // With an identifier it saves that entry of this directory; without one, this directory itself,
  // as an entry of its parent. For the root, which stands in no directory, entry stays null, and
  // BackupEntry() has to tell the case by that.
  void backUp(const BackupRequest& request) {
    FileSystemDriver::DirectoryPtr directory;
    FileSystemDriver::IteratorPtr entry;
    call([&] {
      const SplitPath own(ownPath());
      directory = request.entry ? self() : driver_->WalkPath(own.parent);
      if (request.entry) {
        entry = directory->FindByIdentifier(identifierOf(request.entry));
      } else if (!isRoot()) {
        entry = directory->FindByName(own.name);
      }
    });
    // Runs outside driver_->Run(), unlike the lookup above. Both pointers thus outlive the call()
    // that got them, and go back through Drop() also after an error, the entry before its
    // directory.
    if (!hasError()) setError(NewHandlerGuard::run([&] { driver_->BackupEntry(directory, entry.get(), request); }));
    driver_->Drop(entry);
    driver_->Drop(directory);
  }

  void restoreFrom(const RestoreRequest& request) {
    FileSystemDriver::DirectoryPtr directory;
    Common::WString name;
    call([&] {
      // Only the directory is looked up, not the entry, so nothing of that name needs to exist
      // yet.
      name = plainName(request.name.c_str(), Common::ErrorCode::fileNotFound);
      directory = self();
    });
    if (!hasError()) setError(NewHandlerGuard::run([&] { driver_->RestoreEntry(directory, name, request); }));
    driver_->Drop(directory);
  }
};

/// The root has no parent that could list it.
class RootEntry : public i_dir::iterator {
 public:
  void next() final { setFirstError(FileNotSupported()); }
  // The same empty identifier that compareIds() puts in for an unknown one.
  std::unique_ptr<the_identifier> identifier() final { return std::make_unique<the_identifier>(nullptr); }
  std::uint32_t type() final { return EntryKind::fixedRoot; }
};
