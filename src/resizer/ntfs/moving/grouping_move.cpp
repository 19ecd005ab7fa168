// Carries out the plan for larger clusters.

#include "fdisk/buffer.h"
#include "resizer/framework/copy_pipeline.h"
#include "resizer/ntfs/moving/grouping_plan.h"
#include "resizer/ntfs/records/table_writer.h"

namespace resizer::Ntfs {

// load hands the table's slots to the copier as they are, so both must mark an empty slot alike.
static_assert(BlockTable::zeros == BatchCopier::zeros);

// Reads the groups slot by slot into one buffer, each as one cluster of the destination, and notes
// their positions in clusters: 3 groups of 4 slots make 12 units and 3 numbers.
void GroupingPlan::load(const BatchCopier& copier, std::span<const std::uint64_t> groups,
                        std::span<std::uint64_t> clusters, std::byte* buffer) const {
  std::vector<std::uint64_t> units;
  for (std::size_t i = 0; i < groups.size(); ++i) {
    clusters[i] = positions_.Get(groups[i]);
    for (std::uint32_t slot = 0; slot < groups_.groupSize(); ++slot) units.push_back(groups_.slot(groups[i], slot));
  }
  copier.PrepareCopyBatch(units, clusters.first(groups.size()), buffer);
  const std::size_t size = task_.to.geometry.clusterSize();
  // The span reaches to the end of the batch, so a unit that runs over several groups can be
  // unpacked across them.
  for (std::size_t i = 0; i < groups.size(); ++i)
    groups_.unpack(groups[i], {buffer + i * size, (groups.size() - i) * size});
}

void GroupingPlan::CopyGrowModeData(BatchCopier& copier) const {
  const std::uint64_t size = task_.to.geometry.clusterSize(), total = order_.size();
  const std::uint64_t capacity =
      std::min(readAhead_, total) + std::min(dataBatchSize / size, FSProcessor::pipelineBuffers * total);
  Fdisk::AlignedBuffer buffer(capacity * size);
  std::vector<std::uint64_t> clusters(capacity), groups;
  BlockCopyPipeline pipeline(clusters, capacity, buffer.data(), copier.destination(), copier.source().drive());
  for (std::uint64_t turn = 0, held = 0; turn < total;) {
    // The batch ends before a unit that it would cut, for load needs a unit's groups side by side.
    std::uint64_t end = std::min(total, turn + pipeline.capacity() - held);
    while (end < total && groups_.continuesUnit(order_.Get(end))) --end;
    for (groups.clear(); turn < end; ++turn) groups.push_back(order_.Get(turn));
    load(copier, groups, pipeline.numbers().subspan(held), pipeline.buffer() + held * size);

    const std::uint64_t loaded = held + groups.size();
    // The last groups read stay behind unwritten: with 3 held, 8 more loaded and a readAhead_ of
    // 3, 8 of 11 are written. FillBlockMap gives out places on that same delay, so the two must
    // change together. The last batch holds nothing back.
    held = turn == total ? 0 : std::min(readAhead_, loaded);
    pipeline.Write(loaded - held);
    // Only on one drive is anything held, and there the pipeline has one slot and no thread.
    std::memmove(buffer.data(), buffer.data() + (loaded - held) * size, held * size);
    std::memmove(clusters.data(), clusters.data() + (loaded - held), held * sizeof clusters[0]);
  }
  pipeline.Finish();
}

/// What lies between and behind the data of a group that stays is somebody else's, and must become zeros.
void GroupingPlan::forEachGapOfKept(const std::function<void(std::uint64_t, std::uint64_t)>& visit) const {
  const std::uint32_t size = groups_.groupSize(), slotSectors = task_.from.geometry.clusterSectors;
  for (std::uint64_t group = 0; group < groups_.size(); ++group) {
    const std::uint64_t position = positions_.Get(group);
    if (copied_.test(position)) continue;
    // Slots of data, zeros, zeros, data give one visit, from slot 1 on and 2 slots long; the ++end
    // steps over the slot that ended the gap.
    for (std::uint32_t first = 0, end = 0; first < size; first = ++end) {
      while (end < size && groups_.slot(group, end) == BlockTable::zeros) ++end;
      if (end > first) visit((position * size + first) * slotSectors, (end - first) * slotSectors);
    }
  }
}

std::uint64_t GroupingPlan::sectorsToWrite() const {
  std::uint64_t sectors = ClusterPlan::sectorsToWrite();
  forEachGapOfKept([&](std::uint64_t, std::uint64_t count) { sectors += count; });
  return sectors;
}

Bitmap GroupingPlan::copiedFrom() const {
  Bitmap clusters(task_.from.geometry.clusterCount);
  const auto add = [&](std::uint64_t group) {
    for (std::uint32_t i = 0; i < groups_.groupSize(); ++i) {
      const std::uint64_t cluster = groups_.slot(group, i);
      if (cluster != BlockTable::zeros) clusters.SetRange(cluster, cluster + 1, true);
    }
  };
  // Groups that stay are in neither list.
  std::ranges::for_each(heads_, add);
  for (std::uint64_t turn = 0; turn < order_.size(); ++turn) add(order_.Get(turn));
  return clusters;
}

void GroupingPlan::MoveClusters(BatchCopier& copier) const {
  FSProcessor& destination = copier.destination();
  Fdisk::AlignedBuffer heads(heads_.size() * destination.blockSize()), zeros(destination.blockSize());
  std::vector<std::uint64_t> clusters(heads_.size());
  // The heads are in memory before the first write, since other groups may land on their old
  // place. They are written after the others because their own new place may hold data that is
  // still to be read.
  load(copier, heads_, clusters, heads.data());
  CopyGrowModeData(copier);
  destination.WriteBlocks(clusters, heads.data());
  std::ranges::fill(zeros.bytes(), std::byte{0});
  // Gaps come last, as they may hold data of groups that are copied. None is longer than one
  // cluster, so one block of zeros will do.
  forEachGapOfKept(
      [&](std::uint64_t sector, std::uint64_t count) { destination.WriteSectors(sector, count, zeros.data()); });
}

}  // namespace resizer::Ntfs
