// Striped plexes in which one chunk of each stripe is the XOR of the others, so that any one column may fail.
#pragma once

#include <functional>
#include <mutex>
#include <optional>
#include <semaphore>
#include <thread>
#include <vector>

#include "fdisk/buffer.h"
#include "fdisk/mapper/plex_io.h"

namespace Fdisk::DM {

struct ChunkResult {
  std::uint32_t parityColumn = 0;
  std::uint32_t dataColumn = 0;
  std::uint64_t stripe = 0;
};

class ChunkIndex {
 public:
  virtual ~ChunkIndex() = default;
  /// Where a chunk of data lies; they are numbered through the plex.
  virtual ChunkResult locate(LayoutType layout, std::uint64_t chunk, std::uint32_t dataColumns,
                             std::uint32_t columns) const = 0;
};

/// The parity is always the last column.
class ChunkIndex4 final : public ChunkIndex {
 public:
  ChunkResult locate(LayoutType layout, std::uint64_t chunk, std::uint32_t dataColumns,
                     std::uint32_t columns) const override;
};

class ChunkIndex5 final : public ChunkIndex {
 public:
  ChunkResult locate(LayoutType layout, std::uint64_t chunk, std::uint32_t dataColumns,
                     std::uint32_t columns) const override;
};

/// Some rows, in every column: of one stripe, or whole stripes. It keeps nothing from one request to the next: the same
/// disks may be written through another view.
class StripeCache {
 public:
  StripeCache(std::uint32_t columns, std::uint64_t rows) : buffer_(columns * rows * sectorSize), columns_(columns) {}

  void switchTo(std::uint64_t firstSector, std::uint64_t rows);
  /// In each column.
  std::uint64_t firstSector() const { return firstSector_; }
  std::uint64_t rows() const { return rows_; }
  std::byte* column(std::uint32_t number) { return buffer_.data() + number * rows_ * sectorSize; }
  /// Makes the column the XOR of all others: that gives the parity, and the data of a column that has failed.
  void rebuildColumn(std::uint32_t number) { rebuildColumn(number, 0, rows_); }
  void rebuildColumn(std::uint32_t number, std::uint64_t firstRow, std::uint64_t rows);

 private:
  AlignedBuffer buffer_;
  std::uint32_t columns_;
  std::uint64_t firstSector_ = 0, rows_ = 0;
};

/// Does one thing at a time on a thread of its own. It keeps the thread, which takes longer to start than a disk to
/// read.
class Helper {
 public:
  Helper() : thread_([this] { run(); }) {}
  ~Helper() {
    begin({});
    thread_.join();
  }
  Helper(const Helper&) = delete;
  Helper& operator=(const Helper&) = delete;

  void begin(std::function<void()> work) {
    work_ = std::move(work);
    begun_.release();
  }
  /// For the end of what was begun.
  void wait() { done_.acquire(); }

 private:
  void run() {
    for (begun_.acquire(); work_; begun_.acquire()) {
      work_();
      done_.release();
    }
  }

  std::function<void()> work_;
  std::binary_semaphore begun_{0}, done_{0};
  std::thread thread_;
};

/// Serves one request at a time: between the data of a row and its parity nobody may rebuild from them.
class RaidParityBase : public PlexIO {
 public:
  /// Takes "ChunkSize" and "LayoutName", too.
  RaidParityBase(const NamedVars::VarContainer& properties, const Columns& columns, std::unique_ptr<ChunkIndex> index);

  Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override;
  std::uint64_t stripeUnit() const override { return chunk_; }
  std::uint64_t stripeDataSectors() const { return columns_.empty() ? 0 : (columns_.size() - 1) * chunk_; }
  /// Of the stripe that holds this sector of the plex. Needs every column.
  [[nodiscard]] Common::Error rebuildStripeParity(std::uint64_t sector);

 private:
  /// The part of a request that lies in one chunk.
  struct Piece {
    ChunkResult place;
    std::uint64_t firstSector;  // in its column
    std::uint64_t count;
    std::byte* bytes;
  };

  using ColumnVisitor = std::function<void(std::uint32_t column)>;

  std::uint32_t columnCount() const { return static_cast<std::uint32_t>(columns_.size()); }
  bool holds(std::uint64_t first, std::uint64_t count) const;
  Piece pieceAt(std::uint64_t first, std::byte* bytes, std::uint64_t count) const;
  std::uint64_t stripesAtOnce() const;
  std::uint64_t partAt(std::uint64_t first, std::uint64_t count) const;
  std::byte* inCache(const Piece& piece);
  StripeCache& ensureCache(std::uint64_t firstSector, std::uint64_t rows);
  bool load(std::uint32_t column);
  std::vector<char> loadTogether(std::optional<std::uint32_t> left, const ColumnVisitor& use);
  bool loadAll(std::optional<std::uint32_t> failedColumn, const ColumnVisitor& use = {});
  Common::Error read(const std::vector<Piece>& pieces);
  Common::Error write(const std::vector<Piece>& pieces);
  bool loadNeeded(const std::vector<Piece>& pieces, std::optional<std::uint32_t>& failedColumn);

  std::uint64_t chunk_;
  LayoutType layout_;
  std::unique_ptr<ChunkIndex> index_;
  std::optional<StripeCache> cache_;
  std::vector<std::unique_ptr<Helper>> helpers_;
  std::mutex mutex_;
};

class Raid4PlexIO final : public RaidParityBase {
 public:
  Raid4PlexIO(const NamedVars::VarContainer& properties, const Columns& columns)
      : RaidParityBase(properties, columns, std::make_unique<ChunkIndex4>()) {}
  void accept(PlexIoVisitor& visitor) override { visitor.visitRaid4(*this); }
  PlexType plexType() const override { return PlexType::raid4; }
};

class Raid5PlexIO final : public RaidParityBase {
 public:
  Raid5PlexIO(const NamedVars::VarContainer& properties, const Columns& columns)
      : RaidParityBase(properties, columns, std::make_unique<ChunkIndex5>()) {}
  void accept(PlexIoVisitor& visitor) override { visitor.visitRaid5(*this); }
  PlexType plexType() const override { return PlexType::raid5; }
};

/// So many sectors are best worked on at once: a stripe's data, or else the default.
class RecommendedGranularity : public PlexIoVisitor {
 public:
  explicit RecommendedGranularity(std::uint64_t defaultCount) : granularity(defaultCount) {}
  void visitRaid5(Raid5PlexIO& plex) override { take(plex); }
  void visitRaid4(Raid4PlexIO& plex) override { take(plex); }

  std::uint64_t granularity;
  bool isSet = false;

 private:
  void take(const RaidParityBase& plex) {
    granularity = plex.stripeDataSectors();
    isSet = true;
  }
};

/// Has nothing to do in a plex without parity.
class RecalculaterParity : public PlexIoVisitor {
 public:
  explicit RecalculaterParity(std::uint64_t sector) : firstSector(sector) {}
  void visitRaid5(Raid5PlexIO& plex) override { error = plex.rebuildStripeParity(firstSector); }
  void visitRaid4(Raid4PlexIO& plex) override { error = plex.rebuildStripeParity(firstSector); }

  std::uint64_t firstSector;
  Common::Error error;
};

}  // namespace Fdisk::DM
