#include "fsdrivers/fat/chain.h"

#include <bit>

#include "fsdrivers/fat/fat_directory.h"
#include "fsdrivers/fat/fat_handler.h"

using Chain = FATDriver::Chain;
using ClusterRun = FATDriver::ClusterRun;

void Chain::add(const ClusterRun& run) {
  if (!pieces_.empty() && pieces_.back().run.end == run.first) {
    pieces_.back().run.end = run.end;
  } else {
    pieces_.push_back({length_, run});
  }
  length_ += run.count();
}

bool Chain::reaches(std::uint32_t count) {
  for (ClusterRun run{.next = next_}; length_ < count && driver_.table().GetRun(run); next_ = run.next) {
    if (run.first == milestone_ || length_ + run.count() > driver_.geometry().clusterCount) throw FileCorrupt();
    if (std::has_single_bit(++steps_)) milestone_ = run.first;
    add(run);
  }
  return length_ >= count;
}

std::vector<Chain::Piece>::iterator Chain::pieceOf(std::uint32_t index) {
  return std::ranges::upper_bound(pieces_, index, {}, &Piece::index) - 1;
}

ClusterRun Chain::from(std::uint32_t index) {
  if (!reaches(index + 1)) throw FileCorrupt();
  const Piece& piece = *pieceOf(index);
  return {piece.run.first + (index - piece.index), piece.run.end};
}

void Chain::append(const ClusterRun& run) {
  if (!pieces_.empty()) driver_.table().SetEntry(pieces_.back().run.end - 1, run.first);
  add(run);
  next_ = FATHandler::endOfChain;
}

bool Chain::grow(std::uint32_t count) {
  while (!reaches(count)) {
    // A last cluster that counts as free would be handed out as its own successor.
    if (!pieces_.empty() && next_ == FATHandler::free) throw FileCorrupt();
    const ClusterRun run = driver_.AllocateRun(count - length_);
    if (run.count() == 0) return false;
    append(run);
  }
  return true;
}

std::vector<ClusterRun> Chain::tail(std::uint32_t index) {
  reaches(FATHandler::endOfChain);
  if (index >= length_) return {};
  // Chains that meet end together.
  if (driver_.directory(0)->EndsWith(pieces_.back().run.end - 1)) throw FileCorrupt();
  std::vector<ClusterRun> runs{from(index)};
  for (auto piece = pieceOf(index) + 1; piece != pieces_.end(); ++piece) runs.push_back(piece->run);
  return runs;
}

void Chain::cut(std::uint32_t count) {
  const std::vector<ClusterRun> freed = tail(count);
  if (freed.empty()) return;
  driver_.FreeChain(freed);
  pieces_.erase(count ? pieceOf(count - 1) + 1 : pieces_.begin(), pieces_.end());
  length_ = count;
  next_ = FATHandler::endOfChain;
  if (count == 0) return;
  Piece& last = pieces_.back();
  last.run.end = last.run.first + (count - last.index);
  driver_.table().SetEntry(last.run.end - 1, FATHandler::endOfChain);
}
