// Tells a backup which files are as they were at the one before, and which clusters hold the volume's structures.
// No data is read: a file whose records are the same counts as unchanged.

#include <openssl/evp.h>

#include "resizer/ntfs/reading/special_files.h"
#include "resizer/ntfs/records/cluster_claims.h"

namespace resizer {

using namespace Ntfs;

namespace {

using Digest = std::array<std::byte, 16>;

bool AllocatedDataPredicate(const Attribute& attribute, std::uint64_t file) {
  return (file != JournalFile && file != BadClusterFile) || !isRebuiltValue(file, attribute.type, attribute.name);
}

bool MetadataPredicate(const Attribute& attribute, std::uint64_t file) {
  using enum AttributeType;
  if (attribute.isUnnamed(AttributeList)) return true;
  if (file == SecurityFile)
    return attribute.type == Data || attribute.type == IndexAllocation || attribute.type == Bitmap;
  if (file == MftFile || file == AttrDefFile || file == UpcaseFile) return attribute.isUnnamed(Data);
  return attribute.type == IndexAllocation && AttrNameEquals(attribute.name, directoryIndex);
}

/// The records of one file, without what changes when it is only read.
class FileDigest {
 public:
  explicit FileDigest(const MasterFileTable& table) : table_(table) {}

  void HashFileRecord(const FileRecord& base, const resizer::Bitmap& mftBitmap);
  /// None for a file whose data lies in its record.
  const std::vector<Run>& runs() const { return runs_; }
  Digest digest() const;

 private:
  void HashRecord(const FileRecord& record);

  const MasterFileTable& table_;
  Bytes bytes_;
  std::vector<Run> runs_;
};

void FileDigest::HashFileRecord(const FileRecord& base, const resizer::Bitmap& mftBitmap) {
  HashRecord(base);
  const Attribute* data = base.FindAttr(AttributeType::Data);
  if (!base.FindAttr(AttributeType::AttributeList) || (data && data->isResident && runs_.empty())) return;
  AttributeListReader file(table_, base);
  for (const FileReference& reference : file.CollectListRecords(mftBitmap)) {
    const auto counts = [&](const ListedAttribute& entry) {
      return entry.record == reference && (entry.type == AttributeType::StandardInformation ||
                                           entry.type == AttributeType::FileName || entry.type == AttributeType::Data);
    };
    const auto entry = std::ranges::find_if(file.entries(), counts);
    if (reference.record == base.RecordNumber() || entry == file.entries().end()) continue;
    file.LoadListEntryAttr(*entry);
    HashRecord(file.holder());
  }
}

void FileDigest::HashRecord(const FileRecord& record) {
  const std::size_t start = bytes_.size();
  append(bytes_, record.bytes());
  const auto blank = [&](std::size_t place, std::size_t size) {
    std::fill_n(&bytes_[start + place], size, std::byte{0});
  };
  blank(record.header().fixupPlace.value(), sizeof(u16) * record.header().fixupCount.value());
  for (const Attribute& attribute : record.attributes()) {
    const auto blankAccessTime = [&](std::size_t times) {
      const auto value = static_cast<std::size_t>(attribute.content.bytes().data() - record.bytes().data());
      blank(value + times + offsetof(Timestamps, access), sizeof(u64));
    };
    if (!attribute.isResident) {
      RunlistReader reader(attribute.content, table_.geometry().clusterCount);
      for (Run run; attribute.type == AttributeType::Data && reader.Next(run);) {
        if (!run.isHole()) runs_.push_back(run);
      }
    } else if (attribute.isUnnamed(AttributeType::StandardInformation) &&
               attribute.valueSize >= StandardInformation::oldSize) {
      blankAccessTime(offsetof(StandardInformation, times));
    } else if (attribute.type == AttributeType::FileName && attribute.valueSize >= sizeof(FileName)) {
      blankAccessTime(offsetof(FileName, times));
    }
  }
}

Digest FileDigest::digest() const {
  Digest digest;
  if (!EVP_Digest(bytes_.data(), bytes_.size(), reinterpret_cast<unsigned char*>(digest.data()), nullptr, EVP_md5(),
                  nullptr)) {
    throw internalError("MD5 is not available");
  }
  return digest;
}

}  // namespace

class NTFSProcessor::Hashing {
 public:
  Hashing(NTFSProcessor& volume, const Bitmap& oldFiles, ByteSpan oldDigests)
      : volume_(volume), table_(volume.LoadMft()), oldFiles_(oldFiles), oldRanks_(oldFiles), oldDigests_(oldDigests) {}

