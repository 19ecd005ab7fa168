/*
 * Turns offsets in one stream into places on the volume. Read and MapOffset both rely on
 * SeekExtent, which keeps the last run of pages in extent_ and moves the cursor when a page lies
 * outside it. Read takes the stored part piece by piece and fills the rest, up to the full size,
 * with zeros. Reading moves the cursor, so calls on one object must not overlap.
 */
#include "fsdrivers/refs/refs_file.h"

#include "fsdrivers/refs/comparisons.h"

using namespace resizer::Refs;

ReFSDriver::ReFSFile::ReFSFile(ReFSDriver& driver, TableCursor runs, const StreamInformation& stream)
    : driver_(driver),
      runs_(std::move(runs)),
      size_(stream.size.value()),
      storedSize_(std::min(size_, stream.validSize.value())) {}

const ReFSDriver::ReFSFile::Extent& ReFSDriver::ReFSFile::SeekExtent(std::uint64_t pageInFile) {
  if (extent_ && extent_->first <= pageInFile && pageInFile < extent_->end) return *extent_;
  const bool follows = extent_ && pageInFile == extent_->end;
  // The checksums point into a page that the cursor lets go when it moves. If the move throws,
  // extent_ stays empty and the next call searches anew.
  extent_.reset();
  const std::optional<Row> row = follows ? runs_.Next() : runs_.Find(RegionComparison(pageInFile));
  if (!row) throw FileCorrupt();
  const PageRun run = checkedRun(*row, driver_.pageCount());
  const std::uint64_t first = run.firstInFile.value();
  if (follows && first != pageInFile) throw FileCorrupt();
  return extent_.emplace(Extent{first, first + run.count.value(), run.firstPage.value(),
                                row->value.part(sizeof run, run.checksumsSize.value())});
}

SectorRun ReFSDriver::ReFSFile::MapOffset(std::uint64_t offset) {
  const std::uint64_t sectorSize = driver_.GetBlockSize(), perPage = driver_.sectorsPerPage();
  // Behind a stored part that ends inside a sector the file reads as zeros, which the sector on
  // disk need not hold.
  if (storedSize_ < size_ && storedSize_ % sectorSize) throw FileNotSupported();
  if (offset >= storedSize_ || offset % sectorSize) throw FileEnd();
  const Extent& extent = SeekExtent(offset / pageSize);
  const std::uint64_t skipped = offset / sectorSize - extent.first * perPage;
  // Rounded up to whole sectors: 10000 stored bytes, offset 4096 and sectors of 512 give 5903 /
  // 512 + 1 = 12, unless the extent ends before.
  return {extent.page * perPage + skipped,
          std::min((storedSize_ - offset - 1) / sectorSize + 1, (extent.end - extent.first) * perPage - skipped)};
}

std::uint64_t ReFSDriver::ReFSFile::GetFirstSector() {
  if (storedSize_ == 0) throw FileNotSupported();
  return SeekExtent(0).page * driver_.sectorsPerPage();
}

std::size_t ReFSDriver::ReFSFile::ReadPiece(std::span<std::byte> buffer, std::uint64_t offset) {
  const Extent& extent = SeekExtent(offset / pageSize);
  const std::uint64_t index = offset / pageSize - extent.first, head = offset % pageSize;
  const auto checksum = extent.checksums.at<u64>(index * sizeof(u64));
  // A checksum covers a whole page, so checked pages come one by one; without one, the rest of the
  // extent is read at once.
  const std::uint64_t pages = checksum ? 1 : extent.end - extent.first - index;
  const auto piece = buffer.first(std::min({buffer.size(), pages * pageSize - head, storedSize_ - offset}));
  if (checksum) {
    const BlockRef page = driver_.GetCheckedPage(extent.page + index, checksum->value());
    std::ranges::copy(page.bytes().subspan(head, piece.size()), piece.begin());
  } else {
    driver_.ReadBytes((extent.page + index) * pageSize + head, piece);
  }
  return piece.size();
}

void ReFSDriver::ReFSFile::Read(std::span<std::byte> buffer, std::uint64_t offset, std::size_t& done) {
  if (offset >= size_) return;
  buffer = buffer.first(std::min<std::uint64_t>(buffer.size(), size_ - offset));
  while (!buffer.empty() && offset < storedSize_) {
    const std::size_t piece = ReadPiece(buffer, offset);
    buffer = buffer.subspan(piece);
    offset += piece;
    // Counted after each piece, so that the caller knows how much arrived if a later one throws.
    done += piece;
  }
  std::ranges::fill(buffer, std::byte{0});
  done += buffer.size();
}
