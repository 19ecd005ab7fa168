// Writes a new, empty volume.

#include "fdisk/buffer.h"
#include "resizer/boot_programs/boot_programs.h"
#include "resizer/framework/upcase_table.h"
#include "resizer/ntfs/ntfs_processor.h"
#include "resizer/ntfs/records/table_writer.h"
#include "resizer/ntfs/writing/system_files.h"

namespace resizer {

using namespace Ntfs;

/// The first so many bits are set, and all from the end on.
static ValueSource sourceOfBits(std::uint64_t set, std::uint64_t end) {
  return [set, end](std::uint64_t offset, std::span<std::byte> piece) {
    const auto inPiece = [&](std::uint64_t bit) {
      // Limits a bit of the whole value to this piece, so pieces wholly before or behind the gap
      // work too. With 40000 bits set, a piece of 4096 bytes at offset 4096 is cleared from its
      // bit 7232 on.
      return std::clamp(bit, 8 * offset, 8 * (offset + piece.size())) - 8 * offset;
    };
    std::ranges::fill(piece, std::byte{0xFF});
    ClearBits(piece, inPiece(set), inPiece(end));
  };
}

void NTFSProcessor::Format() {
  const SystemFiles files(geometry(), census_.mftRecordCount, mirroredRecords_, census_.logFileClusters);
  table_ = std::make_unique<MasterFileTable>(*this, geometry(), StoredRunlist(std::vector{files.data(MftFile)}),
                                             census_.mftRecordCount);
  const auto records = [&](std::uint64_t offset, std::span<std::byte> piece) {
    for (std::size_t place = 0; place < piece.size(); place += recordSize_) {
      // The number follows from the offset alone: with records of 1024 bytes, the piece at 16 MiB
      // begins with record 16384. The mirror also starts at record 0, so the same source serves
      // both.
      FileRecord record = FileRecord::Init((offset + place) / recordSize_, recordSize_);
      files.BuildSystemRecord(record, label_.data(), markDirty_);
      record.Save(piece.subspan(place));
    }
  };
  std::vector<char16_t> upcase(upcaseTableSize);
  BuildUpcaseTable(std::span<char16_t, upcaseTableSize>(upcase));
  const std::uint64_t used = blockCount_ - freeBlocks_;
  const auto write = [&](const Run& run, const ValueSource& source) {
    // The sources only borrow their bytes. The value is written before this returns, so bytes made
    // within the calling statement live long enough.
    writer().writeValue(StoredRunlist(std::vector{run}), source);
  };

  startProgress(used * sectorsPerBlock_ + 1);
  write(files.mftBitmap(), sourceOfBits(firstUserFile, Bitmap::notFound));
  write(files.data(MftFile), records);
  write(files.data(UpcaseFile), sourceOf(std::as_bytes(std::span(upcase))));
  write(files.data(AttrDefFile), sourceOf(attributeDefinitions()));
  write(files.rootIndex(), sourceOf(files.rootIndexBlock()));
  write(files.data(MirrorFile), records);
  write(files.data(JournalFile), emptyLog);
  // The used clusters are marked as one stretch from 0 on. Bits behind the last cluster are set
  // too, so that they never pass for free ones.
  write(files.data(BitmapFile), sourceOfBits(used, blockCount_));

  // Last, for with its first sector it passes for a volume.
  const std::uint64_t bootSectors = std::uint64_t{census_.bootClusters} * sectorsPerBlock_;
  Fdisk::AlignedBuffer boot(bootSectors * sectorSize_);
  // Zeros fill the boot clusters behind the image. Sector 0 is skipped by the next write and goes
  // out by itself after it.
  sourceOf(std::as_bytes(ntfsBootImage))(0, boot.bytes());
  WriteSectors(1, bootSectors - 1, boot.data() + sectorSize_);
  writeBootSectors(boot.bytes().first(sectorSize_));
  minimumSize_ = used * sectorsPerBlock_;
  CheckCopiedSectors();
}

}  // namespace resizer
