// How the ext processor finds the file that has a sector: no other structure leads there than the inodes themselves.
#include <tuple>

#include "common/rounding.h"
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
  // Pairs of a place and the bytes expected there. The furthest ends at 512 + 8 = 520, so the head
  // must be at least that long; the callers pass a whole block.
  constexpr std::pair<std::size_t, std::string_view> magics[] = {{510, "\x55\xAA"sv}, {512, "LABELONE"sv},
                                                                 {0, "QFI\xFB"sv},    {0, "KDMV"sv},
                                                                 {0, "vhdxfile"sv},   {64, "\x7F\x10\xDA\xBE"sv}};
  return std::ranges::any_of(magics, [&](const auto& magic) {
    return std::memcmp(head.data() + magic.first, magic.second.data(), magic.second.size()) == 0;
  });
}

/// What is smaller holds at most a volume that begins with the file: no image of a disk is that small.
constexpr std::uint64_t smallestImage = 16 << 20;

// What a search can wait for. More of either only the strangest volumes need.
constexpr std::uint64_t mostTableBytes = 1 << 30;
// Serves as two limits: how many files readFileRuns notes for later, and how many blocks
// readMapsOfFiles may then read for them.
constexpr unsigned mostMapReads = 10'000;
// Tested before each file, so the last one taken may still exceed it.
constexpr std::size_t mostRuns = 4'000'000;

/// As far as the inode itself tells.
std::vector<BlockRun> runsIn(const Inode& inode) {
  std::vector<BlockRun> runs;
  // The old map: each direct block becomes a run of its own, and holes are left out. Blocks 500,
  // 0, 502 give {0, 500, 1} and {2, 502, 1}.
  if (!inode.has(Inode::hasExtents)) {
    for (std::uint32_t i = 0; i < Inode::directBlocks; ++i) {
      if (inode.blocks[i].value() != 0) runs.push_back({i, inode.blocks[i].value(), 1});
    }
    return runs;
  }
  // A root with further levels below it gives no runs, as its entries lead to nodes and not to
  // data.
  const auto root = ExtentNode::in(inode.map());
  for (std::size_t i = 0; root && root->depth() == 0 && i < root->size(); ++i) runs.push_back((*root)[i].run());
  return runs;
}

/// By the whole map.
class RunCollector : public InodeBlocksProcessor {
 public:
  using InodeBlocksProcessor::InodeBlocksProcessor;
  // The blocks of the map itself hold no contents of the file, so they are passed over.
  void OnBlock(std::uint64_t, std::span<const std::byte>) override {}
  void OnRun(const BlockRun& run) override { runs.push_back(run); }

  std::vector<BlockRun> runs;
};

// Turns runs around, from the order of the file to that of the disk: first the physical block,
// then the place in the file. A start of 0 means that the file's first block isn't known.
void add(FileRuns& files, const Inode& inode, std::uint64_t start, std::span<const BlockRun> runs) {
  for (const BlockRun& run : runs) files.runs.push_back({run.physical, run.length, run.logical, start, inode.size()});
}

}  // namespace

bool ExtProcessor::isFree(std::uint64_t block) const {
  const std::uint32_t group = layout().groupOf(block);
  // The bitmap of such a group was never written, so reading it would give anything. No file has
  // blocks there.
  if (groups_->IsBlockBitmapUninit(group)) return true;
  // With BigAllocation a bit stands for a cluster: 524288 blocks and 32768 clusters per group make
  // 16 blocks per bit. Block 100 of the group then has bit 6.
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
  // The descriptor notes how many inodes at the table's end were never used, which spares reading
  // the bitmap.
  if (layout().hasGroupChecksums) return inodes - groups_->GetUnusedInodes(group);
  if (groups_->GetFreeInodes(group) == inodes) return 0;
  Fdisk::AlignedBuffer bitmap(blockSize());
  ReadBlocks(groups_->GetInodeBitmapBlock(group), 1, bitmap.data());
  // Looks for the last set bit from behind: if that is bit 11, the result is 12. Free inodes
  // before it are still counted, and forEachFile sorts them out.
  std::uint32_t end = inodes;
  while (end != 0 && CountSetBits(bitmap.bytes(), end - 1, end) == 0) --end;
  return end;
}

void ExtProcessor::forEachFile(const std::function<void(const Inode&)>& use) const {
  const Layout& its = layout();
  constexpr std::uint64_t readSize = 1 << 20;
  // With blocks of 4 KiB, 256 at a time.
  const std::uint64_t mostBlocks = readSize / its.blockSize;
  Fdisk::AlignedBuffer buffer(readSize);
  std::uint64_t bytesRead = 0;
  for (std::uint32_t group = 0; group < its.groupCount; ++group) {
    const std::uint64_t table = groups_->GetInodeTableBlock(group);
    // Written as a subtraction so that a wild table address can't overflow the sum. The other
    // groups are still read.
    if (table > blockCount_ || its.inodeTableBlocks > blockCount_ - table) continue;  // something else lies there now
    const std::uint64_t inodes = countWrittenInodes(group), blocks = Common::divideUp(inodes, its.inodesPerBlock);
    for (std::uint64_t first = 0; first < blocks; first += mostBlocks) {
      const std::uint64_t count = std::min(mostBlocks, blocks - first);
      // Counts over all groups, and before the read. The exception ends the pass, but readFileRuns
      // keeps the files found until then.
      if ((bytesRead += count * its.blockSize) > mostTableBytes) throw UnsupportedFS();
      ReadBlocks(table + first, count, buffer.data());
      const std::uint64_t reserved = group == 0 && first == 0 ? its.reservedInodes : 0;  // the journal's among them
      for (std::uint64_t i = reserved; i < count * its.inodesPerBlock; ++i) {
        const Inode inode = inodeIn(buffer.bytes().subspan(i * its.inodeSize, its.inodeSize));
        // Leaves out deleted files, which have no links, and those that own no blocks because they
        // are empty or lie within their inode.
        const bool isFile = inode.type() == Inode::regularFile && inode.links.value() != 0 && inode.size() != 0 &&
                            !inode.has(Inode::holdsItsContent);
        if (isFile) use(inode);
      }
    }
  }
}

