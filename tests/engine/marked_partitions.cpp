/*
 * Writes recognisable patterns into partitions and reads them back, so that tests can see where
 * data went after an operation. listMarked takes the partitions from sfdisk's dump and asks markAt
 * for the pattern in each; markPartitions and describeMarks both go through that list. queueStep
 * and partitionAt drive the engine through its API instead and leave a disk selected there.
 */
#include "engine/marked_partitions.h"

#include <array>
#include <cstdio>
#include <fstream>
#include <sstream>

namespace Do = EngineCommand;

Common::Error queueStep(const Commands& commands) {
  lu_api_set(Do::setTrialMode, 0);
  lu_api_set(Do::beginStep, 0);
  lu_api_set(Do::selectDisk, 3);
  for (const auto& [code, argument] : commands) lu_api_set(code, argument);
  // Read before the two calls below, so that it is the result of the last command and not theirs.
  const Common::Error error = lastError();
  lu_api_set(Do::endOperation, 0);
  lu_api_set(Do::setTrialMode, 1);
  return error;
}

std::uint64_t partitionAt(std::uint64_t sector, std::uint64_t disk) {
  lu_api_set(Do::selectDisk, disk);
  lu_api_set(Do::selectHolderAtSector, sector);
  return lu_api_get(EngineQuery::holderId);
}

using Sector = std::array<std::uint64_t, 64>;

/// Each word has the mark, the length of the partition and the number of the sector in it.
static std::vector<Sector> makeMark(char mark, std::uint64_t count) {
  std::vector<Sector> sectors(count);
  // For mark 'A', 4096 sectors and sector 5 the word is 0x4100010000000005. Length and sector have
  // 28 bits each, so a partition must stay below 2^28 sectors.
  for (std::uint64_t i = 0; i < count; ++i) sectors[i].fill(static_cast<std::uint64_t>(mark) << 56 | count << 28 | i);
  return sectors;
}

char markPartitions(const std::string& disk, char mark) {
  for (const MarkedPartition& partition : listMarked(disk)) {
    // Using in together with out keeps the existing content; out alone would truncate an image
    // file.
    std::fstream file(disk, std::ios::in | std::ios::out | std::ios::binary);
    file.seekp(static_cast<std::streamoff>(partition.first * sizeof(Sector)));
    file.write(reinterpret_cast<const char*>(makeMark(mark++, partition.count).data()),
               static_cast<std::streamsize>(partition.count * sizeof(Sector)));
  }
  return mark;
}

char markAt(const std::string& disk, std::uint64_t first, std::uint64_t count) {
  std::ifstream file(disk, std::ios::binary);
  const auto read = [&](std::uint64_t number) {
    std::vector<Sector> sectors(number);
    file.seekg(static_cast<std::streamoff>(first * sizeof(Sector)));
    file.read(reinterpret_cast<char*>(sectors.data()), static_cast<std::streamsize>(number * sizeof(Sector)));
    return sectors;
  };
  const std::uint64_t word = read(1)[0][0], length = word >> 28 & 0xFFFFFFF;
  const auto mark = static_cast<char>(word >> 56);
  // A zeroed sector has length 0, and two empty patterns would be equal, hence the test for mark
  // 0. The length is checked before it decides how much to read.
  return mark != 0 && length <= count && read(length) == makeMark(mark, length) ? mark : '?';
}

std::vector<MarkedPartition> listMarked(const std::string& disk) {
  std::istringstream lines(outputOf("sfdisk --dump " + disk + " 2>/dev/null | sed -n 's,^" + disk + "p\\?,,p'"));
  std::vector<MarkedPartition> listed;
  for (std::string line; std::getline(lines, line);) {
    unsigned number = 0;
    unsigned long long first = 0, count = 0;
    char type[40] = "";
    int length = 0;
    // %n is stored only when everything before it matched; otherwise length stays 0 and the whole
    // line becomes rest.
    std::sscanf(line.c_str(), "%u : start= %llu, size= %llu, type=%39[^,]%n", &number, &first, &count, type, &length);
    // Filling an extended partition would overwrite the logical ones and their tables.
    if (type == std::string("5") || type == std::string("f")) continue;
    listed.push_back(
        {{number, first, count}, type, line.substr(static_cast<std::size_t>(length)), markAt(disk, first, count)});
  }
  return listed;
}

std::string describeMarks(const std::string& disk) {
  std::string text;
  for (const MarkedPartition& p : listMarked(disk)) {
    text += (text.empty() ? "" : " ") + std::to_string(p.number) + ":" + std::to_string(p.first) + "," +
            std::to_string(p.count) + "=" + p.mark;
  }
  return text;
}
