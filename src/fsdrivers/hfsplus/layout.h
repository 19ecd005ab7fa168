// What lies on an HFS+ volume, as Apple's Technical Note TN1150 describes it. Its numbers are big-endian.
#pragma once

#include <array>
#include <boost/endian/buffers.hpp>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "common/byte_view.h"
#include "fsdrivers/framework/errors.h"

namespace hfsplus {

using u16 = boost::endian::big_uint16_buf_t;
using u32 = boost::endian::big_uint32_buf_t;
using u64 = boost::endian::big_uint64_buf_t;
// Of journals and backups.
using le16 = boost::endian::little_uint16_buf_t;
using le32 = boost::endian::little_uint32_buf_t;
using le64 = boost::endian::little_uint64_buf_t;
using Bytes = std::vector<std::byte>;
using FileLocked = FileError<Common::ErrorCode::fileSharing>;

template <class T>
std::span<const std::byte> bytesOf(const T& structure) {
  return std::as_bytes(std::span(&structure, 1));
}

template <class T>
T load(Common::ByteView bytes, std::uint64_t offset = 0) {
  const std::optional<T> value = bytes.at<T>(offset);
  if (!value) throw FileCorrupt();
  return *value;
}

inline void append(Bytes& bytes, std::span<const std::byte> more) {
  std::copy(more.begin(), more.end(), std::back_inserter(bytes));
}

template <class Number>
void add(Number& field, std::int64_t amount) {
  field = static_cast<typename Number::value_type>(field.value() + amount);
}

consteval std::uint32_t fourCharacters(const char (&text)[5]) {
  return static_cast<std::uint32_t>(text[0] << 24 | text[1] << 16 | text[2] << 8 | text[3]);
}

/// Every file and folder has one.
namespace NodeId {
inline constexpr std::uint32_t rootFolder = 2, extentsFile = 3, catalogFile = 4, allocationFile = 6, startupFile = 7,
                               attributesFile = 8, firstOfUsers = 16;
}

enum class ForkType : std::uint8_t { data = 0, resource = 0xFF };

struct ExtentDescriptor {
  u32 startBlock, blockCount;
};
using ExtentRecord = std::array<ExtentDescriptor, 8>;

struct ForkData {
  u64 logicalSize;
  u32 clumpSize;  // in bytes: by how much it likes to grow
  u32 totalBlocks;
  ExtentRecord extents;  // the first ones
};
static_assert(sizeof(ForkData) == 80);

/// At byte 1,024, and again as many bytes before the end.
struct VolumeHeader {
  static constexpr std::uint64_t distance = 1024;
  static constexpr std::uint16_t plusSignature = 0x482B, extendedSignature = 0x4858;
  enum Attribute : std::uint32_t {
    hardwareLock = 0x80,
    unmounted = 0x100,
    inconsistent = 0x800,
    idsReused = 0x1000,
    journaled = 0x2000,
    damageFound = 0x4000,
    softwareLock = 0x8000,
    encryptsFiles = 0x40000000
  };

  u16 signature, version;
  u32 attributes, lastMountedVersion, journalInfoBlock;
  u32 createDate, modifyDate, backupDate, checkedDate;
  u32 fileCount, folderCount;
  u32 blockSize, totalBlocks, freeBlocks;
  u32 nextAllocation, resourceClumpSize, dataClumpSize, nextCatalogId;
  u32 writeCount;
  u64 encodings;
  std::array<u32, 8> finderInfo;
  ForkData allocationFile, extentsFile, catalogFile, attributesFile, startupFile;

  bool has(std::uint32_t attribute) const { return attributes.value() & attribute; }
  bool isExtended() const { return signature.value() == extendedSignature; }
};
static_assert(sizeof(VolumeHeader) == 512 && offsetof(VolumeHeader, allocationFile) == 112);

// B-trees.

struct NodeDescriptor {
  enum Kind : std::int8_t { leaf = -1, index, header, map };

