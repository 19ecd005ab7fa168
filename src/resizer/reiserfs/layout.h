// ReiserFS as it lies on the disk: a boot area, the superblock, a bitmap, the journal, and then one tree of all files.
#pragma once

#include <array>
#include <boost/endian/buffers.hpp>
#include <cstddef>
#include <cstdint>
#include <string_view>

namespace resizer::Reiser {

using u16 = boost::endian::little_uint16_buf_t;
using u32 = boost::endian::little_uint32_buf_t;
using u64 = boost::endian::little_uint64_buf_t;

/// In the superblock, and once more in the journal's header.
struct JournalParameters {
  u32 start, device, blocks;
  u32 longestTransaction, magic, largestBatch, oldestCommit, oldestTransaction;
};
static_assert(sizeof(JournalParameters) == 32);

/// The rest of its block lists the ranges of object ids that are in use.
struct Superblock {
  static constexpr std::uint64_t place = 65536;
  static constexpr std::size_t oldSize = 76;
  static constexpr std::string_view magic35 = "ReIsErFs", magic36 = "ReIsEr2Fs", magicOwnJournal = "ReIsEr3Fs";
  static constexpr std::uint16_t cleanlyUnmounted = 1;
  static constexpr std::uint16_t hasErrors = 1;  // a state

  u32 blockCount, freeBlocks, rootBlock;
  JournalParameters journal;
  u16 blockSize;
  u16 objectIdsMaximum, objectIdsUsed;
  u16 unmountState;
  std::array<char, 10> magic;
  u16 state;
  u32 hashFunction;
  u16 treeHeight, bitmapBlocks, version, reservedForJournal;
  u32 inodeGeneration;  // 3.6 only, as all that follows
  u32 flags;
  std::array<std::uint8_t, 16> volumeId;
  std::array<char, 16> label;  // UTF-8
  std::array<std::byte, 88> unused;

  bool hasMagic(std::string_view text) const { return std::string_view(magic.data(), magic.size()).starts_with(text); }
  bool isOld() const { return hasMagic(magic35); }
};
static_assert(sizeof(Superblock) == 204 && offsetof(Superblock, inodeGeneration) == Superblock::oldSize);

/// Of the versions before 3.5.10, at a place of their own: in this form, or as above.
struct OldSuperblock {
  static constexpr std::uint64_t place = 8192;

  u32 blockCount, freeBlocks, rootBlock;
  u16 blockSize, objectIdsMaximum, objectIdsUsed, state;
  std::array<char, 12> magic;
};
static_assert(sizeof(OldSuperblock) == 32);

// The journal: a ring of transactions, each a description, the logged blocks and a commit.

/// In the block behind the ring.
struct JournalHeader {
  u32 lastFlushed;     // the id of a transaction
  u32 firstUnflushed;  // in the ring
  u32 mountId;
  JournalParameters parameters;
};

/// Followed by the homes of the logged blocks, as many as fit in front of the magic. The commit has the others.
struct TransactionDescription {
  static constexpr std::string_view magic = "ReIsErLB";
  static constexpr std::size_t magicFromEnd = 12;

  u32 id, length, mountId;
};

struct TransactionCommit {
  u32 id, length;
};

// The tree.

/// A leaf goes on with the heads of its items, whose bodies fill it from its end. Any other node has its keys, and
/// then one more child than keys.
struct NodeHead {
  static constexpr unsigned leaf = 1, highestLevel = 5;

  u16 level, count, freeBytes, reserved;
  std::array<u32, 4> rightKey;
};
static_assert(sizeof(NodeHead) == 24);

struct Key {
  /// In place of a folder: the item notes a file that is being deleted or cut short.
  static constexpr std::uint32_t ofUnfinishedWork = 0xFFFFFFFF;
  /// In place of an object: the item lists bad blocks.
  static constexpr std::uint32_t ofBadBlocks = 0xFFFFFFFF;
  /// The offset of a file's first blocks.
  static constexpr std::uint32_t startOfFile = 1;

  u32 folder, object;
  u32 offset;
  u32 kind;  // in the new form only its top four bits; the others belong to the offset
};

struct Child {
  u32 block;
  u16 usedBytes, reserved;
};

struct ItemHead {
  enum OldKind : std::uint32_t { oldStatData = 0, oldFolder = 500, oldIndirect = 0xFFFFFFFE };
  enum NewKind : std::uint32_t { statData = 0, indirect = 1 };

  Key key;
  u16 entries;
  u16 length, place;
  u16 version;

  bool isOld() const { return (version.value() & 0xFFF) == 0; }
  bool isStatData() const { return isOld() ? key.kind.value() == oldStatData : key.kind.value() >> 28 == statData; }
  /// Its body is the numbers of blocks; 0 is a hole.
  bool isIndirect() const { return isOld() ? key.kind.value() == oldIndirect : key.kind.value() >> 28 == indirect; }
};
static_assert(sizeof(ItemHead) == 24);

struct OldStatData {
  u16 mode, links, owner, group;
  u32 size;
  std::array<u32, 5> rest;
};
static_assert(sizeof(OldStatData) == 32);

struct StatData {
  u16 mode, attributes;
  u32 links;
  u64 size;
  u32 owner, group;
  u32 accessTime, modificationTime, changeTime;
  u32 sectors, generation;
};
static_assert(sizeof(StatData) == 44);

/// A folder's item has these, and then the names in reverse order.
struct EntryHead {
  static constexpr std::uint16_t isVisible = 4;

  u32 offset, folder, object;
  u16 namePlace, state;
};
static_assert(sizeof(EntryHead) == 16);

}  // namespace resizer::Reiser
