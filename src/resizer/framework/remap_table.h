// Which blocks of a volume have their content elsewhere, such as in a journal.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "resizer/framework/number_array.h"

namespace resizer {

/// Changes are gathered, and count from the next Commit on. An index past the end is an internal error.
class RemapTable {
 public:
  /// As a source, both take the target out of the table; none also overrules what its batch adds later.
  static constexpr std::uint64_t none = ~std::uint64_t{0}, dropped = none - 1;

  struct Entry {
    std::uint64_t target = none;  // the block that is asked for
    std::uint64_t source = none;  // where its content lies
    bool isEscaped = false;       // the content was changed on its way there
  };

  void AddPending(std::uint64_t target, std::uint64_t source, bool isEscaped);
  /// Of several changes for one target the last counts.
  void Commit();
  void DropPending() { pending_.clear(); }

  /// The first entry whose target is this block or a later one; without one, an entry of none.
  Entry Find(std::uint64_t block) const;
  bool holds(std::uint64_t block) const { return Find(block).target == block; }

  /// By ascending target.
  std::span<const Entry> entries() const { return sorted_; }
  std::uint64_t Target(std::size_t index) const { return at(sorted_, index).target; }
  std::uint64_t Source(std::size_t index) const { return at(sorted_, index).source; }
  bool IsEscaped(std::size_t index) const { return at(sorted_, index).isEscaped; }
  std::uint64_t PendingSource(std::size_t index) const { return at(pending_, index).source; }
  /// The targets.
  void ToNumberArray(NumberArray& targets) const;

 private:
  static const Entry& at(const std::vector<Entry>& entries, std::size_t index);

  std::vector<Entry> sorted_, pending_;
};

}  // namespace resizer
