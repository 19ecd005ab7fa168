// The places where a search looks: sequences of sectors at which partitions begin.
#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <set>
#include <utility>
#include <vector>

/// One sequence of places, in ascending order.
class SearchBoundary {
 public:
  explicit SearchBoundary(std::uint64_t first) : sector(first) {}
  virtual ~SearchBoundary() = default;
  virtual void advance() = 0;
  /// Goes on behind a place.
  virtual void pass(std::uint64_t place) {
    while (sector <= place) advance();
  }
  /// Whether partitions begin at its places, and files hardly.
  virtual bool isUsual() const { return true; }

  std::uint64_t sector;
};

/// Every sector.
class CompleteSearchBoundary : public SearchBoundary {
 public:
  using SearchBoundary::SearchBoundary;
  void advance() override { ++sector; }
  void pass(std::uint64_t place) override { sector = std::max(sector, place + 1); }
};

/// The places that a table names.
class NamedSearchBoundary : public SearchBoundary {
 public:
  NamedSearchBoundary(std::set<std::uint64_t> places, bool isUsual)
      : SearchBoundary(places.empty() ? none : *places.begin()), places_(std::move(places)), isUsual_(isUsual) {}
  void advance() override {
    const auto next = places_.upper_bound(sector);
    sector = next == places_.end() ? none : *next;
  }
  bool isUsual() const override { return isUsual_; }

 private:
  static constexpr std::uint64_t none = ~std::uint64_t{0};

  const std::set<std::uint64_t> places_;
  const bool isUsual_;
};

/// Every MiB, where today's partitions begin, or the same places moved by some sectors.
class VistaSearchBoundary : public SearchBoundary {
 public:
  VistaSearchBoundary(std::uint64_t regionStart, std::uint32_t sectorSize, std::uint32_t offset);
  void advance() override { sector += step_; }

 private:
  std::uint64_t step_;
};

/// The starts of cylinders and of the second track in each, where old partitions begin.
class ChsSearchBoundary : public SearchBoundary {
 public:
  ChsSearchBoundary(std::uint64_t regionStart, std::uint32_t sectorsPerTrack, std::uint32_t heads);
  void advance() override;

 private:
  std::uint32_t track_;
  std::uint64_t cylinder_;
};

/// The cylinders of a disk whose geometry nobody asked: 255 heads and 63 sectors, as nearly all disks of more than 8 GB
/// have it.
class LbaChsSearchBoundary : public ChsSearchBoundary {
 public:
  static constexpr std::uint32_t sectorsPerTrack = 63, heads = 255;

  explicit LbaChsSearchBoundary(std::uint64_t regionStart) : ChsSearchBoundary(regionStart, sectorsPerTrack, heads) {}
};

using SearchBoundaries = std::vector<std::unique_ptr<SearchBoundary>>;

/// The sequence of a complete search from a sector on.
SearchBoundaries completeSearchBoundaries(std::uint64_t regionStart);
/// The sequences of a quick search from a sector on. A disk without a geometry goes without its own cylinders.
SearchBoundaries quickSearchBoundaries(std::uint64_t regionStart, std::uint32_t sectorSize,
                                       std::uint32_t sectorsPerTrack, std::uint32_t heads);

/// The next place of all sequences.
std::uint64_t nextPlace(const SearchBoundaries& boundaries);
/// Moves every sequence behind a place, so that none is looked at twice.
void passPlace(const SearchBoundaries& boundaries, std::uint64_t place);
