// How the ext processor finds the file that has a sector: no other structure leads there than the inodes themselves.
#include <tuple>

#include "fdisk/buffer.h"
#include "resizer/ext/ext_processor.h"
#include "resizer/ext/extent_node.h"
#include "resizer/ext/inode_blocks.h"
#include "resizer/ext/inode_fields.h"
#include "resizer/framework/entry.h"

namespace resizer {

using namespace Ext;

namespace {

/// Of a virtual machine or a copied disk. Other formats keep their volumes where no partition begins.
bool beginsLikeDiskImage(std::span<const std::byte> head) {
  using namespace std::string_view_literals;
  constexpr std::pair<std::size_t, std::string_view> magics[] = {{510, "\x55\xAA"sv}, {512, "LABELONE"sv},
                                                                 {0, "QFI\xFB"sv},    {0, "KDMV"sv},
                                                                 {0, "vhdxfile"sv},   {64, "\x7F\x10\xDA\xBE"sv}};
  return std::ranges::any_of(magics, [&](const auto& magic) {
    return std::memcmp(head.data() + magic.first, magic.second.data(), magic.second.size()) == 0;
  });
}

/// Smaller files with a map of their own are passed: no image of a disk is one, nor a swap area.
constexpr std::uint64_t smallestImage = 16 << 20;

// What a search can wait for. More of either only the strangest volumes need.
constexpr std::uint64_t mostTableBytes = 1 << 30;
constexpr unsigned mostMapReads = 10'000;

/// The block of the file that lies there, as far as the inode itself tells.
std::optional<std::uint64_t> findInInode(const Inode& inode, std::uint64_t block) {
  if (!inode.has(Inode::hasExtents)) {
    for (std::uint32_t i = 0; i < Inode::directBlocks; ++i) {
      if (inode.blocks[i].value() == block) return i;
    }
    return std::nullopt;
  }
  const auto root = ExtentNode::in(inode.map());
  for (std::size_t i = 0; root && root->depth() == 0 && i < root->size(); ++i) {
    const BlockRun run = (*root)[i].run();
    if (block - run.physical < run.length) return run.logical + (block - run.physical);
  }
  return std::nullopt;
}

/// The same by the whole map, up to that block.
class BlockFinder : public InodeBlocksProcessor {
 public:
  BlockFinder(const Layout& layout, const ReadBlock& read, std::uint64_t block)
      : InodeBlocksProcessor(layout, read), block_(block) {}

  void OnBlock(std::uint64_t, std::span<const std::byte>) override {}
  void OnRun(const BlockRun& run) override {
    if (block_ - run.physical >= run.length) return;
    found = run.logical + (block_ - run.physical);
    throw Canceled();
  }

  std::optional<std::uint64_t> found;

