/*
 * Simulates a Windows volume in memory, with switches for write protection and failing writes. A
 * sorted map leads from full paths in capitals, each ending in a backslash, to shared entries;
 * directories of one volume share that map, and open files hold their entry directly. Look-ups go
 * through find and new entries through add, which leave the reason for a failure in the
 * directory's error. Since files hold entries and not paths, they stay usable when an entry is
 * renamed, removed or replaced.
 */
#include "support/memory_dir.h"

#include <algorithm>
#include <cstring>

#include "common/error_codes.h"
#include "platform/windows/replace_contents_request.h"

namespace {

using Common::ErrorRecord;
using Common::WString;
namespace ErrorCode = Common::ErrorCode;

using EntryPtr = std::shared_ptr<MemoryDir::Entry>;
using VolumePtr = std::shared_ptr<MemoryDir::Volume>;

WString fold(WString path) {
  Common::toUpper(path);
  return path;
}

/// The key of the directory that holds an entry.
WString parentOf(const WString& key) { return key.substr(0, key.rfind(u'\\', key.size() - 2) + 1); }

class MemoryDirFile final : public rio_file {
 public:
  MemoryDirFile(EntryPtr entry, VolumePtr volume) : entry_(std::move(entry)), volume_(std::move(volume)) {}

  void read(void* buffer, std::size_t size, std::size_t& done) override {
    done = 0;
    // At the end nothing is read and no error is set. After an error nothing is read either, until
    // someone takes it.
    if (hasError() || position_ >= entry_->bytes.size()) return;
    done = std::min<std::size_t>(size, entry_->bytes.size() - position_);
    std::memcpy(buffer, entry_->bytes.data() + position_, done);
    position_ += done;
  }

  void write(const void* buffer, std::size_t size, std::size_t& done) override {
    done = 0;
    if (hasError() || !countWrite()) return;
    // A position behind the end is allowed; the gap is filled with zeros. With 10 bytes and
    // position 20, writing 5 makes 25.
    entry_->bytes.resize(std::max<std::size_t>(entry_->bytes.size(), position_ + size));
    std::memcpy(entry_->bytes.data() + position_, buffer, size);
    position_ += size;
    done = size;
  }

  void setSize(std::uint64_t size) override {
    if (!hasError() && countWrite()) entry_->bytes.resize(size);
  }

  std::uint64_t seek(std::uint64_t position) override { return position_ = position; }
  std::uint64_t seekRelative(std::int64_t distance) override { return position_ += distance; }
  // The distance is negative to go back: -10 in a file of 100 bytes gives 90.
  std::uint64_t seekFromEnd(std::int64_t distance) override { return position_ = entry_->bytes.size() + distance; }

 private:
  // Asks the volume's leave for one change, be it a write or a new size. The budget is shared by
  // the files of the volume: with writesLeft at 2, the third change fails, whichever file it is
  // for. A refused change leaves the bytes alone and costs nothing.
  bool countWrite() {
    if (volume_->isReadOnly)
      setError(ErrorRecord::create(ErrorCode::fileWriteProtected));
    else if (volume_->writesLeft == 0)
      setError(ErrorRecord::create(ErrorCode::fileWriteFailed));
    if (hasError()) return false;
    --volume_->writesLeft;
    ++volume_->writes;
    return true;
  }

  EntryPtr entry_;
  VolumePtr volume_;
  std::uint64_t position_ = 0;
};

class MemoryDirIterator final : public i_dir::iterator {
 public:
  MemoryDirIterator(std::vector<EntryPtr> entries, std::uint32_t end) : entries_(std::move(entries)), end_(end) {
    // An empty list is at its end from the start.
    stopAtEnd();
  }

