// What is selected for a backup, while a replay, a commit or another look at the tables makes all holders anew.
#pragma once

#include <cstdint>
#include <map>
#include <utility>

class holder;

class KeptLevels {
 public:
  KeptLevels();
  /// Gives them back. Holders that weren't there before are not selected.
  ~KeptLevels();
  KeptLevels(const KeptLevels&) = delete;
  KeptLevels& operator=(const KeptLevels&) = delete;

 private:
  /// Partitions are known by their ids; tables have none, and are known by their disk and first sector.
  using Name = std::pair<std::uint32_t, std::uint64_t>;
  static Name nameOf(const holder& item);

  std::map<Name, std::uint32_t> levels_;
};
