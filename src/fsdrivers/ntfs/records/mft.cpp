#include "fsdrivers/ntfs/records/mft.h"

#include "fsdrivers/ntfs/ntfs_driver.h"

namespace ntfs {

namespace {

/// Windows keeps the records before it for a table that has nowhere else to go.
constexpr std::uint64_t firstOrdinaryRecord = 24;
/// A mirror holds four records, or a cluster of them.
constexpr std::uint64_t leastMirrored = 4;
/// It grows by an eighth, which keeps its runs few.
constexpr std::uint64_t leastGrowth = 16, mostGrowth = 1024;

bool isRecord(const disk::RecordHeader& header) { return std::string_view(header.magic.data(), 4) == "FILE"; }

}  // namespace

void Mft::FileRecordAllocator::Free(std::uint64_t first, std::uint64_t count) {
  const std::uint64_t start = std::max(first, disk::firstUserFile);
  if (start < first + count) Bitmap::Free(start, first + count - start);
}

bool Mft::FileRecordAllocator::IsExcluded(std::uint64_t bit) const {
  return bit < firstOrdinaryRecord || bit == reserved;
}

std::uint32_t Mft::recordSize() const { return driver_.geometry().recordSize; }

void Mft::Load(std::uint64_t firstCluster) {
  Bytes bytes(recordSize());
  driver_.ReadMetadata(firstCluster * driver_.geometry().clusterSize(), bytes);
  record_ = std::make_shared<BaseFileRecord>(driver_, disk::FileRecord(disk::MftFile, std::move(bytes)));
  data_ = record_->GetAttribute(AttributeType::Data);
  const StoredAttribute& data = data_->GetHeader();
  if (data.flags || data.runs.empty() || data.runs.begin()->cluster != firstCluster) throw FileCorrupt();
  record_->LoadAttributeList();
  if (std::ranges::any_of(data.runs, &Run::isHole)) throw FileCorrupt();
  allocator_.emplace(record_->FindAttribute(AttributeType::Bitmap), recordCount());
}

disk::FileRecord Mft::ReadRecord(std::uint64_t number) {
  if (number >= recordCount()) throw FileCorrupt();
  Bytes bytes(recordSize());
  data_->ReadExactly(number * recordSize(), bytes);
  return {number, std::move(bytes)};
}

disk::RecordHeader Mft::ReadHeader(std::uint64_t number) {
  disk::RecordHeader header;
  data_->ReadExactly(number * recordSize(), std::as_writable_bytes(std::span(&header, 1)));
  return header;
}

void Mft::WriteRecord(RecordImage& image) {
  if (!image.isChanged) return;
  const std::uint64_t number = image.reference().record;
  const Bytes bytes = image.Pack();
  data_->WriteExactly(number * recordSize(), bytes);
  if (number < std::max<std::uint64_t>(leastMirrored, data_->GetClusterSize() / recordSize())) {
    WriteMirrorRecord(number, bytes);
  }
}

void Mft::WriteMirrorRecord(std::uint64_t number, ByteSpan bytes) {
  const AttributeRef mirror = driver_.records().Get(disk::MirrorFile)->FindAttribute(AttributeType::Data);
  if (!mirror || (number + 1) * recordSize() > mirror->GetHeader().initialisedSize) return;
  mirror->SetPhase(driver_.mirrorPhase());
  mirror->WriteExactly(number * recordSize(), bytes);
}

/// Nothing for a record that is in use, whatever the bitmap has said of it.
std::optional<RecordImage> Mft::AllocateRecordAt(std::uint64_t number) {
  const disk::RecordHeader old = ReadHeader(number);
  allocator_->MarkUsed(number);
  if (isRecord(old) && old.flags.value() & disk::RecordHeader::InUse) return std::nullopt;
  return RecordImage(FileReference(number, isRecord(old) ? old.sequence.value() : 0), recordSize());
}

std::uint64_t Mft::FindFreeRecord() {
  for (;;) {
    const std::vector<BitRun> found = allocator_->Allocate(1, false);
    if (!found.empty()) return found.front().first;
    Grow();
  }
}

RecordImage Mft::AllocateRecord() {
  for (;;) {
    if (!allocator_->reserved) allocator_->reserved = FindFreeRecord();
    if (std::optional<RecordImage> image = AllocateRecordAt(FindFreeRecord())) return std::move(*image);
  }
}

RecordImage Mft::AllocateOwnExtension(bool isFirst) {
  if (isFirst) {
    const FileReference reference(disk::FirstMftExtension, ReadHeader(disk::FirstMftExtension).sequence.value());
    allocator_->MarkUsed(reference.record);
    return {reference, recordSize()};
  }
  std::optional<RecordImage> image;
  if (const auto reserved = std::exchange(allocator_->reserved, std::nullopt)) image = AllocateRecordAt(*reserved);
  for (std::uint64_t spare = disk::firstUserFile; !image && spare < firstOrdinaryRecord; ++spare) {
    if (!allocator_->IsUsed(spare)) image = AllocateRecordAt(spare);
  }
  if (!image) throw FileDiskFull();
  return std::move(*image);
}

void Mft::ReleaseUnwritten(std::uint64_t number) { allocator_->Free(number, 1); }

void Mft::FreeRecord(RecordImage& image) {
  const FileReference reference = image.reference();
  if (reference.record < disk::firstUserFile) return;
  image.header.sequence = static_cast<std::uint16_t>(reference.sequence + 1);
  image.header.flags = image.header.flags.value() & ~disk::RecordHeader::InUse;
  image.isChanged = true;
  WriteRecord(image);
  allocator_->Free(reference.record, 1);
}

/// The new records are empty ones: Windows takes zeros for damage.
void Mft::Grow() {
  const std::uint64_t first = recordCount(), wanted = first + std::clamp(first / 8, leastGrowth, mostGrowth);
  record_->Change([&] {
    allocator_->Extend(wanted);
    if (data_->GetSize() < wanted * recordSize()) {
      const std::uint64_t reached = data_->SetSize(wanted * recordSize());
      data_->SetSize(reached / recordSize() * recordSize());
    }
    const std::uint64_t end = std::min(wanted, data_->GetSize() / recordSize());
    if (end <= first) throw FileDiskFull();
    RecordImage empty(FileReference(), recordSize());
    empty.header.flags = 0;
    const Bytes one = empty.Pack();
    Bytes all;
    for (std::uint64_t i = first; i < end; ++i) append(all, one);
    data_->WriteExactly(first * recordSize(), all);
  });
  allocator_->SetLimit(recordCount());
}

FileRecordRef FileRecordCache::enter(std::unique_ptr<BaseFileRecord> record) {
  const std::uint64_t number = record->number();
  if (records_.contains(number)) throw FileCorrupt();
  const FileRecordRef shared(record.release(), [this, number](BaseFileRecord* released) {
    records_.erase(number);
    std::default_delete<BaseFileRecord>()(released);
  });
  records_[number] = shared;
  return shared;
}

FileRecordRef FileRecordCache::Get(std::uint64_t number) {
  if (number == disk::MftFile) return driver_.mft().ownRecord();
  if (const auto found = records_.find(number); found != records_.end()) return found->second.lock();
  const FileRecordRef record = enter(std::make_unique<BaseFileRecord>(driver_, driver_.mft().ReadRecord(number)));
  record->LoadAttributeList();
  return record;
}

FileRecordRef FileRecordCache::Create() {
  driver_.PrepareBlockWrite();
  return enter(std::make_unique<BaseFileRecord>(driver_, driver_.mft().AllocateRecord()));
}

}  // namespace ntfs
