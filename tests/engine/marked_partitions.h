// Partitions full of sectors that say whose they are, so that a test can tell where each has got to.
#pragma once

#include <string>
#include <vector>

#include "engine/api_support.h"

using Commands = std::vector<std::pair<std::uint32_t, std::uint64_t>>;

/// Queues them as one step, with the first disk selected. Answers what the last one left as the last error.
Common::Error queueStep(const Commands& commands);
/// The id of the partition at that sector, as the model shows it.
std::uint64_t partitionAt(std::uint64_t sector, std::uint64_t disk = 3);

// A disk is a file or a device, with sectors of 512 bytes.

/// Fills its partitions, in the order of their numbers, with the marks from this one on. Answers the next mark.
char markPartitions(const std::string& disk, char mark = 'A');
/// The mark that lies whole from that sector on, within so many; '?' when none does.
char markAt(const std::string& disk, std::uint64_t first, std::uint64_t count);

struct MarkedPartition : ListedPartition {
  std::string type, rest;  // of its line in sfdisk's dump
  char mark;
};
/// Without the extended one.
std::vector<MarkedPartition> listMarked(const std::string& disk);
/// "1:2048,4096=A 5:8192,4096=B"
std::string describeMarks(const std::string& disk);
