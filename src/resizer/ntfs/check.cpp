/*
 * Checks a volume by walking the master file table in batches and comparing three things: the
 * bitmap of records, the records themselves, and the bitmap of clusters. Each used record adds its
 * clusters to a shared set of claims, and base records also have their names counted and their
 * indexes checked. Only after the last record can the claims be held against the volume's bitmap.
 * Results go straight into the fields of the volume.
 */
#include "resizer/ntfs/check.h"

#include "fdisk/buffer.h"
#include "resizer/ntfs/index_check.h"

namespace resizer {

using namespace Ntfs;

NTFSProcessor::Check::Check(NTFSProcessor& volume, const MasterFileTable& table)
    : volume_(volume), table_(table), claimed_(volume.blockCount_) {
  const FileRecord own = table.Load(MftFile);
  AttributeListReader file(table, own);
  records_ = LoadAttributeBitmap(table, file, {}, table.recordCount(), fail<CorruptMFTBitmap>);
  // The records in front of the first user file belong to the system, and all of them must be
  // marked as used.
  if (records_.CountSet(0, firstUserFile) != firstUserFile) throw CorruptMFTBitmap();
}

void NTFSProcessor::Check::run() {
  // The counters start anew, but the claims don't. A second run on the same object would find its
  // own clusters taken, so each check needs a new object.
  volume_.fileCount_ = volume_.directoryCount_ = volume_.dataBytes_ = volume_.furtherNames_ = 0;
  const std::uint64_t recordSize = volume_.recordSize_, sectorSize = volume_.sectorSize_;
  constexpr std::uint64_t bufferSize = 256 << 10;
  Fdisk::AlignedBuffer buffer(bufferSize);
  // With records of 1024 bytes a batch is 256 of them.
  const std::uint64_t batch = bufferSize / recordSize;
  for (std::uint64_t first = 0; first < table_.recordCount(); first += batch) {
    const std::uint64_t count = std::min(batch, table_.recordCount() - first);
    // Records may be smaller than sectors, so the count is rounded up: three records of 1024 bytes
    // at the end still need one whole sector of 4096.
    table_.ReadRunlistSectors(table_.runs(), first * recordSize / sectorSize,
                              (count * recordSize + sectorSize - 1) / sectorSize, buffer.data());
    for (std::uint64_t i = 0; i < count; ++i) {
      const std::byte* record = buffer.data() + i * recordSize;
      if (records_.test(first + i)) {
        checkRecord(FileRecord(first + i, {record, record + recordSize}));
        continue;
      }
      // A free record may hold anything, so it isn't parsed. It is an error only if it still calls
      // itself a file record in use, against the bitmap.
      RecordHeader header;
      std::memcpy(&header, record, sizeof header);
      const bool isInUse = header.flags.value() & RecordHeader::InUse;
      if (std::string_view(header.magic.data(), 4) == "FILE" && isInUse) throw CorruptMFTBitmap();
    }
  }
  compareWithBitmap();
  countBadClusters();
}

// Clusters are claimed by record and not by file. An extension record is visited under its own
// number, so its runs are claimed once, without following the attribute list.
void NTFSProcessor::Check::checkRecord(const FileRecord& record) {
  if (record.isBase()) {
    checkFile(record);
  } else if (!records_.test(record.base().record)) {
    throw InvalidFileReference();
  }
  claimClusters(record);
}

void NTFSProcessor::Check::checkFile(const FileRecord& record) {
  AttributeListReader file(table_, record);
  const std::uint64_t names = countNames(file);
  const bool isUserFile = record.number() >= firstUserFile;
  // The root has a system number but is visible to the user, so it counts as well.
  if (record.isDirectory()) {
    volume_.directoryCount_ += isUserFile || record.number() == RootDirectory;
  } else if (isUserFile && names) {
    ++volume_.fileCount_;
    // Three names make one file and two further names. A file without a reachable name is not
    // counted at all, so this can't go below zero.
    volume_.furtherNames_ += names - 1;
    // Named streams count too. Of a stream split over several records, the piece that starts at
    // cluster 0 carries the size.
    file.EnumAttrs(AttributeType::Data, [&](const Attribute& data) { volume_.dataBytes_ += data.valueSize; });
  }
  file.EnumAttrs(AttributeType::IndexRoot, [&](const Attribute& root) { CheckIndexTree(table_, file, root); });
}

/// Names by which a user can reach the file.
std::uint64_t NTFSProcessor::Check::countNames(AttributeListReader& file) const {
  std::uint64_t count = 0;
  file.EnumAttrs(AttributeType::FileName, [&](const Attribute& attribute) {
    const auto name = attribute.content.at<FileName>(0);
    // The length is in UTF-16 units, hence the factor of 2. The value must hold the whole name,
    // not just the fixed part.
    if (!attribute.isResident || !name || attribute.valueSize < sizeof *name + 2u * name->nameLength) {
      throw CorruptFileRecord();
    }
    const std::uint64_t parent = FileReference(name->parent.value()).record;
    if (parent >= table_.recordCount()) throw InvalidFileReference();
    // A name in the DOS name space is the short form of another name of the same file and would
    // count it twice. Names in the system's own directories are left out too.
    count += name->nameSpace != FileName::Dos && (parent == RootDirectory || parent >= firstUserFile);
  });
  return count;
}

void NTFSProcessor::Check::claimClusters(const FileRecord& record) {
  for (const Attribute& attribute : record.attributes()) {
    if (attribute.isResident) continue;
    std::uint64_t length = 0;
    RunlistReader reader(attribute.content, volume_.blockCount_);
    // Holes occupy no clusters and claim none, but they still count towards the length.
    for (Run run; reader.Next(run); length += run.length) {
      if (run.isHole()) continue;
      const std::uint64_t end = run.cluster + run.length;
      // Any cluster already claimed means that two runs share it, be they of different files or of
      // the same one.
      if (claimed_.CountSet(run.cluster, end)) throw CorruptRunList();
      claimed_.SetRange(run.cluster, end, true);
    }
    // Runs must cover the stated range exactly: clusters 0 to 9 need a length of 10. For an empty
    // value the last cluster is one less than the first, and the result is 0.
    if (length != attribute.lastCluster + 1 - attribute.firstCluster) throw CorruptRunList();
  }
}

void NTFSProcessor::Check::compareWithBitmap() {
  // Windows NT 3 keeps the copy of the boot sector in the middle, and no file around it.
  const std::uint64_t middle = volume_.blockCount_ / 2;
  volume_.readBitmap(table_, [&](std::uint64_t first, std::uint64_t count, std::span<const std::byte> used) {
    for (std::uint64_t i = 0; i < count; ++i) {
      const std::uint64_t cluster = first + i;
      // Bits count from the lowest of each byte: for i = 10 it is bit 2 of byte 1.
      const bool isUsed = (used[i / 8] >> i % 8 & std::byte{1}) != std::byte{0};
      if (isUsed == claimed_.test(cluster)) continue;
      // A claimed cluster marked as free could be given to another file, so this is an error. The
      // opposite merely loses space and is noted in a flag.
      if (!isUsed) throw CorruptBlockBitmap();
      if (cluster == middle) {
        // Stored as a sector of the drive and not of the partition: start 2048, cluster 1000 and 8
        // sectors per cluster give 10048.
        volume_.bootRecordCopies_[1] = volume_.start_ + middle * volume_.sectorsPerBlock_;
      } else {
        volume_.processorFlags_ |= UnclaimedClusters;
      }
    }
  });
}

void NTFSProcessor::Check::countBadClusters() {
  volume_.badBlocks_ = 0;
  const FileRecord record = table_.Load(BadClusterFile);
  AttributeListReader file(table_, record);
  file.EnumAttrs(AttributeType::Data, [&](const Attribute& data) {
    if (data.name != u"$Bad" || data.isResident) return;
    RunlistReader reader(data.content, volume_.blockCount_);
    // The stream spans the volume, with holes where clusters are good. Only the real runs are bad
    // clusters.
    for (Run run; reader.Next(run);) volume_.badBlocks_ += run.isHole() ? 0 : run.length;
  });
}

}  // namespace resizer
