/*
 * Reaches records by number through the table's own Data attribute, which Load sets up from the
 * one record whose place is given beforehand. Writes go to the table and then, for the lowest
 * numbers, to the mirror. Allocation takes a number from the bitmap, checks the record itself and
 * grows the table when no number is left. Growing can need a record for the table's own runs, so
 * one is kept in reserve. The cache holds files weakly, and their holders share one object.
 */
#include "fsdrivers/ntfs/records/mft.h"

#include "fsdrivers/ntfs/ntfs_driver.h"
#include "fsdrivers/ntfs/records/mft_base_file_record_impl.h"

namespace ntfs {

namespace {

/// Windows keeps the records before it for a table that has nowhere else to go.
constexpr std::uint64_t firstOrdinaryRecord = 24;
/// A mirror holds four records, or a cluster of them.
constexpr std::uint64_t leastMirrored = 4;
/// It grows by an eighth, which keeps its runs few.
constexpr std::uint64_t leastGrowth = 16, mostGrowth = 1024;

bool isRecord(const disk::RecordHeader& header) { return std::string_view(header.magic.data(), 4) == "FILE"; }

bool isSound(std::uint64_t number, const Bytes& record) {
  return NewHandlerGuard::run([&] { disk::FileRecord(number, record); }).ok();
}

}  // namespace

// Cuts the range so that bits below disk::firstUserFile stay set; one that ends below it frees
// nothing.
void Mft::FileRecordAllocator::Free(std::uint64_t first, std::uint64_t count) {
  const std::uint64_t start = std::max(first, disk::firstUserFile);
  if (start < first + count) Bitmap::Free(start, first + count - start);
}

bool Mft::FileRecordAllocator::IsExcluded(std::uint64_t bit) const {
  return bit < firstOrdinaryRecord || bit == reserved;
}

std::uint32_t Mft::recordSize() const { return driver_.geometry().recordSize; }

// The order matters. The table's own record comes straight from start_, since data_ isn't there
// yet. LoadAttributeList may fetch further records, which are read through data_. Holes are looked
// for after that, when the runs from those records are known too, and the bitmap may itself lie in
// one of them.
void Mft::Load(std::uint64_t firstCluster) {
  start_ = firstCluster * driver_.geometry().clusterSize();
  record_ = std::make_shared<MftBaseFileRecordImpl>(driver_, GetRawRecord(disk::MftFile));
  data_ = record_->GetAttribute(AttributeType::Data);
  const StoredAttribute& data = data_->GetHeader();
  if (data.flags || data.runs.empty() || data.runs.begin()->cluster != firstCluster) throw FileCorrupt();
  record_->LoadAttributeList();
  if (std::ranges::any_of(data.runs, &Run::isHole)) throw FileCorrupt();
  allocator_.emplace(record_->FindAttribute(AttributeType::Bitmap), recordCount());
}

// ---- Reading and writing

Bytes Mft::ReadRecordDirect() {
  Bytes bytes(recordSize());
  driver_.ReadMetadata(start_, bytes);
  return bytes;
}

Bytes Mft::ReadRecord(std::uint64_t number) {
  if (number >= recordCount()) throw FileCorrupt();
  Bytes bytes(recordSize());
  data_->ReadExactly(number * recordSize(), bytes);
  return bytes;
}

disk::FileRecord Mft::GetRawRecord(std::uint64_t number) {
  return {number, number == disk::MftFile ? ReadRecordDirect() : ReadRecord(number)};
}

disk::RecordHeader Mft::ReadHeader(std::uint64_t number) {
  disk::RecordHeader header;
  data_->ReadExactly(number * recordSize(), std::as_writable_bytes(std::span(&header, 1)));
  return header;
}

void Mft::WriteRecordDirect(ByteSpan bytes) { driver_.WriteMetadata(start_, bytes, 0, WritePhase::records); }

void Mft::WriteRecordData(std::uint64_t number, ByteSpan bytes) { data_->WriteExactly(number * recordSize(), bytes); }

void Mft::WriteRecord(RecordImage& image) {
  if (image.isChanged) FlushRawRecord(image);
}

// The table comes first: if the mirror's sector turns out unreadable, renewMirrorAround reads this
// record back from the table.
void Mft::FlushRawRecord(RecordImage& image) {
  const std::uint64_t number = image.reference().record;
  const Bytes bytes = image.Pack();
  number == disk::MftFile ? WriteRecordDirect(bytes) : WriteRecordData(number, bytes);
  WriteMirrorRecord(number, bytes);
}

// ---- The mirror

/// Null when it has no copy of that record.
AttributeRef Mft::findMirrorOf(std::uint64_t number) {
  // With records of 1024 bytes, clusters of 4096 give 4 and clusters of 65536 give 64. The mirror
  // must also have initialised the whole record.
  if (number >= std::max<std::uint64_t>(leastMirrored, data_->GetClusterSize() / recordSize())) return nullptr;
  AttributeRef mirror = driver_.records().Get(disk::MirrorFile)->FindAttribute(AttributeType::Data);
  return mirror && (number + 1) * recordSize() <= mirror->GetHeader().initialisedSize ? std::move(mirror) : nullptr;
}

void Mft::WriteMirrorRecord(std::uint64_t number, ByteSpan bytes) {
  const AttributeRef mirror = findMirrorOf(number);
  if (!mirror) return;
  mirror->SetPhase(driver_.mirrorPhase());
  const Common::Error error = NewHandlerGuard::run([&] { mirror->WriteExactly(number * recordSize(), bytes); });
  if (error.code() == Common::ErrorCode::fileReadFailed) {
    renewMirrorAround(number);
  } else if (error.failed()) {
    throw error;
  }
  const Run& run = *mirror->GetHeader().runs.begin();
  const std::uint64_t clusterSectors = driver_.geometry().clusterSectors;
  mirrorSectors_ = {run.cluster * clusterSectors, run.length * clusterSectors};
}

/// Writes as much at once as needs no reading. Often a sector that couldn't be read is sound again after that.
void Mft::renewMirrorAround(std::uint64_t number) {
  // With a unit of 4096 bytes and records of 1024, number 6 gives first 4, so 4 to 7 are written,
  // or fewer where the mirror ends.
  const std::uint64_t inUnit = std::max(driver_.cacheUnit() / recordSize(), 1u), first = number / inUnit * inUnit;
  Bytes records;
  for (std::uint64_t each = first; each < first + inUnit && findMirrorOf(each); ++each) {
    append(records, ReadRecord(each));
  }
  const AttributeRef mirror = findMirrorOf(number);
  mirror->SetPhase(driver_.mirrorPhase());
  mirror->WriteExactly(first * recordSize(), records);
}

void Mft::repairMirror() {
  Bytes copy(recordSize());
  for (std::uint64_t number = 0; const AttributeRef mirror = findMirrorOf(number); ++number) {
    const Bytes original = ReadRecord(number);
    const auto read = [&] { mirror->ReadExactly(number * recordSize(), copy); };
    const bool isEqual = NewHandlerGuard::run(read).ok() && copy == original;
    // Of a damaged record the copy may be all that is left.
    if (!isEqual && isSound(number, original)) WriteMirrorRecord(number, original);
  }
}

// ---- Handing out and freeing

/// Nothing for a record that can't be read, or is in use whatever the bitmap has said of it.
std::optional<RecordImage> Mft::AllocateRecordAt(std::uint64_t number) {
  Bytes bytes;
  const Common::Error error = NewHandlerGuard::run([&] { bytes = ReadRecord(number); });
  if (error.code() == Common::ErrorCode::fileReadFailed) return std::nullopt;
  if (error.failed()) throw error;
  const auto old = load<disk::RecordHeader>(bytes);
  // Ahead of the test for use, so that a record in use which the bitmap called free gets its bit
  // as well.
  allocator_->MarkUsed(number);
  if (isRecord(old) && old.flags.value() & disk::RecordHeader::InUse) return std::nullopt;
  // Keeps the sequence that FreeRecord has raised, so that references to the former file don't fit
  // the new one.
  const FileReference reference(number, isRecord(old) ? old.sequence.value() : 0);
  return RecordImage::initialiseFileRecord(reference, recordSize());
}

std::uint64_t Mft::FindFreeRecord() {
  for (;;) {
    const std::vector<BitRun> found = allocator_->Allocate(1, {.write = false});
    if (!found.empty()) return found.front().first;
    Grow();
  }
}

RecordImage Mft::AllocateRecord() {
  for (;;) {
    // The reserve is filled before a record is handed out. Should this very search make the table
    // grow, reserved is still empty, and AllocateOwnExtension has to do with the spare records
    // below firstOrdinaryRecord.
    if (!allocator_->reserved) allocator_->reserved = FindFreeRecord();
    if (std::optional<RecordImage> image = AllocateRecordAt(FindFreeRecord())) return std::move(*image);
  }
}

// Must not call Grow, which may be what led here. The first extension has a fixed number; later
// ones take the reserve, then a spare record below firstOrdinaryRecord. The reserve is emptied
// even if its record proves unusable, and AllocateRecord fills it again.
RecordImage Mft::AllocateOwnExtension(bool isFirst) {
  if (isFirst) {
    const FileReference reference(disk::FirstMftExtension, ReadHeader(disk::FirstMftExtension).sequence.value());
    allocator_->MarkUsed(reference.record);
    return RecordImage::initialiseFileRecord(reference, recordSize());
  }
  std::optional<RecordImage> image;
  if (const auto reserved = std::exchange(allocator_->reserved, std::nullopt)) image = AllocateRecordAt(*reserved);
  for (std::uint64_t spare = disk::firstUserFile; !image && spare < firstOrdinaryRecord; ++spare) {
    if (!allocator_->IsUsed(spare)) image = AllocateRecordAt(spare);
  }
  if (!image) throw FileDiskFull();
  return std::move(*image);
}

void Mft::ReleaseRawRecord(std::uint64_t number) { allocator_->Free(number, 1); }

void Mft::FreeRecord(RecordImage& image) {
  const FileReference reference = image.reference();
  if (reference.record < disk::firstUserFile) return;
  image.header.sequence = static_cast<std::uint16_t>(reference.sequence + 1);
  image.header.flags = image.header.flags.value() & ~disk::RecordHeader::InUse;
  // Written as unused before its bit goes: if the write throws, the bit stays set and nobody is
  // given the record.
  FlushRawRecord(image);
  allocator_->Free(reference.record, 1);
}

/// The new records are empty ones: Windows takes zeros for damage.
void Mft::Grow() {
  // 64 records grow by the least, 16, to 80; 256 grow by 32 to 288; 16384 grow by the most, 1024,
  // to 17408.
  const std::uint64_t first = recordCount(), wanted = first + std::clamp(first / 8, leastGrowth, mostGrowth);
  record_->Change([&] {
    allocator_->Extend(wanted);
    if (data_->GetSize() < wanted * recordSize()) {
      const std::uint64_t reached = data_->SetSize(wanted * recordSize());
      // SetSize may reach less than was wanted; this cuts off a last record that is only partly
      // there.
      data_->SetSize(reached / recordSize() * recordSize());
    }
    const std::uint64_t end = std::min(wanted, data_->GetSize() / recordSize());
    if (end <= first) throw FileDiskFull();
    RecordImage empty = RecordImage::initialiseFileRecord(FileReference(), recordSize());
    empty.header.flags = 0;
    const Bytes one = empty.Pack();
    Bytes all;
    for (std::uint64_t i = first; i < end; ++i) append(all, one);
    data_->WriteExactly(first * recordSize(), all);
  });
  // After the change has succeeded, and by the real count: the bitmap was extended to wanted, but
  // the data may have ended earlier.
  allocator_->SetLimit(recordCount());
}

// ---- The files that somebody holds

FileRecordRef FileRecordCache::enter(std::unique_ptr<BaseFileRecord> record) {
  const std::uint64_t number = record->number();
  if (records_.contains(number)) throw FileCorrupt();
  const FileRecordRef shared(record.release(), [this](BaseFileRecord* released) {
    driver_.ReleaseFileRecord(std::unique_ptr<BaseFileRecord>(released));
  });
  records_[number] = shared;
  return shared;
}

FileRecordRef FileRecordCache::Get(std::uint64_t number) {
  if (number == disk::MftFile) return driver_.mft().ownRecord();
  // An entry stays until Release erases it; between the last reference's end and that, lock()
  // gives null.
  if (const auto found = records_.find(number); found != records_.end()) return found->second.lock();
  const FileRecordRef record = enter(std::make_unique<BaseFileRecordImpl>(driver_, driver_.mft().GetRawRecord(number)));
  record->LoadAttributeList();
  return record;
}

FileRecordRef FileRecordCache::Create() {
  driver_.PrepareBlockWrite();
  return enter(std::make_unique<BaseFileRecordImpl>(driver_, driver_.mft().AllocateRecord()));
}

}  // namespace ntfs
