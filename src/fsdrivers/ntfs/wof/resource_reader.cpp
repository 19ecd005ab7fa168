/*
 * Serves reads at any position of a resource inside a container file, stored plainly or in packed
 * chunks. Create loads the chunk table, which has to be there before a packed resource is read.
 * From then on read calls ReadAt, which goes chunk by chunk through ReadChunkPart; ReadChunk takes
 * the borders from startOfChunk, fetches the bytes and unpacks them. The helpers report failures
 * by throwing.
 */
#include "fsdrivers/ntfs/wof/resource_reader.h"

#include "fsdrivers/ntfs/format.h"

Common::Error readExact(ri_file& file, std::uint64_t position, std::span<std::byte> buffer) {
  file.seek(position);
  file.readAll(buffer.data(), buffer.size());
  return file.takeError();
}

namespace ntfs {

namespace {

// Far beyond what Windows makes, but a bound on the memory that a forged size can ask for.
constexpr std::uint64_t largestChunk = 1 << 20, largestTable = 64 << 20;

// The unpacked size decides, not the stored one: 0xFFFFFFFF bytes still have 4-byte entries, one
// byte more has 8-byte ones.
std::size_t entrySizeFor(std::uint64_t size) { return size > 0xFFFFFFFF ? sizeof(u64) : sizeof(u32); }

}  // namespace

Common::Error ResourceReader::Create(const Place& place, std::unique_ptr<WofDecompressor> decompressor,
                                     std::shared_ptr<ri_file> container, std::unique_ptr<ri_file>& reader) {
  return NewHandlerGuard::run([&] {
    auto created = std::make_unique<ResourceReader>(place, std::move(decompressor), std::move(container));
    created->LoadChunkTable();
    // Handed over only once the table has loaded, so a throw leaves the caller's reader as it was.
    reader = std::move(created);
  });
}

void ResourceReader::readStored(std::uint64_t position, std::span<std::byte> buffer) {
  const Common::Error error = readExact(*container_, place_.offset + position, buffer);
  if (error.failed()) throw error;
}

void ResourceReader::LoadChunkTable() {
  // Equal sizes mean plain storage, so a decompressor must be given exactly when the sizes differ.
  if (!container_ || (place_.size == place_.storedSize) != !decompressor_) throw FileBadResource();
  if (!decompressor_) return;
  const std::uint64_t chunkSize = decompressor_->chunkSize, available = container_->getSize();
  if (chunkSize == 0 || chunkSize > largestChunk || place_.size == 0 || place_.offset > available ||
      place_.storedSize > available - place_.offset) {
    throw FileCorrupt();
  }
  // The first chunk has no entry: 10000 bytes in chunks of 4096 make three chunks, but 9999 / 4096
  // = 2 entries.
  const std::uint64_t entries = (place_.size - 1) / chunkSize, entrySize = entrySizeFor(place_.size);
  // Also keeps the table shorter than the resource, or the subtraction in startOfChunk would wrap.
  if (entries >= divideUp(std::min(place_.storedSize, largestTable), entrySize)) throw FileCorrupt();
  table_.resize(entries * entrySize);
  if (entries) readStored(0, table_);
}

/// The one behind the last begins where the resource ends.
std::uint64_t ResourceReader::startOfChunk(std::uint64_t index) const {
  const std::size_t entrySize = entrySizeFor(place_.size);
  // With a table of two 4-byte entries, chunk 0 starts at 8, chunks 1 and 2 use the entries at 0
  // and 4, and index 3 gives the end.
  if (index == 0) return table_.size();
  const std::uint64_t entry = (index - 1) * entrySize;
  if (entry == table_.size()) return place_.storedSize;
  const std::uint64_t start =
      entrySize == sizeof(u64) ? load<u64>(table_, entry).value() : load<u32>(table_, entry).value();
  if (start >= place_.storedSize - table_.size()) throw FileCorrupt();
  return table_.size() + start;
}

void ResourceReader::ReadChunk(std::uint64_t index, std::span<std::byte> chunk) {
  const std::uint64_t start = startOfChunk(index), end = startOfChunk(index + 1);
  if (end < start || end - start > chunk.size()) throw FileCorrupt();
  // A chunk that takes as much room as its contents lies there unpacked.
  if (end - start == chunk.size()) return readStored(start, chunk);
  Bytes packed(end - start);
  readStored(start, packed);
  if (!decompressor_->Decompress(packed, chunk)) throw FileCorrupt();
}

std::size_t ResourceReader::ReadChunkPart(std::uint64_t position, std::span<std::byte> buffer) {
  const std::uint64_t chunkSize = decompressor_->chunkSize, index = position / chunkSize,
                      inChunk = position % chunkSize;
  const std::uint64_t length = std::min(chunkSize, place_.size - index * chunkSize);
  const std::span<std::byte> part = buffer.first(std::min<std::uint64_t>(buffer.size(), length - inChunk));
  // A chunk wanted whole goes straight into the caller's buffer, and the kept chunk stays.
  if (part.size() == length) {
    ReadChunk(index, part);
    return part.size();
  }
  if (lastIndex_ != index) {
    // Forgotten first, because a throw from ReadChunk would leave lastChunk_ with contents that
    // don't match its index.
    lastIndex_.reset();
    lastChunk_.resize(length);
    ReadChunk(index, lastChunk_);
    lastIndex_ = index;
  }
  std::memcpy(part.data(), &lastChunk_[inChunk], part.size());
  return part.size();
}

void ResourceReader::ReadAt(std::span<std::byte> buffer, std::size_t& done) {
  if (position_ >= place_.size) return;
  buffer = buffer.first(std::min<std::uint64_t>(buffer.size(), place_.size - position_));
  if (!decompressor_) {
    readStored(position_, buffer);
    done = buffer.size();
    return;
  }
  while (done < buffer.size()) done += ReadChunkPart(position_ + done, buffer.subspan(done));
}

void ResourceReader::read(void* buffer, std::size_t size, std::size_t& done) {
  done = 0;
  setError(NewHandlerGuard::run([&] { ReadAt({static_cast<std::byte*>(buffer), size}, done); }));
  // When a later chunk fails, done still counts the pieces before it, and the position moves past
  // just those.
  position_ += done;
}

}  // namespace ntfs
