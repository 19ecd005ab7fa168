// Which nodes of a B-tree are in use: a bit for each, in the header node and a chain of further nodes behind it.
#pragma once

#include "fsdrivers/hfsplus/allocation/bitset.h"
#include "fsdrivers/hfsplus/btree/nodes_cache.h"

namespace hfsplus {

/// As it is in the nodes. Loading it again is how to see a change.
class BTreeMap {
 public:
  /// A stretch of the bits: a record of a node.
  struct MapRecord {
    std::uint32_t number;
    NodesCache::NodePtr node;
    std::size_t index;
    std::uint64_t firstBit;

    Bitset<const std::byte> bits() const { return Bitset(node->GetRecord(index)); }
    std::uint64_t endBit() const { return firstBit + bits().size(); }
  };

  /// Throws FileCorrupt for a node that it has already.
  void AddMapRecord(std::uint32_t number, NodesCache::NodePtr node, std::size_t index);

  const MapRecord& last() const { return records_.back(); }
  /// The one with that bit. FileCorrupt past the end.
  const MapRecord& find(std::uint64_t bit) const;
  /// From that one on. FileCorrupt for none.
  std::uint64_t GetFirstFree(std::uint64_t from) const;

 private:
  std::vector<MapRecord> records_;
};

}  // namespace hfsplus
