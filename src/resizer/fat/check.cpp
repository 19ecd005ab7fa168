#include "resizer/fat/check.h"

#include "resizer/fat/names.h"

namespace resizer {

using namespace Fat;

namespace {

/// How many entries a long name takes in front of its short one; 0 when they don't fit together.
std::size_t CheckLongName(std::span<const DirectoryEntry> entries) {
  const auto first = std::bit_cast<LongNamePart>(entries[0]);
  const std::size_t count = first.order & ~LongNamePart::isLast;
  if (!(first.order & LongNamePart::isLast) || count == 0 || count > LongNamePart::most || count >= entries.size())
    return 0;
  for (std::size_t i = 0; i < count; ++i) {
    const auto part = std::bit_cast<LongNamePart>(entries[i]);
    const bool isNext = i == 0 || part.order == count - i;
    if (!isNext || !entries[i].isLongName() || part.cluster.value() || part.checksum != first.checksum) return 0;
  }
  const DirectoryEntry& shortEntry = entries[count];
  const bool isFree = shortEntry.name[0] == DirectoryEntry::deleted || shortEntry.attributes & DirectoryEntry::label;
  return isFree || checksumOf(shortEntry.name) != first.checksum ? 0 : count;
}

}  // namespace

FATProcessor::Check::Check(FATProcessor& volume, Table& table) : volume_(volume), table_(table), claimed_(table.end()) {
  table_.keepWhole();
}

void FATProcessor::Check::run() {
  volume_.fileCount_ = volume_.directoryCount_ = volume_.dataBytes_ = volume_.badBlocks_ = 0;
  compareTables();
  for (std::uint32_t cluster = Table::firstCluster; cluster < table_.end(); ++cluster) {
    if (table_[cluster] != Table::bad) continue;
    claim(cluster);
    ++volume_.badBlocks_;
  }

  if (volume_.rootCluster_) claimDirectory(volume_.rootCluster_);
  parents_.emplace(volume_.rootCluster_, 0);
  // In the order in which they lie on the disk, as far as they are known.
  for (std::uint32_t last = 0; !parents_.empty();) {
    auto next = parents_.lower_bound(last);
    if (next == parents_.end()) next = parents_.begin();
    const auto [cluster, parent] = *next;
    parents_.erase(next);
    checkDirectory(cluster, parent);
    last = cluster;
  }
  claimLostFiles();
}

void FATProcessor::Check::compareTables() {
  // Marks of one meaning may have several values.
  const auto meaning = [&](std::uint32_t entry) {
    if (entry >= Table::endOfFile) return Table::endOfFile;
    return entry == Table::free || entry == Table::bad || table_.isCluster(entry) ? entry : 1;
  };
  for (std::uint32_t number = 0; volume_.keepsAllTables_ && number < volume_.tableCount_; ++number) {
    if (number == volume_.activeTable_) continue;
    Table copy = volume_.openTable(number);
    for (std::uint32_t cluster = Table::firstCluster; cluster < table_.end(); ++cluster) {
      if (meaning(copy[cluster]) == meaning(table_[cluster])) continue;
      volume_.processorFlags_ |= TablesDiffer;
      return;
    }
  }
}

void FATProcessor::Check::claim(std::uint32_t cluster) {
  if (claimed_.test(cluster) || table_[cluster] == Table::free) throw CorruptFAT();
  claimed_.SetRange(cluster, cluster + 1, true);
}

void FATProcessor::Check::claimDirectory(std::uint32_t cluster) {
  if (!table_.isCluster(cluster)) throw CorruptDirectory();
  for (; table_.isCluster(cluster); cluster = table_[cluster]) claim(cluster);
  if (cluster < Table::endOfFile) throw CorruptFAT();
}

void FATProcessor::Check::claimFile(const DirectoryEntry& entry) {
  const std::uint64_t size = entry.size.value(), clusterSize = volume_.sectorsPerBlock_ * volume_.sectorSize_;
  std::uint32_t cluster = volume_.clusterOf(entry);
  if (!table_.isCluster(cluster)) throw CorruptDirectory();
  std::uint64_t length = clusterSize;
  for (claim(cluster); length < size && table_.isCluster(table_[cluster]); length += clusterSize) {
    cluster = table_[cluster];
    claim(cluster);
  }

  const bool isEnd = table_[cluster] >= Table::endOfFile;
  ++volume_.fileCount_;
  volume_.dataBytes_ += std::min(size, length);
  if (length >= size && isEnd) return;
  if (length < size) {
    // Old Windows shortens its swap file without a word to the directory.
    const bool isSwapFile = std::string_view(entry.name.data(), entry.name.size()) == "WIN386  SWP";
    if (!isEnd) throw CorruptFAT();
    if (!isSwapFile) throw InvalidFileSize();
  }
  volume_.processorFlags_ |= NeedsCheck;
}

void FATProcessor::Check::checkDirectory(std::uint32_t cluster, std::uint32_t parent) {
  const Directory entries = volume_.readDirectory(table_, cluster);
  ++volume_.directoryCount_;
  std::size_t i = 0;
  if (cluster != volume_.rootCluster_) {
    // A directory in the root directory names it by 0 or by its cluster.
    const auto leadsTo = [&](const DirectoryEntry& entry, std::string_view name, std::uint32_t expected) {
      const std::uint32_t found = volume_.clusterOf(entry);
      return std::string_view(entry.name.data(), entry.name.size()) == name && entry.isDirectory() &&
             (found ? found : volume_.rootCluster_) == expected;
    };
    if (entries.size() < 2 || !leadsTo(entries[0], ".          ", cluster) ||
        !leadsTo(entries[1], "..         ", parent)) {
      throw CorruptDirectory();
    }
    i = 2;
  }
  for (; i < entries.size(); ++i) {
    if (entries[i].name[0] == DirectoryEntry::deleted) continue;
    if (entries[i].isLongName()) {
      const std::size_t parts = CheckLongName(std::span(entries).subspan(i));
      if (parts == 0) {
        volume_.processorFlags_ |= InvalidLongName;
        continue;
      }
      i += parts;
    }
    if (!entries[i].isLabel()) checkEntry(entries[i], cluster);
  }
}

void FATProcessor::Check::checkEntry(const DirectoryEntry& entry, std::uint32_t directory) {
  const std::uint32_t cluster = volume_.clusterOf(entry);
  if (entry.isDirectory()) {
    if (entry.size.value() != 0) throw CorruptDirectory();
    claimDirectory(cluster);
    parents_.emplace(cluster, directory);
  } else if (entry.size.value() != 0) {
    claimFile(entry);
  } else {
    ++volume_.fileCount_;
    if (cluster) volume_.processorFlags_ |= NeedsCheck;
  }
}

/// Clusters that are in use though no directory leads to them. Each chain of them was a file once.
void FATProcessor::Check::claimLostFiles() {
  const std::uint64_t clusterSize = volume_.sectorsPerBlock_ * volume_.sectorSize_;
  Bitmap isContinued(table_.end());
  const auto isLost = [&](std::uint32_t cluster) {
    return table_.isCluster(cluster) && !claimed_.test(cluster) && table_[cluster] != Table::free;
  };
  for (std::uint32_t cluster = Table::firstCluster; cluster < table_.end(); ++cluster) {
    const std::uint32_t next = isLost(cluster) ? table_[cluster] : 0;
    if (table_.isCluster(next)) isContinued.SetRange(next, next + 1, true);
  }
  for (std::uint32_t first = Table::firstCluster; first < table_.end(); ++first) {
    if (!isLost(first)) continue;
    volume_.processorFlags_ |= NeedsCheck;
    if (isContinued.test(first)) continue;
    ++volume_.fileCount_;
    for (std::uint32_t cluster = first; isLost(cluster); cluster = table_[cluster]) {
      claim(cluster);
      volume_.dataBytes_ += clusterSize;
    }
  }
}

}  // namespace resizer
