/*
 * Mounts an NTFS volume from its boot sector and MFT, then serves names, file records, clusters
 * and cached metadata to the rest of the driver. The constructor reads the geometry first, because
 * everything later turns positions into clusters and sectors with it. A first change passes
 * CheckWritable, and SetCheckMark then marks the volume and resets the log once; isLogReset_
 * remembers this for the later checks. Files deleted while open wait in nameless_, which holds the
 * mark back until DeleteClosedFiles has emptied the list. Metadata goes through the cache in units
 * that cacheUnit sets, with smaller reads where a sector is bad.
 */
#include "fsdrivers/ntfs/ntfs_driver.h"

#include "common/trace.h"
#include "fsdrivers/ntfs/log_file.h"
#include "fsdrivers/ntfs/ntfs_directory.h"
#include "fsdrivers/ntfs/ntfs_file.h"
#include "fsdrivers/ntfs/reparse_point.h"
#include "fsdrivers/ntfs/unclean_request.h"
#include "platform/windows/directory_requests.h"

namespace ntfs {

namespace {

constexpr std::uint32_t largestClusterSectors = 128, largestIndexBlock = 64 << 10;
constexpr std::uint64_t largestClusterCount = 0xFFFFFFFF;  // as for Windows

// Answers a copy, so a change to it must be written back to the attribute, as SetCheckMark does.
disk::VolumeInformation volumeInformationOf(BaseFileRecord& volume) {
  return load<disk::VolumeInformation>(volume.GetAttribute(AttributeType::VolumeInformation)->GetHeader().value);
}

}  // namespace

NTFSDriver::NTFSDriver(const VolumeSource& source)
    : FileSystemDriverWindows(source), recordFilter_(source.imageBitmap), recordFilterBits_(source.imageBitmapSize) {
  // readBootSector runs before Load, being its argument, so geometry_ is set by the time the MFT
  // is opened. The tables below are optional members because they can only be built after that.
  mft_.Load(readBootSector(source));
  attributeDefinitions_.emplace(*this);
  upcase_.emplace(*this);
  clusters_.emplace(*this);
  readVolumeFile();
  // With a bitmap the image holds only some of the files, so it can be read but not changed.
  if (recordFilter_) RefuseChanges(ReadOnlyReason::partialImage);
}

/// Answers the first cluster of the MFT.
std::uint64_t NTFSDriver::readBootSector(const VolumeSource& source) {
  // A block smaller than the structure could not fill it, and load below would lack bytes.
  if (GetBlockSize() < sizeof(disk::BootSector)) throw MissingSignature();
  Bytes sector = joined({source.bootSector});
  // A boot sector that the caller hands over takes precedence; otherwise block 0 is read.
  if (sector.empty()) {
    sector.resize(GetBlockSize());
    ReadDirect(sector.data(), 0, 1);
  }
  const auto boot = load<disk::BootSector>(sector);
  // The name is padded with four spaces to eight characters. A mismatch means another file system,
  // while FileCorrupt below means NTFS with impossible values.
  if (std::string_view(boot.system.data(), boot.system.size()) != "NTFS    ") throw MissingSignature();
  const std::optional<disk::Geometry> geometry = disk::GeometryOf(boot, GetBlockSize());
  // The limits come before the product: with at most 128 sectors in each of fewer than 2^32
  // clusters it stays below 2^39.
  if (!geometry || geometry->clusterSectors > largestClusterSectors || geometry->indexBlockSize > largestIndexBlock ||
      geometry->clusterCount > largestClusterCount ||
      geometry->clusterCount * geometry->clusterSectors > GetBlockCount()) {
    throw FileCorrupt();
  }
  geometry_ = *geometry;
  sectorCount_ = boot.sectorCount.value();
  return boot.mftCluster.value();
}

void NTFSDriver::readVolumeFile() {
  const FileRecordRef volume = records_.Get(disk::VolumeFile);
  majorVersion_ = volumeInformationOf(*volume).majorVersion;
  // Kept as found at mounting, so that a mark we set later doesn't make the volume look unclean to
  // Control.
  wasFoundMarked_ = volumeInformationOf(*volume).flags.value() & disk::VolumeInformation::dirty;
  const AttributeRef id = volume->FindAttribute(AttributeType::ObjectId);
  // HasSystemIndexes relies on majorVersion_, which must be read first. A missing or too short id
  // leaves the zeros.
  if (HasSystemIndexes() && id && id->GetSize() >= sizeof volumeObjectId_) id->ReadExactly(0, volumeObjectId_);
}

// ---- What the framework asks

VolumeSizes NTFSDriver::GetSizes() {
  // Both counts are in clusters: 100 free and 20 waiting, at 4096 bytes each, give 491520 bytes.
  return {sectorCount_ * GetBlockSize(), (clusters_->GetFreeCount() + GetWaitingSpace()) * geometry_.clusterSize()};
}

Common::WString NTFSDriver::GetLabel() {
  const AttributeRef name = records_.Get(disk::VolumeFile)->FindAttribute(AttributeType::VolumeName);
  return name ? textOf(name->ReadAll(geometry_.recordSize)) : u"";
}

// Id 0 stands for the root. Other ids are file references, and those of the volume's own records
// are refused as not found.
FileSystemDriver::DirectoryPtr NTFSDriver::OpenDirectoryById(std::uint64_t id) {
  if (id == 0) return std::make_shared<NTFSDirectory>(records_.Get(disk::RootDirectory), id);
  const disk::FileReference reference(id);
  if (reference.record < disk::firstUserFile) throw FileNotFound();
  return std::make_shared<NTFSDirectory>(GetFileRecord(reference), id);
}

int NTFSDriver::CompareIdentifiers(const the_identifier& first, const the_identifier& second) const {
  return compareNameStrings(*upcase_, nameOf(first), nameOf(second), false);
}

// Each UTF-16 unit is replaced in place by the volume's own table, so the length stays the same.
void NTFSDriver::FoldName(Common::WString& name) const {
  for (char16_t& unit : name) unit = upcase_->toUpper(unit);
}

void NTFSDriver::Control(ControlRequest& request) {
  if (auto* state = requestAs<UncleanVolumeRequest>(request)) {
    // Once we have reset the log it says nothing about the state we found, so then only the mark
    // from mounting counts.
    state->isUnclean = wasFoundMarked_ || (!isLogReset_ && !LogFile(*this).IsClean());
    return;
  }
  auto* systemFiles = requestAs<SystemFilesRequest>(request);
  if (!systemFiles) return FileSystemDriver::Control(request);
  // Without set this is a mere question; either way the request carries the present value back.
  if (systemFiles->set) areSystemFilesProtected_ = systemFiles->areProtected;
  systemFiles->areProtected = areSystemFilesProtected_;
}

// ---- The first change, and the last

bool NTFSDriver::isHibernated() {
  // Only the first four bytes of the file decide. No such file, no data or a short read all count
  // as not hibernated.
  const auto entry = OpenNameIndex(records_.Get(disk::RootDirectory))->Find(makeFileName({}, disk::hibernationFile));
  const AttributeRef data = entry ? GetFileRecord(entry->file())->FindAttribute(AttributeType::Data) : nullptr;
  Bytes start(sizeof(u32));
  return data && data->Read(0, start) == start.size() && disk::IsHibernated(Common::ByteView(start));
}

// The checks hold until the log is reset, which happens with the first mark. Windows would resume
// a hibernated volume with its old state in memory, so changes to it are refused.
void NTFSDriver::CheckWritable() {
  if (isLogReset_) return;
  if (isHibernated()) throw readOnlyError(ReadOnlyReason::hibernated);
  if (!LogFile(*this).IsClean()) throw readOnlyError(ReadOnlyReason::notShutDown);
}

void NTFSDriver::ResetLogFileOnce() {
  if (isLogReset_) return;
  LogFile(*this).Reset();
  // Set after Reset, so that a reset that throws is tried again.
  isLogReset_ = true;
}

bool NTFSDriver::SetCheckMark(bool marked) {
  constexpr std::uint16_t dirty = disk::VolumeInformation::dirty;
  const FileRecordRef volume = records_.Get(disk::VolumeFile);
  disk::VolumeInformation information = volumeInformationOf(*volume);
  // Reads isMarkHeldBack_ before the next line changes it. A mark that stayed only for a nameless
  // file is ours: the next call with true then answers false, although the bit is set.
  const bool wasMarked = information.flags.value() & dirty && !isMarkHeldBack_;
  isMarkHeldBack_ = !marked && !nameless_.empty();
  if (isMarkHeldBack_) return wasMarked;

  // isMarking_ switches mirrorPhase for the writes below, and isTakingMarkOff_ tells WriteBack,
  // which may come later, whether a mirror error counts.
  isMarking_ = marked;
  isTakingMarkOff_ = !marked;
  information.flags = marked ? information.flags.value() | dirty : information.flags.value() & ~dirty;
  volume->GetAttribute(AttributeType::VolumeInformation)->WriteExactly(0, bytesOf(information));
  if (marked) {
    // A failed sync may have lost a mark that the cache still has, and then the line above has changed nothing.
    const Bytes record = mft_.ReadRecord(disk::VolumeFile);
    mft_.WriteRecordData(disk::VolumeFile, record);
    mft_.WriteMirrorRecord(disk::VolumeFile, record);
    mft_.repairMirror();
  }
  isMarking_ = false;
  if (marked) ResetLogFileOnce();
  return wasMarked;
}

void NTFSDriver::DeleteClosedFiles() {
  // The list itself holds one reference, so a count above 1 means that somebody still uses the
  // file. Those move to the front and stay.
  const auto closed = std::partition(nameless_.begin(), nameless_.end(),
                                     [](const FileRecordRef& each) { return each.use_count() > 1; });
  const std::vector<FileRecordRef> files(closed, nameless_.end());
  // The files leave the list before any is deleted, so that a nested call can't meet them again.
  nameless_.erase(closed, nameless_.end());
  for (const FileRecordRef& file : files) file->Delete();
}

/// The mirror is only a copy, so no change ends for its sake. The volume stays marked for a check, though: only while
/// the mark is taken off is this an error.
void NTFSDriver::WriteBack(std::uint64_t first, std::span<const std::byte> sectors) {
  const std::uint64_t end = first + BytesToBlocks(sectors.size());
  const auto writePart = [&](std::uint64_t from, std::uint64_t to) {
    if (from == to) return;
    FileSystemDriver::WriteBack(from, sectors.subspan((from - first) * GetBlockSize(), (to - from) * GetBlockSize()));
  };
  const SectorRun& mirror = mft_.mirrorSectors();
  // Cuts the range into before, inside and after the mirror. Sectors 100 to 150 with a mirror at
  // 120 to 128 give 100-120, 120-128 and 128-150. A mirror outside the range leaves its part
  // empty, and one outer part takes everything.
  const std::uint64_t start = std::clamp(mirror.first, first, end);
  const std::uint64_t stop = std::clamp(mirror.first + mirror.count, start, end);
  writePart(first, start);
  const Common::Error error = NewHandlerGuard::run([&] { writePart(start, stop); });
  if (error.failed() && isTakingMarkOff_) throw error;
  if (error.failed()) traceText(3, error);
  writePart(stop, end);
}

void NTFSDriver::FlushMetadata() {
  DeleteClosedFiles();
  unwrittenBlocks_.FreeBlocks();
}

// ---- Files

SecureFile* NTFSDriver::GetSecureFile() {
  // If opening throws, the optional stays empty and the next call tries again. The two index files
  // below behave alike.
  if (!secureFile_ && HasSystemIndexes()) secureFile_.emplace(*this);
  return secureFile_ ? &*secureFile_ : nullptr;
}

IndexFile& NTFSDriver::objectIds() {
  return objectIds_ ? *objectIds_ : objectIds_.emplace(*this, IndexFile::objectIds);
}

IndexFile& NTFSDriver::reparsePoints() {
  return reparsePoints_ ? *reparsePoints_ : reparsePoints_.emplace(*this, IndexFile::reparsePoints);
}

FileRecordRef NTFSDriver::GetFileRecord(disk::FileReference reference) {
  FileRecordRef record = records_.Get(reference.record);
  // A record number can be used again for another file; the sequence number in the reference tells
  // the two apart.
  if (record->GetFileReference() != reference) throw FileCorrupt();
  return record;
}

bool NTFSDriver::IsMftRecordFree(std::uint64_t number) const {
  // One bit for each record, lowest first: record 10 is bit 2 of byte 1, and a zero means lacking.
  // Numbers past the bitmap count as lacking too, and are tested first so that nothing is read
  // beyond its end.
  return recordFilter_ && (number >= recordFilterBits_ || !(recordFilter_[number / 8] >> number % 8 & 1));
}

std::shared_ptr<Index> NTFSDriver::OpenNameIndex(const FileRecordRef& directory) {
  std::shared_ptr<Index> index = directory->nameIndex.lock();
  // The record keeps only a weak pointer: all users share one index while any of them holds it,
  // and later it is opened anew.
  if (!index) directory->nameIndex = index = std::make_shared<Index>(directory, fileNameIndex);
  return index;
}

void NTFSDriver::DeleteFile(FileRecordRef record) {
  // Reference, object id and reparse tag are needed for the system's lists, and must be read
  // before the record is moved away or deleted.
  const disk::FileReference reference = record->GetFileReference();
  std::optional<ObjectId> id;
  for (const AttributeRef& each : record->FindAttributes(AttributeType::ObjectId)) id = each->ReadFirst<ObjectId>();
  const std::uint32_t tag = reparseTagOf(*record);
  // The parameter is itself one reference, so a caller should move its own in; a copy that it
  // keeps makes the file count as open.
  if (record.use_count() > 1) {
    nameless_.push_back(std::move(record));
  } else {
    record->Delete();
  }
  const auto update = [](const auto& work) {
    const Common::Error error = NewHandlerGuard::run(work);
    // The file is gone, whatever may be wrong with the system's lists.
    if (error.failed() && error.code() != Common::ErrorCode::fileCorrupt) throw error;
  };
  if (id) update([&] { objectIds().RemoveObjectId(*id, reference); });
  if (tag) update([&] { reparsePoints().RemoveReparsePoint(tag, reference); });
}

std::shared_ptr<NTFSFile> NTFSDriver::FindOpenObject(disk::FileReference reference) const {
  const auto found = openFiles_.find(reference.value());
  return found == openFiles_.end() ? nullptr : found->second.lock();
}

void NTFSDriver::RegisterOpenFile(const std::shared_ptr<NTFSFile>& file) {
  // emplace keeps an entry that exists, so an earlier object for the same file must be
  // unregistered first.
  openFiles_.emplace(file->GetFileReference().value(), file);
}

void NTFSDriver::UnregisterOpenFile(const NTFSFile& file) { openFiles_.erase(file.GetFileReference().value()); }

// ---- Clusters

RunList NTFSDriver::AllocateClusters(std::uint64_t count, std::optional<std::uint64_t> near, bool unbroken) {
  constexpr std::uint64_t quicklyRead = 1024;
  // With so few records asking the MFT is quick, so it is done at once rather than after a
  // shortage.
  if (mft_.recordCount() <= quicklyRead) clusters_->OpenEmptySectors();
  const BitWish wish{.near = near, .unbroken = unbroken};
  std::vector<BitRun> found = clusters_->Allocate(count, wish);
  const bool isWhole = found.size() == 1 && found.front().count == count;
  if (unbroken && !isWhole && clusters_->OpenEmptySectors()) {
    // The pieces go back first, since they may lie in the very gap that the second search needs.
    // OpenEmptySectors answers true just once, so this isn't repeated.
    clusters_->FreeRuns(found);
    found = clusters_->Allocate(count, wish);
  }
  RunList runs = RunList::FromExtents(found);
  if (runs.EndVcn() < count && clusters_->OpenEmptySectors()) {
    // Only the rest is asked for: with 6 of 10 clusters found, 4 more. This and the last attempt
    // drop the wish, so even an unbroken request may come back in pieces.
    runs.AppendRange(RunList::FromExtents(clusters_->Allocate(count - runs.EndVcn())));
  }
  if (runs.EndVcn() == count) return runs;
  DeleteClosedFiles();
  if (ReclaimFreedSpace()) {
    runs.AppendRange(RunList::FromExtents(clusters_->Allocate(count - runs.EndVcn())));
  }
  // May hold fewer clusters than asked for; the caller must compare EndVcn with count.
  return runs;
}

void NTFSDriver::FreeNow(std::uint64_t first, std::uint64_t count) {
  // The cache counts in sectors, the bitmap in clusters: with 8 sectors to a cluster, cluster 10
  // starts at sector 80. The old blocks are dropped before the clusters can be given out again.
  DiscardBlock(first * geometry_.clusterSectors, count * geometry_.clusterSectors);
  clusters_->Free(first, count);
}

std::uint32_t NTFSDriver::cacheUnit() const {
  constexpr std::uint32_t page = 4096;
  // One page, but no less than a sector and no more than a cluster: clusters of 1024 bytes give
  // 1024, those of 65536 give 4096.
  return std::clamp(page, geometry_.sectorSize, geometry_.clusterSize());
}

/// Of a unit with a bad sector only what is needed: it may hold several records.
BlockRef NTFSDriver::GetMetadata(std::uint64_t position, std::size_t count) {
  const std::uint32_t unit = cacheUnit();
  if (!unitsWithBadSectors_.contains(position / unit)) {
    BlockRef run;
    const Common::Error error =
        NewHandlerGuard::run([&] { run = GetBlocks(position / unit * unit / GetBlockSize(), unit / GetBlockSize()); });
    if (error.ok()) return run;
    if (error.code() != Common::ErrorCode::fileReadFailed) throw error;
    // Remembered, so that later reads in this unit skip the attempt that is bound to fail.
    unitsWithBadSectors_.insert(position / unit);
  }
  const std::uint64_t first = position / GetBlockSize(), end = divideUp(position + count, GetBlockSize());
  return GetBlocks(first, static_cast<std::uint32_t>(end - first));
}

void NTFSDriver::ReadMetadata(std::uint64_t position, std::span<std::byte> buffer) {
  const std::uint32_t unit = cacheUnit();
  // So much at once is a search or a count, and would only push everything else out of the cache.
  if (buffer.size() > 4 * std::max(unit, geometry_.recordSize)) return ReadBytes(position, buffer);
  while (!buffer.empty()) {
    // Stops at the unit's end: from 5000 with units of 4096 at most 3192 bytes are taken.
    const std::size_t count = std::min(buffer.size(), unit - position % unit);
    const BlockRef run = GetMetadata(position, count);
    // The run may start at the unit or at a later sector, so the offset is counted from
    // run.first().
    std::memcpy(buffer.data(), &run.bytes()[position - run.first() * GetBlockSize()], count);
    position += count;
    buffer = buffer.subspan(count);
  }
}

void NTFSDriver::WriteMetadata(std::uint64_t position, ByteSpan data, std::uint64_t zeros, WritePhase phase) {
  const std::uint32_t unit = cacheUnit();
  // The end is fixed once, before the loop moves position and shortens data.
  for (const std::uint64_t end = position + data.size() + zeros; position < end;) {
    const std::size_t count = std::min(end - position, unit - position % unit), given = std::min(count, data.size());
    // A whole unit is replaced without reading it; a part needs the old bytes around it. count can
    // equal unit only at an aligned position.
    const BlockRef run = count == unit ? NewBlocks(position / GetBlockSize(), unit / GetBlockSize(), phase)
                                       : GetMetadata(position, count);
    const std::span<std::byte> target = run.change(phase).subspan(position - run.first() * GetBlockSize(), count);
    // Once the data is used up given is 0 and only zeros follow; memcpy must not get a null
    // pointer even then.
    if (given) std::memcpy(target.data(), data.data(), given);
    std::ranges::fill(target.subspan(given), std::byte{0});
    position += count;
    data = data.subspan(given);
  }
}

}  // namespace ntfs
