// A FAT volume as the source of a copy: it hands out its blocks in the order in which they lie.
#include <algorithm>

#include "resizer/fat/fat_processor.h"

namespace resizer {

using namespace Fat;

// Blocks.

void FATProcessor::SetDestination(const FATProcessor& destination) {
  constexpr std::uint64_t mostBlocks = 0xFFFFFFFC;
  // A block is the smaller of the two clusters. From 8 sectors to 32, ours is one block and theirs
  // four; from 32 to 8, it is the other way round. Cluster sizes are powers of two, so one of the
  // two counts is always 1, on which the numbering below relies.
  blocks_.sectors = std::min(sectorsPerBlock_, destination.sectorsPerBlock_);
  blocks_.inOurCluster = sectorsPerBlock_ / blocks_.sectors;
  blocks_.inTheirCluster = destination.sectorsPerBlock_ / blocks_.sectors;
  blocks_.isForFat32 = destination.isFat32();
  // Was built for the former destination, so InvertFAT has to run again.
  blocks_.firstIndex.reset();
  if (GetUsedBlockCount() > mostBlocks) throw ResizeImpossible();
}

std::uint64_t FATProcessor::GetRootDirectoryBlocks() const {
  return ClusterNeeds::of(rootSectorsInUse()).at(blocks_.sectors * blocks_.inTheirCluster) * blocks_.inTheirCluster;
}

Block FATProcessor::GetRootFirstBlock() const {
  return isFat32() ? blockOfRank(rankOfCluster(geometry_.rootCluster)) : fixedRoot;
}

std::uint32_t FATProcessor::usedBlocksOf(std::uint64_t rank) const {
  // Rounds up: 9 used sectors take 2 blocks of 8.
  return static_cast<std::uint32_t>((static_cast<std::uint64_t>(contents_.usedSectors[rank]) + blocks_.sectors - 1) /
                                    blocks_.sectors);
}

std::uint64_t FATProcessor::sectorOfBlock(Block block) const {
  // A rank numbers the used clusters as they lie on the disk; a block's number holds the rank and
  // the place in that cluster. The sector counts from the start of the volume.
  return sectorOfRank(rankOfBlock(block)) + static_cast<std::uint64_t>(block) % blocks_.inOurCluster * blocks_.sectors;
}

void FATProcessor::InvertFAT() {
  // Notes for each cluster its owner, the one with which its group begins, so that a cluster met
  // anywhere on the disk leads to all that must go along with it. SetDestination has to come
  // first, as it fixes the size of a group.
  if (blocks_.firstIndex) return;
  if (contents_.heads.size() != chains_.size()) throw internalError("unable to invert FAT");
  blocks_.owners.Reset(chains_.size(), noBlock);
  blocks_.firsts.Resize(chains_.size());
  for (std::uint64_t head = 0; head < chains_.size(); ++head) {
    if (!contents_.heads.test(head)) continue;
    std::uint64_t owner = head, count = 0;
    for (auto link = static_cast<Chains::Link>(head); link >= 0; link = chains_.next(link)) {
      // With four of ours to one of theirs, links 0, 4 and 8 of a file of ten are first ones, and
      // 5 to 7 belong to 4. The links of a directory all belong to its head, since it is rewritten
      // as a whole.
      if (count++ % blocks_.inTheirCluster == 0 && usedBlocksOf(link) != 0) {
        blocks_.firsts.SetRange(link, link + 1, true);
        if (!contents_.directories.test(head)) owner = link;
      }
      blocks_.owners.set(link, static_cast<std::int64_t>(owner));
    }
  }
  // Counts over the finished bitmap, so it comes last; its presence also tells the test at the top
  // that the work is done.
  blocks_.firstIndex.emplace(blocks_.firsts);
}

// Where the destination's clusters are no larger, each block is a first one and its own index.

std::uint64_t FATProcessor::firstBlockCount() const {
  return blocks_.inTheirCluster == 1 ? GetUsedBlockCount() : blocks_.firstIndex->CountSet(0, chains_.size());
}

std::uint64_t FATProcessor::GetFirstBlockIndex(Block block) const {
  if (!blocks_.firsts.test(rankOfBlock(block))) throw internalError("non-first block in GetFirstBlockIndex");
  // Here theirs takes several blocks and ours is just one, so the block's number is also its rank
  // in the bitmap.
  return blocks_.inTheirCluster == 1 ? block : blocks_.firstIndex->CountSet(0, block);
}

Block FATProcessor::GetBlockPosition(std::uint64_t index) const {
  return static_cast<Block>(blocks_.inTheirCluster == 1 ? index
                                                        : blocks_.firstIndex->FindNthSet(0, index, chains_.size()));
}

Block FATProcessor::GetNextBlock(Block block) const {
  auto link = static_cast<Chains::Link>(rankOfBlock(block));
  if (!blocks_.firsts.test(link)) throw internalError("attempt to get next of non-first block");
  // More than one block in our cluster means that each goes into a destination cluster of its own,
  // so the next one is simply the neighbour.
  if (block + 1 < blockOfRank(link) + usedBlocksOf(link)) return block + 1;
  // Skips the rest of the group, which shares a destination cluster with this block. If the chain
  // ends there or has no more data, the answer is continuation.
  for (std::uint32_t left = blocks_.inTheirCluster; left != 0 && link >= 0; --left) link = chains_.next(link);
  return link >= 0 && usedBlocksOf(link) != 0 ? blockOfRank(link) : continuation;
}

// What lies where.

std::vector<std::uint32_t> FATProcessor::GetDataAlignments(std::uint32_t unit) const {
  // ChooseDataShift aims at this remainder: with another one, no cluster of the destination could
  // begin where a block does.
  return {static_cast<std::uint32_t>((start_ + geometry_.dataStart()) % unit)};
}

Block FATProcessor::firstBlockAt(std::uint64_t sector) const {
  if (sector < start_ + geometry_.dataStart()) return noBlock;
  const std::uint64_t offset = sector - start_ - geometry_.dataStart(), position = offset / sectorsPerBlock_;
  // A sector inside a block begins none, and a free cluster has no rank to go on with.
  if (offset % blocks_.sectors != 0 || !chains_.used().test(position)) return noBlock;
  const std::uint64_t rank = chains_.rankOf(position), index = offset % sectorsPerBlock_ / blocks_.sectors;
  return blocks_.firsts.test(rank) && index < usedBlocksOf(rank) ? blockOfRank(rank) + static_cast<Block>(index)
                                                                 : noBlock;
}

/// All of a directory, or those of a file that go into one cluster of the destination.
template <class Function>
void FATProcessor::forEachRankWith(std::uint64_t owner, Function function) const {
  // For a directory the count of used clusters is only an upper bound, which also ends a chain
  // that runs in a circle.
  std::uint64_t left = contents_.directories.test(owner) ? chains_.size() : blocks_.inTheirCluster;
  for (auto link = static_cast<Chains::Link>(owner); left != 0 && link >= 0; link = chains_.next(link), --left) {
    function(static_cast<std::uint64_t>(link));
  }
}

Block FATProcessor::blockThatStaysAt(std::uint64_t sector) const {
  const Block block = firstBlockAt(sector);
  // A directory gets new cluster numbers in its entries, so it can't stay as it is.
  if (block == noBlock || contents_.directories.test(rankOfBlock(block))) return noBlock;
  std::uint64_t expected = rankOfBlock(block), position = (sector - start_ - geometry_.dataStart()) / sectorsPerBlock_;
  bool isInOnePiece = true;
  // Ranks in sequence aren't enough: with clusters 10 and 12 used and 11 free, the ranks follow
  // one another, but the test of position 11 fails.
  forEachRankWith(expected, [&](std::uint64_t rank) {
    isInOnePiece = isInOnePiece && rank == expected++ && chains_.used().test(position++);
  });
  return isInOnePiece ? block : noBlock;
}

/// Of its sectors from first to end.
unsigned FATProcessor::stateOfCluster(std::uint64_t position, std::uint64_t first, std::uint64_t end) const {
  if (!chains_.used().test(position)) return SectorState::free;
  const std::uint64_t rank = chains_.rankOf(position);
  // The bitmap has bad clusters as used too, so the link has to tell them apart.
  if (chains_.next(rank) == Chains::bad) return SectorState::bad;
  // Behind the end of a file's data nothing needs keeping, so such sectors count as neither used
  // nor free.
  if (!contents_.directories.test(rank)) end = std::min(end, static_cast<std::uint64_t>(contents_.usedSectors[rank]));
  if (first >= end) return 0;
  const std::uint64_t from = blockOfRank(rank) + first / blocks_.sectors;
  // Rounds outwards: sectors 3 up to 17 in blocks of 8 touch blocks 0, 1 and 2.
  const std::uint64_t to = blockOfRank(rank) + (end - 1) / blocks_.sectors + 1;
  const bool waits = handing_.out.size() != 0 && handing_.out.CountSet(from, to) != to - from;
  return SectorState::used | (waits ? SectorState::notHandedOut : 0);
}

unsigned FATProcessor::GetSectorState(std::uint64_t sector, std::uint64_t count) const {
  const std::uint64_t dataStart = start_ + geometry_.dataStart();
  const std::uint64_t end = std::min(sector + count, start_ + fileSystemSize_);
  unsigned state = sector < dataStart && end > start_ ? SectorState::used : 0;
  for (std::uint64_t next = std::max(sector, dataStart); next < end;) {
    const std::uint64_t first = (next - dataStart) % sectorsPerBlock_;
    const std::uint64_t length = std::min(sectorsPerBlock_ - first, end - next);
    // The states of the clusters touched add up, so a range can be used and free at once.
    state |= stateOfCluster((next - dataStart) / sectorsPerBlock_, first, first + length);
    next += length;
  }
  const bool isWholeCluster = count >= std::uint64_t{blocks_.sectors} * blocks_.inTheirCluster;
  if (state & SectorState::used && isWholeCluster && blockThatStaysAt(sector) != noBlock)
    state |= SectorState::staysInPlace;
  return state;
}

// Handing out.

void FATProcessor::StartCoping(const FATProcessor* destination) {
  // The other fields return to their defaults, so the walk and the root directory start anew.
  handing_ = {Bitmap(GetUsedBlockCount())};
  if (!destination || !isOn(destination->drive())) return;
  const std::uint64_t ours = start_ + geometry_.dataStart();
  const std::uint64_t theirs = destination->start_ + destination->geometry_.dataStart();
  // Begins with the clusters from the destination's data start on; GetBlocks comes to those in
  // front of it last. If the two starts are 2048 sectors apart and our clusters have 8, that is
  // position 256.
  if (theirs > ours) handing_.firstRank = chains_.rankOf(std::min((theirs - ours) / sectorsPerBlock_, blockCount_));
}

std::uint64_t FATProcessor::GetSourceSector() const {
  // Isn't wrapped around as in GetBlocks: while the clusters in front of firstRank have their
  // turn, the answer is the end of the volume.
  const std::uint64_t rank = handing_.firstRank + handing_.passed;
  return start_ + (rank < chains_.size() ? sectorOfRank(rank) : fileSystemSize_);
}

void FATProcessor::markHandedOut(std::uint64_t owner) {
  // Marks whole clusters, blocks without data included, or the count in GetBlocks would find them
  // incomplete.
  forEachRankWith(owner,
                  [&](std::uint64_t rank) { handing_.out.SetRange(blockOfRank(rank), blockOfRank(rank + 1), true); });
}

Block FATProcessor::GetExactBlock(std::uint64_t sector) {
  const Block block = blockThatStaysAt(sector);
  if (block == noBlock) return block;
  // A destination cluster made of several of ours stays as a whole, so the group is done with.
  // Otherwise just the one block is, as its neighbours go into other clusters.
  if (blocks_.inTheirCluster > 1) markHandedOut(rankOfBlock(block));
  handing_.out.SetRange(block, block + 1, true);
  return block;
}

void FATProcessor::listBlocks(std::uint64_t owner, std::vector<Block>& list) const {
  list.clear();
  forEachRankWith(owner, [&](std::uint64_t rank) {
    for (Block block = blockOfRank(rank), end = block + usedBlocksOf(rank); block < end; ++block) {
      // GetExactBlock may have given some away already. The list is then filled up to whole
      // clusters of the destination.
      if (!handing_.out.test(block)) list.push_back(block);
    }
  });
  while (list.size() % blocks_.inTheirCluster != 0) list.push_back(continuation);
}

std::size_t FATProcessor::GetBlocks(std::span<Block> list) {
  if (handing_.out.size() != GetUsedBlockCount()) throw internalError("coping not started during resize");
  // The root directory goes first and in a call of its own, because ReadBlocks takes a list that
  // begins with it for the root alone. An answer of 0 means here that the list is too short.
  if (!handing_.isRootOut) {
    const std::uint64_t count = GetRootDirectoryBlocks();
    if (count > list.size()) return 0;
    std::ranges::fill(list.first(count), continuation);
    list[0] = GetRootFirstBlock();
    handing_.isRootOut = true;
    return count;
  }

  std::size_t count = 0;
  std::vector<Block> next;
  const bool areClustersAlike = blocks_.inOurCluster == 1 && blocks_.inTheirCluster == 1;
  // The position outlives the call: a break leaves it at the cluster that found no room, and the
  // next call begins there.
  for (; handing_.passed < chains_.size(); ++handing_.passed) {
    // With ten clusters and a firstRank of 7, the order is 7, 8, 9, 0 and so on up to 6.
    const std::uint64_t rank = (handing_.firstRank + handing_.passed) % chains_.size();
    // Nearly all, and there may be millions.
    if (areClustersAlike && !handing_.out.test(rank) && !contents_.directories.test(rank) &&
        contents_.usedSectors[rank] != 0) {
      if (count == list.size()) break;
      list[count++] = blockOfRank(rank);
      handing_.out.SetRange(rank, rank + 1, true);
      continue;
    }
    const bool isOut = handing_.out.CountSet(blockOfRank(rank), blockOfRank(rank + 1)) == blocks_.inOurCluster;
    if (isOut || (usedBlocksOf(rank) == 0 && !contents_.directories.test(rank))) continue;
    // Whichever cluster of a group is met first, the blocks go out from the owner on, in the order
    // of the chain.
    const auto owner = static_cast<std::uint64_t>(blocks_.owners[rank]);
    listBlocks(owner, next);
    // A group isn't divided between calls, so the list must have room for the longest directory,
    // or the walk gets no further.
    if (next.size() > list.size() - count) break;
    std::ranges::copy(next, list.subspan(count).begin());
    count += next.size();
    markHandedOut(owner);
  }
  return count;
}

// Reading.

Directory FATProcessor::ConvertDirectory(const Directory& entries, const BlockMap& map, bool isRoot) const {
  Directory kept;
  forEachName(entries, [&](std::span<const DirectoryEntry> name) {
    // Left out because the label is added at the end from volumeLabel_, which may be a new one.
    if (name.back().isLabel() && isRoot) return;
    kept.insert(kept.end(), name.begin(), name.end());
    DirectoryEntry& entry = kept.back();
    if (entry.isLabel()) return;
    std::uint32_t cluster = GetFirstCluster(entry);
    // An empty file gets no cluster. 0 or the root's own number, as in the ".." of a directory
    // right below the root, becomes rootReference. Other numbers go by rank and block to the index
    // of a first block, for which the map knows the new cluster.
    if (!entry.isDirectory() && entry.size.value() == 0) {
      cluster = 0;
    } else if (cluster == 0 || cluster == geometry_.rootCluster) {
      cluster = rootReference;
    } else {
      cluster = map.clusterOf(GetFirstBlockIndex(blockOfRank(rankOfCluster(cluster))));
    }
    // On FAT16, OS/2 keeps a handle of its own in the upper half.
    const u16 high = entry.clusterHigh;
    // The upper half was saved above because this may overwrite it. With FAT32 on either side it
    // belongs to the cluster's number and isn't put back.
    entry.setCluster(cluster);
    if (!isFat32() && !blocks_.isForFat32) entry.clusterHigh = high;
  });
  if (isRoot) appendLabel(kept, volumeLabel_);
  return kept;
}

/// Answers how many blocks it takes.
std::size_t FATProcessor::readDirectoryBlocks(std::span<std::byte> buffer, std::uint64_t rank,
                                              const BlockMap& map) const {
  std::size_t count = 0;
  // Counts the directory's own blocks; the padding behind them in the list is left to ReadBlocks,
  // which fills it with zeros.
  forEachRankWith(rank, [&](std::uint64_t each) { count += usedBlocksOf(each); });
  const std::size_t size = count * blocks_.sectors * sectorSize_;
  if (size > buffer.size()) throw internalError("not enough space to read directory");
  storeEntries(ConvertDirectory(readDirectory(rank), map, false), buffer.first(size));
  return count;
}

/// The first of the list, and those that follow it on the disk too. Answers their number.
std::size_t FATProcessor::readFileBlocks(std::span<std::byte> buffer, std::span<const Block> list) const {
  // Counted from the data area, so that dividing by the cluster size gives a position in the
  // bitmap.
  const std::uint64_t first = sectorOfBlock(list[0]) - geometry_.dataStart();
  std::size_t count = 1;
  // Neighbours by rank are neighbours on the disk unless a free cluster lies between them.
  while (count < list.size() && list[count] == list[count - 1] + 1 &&
         chains_.used().test((first + count * blocks_.sectors) / sectorsPerBlock_) &&
         !contents_.directories.test(rankOfBlock(list[count]))) {
    ++count;
  }
  ReadSectors(geometry_.dataStart() + first, count * blocks_.sectors, buffer.data(), Content::FileData);
  return count;
}

void FATProcessor::ReadBlocks(std::span<std::byte> buffer, std::span<const Block> list, const BlockMap& map) {
  const std::size_t blockBytes = std::size_t{blocks_.sectors} * sectorSize_;
  // The loop moves list and buffer on together, so they have to match exactly.
  if (list.size() * blockBytes != buffer.size()) throw internalError("invalid number of block to be read");
  // Comes from the entries in memory and fills the whole buffer.
  if (!list.empty() && list[0] == GetRootFirstBlock()) return storeEntries(ConvertDirectory(root_, map, true), buffer);
  while (!list.empty()) {
    std::size_t count = 1;
    if (list[0] == continuation) {
      std::ranges::fill(buffer.first(blockBytes), std::byte{0});
    } else if (contents_.directories.test(rankOfBlock(list[0]))) {
      // Expects the directory's blocks together, from its head on, as listBlocks puts them.
      count = readDirectoryBlocks(buffer, rankOfBlock(list[0]), map);
    } else {
      count = readFileBlocks(buffer, list);
    }
    list = list.subspan(count);
    buffer = buffer.subspan(count * blockBytes);
  }
}

}  // namespace resizer
