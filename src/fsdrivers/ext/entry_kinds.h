// The three ways to say what an ext file is: by EntryKind, in its inode's mode, and in its directory entry.
#pragma once

#include "fsdrivers/framework/errors.h"
#include "platform/windows/directory.h"
#include "resizer/ext/directory_entry.h"
#include "resizer/ext/inode.h"

namespace extfs {

namespace Ext = resizer::Ext;

/// Of an entry that doesn't say.
inline constexpr std::uint32_t unknownKind = 137;

struct KindNames {
  std::uint32_t kind;
  std::uint16_t inodeType;
  std::uint8_t entryType;
  std::uint16_t usualPermissions;
};

inline constexpr KindNames allKinds[] = {
    {EntryKind::file, Ext::Inode::regularFile, Ext::DirectoryEntry::regularFile, 0644},
    {EntryKind::directory, Ext::Inode::folder, Ext::DirectoryEntry::folder, 0755},
    {EntryKind::linkToFile, Ext::Inode::symbolicLink, Ext::DirectoryEntry::symbolicLink, 0777},
    {EntryKind::characterDevice, Ext::Inode::characterDevice, Ext::DirectoryEntry::characterDevice, 0644},
    {EntryKind::blockDevice, Ext::Inode::blockDevice, Ext::DirectoryEntry::blockDevice, 0644},
    {EntryKind::fifo, Ext::Inode::fifo, Ext::DirectoryEntry::fifo, 0644},
    {EntryKind::socket, Ext::Inode::socket, Ext::DirectoryEntry::socket, 0644},
};

inline const KindNames& namesOfKind(std::uint32_t kind) {
  const KindNames* names = std::ranges::find(allKinds, kind, &KindNames::kind);
  if (names == std::end(allKinds)) throw FileNotSupported();
  return *names;
}

inline std::uint32_t kindOfInodeType(std::uint16_t type) {
  const KindNames* names = std::ranges::find(allKinds, type, &KindNames::inodeType);
  if (names == std::end(allKinds)) throw FileCorrupt();
  return names->kind;
}

inline std::uint32_t kindOfEntryType(std::uint8_t type) {
  const KindNames* names = std::ranges::find(allKinds, type, &KindNames::entryType);
  return names == std::end(allKinds) ? unknownKind : names->kind;
}

inline bool isDevice(std::uint32_t kind) {
  return kind == EntryKind::characterDevice || kind == EntryKind::blockDevice;
}

}  // namespace extfs
