// Where the files of a ReiserFS volume begin that are long enough to hold a volume.
#pragma once

#include <functional>
#include <map>
#include <set>
#include <span>

#include "resizer/reiserfs/layout.h"

namespace resizer::Reiser {

class FileStarts {
 public:
  using ReadBlock = std::function<void(std::uint64_t block, std::byte* buffer)>;

  /// Leaves out what isn't a part of the tree any more. Of a very large tree it reads only the leaves with which long
  /// files begin, and so it misses files of less than 68 MiB.
  FileStarts(const Superblock& super, ReadBlock read);

  /// The size in bytes of the file that begins with that block; 0 if none is known.
  std::uint64_t sizeAt(std::uint64_t block) const;

 private:
  /// Of a leaf, by the keys with which it, the next one and one farther on begin.
  bool mayBeginFile(const Key& first, const Key& next, const Key& farther) const;
  /// first and next: the keys with which the node and the one behind it begin.
  void readNode(std::uint64_t block, unsigned level, const Key& first, const Key& next);
  void readLeaf(std::span<const std::byte> node);

  const ReadBlock read_;
  const std::size_t blockSize_;
  const std::uint64_t blockCount_;
  std::set<std::uint64_t> nodes_;
  std::map<std::uint64_t, std::uint64_t> sizes_;
  Key file_{};  // the last one that was met; its blocks may follow in the next leaf
  std::uint64_t fileSize_ = 0;
};

}  // namespace resizer::Reiser