 private:
  const std::uint64_t block_;
};

}  // namespace

bool ExtProcessor::isFree(std::uint64_t block) const {
  const std::uint32_t group = layout().groupOf(block);
  if (groups_->IsBlockBitmapUninit(group)) return true;
  const std::uint32_t perBit =
      super_.has(BigAllocation) ? std::max(1u, super_.blocksPerGroup.value() / super_.clustersPerGroup.value()) : 1;
  const std::uint64_t bit = (block - layout().groupStart(group)) / perBit;
  Fdisk::AlignedBuffer bitmap(blockSize());
  ReadBlocks(groups_->GetBlockBitmapBlock(group), 1, bitmap.data());
  return CountSetBits(bitmap.bytes(), bit, bit + 1) == 0;
}

/// Of a group, up to the last one in use.
std::uint32_t ExtProcessor::countWrittenInodes(std::uint32_t group) const {
  const std::uint32_t inodes = layout().inodesPerGroup;
  if (layout().hasGroupChecksums) return inodes - groups_->GetUnusedInodes(group);
  if (groups_->GetFreeInodes(group) == inodes) return 0;
  Fdisk::AlignedBuffer bitmap(blockSize());
  ReadBlocks(groups_->GetInodeBitmapBlock(group), 1, bitmap.data());
  std::uint32_t end = inodes;
  while (end != 0 && CountSetBits(bitmap.bytes(), end - 1, end) == 0) --end;
  return end;
}

void ExtProcessor::forEachFile(const std::function<bool(const Inode&)>& use) const {
  const Layout& its = layout();
  constexpr std::uint64_t readSize = 1 << 20;
  const std::uint64_t mostBlocks = readSize / its.blockSize;
  Fdisk::AlignedBuffer buffer(readSize);
  std::uint64_t bytesRead = 0;
  for (std::uint32_t group = 0; group < its.groupCount; ++group) {
    const std::uint64_t table = groups_->GetInodeTableBlock(group);
    if (table > blockCount_ || its.inodeTableBlocks > blockCount_ - table) continue;  // something else lies there now
    const std::uint64_t inodes = countWrittenInodes(group),
                        blocks = (inodes + its.inodesPerBlock - 1) / its.inodesPerBlock;
    for (std::uint64_t first = 0; first < blocks; first += mostBlocks) {
      const std::uint64_t count = std::min(mostBlocks, blocks - first);
      if ((bytesRead += count * its.blockSize) > mostTableBytes) throw UnsupportedFS();
      ReadBlocks(table + first, count, buffer.data());
      const std::uint64_t reserved = group == 0 && first == 0 ? its.reservedInodes : 0;  // the journal's among them
      for (std::uint64_t i = reserved; i < count * its.inodesPerBlock; ++i) {
        const Inode inode = inodeIn(buffer.bytes().subspan(i * its.inodeSize, its.inodeSize));
        const bool isFile = inode.type() == Inode::regularFile && inode.links.value() != 0 && inode.size() != 0 &&
                            !inode.has(Inode::holdsItsContent);
        if (isFile && !use(inode)) return;
      }
    }
  }
}

std::optional<FilePlace> ExtProcessor::FindFileAt(std::uint64_t sector) {
  // A log that can't be understood leaves the records as they are.
  std::ignore = runEntry([&] { ReplayJournal(); });
  if (!groups_) ReadGroupDescriptors();
  const std::uint64_t block = sector / sectorsPerBlock_;
  if (!metadata_->isForFiles(block, 1) || isFree(block)) return FilePlace{};

  unsigned readsLeft = mostMapReads;
  const ReadBlock read = [&](std::uint64_t number, std::byte* buffer) {
    if (readsLeft-- == 0) throw UnsupportedFS();
    ReadBlocks(number, 1, buffer);
  };
  const auto isDiskImage = [&](std::optional<std::uint64_t> firstBlock) {
    Fdisk::AlignedBuffer head(blockSize());
    if (firstBlock) read(*firstBlock, head.data());
    return firstBlock && beginsLikeDiskImage(head.bytes());
  };
  std::optional<FilePlace> found;
  const auto take = [&](const Inode& inode, std::uint64_t blockOfFile) {
    const std::uint64_t offset = (blockOfFile * sectorsPerBlock_ + sector % sectorsPerBlock_) * sectorSize_;
    found = FilePlace{offset, inode.size(), offset != 0 && isDiskImage(FindFirstBlock(inode))};
  };
  std::vector<Inode> mapped;
  forEachFile([&](const Inode& inode) {
    if (const auto place = findInInode(inode, block)) {
      take(inode, *place);
    } else if (inode.size() >= smallestImage && GetFirstIndirectPointer(inode) != 0) {
      mapped.push_back(inode);
    }
    return !found;
  });
  // Of these only images of disks are worth all their reads: any other matters just where it begins.
  std::ranges::sort(mapped, {}, GetFirstIndirectPointer);
  for (auto inode = mapped.begin(); !found && inode != mapped.end(); ++inode) {
    const std::optional<std::uint64_t> first = FindFirstBlock(*inode);
    if (first == block) {
      take(*inode, 0);
    } else if (isDiskImage(first)) {
      BlockFinder finder(layout(), read, block);
      const Common::Error error = runEntry([&] { finder.walkMap(*inode); });
      if (finder.found) take(*inode, *finder.found);
      if (error.code() == ErrorCode::unsupportedFS) throw error;
    }
  }
  return found.value_or(FilePlace{});
}

}  // namespace resizer
