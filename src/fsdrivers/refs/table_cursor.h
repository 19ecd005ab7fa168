// A position in one table of a ReFS volume.
#pragma once

#include <set>

#include "fsdrivers/refs/refs_driver.h"
#include "resizer/refs/node.h"

class ReFSDriver::Comparison {
 public:
  virtual ~Comparison() = default;
  /// Negative when what is searched sorts before the key, 0 when it matches.
  virtual int compare(Common::ByteView key) const = 0;
};

/// A row points into a page that the cursor holds until it moves.
class ReFSDriver::TableCursor {
 public:
  using Row = resizer::Refs::Row;

  TableCursor(ReFSDriver& driver, std::uint64_t objectId, const resizer::Refs::PageReference& root);
  /// Over the table in the value of the row on which this one stands.
  TableCursor Embedded(const Row& row) const;

  std::optional<Row> Next();
  /// Next() goes on behind what it found.
  std::optional<Row> Find(const Comparison& comparison);
  /// For a table whose order isn't known.
  std::optional<Row> FindExact(std::span<const std::byte> key);
  void Reset();

 private:
  struct Level {
    BlockRef page;
    resizer::Refs::Node node;
    std::size_t next = 0;
  };

  TableCursor(ReFSDriver& driver, std::uint64_t objectId, Level root)
      : driver_(driver), objectId_(objectId), levels_{std::move(root)} {}
  void LoadChild(const resizer::Refs::PageReference& reference);

  ReFSDriver& driver_;
  std::uint64_t objectId_;
  std::vector<Level> levels_;  // from the root down
  std::set<std::uint64_t> visited_;
};

/// The value of a row that maps pages of a file. Throws FileCorrupt unless it is sound, with all its checksums.
resizer::Refs::PageRun checkedRun(const resizer::Refs::Row& row, std::uint64_t pageCount);
