// What a node of the ReiserFS tree holds that concerns its blocks, and the one node of a new volume.
#pragma once

#include <span>

#include "resizer/reiserfs/layout.h"

namespace resizer::Reiser {

class NodeVisitor {
 public:
  enum class Target { node, data, badBlock };

  virtual ~NodeVisitor() = default;
  /// Answers what the pointer is to be from now on.
  virtual std::uint32_t onPointer(std::uint32_t block, Target target) = 0;
  virtual void onFile(std::uint16_t /*mode*/, std::uint64_t /*size*/, std::uint32_t /*links*/) {}
};

/// Answers the node's level. One whose parts don't lie in it and beside one another is CorruptNode.
unsigned ProcessNode(std::span<std::byte> node, NodeVisitor& visitor);

/// Into zeros: a leaf with an empty root folder, which has the objects 1 and 2.
void makeRootLeaf(std::span<std::byte> node, std::uint32_t time);

}  // namespace resizer::Reiser
