/*
 * Turns record numbers and sectors of a value into reads from the volume, by way of runlists. The
 * constructor has to find the table through itself: it starts with one run and one record, loads
 * that record, and builds the full runlist from its data attribute. Afterwards Load finds a
 * record's sectors and ReadRunlistSectors fetches them run by run.
 */
#include "resizer/ntfs/master_file_table.h"

#include "fdisk/buffer.h"

namespace resizer::Ntfs {

MasterFileTable::MasterFileTable(const FSProcessor& volume, const Geometry& geometry, std::uint64_t firstCluster)
    : volume_(volume), geometry_(geometry) {
  const std::uint64_t clusterSize = std::uint64_t{geometry.clusterSectors} * geometry.sectorSize;
  runs_.Add({firstCluster, (geometry.recordSize - 1) / clusterSize + 1});
  const FileRecord own = Load(MftFile);
  const Attribute* data = own.FindAttr(AttributeType::Data);
  if (!own.isBase() || !data || data->isResident) throw CorruptFileRecord();
  recordCount_ = data->valueSize / geometry.recordSize;
  if (recordCount_ < firstUserFile || data->valueSize % geometry.recordSize) throw CorruptFileRecord();

  // The records that describe the table's later parts lie in its earlier ones.
  runs_ = {};
  AttributeListReader reader(*this, own);
  // Load reads through the very runlist that is filled here, so each piece has to be added before
  // the next is looked for.
  LoadRunlist(*this, reader, AttributeType::Data, {}, fail<CorruptFileRecord>, runs_);
  if (runs_.Lookup(0).cluster != firstCluster) throw CorruptFileRecord();
}

FileRecord MasterFileTable::Load(std::uint64_t number) const {
  if (number >= recordCount_) throw InvalidFileReference();
  const std::uint64_t place = number * geometry_.recordSize, sectorSize = geometry_.sectorSize;
  // Small records share a sector, large ones fill several.
  const std::uint64_t sectors = (geometry_.recordSize - 1) / sectorSize + 1;
  Fdisk::AlignedBuffer buffer(sectors * sectorSize);
  ReadRunlistSectors(runs_, place / sectorSize, sectors, buffer.data());
  const std::byte* record = buffer.data() + place % sectorSize;
  return FileRecord(number, {record, record + geometry_.recordSize});
}

void MasterFileTable::ReadRunlistSectors(const StoredRunlist& runs, std::uint64_t first, std::uint64_t count,
                                         std::byte* buffer) const {
  while (count) {
    const Run run = runs.Lookup(first / geometry_.clusterSectors);
    if (run.isHole()) throw InvalidFileReference();
    const std::uint64_t offset = first % geometry_.clusterSectors;
    // The run counts from the looked-up cluster on. With 8 sectors to a cluster, sector 13 is 5
    // sectors into cluster 1; if the run has 2 clusters left, at most 16 - 5 = 11 sectors are read
    // at once.
    const std::uint64_t part = std::min(count, run.length * geometry_.clusterSectors - offset);
    volume_.ReadSectors(run.cluster * geometry_.clusterSectors + offset, part, buffer);
    first += part;
    count -= part;
    buffer += part * geometry_.sectorSize;
  }
}

std::uint64_t LoadRunlist(const MasterFileTable& table, AttributeListReader& file, AttributeType type,
                          std::u16string_view name, Fail fail, StoredRunlist& runs) {
  const Attribute* piece = file.FindAttr(type, 0, name);
  if (!piece || piece->isResident || piece->flags) fail();
  const std::uint64_t size = piece->valueSize;
  const Geometry& geometry = table.geometry();
  // Each piece must go on where the runs end, so the runlist has to be empty at the call.
  for (std::uint64_t begin = 0; piece; piece = file.FindAttr(type, begin = runs.EndVcn(), name)) {
    if (piece->isResident) fail();
    RunlistReader reader(piece->content, geometry.clusterCount);
    for (Run run; reader.Next(run);) {
      if (run.isHole()) fail();
      runs.Add(run);
    }
    if (runs.EndVcn() > geometry.clusterCount) fail();
    // A piece that adds no runs would be found again and again.
    if (runs.EndVcn() == begin) break;
  }
  const std::uint64_t clusterSize = std::uint64_t{geometry.clusterSectors} * geometry.sectorSize;
  // A size of 4097 needs two clusters of 4096. Zero is left out, as size - 1 would wrap.
  if (size && (size - 1) / clusterSize >= runs.EndVcn()) fail();
  return size;
}

}  // namespace resizer::Ntfs
