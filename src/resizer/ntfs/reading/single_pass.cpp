// The check of a snapshot: each record and each cluster of the two bitmaps is read once, in whichever order the drive
// asks for them. It looks at no index block.

#include "fdisk/buffer.h"
#include "resizer/ntfs/reading/check.h"
#include "resizer/ntfs/records/attribute_image.h"

namespace resizer {

using namespace Ntfs;

// Works through three values side by side: the records, the bitmap of records and the bitmap of
// clusters. The method run answers the drive's requests first and otherwise takes the next unread
// stretch. Units may therefore come in any order, and a comparison of two sources has to work
// whichever is read first. The results go to the processor's census, flags and counters, while its
// maps stay untouched.
class NTFSProcessor::SinglePass {
 public:
  explicit SinglePass(NTFSProcessor& volume);

  void run();

 private:
  /// One of the three values that are read. Its units are records or clusters.
  struct Value {
    Value(StoredRunlist where, std::uint64_t size, std::uint64_t count)
        : runs(std::move(where)), unitSize(size), processed(count) {
      runs.SortByLcn();
    }

    StoredRunlist runs;
    const std::uint64_t unitSize;
    Bitmap processed;
    std::uint64_t next = 0;  // all before it are processed
  };

  Value bitmapValue(SystemFile file, AttributeType type, std::uint64_t bits, Fail fail) const;
  std::array<Value*, 3> values() { return {&records_, &recordBitmap_, &clusterBitmap_}; }
  void announce();
  bool serve(std::uint64_t sector);
  bool processNext();
  void process(Value& value, std::uint64_t first, std::uint64_t count);
  void CheckRecordBatch(std::uint64_t first, ByteSpan images);
  void checkBaseAhead(const FileReference& base, std::uint64_t first, ByteSpan images);
  void checkRecord(const FileRecord& record);
  void claim(std::uint64_t file, const Attribute& piece);
  void coverFreeClusters(std::uint64_t first, ByteSpan bits);
  void conclude();

