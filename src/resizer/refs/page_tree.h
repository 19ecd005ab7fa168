// Walks the trees of a ReFS volume through its processor.
#pragma once

#include <functional>
#include <set>

#include "resizer/framework/fs_processor.h"
#include "resizer/refs/node.h"

namespace resizer::Refs {

/// Reads the rows of a volume's trees in the order of their keys. Throws CorruptNode where one is damaged.
class BTreeTraverser {
 public:
  /// Answers whether the search is over.
  using OnRow = std::function<bool(Common::ByteView key, Common::ByteView value)>;

  /// pageCount: all of the volume's.
  BTreeTraverser(const FSProcessor& volume, std::uint32_t sectorSize, std::uint64_t pageCount)
      : volume_(volume), sectorSize_(sectorSize), pageCount_(pageCount) {}

  std::vector<std::byte> readPages(std::uint64_t first, std::uint64_t count = 1) const;
  bool isValid(const PageReference& reference) const { return reference.isValid(pageCount_); }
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
