/*
 * Reads and writes the contents of a regular file by turning byte offsets into runs of blocks
 * through the inode's map. Write() goes run by run: WriteRun() finds or allocates blocks and fills
 * them, then the file's size follows. Two flags remember what was done, and Flush() uses them to
 * bring the times up to date and to compact the map. Size and map belong to the inode, which
 * backup objects share.
 */
#include "fsdrivers/ext/ext_file.h"

#include "fsdrivers/ext/ext_backup_object.h"
#include "fsdrivers/ext/ext_driver.h"

namespace extfs {

ExtfsFile::ExtfsFile(ExtfsDriver& driver, InodePtr inode) : driver_(driver), inode_(std::move(inode)) {
  // A size that no map reaches would be a hole without end.
  const std::uint64_t reach = driver.GetLocationProcessor(inode_->GetFlags()).GetMaxBlocks();
  if (inode_->GetKind() != EntryKind::file || GetSize() > reach * driver.layout().blockSize) throw FileCorrupt();
}

SectorRun ExtfsFile::MapOffset(std::uint64_t offset) {
  const std::uint32_t blockSize = driver_.layout().blockSize, sectorSize = driver_.GetBlockSize();
  if (offset >= GetSize() || offset % sectorSize) throw FileEnd();
  const Mapping run = inode_->MapBlock(offset / blockSize);
  // A hole has no place on the device, so it is reported like the end of the file.
  if (!run.block) throw FileEnd();
  if (*run.block + run.length > driver_.layout().blockCount) throw FileCorrupt();
  // With blocks of 4096 bytes and sectors of 512, offset 5120 lies 2 sectors into block 1. If that
  // maps to a run of 3 blocks at 100, the answer is sector 802 with 22 sectors.
  const std::uint64_t skipped = offset % blockSize / sectorSize;
  return {*run.block * driver_.sectorsPerBlock() + skipped, run.length * driver_.sectorsPerBlock() - skipped};
}

void ExtfsFile::Read(std::span<std::byte> buffer, std::uint64_t offset, std::size_t& done) {
  if (offset >= GetSize()) return;
  inode_->ReadData(buffer.first(std::min<std::uint64_t>(buffer.size(), GetSize() - offset)), offset, done);
}

void ExtfsFile::Write(std::span<const std::byte> data, std::uint64_t offset, std::size_t& done) {
  if (data.empty()) return;
  // The sum has wrapped around: such an end can't be expressed in 64 bits.
  if (offset + data.size() < offset) throw FileBadPosition();
  inode_->RequireSize(offset + data.size());
  inode_->ClearBeyondEnd(offset);
  try {
    while (!data.empty()) {
      const std::size_t written = WriteRun(data, offset);
      data = data.subspan(written);
      offset += written;
      done += written;
      isWritten_ = true;
      // The size grows after a run is written, so if the disk fills up midway, it covers just what
      // done counts.
      if (offset > GetSize()) inode_->WriteSizeField(offset);
    }
  } catch (const FileDiskFull&) {
    // The count says so.
  }
}

std::size_t ExtfsFile::WriteRun(std::span<const std::byte> data, std::uint64_t offset) {
  const std::uint32_t blockSize = driver_.layout().blockSize;
  const std::uint64_t logical = offset / blockSize, head = offset % blockSize;
  Mapping run = inode_->MapBlock(logical);
  const bool isNew = !run.block;
  if (isNew) {
    // Asks for all blocks the rest of the data touches, but may get fewer. For 10000 bytes at
    // offset 5000 in blocks of 4096, head is 904 and 10903 / 4096 + 1 = 3 blocks are wanted.
    run = inode_->MapRangeForWrite(logical, (head + data.size() - 1) / blockSize + 1);
    hasNewBlocks_ = true;
    // The write below starts at head, so what lay in the block before it would otherwise show up
    // in the file.
    if (head != 0) driver_.ZeroBlocks(*run.block, 1);
  }
  const auto piece = data.first(std::min<std::uint64_t>(data.size(), run.length * blockSize - head));
  const std::uint64_t end = offset + piece.size();
  // Fills the last block with zeros if it is new or the file grows; inside the file that would
  // destroy data. In the example above, the end is 15000, 2712 bytes into its block, which leaves
  // 1384 zeros.
  const std::uint64_t tail = isNew || end > GetSize() ? (blockSize - end % blockSize) % blockSize : 0;
  driver_.WriteBlockRange(*run.block, head, piece, tail);
  return piece.size();
}

void ExtfsFile::SetTimes(const FileTimes& times) {
  inode_->SetTimes(times);
  isWritten_ = false;  // or closing the file would replace them
}

void ExtfsFile::Flush() {
  // Each flag is cleared as it is read, so a second Flush() without a write in between does
  // nothing.
  if (std::exchange(isWritten_, false)) inode_->Touch();
  if (std::exchange(hasNewBlocks_, false)) inode_->CompactMap();
}

std::vector<FileRange> ExtfsFile::GetAllocationMap(std::uint64_t offset, std::uint64_t length) {
  if (offset >= GetSize()) throw FileBadPosition();
  const std::uint32_t blockSize = driver_.layout().blockSize;
  // Limits the length before adding, so a huge length for "up to the end" can't overflow.
  const std::uint64_t end = offset + std::min(length, GetSize() - offset);
  std::vector<FileRange> ranges;
  for (std::uint64_t runs = 0; offset < end; ++runs) {
    // More runs and holes than the volume has blocks: parts of the map are there many times.
    if (runs > 2 * driver_.layout().blockCount) throw FileCorrupt();
    const Mapping run = inode_->MapBlock(offset / blockSize);
    // The first range may begin inside a block: from offset 5000, a run of 2 blocks of 4096 bytes
    // ends at 12288 and gives 7288 bytes. Holes move the offset on but add no range.
    const std::uint64_t next = std::min(end, (offset / blockSize + run.length) * blockSize);
    if (run.block) ranges.push_back({offset, next - offset});
    offset = next;
  }
  return ranges;
}

std::unique_ptr<FileSystemDriver::BackupObject> ExtfsFile::CreateBackupObject(std::uint32_t flags) {
  return std::make_unique<ExtfsBackupObject>(driver_, inode_, flags);
}

}  // namespace extfs
