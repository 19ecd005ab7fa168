/*
 * Reads the layout of a ReFS volume and copies it cluster by cluster to another place.
 * ReadSuperblock sets the sizes on which trees() and the later steps depend; ReadControlStructures
 * then fetches the roots, from which the label, the used clusters and the metadata are found. For
 * a copy, CalculateParameters restates the source's geometry in the destination's sectors before
 * Resize moves the clusters. The source's metadata_ adds to the clusters that are copied and tells
 * readClusters which of them hold structures.
 */
#include "resizer/refs/refs_processor.h"

#include <algorithm>

#include "fdisk/buffer.h"
#include "resizer/framework/copy_pipeline.h"
#include "resizer/refs/boot_sector.h"
#include "resizer/refs/metadata_search.h"

namespace resizer {

using namespace Refs;

constexpr std::uint64_t clusterPages = BootSector::clusterPages;

void ReFSProcessor::ReadSuperblock() {
  std::vector<std::byte> sector(sectorSize_);
  readBytes(0, sector.data(), sector.size());
  if (!isBootSector(sector)) throw InvalidFileSystem();

  const auto boot = *Common::ByteView(sector).at<BootSector>(0);
  // isBootSector has ruled out zero here and made sure that the division below leaves no rest.
  sectorsPerBlock_ = boot.clusterSectors.value();
  fileSystemSize_ = boot.sectorCount.value();
  blockCount_ = fileSystemSize_ / sectorsPerBlock_;
  version_ = boot.version;
  setVolumeId(boot.volumeId);
  checkFileSystemFits();
}

void ReFSProcessor::ReadControlStructures(CheckLevel level, const GenericPartitionInfo*) {
  if (version_ > 1) throw UnsupportedFS();
  if (std::uint64_t{sectorsPerBlock_} * sectorSize_ != BootSector::knownClusterSize) throw CorruptNode();
  const Checkpoint checkpoint([&](std::uint64_t page) { return trees().readPages(page); }, blockCount_ * clusterPages);
  for (std::size_t i = 0; i < roots_.size(); ++i) roots_[i] = checkpoint.root(i);
  checkpoints_ = checkpoint.places();
  readLabel();
  std::uint64_t used = 0;
  // Clusters that no allocator run covers add nothing and so count as free.
  traverseAllocator([&](std::uint64_t, std::uint64_t count, auto bits) { used += CountSetBits(bits, count); });
  freeBlocks_ = blockCount_ - used;
  if (level == CheckLevel::Full) metadata_ = findMetadata();
}

BTreeTraverser ReFSProcessor::trees() const { return BTreeTraverser(*this, sectorSize_, blockCount_ * clusterPages); }

PageReference ReFSProcessor::findInformation() const {
  const BTreeTraverser reader = trees();
  std::optional<PageReference> information;
  reader.Traverse(roots_[CheckpointPage::ObjectTable], ObjectId::objectTable,
                  [&](Common::ByteView key, Common::ByteView value) {
                    const auto high = key.at<u64>(0), object = key.at<u64>(8);
                    const auto root = value.at<PageReference>(0);
                    // The object id lies behind the high half in the key, so when it is there,
                    // high is too.
                    if (!object || !root || !reader.isValid(*root)) throw CorruptNode();
                    const bool isWithoutHigh = high->value() == 0;
                    if (isWithoutHigh && object->value() == ObjectId::volumeInformation) information = *root;
                    // Keys come in order, so nothing is left to find once the id reaches 0x500 or
                    // the high half isn't zero. Ids 2 and 13 would go on; 0x500 is kept and stops.
                    return !isWithoutHigh || object->value() >= ObjectId::volumeInformation;
                  });
  if (!information) throw CorruptNode();
  return *information;
}

void ReFSProcessor::readLabel() {
  trees().Traverse(findInformation(), ObjectId::volumeInformation, [&](Common::ByteView key, Common::ByteView value) {
    const auto number = key.at<u64>(0);
    if (!number) throw CorruptNode();
    // The length is in UTF-16 units. Without a row for labelKey, the first greater key ends the
    // walk and no label is set.
    if (number->value() == labelKey) setLabel(value.wideText(0, value.size() / 2));
    return number->value() >= labelKey;
  });
}

Bitmap ReFSProcessor::findMetadata() const {
  std::vector<std::uint64_t> pages = checkpoints_;
  // Page 0 holds the boot sector. With 100 clusters the second number is 400 - 3 = 397, which lies
  // in the last cluster, 99, together with the two pages behind it.
  pages.insert(pages.end(), {0, blockCount_ * clusterPages - reservedPages});
  addUpcaseTable(pages);
  return Refs::findMetadata(trees(), blockCount_, {roots_.begin(), roots_.end()}, pages);
}

/// It is kept as a file would be.
void ReFSProcessor::addUpcaseTable(std::vector<std::uint64_t>& pages) const {
  // This comes to 131072 / 16384 = 8 pages, the most that one run may have.
  constexpr std::uint64_t usualPages = 0x10000 * sizeof(char16_t) / pageSize;
  const std::uint64_t end = blockCount_ * clusterPages - reservedPages;
  trees().Traverse(findInformation(), ObjectId::volumeInformation, [&](Common::ByteView key, Common::ByteView value) {
    const auto number = key.at<u64>(0);
    if (!number || number->value() < upcaseKey) return false;
    if (number->value() > upcaseKey) return true;
    const Node runs(value);
    for (std::size_t i = 0; i < runs.size(); ++i) {
      const auto run = runs[i].value.at<PageRun>(0);
      // A value too short for a run gets first = end and fails the test below. Past that test,
      // first + count can't go beyond end.
      const std::uint64_t first = run ? run->firstPage.value() : end, count = run ? run->count.value() : 0;
      if (first >= end || count > std::min(end - first, usualPages)) throw CorruptNode();
      for (std::uint64_t page = first; page < first + count; ++page) pages.push_back(page);
    }
    return true;
  });
}

void ReFSProcessor::traverseAllocator(const OnRun& onRun) const {
  constexpr std::uint64_t keySize = 16, fixedPart = 56;
  const PageReference& allocator = roots_[CheckpointPage::ClusterAllocator];
  // Where the last run ended, in pages. A run that begins before it overlaps or is out of order.
  std::uint64_t end = 0;
  trees().Traverse(allocator, ObjectId::clusterAllocator, [&](Common::ByteView key, Common::ByteView value) {
    // A run of quarter clusters, with a bit for each whole one.
    const auto first = value.at<u64>(0), count = value.at<u64>(8);
    const auto kind = value.at<u32>(24), place = value.at<u32>(48), size = value.at<u32>(52);
    // size is the last of the fields, so its presence vouches for the others. The limit is
    // compared by subtraction, as first + count could overflow.
    if (!size || !std::ranges::equal(key.bytes(), value.part(0, keySize).bytes()) || kind->value() != 2 ||
        first->value() < end || first->value() % clusterPages || count->value() % clusterPages ||
        first->value() > blockCount_ * clusterPages || count->value() > blockCount_ * clusterPages - first->value()) {
      throw CorruptNode();
    }
    end = first->value() + count->value();
    const std::uint64_t clusters = count->value() / clusterPages;
    const Common::ByteView bits = value.part(place->value(), size->value());
    // 9 clusters need (9 + 7) / 8 = 2 bytes of bits, and these may not lie in the fixed part.
    if (bits.size() != size->value() || bits.size() < (clusters + 7) / 8 || place->value() < fixedPart)
      throw CorruptNode();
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
  // A cluster of 65536 bytes has 128 sectors of 512 bytes, but 16 of 4096.
  record.sectorsPerBlock = static_cast<std::uint32_t>(source->blockSize() / sectorSize_);
  record.fileSystemSize = record.blockCount * record.sectorsPerBlock;
  record.minimumSize = 0;
  const bool wantsOtherClusters = options.sectorsPerBlock != 0 && options.sectorsPerBlock != record.sectorsPerBlock;
  if (wantsOtherClusters || record.fileSystemSize > partitionSize_) throw ResizeImpossible();
  SetPartitionInfo(record);
}

void ReFSProcessor::Resize(FSProcessor& anySource) {
  auto& source = dynamic_cast<ReFSProcessor&>(anySource);
  // Room for either sector size: the source's sector is read whole, and when the destination's is
  // larger, zeros fill the rest.
  Fdisk::AlignedBuffer boot(std::max(source.sectorSize_, sectorSize_));
  std::ranges::fill(boot.bytes(), std::byte{0});
  // This is read before the copying, which may write over it where both lie on one drive.
  source.ReadSectors(0, 1, boot.data());
  if (source.sectorSize_ != sectorSize_)
    restateInSectors(boot.bytes().first(sectorSize_), sectorsPerBlock_, fileSystemSize_);

  const bool isOneDrive = isOn(source.drive());
  Bitmap used;
  // At the same place on one drive used stays empty, so no cluster is copied and only the boot
  // sectors are written.
  if (!isOneDrive || source.start_ != start_) {
    source.GetBitmap(used);
    // Should the allocator not count them.
    forEachSetRun(source.metadata_, 0, blockCount_, [&](auto first, auto end) { used.SetRange(first, end, true); });
  }
  startProgress(used.CountSet() * sectorsPerBlock_ + 2);
  // With a source of 500 sectors at 1000, a destination at 1200 is filled backwards, one at 800
  // forwards.
  CopyClusters(source, used, isOneDrive && source.start_ < start_ && start_ < source.start_ + fileSystemSize_);
  // These come after the clusters, which may bring along the boot sector in the source's terms.
  WriteSectors(fileSystemSize_ - 1, 1, boot.data());
  WriteSectors(0, 1, boot.data());
  CheckCopiedSectors();
}

/// Backwards no cluster is written over before it was read, where the destination begins inside the source.
void ReFSProcessor::CopyClusters(const ReFSProcessor& source, const Bitmap& used, bool isBackwards) {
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
    // Going backwards gathers falling numbers. Within a round the order is free, since all of it
    // is read before any of it is written.
    std::ranges::sort(numbers.first(count));
    source.readClusters(numbers.first(count), pipeline.buffer());
    pipeline.Write(count);
  }
  pipeline.Finish();
}

/// Of files the user may choose to lose some sectors, never of what leads to them.
void ReFSProcessor::readClusters(std::span<const std::uint64_t> clusters, std::byte* buffer) const {
  for (std::size_t count = 0; !clusters.empty(); clusters = clusters.subspan(count), buffer += count * blockSize()) {
    const bool isMetadata = metadata_.test(clusters.front());
    // The first cluster never matches, so count is at least 1 and the loop moves on. Two clusters
    // of structures and one of a file give a read of 2 and a read of 1.
    const auto end = std::ranges::find_if(clusters, [&](auto next) { return metadata_.test(next) != isMetadata; });
    count = static_cast<std::size_t>(end - clusters.begin());
    ReadBlocks(clusters.first(count), buffer, isMetadata ? Content::Structures : Content::FileData);
  }
}

}  // namespace resizer
