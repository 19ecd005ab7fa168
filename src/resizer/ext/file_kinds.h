// The three ways to say what an ext file is: by EntryKind, in its inode's mode, and in its directory entry.
#pragma once

#include "platform/windows/directory_entry.h"
#include "resizer/ext/directory_entry.h"
#include "resizer/ext/inode.h"

namespace resizer::Ext {

struct KindNames {
  std::uint32_t kind;
  std::uint16_t inodeType;
  std::uint8_t entryType;
  std::uint16_t usualPermissions;
};

inline constexpr KindNames allKinds[] = {
    {EntryKind::file, Inode::regularFile, DirectoryEntry::regularFile, 0644},
    {EntryKind::directory, Inode::folder, DirectoryEntry::folder, 0755},
    {EntryKind::linkToFile, Inode::symbolicLink, DirectoryEntry::symbolicLink, 0777},
    {EntryKind::characterDevice, Inode::characterDevice, DirectoryEntry::characterDevice, 0644},
    {EntryKind::blockDevice, Inode::blockDevice, DirectoryEntry::blockDevice, 0644},
    {EntryKind::fifo, Inode::fifo, DirectoryEntry::fifo, 0644},
    {EntryKind::socket, Inode::socket, DirectoryEntry::socket, 0644},
};

/// Null when no kind has this value in that field.
template <class Value>
const KindNames* findKind(Value KindNames::*field, Value value) {
  const KindNames* names = std::ranges::find(allKinds, value, field);
  return names == std::end(allKinds) ? nullptr : names;
}

}  // namespace resizer::Ext
