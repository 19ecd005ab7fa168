#include "fsdrivers/fat/fat_file.h"

#include "common/rounding.h"
#include "fsdrivers/fat/fat_handler.h"
#include "platform/windows/rewrite_request.h"
#include "resizer/fat/dos_time.h"

using namespace resizer::Fat;
using File = FATDriver::FATFile;

File::FATFile(std::shared_ptr<FATDirectory> directory, std::uint32_t index)
    : directory_(std::move(directory)), driver_(directory_->driver()), index_(index) {
  const DirectoryEntry& entry = directory_->slots()[index];
  if (entry.name[0] == DirectoryEntry::deleted || entry.isDirectory() || entry.attributes & DirectoryEntry::label) {
    throw FileWrongKind();
  }
  size_ = entry.size.value();
  chain_.emplace(driver_, directory_->clusterOf(entry));
}

std::uint32_t File::clustersFor(std::uint64_t bytes) const {
  return static_cast<std::uint32_t>(Common::divideUp(bytes, clusterBytes()));
}

std::uint64_t File::largestSize() const { return (std::uint64_t{1} << 32) - driver_.GetBlockSize(); }

FileRange File::LocateCluster(std::uint64_t offset, std::uint64_t wanted) {
  chain_->reaches(clustersFor(offset + wanted));
  const ClusterRun run = chain_->from(static_cast<std::uint32_t>(offset / clusterBytes()));
  const std::uint64_t skipped = offset % clusterBytes();
  return {driver_.geometry().sectorOf(run.first) * driver_.GetBlockSize() + skipped,
          std::min(wanted, run.count() * clusterBytes() - skipped)};
}

SectorRun File::MapOffset(std::uint64_t offset) {
  if (offset >= size_ || offset % driver_.GetBlockSize()) throw FileEnd();
  const FileRange piece = LocateCluster(offset, clustersFor(size_) * clusterBytes() - offset);
  return {driver_.BytesToBlocks(piece.offset), driver_.BytesToBlocks(piece.length)};
}

void File::Read(std::span<std::byte> buffer, std::uint64_t offset, std::size_t& done) {
  if (offset >= size_) return;
  buffer = buffer.first(std::min<std::uint64_t>(buffer.size(), size_ - offset));
  while (!buffer.empty()) {
    const FileRange piece = LocateCluster(offset, buffer.size());
    driver_.ReadBytes(piece.offset, buffer.first(piece.length));
    buffer = buffer.subspan(piece.length);
    offset += piece.length;
    done += piece.length;
  }
}

void File::Write(std::span<const std::byte> data, std::uint64_t offset, std::size_t& done) {
  if (data.empty()) return;
  if (offset > size_) SetSize(offset);
  driver_.PrepareBlockWrite();
  std::uint64_t end = std::min(offset + data.size(), std::max(size_, largestSize()));
  writeUpTo(end, [&] {
    if (!chain_->grow(clustersFor(end))) {
      end = chain_->knownLength() * clusterBytes();
      if (end <= offset) throw FileDiskFull();
    }
    // Nothing in a new last cluster is worth keeping.
    const std::uint64_t slack = clustersFor(end) > clustersFor(size_) ? clustersFor(end) * clusterBytes() - end : 0;
    while (offset < end) {
      const FileRange piece = LocateCluster(offset, end - offset);
      driver_.WriteBytes(piece.offset, data.first(piece.length), offset + piece.length == end ? slack : 0);
      data = data.subspan(piece.length);
      offset += piece.length;
      done += piece.length;
      size_ = std::max(size_, offset);
    }
  });
}

/// If it fails, the clusters that it added go again. No others do: after a crash a chain may run on through another
/// file's.
template <class Work>
void File::writeUpTo(std::uint64_t end, Work write) {
  if (!chain_->reaches(clustersFor(size_))) throw FileCorrupt();
  const bool mayAdd = !chain_->reaches(clustersFor(end));
  const std::uint32_t before = chain_->knownLength();
  isModified_ = true;
  try {
    write();
  } catch (...) {
    if (mayAdd) chain_->cut(std::max(before, clustersFor(size_)));
    throw;
  }
}

void File::growWithZeros(std::uint64_t size) {
  writeUpTo(size, [&] {
    if (!chain_->grow(clustersFor(size))) throw FileDiskFull();
    const std::uint64_t end = clustersFor(size) * clusterBytes();
    for (std::uint64_t offset = size_; offset < end;) {
      const FileRange piece = LocateCluster(offset, end - offset);
      driver_.WriteBytes(piece.offset, {}, piece.length);
      offset += piece.length;
    }
    size_ = size;
  });
}