  void next() override {
    ++index_;
    stopAtEnd();
  }
  std::unique_ptr<the_identifier> identifier() override { return std::make_unique<the_identifier>(name()); }
  const char16_t* name() override { return hasError() ? nullptr : entry().name.c_str(); }
  std::uint64_t size() override { return hasError() ? 0 : entry().bytes.size(); }
  std::uint32_t type() override {
    if (hasError()) return 0;
    if (entry().isDirectory) return EntryKind::directory;
    return entry().linkTarget.empty() ? EntryKind::file : EntryKind::linkToFile;
  }
  std::uint32_t attributes() override {
    if (hasError()) return FileAttribute::unknown;
    // The directory bit comes from the entry's kind, so setAttributes can't take it away.
    return entry().attributes | (entry().isDirectory ? FileAttribute::directory : 0);
  }
  bool isHidden() override { return !hasError() && (entry().attributes & FileAttribute::hidden); }
  const char16_t* linkTarget() override {
    return hasError() || entry().linkTarget.empty() ? nullptr : entry().linkTarget.c_str();
  }

 private:
  MemoryDir::Entry& entry() { return *entries_[index_]; }
  void stopAtEnd() {
    // The end is an error like any other, and its code is given by whoever makes the iterator, so
    // a listing can also be made to break off. The other methods look at the error before they
    // touch an entry, as the index is out of range by then.
    if (index_ >= entries_.size()) setFirstError(ErrorRecord::create(end_));
  }

  std::vector<EntryPtr> entries_;
  std::uint32_t end_;
  std::size_t index_ = 0;
};

}  // namespace

MemoryDir::MemoryDir(WString root) : MemoryDir(root, std::make_shared<Volume>()) {
  // The root has to end in a backslash: "C:\" is the key, and the entry's name is "C:". Nothing
  // else can enter it, since add demands a parent.
  volume_->entries[fold(root)] = std::make_shared<Entry>(Entry{root.substr(0, root.size() - 1), true});
}

MemoryDir::MemoryDir(WString path, std::shared_ptr<Volume> volume) : volume_(std::move(volume)) {
  path_ = std::move(path);
}

// Makes the missing directories on the way: "a\b\c" tries "a", then "a\b". The contents are set
// past the files' methods, so this neither counts as a write nor uses up writesLeft. A read-only
// volume still refuses, and then there is no entry to fill, so put has to come before the
// protection.
void MemoryDir::put(std::string_view path, std::string_view contents) {
  const WString wide = Common::fromUtf8(path);
  for (std::size_t i = 1; i < wide.size(); ++i) {
    if (isSeparator(wide[i]) && !find(wide.substr(0, i).c_str())) makeDir(wide.substr(0, i).c_str());
  }
  const auto bytes = std::as_bytes(std::span(contents));
  add(wide.c_str(), false)->bytes.assign(bytes.begin(), bytes.end());
}

std::string MemoryDir::contents(std::string_view path) const {
  const EntryPtr found = entry(path);
  // A missing file and an empty one look the same here.
  return found ? std::string(reinterpret_cast<const char*>(found->bytes.data()), found->bytes.size()) : std::string();
}

// Unlike find, leaves the directory's error as it is.
EntryPtr MemoryDir::entry(std::string_view path) const {
  WString full;
  if (!fullPath(full, Common::fromUtf8(path).c_str())) return nullptr;
  const auto found = volume_->entries.find(fold(full));
  return found == volume_->entries.end() ? nullptr : found->second;
}

/// Leaves the reason for a null result in the directory's error.
EntryPtr MemoryDir::find(const char16_t* name, WString* key) {
  WString full;
  if (!fullPath(full, name)) {
    setError(ErrorRecord::create(ErrorCode::fileWrongKind));
    return nullptr;
  }
  const auto found = volume_->entries.find(fold(full));
  if (found == volume_->entries.end()) {
    setError(ErrorRecord::create(ErrorCode::fileNotFound));
    return nullptr;
  }
  // Success clears what an earlier call left behind.
  takeError();
  if (key) *key = found->first;
  return found->second;
}

