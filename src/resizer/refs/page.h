// The pages of ReFS as they lie on the disk, each checked by a sum that its parent keeps.
#pragma once

#include <array>
#include <boost/endian/buffers.hpp>
#include <span>

namespace resizer::Refs {

using u16 = boost::endian::little_uint16_buf_t;
using u32 = boost::endian::little_uint32_buf_t;
using u64 = boost::endian::little_uint64_buf_t;

constexpr std::uint64_t pageSize = 16384;
/// At the volume's end: the superblock, its copy, and one more. No reference leads there.
constexpr std::uint64_t reservedPages = 3;

/// Each names a tree.
namespace ObjectId {
inline constexpr std::uint64_t objectTable = 2, clusterAllocator = 13;
inline constexpr std::uint64_t volumeInformation = 0x500, rootDirectory = 0x600;
}  // namespace ObjectId

/// Keys of the volume information.
inline constexpr std::uint64_t labelKey = 0x510, upcaseKey = 0x530;

struct PageHeader {
  u64 page;  // its own number
  std::array<std::byte, 8> unused1;
  u64 zero, objectId;
  std::array<std::byte, 16> unused2;

  bool belongsTo(std::uint64_t object) const { return zero.value() == 0 && objectId.value() == object; }
};
static_assert(sizeof(PageHeader) == 48);

struct PageReference {
  static constexpr std::uint32_t crc64 = 0x08020000, crc64Size = 8;

  u64 page;  // counted from the volume's start
  u32 checksumKind, checksumSize;
  u64 checksum;

  bool hasCrc64() const { return checksumKind.value() == crc64 && checksumSize.value() == crc64Size; }
  /// pageCount: all of the volume's.
  bool isValid(std::uint64_t pageCount) const {
    return page.value() != 0 && page.value() < pageCount - reservedPages && hasCrc64();
  }
};
static_assert(sizeof(PageReference) == 24);

/// Pages of a file's data that follow each other. Their checksums come behind it, if it has any.
struct PageRun {
  static constexpr std::uint32_t unchecked = 0x08000000, crc64 = 0x08020001;

  u64 firstInFile, count;
  u64 firstPage;
  u32 checksumKind, checksumsSize;
};
static_assert(sizeof(PageRun) == 32);

/// CRC-64/NVME.
std::uint64_t HashBytes64(std::span<const std::byte> bytes);

/// Whether the page is the one that the reference means, undamaged.
bool checkRefsPageReference(std::span<const std::byte, pageSize> page, const PageReference& reference);

}  // namespace resizer::Refs
