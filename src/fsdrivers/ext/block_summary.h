// What a search needs to know of a block of an ext directory in order to pass it by.
#pragma once

#include <bitset>
#include <cstdint>
#include <string_view>

namespace extfs {

/// Without it, using each file of a directory that has no index would take time by the square of their number.
struct BlockSummary {
  static std::size_t hashOf(std::string_view name) { return std::hash<std::string_view>()(name); }
  void add(std::size_t hash) { names_.set(hash % bits).set(hash / bits % bits); }
  bool mayHold(std::size_t hash) const { return names_[hash % bits] && names_[hash / bits % bits]; }

  std::uint32_t lastPlace = 0;  // of its last entry
  std::uint32_t spare = 0;      // what that entry doesn't need

 private:
  static constexpr std::size_t bits = 2048;
  std::bitset<bits> names_;
};

}  // namespace extfs
