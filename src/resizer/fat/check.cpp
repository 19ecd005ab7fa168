#include "resizer/fat/check.h"

#include "common/rounding.h"

namespace resizer {

using namespace Fat;

void FATProcessor::Check::run(bool comparesTables) {
  readTables(comparesTables && mode_ == Mode::full);
  volume_.ReadRootDirectory();
  volume_.fileCount_ = volume_.directoryCount_ = volume_.dataBytes_ = volume_.badBlocks_ = 0;
  volume_.clusterNeeds_ = {};
  claimed_.Resize(chains_.size());
  if (mode_ == Mode::full) {
    volume_.contents_.heads.Resize(chains_.size());
    volume_.contents_.directories.Resize(chains_.size());
    volume_.contents_.usedSectors.Reset(chains_.size(), 0);
  }
  claimBadClusters();

  const std::uint32_t root = volume_.geometry_.rootCluster;
  if (root) {
    claimDirectory(root);
    announceDirectory(root);  // it was read before
  }
  volume_.rootEntriesInUse_ = 1 + checkEntries(volume_.root_, root);
  StoreFileSize(std::nullopt, std::uint64_t{volume_.rootSectorsInUse()} * volume_.sectorSize_, true);
  // In the order in which they lie on the disk, as far as they are known.
  for (std::uint32_t last = 0; !parents_.empty();) {
    auto next = parents_.lower_bound(last);
    if (next == parents_.end()) next = parents_.begin();
    const auto [cluster, parent] = *next;
    parents_.erase(next);
    checkSubdirectory(cluster, parent);
    last = cluster;
  }
  claimLostChains();
  finishAnnouncing();
}

void FATProcessor::Check::readTables(bool compares) {
  const Fat::Geometry& geometry = volume_.geometry_;
  Table active(volume_, geometry, geometry.activeTable);
  if (!active.isMarkedSound()) volume_.processorFlags_ |= NeedsCheck;
  chains_.LoadFAT(active);
  volume_.freeBlocks_ = volume_.blockCount_ - chains_.size();
  volume_.UpdateMinimumSize();
  for (std::uint32_t number = 0; compares && geometry.keepsAllTables && number < geometry.tableCount; ++number) {
    Table copy(volume_, geometry, number);
    if (number == geometry.activeTable || chains_.agreesWith(copy)) continue;
    volume_.processorFlags_ |= TablesDiffer;
    return;
  }
}

void FATProcessor::Check::claim(std::uint64_t rank) {
  if (claimed_.test(rank)) throw CorruptFAT();
  claimed_.SetRange(rank, rank + 1, true);
}

void FATProcessor::Check::claimBadClusters() {
  for (std::uint64_t rank = 0; rank < chains_.size(); ++rank) {
    if (chains_.next(rank) != Chains::bad) continue;
    claim(rank);
    announce(rank);
    ++volume_.badBlocks_;
  }
}

// Directories.

std::uint64_t FATProcessor::Check::claimDirectory(std::uint32_t cluster) {
  std::uint64_t count = 0;
  auto link = static_cast<Chains::Link>(volume_.rankOfCluster(cluster));
  for (; link >= 0; link = chains_.next(link), ++count) claim(link);
  if (link != Chains::end) throw CorruptFAT();
  return count;
}

void FATProcessor::Check::EnqueueDirectory(std::uint32_t cluster, std::uint32_t parent) {
  const std::uint64_t clusters = claimDirectory(cluster);
  if (mode_ == Mode::quick) return StoreFileSize(volume_.rankOfCluster(cluster), clusters * volume_.blockSize(), true);
  parents_.emplace(cluster, parent);
}

void FATProcessor::Check::checkSubdirectory(std::uint32_t cluster, std::uint32_t parent) {
  const std::uint64_t rank = volume_.rankOfCluster(cluster);
  const Directory entries = volume_.readDirectory(rank);
  announceDirectory(cluster);
  // A directory in the root directory names it by 0 or by its cluster.
  const auto leadsTo = [&](const DirectoryEntry& entry, const ShortName& name, std::uint32_t expected) {
    const std::uint32_t found = volume_.GetFirstCluster(entry);
    return entry.name == name && entry.isDirectory() && !(entry.attributes & DirectoryEntry::label) &&
           (found ? found : volume_.geometry_.rootCluster) == expected;
  };
  constexpr std::size_t dots = 2;
  if (entries.size() < dots || !leadsTo(entries[0], DirectoryEntry::itself, cluster) ||
      !leadsTo(entries[1], DirectoryEntry::parent, parent)) {
    throw CorruptDirectory();
  }
  const std::uint64_t kept = dots + checkEntries(std::span(entries).subspan(dots), cluster);
  StoreFileSize(rank, kept * sizeof(DirectoryEntry), true);
}

std::uint32_t FATProcessor::Check::checkEntries(std::span<const DirectoryEntry> entries, std::uint32_t directory) {
  const bool isRoot = directory == volume_.geometry_.rootCluster;
  std::size_t kept = 0;
  const bool areNamesSound = forEachName(entries, [&](std::span<const DirectoryEntry> name) {
    if (!name.back().isLabel()) checkEntry(name.back(), directory);
    if (!name.back().isLabel() || !isRoot) kept += name.size();
  });
  if (!areNamesSound) volume_.processorFlags_ |= InvalidLongName;
  return static_cast<std::uint32_t>(kept);
}

void FATProcessor::Check::checkEntry(const DirectoryEntry& entry, std::uint32_t directory) {
  const std::uint32_t cluster = volume_.GetFirstCluster(entry);
  const bool isInRoot = directory == volume_.geometry_.rootCluster;
  if (entry.isDirectory()) {
    if (entry.size.value() != 0) throw CorruptDirectory();
    if (isInRoot && entry.name == shortName("CMDCONS    ")) consoleDirectory_ = cluster;
    return EnqueueDirectory(cluster, directory);
  }
  if (entry.size.value() == 0) {
    ++volume_.fileCount_;
    if (cluster) volume_.processorFlags_ |= NeedsCheck;
    return;
  }
  claimFile(entry);
  if (entry.size.value() != volume_.sectorSize_) return;
  const std::uint64_t sector = volume_.start_ + volume_.geometry_.sectorOf(cluster);
  if (isInRoot && entry.name == shortName("BOOTSECTDOS")) volume_.bootSectorFiles_[0] = sector;
  if (directory == consoleDirectory_ && entry.name == shortName("BOOTSECTDAT")) volume_.bootSectorFiles_[1] = sector;
}

// Files.

void FATProcessor::Check::claimFile(const DirectoryEntry& entry) {
  const std::uint64_t size = entry.size.value(), first = volume_.rankOfCluster(volume_.GetFirstCluster(entry));
  std::uint64_t last = first, length = 0;
  for (auto link = static_cast<Chains::Link>(first); length < size && link >= 0; link = chains_.next(last)) {
    claim(last = link);
    announce(last);
    length += volume_.blockSize();
  }

  const bool isEnd = chains_.next(last) == Chains::end;
  if (length < size) {
    // Old Windows shortens its swap file without a word to the directory.
    const bool isSwapFile = entry.name == shortName("WIN386  SWP");
    if (!isEnd || (!isSwapFile && volume_.processorFlags_ & NeedsCheck)) throw CorruptFAT();
    if (!isSwapFile) throw InvalidFileSize();
  }
  if (length < size || !isEnd) volume_.processorFlags_ |= NeedsCheck;
  chains_.setNext(last, Chains::end);
  StoreFileSize(first, std::min(size, length), false);
}

/// Clusters that are in use though no directory leads to them. Each chain of them was a file once, and stays one.
void FATProcessor::Check::claimLostChains() {
  const auto isLost = [&](Chains::Link link) { return link >= 0 && !claimed_.test(link); };
  if (claimed_.CountSet() == chains_.size()) return;
  if (mode_ != Mode::quick) volume_.processorFlags_ |= NeedsCheck;
  Bitmap isContinued(chains_.size());
  for (std::uint64_t rank = 0; rank < chains_.size(); ++rank) {
    if (const Chains::Link next = chains_.next(rank); isLost(next)) isContinued.SetRange(next, next + 1, true);
  }
  const std::uint64_t longestFile = 0xFFFFFFFF / volume_.blockSize();
  for (std::uint64_t head = 0; head < chains_.size(); ++head) {
    for (auto link = static_cast<Chains::Link>(head); !isContinued.test(head) && isLost(link);) {
      const std::uint64_t first = link;
      std::uint64_t last = first, count = 0;
      for (; count < longestFile && isLost(link); link = chains_.next(last), ++count) {
        claim(last = link);
        announce(last);
      }
      chains_.setNext(last, Chains::end);
      StoreFileSize(first, count * volume_.blockSize(), false);
    }
  }
  // What is left are rings.
  for (std::uint64_t rank = 0; rank < chains_.size(); ++rank) {
    if (!claimed_.test(rank)) chains_.setNext(rank, Chains::unusable);
  }
}

void FATProcessor::Check::StoreFileSize(std::optional<std::uint64_t> rank, std::uint64_t bytes, bool isDirectory) {
  if (bytes == 0) throw internalError("zero size in StoreFileSize");
  ++(isDirectory ? volume_.directoryCount_ : volume_.fileCount_);
  if (!isDirectory) volume_.dataBytes_ += bytes;
  std::uint64_t sectors = Common::divideUp(bytes, volume_.sectorSize_);
  volume_.clusterNeeds_ += ClusterNeeds::of(sectors);
  if (mode_ != Mode::full || !rank) return;

  Contents& contents = volume_.contents_;
  contents.heads.SetRange(*rank, *rank + 1, true);
  for (auto link = static_cast<Chains::Link>(*rank); link >= 0; link = chains_.next(link)) {
    const std::uint64_t here = std::min<std::uint64_t>(sectors, volume_.sectorsPerBlock_);
    contents.usedSectors.set(link, static_cast<std::int64_t>(here));
    if (isDirectory) contents.directories.SetRange(link, link + 1, true);
    sectors -= here;
  }
}

// Snapshots.

void FATProcessor::Check::announce(std::uint64_t rank) {
  if (mode_ != Mode::announcing) return;
  const std::uint64_t position = chains_.positionOf(rank);
  if (position != runEnd_) {
    finishAnnouncing();
    runStart_ = position;
  }
  runEnd_ = position + 1;
}

/// Only once it was read: the snapshot may forget what it is told of.
void FATProcessor::Check::announceDirectory(std::uint32_t cluster) {
  if (mode_ != Mode::announcing) return;
  auto link = static_cast<Chains::Link>(volume_.rankOfCluster(cluster));
  for (; link >= 0; link = chains_.next(link)) announce(link);
}

void FATProcessor::Check::finishAnnouncing() {
  if (runStart_ == runEnd_) return;
  volume_.ReadSectors(volume_.sectorOfPosition(runStart_), (runEnd_ - runStart_) * volume_.sectorsPerBlock_, nullptr);
  runStart_ = runEnd_;
}

}  // namespace resizer
