// The nodes of one B-tree in memory: those that were read, and all that were changed since the last write-back.
#pragma once

#include <map>
#include <memory>
#include <unordered_map>

#include "fsdrivers/hfsplus/btree/node_block.h"
#include "fsdrivers/hfsplus/specialfile/fork.h"

namespace hfsplus {

/// A node never changes once it is here: another one takes its place. So an edit is taken back by putting the old ones
/// back, and whoever holds a node can go on reading it.
class NodesCache {
 public:
  using NodePtr = std::shared_ptr<const NodeBlock>;

  NodesCache(FileSystemDriver& driver, const Fork& file, std::size_t nodeSize)
      : driver_(driver), file_(file), nodeSize_(nodeSize) {}

  std::size_t nodeSize() const { return nodeSize_; }
  /// The check runs once, when the node is read.
  NodePtr Acquire(std::uint32_t number, const std::function<void(const NodeBlock&)>& check);
  void replace(std::uint32_t number, NodeBlock node);
  /// Nothing on the disk leads to it yet.
  void add(std::uint32_t number, NodeBlock node);
  void remove(std::uint32_t number);
  /// Those that were removed since the last write-back.
  std::vector<std::uint32_t> removed() const;
  /// Those that the disk leads to, and has otherwise.
  std::vector<std::uint32_t> changedInPlace() const;
  std::size_t changedBytes() const { return changed_.size() * nodeSize_; }

  void beginEdit() { before_.emplace(); }
  void endEdit() { before_.reset(); }
  void takeEditBack();

  /// New nodes first, then the others from the root down, with a sync after each level. Records only ever move to new
  /// nodes, so wherever a power cut comes, the root still leads to all that nobody touched.
  void Flush();

 private:
  struct Change {
    NodePtr node;  // null: removed
    bool isNew = false;

    unsigned turn() const;
  };
  void note(std::uint32_t number, Change change);

  FileSystemDriver& driver_;
  const Fork& file_;
  const std::size_t nodeSize_;
  std::unordered_map<std::uint32_t, NodePtr> unchanged_;
  std::map<std::uint32_t, Change> changed_;
  std::optional<std::map<std::uint32_t, std::optional<Change>>> before_;  // the edit that is under way
};

}  // namespace hfsplus
