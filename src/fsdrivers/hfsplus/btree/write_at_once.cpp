// How a change of several nodes reaches the disk in one step, also where the volume has no journal. The nodes go to
// borrowed blocks first. One write of the volume header, which is a single sector, makes those the file's; then their
// own places get them too, and the header leads there again.
#include "fsdrivers/hfsplus/hfsplus_driver.h"

namespace hfsplus {

namespace {

/// They go to the disk twice. A move is worth more of that than any other change.
constexpr std::uint64_t mostBytesOfMove = 16 << 20, mostBytesOfOthers = 2 << 20;

/// Joins the closest ones until there are so few. What lies between them goes along.
void joinUntil(std::vector<Area>& areas, std::size_t most) {
  while (areas.size() > most) {
    const auto gapBehind = [](const Area& one, const Area& next) { return next.first - one.end(); };
    auto best = areas.begin();
    for (auto one = areas.begin(); one + 1 != areas.end(); ++one) {
      if (gapBehind(one[0], one[1]) < gapBehind(best[0], best[1])) best = one;
    }
    *best = Area::between(best[0].first, best[1].end());
    areas.erase(best + 1);
  }
}

}  // namespace

std::vector<Area> SpecialFileWithBTree::blocksOf(const std::vector<std::uint32_t>& numbers) const {
  const std::uint64_t blockSize = fork_.blockSize();
  std::vector<Area> areas;
  for (const std::uint64_t number : numbers) {
    const std::uint64_t first = number * nodeSize(), last = first + nodeSize() - 1;
    const Area blocks = Area::between(first / blockSize, last / blockSize + 1);
    if (areas.empty() || areas.back().end() < blocks.first) {
      areas.push_back(blocks);
    } else {
      areas.back() = Area::between(areas.back().first, blocks.end());
    }
  }
  return areas;
}

void SpecialFileWithBTree::giveBack(const ExtentsDescriptorArray& places) {
  for (const Area& area : places.areas()) driver_.GetAllocationFile().freeNow(area);
}

std::optional<SpecialFileWithBTree::Detour> SpecialFileWithBTree::planDetour(std::uint64_t mostBytes) {
  freeRemovedNodes();
  const std::vector<std::uint32_t> changed = nodes().changedInPlace();
  if (changed.size() <= 1) return Detour{{}, {}, fork_};  // one write as it is

  // Each stretch may cut an extent in two, and the header has room for only so many.
  const std::size_t known = fork_.extents.areas().size();
  std::vector<Area> blocks = blocksOf(changed);
  for (std::size_t most = (std::max(fork_.extents.inRecord, known) - known) / 2; most != 0; --most) {
    joinUntil(blocks, most);
    std::uint32_t count = 0;
    for (const Area& area : blocks) count += area.count;
    if (std::uint64_t{count} * fork_.blockSize() > mostBytes) return std::nullopt;
    const ExtentsDescriptorArray places = driver_.GetAllocationFile().Borrow(*this, count);
    if (places.totalBlocks() < count) return std::nullopt;
    const ExtentsDescriptorArray extents = fork_.extents.withReplaced(blocks, places);
    if (extents.recordCount() == 1) return Detour{blocks, places, {driver_, fork_.blockSize(), extents}};
    giveBack(places);
  }
  return std::nullopt;
}

void SpecialFileWithBTree::switchTo(const Fork& fork) {
  fork_ = fork;
  forkData_.extents = fork_.extents.GetRecord(0);
  driver_.writeHeaderBack();
}

void SpecialFileWithBTree::writeThrough(const Detour& detour) {
  if (detour.blocks.empty()) return Flush();
  const Fork home = fork_;
  try {
    for (const Area& area : detour.blocks) home.copyTo(detour.fork, area);
    fork_ = detour.fork;
    Flush();
  } catch (const Common::Error&) {
    // A bad sector there, or between the nodes, keeps none of them from their own places.
    fork_ = home;
    giveBack(detour.places);
    return Flush();
  }
  switchTo(detour.fork);
  for (const Area& area : detour.blocks) fork_.copyTo(home, area);
  driver_.WriteBackDirtyBlocks();
  switchTo(home);
  giveBack(detour.places);
}

void SpecialFileWithBTree::WriteBack() {
  if (nodes().changedBytes() == 0) return;
  const std::optional<Detour> detour = planDetour(mostBytesOfOthers);
  detour ? writeThrough(*detour) : Flush();
}

bool SpecialFileWithBTree::editAtOnce(const std::function<void()>& change) {
  driver_.writeTreesBack();
  std::optional<Detour> detour;
  try {
    driver_.edit([&] {
      change();
      detour = planDetour(mostBytesOfMove);
      if (!detour) throw FileDiskFull();
    });
  } catch (const FileDiskFull&) {
    return false;
  }
  writeThrough(*detour);
  return true;
}

}  // namespace hfsplus
