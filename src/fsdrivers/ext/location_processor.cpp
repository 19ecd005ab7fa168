#include "fsdrivers/ext/location_processor.h"

#include "fsdrivers/ext/ext_driver.h"

namespace extfs {

BlockRef MappingPathCache::GetLevelBlock(std::uint64_t block, unsigned level) {
  if (level >= levels_.size()) levels_.resize(level + 1);
  BlockRef& known = levels_[level];
  if (!known || known.first() != block * driver_.sectorsPerBlock()) known = driver_.GetBlock(block);
  return known;
}

std::uint64_t InodeLocationProcessor::FreeRuns(std::span<const resizer::BlockRun> runs, MappingPathCache& path) {
  path.clear();  // the cache forgets no block that is held
  std::uint64_t blocks = 0;
  for (const resizer::BlockRun& run : runs) {
    driver_.ReleaseBlocks(run.physical, run.length);
    blocks += run.length;
  }
  return blocks;
}

}  // namespace extfs
