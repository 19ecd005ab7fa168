// Finds the clusters in which a ReFS volume keeps its own structures, as opposed to what its files hold.
#pragma once

#include "resizer/framework/bitmap.h"
#include "resizer/refs/page_tree.h"

namespace resizer::Refs {

/// Those of the given pages and of all that their references lead to, whatever the table. All of them can be read.
Bitmap findMetadata(const BTreeTraverser& trees, std::uint64_t clusterCount, std::vector<PageReference> references,
                    std::span<const std::uint64_t> pages);

}  // namespace resizer::Refs
