// The fields of an ext inode whose meaning depends on the features of its volume.
#pragma once

#include "common/byte_view.h"
#include "resizer/ext/inode.h"

namespace resizer::Ext {

/// A record is an inode in the size that its volume gives it.
inline Inode inodeIn(std::span<const std::byte> record) { return Common::ByteView(record).at<Inode>(0).value(); }

/// Into the beginning of the bytes.
template <class Structure>
void store(std::span<std::byte> bytes, const Structure& structure) {
  std::memcpy(bytes.first(sizeof structure).data(), &structure, sizeof structure);
}

/// The block of its extended attributes; 0: none.
std::uint64_t GetFileAclBlock(const Inode& inode, const Superblock& super);
void SetFileAclBlock(Inode& inode, const Superblock& super, std::uint64_t block);

/// With those of its map and of its attributes. A count that can't be is CorruptInode.
std::uint64_t GetInodeBlocks(const Inode& inode, const Superblock& super);
void setInodeBlocks(Inode& inode, const Superblock& super, std::uint64_t blocks);

/// Whether its pointers are such, and no link's target or device's numbers.
bool hasMap(const Inode& inode, const Superblock& super);

// The first block that has to be read to find its first data, and to walk its map. 0: none.
std::uint64_t GetFirstBlockPointer(const Inode& inode);
std::uint64_t GetFirstIndirectPointer(const Inode& inode);

/// Those that change when the file is merely read.
void ClearVolatileInodeFields(std::span<std::byte> record, std::uint32_t fileSystemType);

}  // namespace resizer::Ext
