/*
 * Keeps a list of entries sorted by target, with no target twice, so that lookups are binary
 * searches. Changes wait in pending_, unseen by Find, until Commit merges them in one pass.
 */
#include "resizer/framework/remap_table.h"

#include "resizer/errors.h"

namespace resizer {

void RemapTable::AddPending(std::uint64_t target, std::uint64_t source, bool isEscaped) {
  pending_.push_back({target, source, isEscaped});
}

void RemapTable::Commit() {
  // Puts a source of none behind the others for its target, and keeps those in the order they
  // came. So none followed by 40 still removes the target, while dropped followed by 40 leaves 40.
  std::ranges::stable_sort(pending_, {},
                           [](const Entry& entry) { return std::pair(entry.target, entry.source == none); });
  // Kept apart during the loop, since appending to sorted_ would break the order that lower_bound
  // needs.
  std::vector<Entry> added;
  bool removesAny = false;
  for (std::size_t i = 0; i < pending_.size(); ++i) {
    const Entry& change = pending_[i];
    if (i + 1 < pending_.size() && pending_[i + 1].target == change.target) continue;
    const auto known = std::ranges::lower_bound(sorted_, change.target, {}, &Entry::target);
    if (known != sorted_.end() && known->target == change.target) {
      *known = change;
      removesAny |= change.source >= dropped;
    } else if (change.target < dropped && change.source < dropped) {
      // Targets from dropped on never get in, so the entry of none from Find can't be mistaken for
      // a real one.
      added.push_back(change);
    }
  }
  if (removesAny) std::erase_if(sorted_, [](const Entry& entry) { return entry.source >= dropped; });
  const auto firstAdded = sorted_.insert(sorted_.end(), added.begin(), added.end());
  std::inplace_merge(sorted_.begin(), firstAdded, sorted_.end(),
                     [](const Entry& a, const Entry& b) { return a.target < b.target; });
  pending_.clear();
}

RemapTable::Entry RemapTable::Find(std::uint64_t block) const {
  const auto found = std::ranges::lower_bound(sorted_, block, {}, &Entry::target);
  return found == sorted_.end() ? Entry{} : *found;
}

void RemapTable::ToNumberArray(NumberArray& targets) const {
  targets.Reset(sorted_.size(), sorted_.empty() ? 0 : sorted_.back().target);
  for (std::size_t i = 0; i < sorted_.size(); ++i) targets.Set(i, sorted_[i].target);
}

const RemapTable::Entry& RemapTable::at(const std::vector<Entry>& entries, std::size_t index) {
  if (index >= entries.size()) throw internalError("invalid remap table index");
  return entries[index];
}

}  // namespace resizer
