// What the fuzzer of the drivers feeds them, and all that it then asks of them.
#pragma once

#include <map>
#include <stdexcept>

#include "fsdrivers/driver_factory.h"
#include "fuzz/damage.h"
#include "platform/windows/directory_requests.h"
#include "platform/windows/replace_contents_request.h"
#include "platform/windows/rewrite_request.h"
#include "platform/windows/unpack_request.h"

/// Which of the entries that are met get more than a listing. Short runs over a share find more than long ones over
/// all.
struct Share {
  std::size_t first = 0, step = 1;

  bool has(std::size_t number) const { return number % step == first; }
};

/// Takes the first records of a backup and forgets them.
struct BackupSink : file_backup_writer, backup_callback {
  struct Stream : file_backup_stream {
    std::unique_ptr<RawData> allocate(std::uint64_t size) override {
      if (size > 16 << 20) return nullptr;
      if (auto known = spare.extract(size)) return std::move(known.mapped());
      return std::make_unique<RawData>(RawData{std::make_unique_for_overwrite<std::byte[]>(size), 0, 0, size});
    }
    void write(std::unique_ptr<RawData> record) override {
      constexpr std::size_t mostSpare = 8;
      if (spare.size() == mostSpare) spare.clear();
      record->used = record->offset = 0;
      const std::uint64_t size = record->capacity;
      spare[size] = std::move(record);
    }
    /// By their sizes. New large buffers would take most of a sanitizer's time.
    static inline std::map<std::uint64_t, std::unique_ptr<RawData>> spare;
  };
  std::unique_ptr<file_backup_stream> open(std::uint8_t) override { return std::make_unique<Stream>(); }
  bool stop() override { return ++records > 12; }
  unsigned records = 0;
};

inline void lookAtFile(ri_file& file) {
  static std::array<std::byte, 70'000> buffer;
  std::size_t done = 0;
  file.read(buffer.data(), buffer.size(), done);
  file.seekFromEnd(-100);
  file.read(buffer.data(), 200, done);
  file.takeError();
  file.seek(0);
  FileSectorsRequest sectors;
  file.control(sectors);
  file.takeError();
  AllocationMapRequest map;
  map.range.length = 1 << 20;
  file.control(map);
}

inline void lookAtEntry(rio_dir& directory, i_dir::iterator& entry) {
  const std::unique_ptr<the_identifier> identifier = entry.identifier();
  const std::uint32_t type = entry.type();
  if (const auto file = directory.openReadAt(&entry)) lookAtFile(*file);
  directory.findById(identifier.get());
  directory.findByName(entry.name());

  BackupSink sink;
  BackupRequest backup;
  backup.writer = &sink;
  backup.progress = &sink;
  backup.entry = identifier.get();
  directory.control(backup);
  GetSecurityRequest security;
  entry.control(security);
  entry.shortName(), entry.allocatedSize(), entry.modificationTime(), entry.creationTime(), entry.linkCount();
  if (type != EntryKind::file && type != EntryKind::directory) entry.linkTarget();
}

/// A damaged tree may have no end, so it stops after some entries. It adds the paths of those that it met.
inline void lookAtDirectory(rio_dir& directory, std::vector<Common::WString>& paths, Share share) {
  constexpr std::size_t mostEntries = 80;
  const i_dir::Iter entry = directory.list();
  for (; entry && !entry->hasError() && paths.size() < mostEntries; entry->next()) {
    const char16_t* name = entry->name();
    paths.push_back(directory.path() + Common::WString(name ? name : u""));
    const std::uint32_t type = entry->type();
    if (share.has(paths.size() - 1)) lookAtEntry(directory, *entry);
    entry->takeError();
    if (const auto inner = type == EntryKind::directory ? directory.openDirAt(entry.get()) : nullptr) {
      lookAtDirectory(*inner, paths, share);
    }
  }
}

inline std::vector<Common::WString> lookAtEverything(rio_dir& root, Share share = {}) {
  std::uint64_t total = 0, free = 0;
  root.sizes(total, free, free);
  std::array<char16_t, 64> label;
  root.label(label.data(), label.size());
  std::vector<Common::WString> paths;
  lookAtDirectory(root, paths, share);
  return paths;
}

inline void changeEverything(rio_dir& root, const std::vector<Common::WString>& paths, Share share) {
  static const std::array<std::byte, 9000> data{};
  const auto leafOf = [](const Common::WString& path) { return path.substr(path.find_last_of(u"/\\") + 1); };
  root.makeDir(u"new folder");
  if (const auto file = root.create(u"new folder/a new file")) file->writeAll(data.data(), data.size());
  root.createHardLink(u"hard link", u"new folder/a new file");
  root.createLink(u"link", u"new folder");
  for (std::size_t i = paths.size(); i-- > 0;) {
    if (!share.has(i)) continue;
    const char16_t* path = paths[i].c_str();
    if (i % 3 == 1) {
      ReplaceContentsRequest replace;
      replace.name = paths[i];
      replace.source = leafOf(paths[i - 1]);
      root.control(replace);
    }
    if (const auto file = root.openReadWrite(path)) {
      std::ignore = prepareChangeInPlace(*file);
      // Filling a damaged size with zeros takes as long as the volume is large, and shows nothing.
      file->seek(std::min<std::uint64_t>(file->getSize(), 100'000) + 10);
      file->writeAll(data.data(), 5000);
      DefragmentRequest defragment;
      defragment.length = 20'000;
      file->control(defragment);
      file->takeError();
      file->setSize(i * 100);
      RewriteRequest rewrite;
      rewrite.contents = std::span(data).first(8192);
      file->control(rewrite);
    }
    SetSecurityRequest security;
    security.name = paths[i];
    security.descriptor = std::span(data).first(20 + i % 2 * 900);
    root.control(security);
    root.setMode(path, 0600);
    root.setOwner(path, 1, 2);
    ShortNameRequest shortName;
    shortName.name = leafOf(paths[i]);
    shortName.shortName = Common::fromUtf8("SHORT~" + std::to_string(i));
    root.control(shortName);
    if (i % 3 == 0) root.rename(path, (u"new folder/moved to here " + Common::fromUtf8(std::to_string(i))).c_str());
    root.removeFile(path);
    root.removeDir(path);
  }
  WriteBackRequest writeBack;
  root.control(writeBack);
}

/// Errors are welcome. False when no driver takes the volume.
inline bool exerciseDrivers(DamagedVolume& volume, Share share = {}) {
  Common::Error why;
  const DriverPtr driver = FileSystemDriverFactory::Probe({volume, 0, volume.lastSector() + 1}, why);
  if (!driver) return false;
  const std::unique_ptr<rio_dir> root = driver->OpenRootDirectory();
  const std::vector<Common::WString> paths = lookAtEverything(*root, share);
  if (volume.writes != 0) throw std::logic_error("looking has written");
  changeEverything(*root, paths, share);
  return true;
}

/// Of a long stretch that a driver reads, such as a table of upper case, only the beginning is damaged.
inline SoundVolume soundForDrivers(Fdisk::SimpleDisk& disk, Share share = {}) {
  return {disk, 16 << 10, [share](DamagedVolume& volume) {
            if (!exerciseDrivers(volume, share)) throw std::runtime_error("no driver takes the sound volume");
          }};
}
