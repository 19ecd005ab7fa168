/*
 * Walks the tree from the root down and notes the first block and the size of long files. readNode
 * descends level by level and hands leaves to readLeaf, while mayBeginFile spares the leaves that
 * needn't be read. A node that can't be read or doesn't fit its place in the tree is passed over
 * with all below it, so the result may lack files but the walk goes on.
 */
#include "resizer/reiserfs/file_starts.h"

#include <tuple>
#include <utility>

#include "common/byte_view.h"
#include "fdisk/buffer.h"
#include "resizer/file_place.h"
#include "resizer/framework/entry.h"

namespace resizer::Reiser {

namespace {

using Common::ByteView;

bool areOfOneFile(const Key& one, const Key& other) {
  return one.folder.value() == other.folder.value() && one.object.value() == other.object.value();
}

/// Whether the node in front ends within a file.
bool goesOnWithBlocks(const Key& first) {
  return first.kind.value() == ItemHead::oldIndirect || first.kind.value() >> 28 == ItemHead::indirect;
}

constexpr std::size_t mostNodes = 10'000;  // a search can wait for them
// A file that begins in leaf i and still goes on at the start of leaf i + 16 fills the 15 leaves
// between.
constexpr std::size_t leavesOfLongFile = 16;

}  // namespace

FileStarts::FileStarts(const Superblock& super, ReadBlock read)
    : read_(std::move(read)), blockSize_(super.blockSize.value()), blockCount_(super.blockCount.value()) {
  // A height of 0 wraps to a huge level, which readNode turns away just as it does level 0.
  readNode(super.rootBlock.value(), super.treeHeight.value() - 1u, {}, {});
}

std::uint64_t FileStarts::sizeAt(std::uint64_t block) const {
  const auto found = sizes_.find(block);
  return found == sizes_.end() ? 0 : found->second;
}

bool FileStarts::mayBeginFile(const Key& first, const Key& next, const Key& farther) const {
  const bool endsInFile = goesOnWithBlocks(next);
  // Such a leaf has nothing but the middle of one file: it starts behind the file's first blocks,
  // and the next leaf still belongs to the same file.
  const bool isOnlyInFile =
      endsInFile && goesOnWithBlocks(first) && first.offset.value() != Key::startOfFile && areOfOneFile(first, next);
  // nodes_ grows during the walk, so the leaves met before the limit is passed are read without
  // the stricter test.
  return !isOnlyInFile && (nodes_.size() <= mostNodes || (endsInFile && areOfOneFile(next, farther)));
}

void FileStarts::readNode(std::uint64_t block, unsigned level, const Key& first, const Key& next) {
  if (level < NodeHead::leaf || level > NodeHead::highestLevel) return;
  if (block >= blockCount_ || !nodes_.insert(block).second) return;
  Fdisk::AlignedBuffer buffer(blockSize_);
  if (runEntry([&] { read_(block, buffer.data()); }).failed()) return;
  const ByteView node(buffer.bytes());
  const NodeHead head = *node.at<NodeHead>(0);
  if (head.level.value() != level) return;
  if (level == NodeHead::leaf) return readLeaf(node.bytes());
  const std::size_t keys = head.count.value(), children = sizeof head + keys * sizeof(Key);
  // Keys and children must fit into the block: with 4096 bytes, 169 keys are the most, as 24 + 169
  // * 16 + 170 * 8 = 4088.
  if (children + (keys + 1) * sizeof(Child) > node.size()) return;
  // Behind the last child stands the key that follows this whole node. Near the end of a parent
  // the farther key is therefore a nearer one, and more leaves pass the test.
  const auto keyOf = [&](std::size_t child) {
    return child == 0 ? first : child > keys ? next : *node.at<Key>(sizeof head + (child - 1) * sizeof(Key));
  };
  for (std::size_t i = 0; i <= keys; ++i) {
    if (level - 1 == NodeHead::leaf && !mayBeginFile(keyOf(i), keyOf(i + 1), keyOf(i + leavesOfLongFile))) continue;
    readNode(node.at<Child>(children + i * sizeof(Child))->block.value(), level - 1, keyOf(i), keyOf(i + 1));
  }
}

void FileStarts::readLeaf(std::span<const std::byte> bytes) {
  const ByteView node(bytes);
  const std::size_t count = node.at<NodeHead>(0)->count.value();
  for (std::size_t i = 0; i < count; ++i) {
    const auto head = node.at<ItemHead>(sizeof(NodeHead) + i * sizeof(ItemHead));
    if (!head) return;
    const std::size_t place = head->place.value();
    if (head->isStatData()) {
      file_ = head->key;
      const auto old = node.at<OldStatData>(place);
      const auto file = node.at<StatData>(place);
      fileSize_ = head->isOld() ? (old ? old->size.value() : 0) : (file ? file->size.value() : 0);
    } else if (head->isIndirect() && head->key.offset.value() == Key::startOfFile && areOfOneFile(head->key, file_) &&
               fileSize_ >= FilePlace::smallestVolume) {
      // Only the item at the start of a file names its first block. If that is a hole, the file
      // has no place to note.
      const auto start = node.at<u32>(place);
      if (start && start->value() != 0) sizes_.emplace(start->value(), fileSize_);
    }
  }
}

}  // namespace resizer::Reiser
