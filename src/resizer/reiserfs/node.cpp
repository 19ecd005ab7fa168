/*
 * Walks the parts of one tree node and lets a visitor see, and replace, each block number in it.
 * ProcessNode chooses by level between a leaf, whose items may point to data, and an inner node,
 * whose children are nodes. Each structure is checked against the node's bounds before it is used,
 * and a new number is written over the old one in place. Apart from that, makeRootLeaf lays out
 * the single leaf of an empty volume.
 */
#include "resizer/reiserfs/node.h"

#include "common/byte_view.h"
#include "resizer/errors.h"

namespace resizer::Reiser {

namespace {

using Common::ByteView;
using Target = NodeVisitor::Target;

template <class Structure>
Structure take(std::span<const std::byte> bytes, std::size_t place) {
  const auto structure = ByteView(bytes).at<Structure>(place);
  if (!structure) throw CorruptNode();
  return *structure;
}

// Checks no bounds: a caller writes where take has just read, or where it has worked out the place
// itself.
template <class Structure>
void put(std::span<std::byte> bytes, std::size_t place, const Structure& structure) {
  std::memcpy(&bytes[place], &structure, sizeof structure);
}

void processItem(const ItemHead& head, std::span<std::byte> body, NodeVisitor& visitor) {
  if (head.key.folder.value() == Key::ofUnfinishedWork) return;  // its body names a folder, whatever its kind says
  if (head.isIndirect()) {
    const Target target = head.key.object.value() == Key::ofBadBlocks ? Target::badBlock : Target::data;
    // A body whose length isn't a multiple of 4 ends in a piece too short for take, which throws.
    for (std::size_t place = 0; place < body.size(); place += sizeof(u32)) {
      const std::uint32_t block = take<u32>(body, place).value();
      // A hole isn't shown to the visitor and remains 0.
      if (block != 0) put(body, place, u32(visitor.onPointer(block, target)));
    }
  } else if (head.isStatData() && head.isOld()) {
    const auto file = take<OldStatData>(body, 0);
    visitor.onFile(file.mode.value(), file.size.value(), file.links.value());
  } else if (head.isStatData()) {
    const auto file = take<StatData>(body, 0);
    visitor.onFile(file.mode.value(), file.size.value(), file.links.value());
  }
}

void processLeaf(std::span<std::byte> node, std::size_t count, NodeVisitor& visitor) {
  const std::size_t headsEnd = sizeof(NodeHead) + count * sizeof(ItemHead);
  // Bodies are packed from the end towards the heads, so each must end where the one before it
  // starts, or earlier. In 4096 bytes, item 0 may have 4052 to 4096 and item 1 then 4004 to 4052.
  // No body overlaps another, so no pointer is replaced twice.
  std::size_t bodiesStart = node.size();
  for (std::size_t i = 0; i < count; ++i) {
    const auto head = take<ItemHead>(node, sizeof(NodeHead) + i * sizeof(ItemHead));
    const std::size_t place = head.place.value(), length = head.length.value();
    // An empty item has no body, so its place is neither checked nor taken as the new bound.
    if (length == 0) continue;
    if (place < headsEnd || place + length > bodiesStart) throw CorruptNode();
    bodiesStart = place;
    processItem(head, node.subspan(place, length), visitor);
  }
}

void processChildren(std::span<std::byte> node, std::size_t keys, NodeVisitor& visitor) {
  for (std::size_t i = 0; i <= keys; ++i) {
    const std::size_t place = sizeof(NodeHead) + keys * sizeof(Key) + i * sizeof(Child);
    // Only the number at the start of the child is written; its count of used bytes stays.
    put(node, place, u32(visitor.onPointer(take<Child>(node, place).block.value(), Target::node)));
  }
}

}  // namespace

unsigned ProcessNode(std::span<std::byte> node, NodeVisitor& visitor) {
  const auto head = take<NodeHead>(node, 0);
  const unsigned level = head.level.value();
  if (level < NodeHead::leaf || level > NodeHead::highestLevel) throw CorruptNode();
  (level == NodeHead::leaf ? processLeaf : processChildren)(node, head.count.value(), visitor);
  return level;
}

void makeRootLeaf(std::span<std::byte> node, std::uint32_t time) {
  // The item's body as it goes to disk, 48 bytes: the heads in the order of their offsets, the
  // names behind them in reverse. Each head gives the place of its name from the start of the
  // body, 40 for the own name and 32 for the parent's.
  struct Folder {
    EntryHead itself, parent;
    std::array<char, 8> parentName, ownName;
  };
  constexpr std::uint32_t above = 1, root = 2;
  const u16 visible(EntryHead::isVisible);
  const Folder folder{{u32(1), u32(above), u32(root), u16(offsetof(Folder, ownName)), visible},
                      {u32(2), u32(0), u32(above), u16(offsetof(Folder, parentName)), visible},
                      {".."},
                      {"."}};
  StatData status{};
  status.mode = 040755;
  status.links = 3;
  status.size = sizeof folder;
  status.accessTime = status.modificationTime = status.changeTime = u32(time);
  status.sectors = 1;

  // Bodies go in from the end, the first item's last. In a node of 4096 bytes the status starts at
  // 4052 and the folder at 4004.
  const auto statusPlace = static_cast<std::uint16_t>(node.size() - sizeof status);
  const auto folderPlace = static_cast<std::uint16_t>(statusPlace - sizeof folder);
  // Folders have keys of the old form in every version.
  const std::array items = {
      ItemHead{{u32(above), u32(root), u32(0), u32(0)}, u16(0), u16(sizeof status), u16(statusPlace), u16(1)},
      ItemHead{{u32(above), u32(root), u32(1), u32(ItemHead::oldFolder)},
               u16(2),
               u16(sizeof folder),
               u16(folderPlace),
               u16(0)}};
  NodeHead head{};
  head.level = NodeHead::leaf;
  head.count = items.size();
  // What lies between the heads and the lowest body: 4004 - 24 - 48 = 3932 bytes.
  head.freeBytes = static_cast<std::uint16_t>(folderPlace - sizeof head - sizeof items);
  put(node, 0, head);
  put(node, sizeof head, items);
  put(node, statusPlace, status);
  put(node, folderPlace, folder);
}

}  // namespace resizer::Reiser
