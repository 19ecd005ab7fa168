// The pages of ReFS, each checked by a sum that its parent keeps, and the trees that they make up.
#pragma once

#include <boost/endian/buffers.hpp>
#include <functional>
#include <set>
#include <span>

#include "common/byte_view.h"
#include "resizer/framework/fs_processor.h"

namespace resizer::Refs {

using u16 = boost::endian::little_uint16_buf_t;
using u32 = boost::endian::little_uint32_buf_t;
using u64 = boost::endian::little_uint64_buf_t;

constexpr std::uint64_t pageSize = 16384;

/// CRC-64/NVME.
std::uint64_t HashBytes64(std::span<const std::byte> bytes);

struct PageReference {
  static constexpr std::uint32_t crc64 = 0x08020000, crc64Size = 8;

  u64 page;  // counted from the volume's start
  u32 checksumKind, checksumSize;
  u64 checksum;
};
static_assert(sizeof(PageReference) == 24);

/// Whether the page is the one that the reference means, undamaged.
bool checkRefsPageReference(std::span<const std::byte, pageSize> page, const PageReference& reference);

/// Reads the rows of a volume's trees in the order of their keys. Throws CorruptNode where one is damaged.
class TreeReader {
 public:
  /// Answers whether the search is over.
  using OnRow = std::function<bool(Common::ByteView key, Common::ByteView value)>;

  /// pageCount: pages that a tree may use.
  TreeReader(const FSProcessor& volume, std::uint32_t sectorSize, std::uint64_t pageCount)
      : volume_(volume), sectorSize_(sectorSize), pageCount_(pageCount) {}

  std::vector<std::byte> readPage(std::uint64_t page) const;
  bool isValid(const PageReference& reference) const;
  void Traverse(const PageReference& root, std::uint64_t objectId, const OnRow& onRow) const;

 private:
  struct Walk {
    std::uint64_t objectId;
    const OnRow& onRow;
    std::set<std::uint64_t> visited;
  };
  bool traverse(const PageReference& reference, Walk& walk, unsigned depth) const;

  const FSProcessor& volume_;
  const std::uint32_t sectorSize_;
  const std::uint64_t pageCount_;
};

}  // namespace resizer::Refs
