#include "resizer/ntfs/records/master_file_table.h"

#include "fdisk/buffer.h"
#include "resizer/ntfs/records/attribute_image.h"
#include "resizer/ntfs/records/attribute_list.h"

namespace resizer::Ntfs {

/// What a record that is to be rewritten needs beyond being readable.
static bool IsAttributeValid(const Attribute& attribute, const Geometry& geometry) {
  // Far above what any system writes, and low enough to be counted in bytes or other clusters.
  constexpr std::uint64_t largestValue = std::uint64_t{1} << 62;
  const auto header = *attribute.bytes.at<AttributeHeader>(0);
  const std::size_t headSize = headSizeOf(attribute.isResident, attribute.flags, attribute.firstCluster);
  const std::size_t contentPlace = attribute.isResident
                                       ? attribute.bytes.at<ResidentHeader>(sizeof header)->valuePlace.value()
                                       : attribute.extent().runsPlace.value();
  const std::size_t namePlace = header.nameLength ? header.namePlace.value() : headSize;
  if (attribute.bytes.size() % alignment || namePlace < headSize || namePlace + 2 * header.nameLength > contentPlace ||
      contentPlace > attribute.bytes.size()) {
    return false;
  }
  if (attribute.isResident) return true;
  const std::uint64_t allocated = attribute.extent().allocatedSize.value();
  return attribute.content.size() != 0 && attribute.lastCluster + 1 <= largestValue / geometry.clusterSize() &&
         (attribute.firstCluster != 0 || (allocated <= largestValue && storedSizeOf(attribute) <= allocated));
}

MasterFileTable::MasterFileTable(const FSProcessor& volume, const Geometry& geometry, std::uint64_t firstCluster)
    : volume_(volume), geometry_(geometry) {
  const std::uint64_t recordClusters = geometry.clustersFor(geometry.recordSize);
  runs_.Add({firstCluster, recordClusters});
  const FileRecord own = Load(MftFile);
  const Attribute* data = own.FindAttr(AttributeType::Data);
  if (!own.IsBaseRecord() || !data || data->isResident) throw CorruptFileRecord();
  recordCount_ = data->valueSize / geometry.recordSize;
  if (recordCount_ < firstUserFile || data->valueSize % geometry.recordSize) throw CorruptFileRecord();

  // The records that describe the table's later parts lie in its earlier ones.
  runs_ = {};
  AttributeListReader reader(*this, own);
  if (reader.FindAttr(AttributeType::Data) != data) throw CorruptAttributeList();
  LoadRunlist(reader, AttributeType::Data, {}, fail<CorruptFileRecord>, runs_);
  if (runs_.Lookup(0).cluster != firstCluster || runs_.Lookup(0).length < recordClusters) throw CorruptFileRecord();
}

MasterFileTable::MasterFileTable(const FSProcessor& volume, const Geometry& geometry, StoredRunlist runs,
                                 std::uint64_t recordCount)
    : volume_(volume), geometry_(geometry), runs_(std::move(runs)), recordCount_(recordCount) {}

std::uint64_t MasterFileTable::headRecords() const {
  return std::min(firstUserFile, runs_.Lookup(0).length * geometry_.clusterSize() / geometry_.recordSize);
}

Bytes MasterFileTable::ReadMftRecord(std::uint64_t number) const {
  if (number >= recordCount_) throw InvalidFileReference();
  Bytes record(geometry_.recordSize);
  readValue(runs_, number * record.size(), record);
  return record;
}

FileRecord MasterFileTable::Load(std::uint64_t number, ByteSpan image) const {
  FileRecord record(number, {image.begin(), image.end()});
  std::size_t end = record.header().firstAttribute.value();
  for (const Attribute& attribute : record.attributes()) {
    if (!IsAttributeValid(attribute, geometry_)) throw CorruptFileRecord();
    end += attribute.bytes.size();
  }
  if (record.header().usedSize.value() > end + endMarkSize) throw CorruptFileRecord();
  return record;
}

void MasterFileTable::forEachRecord(const Bitmap& wanted,
                                    const std::function<void(std::uint64_t, ByteSpan)>& visit) const {
  const std::uint64_t size = geometry_.recordSize, sectorSize = geometry_.sectorSize;
  Fdisk::AlignedBuffer buffer(structureBatchSize + sectorSize);
  for (std::uint64_t first = 0; (first = wanted.FindNthSet(first, 0, recordCount_)) != Bitmap::notFound;) {
    const std::uint64_t limit = std::min(first + structureBatchSize / size, recordCount_);
    const std::uint64_t end = wanted.FindNthSet(first, wanted.CountSet(first, limit) - 1, limit) + 1;
    const std::uint64_t sector = first * size / sectorSize;
    ReadRunlistSectors(runs_, sector, geometry_.sectorsFor(end * size) - sector, buffer.data());
    for (; first < end; ++first) {
      if (wanted.test(first)) visit(first, buffer.bytes().subspan(first * size - sector * sectorSize, size));
    }
  }
}

Run MasterFileTable::MapSector(const StoredRunlist& runs, std::uint64_t sector) const {
  const Run run = runs.Lookup(sector / geometry_.clusterSectors);
  if (run.isHole()) throw InvalidFileReference();
  const std::uint64_t offset = sector % geometry_.clusterSectors;
  return {run.cluster * geometry_.clusterSectors + offset, run.length * geometry_.clusterSectors - offset};
}

void MasterFileTable::ReadRunlistSectors(const StoredRunlist& runs, std::uint64_t first, std::uint64_t count,
                                         std::byte* buffer) const {
  for (std::uint64_t done = 0, part = 0; done < count; done += part) {
    const Run sectors = MapSector(runs, first + done);
    part = std::min(count - done, sectors.length);
    volume_.ReadSectors(sectors.cluster, part, buffer + done * geometry_.sectorSize);
  }
}

void MasterFileTable::readValue(const StoredRunlist& runs, std::uint64_t offset, std::span<std::byte> bytes) const {
  const std::uint64_t skipped = offset % geometry_.sectorSize, sectors = geometry_.sectorsFor(skipped + bytes.size());
  Fdisk::AlignedBuffer buffer(sectors * geometry_.sectorSize);
  ReadRunlistSectors(runs, offset / geometry_.sectorSize, sectors, buffer.data());
  std::copy_n(buffer.data() + skipped, bytes.size(), bytes.begin());
}

bool NeedsVisit(const FileRecord& record) {
  const std::uint64_t file = record.base().record;
  return std::ranges::any_of(record.attributes(), [&](const Attribute& each) {
    return !each.isResident || each.isUnnamed(AttributeType::AttributeList) || each.type == AttributeType::IndexRoot ||
           (each.isUnnamed(AttributeType::FileName) && (file == JournalFile || file == BitmapFile));
  });
}

}  // namespace resizer::Ntfs
