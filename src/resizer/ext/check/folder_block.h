// The walk over the entries in a block of an ext directory.
#pragma once

#include "resizer/errors.h"
#include "resizer/ext/directory_entry.h"

namespace resizer::Ext {

struct FolderEntry {
  DirectoryEntry entry;
  std::uint32_t place;    // in the block
  std::uint32_t ordinal;  // among the block's entries, unused ones too
  std::string_view name;

  std::uint32_t index() const { return entry.inode.value() - 1; }
};

/// Shows the entries that name an inode. A block whose entries don't cover it, or hold what can't be, is
/// CorruptDirectory. The first block of a folder, given by its index, must begin with "." and "..".
template <class Use>
void forEachEntry(std::span<const std::byte> bytes, std::uint32_t inodeCount, std::uint32_t folder, bool isFirst,
                  Use use) {
  const Common::ByteView block(bytes);
  std::uint32_t ordinal = 0;
  for (std::uint32_t place = 0; place < block.size(); ++ordinal) {
    const std::optional<DirectoryEntry> entry = DirectoryEntry::in(block, place);
    if (!entry || entry->inode.value() > inodeCount) throw CorruptDirectory();
    const FolderEntry found{*entry, place, ordinal, entry->name(block, place)};
    const bool isUsed = entry->inode.value() != 0;
    if (isFirst && ordinal == 0 && (found.name != "." || found.index() != folder)) throw CorruptDirectory();
    if (isFirst && ordinal == 1 && (found.name != ".." || !isUsed)) throw CorruptDirectory();
    if (isUsed && !DirectoryEntry::isValidName(found.name)) throw CorruptDirectory();
    if (isUsed) use(found);
    place += entry->length();
  }
  if (isFirst && ordinal < 2) throw CorruptDirectory();
}

}  // namespace resizer::Ext
