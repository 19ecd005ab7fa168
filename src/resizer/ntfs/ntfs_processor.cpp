#include "resizer/ntfs/check.h"

#include "fdisk/buffer.h"

namespace resizer {

using namespace Ntfs;

void NTFSProcessor::ReadSuperblock() {
  const auto boot = readStructure<BootSector>(0);
  const std::optional<Geometry> geometry = GeometryOf(boot, sectorSize_);
  if (!geometry) throw InvalidFileSystem();
  sectorCount_ = boot.sectorCount.value();
  sectorsPerBlock_ = geometry->clusterSectors;
  blockCount_ = geometry->clusterCount;
  mftCluster_ = boot.mftCluster.value();
  mirrorCluster_ = boot.mirrorCluster.value();
  recordSize_ = geometry->recordSize;
  setVolumeId(boot.volumeId);
  fileSystemSize_ = sectorCount_;
  checkFileSystemFits();
  fileSystemSize_ = blockCount_ * sectorsPerBlock_;
  if (sectorCount_ < partitionSize_) bootRecordCopies_[0] = start_ + sectorCount_;
}

void NTFSProcessor::ReadControlStructures(CheckLevel level, const GenericPartitionInfo*) {
  const MasterFileTable table(*this, {sectorSize_, sectorsPerBlock_, blockCount_, recordSize_}, mftCluster_);
  readLabel(table);
  std::uint64_t used = 0;
  readBitmap(table, [&](std::uint64_t, std::uint64_t count, std::span<const std::byte> bytes) {
    used += CountSetBits(bytes, count);
  });
  freeBlocks_ = blockCount_ - used;
  checkSystemFiles(table);
  if (level == CheckLevel::Full) Check(*this, table).run();
}

void NTFSProcessor::readLabel(const MasterFileTable& table) {
  const FileRecord volume = table.Load(VolumeFile);
  const Attribute* name = volume.FindAttr(AttributeType::VolumeName);
  if (name && name->isResident) setLabel(name->content.wideText(0, name->valueSize / 2));
}

void NTFSProcessor::readBitmap(
    const MasterFileTable& table,
    const std::function<void(std::uint64_t, std::uint64_t, std::span<const std::byte>)>& callback) const {
  const FileRecord record = table.Load(BitmapFile);
  AttributeListReader file(table, record);
  StoredRunlist runs;
  const std::uint64_t size = LoadRunlist(table, file, AttributeType::Data, {}, fail<CorruptBlockBitmap>, runs);
  if (size < (blockCount_ + 7) / 8) throw CorruptBlockBitmap();

  constexpr std::uint64_t bufferSize = 1 << 20;
  Fdisk::AlignedBuffer buffer(bufferSize);
  for (std::uint64_t first = 0; first < blockCount_; first += 8 * bufferSize) {
    const std::uint64_t count = std::min(8 * bufferSize, blockCount_ - first);
    table.ReadRunlistSectors(runs, first / 8 / sectorSize_, (count - 1) / 8 / sectorSize_ + 1, buffer.data());
    callback(first, count, buffer.bytes());
  }
}

/// The copy of the first records and the boot sector must lie where every system looks for them.
void NTFSProcessor::checkSystemFiles(const MasterFileTable& table) const {
  for (const auto& [number, cluster] : {std::pair{MirrorFile, mirrorCluster_}, {BootFile, std::uint64_t{0}}}) {
    const FileRecord record = table.Load(number);
    AttributeListReader file(table, record);
    StoredRunlist runs;
    LoadRunlist(table, file, AttributeType::Data, {}, fail<CorruptFileRecord>, runs);
    if (runs.Lookup(0).cluster != cluster) throw CorruptFileRecord();
  }
}

bool NTFSProcessor::HasRootFolder() const {
  return MasterFileTable(*this, {sectorSize_, sectorsPerBlock_, blockCount_, recordSize_}, mftCluster_)
      .Load(RootDirectory)
      .isDirectory();
}

void NTFSProcessor::GetPartitionInfo(GenericPartitionInfo& info) const {
  FSProcessor::GetPartitionInfo(info);
  info.processorValues[5] = furtherNames_;
  if (sectorCount_ > partitionSize_) return;
  // The copy of the boot sector is part of the volume, though no cluster holds it.
  info.fileSystemSize = std::min(fileSystemSize_ + 1, partitionSize_);
  info.bootSectorSize = std::min(sectorCount_ + 1, partitionSize_);
}

}  // namespace resizer