void File::SetSize(std::uint64_t size) {
  if (size == size_) return;
  if (size > std::max(size_, largestSize())) throw FileWriteFailed();
  driver_.PrepareBlockWrite();
  if (size > size_) return growWithZeros(size);

  // The entry follows at once: the clusters may be handed out again as soon as the cache has been written.
  chain_->cut(clustersFor(size));
  size_ = size;
  isModified_ = true;
  storeEntry();
}

void File::storeEntry() {
  DirectoryEntry entry = directory_->slots()[index_];
  entry.setCluster(chain_->firstCluster());
  entry.size = static_cast<std::uint32_t>(size_);
  if (const auto now = isModified_ ? toDosDateTime(Common::currentTimeMillis()) : std::nullopt) {
    entry.writeTime = now->time;
    entry.writeDate = entry.accessDate = now->date;
  }
  directory_->slots().store(index_, entry);
}

void File::Flush() {
  if (!isModified_) return;
  storeEntry();
  isModified_ = false;
}

void File::SetTimes(const FileTimes& times) {
  Flush();
  DirectoryEntry entry = directory_->slots()[index_];
  if (const std::optional<DosTime> time = toDosDateTime(times.modification)) {
    entry.writeDate = time->date;
    entry.writeTime = time->time;
  }
  if (const std::optional<DosTime> time = toDosDateTime(times.creation)) {
    entry.creationDate = time->date;
    entry.creationTime = time->time;
    entry.creationHundredths = time->hundredths;
  }
  if (const std::optional<DosTime> time = toDosDateTime(times.access)) entry.accessDate = time->date;
  directory_->slots().store(index_, entry);
}

void File::Control(ControlRequest& request) {
  if (auto* defragment = requestAs<DefragmentRequest>(request)) return Defragment(defragment->length);
  if (auto* other = requestAs<RewriteRequest>(request)) return Rewrite(other->contents);
  FileObject::Control(request);
}

/// As with Defragment, the write-back keeps the order.
void File::Rewrite(std::span<const std::byte> contents) {
  if (contents.size() > largestSize()) throw FileWriteFailed();
  driver_.PrepareBlockWrite();
  const std::vector<ClusterRun> old = chain_->tail(0);
  const std::uint32_t count = clustersFor(contents.size());
  Chain fresh(driver_, 0);
  try {
    if (!fresh.grow(count)) throw FileDiskFull();
    for (std::uint32_t index = 0; index < count;) {
      const ClusterRun run = fresh.from(index);
      const std::span<const std::byte> part =
          Common::ByteView(contents).part(index * clusterBytes(), run.count() * clusterBytes()).bytes();
      driver_.WriteBytes(driver_.geometry().sectorOf(run.first) * driver_.GetBlockSize(), part,
                         run.count() * clusterBytes() - part.size());
      index += run.count();
    }
  } catch (...) {
    fresh.cut(0);
    throw;
  }
  chain_.emplace(std::move(fresh));
  size_ = contents.size();
  isModified_ = true;
  storeEntry();
  driver_.FreeChain(old);
}

/// The write-back keeps the order: the copy, its chain, the entry, and only then are the old clusters free.
void File::Defragment(std::uint64_t length) {
  const std::uint32_t count = clustersFor(std::min(length, size_));
  const std::uint64_t bytes = count * clusterBytes();
  if (count == 0 || LocateCluster(0, bytes).length == bytes) return;
  if (!chain_->reaches(count)) throw FileCorrupt();
  std::vector<ClusterRun> old = chain_->tail(0);
  const std::uint32_t rest = chain_->reaches(count + 1) ? chain_->from(count).first : FATHandler::endOfChain;

  const ClusterRun run = driver_.AllocateContiguous(count);
  const std::uint64_t start = driver_.geometry().sectorOf(run.first) * driver_.GetBlockSize();
  constexpr std::uint64_t copiedAtOnce = 1 << 20;
  std::vector<std::byte> buffer;
  for (std::uint64_t offset = 0; offset < bytes; offset += buffer.size()) {
    const FileRange piece = LocateCluster(offset, std::min(copiedAtOnce, bytes - offset));
    buffer.resize(piece.length);
    driver_.ReadBytes(piece.offset, buffer);
    driver_.WriteBytes(start + offset, buffer);
  }

  driver_.table().SetEntry(run.end - 1, rest);
  chain_.emplace(driver_, run.first);
  storeEntry();
  std::uint32_t left = count;
  for (ClusterRun& piece : old) {
    piece.end = piece.first + std::min(left, piece.count());
    left -= piece.count();
  }
  std::erase_if(old, [](const ClusterRun& piece) { return piece.count() == 0; });
  driver_.FreeChain(old);
}
