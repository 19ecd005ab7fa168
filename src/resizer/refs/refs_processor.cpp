#include "resizer/refs/refs_processor.h"

#include <algorithm>

#include "fdisk/buffer.h"
#include "resizer/framework/copy_pipeline.h"
#include "resizer/refs/boot_sector.h"

namespace resizer {

using namespace Refs;

constexpr std::uint64_t clusterPages = BootSector::knownClusterSize / pageSize;

void ReFSProcessor::ReadSuperblock() {
  std::vector<std::byte> sector(sectorSize_);
  readBytes(0, sector.data(), sector.size());
  if (!isBootSector(sector)) throw InvalidFileSystem();

  const auto boot = *Common::ByteView(sector).at<BootSector>(0);
  sectorsPerBlock_ = boot.clusterSectors.value();
  fileSystemSize_ = boot.sectorCount.value();
  blockCount_ = fileSystemSize_ / sectorsPerBlock_;
  version_ = boot.version;
  setVolumeId(boot.volumeId);
  checkFileSystemFits();
}

void ReFSProcessor::ReadControlStructures(CheckLevel, const GenericPartitionInfo*) {
  if (version_ > 1) throw UnsupportedFS();
  if (std::uint64_t{sectorsPerBlock_} * sectorSize_ != BootSector::knownClusterSize) throw CorruptNode();
  roots_ = findRoots();
  readLabel();
  std::uint64_t used = 0;
  traverseAllocator([&](std::uint64_t, std::uint64_t count, auto bits) { used += CountSetBits(bits, count); });
  freeBlocks_ = blockCount_ - used;
}

TreeReader ReFSProcessor::treeReader() const { return TreeReader(*this, sectorSize_, blockCount_ * clusterPages); }

ReFSProcessor::Roots ReFSProcessor::findRoots() const {
  // Each of these pages has a second.
  const auto readIfPossible = [&](std::uint64_t page) -> std::optional<std::vector<std::byte>> {
    try {
      return treeReader().readPage(page);
    } catch (const Common::Error& error) {
      if (error.code() != ErrorCode::readFailed) throw;
      return std::nullopt;
    }
  };
  const Checkpoint checkpoint(readIfPossible, blockCount_ * clusterPages);
  Roots roots;
  for (std::size_t i = 0; i < roots.size(); ++i) roots[i] = checkpoint.root(i);
  return roots;
}

void ReFSProcessor::readLabel() {
  using ObjectId::volumeInformation;
  const TreeReader reader = treeReader();
  const PageReference& objectTable = roots_[CheckpointPage::ObjectTable];
  std::optional<PageReference> information;
  reader.Traverse(objectTable, ObjectId::objectTable, [&](Common::ByteView key, Common::ByteView value) {
    const auto high = key.at<u64>(0), object = key.at<u64>(8);
    const auto root = value.at<PageReference>(0);
    if (!object || !root || !reader.isValid(*root)) throw CorruptNode();
    if (high->value() == 0 && object->value() == volumeInformation) information = *root;
    return high->value() != 0 || object->value() >= volumeInformation;
  });
  if (!information) throw CorruptNode();
  reader.Traverse(*information, volumeInformation, [&](Common::ByteView key, Common::ByteView value) {
    const auto number = key.at<u64>(0);
    if (!number) throw CorruptNode();
    if (number->value() == labelKey) setLabel(value.wideText(0, value.size() / 2));
    return number->value() >= labelKey;
  });
}

void ReFSProcessor::traverseAllocator(const OnRun& onRun) const {
  const PageReference& allocator = roots_[CheckpointPage::ClusterAllocator];
  std::uint64_t end = 0;
  treeReader().Traverse(allocator, ObjectId::clusterAllocator, [&](Common::ByteView, Common::ByteView value) {
    // A run of quarter clusters, with a bit for each whole one.
    const auto first = value.at<u64>(0), count = value.at<u64>(8);
    const auto kind = value.at<u32>(24), place = value.at<u32>(48), size = value.at<u32>(52);
    if (!size || kind->value() != 2 || first->value() < end || first->value() % clusterPages ||
        count->value() % clusterPages || first->value() > blockCount_ * clusterPages ||
        count->value() > blockCount_ * clusterPages - first->value()) {
      throw CorruptNode();
    }
    end = first->value() + count->value();
    const std::uint64_t clusters = count->value() / clusterPages;
    const Common::ByteView bits = value.part(place->value(), size->value());
    if (bits.size() != size->value() || bits.size() < (clusters + 7) / 8) throw CorruptNode();
    onRun(first->value() / clusterPages, clusters, bits.bytes());
    return false;
  });
}

void ReFSProcessor::GetBitmap(Bitmap& used) {
  used.Resize(blockCount_);
  traverseAllocator([&](std::uint64_t first, std::uint64_t count, std::span<const std::byte> bits) {
    for (std::uint64_t i = 0; i < count; ++i) {
      if (CountSetBits(bits, i, i + 1)) used.SetRange(first + i, first + i + 1, true);
    }
  });
}

// Copying.

void ReFSProcessor::CalculateParameters(const DestinationOptions& options, const FSProcessor* source) {
  if (!source) throw FormatImpossible();
  if (source->GetType() != GetType() || source->blockSize() % sectorSize_ != 0) throw ResizeImpossible();
  GenericPartitionInfo record;
  source->GetPartitionInfo(record);
  record.sectorSize = sectorSize_;
  record.sectorsPerBlock = static_cast<std::uint32_t>(source->blockSize() / sectorSize_);
  record.fileSystemSize = record.blockCount * record.sectorsPerBlock;
  record.minimumSize = 0;
  const bool wantsOtherClusters = options.sectorsPerBlock != 0 && options.sectorsPerBlock != record.sectorsPerBlock;
  if (wantsOtherClusters || record.fileSystemSize > partitionSize_) throw ResizeImpossible();
  SetPartitionInfo(record);
}

void ReFSProcessor::Resize(FSProcessor& source) {
  GenericPartitionInfo from;
  source.GetPartitionInfo(from);
  Fdisk::AlignedBuffer boot(std::max(from.sectorSize, sectorSize_));
  std::ranges::fill(boot.bytes(), std::byte{0});
  source.ReadSectors(0, 1, boot.data());
  if (from.sectorSize != sectorSize_)
    restateInSectors(boot.bytes().first(sectorSize_), sectorsPerBlock_, fileSystemSize_);

  const bool isOneDrive = isOn(source.drive());
  Bitmap used;
  if (!isOneDrive || from.start != start_) {
    source.GetBitmap(used);
    // The boot sector and the superblocks, should the allocator not count them.
    used.SetRange(0, 1, true);
    used.SetRange(blockCount_ - 1, blockCount_, true);
  }
  startProgress(used.CountSet() * sectorsPerBlock_ + 2);
  CopyClusters(source, used, isOneDrive && from.start < start_ && start_ < from.start + fileSystemSize_);
  WriteSectors(fileSystemSize_ - 1, 1, boot.data());
  WriteSectors(0, 1, boot.data());
  CheckCopiedSectors();
}

/// Backwards no cluster is written over before it was read, where the destination begins inside the source.
void ReFSProcessor::CopyClusters(FSProcessor& source, const Bitmap& used, bool isBackwards) {
  constexpr std::uint64_t bufferSize = 16 << 20;
  const std::uint64_t capacity =
      std::max<std::uint64_t>(pipelineBuffers, bufferSize / (blockSize() + sizeof(std::uint64_t)));
  Fdisk::AlignedBuffer buffer(capacity * blockSize());
  std::vector<std::uint64_t> list(capacity);
  BlockCopyPipeline pipeline(list, capacity, buffer.data(), *this, source.drive());
  for (std::uint64_t passed = 0; passed < used.size();) {
    const std::span<std::uint64_t> numbers = pipeline.numbers();
    std::size_t count = 0;
    for (; passed < used.size() && count < numbers.size(); ++passed) {
      const std::uint64_t cluster = isBackwards ? used.size() - 1 - passed : passed;
      if (used.test(cluster)) numbers[count++] = cluster;
    }
    std::ranges::sort(numbers.first(count));
    source.ReadBlocks(numbers.first(count), pipeline.buffer(), Content::FileData);
    pipeline.Write(count);
  }
  pipeline.Finish();
}

}  // namespace resizer
