// How a driver's reads and writes find their way through its cache or past it.
#include "common/rounding.h"
#include "fsdrivers/framework/block_cache.h"

namespace {

/// Below this, data goes through the cache, where it can join its neighbours: a real disk takes as long for each write.
constexpr std::uint64_t smallTransfer = 64 << 10;
constexpr std::uint64_t zerosAtOnce = 1 << 20;

/// Cuts a range of sectors into the parts that runs hold and the gaps between them. The visitor gets the run or null,
/// the part, and how many sectors came before it.
template <class Visitor>
void forEachPart(FileSystemDriver::FileSystemCache& cache, std::uint64_t first, std::uint64_t count, Visitor visit) {
  // From is asked again for each part, as the visitor may have added runs. With a run at 10 to 13
  // and a request for 8 to 11, the first part is the gap 8 to 9 with nothing done, the second is
  // 10 to 11 with two done. Without a run the gap reaches to the end.
  for (std::uint64_t done = 0; done < count;) {
    const std::uint64_t sector = first + done;
    CachedRun* run = cache.From(sector);
    const bool isCached = run && run->first <= sector;
    const std::uint64_t end = !run ? first + count : isCached ? run->first + run->count : run->first;
    const SectorRun part{sector, std::min(end - sector, count - done)};
    visit(isCached ? run : nullptr, part, done);
    done += part.count;
  }
}

}  // namespace

BlockRef::~BlockRef() { FileSystemDriver::FileSystemCache::ReleaseRef(run_); }

// PrepareBlockWrite comes first, so a volume that refuses changes throws before the run is dirty
// or its bytes are handed out for writing.
std::span<std::byte> BlockRef::change(WritePhase phase) const {
  run_->driver.PrepareBlockWrite();
  run_->driver.cache_->SetDirty(*run_, phase);
  return run_->bytes;
}

std::uint64_t FileSystemDriver::BytesToBlocks(std::uint64_t bytes) const {
  if (bytes % GetBlockSize()) throw FileNotSupported();
  return bytes / GetBlockSize();
}

void FileSystemDriver::CheckRange(std::uint64_t first, std::uint64_t count) const {
  if (!volume_.holds(first, count)) throw FileCorrupt();
}

void FileSystemDriver::ReadDevice(void* buffer, std::uint64_t first, std::uint64_t count) {
  // While an overlay is there, reads must see it. Writes go straight to the volume, since
  // MarkForCheck commits and drops the overlay before the first change.
  Fdisk::SimpleDisk& device = overlay_ ? *overlay_ : volume_;
  const Common::Error error = device.io(IoOp::Read, first, buffer, count);
  if (error.failed()) throw FileReadFailed().setCause(error);
}

void FileSystemDriver::WriteDevice(const void* buffer, std::uint64_t first, std::uint64_t count) {
  // Set before the attempt, since a transfer that fails may still have written a part.
  needsSync_ = true;
  const Common::Error error = volume_.io(IoOp::Write, first, const_cast<void*>(buffer), count);
  if (error.ok()) return;
  keepsMark_ = true;
  throw FileWriteFailed().setCause(error);
}

BlockRef FileSystemDriver::GetBlocks(std::uint64_t first, std::uint32_t count) { return cache_->Get(first, count); }

BlockRef FileSystemDriver::NewBlocks(std::uint64_t first, std::uint32_t count, WritePhase phase) {
  PrepareBlockWrite();
  const BlockRef run = cache_->Get(first, count, true);
  std::ranges::fill(run.change(phase), std::byte{0});
  std::ranges::fill(run.tail(), std::byte{0});
  return run;
}

void FileSystemDriver::DiscardBlock(std::uint64_t first, std::uint64_t count) {
  CheckRange(first, count);
  cache_->Discard(first, count);
}

// The range and the right to write are checked before the move, so a refusal leaves the run in its
// old place. Marking it changed afterwards gets it written at the new one.
void FileSystemDriver::RelocateBlock(const BlockRef& run, std::uint64_t newFirst, WritePhase phase) {
  CheckRange(newFirst, run.count());
  PrepareBlockWrite();
  cache_->Move(*run.run_, newFirst);
  run.change(phase);
}

// Cached parts come from the cache, which may be newer than the disk. Gaps go straight into the
// buffer and aren't kept.
void FileSystemDriver::ReadDirect(void* buffer, std::uint64_t first, std::uint64_t count) {
  CheckRange(first, count);
  const std::size_t size = GetBlockSize();
  forEachPart(*cache_, first, count, [&](const CachedRun* run, SectorRun part, std::uint64_t done) {
    std::byte* to = static_cast<std::byte*>(buffer) + done * size;
    if (!run) return ReadDevice(to, part.first, part.count);
    std::memcpy(to, run->bytes.data() + (part.first - run->first) * size, part.count * size);
  });
}