  NTFSProcessor& volume_;
  const MasterFileTable& table_;
  const Geometry& geometry_;
  Census& census_;
  // Built from table_ and geometry_, which must therefore be declared in front of them.
  Value records_, recordBitmap_, clusterBitmap_;
  Bitmap marked_, inUse_;     // records: as the bitmap says, and as they say themselves
  Bitmap userFiles_, named_;  // records: the first ones of files, and those of them that are counted
  Bitmap covered_;            // clusters that are free or claimed
};

NTFSProcessor::SinglePass::SinglePass(NTFSProcessor& volume)
    : volume_(volume),
      table_(volume.LoadMft()),
      geometry_(table_.geometry()),
      census_(volume.census_),
      records_(table_.runs(), geometry_.recordSize, table_.recordCount()),
      recordBitmap_(bitmapValue(MftFile, AttributeType::Bitmap, table_.recordCount(), fail<CorruptMFTBitmap>)),
      clusterBitmap_(bitmapValue(BitmapFile, AttributeType::Data, geometry_.clusterCount, fail<CorruptBlockBitmap>)),
      marked_(table_.recordCount()),
      inUse_(marked_),
      userFiles_(marked_),
      named_(marked_),
      covered_(geometry_.clusterCount) {
  volume.directoryCount_ = 0;
  census_.isUnfinished = volume.isUnfinished();  // read before the drive is told what the pass will need
}

auto NTFSProcessor::SinglePass::bitmapValue(SystemFile file, AttributeType type, std::uint64_t bits, Fail fail) const
    -> Value {
  // The unit is a cluster. One of 4096 bytes holds 32768 bits, so 100000 bits take 4 units.
  return {LoadBitmapRunlist(table_, file, type, bits, fail), geometry_.clusterSize(), geometry_.clustersForBits(bits)};
}

void NTFSProcessor::SinglePass::run() {
  announce();
  for (;;) {
    const std::uint64_t sector = volume_.NextSnapshotRequest();
    // A request that serve turns down doesn't stop the pass: it reads a stretch of its own and
    // then asks again.
    if (sector != noRequest && serve(sector)) continue;
    if (!processNext()) return conclude();
  }
}

void NTFSProcessor::SinglePass::announce() {
  const auto recordSectors = static_cast<std::uint32_t>(geometry_.sectorsFor(geometry_.recordSize));
  // Clusters of 8 sectors with records of 2 give 4 units per cluster, each as large as a record.
  // Where a record is larger than a cluster, the division gives 0, and the unit is one cluster.
  const std::uint32_t unitsPerCluster = std::max(1u, geometry_.clusterSectors / recordSectors);
  Bitmap units(unitsPerCluster * geometry_.clusterCount);
  for (const Value* value : values()) MarkRuns(units, value->runs, unitsPerCluster);
  volume_.SetSnapshotBitmap(false, 0, geometry_.clusterSectors / unitsPerCluster, units);
}

/// False for a sector that was read before, or is none of ours. The drive saves those by itself, if only a moment
/// later.
bool NTFSProcessor::SinglePass::serve(std::uint64_t sector) {
  for (Value* value : values()) {
    const std::uint64_t vcn = value->runs.ReverseLookup(sector / geometry_.clusterSectors);
    if (vcn == Run::hole) continue;
    // With 8 sectors per cluster, sector 83 is number 3 in cluster 10. If that cluster holds VCN
    // 5, the offset is 5 * 8 + 3 = 43 sectors; with 512 bytes each and records of 1024, it falls
    // in record 21.
    const std::uint64_t offset =
        (vcn * geometry_.clusterSectors + sector % geometry_.clusterSectors) * geometry_.sectorSize;
    const std::uint64_t first = offset / value->unitSize, total = value->processed.size();
    if (first >= total) {
      // Allocated behind the value's end: nothing to check, but somebody waits until it was read.
      Bytes unused(geometry_.sectorSize);
      table_.readValue(value->runs, offset, unused);
      return true;
    }
    if (value->processed.test(first)) return false;
    // A sector of 4096 bytes holds 4 records of 1024, and all of them are processed. A record
    // larger than a sector is read whole.
    process(*value, first, std::min(divideUp(geometry_.sectorSize, value->unitSize), total - first));
    return true;
  }
  return false;
}

/// False when nothing is left.
bool NTFSProcessor::SinglePass::processNext() {
  for (Value* value : values()) {
    const std::uint64_t first = value->next = value->processed.FindNthClear(value->next, 0);
    if (first >= value->processed.size()) continue;
    const std::uint64_t limit =
        std::min(first + divideUp(structureBatchSize, value->unitSize), value->processed.size());
    // Stops in front of the first unit that is already processed: with 0 to 9 and 20 done, a batch
    // covers at most 10 to 19.
    process(*value, first, std::min(limit, value->processed.FindNthSet(first, 0, limit)) - first);
    return true;
  }
  return false;
}

void NTFSProcessor::SinglePass::process(Value& value, std::uint64_t first, std::uint64_t count) {
  Bytes bytes(count * value.unitSize);
  const std::uint64_t offset = first * value.unitSize;
  table_.readValue(value.runs, offset, bytes);
  // Records are marked as processed one by one in there, because a base that is checked ahead may
  // lie in the same batch.
  if (&value == &records_) return CheckRecordBatch(first, bytes);
  value.processed.SetRange(first, first + count, true);
  if (&value == &clusterBitmap_) return coverFreeClusters(8 * offset, bytes);
  // The value's last cluster may reach beyond the map, so the copy is cut at the map's end.
  overwrite(marked_.bytes(), offset, Common::ByteView(bytes).part(0, marked_.bytes().size() - offset).bytes());
}

void NTFSProcessor::SinglePass::CheckRecordBatch(std::uint64_t first, ByteSpan images) {
  for (std::uint64_t i = 0; i < images.size() / geometry_.recordSize; ++i) {
    // Either a request brought it earlier, or it was checked ahead as a base, perhaps from this
    // very batch.
    if (records_.processed.test(first + i)) continue;
    records_.processed.SetRange(first + i, first + i + 1, true);
    const ByteSpan image = images.subspan(i * geometry_.recordSize, geometry_.recordSize);
    if (!isRecordInUse(Common::ByteView(image))) continue;
    const FileRecord record = table_.Load(first + i, image);
    if (!record.IsBaseRecord()) checkBaseAhead(record.base(), first, images);
    checkRecord(record);
  }
}

/// What an extension adds to the counts depends on what its file is.
void NTFSProcessor::SinglePass::checkBaseAhead(const FileReference& base, std::uint64_t first, ByteSpan images) {
  if (records_.processed.test(base.record)) {
    if (!inUse_.test(base.record)) throw InvalidFileReference();
    return;
  }
  // A base in front of the batch wraps around to a huge index, as with first 64 and base 60. It
  // then fails the comparison, and the record is loaded from the disk.
  const std::uint64_t size = geometry_.recordSize, index = base.record - first;
  const FileRecord record = index < images.size() / size ? table_.Load(base.record, images.subspan(index * size, size))
                                                         : table_.Load(base.record);
  record.CheckReference(base);
  if (!record.IsBaseRecord()) throw InvalidFileReference();
  records_.processed.SetRange(base.record, base.record + 1, true);
  checkRecord(record);
}

void NTFSProcessor::SinglePass::checkRecord(const FileRecord& record) {
  const std::uint64_t number = record.RecordNumber(), file = record.base().record;
  inUse_.SetRange(number, number + 1, true);
  if (record.IsBaseRecord() && record.isDirectory()) {
    // Of the system's directories, only the root counts.
    volume_.directoryCount_ += number >= firstUserFile || number == RootDirectory;
  } else if (record.IsBaseRecord() && number >= firstUserFile) {
    userFiles_.SetRange(number, number + 1, true);
  }
  // For an extension, this is the answer that its base left behind, so the base must have been
  // checked before.
  const bool isUserFile = userFiles_.test(file);
  for (const Attribute& attribute : record.attributes()) {
    // LinkName is built for each name, even in system files and directories, so a damaged one
    // throws there too.
    if (attribute.type == AttributeType::FileName && LinkName(attribute, table_).isCounted() && isUserFile) {
      // A user file with three counted names adds 1 to the files and 2 to the extra names.
      ++(named_.test(file) ? census_.extraLinkNames : volume_.fileCount_);
      named_.SetRange(file, file + 1, true);
    }
    if (attribute.type == AttributeType::Data && isUserFile) volume_.dataBytes_ += attribute.valueSize;
    if (attribute.type == AttributeType::IndexRoot) CheckIndexRoot(attribute, geometry_);
    if (!attribute.isResident) claim(file, attribute);
  }
}

void NTFSProcessor::SinglePass::claim(std::uint64_t file, const Attribute& piece) {
  // The piece that starts the value is asked for its compression unit. An unsupported one sets a
  // flag and doesn't end the pass.
  if (piece.firstCluster == 0 && GetCompressionUnit(piece, geometry_) == 0) {
    volume_.processorFlags_ |= UnsupportedCompression;
  }
  const CountingRunlist runs = claimClusters(covered_, piece, geometry_, fail<CorruptFileRecord>);
  const ScaledCounts& counts = runs.ReqBlocks();
  census_.savedClusters += runs.savedClusters();
  // Rebuilt values stay out of the required clusters, just as excludeRebuiltValues subtracts them
  // at the other levels. Those of the journal and the bad clusters are counted apart.
  if (!isRebuiltValue(file, piece.type, piece.name)) {
    for (std::size_t k = 0; k < counts.size(); ++k) census_.reqBlocks[k] += counts[k];
  } else if (file == JournalFile) {
    census_.logFileClusters += counts[0];
  } else if (file == BadClusterFile) {
    volume_.badBlocks_ += counts[0];
  }
}

void NTFSProcessor::SinglePass::coverFreeClusters(std::uint64_t first, ByteSpan bits) {
  const std::uint64_t count = std::min<std::uint64_t>(8 * bits.size(), covered_.size() - first);
  volume_.freeBlocks_ += count - CountSetBits(bits, count);
  const std::span<std::byte> covered = covered_.bytes().subspan(first / 8, divideUp(count, 8));
  for (std::size_t i = 0; i < covered.size(); ++i) {
    // With bits 00001111, the upper four clusters are free. If covered holds 00010000, a file has
    // claimed one of them.
    if ((covered[i] & ~bits[i]) != std::byte{0}) throw CorruptBlockBitmap();
    covered[i] |= ~bits[i];
  }
  // The inverted last byte may set bits behind the last cluster, and CountSet would count them.
  covered_.trim();
}

void NTFSProcessor::SinglePass::conclude() {
  // Whole bytes were copied from the disk, so bits behind the last record could spoil the
  // comparison.
  marked_.trim();
  if (!std::ranges::equal(marked_.bytes(), inUse_.bytes())) throw CorruptMFTBitmap();
  census_.freeMftRecords = inUse_.size() - inUse_.CountSet();
  census_.backupBootInMiddle = !covered_.test(covered_.size() / 2);
  // If 999 of 1000 clusters are covered, the flag stays unset when cluster 500 is the missing one,
  // and is set when it is another.
  if (covered_.CountSet() + census_.backupBootInMiddle < covered_.size()) volume_.processorFlags_ |= UnclaimedClusters;
}

void NTFSProcessor::ReadAll() { SinglePass(*this).run(); }

}  // namespace resizer
