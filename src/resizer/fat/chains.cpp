/*
 * Holds a FAT as a bitmap of the clusters in use and, for each of these, a link to the next. Links
 * count in ranks, the place of a cluster among those in use, and lie in runs, so that unbroken
 * files take little memory. LoadFAT() turns table entries into ranks, agreesWith() compares
 * another copy with them, and WriteFAT() turns ranks back into entries.
 */
#include "resizer/fat/chains.h"

#include <algorithm>

namespace resizer::Fat {

namespace {

constexpr std::uint32_t firstCluster = Geometry::firstCluster;
// Written for 32 bits; putEntry() cuts them to the width, so the media entry becomes FF8 in a
// FAT12.
constexpr std::uint32_t mediaEntry = 0xFFFFFFF8, soundEntry = 0xFFFFFFFF, lastEntry = 0x0FFFFFFF;

/// Into bytes that were zero.
void putEntry(std::byte* piece, std::uint64_t index, unsigned width, std::uint32_t entry) {
  const std::uint64_t bit = index * width;
  // Entry 3 of 12 bits starts at bit 36, so ABC is shifted by 4 and adds C0 to byte 4 and AB to
  // byte 5.
  std::uint64_t bits = (entry & ((std::uint64_t{1} << width) - 1)) << bit % 8;
  for (std::byte* place = piece + bit / 8; bits != 0; bits >>= 8) *place++ |= static_cast<std::byte>(bits);
}

}  // namespace

void Chains::reset(Bitmap used) {
  // The ranks are built over the bitmap, so they go before it changes and are made anew after.
  ranks_.reset();
  used_ = std::move(used);
  ranks_.emplace(used_);
  links_.Reset(used_.CountSet(), unusable);
}

Chains::Link Chains::linkOf(std::uint32_t entry) const {
  if (entry >= Table::endOfFile) return end;
  if (entry == Table::bad) return bad;
  return entry >= firstCluster && used_.test(entry - firstCluster) ? static_cast<Link>(rankOf(entry - firstCluster))
                                                                   : unusable;
}

void Chains::LoadFAT(Table& table) {
  ranks_.reset();
  used_.Resize(table.geometry().clusterCount);
  links_ = RunArray();
  RunArray::Run entries{};
  for (std::uint32_t position = 0; position < used_.size(); ++position) {
    const std::uint32_t entry = table[position + firstCluster];
    if (entry == Table::free) continue;
    used_.SetRange(position, position + 1, true);
    const Link link = entry >= Table::endOfFile ? end : static_cast<Link>(entry);
    // Entries that count up by one share a run: 5, 6, 7 are kept as 5 with a count of 3. An end
    // mark always starts a run of its own.
    if (link < 0 || link != entries.number + static_cast<Link>(entries.count)) {
      links_.append(entries);
      entries = {link, 0};
    }
    ++entries.count;
  }
  links_.append(entries);

  // An entry has a rank to lead to only now that all are known.
  ranks_.emplace(used_);
  for (std::uint64_t rank = 0; rank < size(); rank += entries.count) {
    entries = links_.runFrom(rank);
    if (entries.number == end) continue;
    const Link link = linkOf(static_cast<std::uint32_t>(entries.number));
    const std::uint64_t position = entries.number - firstCluster;
    // Neighbours lead to neighbours for as long as those are in use.
    entries.count = link < 0 ? 1 : FindNthClearBit(used_.bytes(), position, position + entries.count, 0) - position;
    links_.set(rank, {link, entries.count});
  }
}

bool Chains::agreesWith(Table& copy) const {
  std::uint64_t rank = 0;
  RunArray::Run links{};
  std::uint32_t expected = 0;  // where the last entry of the run led to, and one further
  for (std::uint32_t position = 0; position < used_.size(); ++position) {
    const std::uint32_t entry = copy[position + firstCluster];
    if ((entry != Table::free) != used_.test(position)) return false;
    if (entry == Table::free) continue;
    if (links.count == 0) {
      links = links_.runFrom(rank);
      expected = 0;
    }
    // An entry one further than the last, to a cluster in use, must have the next rank, so the
    // lookup is spared. Others are compared as links, by which different end marks are equal.
    if ((entry != expected || !used_.test(entry - firstCluster)) && linkOf(entry) != links.number) return false;
    if (links.number >= 0) {
      ++links.number;
      expected = entry + 1;
    }
    --links.count;
    ++rank;
  }
  return true;
}

std::uint32_t Chains::entryOf(std::uint64_t rank, std::uint64_t position) const {
  const Link link = next(rank);
  // Links that are negative but not the end are all written as bad.
  if (link < 0) return link == end ? lastEntry : Table::bad;
  const auto following = static_cast<std::uint64_t>(link);
  if (following >= size()) throw internalError("invalid internal FAT cluster value");
  // If the next rank is also the next cluster, its position is known without a search.
  const bool isNeighbour = following == rank + 1 && used_.test(position + 1);
  return static_cast<std::uint32_t>((isNeighbour ? position + 1 : positionOf(following)) + firstCluster);
}

void Chains::WriteFAT(FSProcessor& volume, const Geometry& geometry, std::uint32_t copy) const {
  const unsigned width = geometry.entryWidth;
  const std::uint64_t pieceSectors = Table::pieceSize / geometry.sectorSize,
                      pieceEntries = Table::pieceSize * 8 / width;
  Fdisk::AlignedBuffer piece(Table::pieceSize);
  std::uint64_t position = 0, rank = 0;
  for (std::uint64_t sector = 0, first = 0; sector < geometry.tableSectors; sector += pieceSectors) {
    // putEntry() only adds bits, so what the last piece left must go.
    std::ranges::fill(piece.bytes(), std::byte{0});
    if (sector == 0) {
      putEntry(piece.data(), 0, width, mediaEntry);
      putEntry(piece.data(), 1, width, soundEntry);
    }
    // position and rank run on from piece to piece. Entries behind the last cluster stay zero, up
    // to the end of the table.
    for (; position < used_.size() && position + firstCluster < first + pieceEntries; ++position) {
      if (used_.test(position))
        putEntry(piece.data(), position + firstCluster - first, width, entryOf(rank++, position));
    }
    // The last piece may reach beyond the table and is cut there.
    const std::uint64_t count = std::min(pieceSectors, geometry.tableSectors - sector);
    volume.WriteSectors(geometry.tableStart(copy) + sector, count, piece.data());
    first += pieceEntries;
  }
}

}  // namespace resizer::Fat