  u32 forwardLink, backwardLink;
  std::int8_t kind;
  std::uint8_t height;  // 1 for leaves
  u16 recordCount, reserved;
};
static_assert(sizeof(NodeDescriptor) == 14);

/// The first record of node 0. Its third one begins the map of the nodes in use.
struct TreeHeader {
  static constexpr std::uint32_t variableIndexKeys = 4;  // an attribute
  static constexpr std::uint8_t binaryCompare = 0xBC;

  u16 depth;
  u32 rootNode, leafRecords, firstLeafNode, lastLeafNode;
  u16 nodeSize, longestKey;
  u32 totalNodes, freeNodes;
  u16 reserved1;
  u32 clumpSize;
  std::uint8_t type, compareType;
  u32 attributes;
  std::array<u32, 16> reserved2;
};
static_assert(sizeof(TreeHeader) == 106);

// The catalog.

/// The name follows, as many units of 16 bits.
struct CatalogKeyStart {
  u16 keyLength;
  u32 parentId;
  u16 nameLength;
};

struct Permissions {
  enum Type : std::uint16_t {
    fifo = 0x1000,
    characterDevice = 0x2000,
    folder = 0x4000,
    blockDevice = 0x6000,
    regularFile = 0x8000,
    symbolicLink = 0xA000,
    socket = 0xC000,
    typeMask = 0xF000
  };
  static constexpr std::uint8_t compressed = 0x20;  // an owner flag

  u32 owner, group;  // of a hard link in a chain: the ids of the links before and behind it
  std::uint8_t adminFlags, ownerFlags;
  u16 mode;
  u32 special;  // of a hard link: the number of its file. Of that file: its links. Of a device: its numbers.

  std::uint16_t type() const { return mode.value() & typeMask; }
};

struct FinderInfo {
  static constexpr std::uint16_t hasBeenInited = 0x100, nameLocked = 0x1000, invisible = 0x4000;

  u32 fileType, creator;  // of a folder: the place of its window
  u16 flags;
  std::array<std::byte, 22> rest;
};

/// A folder's ends in front of the forks.
struct CatalogRecord {
  enum Type : std::uint16_t { folder = 1, file, folderThread, fileThread };
  enum Flag : std::uint16_t {
    locked = 1,
    hasThread = 2,
    countsFolders = 0x10,  // all folders of an HFSX volume
    hasLinkChain = 0x20,
    holdsLinkToFolder = 0x40
  };

  u16 type, flags;
  union {
    u32 valence;    // of a folder: its items
    u32 firstLink;  // of a file whose hard links form a chain
  };
  u32 id;
  u32 createDate, contentModDate, attributeModDate, accessDate, backupDate;
  Permissions permissions;
  FinderInfo finder;
  u32 textEncoding;
  u32 folderCount;  // of a folder that countsFolders: how many of its items are folders
  ForkData dataFork, resourceFork;

  bool isFolder() const { return type.value() == folder; }
  bool has(Flag flag) const { return flags.value() & flag; }
  std::size_t size() const { return isFolder() ? offsetof(CatalogRecord, dataFork) : sizeof(CatalogRecord); }
  const ForkData& fork(ForkType which) const { return which == ForkType::data ? dataFork : resourceFork; }
};
static_assert(sizeof(CatalogRecord) == 248 && offsetof(CatalogRecord, dataFork) == 88);

/// Under an item's id and the empty name: leads to its key. Its name follows.
struct ThreadRecord {
  u16 type, reserved;
  u32 parentId;
  u16 nameLength;
};

// The other two trees.

struct ExtentsOverflowFileKey {
  u16 keyLength;
  ForkType fork;
  std::uint8_t pad;
  u32 fileId;
  u32 startBlock;  // of the fork
};
static_assert(sizeof(ExtentsOverflowFileKey) == 12);

/// The name follows.
struct AttributeKeyStart {
  u16 keyLength, pad;
  u32 fileId;
  u32 startBlock;  // 0 but for further extents
  u16 nameLength;
};

/// A length and the value follow, or a fork, or further extents of that.
struct AttributeRecordStart {
  enum Type : std::uint32_t { inlineData = 0x10, forkData = 0x20, extents = 0x30 };

  u32 type, reserved;
};

}  // namespace hfsplus