// Returns an existing file as it stands, with its bytes, when a file is wanted. If either the old
// entry or the wanted one is a directory, the name counts as taken. The parent is checked before
// the write protection, so a missing parent is reported first.
EntryPtr MemoryDir::add(const char16_t* name, bool isDirectory) {
  WString full;
  if (!fullPath(full, name)) {
    setError(ErrorRecord::create(ErrorCode::fileNameTaken));
    return nullptr;
  }
  const WString key = fold(full);
  if (const auto parent = volume_->entries.find(parentOf(key));
      parent == volume_->entries.end() || !parent->second->isDirectory) {
    setError(ErrorRecord::create(ErrorCode::fileNotFound));
    return nullptr;
  }
  if (volume_->isReadOnly) {
    setError(ErrorRecord::create(ErrorCode::fileWriteProtected));
    return nullptr;
  }
  takeError();
  EntryPtr& entry = volume_->entries[key];
  if (!entry) {
    // The key is in capitals, but the name keeps its spelling: "C:\Boot\" loses the backslash and
    // leaves "Boot".
    full.pop_back();
    entry = std::make_shared<Entry>(Entry{full.substr(full.rfind(u'\\') + 1), isDirectory});
  } else if (isDirectory || entry->isDirectory) {
    setError(ErrorRecord::create(ErrorCode::fileExists));
    return nullptr;
  }
  return entry;
}

// The name is looked up from this directory, so the iterator has to be one of its own.
i_dir::Dir MemoryDir::openDirAt(iterator* entry) { return openDir(entry->name()); }

i_dir::Dir MemoryDir::openDir(const char16_t* name) {
  const EntryPtr found = find(name);
  if (!found) return nullptr;
  if (!found->isDirectory) {
    setError(ErrorRecord::create(ErrorCode::fileWrongKind));
    return nullptr;
  }
  WString full;
  // Can't fail, as find has just resolved the same name.
  std::ignore = fullPath(full, name);
  return Dir(new MemoryDir(full, volume_));
}

i_dir::Iter MemoryDir::findById(const file_identifier* id) {
  // An identifier is just a name, so it no longer finds an entry that was renamed. One of another
  // class makes the cast throw.
  return findByName(dynamic_cast<const the_identifier&>(*id).name());
}

i_dir::Iter MemoryDir::findByName(const char16_t* name) {
  const EntryPtr found = find(name);
  return found ? std::make_unique<MemoryDirIterator>(std::vector{found}, ErrorCode::fileEnd) : nullptr;
}

i_dir::Iter MemoryDir::list() {
  const WString self = fold(path_);
  std::vector<EntryPtr> entries;
  for (const auto& [key, entry] : volume_->entries) {
    // Takes direct children only: below "C:\A\" that is "C:\A\B\", but not "C:\A\B\C\", whose
    // parent is another.
    if (key != self && parentOf(key) == self) entries.push_back(entry);
  }
  takeError();
  return std::make_unique<MemoryDirIterator>(std::move(entries), volume_->endOfListing);
}

i_dir::Iter MemoryDir::selfEntry() { return findByName(u"."); }

int MemoryDir::relation(i_dir* other) {
  if (!other) return unrelated;
  const WString mine = fold(path_), theirs = fold(other->path());
  // The closing backslash makes the prefix end at a whole name, so "C:\AB\" isn't below "C:\A\". A
  // directory above this one counts as unrelated.
  return mine == theirs ? same : theirs.starts_with(mine) ? otherIsBelow : unrelated;
}

int MemoryDir::compareIds(const file_identifier* first, const file_identifier* second) {
  const auto name = [](const file_identifier* id) { return fold(dynamic_cast<const the_identifier&>(*id).name()); };
  return name(first).compare(name(second));
}

void MemoryDir::sizes(std::uint64_t& total, std::uint64_t& free, std::uint64_t& available) {
  total = std::uint64_t{1} << 30;
  free = available = total / 2;
}

void MemoryDir::label(char16_t* buffer, std::size_t capacity) {
  // The label is empty, but even its NUL needs room.
  if (capacity != 0) *buffer = 0;
  takeError();
}

rio_dir::Both MemoryDir::openReadWriteById(const file_identifier* id, bool shared) {
  return openReadWrite(dynamic_cast<const the_identifier&>(*id).name(), shared);
}

rio_dir::Both MemoryDir::openReadWriteAt(iterator* entry, bool shared) { return openReadWrite(entry->name(), shared); }

