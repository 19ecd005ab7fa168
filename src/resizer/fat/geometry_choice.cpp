/*
 * Chooses the layout of a new volume. The constructor settles reserved sectors, tables and root
 * directory first, since they move the start of the data, then the cluster size and the largest
 * cluster count that fits. withClusters() derives all that depends on the count. The search for a
 * cluster size uses geometry_ for its trials, so the count is computed again for the size chosen.
 * AlignDataArea() comes last and moves the clusters by enlarging the area in front of them.
 */
#include "resizer/fat/geometry_choice.h"

#include <algorithm>

namespace resizer::Fat {

namespace {

constexpr std::uint64_t mostSectors = 0xFFFFFFFF;
// The boot sector has 16 bits each for the reserved sectors and the root entries.
constexpr std::uint32_t mostReservedSectors = 0xFFFF, fat32ReservedSectors = 32;
constexpr std::uint32_t usualRootBytes = 512 * sizeof(DirectoryEntry), mostRootBytes = 0xFFFF * sizeof(DirectoryEntry);
/// Systems differ in whether a few more are still FAT16, or already FAT32.
constexpr std::uint64_t mostFat16Clusters = 65518, fewestFat32Clusters = 65536;
/// Not every system takes larger ones.
constexpr std::uint32_t largestUsualCluster = 64;
constexpr std::uint32_t pageSize = 4096;

}  // namespace

GeometryChoice::GeometryChoice(const Task& task, const DestinationOptions& options) : task_(task), options_(options) {
  const Geometry* source = task.source;
  const std::uint32_t usualReserved = task.isFat32                   ? fat32ReservedSectors
                                      : source && !source->isFat32() ? source->reservedSectors
                                                                     : 1;
  geometry_.sectorSize = task.sectorSize;
  geometry_.reservedSectors = options.reservedSectors ? options.reservedSectors : usualReserved;
  geometry_.tableCount = options.fatCount ? options.fatCount : source ? source->tableCount : 2;
  if (geometry_.reservedSectors > mostReservedSectors || geometry_.tableCount > Geometry::mostTables) {
    throw FormatImpossible();
  }
  geometry_.rootSectors = task.isFat32 ? 0 : CalculateRootDirectory();

  const std::uint32_t size = options.sectorsPerBlock ? options.sectorsPerBlock : chooseClusterSize();
  if (!Geometry::isClusterSize(size) || (size > largestUsualCluster && !options.allowLargeClusters)) {
    throw FormatImpossible();
  }
  CalculateClusterCount(size);
  // With a source, it is the contents that don't fit, so the error is another one.
  if (geometry_.clusterCount < fewestClusters()) {
    if (source) throw ResizeImpossible();
    throw FormatImpossible();
  }
  if (options.minimumSize) geometry_ = withClusters(fewestClusters());
}

// With sectors of 512 bytes, the usual size is 32 sectors and the most 4095. If 20 are in use and
// 16 are wanted, the result is 20, or an error when the wish is binding.
std::uint32_t GeometryChoice::CalculateRootDirectory() const {
  const std::uint32_t most = mostRootBytes / task_.sectorSize, wanted = options_.rootDirectorySectors;
  const std::uint32_t needed = task_.rootSectorsInUse;
  if (wanted > most) throw FormatImpossible();
  if (needed > most || (wanted != 0 && wanted < needed && options_.bindingRoot)) throw ResizeImpossible();
  return std::max(needed, wanted ? wanted : usualRootBytes / task_.sectorSize);
}

// Clusters.

std::uint64_t GeometryChoice::GetUsedClusters() const {
  ClusterNeeds needs = task_.needs;
  // The fixed root directory lies outside the clusters, so its share comes off.
  if (!task_.isFat32) needs -= ClusterNeeds::of(task_.rootSectorsInUse);
  return needs.at(geometry_.clusterSectors);
}

// A bad block can begin in the middle of a cluster: one of 8 sectors touches up to 7 / 4 + 2 = 3
// clusters of 4. Three such blocks make 1 + 3 * 3 = 10.
std::uint64_t GeometryChoice::mostBadClusters() const {
  // One more may be given up to align the others.
  return task_.badBlocks ? 1 + task_.badBlocks * ((task_.badBlockSectors - 1) / geometry_.clusterSectors + 2) : 0;
}

std::uint64_t GeometryChoice::fewestClusters() const {
  const std::uint64_t count = std::max(GetUsedClusters() + (options_.minimumSize ? mostBadClusters() : 0),
                                       task_.isFat32 && !options_.smallFat32 ? fewestFat32Clusters : 1);
  // 4085 clusters would be taken for FAT12 by some systems and for FAT16 by others, so one more is
  // asked for.
  return !task_.isFat32 && count == Geometry::ambiguousCount ? count + 1 : count;
}

Geometry GeometryChoice::withClusters(std::uint64_t count) const {
  Geometry other = geometry_;
  other.clusterCount = static_cast<std::uint32_t>(count);
  // The order matters: the table's size needs the entry width, and the end of the volume needs the
  // table's size.
  other.entryWidth = task_.isFat32 ? 32 : count < Geometry::ambiguousCount ? 12 : 16;
  other.tableSectors = other.GetFATSectors();
  other.sectorCount = static_cast<std::uint32_t>(other.endSector());
  return other;
}

bool GeometryChoice::CalculateClusterCount(std::uint32_t clusterSectors) {
  geometry_.clusterSectors = clusterSectors;
  const std::uint64_t most = task_.isFat32 ? Geometry::largestFat32Count : mostFat16Clusters;
  std::uint64_t count = 0;
  // Tables grow with the clusters, so the count is searched for, from the highest bit down. With
  // room for 5, the step 4 fits, 2 would make 6 and fails, and 1 gives 5. The search may reach one
  // more than allowed, which shows that this cluster size leaves space unused.
  for (std::uint64_t step = std::bit_floor(most + 1); step != 0; step /= 2) {
    const bool fits =
        count + step <= most + 1 && withClusters(count + step).endSector() <= std::min(task_.sectors, mostSectors);
    if (fits) count += step;
  }
  if (!task_.isFat32 && count == Geometry::ambiguousCount) --count;
  geometry_ = withClusters(std::min(count, most));

  // Small clusters make FAT32 slow, and so does a table of more than 8 MiB.
  constexpr std::uint64_t smallestGood = 8, mostInGoodTable = 0x200000;
  const bool isQuick =
      clusterSectors >= largestUsualCluster || (clusterSectors >= smallestGood && count <= mostInGoodTable);
  return count <= most && (!task_.isFat32 || isQuick);
}

/// Where bad clusters are in the way, tables for many small ones may leave no room to keep off them.
std::uint32_t GeometryChoice::chooseClusterSize() {
  const std::uint32_t size = chooseClusterSize(true);
  // When nothing fits, 1 lets the constructor fail at its own test of the cluster count.
  return size != 0 ? size : std::max(chooseClusterSize(false), 1u);
}

/// The smallest good one, or else the largest that holds the contents. For the smallest volume: the one that gives it.
/// 0 when none has the room.
std::uint32_t GeometryChoice::chooseClusterSize(bool keepsOffBadClusters) {
  const std::uint32_t physical = options_.physicalSectorRatio;
  const std::uint32_t smallest = Geometry::isClusterSize(physical) ? physical : 1;
  std::uint32_t best = 0;
  std::uint64_t bestEnd = 0;
  for (auto size = options_.allowLargeClusters ? Geometry::largestCluster : largestUsualCluster; size != 0; size /= 2) {
    const bool isGood = CalculateClusterCount(size) && size >= smallest;
    if (geometry_.clusterCount < fewestClusters()) continue;
    if (keepsOffBadClusters && geometry_.clusterCount < GetUsedClusters() + mostBadClusters()) continue;
    const std::uint64_t end = withClusters(fewestClusters()).endSector();
    // Sizes come from large to small. The first with enough room is kept until a good one replaces
    // it, so the smallest good one wins. A FAT32 volume of 67108864 sectors ends at 32: with 16 it
    // would have over 0x200000 clusters. For the smallest volume just the end counts, and a tie
    // goes to the smaller cluster.
    if (best != 0 && !(options_.minimumSize ? end <= bestEnd : isGood)) continue;
    best = size;
    bestEnd = end;
  }
  return best;
}

// Where the clusters begin.

std::uint32_t GeometryChoice::GetSystemAreaSpare() const {
  // FAT32 grows by reserved sectors, the others by the root directory, each up to what its field
  // can hold.
  return task_.isFat32 ? mostReservedSectors - geometry_.reservedSectors
                       : mostRootBytes / task_.sectorSize - geometry_.rootSectors;
}

void GeometryChoice::GrowSystemArea(std::uint32_t sectors) {
  (task_.isFat32 ? geometry_.reservedSectors : geometry_.rootSectors) += sectors;
  geometry_ = withClusters(geometry_.clusterCount);
}

void GeometryChoice::AlignDataArea(const ChooseShift& choose) {
  // Any shift would make the smallest volume larger.
  if (options_.minimumSize) return;
  const std::uint32_t size = geometry_.clusterSectors, spare = GetSystemAreaSpare();
  const std::uint64_t trailing = std::min(task_.sectors, mostSectors) - geometry_.endSector();
  std::uint64_t room = std::min<std::uint64_t>(spare, trailing);
  // A cluster may be given up for it. That can shorten the tables, which the shift makes up for.
  const Geometry smaller = withClusters(geometry_.clusterCount - 1);
  // One cluster less may save a sector in each table. The data then begins that much earlier.
  const auto shortening = static_cast<std::uint32_t>((geometry_.dataStart() - smaller.dataStart()) % size);
  const bool maySpareCluster =
      smaller.clusterCount >= fewestClusters() && (task_.isFat32 || smaller.clusterCount != Geometry::ambiguousCount);
  // A whole cluster makes enough room behind the data, so what limits the shift is the spare, less
  // the shortening to be made up for.
  if (maySpareCluster && shortening < spare) room = std::max<std::uint64_t>(room, spare - shortening);
  const auto maximum = static_cast<std::uint32_t>(std::min<std::uint64_t>(size - 1, room));

  const std::uint32_t physical = options_.physicalSectorRatio, page = pageSize / task_.sectorSize;
  std::uint32_t unit = physical != 0 && size % physical == 0 ? physical : 1;
  // Goes up to a page of 4096 bytes if a cluster is at least as large. With sectors of 512 bytes
  // and clusters of 8, data at 533 is shifted by 3 to 536.
  if (unit < page && page <= size) unit = page;
  auto shift = static_cast<std::uint32_t>((unit - geometry_.dataStart() % unit) % unit);
  if (shift > maximum) shift = 0;
  // The answer isn't tested again, so it has to stay within the maximum.
  if (choose && !options_.bindingRoot) shift = choose(shift, maximum);

  if (shift > trailing) {
    geometry_ = smaller;
    // With a shift of 5 and a shortening of 2, the tables end 2 sectors earlier and the area grows
    // by 7, so the data still moves by 5. Whole clusters are dropped, as they don't change the
    // alignment.
    shift = (shift + shortening) % size;
  }
  GrowSystemArea(shift);
}

}  // namespace resizer::Fat