void ExtProcessor::readFileRuns() {
  fileRuns_.emplace();
  bool hasAllMaps = true;
  // An exception becomes an error here, so what was collected stays usable; areAll then says that
  // files may be missing.
  const Common::Error error = runEntry([&] {
    forEachFile([&](const Inode& inode) {
      if (inode.size() < FilePlace::smallestVolume) return;
      if (fileRuns_->runs.size() > mostRuns) throw UnsupportedFS();
      std::vector<BlockRun> runs = runsIn(inode);
      const bool hasStart = !runs.empty() && runs[0].logical == 0;
      if (inode.size() < smallestImage) {
        // Of a small file only the run at its very beginning matters. If the first run known lies
        // further on, none is kept.
        runs.resize(hasStart ? 1 : 0);
      } else if (GetFirstIndirectPointer(inode) != 0) {
        // Each takes at least one read.
        hasAllMaps = fileRuns_->mapped.size() < mostMapReads;
        if (hasAllMaps) fileRuns_->mapped.push_back(inode);
      }
      add(*fileRuns_, inode, hasStart ? runs[0].physical : 0, runs);
    });
  });
  fileRuns_->areAll = error.ok() && hasAllMaps;
  std::ranges::sort(fileRuns_->runs, {}, &FileRun::first);
}

/// Only those of disk images are worth all their reads: any other file matters just where it begins.
void ExtProcessor::readMapsOfFiles() {
  FileRuns& files = *fileRuns_;
  // Empties the list first, so that FindFileAt won't start this pass a second time.
  std::vector<Inode> mapped = std::exchange(files.mapped, {});
  // By the place of their first map block, so that the reads go across the disk in one direction.
  std::ranges::sort(mapped, {}, GetFirstIndirectPointer);
  unsigned readsLeft = mostMapReads;
  // Heads and maps draw on the same allowance. The exception ends the current file, and the test
  // at the loop's start ends the rest.
  const ReadBlock read = [&](std::uint64_t number, std::byte* buffer) {
    if (readsLeft == 0) throw UnsupportedFS();
    --readsLeft;
    ReadBlocks(number, 1, buffer);
  };
  for (const Inode& inode : mapped) {
    if (readsLeft == 0) {
      files.areAll = false;
      break;
    }
    const std::optional<std::uint64_t> start = FindFirstBlock(inode);
    if (!start) continue;
    RunCollector map(layout(), read);
    const Common::Error error = runEntry([&] {
      Fdisk::AlignedBuffer head(blockSize());
      read(*start, head.data());
      // Any other file gets one run for its first block, which is enough to recognise a volume
      // that begins with the file.
      beginsLikeDiskImage(head.bytes()) ? map.walkMap(inode) : map.OnRun({0, *start, 1});
    });
    // Also after an error: the runs found before it are right.
    add(files, inode, *start, map.runs);
    files.areAll &= error.code() != ErrorCode::unsupportedFS;
  }
  std::ranges::sort(files.runs, {}, &FileRun::first);
}

std::optional<FilePlace> ExtProcessor::FindFileAt(std::uint64_t sector) {
  if (!groups_) {
    // A log that can't be understood leaves the records as they are.
    std::ignore = runEntry([&] { ReplayJournal(); });
    if (!groups_) ReadGroupDescriptors();
  }
  const std::uint64_t block = sector / sectorsPerBlock_;
  // Settles the cheap cases before all inodes are read. An empty place means that no file has the
  // sector.
  if (!metadata_->isForFiles(block, 1) || isFree(block)) return FilePlace{};
  // Only the first search pays for this pass; later ones use the same list.
  if (!fileRuns_) readFileRuns();
  const FileRun* run = fileRuns_->find(block);
  if (!run && !fileRuns_->mapped.empty()) {
    readMapsOfFiles();
    run = fileRuns_->find(block);
  }
  // Without a run, an incomplete list can't tell that there is no file, so the answer is nothing
  // instead of an empty place.
  if (!run) return fileRuns_->areAll ? std::optional(FilePlace{}) : std::nullopt;
  const std::uint64_t blockOfFile = run->placeInFile + (block - run->first);
  // With 8 sectors of 512 bytes per block, sector 8027 is sector 3 of block 1003. In a run from
  // block 1000 that lies at block 20 of its file, this is block 23, so the offset is (23 * 8 + 3)
  // * 512 = 95744.
  const std::uint64_t offset = (blockOfFile * sectorsPerBlock_ + sector % sectorsPerBlock_) * sectorSize_;
  Fdisk::AlignedBuffer head(blockSize());
  // At offset 0 a volume is the file itself and not a part of an image. Without a known start
  // there is no head to look at.
  const bool mayBeInImage = offset != 0 && run->fileStart != 0;
  if (mayBeInImage) ReadBlocks(run->fileStart, 1, head.data());
  return FilePlace{
      .offset = offset, .fileSize = run->fileSize, .isInDiskImage = mayBeInImage && beginsLikeDiskImage(head.bytes())};
}

}  // namespace resizer
