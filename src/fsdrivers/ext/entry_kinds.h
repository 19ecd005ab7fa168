// From one way to say what an ext file is to another.
#pragma once

#include "fsdrivers/framework/errors.h"
#include "platform/windows/directory.h"
#include "resizer/ext/file_kinds.h"

namespace extfs {

namespace Ext = resizer::Ext;

/// Of an entry that doesn't say.
inline constexpr std::uint32_t unknownKind = 137;

using Ext::KindNames;

inline const KindNames& namesOfKind(std::uint32_t kind) {
  const KindNames* names = Ext::findKind(&KindNames::kind, kind);
  if (!names) throw FileNotSupported();
  return *names;
}

inline std::uint32_t kindOfInodeType(std::uint16_t type) {
  const KindNames* names = Ext::findKind(&KindNames::inodeType, type);
  if (!names) throw FileCorrupt();
  return names->kind;
}

inline std::uint32_t kindOfEntryType(std::uint8_t type) {
  const KindNames* names = Ext::findKind(&KindNames::entryType, type);
  return !names ? unknownKind : names->kind;
}

inline bool isDevice(std::uint32_t kind) {
  return kind == EntryKind::characterDevice || kind == EntryKind::blockDevice;
}

}  // namespace extfs
