/*
 * Walks backwards from the superblock's block, nearest block first, until one in front of it
 * proves to belong to a journal's bookkeeping. The distance walked is the index of the tag or
 * number that must then name the superblock's home block. Blocks that carry no journal magic count
 * as further content of the same transaction and are passed over. A failed read, the start of the
 * disk or the longest possible transaction ends the search with false.
 */
#include "resizer/framework/journal_copy.h"

#include <boost/endian/conversion.hpp>

#include "common/byte_view.h"
#include "fdisk/buffer.h"

namespace resizer {

namespace {

enum class Finding { Copy, NoCopy, Unknown };

/// A block of the journal of ext3 and ext4, in front of what may be the index-th block of its transaction.
Finding examineExt(Common::ByteView block, std::uint64_t index, std::uint64_t home) {
  // Gives 0 for a place past the end of the block.
  const auto number = [&](std::uint64_t place) {
    const auto value = block.at<std::uint32_t>(place);
    return value ? boost::endian::big_to_native(*value) : 0;
  };
  constexpr std::uint32_t magic = 0xC03B3998, descriptor = 1, sameId = 2, last = 8;
  if (number(0) != magic) return Finding::Unknown;
  if (number(4) != descriptor) return Finding::NoCopy;
  // Its tags have one of three sizes, which only the journal's own superblock tells.
  for (const std::uint64_t tagSize : {16, 12, 8}) {
    // Tags follow a header of 12 bytes, and one without sameId has 16 more bytes behind it. With
    // tags of 8 bytes, index 2 and sameId only on the second, the place is 12 + 24 + 8 = 44.
    std::uint64_t tag = 12;
    std::uint32_t flags = 0;
    for (std::uint64_t i = 0; i < index && !(flags & last); ++i) {
      flags = number(tag + 4);
      tag += tagSize + (flags & sameId ? 0 : 16);
    }
    // A last flag among the tags passed means that there is no index-th one. The size check is
    // needed because number gives 0 past the end, and 0 is a valid home.
    if (!(flags & last) && tag + tagSize <= block.size() && number(tag) == home) return Finding::Copy;
  }
  return Finding::NoCopy;
}

/// The same for ReiserFS, whose journal counts in little-endian numbers.
Finding examineReiserFs(Common::ByteView block, std::uint64_t index, std::uint64_t home) {
  const auto magic = block.at<std::array<char, 8>>(block.size() - 12);
  if (std::string_view(magic->data(), magic->size()) != "ReIsErLB") return Finding::Unknown;
  // The numbers start behind 12 bytes and must end before the last 12, where the magic lies.
  const std::uint64_t place = 12 + 4 * index;
  return place < block.size() - 12 && *block.at<std::uint32_t>(place) == home ? Finding::Copy : Finding::NoCopy;
}

}  // namespace

bool isJournalCopy(const GenericPartitionInfo& partition) {
  const bool isReiserFs = partition.type == FSType::reiserFs;
  if (!isReiserFs && !IsExtFamily(partition.type)) return false;

  const std::uint64_t blockSectors = partition.sectorsPerBlock, blockSize = blockSectors * partition.sectorSize;
  // The division gives the block that contains the superblock: for ext 1 with blocks of 1024 bytes
  // and 0 with larger ones, for ReiserFS 16 with blocks of 4096.
  const std::uint64_t home = (isReiserFs ? 65536 : 1024) / blockSize;
  const std::uint64_t copy = partition.start + home * blockSectors;
  const std::uint64_t longestTransaction = isReiserFs ? 1024 : blockSize / 8;
  constexpr std::uint64_t chunk = 256 << 10;
  const std::uint64_t chunkBlocks = std::max<std::uint64_t>(chunk / blockSize, 1);
  Fdisk::AlignedBuffer buffer(chunkBlocks * blockSize);
  for (std::uint64_t index = 0; index < longestTransaction;) {
    // Never reaches in front of the disk's first sector; 0 blocks left ends the loop.
    const std::uint64_t blocks = std::min(chunkBlocks, copy / blockSectors - index);
    const std::uint64_t first = copy - (index + blocks) * blockSectors;
    if (blocks == 0 || partition.drive->io(IoOp::Read, first, buffer.data(), blocks * blockSectors).failed()) break;
    // The chunk was read in ascending order, so its last block is the nearest to the copy.
    for (std::uint64_t i = blocks; i-- > 0; ++index) {
      const Common::ByteView block(buffer.data() + i * blockSize, blockSize);
      const Finding finding = isReiserFs ? examineReiserFs(block, index, home) : examineExt(block, index, home);
      if (finding != Finding::Unknown) return finding == Finding::Copy;
    }
  }
  return false;
}

}  // namespace resizer
