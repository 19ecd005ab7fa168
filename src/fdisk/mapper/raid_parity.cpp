#include "fdisk/mapper/raid_parity.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <system_error>

#include "fdisk/core_errors.h"

namespace Fdisk::DM {

ChunkResult ChunkIndex4::locate(LayoutType, std::uint64_t chunk, std::uint32_t dataColumns, std::uint32_t) const {
  return {dataColumns, static_cast<std::uint32_t>(chunk % dataColumns), chunk / dataColumns};
}

ChunkResult ChunkIndex5::locate(LayoutType layout, std::uint64_t chunk, std::uint32_t dataColumns,
                                std::uint32_t columns) const {
  const bool isLeft = layout == LayoutType::leftAsymmetric || layout == LayoutType::leftSymmetric;
  const bool isSymmetric = layout == LayoutType::leftSymmetric || layout == LayoutType::rightSymmetric;
  const std::uint64_t stripe = chunk / dataColumns;
  const auto turn = static_cast<std::uint32_t>(stripe % columns);
  const auto inStripe = static_cast<std::uint32_t>(chunk % dataColumns);
  const std::uint32_t parity = isLeft ? dataColumns - turn : turn;
  return {parity, isSymmetric ? (parity + inStripe + 1) % columns : inStripe + (inStripe >= parity), stripe};
}

void StripeCache::switchTo(std::uint64_t firstSector, std::uint64_t rows) {
  firstSector_ = firstSector;
  rows_ = rows;
}

void StripeCache::rebuildColumn(std::uint32_t number, std::uint64_t firstRow, std::uint64_t rows) {
  const std::size_t size = rows * sectorSize;
  std::byte* const target = column(number) + firstRow * sectorSize;
  std::memset(target, 0, size);
  for (std::uint32_t other = 0; other < columns_; ++other) {
    if (other == number) continue;
    const std::byte* const source = column(other) + firstRow * sectorSize;
    for (std::size_t place = 0; place < size; place += sizeof(std::uint64_t)) {
      std::uint64_t sum, word;
      std::memcpy(&sum, target + place, sizeof sum);
      std::memcpy(&word, source + place, sizeof word);
      sum ^= word;
      std::memcpy(target + place, &sum, sizeof sum);
    }
  }
}

RaidParityBase::RaidParityBase(const NamedVars::VarContainer& properties, const Columns& columns,
                               std::unique_ptr<ChunkIndex> index)
    : PlexIO(properties, columns),
      chunk_(properties.getOr(Keys::chunkSize, defaultChunk)),
      layout_(properties.getOr(Keys::layoutName, LayoutType::leftAsymmetric)),
      index_(std::move(index)) {}

/// A request beyond the end must not pass for a failure of all columns. Chunk and columns come from a disk.
bool RaidParityBase::holds(std::uint64_t first, std::uint64_t count) const {
  constexpr std::uint64_t largestStripe = (256 << 20) / sectorSize;
  if (stripeDataSectors() == 0 || chunk_ * columnCount() > largestStripe || count > ~first) return false;
  const std::uint64_t last = first + count - 1, lastRow = last / stripeDataSectors() * chunk_ + last % chunk_;
  return std::ranges::any_of(columns_, [&](const auto& column) { return lastRow < column.second->length(); });
}

RaidParityBase::Piece RaidParityBase::pieceAt(std::uint64_t first, std::byte* bytes, std::uint64_t count) const {
  const ChunkResult place = index_->locate(layout_, first / chunk_, columnCount() - 1, columnCount());
  const std::uint64_t row = first % chunk_;
  return {place, place.stripe * chunk_ + row, std::min(chunk_ - row, count), bytes};
}

/// A request for each chunk would cost more than the data itself, and reading would skip the parity: then the system
/// doesn't read ahead.
std::uint64_t RaidParityBase::stripesAtOnce() const {
  constexpr std::uint64_t size = (2 << 20) / sectorSize;
  return std::max<std::uint64_t>(size / (chunk_ * columnCount()), 1);
}

/// So many sectors are transferred next: whole stripes, or what the request wants of one.
std::uint64_t RaidParityBase::partAt(std::uint64_t first, std::uint64_t count) const {
  const std::uint64_t stripe = stripeDataSectors(), row = first % stripe;
  return row != 0 || count < stripe ? std::min(stripe - row, count)
                                    : std::min(count / stripe, stripesAtOnce()) * stripe;
}

std::byte* RaidParityBase::inCache(const Piece& piece) {
  return cache_->column(piece.place.dataColumn) + (piece.firstSector - cache_->firstSector()) * sectorSize;
}

StripeCache& RaidParityBase::ensureCache(std::uint64_t firstSector, std::uint64_t rows) {
  if (!cache_) cache_.emplace(columnCount(), chunk_ * stripesAtOnce());
  cache_->switchTo(firstSector, rows);
  return *cache_;
}

bool RaidParityBase::load(std::uint32_t column) {
  return transfer(IoOp::Read, column, cache_->firstSector(), cache_->column(column), cache_->rows());
}

/// All columns but one; answers which were read. Much is read side by side, for each disk takes its own time.
std::vector<char> RaidParityBase::loadTogether(std::optional<std::uint32_t> left, const ColumnVisitor& use) {
  constexpr std::uint64_t worthAThread = (128 << 10) / sectorSize;
  constexpr std::uint32_t mostHelpers = 15;  // a disk's database may speak of any number of columns
  const std::size_t wanted = cache_->rows() < worthAThread ? 0 : std::min(columnCount() - 1, mostHelpers);
  try {
    while (helpers_.size() < wanted) helpers_.push_back(std::make_unique<Helper>());
  } catch (const std::system_error&) {  // the system has no thread left
  }
  std::vector<char> isLoaded(columnCount());
  const auto loadInto = [&](std::uint32_t column) {
    try {
      isLoaded[column] = column != left && load(column);
      if (isLoaded[column] && use) use(column);
    } catch (const std::bad_alloc&) {  // the others may still do without it
    }
  };
  const auto helped = static_cast<std::uint32_t>(std::min(helpers_.size(), wanted));
  for (std::uint32_t column = 0; column < helped; ++column) {
    helpers_[column]->begin([&loadInto, column] { loadInto(column); });
  }
  for (std::uint32_t column = helped; column < columnCount(); ++column) loadInto(column);
  for (std::uint32_t column = 0; column < helped; ++column) helpers_[column]->wait();
  return isLoaded;
}

/// Leaves in the cache what all columns hold in its rows, and has each used as soon as it's there, by several threads.
/// One of them may fail.
bool RaidParityBase::loadAll(std::optional<std::uint32_t> failedColumn, const ColumnVisitor& use) {
  const std::vector<char> isLoaded = loadTogether(failedColumn, use);
  for (std::uint32_t column = 0; column < columnCount(); ++column) {
    if (column == failedColumn || isLoaded[column]) continue;
    if (failedColumn) return false;
    failedColumn = column;
  }
  if (!failedColumn) return true;
  status_.raise(PlexStatus::degraded);
  cache_->rebuildColumn(*failedColumn);
  if (use) use(*failedColumn);
  return true;
}

Common::Error RaidParityBase::read(const std::vector<Piece>& pieces) {
  if (pieces.size() >= columnCount()) {
    ensureCache(pieces.front().firstSector, pieces.back().firstSector + chunk_ - pieces.front().firstSector);
    const auto copyOut = [&](std::uint32_t column) {
      for (const Piece& piece : pieces) {
        if (piece.place.dataColumn == column) std::memcpy(piece.bytes, inCache(piece), piece.count * sectorSize);
      }
    };
    if (loadAll({}, copyOut)) return {};
    // Each chunk may still be whole, or all others of its stripe.
  }
  for (const Piece& piece : pieces) {
    const std::uint32_t column = piece.place.dataColumn;
    if (transfer(IoOp::Read, column, piece.firstSector, piece.bytes, piece.count)) continue;
    ensureCache(piece.firstSector, piece.count);
    if (!loadAll(column)) return fail(PlexStatus::failed);
    std::memcpy(piece.bytes, inCache(piece), piece.count * sectorSize);
  }
  return {};
}

/// The old data of the cache's rows, wherever the pieces don't replace all of it.
bool RaidParityBase::loadNeeded(const std::vector<Piece>& pieces, std::optional<std::uint32_t>& failedColumn) {
  for (std::uint32_t column = 0; column < columnCount(); ++column) {
    const bool isReplaced = std::ranges::any_of(
        pieces, [&](const Piece& piece) { return piece.place.dataColumn == column && piece.count == cache_->rows(); });
    if (column == pieces.front().place.parityColumn || isReplaced || load(column)) continue;
    failedColumn = column;
    return loadAll(column);
  }
  return true;
}

namespace {

/// Of a request that is carried out in pieces. A piece that lacks a column can still be read, but is no success:
/// nothing on the disks notes that the column is out of date.
struct WriteResult {
  bool mayGoOn() const { return error.ok() || error.code() == ErrorCode::somePlexesFailed; }
  void take(Common::Error next) {
    if (next.failed()) error = std::move(next);
  }
  Common::Error error;
};

}  // namespace

Common::Error RaidParityBase::write(const std::vector<Piece>& pieces) {
  std::uint64_t first = pieces.front().firstSector, end = first, count = 0;
  for (const Piece& piece : pieces) {
    first = std::min(first, piece.firstSector);
    end = std::max(end, piece.firstSector + piece.count);
    count += piece.count;
  }
  const std::uint32_t dataColumns = columnCount() - 1;
  const bool isAllReplaced = count == (end - first) * dataColumns;
  StripeCache& cache = ensureCache(first, end - first);
  std::optional<std::uint32_t> failedColumn;
  if (!isAllReplaced && !loadNeeded(pieces, failedColumn)) return fail(PlexStatus::degraded);

  for (const Piece& piece : pieces) std::memcpy(inCache(piece), piece.bytes, piece.count * sectorSize);
  for (std::uint64_t row = 0, i = 0; row < cache.rows(); row += chunk_, i += dataColumns) {
    cache.rebuildColumn(pieces[i].place.parityColumn, row, std::min(chunk_, cache.rows() - row));
  }

  bool isLost = false, isIncomplete = false;
  const auto writeColumn = [&](std::uint32_t column, std::uint64_t sector, std::byte* bytes, std::uint64_t sectors) {
    if (transfer(IoOp::Write, column, sector, bytes, sectors)) return;
    status_.raise(PlexStatus::degraded);
    isIncomplete = true;
    isLost |= failedColumn.value_or(column) != column;
    failedColumn = column;
  };
  const auto writeRows = [&](std::uint32_t column) { writeColumn(column, first, cache.column(column), cache.rows()); };
  if (isAllReplaced) {
    for (std::uint32_t column = 0; column <= dataColumns; ++column) writeRows(column);
  } else {
    for (const Piece& piece : pieces) {
      writeColumn(piece.place.dataColumn, piece.firstSector, inCache(piece), piece.count);
    }
    writeRows(pieces.front().place.parityColumn);
  }
  if (!isLost) return isIncomplete ? coreError(ErrorCode::somePlexesFailed) : Common::Error();
  if (pieces.size() <= dataColumns) return fail(PlexStatus::failed);
  // Each stripe may have lost a column of its own only.
  WriteResult result;
  for (auto next = pieces.begin(); result.mayGoOn() && next != pieces.end(); next += dataColumns) {
    result.take(write({next, next + dataColumns}));
  }
  return result.error;
}

Common::Error RaidParityBase::io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) {
  if (count == 0 || (operation != IoOp::Read && operation != IoOp::Write)) return {};
  const std::scoped_lock turn(mutex_);
  if (!holds(first, count)) return fail(PlexStatus::healthy);
  WriteResult result;
  for (auto* bytes = static_cast<std::byte*>(buffer); result.mayGoOn() && count != 0;) {
    std::vector<Piece> pieces;
    for (std::uint64_t part = partAt(first, count); part != 0; part -= pieces.back().count) {
      const Piece& piece = pieces.emplace_back(pieceAt(first, bytes, part));
      first += piece.count;
      bytes += piece.count * sectorSize;
      count -= piece.count;
    }
    result.take(operation == IoOp::Read ? read(pieces) : write(pieces));
  }
  return result.error;
}

Common::Error RaidParityBase::rebuildStripeParity(std::uint64_t sector) {
  const std::scoped_lock turn(mutex_);
  if (!holds(sector, 1)) return fail(PlexStatus::healthy);
  const ChunkResult place = pieceAt(sector, nullptr, 1).place;
  StripeCache& cache = ensureCache(place.stripe * chunk_, chunk_);
  for (std::uint32_t column = 0; column < columnCount(); ++column) {
    if (column != place.parityColumn && !load(column)) return fail(PlexStatus::degraded);
  }
  cache.rebuildColumn(place.parityColumn);
  const bool isWritten =
      transfer(IoOp::Write, place.parityColumn, cache.firstSector(), cache.column(place.parityColumn), chunk_);
  return isWritten ? Common::Error() : fail(PlexStatus::degraded);
}

}  // namespace Fdisk::DM
