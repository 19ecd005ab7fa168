#include "resizer/refs/refs_processor.h"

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
  const TreeReader reader(*this, sectorSize_, blockCount_ * clusterPages);
  const Roots roots = findRoots(reader);
  readLabel(reader, roots[CheckpointPage::ObjectTable]);
  countFreeClusters(reader, roots[CheckpointPage::ClusterAllocator]);
}

ReFSProcessor::Roots ReFSProcessor::findRoots(const TreeReader& reader) const {
  // Each of these pages has a second.
  const auto readIfPossible = [&](std::uint64_t page) -> std::optional<std::vector<std::byte>> {
    try {
      return reader.readPage(page);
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

void ReFSProcessor::readLabel(const TreeReader& reader, const PageReference& objectTable) {
  using ObjectId::volumeInformation;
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

void ReFSProcessor::countFreeClusters(const TreeReader& reader, const PageReference& allocator) {
  std::uint64_t used = 0, end = 0;
  reader.Traverse(allocator, ObjectId::clusterAllocator, [&](Common::ByteView, Common::ByteView value) {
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
    used += CountSetBits(bits.bytes(), clusters);
    return false;
  });
  freeBlocks_ = blockCount_ - used;
}

}  // namespace resizer
