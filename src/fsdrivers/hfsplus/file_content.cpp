/*
 * Reads and changes the data fork of one file and the properties in its catalog record. A change
 * of contents begins with beginChange, which fetches the current record and refuses files that
 * can't be written, and ends with the record being replaced inside an edit of the driver. The fork
 * and size held here must agree with that record, so they follow it only once it is stored, or are
 * put back when something fails. Properties take a shorter way through changeRecord, which leaves
 * the fork alone.
 */
#include "fsdrivers/hfsplus/file_content.h"

#include "common/rounding.h"

namespace hfsplus {

void setPermissions(CatalogRecord& record, std::span<const std::byte> permissions) {
  // The bytes are taken over as they lie on disk, so just the exact size will do.
  if (permissions.size() != sizeof record.permissions) throw FileCorrupt();
  record.permissions = load<Permissions>(Common::ByteView(permissions));
}

void setMode(CatalogRecord& record, std::uint32_t mode) {
  const std::uint16_t known = record.permissions.type();
  const std::uint16_t type =
      known ? known : std::uint16_t{record.isFolder() ? Permissions::folder : Permissions::regularFile};
  // Only the bits below the type come from the caller: 0120644 for a regular file gives 0100644.
  record.permissions.mode = static_cast<std::uint16_t>(type | (mode & ~std::uint32_t{Permissions::typeMask}));
}

void setOwner(CatalogRecord& record, std::uint32_t uid, std::uint32_t gid) {
  record.permissions.owner = uid;
  record.permissions.group = gid;
}

void setTimes(CatalogRecord& record, const FileTimes& times) {
  const auto dateOf = [](std::uint64_t time) { return UnixMillisecondsToHFSDate(static_cast<std::int64_t>(time)); };
  record.contentModDate = dateOf(times.modification);
  record.createDate = dateOf(times.creation);
  record.accessDate = dateOf(times.access);
}

namespace {

/// What macOS has compressed lies in an attribute or the resource fork, and what a link to a folder leads to in that
/// folder. Their data forks are empty.
bool isElsewhere(HFSPlusDriver& driver, const CatalogEntry& file) {
  if (file.record.permissions.ownerFlags & Permissions::compressed) return true;
  // The files behind hard links have the mark of a chain too.
  return isLinkToFolder(file.record) && file.key.parentId != driver.GetCatalogFile().GetPrivateDataFolderId();
}

}  // namespace

FileContent::FileContent(HFSPlusDriver& driver, const CatalogEntry& file)
    : driver_(driver),
      id_(file.id()),
      key_(file.key),
      fork_(driver.openFork(id_, ForkType::data, file.record.dataFork)),
      size_(file.record.dataFork.logicalSize.value()),
      isElsewhere_(isElsewhere(driver, file)) {}

// Looking.

CatalogEntry FileContent::readEntry() {
  // The key is the quick way, but after a rename another file may have that name. The id tells
  // them apart, and the search by id then finds the new key.
  std::optional<CatalogEntry> entry = driver_.GetCatalogFile().FindRecord(key_);
  if (!entry || entry->id() != id_) entry = driver_.GetCatalogFile().GetRecordById(id_);
  key_ = entry->key;
  return std::move(*entry);
}

void FileContent::checkIsHere() const {
  if (isElsewhere_) throw FileReparsePoint();
}

std::uint64_t FileContent::GetSize() const {
  checkIsHere();
  return size_;
}

SectorRun FileContent::MapOffset(std::uint64_t offset) const {
  // Only the start of a block that has contents can be mapped.
  if (offset >= size_ || offset % driver_.GetBlockSize() != 0) throw FileEnd();
  return fork_.GetBlockArea(offset);
}

void FileContent::Read(std::span<std::byte> buffer, std::uint64_t offset, std::size_t& done) const {
  checkIsHere();
  if (offset >= size_) return;
  // Clipped to the end of the file: 64 bytes from offset 90 of 100 become 10.
  buffer = buffer.first(std::min<std::uint64_t>(buffer.size(), size_ - offset));
  fork_.Read(offset, buffer);
  done += buffer.size();
}

Common::WString FileContent::readTarget() const {
  constexpr std::uint64_t longestTarget = 4096;
  // The size comes from the disk, so it is bounded before memory is taken for it.
  if (size_ == 0 || size_ > longestTarget) throw FileCorrupt();
  std::string target(size_, '\0');
  fork_.Read(0, std::as_writable_bytes(std::span(target)));
  return Common::fromUtf8(target);
}

std::vector<FileRange> FileContent::GetAllocationMap(std::uint64_t offset, std::uint64_t length) const {
  if (length == 0 || offset >= size_) throw FileNotSupported();
  std::vector<FileRange> ranges;
  // Adding the smaller of both lengths keeps the end within the file and can't overflow. Each
  // range is one run of adjacent blocks, the last one cut at the end.
  for (const std::uint64_t end = offset + std::min(length, size_ - offset); offset < end;
       offset += ranges.back().length) {
    ranges.push_back({offset, std::min(fork_.MapRun(offset).count, end - offset)});
  }
  return ranges;
}

// Changing.

CatalogEntry FileContent::beginChange() {
  CatalogEntry entry = readEntry();
  if (IsJournalFileName(key_.name.units(), key_.parentId) || entry.record.has(CatalogRecord::locked))
    throw FileLocked();
  checkIsHere();
  driver_.PrepareBlockWrite();
  // Once for each object is enough, since blocks that come later are allocated here. The flag is
  // set after the check, so one that throws is made again next time.
  if (!areBlocksChecked_) driver_.GetAllocationFile().checkOwnedByFile(fork_.extents);
  areBlocksChecked_ = true;
  return entry;
}

// Rounds up: with blocks of 4096 bytes, 4097 bytes need 2.
std::uint64_t FileContent::blocksFor(std::uint64_t size) { return Common::divideUp(size, driver_.blockSize()); }

void FileContent::store(CatalogEntry& entry, std::uint64_t size, const ExtentsDescriptorArray& extents,
                        std::size_t oldRecords) {
  CatalogRecord& record = entry.record;
  // Compared with the stored record, not with fork_, which grow has extended by now.
  const bool hasOtherBlocks = record.dataFork.totalBlocks.value() != extents.totalBlocks();
  record.dataFork.logicalSize = size;
  record.dataFork.totalBlocks = extents.totalBlocks();
  record.dataFork.extents = extents.GetRecord(0);
  record.accessDate = record.contentModDate = u32(CurrentHFSDate());
  if (size != size_) record.attributeModDate = record.accessDate;
  // The further extents and the record change in one edit, as neither is right without the other.
  driver_.edit([&] {
    if (hasOtherBlocks) driver_.GetExtentsOverflowFile().StoreOverflowExtents(id_, ForkType::data, extents, oldRecords);
    driver_.GetCatalogFile().ReplaceFileRecord(entry);
  });
  // Comes last, so that a failed edit leaves the old size.
  size_ = size;
}

void FileContent::grow(CatalogEntry& entry, std::uint64_t size, const std::function<void()>& fill) {
  const std::uint32_t oldBlocks = fork_.extents.totalBlocks();
  const std::size_t oldRecords = fork_.extents.recordCount();
  // Can't go below zero: 5 blocks wanted with 3 there makes 2, with 8 there 0. It is held against
  // the free blocks before it is cut to 32 bits.
  const std::uint64_t missing = blocksFor(size) - std::min<std::uint64_t>(blocksFor(size), oldBlocks);
  if (missing > driver_.GetAllocationFile().available()) throw FileDiskFull();
  const ExtentsDescriptorArray added =
      driver_.GetAllocationFile().Allocate(static_cast<std::uint32_t>(missing), fork_.extents);
  if (added.totalBlocks() < missing) throw FileDiskFull();
  fork_.extents.AppendAll(added);
  try {
    // The first record has its place in the catalog, so an empty file that gets one needs no room
    // in the overflow file.
    const bool hasMoreRecords = fork_.extents.recordCount() > std::max<std::size_t>(oldRecords, 1);
    if (hasMoreRecords && !driver_.GetExtentsOverflowFile().makeRoomFor(added)) throw FileDiskFull();
    // Contents go to disk before the record leads to them, so a failure here leaves the stored
    // size and extents untouched.
    fill();
    store(entry, size, fork_.extents, oldRecords);
  } catch (const Common::Error&) {
    // Cuts off just what was appended. size_ needs no reset, because store sets it last.
    driver_.GetAllocationFile().Free(fork_.extents.Truncate(oldBlocks));
    throw;
  }
}

void FileContent::Write(std::span<const std::byte> data, std::uint64_t offset, std::size_t& done) {
  if (data.empty()) return TouchFile();
  const std::uint64_t end = offset + data.size();
  if (end < offset) throw FileBadPosition();
  CatalogEntry entry = beginChange();
  // A write inside the file keeps its size. Missing blocks are added before anything is written.
  grow(entry, std::max(end, size_), [&] {
    // With blocks of 4096 bytes and a size of 1000, 100 bytes at 5000 first put 4000 zeros into
    // the gap, and then 3092 behind the data up to the end of block 2.
    if (offset > size_) fork_.Write(size_, {}, offset - size_);
    fork_.Write(offset, data, end > size_ ? blocksFor(end) * driver_.blockSize() - end : 0);
  });
  done += data.size();
}

void FileContent::SetSize(std::uint64_t size) {
  if (size == size_) return TouchFile();
  CatalogEntry entry = beginChange();
  if (size > size_)
    return grow(entry, size, [&] { fork_.Write(size_, {}, blocksFor(size) * driver_.blockSize() - size_); });
  // Works on a copy, so fork_ still matches the disk if store throws. The blocks are freed last,
  // when no record leads to them any more.
  ExtentsDescriptorArray kept = fork_.extents;
  const ExtentsDescriptorArray freed = kept.Truncate(static_cast<std::uint32_t>(blocksFor(size)));
  store(entry, size, kept, fork_.extents.recordCount());
  fork_.extents = std::move(kept);
  driver_.GetAllocationFile().Free(freed);
}

void FileContent::MoveToExtents(const ExtentsDescriptorArray& extents) {
  const CatalogEntry entry = beginChange();
  if (extents.areas().empty() || extents.totalBlocks() < fork_.extents.totalBlocks()) throw FileDiskFull();
  try {
    const Fork moved(driver_, driver_.blockSize(), extents);
    // The copy is complete before the catalog switches to it.
    fork_.copyTo(moved);
    driver_.GetCatalogFile().ReplaceDataFork(entry, size_, extents);
    fork_ = moved;
  } catch (const Common::Error&) {
    // The file may have them all the same: its old further extents go last.
    fork_ = driver_.openFork(id_, ForkType::data, readEntry().record.dataFork);
    // Two allocations can't share a first block, so this tells which one the catalog has now. The
    // new blocks are freed only if it isn't them.
    if (fork_.extents.MapBlock(0).first != extents.MapBlock(0).first) driver_.GetAllocationFile().Free(extents);
    throw;
  }
}

void FileContent::TouchFile() {
  CatalogEntry entry = beginChange();
  const u32 now(CurrentHFSDate());
  // The date counts whole seconds, so repeated calls within one second write nothing.
  if (entry.record.accessDate.value() == now.value()) return;
  entry.record.accessDate = now;
  driver_.edit([&] { driver_.GetCatalogFile().ReplaceFileRecord(entry); });
}

void FileContent::changeRecord(const std::function<void(CatalogRecord&)>& change) {
  CatalogEntry entry = readEntry();
  if (IsJournalFileName(key_.name.units(), key_.parentId)) throw FileLocked();
  entry.record.attributeModDate = CurrentHFSDate();
  // Set before the change is made, so that a caller who sets the times has the last word.
  if (driver_.isOpen(id_)) entry.record.accessDate = entry.record.attributeModDate;
  change(entry.record);
  driver_.edit([&] { driver_.GetCatalogFile().ReplaceFileRecord(entry); });
}

void FileContent::SetPermissions(std::span<const std::byte> permissions) {
  changeRecord([&](CatalogRecord& record) {
    const u32 links = record.permissions.special;
    setPermissions(record, permissions);
    // For a file behind hard links this field counts the links, and a count from the caller would
    // break it. key_ is current here, as changeRecord has just read the entry.
    if (key_.parentId == driver_.GetCatalogFile().GetPrivateDataFolderId()) record.permissions.special = links;
  });
}

void FileContent::SetMode(std::uint32_t mode) {
  changeRecord([&](CatalogRecord& record) { setMode(record, mode); });
}

void FileContent::SetOwner(std::uint32_t uid, std::uint32_t gid) {
  changeRecord([&](CatalogRecord& record) { setOwner(record, uid, gid); });
}

void FileContent::SetTimes(const FileTimes& times) {
  changeRecord([&](CatalogRecord& record) { setTimes(record, times); });
}

}  // namespace hfsplus
