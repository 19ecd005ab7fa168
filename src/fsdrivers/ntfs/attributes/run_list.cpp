/*
 * Keeps the clusters of a value as consecutive runs and turns them into the packed pairs of
 * attribute records and back. Append() gives each new run the current end of the list as its vcn,
 * so no gap can arise and Find() can search by the ends alone. Splitting and replacing are built
 * on these two, and every list they make counts from 0 again.
 */
#include "fsdrivers/ntfs/attributes/run_list.h"

namespace ntfs {

RunList RunList::FromExtents(const std::vector<BitRun>& extents) {
  RunList list;
  for (const BitRun& extent : extents) list.Append({extent.first, extent.count});
  return list;
}

RunList::Iterator RunList::Find(std::uint64_t vcn) const {
  return std::ranges::upper_bound(runs_, vcn, {}, &Run::endVcn);
}

void RunList::Decode(Common::ByteView pairs, std::uint64_t endVcn, std::uint64_t clusterCount) {
  disk::RunlistReader reader(pairs, clusterCount);
  for (disk::Run run; reader.Next(run);) {
    // Testing endVcn < EndVcn() first keeps the subtraction from wrapping below zero.
    if (endVcn < EndVcn() || run.length > endVcn - EndVcn()) throw FileCorrupt();
    Append(run);
  }
  if (EndVcn() != endVcn) throw FileCorrupt();
}

void RunList::Encode(Bytes& bytes, std::uint64_t firstVcn, std::uint64_t endVcn) const {
  disk::RunlistWriter writer(bytes);
  for (auto each = Find(firstVcn); each != end() && each->vcn < endVcn; ++each) {
    const Run run = each->from(std::max(firstVcn, each->vcn));
    writer.Add({run.cluster, std::min(run.length, endVcn - run.vcn)});
  }
  writer.Finish();
}

std::size_t RunList::EncodedSize(std::uint64_t firstVcn, std::uint64_t endVcn) const {
  Bytes bytes;
  Encode(bytes, firstVcn, endVcn);
  return bytes.size();
}

// Answers where the first run that doesn't fit begins, which is firstVcn itself when not even one
// fits.
std::uint64_t RunList::EndOfFitting(std::uint64_t firstVcn, std::size_t room) const {
  Bytes bytes;
  disk::RunlistWriter writer(bytes);
  for (auto each = Find(firstVcn); each != end(); ++each) {
    const Run run = each->from(std::max(firstVcn, each->vcn));
    writer.Add(run);
    if (bytes.size() >= room) return run.vcn;  // the byte that ends them needs room too
  }
  return EndVcn();
}

void RunList::Append(const disk::Run& run) {
  // from(EndVcn()) gives the cluster right behind the last run, or hole behind a hole, so
  // adjoining holes merge too.
  const bool continues = !empty() && run.cluster == back().from(EndVcn()).cluster;
  if (continues) {
    runs_.back().length += run.length;
  } else {
    runs_.push_back({run, EndVcn()});
  }
}

void RunList::AppendRange(const RunList& more) {
  for (const Run& run : more) Append(run);
}

RunList RunList::WithRun(const disk::Run& run) const {
  RunList longer = *this;
  longer.Append(run);
  return longer;
}

// Split at 4, a run of 10 from cluster 100 keeps 100 to 103, and the answer holds 6 clusters from
// 104 with vcn 0.
RunList RunList::SplitAt(std::uint64_t vcn) {
  RunList tail;
  auto first = Find(vcn);
  for (auto each = first; each != end(); ++each) tail.Append(each->from(std::max(vcn, each->vcn)));
  if (first != end() && first->vcn < vcn) ++first;
  runs_.erase(first, end());
  if (EndVcn() > vcn) runs_.back().length = vcn - back().vcn;
  return tail;
}

RunList RunList::Replace(std::uint64_t vcn, const RunList& clusters) {
  RunList replaced = SplitAt(vcn);
  // The replaced runs count from 0, so this cuts them after as many clusters as the new ones have.
  const RunList rest = replaced.SplitAt(clusters.EndVcn());
  AppendRange(clusters);
  AppendRange(rest);
  return replaced;
}

void RunList::FreeClusters(FileSystemDriver& driver) {
  for (const Run& run : runs_) {
    if (!run.isHole()) driver.FreeLater(run.cluster, run.length);
  }
  runs_.clear();
}

}  // namespace ntfs
