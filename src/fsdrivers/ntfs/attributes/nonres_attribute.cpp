#include "fsdrivers/ntfs/attributes/nonres_attribute.h"

#include "fsdrivers/ntfs/ntfs_driver.h"

namespace ntfs {

/// Calls visit(position on the volume or none for a hole, bytes before, bytes).
template <class Visit>
void NonresAttribute::forEachExtent(std::uint64_t offset, std::uint64_t length, Visit visit) const {
  const std::uint64_t clusterSize = GetClusterSize();
  for (std::uint64_t done = 0; done < length;) {
    const auto run = stored_->runs.Find((offset + done) / clusterSize);
    if (run == stored_->runs.end()) throw FileCorrupt();
    const std::uint64_t inRun = offset + done - run->vcn * clusterSize;
    const std::uint64_t count = std::min(length - done, run->length * clusterSize - inRun);
    visit(run->isHole() ? std::nullopt : std::optional(run->cluster * clusterSize + inRun), done, count);
    done += count;
  }
}

const Piece* NonresAttribute::NextExtent(const Piece* previous) const {
  return previous ? record_->OpenNextPiece(*previous) : record_->FindPiece(*stored_, 0);
}

SectorRun NonresAttribute::MapPosition(std::uint64_t offset) const {
  const std::uint64_t sectorSize = GetBlockSize(), initialised = stored_->initialisedSize;
  if (initialised < GetSize() && initialised % sectorSize) throw FileNotSupported();
  if (offset >= GetSize() || offset % sectorSize) throw FileEnd();
  if (offset >= initialised) return {noSector, divideUp(GetSize() - offset, sectorSize)};

  const std::uint64_t clusterSectors = driver().geometry().clusterSectors;
  const Run& run = *stored_->runs.Find(offset / GetClusterSize());
  const std::uint64_t inRun = offset / sectorSize - run.vcn * clusterSectors;
  return {run.isHole() ? noSector : run.cluster * clusterSectors + inRun,
          std::min(divideUp(initialised - offset, sectorSize), run.length * clusterSectors - inRun)};
}

std::vector<FileRange> NonresAttribute::GetStoredRanges(std::uint64_t offset, std::uint64_t length,
                                                        std::uint64_t unit) const {
  if (offset >= GetSize()) return {};
  const std::uint64_t end = offset + std::min(length, GetSize() - offset);
  std::vector<FileRange> ranges;
  for (const Run& run : stored_->runs) {
    const std::uint64_t first = std::max(run.vcn * GetClusterSize() / unit * unit, offset);
    const std::uint64_t last = std::min(roundUp(run.endVcn() * GetClusterSize(), unit), end);
    if (run.isHole() || first >= last) continue;
    if (ranges.empty() || ranges.back().offset + ranges.back().length < first) ranges.push_back({first, 0});
    ranges.back().length = last - ranges.back().offset;
  }
  return ranges;
}

void NonresAttribute::ReadClusters(std::uint64_t offset, std::span<std::byte> buffer) const {
  forEachExtent(offset, buffer.size(), [&](std::optional<std::uint64_t> place, std::size_t done, std::size_t count) {
    const std::span<std::byte> part = buffer.subspan(done, count);
    if (!place) {
      std::ranges::fill(part, std::byte{0});
    } else if (phase_) {
      driver().ReadMetadata(*place, part);
    } else {
      driver().ReadBytes(*place, part);
    }
  });
}

std::span<std::byte> NonresAttribute::clearUninitialised(std::uint64_t offset, std::span<std::byte> buffer) const {
  const std::uint64_t initialised = std::max(stored_->initialisedSize, offset) - offset;
  if (initialised >= buffer.size()) return buffer;
  std::ranges::fill(buffer.subspan(initialised), std::byte{0});
  return buffer.first(initialised);
}

std::size_t NonresAttribute::Read(std::uint64_t offset, std::span<std::byte> buffer) {
  buffer = clip(offset, buffer);
  ReadClusters(offset, clearUninitialised(offset, buffer));
  return buffer.size();
}

/// The zeros follow the data.
void NonresAttribute::WriteToClusters(std::uint64_t offset, ByteSpan data, std::uint64_t zeros) {
  const auto write = [&](std::optional<std::uint64_t> place, std::uint64_t done, std::uint64_t count) {
    if (!place) throw FileCorrupt();  // only sparse values have holes
    const ByteSpan part = Common::ByteView(data).part(done, count).bytes();
    if (phase_) {
      driver().WriteMetadata(*place, part, count - part.size(), *phase_);
    } else {
      driver().WriteBytes(*place, part, count - part.size());
    }
  };
  forEachExtent(offset, data.size() + zeros, write);
}

std::size_t NonresAttribute::Write(std::uint64_t offset, ByteSpan data) {
  if (data.empty()) return 0;
  if (offset > largestSize) throw FileBadPosition();
  if (offset + data.size() <= stored_->initialisedSize) {
    WriteToClusters(offset, data, 0);
    return data.size();
  }
  record_->Change([&] {
    if (offset + data.size() > GetSize()) NonresAttribute::SetSize(offset + data.size());
    if (offset >= GetSize()) throw FileDiskFull();  // the file is not to grow for nothing
    data = data.first(std::min<std::uint64_t>(data.size(), GetSize() - offset));
    const std::uint64_t initialised = stored_->initialisedSize, end = offset + data.size();
    if (offset > initialised) WriteToClusters(initialised, {}, offset - initialised);
    const std::uint64_t rest = end > initialised ? roundUp(end, driver().cacheUnit()) - end : 0;
    WriteToClusters(offset, data, rest);
    record_->editor().Edit(*stored_).initialisedSize = std::max(initialised, end);
  });
  return data.size();
}

void NonresAttribute::RewriteChanges(ByteSpan value) {
  if (stored_->flags) throw FileDiskFull();
  const std::uint64_t clusterSize = GetClusterSize(), clustersBefore = stored_->runs.EndVcn();
  const auto partAt = [&](std::uint64_t cluster) {
    return Common::ByteView(value).part(cluster * clusterSize, clusterSize).bytes();
  };
  std::vector<std::uint64_t> changed;
  Bytes old(clusterSize);
  for (std::uint64_t cluster = 0; cluster < divideUp(value.size(), clusterSize); ++cluster) {
    const bool isWhole = (cluster + 1) * clusterSize <= std::min<std::uint64_t>(value.size(), stored_->initialisedSize);
    if (isWhole) ReadClusters(cluster * clusterSize, old);
    if (!isWhole || !std::ranges::equal(old, partAt(cluster))) changed.push_back(cluster);
  }
  record_->Change([&] {
    RecordEditor& editor = record_->editor();
    editor.inOneStep = true;
    SetSizeExactly(value.size());
    for (const std::uint64_t cluster : changed) {
      if (cluster < clustersBefore) editor.MoveCluster(*stored_, cluster);
    }
    editor.Edit(*stored_).initialisedSize = value.size();
    for (const std::uint64_t cluster : changed) {
      const ByteSpan part = partAt(cluster);
      WriteToClusters(cluster * clusterSize, part, clusterSize - part.size());
    }
  });
}

std::uint64_t NonresAttribute::SetSize(std::uint64_t size) {
  if (size == GetSize()) return size;
  if (size > largestSize) throw FileBadPosition();
  record_->Change([&] {
    StoredAttribute& stored = record_->editor().Edit(*stored_);
    const std::uint64_t clusters = divideUp(size, GetClusterSize());
    if (size < stored.dataSize) {
      record_->editor().ShrinkAllocation(stored, clusters);
    } else {
      record_->editor().GrowAllocation(stored, clusters);
    }
    stored.dataSize = std::min(size, GetAllocatedSize());
    stored.initialisedSize = std::min(stored.initialisedSize, size);
  });
  return GetSize();
}

}  // namespace ntfs