  void run();

  Bitmap hashedRecords, unchangedClusters;
  Bytes hashes;

 private:
  void prepare();
  void visit(const FileRecord& record);
  void MarkAttributeClusters(const FileRecord& record, Bitmap& clusters,
                             bool (*counts)(const Attribute&, std::uint64_t));
  void hash(const FileRecord& record);

  NTFSProcessor& volume_;
  const MasterFileTable& table_;
  const Bitmap& oldFiles_;
  const CountedBitmap oldRanks_;
  const Common::ByteView oldDigests_;
  std::vector<std::uint64_t> changed_;
  FileList excluded_;
};

void NTFSProcessor::Hashing::prepare() {
  changed_ = volume_.GetChangedFileList();
  std::ranges::sort(changed_);
  volume_.maps_.mftBitmap = volume_.CheckMftBitmap();
  if (const Bitmap* filter = volume_.filter()) {
    for (std::uint64_t file = firstUserFile; file < filter->size(); ++file) {
      if (filter->test(file) && !volume_.maps_.mftBitmap.test(file)) throw CorruptMFTBitmap();
    }
    volume_.maps_.usedClusters.Resize(volume_.blockCount_);
  } else {
    excluded_ = volume_.BuildExcludedFileList();
  }
  hashedRecords.Resize(table_.recordCount());
  unchangedClusters.Resize(volume_.blockCount_);
  volume_.metadataClusters_.Resize(volume_.blockCount_);
  volume_.metadataClusters_.SetRange(0, 1, true);
}

void NTFSProcessor::Hashing::run() {
  prepare();
  table_.forEachRecord(volume_.maps_.mftBitmap,
                       [&](std::uint64_t number, ByteSpan image) { visit(table_.Load(number, image)); });
}

void NTFSProcessor::Hashing::visit(const FileRecord& record) {
  const std::uint64_t number = record.RecordNumber(), file = record.base().record;
  if (!volume_.maps_.mftBitmap.test(file)) throw InvalidFileReference();
  if (const Bitmap* filter = volume_.filter()) {
    if (!record.IsBaseRecord() && number >= firstUserFile && filter->test(number)) throw InvalidFileReference();
    if (!filter->test(file)) return;
    MarkAttributeClusters(record, volume_.maps_.usedClusters, AllocatedDataPredicate);
  }
  MarkAttributeClusters(record, volume_.metadataClusters_, MetadataPredicate);
  if (record.IsBaseRecord() && number >= firstUserFile && !record.isDirectory() && !excluded_.holds(record) &&
      !std::ranges::binary_search(changed_, record.reference().value())) {
    hash(record);
  }
}

void NTFSProcessor::Hashing::MarkAttributeClusters(const FileRecord& record, Bitmap& clusters,
                                                   bool (*counts)(const Attribute&, std::uint64_t)) {
  for (const Attribute& attribute : record.attributes()) {
    if (attribute.isResident || !counts(attribute, record.base().record)) continue;
    claimClusters(clusters, attribute, table_.geometry(), fail<CorruptFileRecord>);
  }
}

void NTFSProcessor::Hashing::hash(const FileRecord& record) {
  FileDigest file(table_);
  file.HashFileRecord(record, volume_.maps_.mftBitmap);
  if (file.runs().empty()) return;
  const std::uint64_t number = record.RecordNumber();
  const Digest digest = file.digest();
  append(hashes, digest);
  hashedRecords.SetRange(number, number + 1, true);
  if (!oldFiles_.test(number) || oldDigests_.at<Digest>(oldRanks_.CountSet(0, number) * sizeof digest) != digest)
    return;
  for (const Run& run : file.runs()) MarkRun(unchangedClusters, run);
}

void NTFSProcessor::GetIncremetalHash(Bitmap& hashedFiles, std::vector<std::byte>& digests, Bitmap& unchangedBlocks) {
  Hashing hashing(*this, hashedFiles, digests);
  hashing.run();
  hashedFiles = std::move(hashing.hashedRecords);
  digests = std::move(hashing.hashes);
  unchangedBlocks = std::move(hashing.unchangedClusters);
}

}  // namespace resizer
