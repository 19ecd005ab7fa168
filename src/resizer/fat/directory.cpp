#include "resizer/fat/directory.h"

#include <algorithm>
#include <cstring>
#include <ctime>

#include "resizer/errors.h"
#include "resizer/fat/dos_time.h"
#include "resizer/fat/names.h"

namespace resizer::Fat {

bool appendEntries(Directory& directory, std::span<const std::byte> bytes) {
  for (std::size_t place = 0; place < bytes.size(); place += sizeof(DirectoryEntry)) {
    DirectoryEntry entry;
    std::memcpy(&entry, &bytes[place], sizeof entry);
    if (entry.name[0] == DirectoryEntry::end) return false;
    directory.push_back(entry);
  }
  return true;
}

void storeEntries(const Directory& directory, std::span<std::byte> bytes) {
  const auto entries = std::as_bytes(std::span(directory));
  if (entries.size() > bytes.size()) throw internalError("not enough space to convert directory");
  std::fill(std::ranges::copy(entries, bytes.begin()).out, bytes.end(), std::byte{0});
}

bool forEachName(std::span<const DirectoryEntry> entries,
                 const std::function<void(std::span<const DirectoryEntry>)>& function) {
  bool areSound = true;
  while (!entries.empty()) {
    const bool isAlive = entries[0].name[0] != DirectoryEntry::deleted;
    const std::size_t parts = isAlive && entries[0].isLongName() ? CheckLongName(entries) : 0;
    if (isAlive && entries[parts].isLongName()) {
      areSound = false;
    } else if (isAlive) {
      function(entries.first(parts + 1));
    }
    entries = entries.subspan(parts + 1);
  }
  return areSound;
}

DirectoryEntry InitDirectoryEntry(const ShortName& name, std::uint8_t attributes, std::uint32_t cluster) {
  const DosTime now = toDosDateTime(static_cast<std::uint64_t>(std::time(nullptr)) * 1000).value_or(DosTime());
  DirectoryEntry entry{};
  entry.name = name;
  entry.attributes = attributes;
  entry.creationDate = entry.writeDate = entry.accessDate = now.date;
  entry.creationTime = entry.writeTime = now.time;
  entry.setCluster(cluster);
  return entry;
}

void appendLabel(Directory& root, ShortName label) {
  if (label == noLabel) return;
  if (label[0] == DirectoryEntry::deleted) label[0] = DirectoryEntry::replacesDeleted;
  root.push_back(InitDirectoryEntry(label, DirectoryEntry::label));
}

}  // namespace resizer::Fat
