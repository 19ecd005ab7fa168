/*
 * Translates between the packed runs of an attribute and a list that can be searched.
 * RunlistReader and RunlistWriter each remember the last cluster, because a run stores only its
 * distance from the one before; runs must therefore pass in order. StoredRunlist collects the runs
 * of a value and answers lookups from value to disk. After SortByLcn it also answers from disk to
 * value, but takes no more runs.
 */
#include "resizer/ntfs/runlist.h"

#include "resizer/errors.h"

namespace resizer::Ntfs {

void appendRun(std::vector<Run>& runs, const Run& run) {
  if (run.length == 0) throw internalError("attempt to add empty run");
  const auto goesOn = [&](const Run& last) {
    // A hole goes on with a hole, and clusters with those right behind them: 5 from 10 and 3 from
    // 15 become 8 from 10.
    return run.cluster == (last.isHole() ? Run::hole : last.cluster + last.length);
  };
  if (!runs.empty() && goesOn(runs.back())) {
    runs.back().length += run.length;
  } else {
    runs.push_back(run);
  }
}

/// Little-endian and signed, as wide as its value needs.
std::int64_t RunlistReader::number(unsigned size) {
  std::uint64_t value = 0;
  for (unsigned i = 0; i < size; ++i) {
    const auto byte = bytes_.at<std::uint8_t>(place_++);
    if (!byte) throw CorruptRunList();
    value |= std::uint64_t{*byte} << 8 * i;
  }
  // Shifting up and back down spreads the sign: the single byte 0xF6 becomes -10. Size 0 is kept
  // out, as a shift by 64 bits is undefined.
  const unsigned unused = 64 - 8 * size;
  return size ? static_cast<std::int64_t>(value << unused) >> unused : 0;
}

/// A step below cluster 0 wraps, to one that no volume has.
std::uint64_t RunlistReader::ApplyRunDelta(unsigned size, std::uint64_t base) {
  return base + static_cast<std::uint64_t>(number(size));
}

bool RunlistReader::Next(Run& run) {
  const auto sizes = bytes_.at<std::uint8_t>(place_);
  if (!sizes) throw CorruptRunList();
  if (*sizes == 0) return false;
  ++place_;
  // The low half of the byte is the width of the length, the high half that of the distance. So 11
  // 08 64 is 8 clusters from 100, and 11 04 F6 after it is 4 from 90.
  const unsigned lengthSize = *sizes & 0xF, clusterSize = *sizes >> 4;
  if (lengthSize > 8 || clusterSize > 8) throw CorruptRunList();
  const std::int64_t length = number(lengthSize);
  if (length <= 0) throw CorruptRunList();
  run = {Run::hole, static_cast<std::uint64_t>(length)};
  if (clusterSize == 0) return true;

  // Old volumes write a hole as a run that begins at -1.
  cluster_ = ApplyRunDelta(clusterSize, cluster_);
  if (cluster_ == Run::hole) return true;
  // Subtracting rather than adding keeps a huge length from wrapping past the test.
  if (cluster_ >= clusterCount_ || run.length > clusterCount_ - cluster_) throw CorruptRunList();
  run.cluster = cluster_;
  return true;
}

/// Answers how many bytes it took.
unsigned RunlistWriter::number(std::int64_t value) {
  for (unsigned size = 1;; ++size, value >>= 8) {
    bytes_.push_back(static_cast<std::byte>(value));
    // Stops once the byte reads back as the same number, sign included: 200 takes C8 00, since C8
    // alone would be -56.
    if (value == static_cast<std::int8_t>(value)) return size;
  }
}

void RunlistWriter::Add(const Run& run) {
  const std::size_t head = bytes_.size();
  bytes_.emplace_back();
  unsigned sizes = number(static_cast<std::int64_t>(run.length));
  if (!run.isHole()) {
    sizes |= number(static_cast<std::int64_t>(run.cluster - cluster_)) << 4;
    cluster_ = run.cluster;
  }
  // The widths are known only now. The byte is reached by index, as the vector may have moved
  // while it grew.
  bytes_[head] = static_cast<std::byte>(sizes);
}

StoredRunlist::StoredRunlist(const std::vector<Run>& runs) {
  for (const Run& run : runs) Add(run);
}

void StoredRunlist::Add(const Run& run) {
  if (!byCluster_.empty()) throw internalError("invalid call of StoredRunlist::Add");
  if (run.length > ~end_) throw CorruptRunList();
  if (!entries_.empty() && !run.isHole()) {
    const Entry& last = entries_.back();
    // Entries store no length: one reaches to the next entry, or to the end. Growing the last one
    // thus needs only a new end.
    if (last.cluster != Run::hole && last.cluster + (end_ - last.vcn) == run.cluster) {
      end_ += run.length;
      return;
    }
  }
  entries_.push_back({end_, run.cluster});
  end_ += run.length;
}

Run StoredRunlist::Lookup(std::uint64_t vcn) const {
  if (vcn >= end_) return {};
  const auto next = std::ranges::upper_bound(entries_, vcn, {}, &Entry::vcn);
  const Entry& entry = *std::prev(next);
  const std::uint64_t end = next == entries_.end() ? end_ : next->vcn;
  // With entries at 0 (cluster 100) and 8 (cluster 50) and an end of 12, asking for 10 gives 2
  // clusters from 52.
  return {entry.cluster == Run::hole ? Run::hole : entry.cluster + (vcn - entry.vcn), end - vcn};
}

std::vector<Run> StoredRunlist::part(std::uint64_t vcn, std::uint64_t count) const {
  std::vector<Run> runs;
  for (const std::uint64_t end = vcn + count; vcn < end;) {
    Run run = Lookup(vcn);
    vcn += run.length = std::min(run.length, end - vcn);
    // The range must lie within the value: behind its end Lookup gives an empty run, and this
    // throws.
    appendRun(runs, run);
  }
  return runs;
}

void StoredRunlist::SortByLcn() {
  if (!byCluster_.empty()) throw internalError("runlist is already sorting");
  byCluster_ = entries_;
  std::ranges::sort(byCluster_, {}, &Entry::cluster);
}

std::uint64_t StoredRunlist::ReverseLookup(std::uint64_t cluster) const {
  if (byCluster_.size() != entries_.size()) throw internalError("runlist is not sorting yet");
  const auto next = std::ranges::upper_bound(byCluster_, cluster, {}, &Entry::cluster);
  if (next == byCluster_.begin()) return Run::hole;
  const Entry& entry = *std::prev(next);
  // With the runs 0 to 7 at 100 and 8 to 11 at 50, cluster 52 is 10 in the value, while 60 lies
  // behind the run at 50 and belongs to none.
  return cluster - entry.cluster < Lookup(entry.vcn).length ? entry.vcn + (cluster - entry.cluster) : Run::hole;
}

}  // namespace resizer::Ntfs
