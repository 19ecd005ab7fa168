// Where the clusters of a value lie on the disk.
#pragma once

#include <cstdint>
#include <vector>

#include "common/byte_view.h"

namespace resizer::Ntfs {

/// Clusters that follow each other, on the disk and in the value.
struct Run {
  static constexpr std::uint64_t hole = ~std::uint64_t{0};

  std::uint64_t cluster = hole;  // where it begins on the disk
  std::uint64_t length = 0;

  bool isHole() const { return cluster == hole; }
  bool operator==(const Run&) const = default;
};

/// Makes the last run longer where the new one goes on with it.
void appendRun(std::vector<Run>& runs, const Run& run);

/// Decodes the runs that one piece of an attribute stores.
class RunlistReader {
 public:
  RunlistReader(Common::ByteView bytes, std::uint64_t clusterCount) : bytes_(bytes), clusterCount_(clusterCount) {}

  /// False after the last one. Throws CorruptRunList for a run that can't be.
  bool Next(Run& run);

 private:
  std::int64_t number(unsigned size);
  std::uint64_t ApplyRunDelta(unsigned size, std::uint64_t base);

  Common::ByteView bytes_;
  std::uint64_t place_ = 0;
  const std::uint64_t clusterCount_;
  std::uint64_t cluster_ = 0;
};

/// Encodes runs as one piece of an attribute stores them.
class RunlistWriter {
 public:
  /// Appends to bytes.
  explicit RunlistWriter(std::vector<std::byte>& bytes) : bytes_(bytes) {}

  void Add(const Run& run);
  /// Adds the byte that ends the runs.
  void Finish() { bytes_.push_back(std::byte{0}); }

 private:
  unsigned number(std::int64_t value);

  std::vector<std::byte>& bytes_;
  std::uint64_t cluster_ = 0;
};

/// The runs of a whole value.
class StoredRunlist {
 public:
  StoredRunlist() = default;
  explicit StoredRunlist(const std::vector<Run>& runs);

  void Add(const Run& run);
  /// Clusters that the runs make up.
  std::uint64_t EndVcn() const { return end_; }
  /// The run from a cluster of the value on; empty behind the end.
  Run Lookup(std::uint64_t vcn) const;
  /// The runs of so many clusters of the value.
  std::vector<Run> part(std::uint64_t vcn, std::uint64_t count) const;

  /// Ends the adding, and begins the reverse lookups.
  void SortByLcn();
  /// Which of the value's clusters this one of the disk is; Run::hole for none.
  std::uint64_t ReverseLookup(std::uint64_t cluster) const;

 private:
  struct Entry {
    std::uint64_t vcn, cluster;
  };
  std::vector<Entry> entries_;
  std::vector<Entry> byCluster_;
  std::uint64_t end_ = 0;
};

}  // namespace resizer::Ntfs
