// The entries of a FAT directory as a row of slots: where they lie, and which of them are free.
#pragma once

#include "fsdrivers/fat/chain.h"

/// Reads the directory once, whole. Every change goes to this copy and to the driver's cache.
class FATDriver::Slots {
 public:
  using Entry = resizer::Fat::DirectoryEntry;
  /// The format allows no larger directory.
  static constexpr std::uint32_t most = 65536;
  static std::uint32_t mostClusters(const FATDriver& driver) {
    return std::max<std::uint32_t>(most * sizeof(Entry) / driver.geometry().clusterBytes(), 1);
  }

  /// Cluster 0: the fixed root directory.
  Slots(FATDriver& driver, std::uint32_t firstCluster);

  /// Up to the end mark.
  std::span<const Entry> all() const { return entries_; }
  std::uint32_t size() const { return static_cast<std::uint32_t>(entries_.size()); }
  const Entry& operator[](std::uint32_t index) const { return entries_[index]; }
  /// In bytes from the volume's start.
  std::uint64_t positionOf(std::uint32_t index);
  bool endsWith(std::uint32_t cluster);

  void store(std::uint32_t index, const Entry& entry, WritePhase phase = WritePhase::names);
  /// Puts them in a row, in the first place that has room, and answers the index of the last.
  std::uint32_t AllocateEntries(std::span<const Entry> entries);
  void release(std::uint32_t first, std::uint32_t count);

 private:
  std::uint32_t perCluster() const { return driver_.geometry().clusterBytes() / sizeof(Entry); }
  bool load(std::uint64_t sector, std::uint64_t count);
  void write(std::uint32_t index, const Entry& entry, WritePhase phase);
  std::uint32_t findRoom(std::uint32_t count);
  void grow();

  FATDriver& driver_;
  const bool isFixed_;
  Chain chain_;
  std::vector<Entry> entries_;
  std::uint32_t capacity_ = 0;
  std::uint32_t firstFree_ = 0;  // none is free in front of it
};
