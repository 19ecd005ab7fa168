// The steps of the full check of an ext volume. Each throws what it finds wrong, and adds to the volume's usage.
#pragma once

#include "resizer/ext/check/check_processors.h"

namespace resizer::Ext {

class VolumeCheck {
 public:
  /// The volume's usage has its orphans, and its filter if there is one.
  explicit VolumeCheck(ExtProcessor& volume);

  enum class Depth {
    owners,   // FastCheckInodeProcessor
    all,      // FullCheckInodeProcessor
    dropping  // FixCheckInodeProcessor
  };
  void scanInodes(Depth depth);
  void checkLinks();
  void checkAttributeBlocks();
  /// Answers whether blocks are marked that nothing uses.
  bool checkBlockBitmaps() const;
  void releaseOrphans();

  const Findings& findings() const { return findings_; }
  /// By group.
  const std::vector<std::uint32_t>& folders() const { return folders_; }
  std::uint64_t minimalEnd() const;

 private:
  InodeState stateOf(std::uint32_t index, Depth depth) const;

  ExtProcessor& volume_;
  const Layout& layout_;
  Usage& usage_;
  Findings findings_;
  std::vector<std::uint32_t> folders_;
};

/// The block by which a volume keeps a second machine from mounting it, if it has one.
std::optional<std::uint64_t> protectionBlockOf(const ExtProcessor& volume);

// For those who write a volume without the inodes that its usage drops.
void UpdateLinkCount(const Usage& usage, std::uint32_t index, Inode& inode);
void dropAttributeReferences(std::span<std::byte> block, std::uint32_t count);

}  // namespace resizer::Ext
