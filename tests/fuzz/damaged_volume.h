// What the fuzzer of the drivers feeds them, and all that it then asks of them.
#pragma once

#include <map>
#include <set>
#include <stdexcept>

#include "fsdrivers/driver_factory.h"
#include "platform/windows/directory_requests.h"
#include "platform/windows/unpack_request.h"

/// A few bytes in one of the sectors that a driver reads. Any bytes at all are a list of these.
struct Damage {
  std::uint16_t place;   // among those that matter
  std::uint16_t offset;  // from there. The upper bits choose the width and whether the value is added.
  std::uint32_t value;
};

/// Which of the entries that are met get more than a listing. Short runs over a share find more than long ones over
/// all.
struct Share {
  std::size_t first = 0, step = 1;

  bool has(std::size_t number) const { return number % step == first; }
};

/// A volume to be damaged. It knows where its structures lie.
class SoundVolume {
 public:
  static constexpr std::size_t placeSize = 32;

  explicit SoundVolume(Fdisk::SimpleDisk& disk, Share share = {});

  Fdisk::SimpleDisk& disk;
  const Share share;
  std::vector<std::uint64_t> places;  // in bytes
};

/// Keeps what is written to itself.
class DamagedVolume : public Fdisk::SimpleDisk {
 public:
  explicit DamagedVolume(Fdisk::SimpleDisk& sound) : sound_(sound) {
    sectorSize_ = sound.sectorSize();
    lastSector_ = sound.lastSector();
  }

  DamagedVolume(const SoundVolume& sound, std::span<const std::byte> list) : DamagedVolume(sound.disk) {
    for (std::size_t next = 0; const auto damage = Common::ByteView(list).at<Damage>(next); next += sizeof(Damage)) {
      const std::size_t width = std::min(1u << (damage->offset >> 5 & 3), 4u);
      const bool isAdded = damage->offset >> 7 & 1;
      const std::uint64_t position =
          sound.places[damage->place % sound.places.size()] + damage->offset % sound.placeSize / width * width;
      std::vector<std::byte> sector(sectorSize_);
      std::ignore = DamagedVolume::io(IoOp::Read, position / sectorSize_, sector.data(), 1);
      std::uint32_t value = 0;
      std::memcpy(&value, &sector[position % sectorSize_], width);
      value = isAdded ? value + static_cast<std::uint32_t>(static_cast<std::int8_t>(damage->value)) : damage->value;
      std::memcpy(&sector[position % sectorSize_], &value, width);
      changed_[position / sectorSize_] = sector;
    }
  }

  [[nodiscard]] Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override {
    if (first > lastSector_ || count > lastSector_ + 1 - first) throw std::logic_error("a transfer leaves the volume");
    auto* bytes = static_cast<std::byte*>(buffer);
    if (operation == IoOp::Write) {
      for (std::uint64_t i = 0; i < count; ++i)
        changed_[first + i].assign(bytes + i * sectorSize_, bytes + (i + 1) * sectorSize_);
      ++writes;
      return {};
    }
    if (onRead) onRead(first, count);
    if (const Common::Error error = sound_.io(operation, first, buffer, count); error.failed()) return error;
    for (auto next = changed_.lower_bound(first); next != changed_.end() && next->first < first + count; ++next) {
      std::ranges::copy(next->second, bytes + (next->first - first) * sectorSize_);
    }
    return {};
  }

  std::function<void(std::uint64_t first, std::uint64_t count)> onRead;
  std::uint64_t writes = 0;

 private:
  Fdisk::SimpleDisk& sound_;
  std::map<std::uint64_t, std::vector<std::byte>> changed_;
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
  root.makeDir(u"new folder");
  if (const auto file = root.create(u"new folder/a new file")) file->writeAll(data.data(), data.size());
  root.createHardLink(u"hard link", u"new folder/a new file");
  root.createLink(u"link", u"new folder");
  for (std::size_t i = paths.size(); i-- > 0;) {
    if (!share.has(i)) continue;
    const char16_t* path = paths[i].c_str();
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
    }
    SetSecurityRequest security;
    security.name = paths[i];
    security.descriptor = std::span(data).first(20 + i % 2 * 900);
    root.control(security);
    ShortNameRequest shortName;
    shortName.name = paths[i].substr(paths[i].find_last_of(u"/\\") + 1);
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

/// The places that were read and aren't zeros. Of a long stretch, such as a table of upper case, only the beginning.
inline SoundVolume::SoundVolume(Fdisk::SimpleDisk& sound, Share chosen) : disk(sound), share(chosen) {
  constexpr std::uint64_t longestRead = 16 << 10;
  std::set<std::uint64_t> read;
  DamagedVolume watched(sound);
  watched.onRead = [&](std::uint64_t first, std::uint64_t count) {
    const std::uint64_t kept = count * sound.sectorSize() > longestRead ? 1 : count;
    for (std::uint64_t i = 0; i < kept; ++i) read.insert(first + i);
  };
  if (!exerciseDrivers(watched, share)) throw std::runtime_error("no driver takes the sound volume");

  std::vector<std::byte> sector(sound.sectorSize());
  for (const std::uint64_t number : read) {
    std::ignore = sound.io(IoOp::Read, number, sector.data(), 1);
    for (std::size_t offset = 0; offset < sector.size(); offset += placeSize) {
      const auto place = std::span(sector).subspan(offset, placeSize);
      if (std::ranges::count(place, std::byte{0}) != placeSize) places.push_back(number * sector.size() + offset);
    }
  }
}
