// The entries of one ext directory: finding, adding and clearing them. What they name is not its business.
#pragma once

#include "fsdrivers/ext/ext_inode.h"

namespace extfs {

/// A used entry.
struct Entry {
  std::uint64_t position;  // in the directory. It stays valid, for entries are never joined.
  std::uint32_t inode;     // the index
  std::uint32_t kind;      // or unknownKind
  std::string name;
};

inline bool isDotName(std::string_view name) { return name == "." || name == ".."; }

/// An index is used for searching, and given up with the first entry that is added.
class DirectoryEntries {
 public:
  /// Throws FileCorrupt unless the inode is a directory.
  DirectoryEntries(ExtfsDriver& driver, InodePtr inode);
  /// Gives a new directory its first block.
  static void InitializeDirectoryBlock(ExtfsDriver& driver, ExtfsInode& directory, std::uint32_t parent);

  ExtfsInode& inode() const { return *inode_; }

  /// Also finds "." and "..". The hint is a block of the directory.
  std::optional<Entry> LookupName(std::string_view name, std::optional<std::uint32_t> hint = {}) const;
  /// The first entry, or the one that follows another. Neither is "." or "..".
  std::optional<Entry> First() const { return FirstFrom(0); }
  std::optional<Entry> After(const Entry& entry) const;

  /// Where a name can be added; the directory grows if it must. The same name of an inode that is gone makes way.
  /// Throws FileCannotCreate for what is no name, and FileExists.
  std::uint64_t MakeRoom(std::string_view name);
  void AddEntry(std::uint64_t room, std::string_view name, std::uint32_t inode, std::uint32_t kind);
  void Redirect(const Entry& entry, std::uint32_t inode);
  void Clear(const Entry& entry, WritePhase phase);

 private:
  struct Search {
    std::optional<Entry> found;
    std::optional<std::uint64_t> room;  // the last entry of a block, if it can spare what the name needs
  };

  std::uint32_t blockSize() const;
  std::uint32_t blockCount() const;
  BlockRef GetDirBlock(std::uint64_t logical) const;
  Ext::DirectoryEntry RecordAt(Common::ByteView block, std::uint32_t place) const;
  std::optional<Entry> EntryAt(Common::ByteView block, std::uint64_t position) const;
  std::optional<Entry> FirstFrom(std::uint64_t position) const;
  std::optional<Entry> FindInBlock(std::string_view name, std::uint64_t logical) const;
  BlockSummary Summarise(std::uint64_t logical) const;
  Search FindEntry(std::string_view name) const;
  std::optional<Entry> HashedLookup(std::string_view name) const;
  void SelectBlocks(const BlockRef& node, std::uint32_t place, std::uint32_t hash,
                    std::vector<std::uint32_t>& blocks) const;
  /// From that position to the end of its block.
  std::span<std::byte> Change(const BlockRef& block, std::uint64_t position, WritePhase phase);
  void SetInodeNumber(std::uint64_t position, std::uint32_t number, WritePhase phase);

  ExtfsDriver& driver_;
  InodePtr inode_;
};

}  // namespace extfs