rio_dir::Both MemoryDir::openReadWrite(const char16_t* name, bool) {
  const EntryPtr found = find(name);
  if (!found) return nullptr;
  if (found->isDirectory) {
    setError(ErrorRecord::create(ErrorCode::fileWrongKind));
    return nullptr;
  }
  // Opens on a read-only volume too; there the first write fails.
  return std::make_unique<MemoryDirFile>(found, volume_);
}

rio_dir::Both MemoryDir::create(const char16_t* name, bool) {
  const EntryPtr entry = add(name, false);
  if (!entry) return nullptr;
  auto file = std::make_unique<MemoryDirFile>(entry, volume_);
  // Empties a file that was there already, and takes one write from the budget. If that is
  // refused, the entry stays in the volume.
  file->setSize(0);
  if (!file->hasError()) return file;
  // The file is about to go, so its error is handed to the directory.
  setError(file->takeError());
  return nullptr;
}

void MemoryDir::removeFile(const char16_t* name) {
  WString key;
  const EntryPtr found = find(name, &key);
  if (found && found->isDirectory)
    setError(ErrorRecord::create(ErrorCode::fileIsDirectory));
  else if (found)
    volume_->entries.erase(key);
}

void MemoryDir::rename(const char16_t* from, const char16_t* to) {
  WString oldKey, newPath;
  const EntryPtr found = find(from, &oldKey);
  if (!found) return;
  // An entry can't move to itself or below itself: "C:\A" to "C:\A\B" is refused. Keys are
  // compared in capitals, so a change of case alone is refused as well.
  if (!fullPath(newPath, to) || fold(newPath).starts_with(oldKey)) {
    return setError(ErrorRecord::create(ErrorCode::fileBadName));
  }
  const WString newKey = fold(newPath);
  newPath.pop_back();
  found->name = newPath.substr(newPath.rfind(u'\\') + 1);
  std::map<WString, EntryPtr> moved;
  // What lies below a directory begins with its key and follows it in the map, so the walk takes
  // the entry and its whole contents. From "C:\A\" to "C:\B\", "C:\A\X\" becomes "C:\B\X\".
  for (auto it = volume_->entries.lower_bound(oldKey); it != volume_->entries.end() && it->first.starts_with(oldKey);) {
    moved[newKey + it->first.substr(oldKey.size())] = it->second;
    it = volume_->entries.erase(it);
  }
  // Replaces an entry that already has the new key.
  for (auto& [key, entry] : moved) volume_->entries[key] = entry;
}

void MemoryDir::makeDir(const char16_t* name) { add(name, true); }

void MemoryDir::removeDir(const char16_t* name) {
  WString key;
  if (!find(name, &key)) return;
  // Sorted keys put the contents right behind their directory, so one look at the next key shows
  // whether it is empty.
  const auto next = std::next(volume_->entries.find(key));
  if (next != volume_->entries.end() && next->first.starts_with(key)) {
    return setError(ErrorRecord::create(ErrorCode::fileIsDirectory));
  }
  volume_->entries.erase(key);
}

void MemoryDir::createLink(const char16_t* name, const char16_t* target) {
  if (const EntryPtr entry = add(name, false)) entry->linkTarget = target;
}

void MemoryDir::setAttributes(const char16_t* name, std::uint32_t attributes) {
  if (const EntryPtr entry = find(name)) entry->attributes = attributes;
}

void MemoryDir::control(ControlRequest& request) {
  const auto* replace = requestAs<ReplaceContentsRequest>(request);
  if (!replace) return windows_dir::control(request);
  WString sourceKey;
  // The target is looked up only after the source was found, or the second look-up would cover up
  // the error of the first.
  const EntryPtr source = find(replace->source.c_str(), &sourceKey),
                 target = source ? find(replace->name.c_str()) : nullptr;
  if (!target) return;
  // Whoever has the source open has the file now.
  source->name = target->name;
  source->attributes = target->attributes;
  // The target's key now leads to the source's entry. Whoever still has the old target open keeps
  // its old bytes.
  for (auto& [key, entry] : volume_->entries) {
    if (entry == target) entry = source;
  }
  // Comes after the exchange, so the entry is left under the target's key alone.
  volume_->entries.erase(sourceKey);
}
