/*
 * Walks a table stored as a tree of pages. levels_ is the path from the root to the current node,
 * and each level remembers which row comes next. Next goes through the leaves in order, Find
 * descends by key, and FindExact compares all rows from the start; the latter two begin with
 * Reset. LoadChild is the one way down and checks a page before it joins the path.
 */
#include "fsdrivers/refs/table_cursor.h"

#include "resizer/refs/directory_rows.h"

using namespace resizer::Refs;

ReFSDriver::TableCursor::TableCursor(ReFSDriver& driver, std::uint64_t objectId, const PageReference& root)
    : driver_(driver), objectId_(objectId) {
  LoadChild(root);
}

// The row must be the one this cursor returned last, because the page is taken from the deepest
// level. The new cursor holds that page itself and starts before the first row.
ReFSDriver::TableCursor ReFSDriver::TableCursor::Embedded(const Row& row) const {
  return {driver_, objectId_, Level{levels_.back().page, Node(row.value)}};
}

void ReFSDriver::TableCursor::LoadChild(const PageReference& reference) {
  // A sum can be forged: pages that hold each other, or share a child, must not keep a listing busy for ever.
  constexpr std::size_t deepest = 32;
  const std::uint64_t number = reference.page.value();
  if (!reference.isValid(driver_.pageCount()) || levels_.size() == deepest || visited_.contains(number)) {
    throw FileCorrupt();
  }
  const BlockRef page = driver_.GetCheckedPage(number, reference.checksum.value());
  const auto header = page.load<PageHeader>(0);
  // A right checksum doesn't show that the page belongs here: it must also name its own number and
  // this table's object.
  if (header.page.value() != number || !header.belongsTo(objectId_)) throw FileCorrupt();
  levels_.push_back({page, Node::ofPage(page.view())});
  visited_.insert(number);
}

void ReFSDriver::TableCursor::Reset() {
  levels_.erase(levels_.begin() + 1, levels_.end());
  levels_.front().next = 0;
  // Otherwise a second walk would meet its own children as already visited and throw.
  visited_.clear();
}

std::optional<Row> ReFSDriver::TableCursor::Next() {
  for (;;) {
    Level& level = levels_.back();
    if (level.next < level.node.size()) {
      // Advanced before the descent, so that the walk goes on with the following row once the
      // child is used up and popped.
      const Row row = level.node[level.next++];
      if (!level.node.isBranch()) return row;
      // Adding a level may move the others in memory, so the reference must not be used after
      // this.
      LoadChild(row.child());
    } else if (levels_.size() > 1) {
      levels_.pop_back();
    } else {
      return std::nullopt;
    }
  }
}

std::optional<Row> ReFSDriver::TableCursor::Find(const Comparison& comparison) {
  // An empty node ends the search here; below, its size less one would wrap around.
  for (Reset(); levels_.back().node.size() != 0;) {
    Level& level = levels_.back();
    // The last row of a branch takes all that is left, whatever its key.
    std::size_t low = 0, high = level.node.size() - 1;
    while (low < high) {
      const std::size_t middle = (low + high) / 2;
      // Looks for the first key not below the wanted one. With five rows and a key between rows 1
      // and 2, middle 2 sets high to 2, middle 1 sets low to 2, and row 2 is taken. A match sets
      // both to middle and ends the loop.
      const int order = comparison.compare(level.node[middle].key);
      if (order <= 0) high = middle;
      if (order >= 0) low = middle + (order > 0);
    }
    level.next = low + 1;
    const Row row = level.node[low];
    // The search ends at the nearest row, not always at a match, so a leaf's row is compared once
    // more.
    if (!level.node.isBranch()) return comparison.compare(row.key) == 0 ? std::optional(row) : std::nullopt;
    LoadChild(row.child());
  }
  return std::nullopt;
}

std::optional<Row> ReFSDriver::TableCursor::FindExact(std::span<const std::byte> key) {
  Reset();
  std::optional<Row> row = Next();
  while (row && !std::ranges::equal(row->key.bytes(), key)) row = Next();
  return row;
}

PageRun checkedRun(const Row& row, std::uint64_t pageCount) {
  constexpr std::uint64_t mostChecksums = 2047;
  const auto key = row.key.at<RegionKey>(0);
  const auto run = row.value.at<PageRun>(0);
  if (!run || row.key.size() != sizeof *key) throw FileCorrupt();
  const std::uint64_t first = run->firstInFile.value(), count = run->count.value(), page = run->firstPage.value();
  const std::uint64_t usable = pageCount - reservedPages, checksums = run->checksumsSize.value();
  // Three checked pages need exactly three sums. The limit on the count comes first and keeps the
  // product from overflowing.
  const bool hasItsChecksums = run->checksumKind.value() == PageRun::crc64
                                   ? count <= mostChecksums && checksums == count * sizeof(u64)
                                   : run->checksumKind.value() == PageRun::unchecked && checksums == 0;
  // The sum test refuses both an empty run and one that wraps around. Subtracting keeps the page
  // test from overflowing: with 100 usable pages, a run from page 90 may have 10 pages, not 11.
  if (first != key->first.value() || count != key->count.value() || first + count <= first || page == 0 ||
      page >= usable || count > usable - page || !hasItsChecksums || checksums > row.value.size() - sizeof *run) {
    throw FileCorrupt();
  }
  return *run;
}
