// Follows the tables of an MBR disk, breadth first, and reads each when it comes to it.
#pragma once

#include <deque>
#include <map>
#include <set>

#include "fdisk/mbr/mbr_record.h"

namespace Fdisk {

/// A table that can't be read or isn't signed is thrown. One that was never begun is at its end.
class MbrTableWalker {
 public:
  explicit MbrTableWalker(SimpleDisk& disk) : disk_(disk) {}

  /// Stops at the root, at extended partitions and at links, too.
  bool noExpand = false;

  void begin();
  void next();
  bool atEnd() const { return queue_.empty(); }
  const MbrRecord& current() const { return queue_.front(); }
  bool sameAs(const MbrTableWalker& other) const;

  /// Queues the root and its entries. Only an unreadable sector is thrown.
  [[nodiscard]] Common::Error loadRoot();
  /// Queues the entries of the record's table.
  void expand(const MbrRecord& holder);
  /// An entry was passed over: its start came before, it leads out of its extended partition or the disk, or there are
  /// too many tables.
  bool hasSkipped() const { return hasSkipped_; }

 private:
  bool mayFollow(const MbrRecord& link) const;

  SimpleDisk& disk_;
  std::deque<MbrRecord> queue_;
  std::set<std::uint64_t> seen_;
  std::map<std::uint64_t, std::uint64_t> extendedEnds_;  // by their starts
  std::size_t tables_ = 0;
  bool hasSkipped_ = false;
};

}  // namespace Fdisk
