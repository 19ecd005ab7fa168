// How a change of several nodes reaches the disk in one step, also where the volume has no journal. The nodes go to
// borrowed blocks first. One write of the volume header, which is a single sector, makes those the file's; then their
// own places get them too, and the header leads there again.
#include "fsdrivers/hfsplus/hfsplus_driver.h"

namespace hfsplus {

namespace {

/// It goes to the disk twice.
constexpr std::uint64_t largestDetour = 16 << 20;

std::uint32_t countOf(const std::vector<Area>& areas) {
  std::uint32_t count = 0;
  for (const Area& area : areas) count += area.count;
  return count;
}

/// With what lies between them.
void joinClosest(std::vector<Area>& areas) {
  std::size_t best = 1;
  const auto gapBefore = [&](std::size_t index) { return areas[index].first - areas[index - 1].end(); };
  for (std::size_t i = 2; i < areas.size(); ++i) {
    if (gapBefore(i) < gapBefore(best)) best = i;
  }
  areas[best - 1] = Area::between(areas[best - 1].first, areas[best].end());
  areas.erase(areas.begin() + static_cast<std::ptrdiff_t>(best));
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

/// The header has room for only so many extents. Where the changes lie further apart, what is between them goes along.
std::optional<SpecialFileWithBTree::Detour> SpecialFileWithBTree::planDetour() {
  freeRemovedNodes();
  const std::vector<std::uint32_t> changed = nodes().changedInPlace();
  if (changed.size() <= 1) return Detour{{}, {}, fork_};  // one write as it is
  if (fork_.extents.recordCount() > 1) return std::nullopt;
  for (std::vector<Area> blocks = blocksOf(changed);; joinClosest(blocks)) {
    const std::uint32_t count = countOf(blocks);
    if (std::uint64_t{count} * fork_.blockSize() > largestDetour) return std::nullopt;
    const ExtentsDescriptorArray places = driver_.GetAllocationFile().Borrow(*this, count);
    if (places.totalBlocks() < count) return std::nullopt;
    const ExtentsDescriptorArray extents = fork_.extents.withReplaced(blocks, places);
    if (extents.recordCount() <= 1) return Detour{blocks, places, {driver_, fork_.blockSize(), extents}};
    giveBack(places);
    if (blocks.size() == 1) return std::nullopt;
  }
}

void SpecialFileWithBTree::switchTo(const Fork& fork) {
  fork_ = fork;
  forkData_.extents = fork_.extents.GetRecord(0);
  driver_.writeHeaderBack();
}

bool SpecialFileWithBTree::editAtOnce(const std::function<void()>& change) {
  driver_.writeTreesBack();
  std::optional<Detour> detour;
  try {
    driver_.edit([&] {
      change();
      detour = planDetour();
      if (!detour) throw FileDiskFull();
    });
  } catch (const FileDiskFull&) {
    return false;
  }

  const Fork home = fork_;
  try {
    for (const Area& area : detour->blocks) home.copyTo(detour->fork, area);
    fork_ = detour->fork;
    Flush();
  } catch (const Common::Error&) {
    fork_ = home;
    giveBack(detour->places);
    throw;
  }
  switchTo(detour->fork);
  for (const Area& area : detour->blocks) fork_.copyTo(home, area);
  driver_.WriteBackDirtyBlocks();
  switchTo(home);
  giveBack(detour->places);
  return true;
}

}  // namespace hfsplus
