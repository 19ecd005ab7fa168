/*
 * Follows checksummed references from the given ones on, round by round, and marks the clusters of
 * the pages that match them. These pages are not parsed as tree nodes: each is searched for the
 * bytes of further references, which make up the next round. Pages given by number are marked
 * without a checksum.
 */
#include "resizer/refs/metadata_search.h"

#include <algorithm>
#include <string_view>

#include "resizer/refs/boot_sector.h"

namespace resizer::Refs {

/// References are known by the kind and size of their checksum.
static void addReferences(std::span<const std::byte> page, std::vector<PageReference>& found) {
  constexpr std::string_view mark("\0\0\x02\x08\x08\0\0\0", 8);
  constexpr std::size_t markPlace = offsetof(PageReference, checksumKind), rarePart = 2;
  const std::string_view text(reinterpret_cast<const char*>(page.data()), page.size());
  // The search leaves out the mark's two leading zeros, and hasCrc64 compares them afterwards. A
  // match at 110 belongs to a reference at 110 - 8 - 2 = 100.
  for (std::size_t at = 0; (at = text.find(mark.substr(rarePart), at)) != text.npos; ++at) {
    // Nearer to the page's start the subtraction would wrap.
    if (at < markPlace + rarePart) continue;
    const auto reference = Common::ByteView(page).at<PageReference>(at - markPlace - rarePart);
    if (reference && reference->hasCrc64()) found.push_back(*reference);
  }
}

Bitmap findMetadata(const BTreeTraverser& trees, std::uint64_t clusterCount, std::vector<PageReference> references,
                    std::span<const std::uint64_t> pages) {
  constexpr std::uint64_t clusterPages = BootSector::clusterPages;
  Bitmap metadata(clusterCount), visited(clusterCount * clusterPages);
  const auto readCluster = [&](std::uint64_t cluster) { return trees.readPages(cluster * clusterPages, clusterPages); };
  for (const std::uint64_t page : pages) {
    const std::uint64_t cluster = page / clusterPages;
    if (!metadata.test(cluster)) readCluster(cluster);
    metadata.SetRange(cluster, cluster + 1, true);
  }
  while (!references.empty()) {
    // In page order the pages of one cluster follow each other, so one read serves them all in a
    // round.
    std::ranges::sort(references, {}, [](const PageReference& reference) { return reference.page.value(); });
    std::vector<PageReference> next;
    std::vector<std::byte> bytes;
    std::uint64_t cluster = clusterCount;
    for (const PageReference& reference : references) {
      const std::uint64_t page = reference.page.value();
      if (!trees.isValid(reference) || visited.test(page)) continue;
      if (page / clusterPages != cluster) bytes = readCluster(cluster = page / clusterPages);
      const auto content = std::span<const std::byte>(bytes).subspan(page % clusterPages * pageSize).first<pageSize>();
      // What a page still holds of its past may lead to one that has another use by now.
      if (!checkRefsPageReference(content, reference)) continue;
      // A page counts as visited only once its checksum matched, so a stale reference can't keep
      // out a good one to the same page. No page is searched twice, so loops of references come to
      // an end.
      visited.SetRange(page, page + 1, true);
      metadata.SetRange(cluster, cluster + 1, true);
      addReferences(content, next);
    }
    references = std::move(next);
  }
  return metadata;
}

}  // namespace resizer::Refs