void FileSystemDriver::ReadBlocks(void* buffer, std::uint64_t first, std::uint64_t count) {
  CheckRange(first, count);
  ReadBytes(first * GetBlockSize(), {static_cast<std::byte*>(buffer), count * GetBlockSize()});
}

void FileSystemDriver::ReadBytes(std::uint64_t position, std::span<std::byte> buffer) {
  if (buffer.empty()) return;
  const std::size_t size = GetBlockSize(), skipped = position % size;
  const std::uint64_t first = position / size, count = Common::divideUp(skipped + buffer.size(), size);
  CheckRange(first, count);

  if (buffer.size() >= std::max<std::uint64_t>(smallTransfer, 2 * size)) {
    // With sectors of 512 bytes, 70000 bytes from position 1000 split into a head of 24, then 136
    // whole sectors from sector 2, and a tail of 344. Head and tail are shorter than a sector, so
    // the calls for them can't come back here.
    const std::size_t head = skipped ? size - skipped : 0, whole = (buffer.size() - head) / size;
    ReadBytes(position, buffer.first(head));
    ReadDirect(buffer.data() + head, (position + head) / size, whole);
    return ReadBytes(position + head + whole * size, buffer.subspan(head + whole * size));
  }
  forEachPart(*cache_, first, count, [&](const CachedRun* run, SectorRun part, std::uint64_t) {
    if (!run) {
      std::vector<std::byte> bytes(part.count * size);
      ReadDevice(bytes.data(), part.first, part.count);
      run = &cache_->Add(part.first, std::move(bytes));
    }
    // Counted from the start of the run, which may lie before the part. Position and buffer move
    // on with each part, so the skipped bytes matter only in the first.
    const std::size_t start = position - run->first * size;
    const std::size_t length = std::min(buffer.size(), run->bytes.size() - start);
    std::memcpy(buffer.data(), run->bytes.data() + start, length);
    position += length;
    buffer = buffer.subspan(length);
  });
}

void FileSystemDriver::WriteBlocks(const void* buffer, std::uint64_t first, std::uint64_t count) {
  CheckRange(first, count);
  // Before PrepareBlockWrite, so that writing nothing doesn't put the mark on the disk.
  if (count == 0) return;
  PrepareBlockWrite();
  const std::size_t size = GetBlockSize();
  // A run that is cached must take the new bytes, or later reads would find the old ones. For gaps
  // the size of the whole transfer decides: 127 sectors of 512 bytes go into the cache, 128 go out
  // at once, however short the gap.
  forEachPart(*cache_, first, count, [&](CachedRun* run, SectorRun part, std::uint64_t done) {
    const std::byte* from = static_cast<const std::byte*>(buffer) + done * size;
    if (run) {
      std::memcpy(run->bytes.data() + (part.first - run->first) * size, from, part.count * size);
    } else if (count * size < smallTransfer) {
      run = &cache_->Add(part.first, {from, from + part.count * size});
    } else {
      return WriteDevice(from, part.first, part.count);
    }
    cache_->SetDirty(*run, WritePhase::data);
  });
}

void FileSystemDriver::WriteBytes(std::uint64_t position, std::span<const std::byte> data, std::uint64_t zeros) {
  const std::size_t size = GetBlockSize();
  CheckRange(position / size, zeros / size);  // so that the sum below can't wrap
  CheckRange(position / size, Common::divideUp(position % size + data.size() + zeros, size));

  std::vector<std::byte> piece;
  while (!data.empty() || zeros) {
    const std::uint64_t first = position / size, skipped = position % size;
    const std::uint64_t left = data.size() + zeros;
    // Much data goes out from where it lies. Everything else is put together in whole sectors first.
    std::size_t length = data.size() / size * size;
    // Say 1000 bytes of data and 100 zeros go to position 0 with 512-byte sectors. The first round
    // builds 1024 bytes, all the data and 24 zeros; the second has 76 zeros left, reads sector 2
    // and clears only its start.
    if (skipped == 0 && length != 0 && (length >= smallTransfer || length == left)) {
      WriteBlocks(data.data(), first, length / size);
    } else {
      const bool isPartOfSector = skipped != 0 || left < size;
      length = isPartOfSector ? std::min(left, size - skipped) : std::min(left, zerosAtOnce) / size * size;
      piece.assign(isPartOfSector ? size : length, std::byte{0});
      // Whole sectors are overwritten entirely, but here the bytes around the range have to
      // survive.
      if (isPartOfSector) ReadBlocks(piece.data(), first, 1);
      const std::span<std::byte> to = std::span(piece).subspan(skipped, length);
      std::fill(std::copy_n(data.begin(), std::min(length, data.size()), to.begin()), to.end(), std::byte{0});
      WriteBlocks(piece.data(), first, piece.size() / size);
    }
    const std::size_t ofData = std::min(length, data.size());
    data = data.subspan(ofData);
    zeros -= length - ofData;
    position += length;
  }
}
