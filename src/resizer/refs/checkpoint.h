// The way from the superblock of a ReFS volume to the roots of its trees.
#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "resizer/refs/page.h"

namespace resizer::Refs {

/// Where a page that has no parent holds the reference to itself. Its checksum is taken with zeros there.
struct OwnReference {
  u32 place, size;
};

struct SuperblockPage {
  PageHeader header;
  std::array<std::byte, 32> unused1;
  u32 checkpointsPlace, checkpointCount;  // a page's number each
  OwnReference own;
  std::array<std::byte, 64> unused2;
};
static_assert(sizeof(SuperblockPage) == 160);

/// The state of the whole volume at one time.
struct CheckpointPage {
  enum Root { ObjectTable = 0, ClusterAllocator = 2, RootCount = 6 };

  PageHeader header;
  std::array<std::byte, 8> unused1;
  OwnReference own;
  u64 sequence;
  std::array<std::byte, 16> unused2;
  u32 rootCount;
  u32 firstRootPlace;  // those of the others follow
};
static_assert(sizeof(CheckpointPage) == 96);

/// Throws CorruptNode for what is damaged.
class Checkpoint {
 public:
  /// Throws for a page that it can't read.
  using ReadPage = std::function<std::vector<std::byte>(std::uint64_t page)>;

  /// The newest one that is sound. All must be readable: an older one takes what was written since for free space.
  /// pageCount: all of the volume's.
  Checkpoint(const ReadPage& read, std::uint64_t pageCount);

  PageReference root(std::size_t index) const;
  /// Of all checkpoints.
  const std::vector<std::uint64_t>& places() const { return places_; }

 private:
  std::vector<std::uint64_t> places_;
  std::vector<std::byte> page_;
  std::uint64_t pageCount_;
};

}  // namespace resizer::Refs
