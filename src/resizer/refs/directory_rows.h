// The rows of a ReFS directory and of its files, as they lie on the disk.
#pragma once

#include "common/byte_view.h"
#include "resizer/refs/page.h"

namespace resizer::Refs {

/// The key of an entry goes on with its name, in UTF-16.
struct DirectoryKey {
  enum Type : std::uint16_t { itself = 0x10, entry = 0x30 };  // its own row holds a node with its attributes
  enum EntryType : std::uint16_t { file = 1, directory = 2 };

  u16 type, entryType;
};

/// In 100 ns since 1601.
struct Times {
  u64 creation, modification, change, access;
};

struct SubdirectoryValue {
  u64 objectId;
  std::array<std::byte, 8> unused1;
  Times times;
  std::array<std::byte, 16> unused2;
  u32 attributes, reparseTag;
};
static_assert(sizeof(SubdirectoryValue) == 72);

/// Opens a value that holds a node. What its owner has to say lies between the two.
struct EmbeddedNodeStart {
  u32 headerPlace;
  u16 ownerPlace;
  u16 unused;
};

/// Nothing when it doesn't fit there.
template <class T>
std::optional<T> ownerPartOf(Common::ByteView value) {
  const auto start = value.at<EmbeddedNodeStart>(0);
  if (!start || start->ownerPlace.value() < sizeof *start || start->headerPlace.value() > value.size()) {
    return std::nullopt;
  }
  return value.part(0, start->headerPlace.value()).at<T>(start->ownerPlace.value());
}

/// In front of the node with a file's attributes.
struct FileMetadata {
  Times times;
  u32 attributes;
  std::array<std::byte, 4> unused1;
  u64 identityLow, identityHigh;
  std::array<std::byte, 8> unused2;
  u64 size, allocatedSize;
  std::array<std::byte, 20> unused3;
  u32 reparseTag;
  std::array<std::byte, 12> unused4;
};
static_assert(sizeof(FileMetadata) == 116 && offsetof(FileMetadata, reparseTag) == 100);

struct AttributeKey {
  static constexpr std::uint32_t data = 0x80, reparseData = 0xC0;

  u64 number;
  u32 type;
  u16 unused;
};
static_assert(sizeof(AttributeKey) == 14);

inline const AttributeKey dataKey{u64(0x160), u32(AttributeKey::data), u16(0)};
inline const AttributeKey symbolicLinkKey{u64(0x44), u32(AttributeKey::reparseData), u16(0)};
inline const AttributeKey mountPointKey{u64(0xE4), u32(AttributeKey::reparseData), u16(0)};

/// In front of the node with a stream's runs of pages.
struct StreamInformation {
  std::array<std::byte, 20> unused1;
  u64 size;
  u64 validSize;  // what lies behind it reads as zeros
  std::array<std::byte, 8> unused2;
};
static_assert(sizeof(StreamInformation) == 44);

/// The key of a PageRun.
struct RegionKey {
  u64 first, count;
};

/// Opens the value of reparse data.
struct ResidentValue {
  u32 unused;
  u32 size, place;
};

}  // namespace resizer::Refs
