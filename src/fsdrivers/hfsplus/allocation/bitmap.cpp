/*
 * Keeps the free blocks as whole runs in two indexes, one sorted by first block and one by length,
 * along with their total. Changes go through insert and erase, so that the three stay in step.
 * MarkUsed splits a run, MarkFree merges neighbours, and the searches use whichever index fits.
 */
#include "fsdrivers/hfsplus/allocation/bitmap.h"

namespace hfsplus {

void Bitmap::insert(Area run) {
  if (run.isEmpty()) return;
  byPlace_.emplace(run.first, run.count);
  byLength_.emplace(run.count, run.first);
  freeCount_ += run.count;
}

void Bitmap::erase(Area run) {
  if (run.isEmpty()) return;
  byPlace_.erase(run.first);
  byLength_.erase({run.count, run.first});
  freeCount_ -= run.count;
}

Area Bitmap::runAround(std::uint32_t block) const {
  const auto behind = byPlace_.upper_bound(block);
  if (behind == byPlace_.begin()) return {};
  const Area run{std::prev(behind)->first, std::prev(behind)->second};
  return block < run.end() ? run : Area();
}

Area Bitmap::GetFirstFreeRun(std::uint32_t from) const {
  if (const Area run = runAround(from); !run.isEmpty()) return Area::between(from, run.end());
  const auto next = byPlace_.lower_bound(from);
  return next == byPlace_.end() ? Area() : Area{next->first, next->second};
}

Area Bitmap::SearchFree(std::uint32_t wanted, std::uint32_t place, std::uint32_t least) const {
  const Area next = GetFirstFreeRun(place);
  if (next.count >= (next.first == place ? least : wanted)) return next;
  if (byLength_.empty() || byLength_.rbegin()->first < least) return {};
  // Capping the wanted length at the longest one makes sure that something is found: with runs of
  // 3 and 8 blocks, 5 finds the 8, and so does 9.
  const auto best = byLength_.lower_bound({std::min(wanted, byLength_.rbegin()->first), 0});
  return {best->second, best->first};
}

void Bitmap::MarkUsed(Area area) {
  Area run = runAround(area.first);
  if (area.end() > run.end()) throw FileCorrupt();
  // Taking 12 to 14 out of a run from 10 to 19 leaves 10 to 11 and 15 to 19.
  erase(run);
  insert(run.TakeFront(area.first - run.first));
  run.TakeFront(area.count);
  insert(run);
}

void Bitmap::MarkFree(Area area) {
  if (holdsFree(area)) throw FileCorrupt();
  const Area before = area.first == 0 ? Area() : runAround(area.first - 1);
  const Area behind = runAround(static_cast<std::uint32_t>(area.end()));
  erase(before);
  erase(behind);
  insert(Area::Join(Area::Join(before, area), behind));
}

}  // namespace hfsplus
