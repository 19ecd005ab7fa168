// Makes an index of sorted entries, from its leaves up.
#pragma once

#include "resizer/ntfs/writing/node_builder.h"

namespace resizer::Ntfs {

struct IndexTree {
  Bytes root;    // the value of its attribute
  Bytes blocks;  // ready for the disk, from the allocation's first on
};

/// With the fewest blocks, and then with the fewest bytes in the levels above. The root's value may have so many bytes.
IndexTree buildIndexTree(const std::vector<Bytes>& entries, const IndexRoot& header, std::size_t rootRoom);

}  // namespace resizer::Ntfs
