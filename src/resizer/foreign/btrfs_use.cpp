/*
 * Finds out when a Btrfs volume was last changed, from the times in the root items of its
 * subvolumes. Tree addresses belong to the volume's own address space, so the chunks listed in the
 * superblock are mapped first; they make the chunk tree readable, which maps the rest, and only
 * then can the root tree be walked. Both walks share one node budget and one flag: a node that
 * can't be had makes the whole answer 0, not a time that may be too old.
 */
#include "resizer/foreign/btrfs_use.h"

#include <algorithm>
#include <array>
#include <boost/endian/buffers.hpp>
#include <cstddef>
#include <optional>
#include <string>
#include <vector>

#include "common/byte_view.h"
#include "fdisk/simple_disk.h"
#include "resizer/ext/checksums.h"
#include "resizer/foreign/read_sectors.h"

namespace resizer {

namespace {

using boost::endian::little_uint16_buf_t;
using boost::endian::little_uint32_buf_t;
using boost::endian::little_uint64_buf_t;

// The endian buffers need no alignment, so these structs have no padding and match the bytes on
// the disk, even with a field at the odd offset 201. The arrays between the named fields only keep
// the distances.
struct BtrfsSuperblock {
  static constexpr std::uint64_t place = 64 << 10;

  std::array<std::byte, 80> head;
  little_uint64_buf_t rootTree, chunkTree;
  std::array<std::byte, 52> sizes;
  little_uint32_buf_t nodeSize;
  std::array<std::byte, 8> otherSizes;
  little_uint32_buf_t firstChunksSize;  // in bytes
  std::array<std::byte, 32> features;
  little_uint16_buf_t checksumType;
  std::array<std::byte, 3> levels;
  little_uint64_buf_t device;
  std::array<std::byte, 602> labels;
  std::array<std::byte, 2048> firstChunks;  // those in which the tree of all chunks lies: keys and items
};
static_assert(offsetof(BtrfsSuperblock, nodeSize) == 148 && offsetof(BtrfsSuperblock, firstChunksSize) == 160 &&
              offsetof(BtrfsSuperblock, device) == 201 && offsetof(BtrfsSuperblock, firstChunks) == 811);

// For a chunk, the offset is the address at which it begins in the volume's address space.
struct BtrfsKey {
  static constexpr std::uint8_t root = 132, chunk = 228;

  little_uint64_buf_t object;
  std::uint8_t type;
  little_uint64_buf_t offset;
};

struct BtrfsNode {
  std::array<std::byte, 4> checksum;
  std::array<std::byte, 44> restOfChecksumAndId;
  little_uint64_buf_t ownPlace;
  std::array<std::byte, 40> owner;
  little_uint32_buf_t count;
  std::uint8_t level;  // 0: it holds items, else it leads to other nodes
};
static_assert(sizeof(BtrfsNode) == 101);

struct BtrfsItem {
  BtrfsKey key;
  little_uint32_buf_t place, size;  // behind the node's head
};

struct BtrfsChild {
  BtrfsKey key;
  little_uint64_buf_t place, generation;
};

struct BtrfsChunk {
  // Either bit is enough. Chunks with neither are left out, as no tree node lies in them.
  static constexpr std::uint64_t holdsTrees = 0x6;
  static constexpr std::uint64_t isStriped = 0x1C8;  // RAID-0, 10, 5 and 6

  little_uint64_buf_t length, owner, stripeLength, type;
  std::array<std::byte, 12> alignment;
  little_uint16_buf_t copies, subStripes;
};

struct BtrfsCopy {
  little_uint64_buf_t device, place;
  std::array<std::byte, 16> deviceId;
};
static_assert(sizeof(BtrfsItem) == 25 && sizeof(BtrfsChild) == 33 && sizeof(BtrfsChunk) == 48);

/// Of the folder tree of a subvolume.
struct BtrfsRoot {
  std::array<std::byte, 295> head;
  little_uint64_buf_t lastChange;  // the generation
  std::array<std::byte, 24> otherChanges;
  little_uint64_buf_t changeTime;
  little_uint32_buf_t changeNanoseconds;
  little_uint64_buf_t birth;
};
static_assert(offsetof(BtrfsRoot, changeTime) == 327 && offsetof(BtrfsRoot, birth) == 339);

class BtrfsReader {
 public:
  BtrfsReader(Fdisk::SimpleDisk& disk, std::uint64_t start) : disk_(disk), start_(start) {}

  std::uint64_t readLastUse() {
    const std::string bytes = readSectors(disk_, start_ + BtrfsSuperblock::place, 4096);
    const auto super = Common::ByteView(bytes.data(), bytes.size()).at<BtrfsSuperblock>(0);
    // Also bounds the size of each later node read.
    if (!super || super->nodeSize.value() < 4096 || super->nodeSize.value() > 65536) return 0;
    nodeSize_ = super->nodeSize.value();
    hasKnownChecksums_ = super->checksumType.value() == 0;
    device_ = super->device.value();
    readFirstChunks(*super);
    visit(super->chunkTree.value(), deepest, [&](const BtrfsKey& key, Common::ByteView item) {
      if (key.type == BtrfsKey::chunk) addChunk(key, item);
    });
    visit(super->rootTree.value(), deepest, [&](const BtrfsKey& key, Common::ByteView item) {
      const auto root = item.at<BtrfsRoot>(0);
      // An item of less than 347 bytes doesn't reach to the birth and is passed over.
      if (key.type != BtrfsKey::root || !root) return;
      lastUse_ = std::max({lastUse_, root->changeTime.value(), root->birth.value()});
      lastChange_ = std::max(lastChange_, root->lastChange.value());
    });
    return isWhole_ ? lastUse_ : 0;
  }

 private:
  static constexpr unsigned deepest = 8;
  static constexpr unsigned mostCopies = 4;  // of RAID-1C4; the first chunks are told of twice
  static constexpr std::size_t mostNodes = 1024, mostPieces = 1 << 16;  // a volume of 100 TiB has fewer

  /// A copy of a part of the volume's own address space, on this disk.
  struct Piece {
    std::uint64_t first, length, place;
  };

  void readFirstChunks(const BtrfsSuperblock& super) {
    const Common::ByteView bytes(super.firstChunks);
    // The stored size may exceed the array, so the smaller one counts.
    const std::uint64_t end = std::min<std::uint64_t>(super.firstChunksSize.value(), super.firstChunks.size());
    for (std::uint64_t place = 0; place < end;) {
      const auto key = bytes.at<BtrfsKey>(place);
      const auto chunk = bytes.at<BtrfsChunk>(place + sizeof(BtrfsKey));
      if (!key || !chunk) return;
      addChunk(*key, bytes.part(place + sizeof(BtrfsKey)));
      // The copies follow their chunk directly: with two of them, 17 + 48 + 2 * 32 = 129 bytes to
      // the next key.
      place += sizeof(BtrfsKey) + sizeof(BtrfsChunk) + chunk->copies.value() * sizeof(BtrfsCopy);
    }
  }

  void addChunk(const BtrfsKey& key, Common::ByteView item) {
    const auto chunk = item.at<BtrfsChunk>(0);
    if (!chunk || (chunk->type.value() & BtrfsChunk::holdsTrees) == 0) return;
    const bool isStriped = (chunk->type.value() & BtrfsChunk::isStriped) != 0;
    // Pieces are mapped in a straight line, which fails once a chunk is striped over several
    // places. Such a chunk gets no piece, so a node in it counts as missing.
    if (chunk->copies.value() > (isStriped ? 1 : mostCopies)) return;
    for (std::uint64_t i = 0; i < chunk->copies.value() && pieces_.size() < mostPieces; ++i) {
      const auto copy = item.at<BtrfsCopy>(sizeof(BtrfsChunk) + i * sizeof(BtrfsCopy));
      if (!copy) return;
      if (copy->device.value() == device_)
        pieces_.push_back({key.offset.value(), chunk->length.value(), copy->place.value()});
    }
  }

  std::string readNode(std::uint64_t address) const {
    unsigned tries = 0;
    for (const Piece& piece : pieces_) {
      // An address before the piece wraps round to a huge offset, so the one comparison checks
      // both ends.
      const std::uint64_t offset = address - piece.first;
      if (offset >= piece.length) continue;
      if (tries++ == mostCopies) break;
      std::string bytes = readSectors(disk_, start_ + piece.place + offset, nodeSize_);
      const Common::ByteView view(bytes.data(), bytes.size());
      const auto node = view.at<BtrfsNode>(0);
      // A mirror may hold an old or misplaced node; then the next copy is tried.
      if (node && node->ownPlace.value() == address && isIntact(view)) return bytes;
    }
    return {};
  }

  bool isIntact(Common::ByteView node) const {
    constexpr std::size_t checksumLength = 32;
    // The sum covers everything behind its own 32-byte field, of which CRC32C fills the first four
    // bytes. Nodes with other kinds of checksum are accepted by their address alone.
    const std::uint32_t sum = ~Ext::crc32c(Ext::crc32cStart, node.part(checksumLength).bytes());
    return !hasKnownChecksums_ || node.at<little_uint32_buf_t>(0)->value() == sum;
  }

  /// Calls the visitor for each item of the tree, but leaves out what hasn't changed since the last use that is known.
  /// A missing node ends it: the latest use may stand there, and a worn disk takes long over each.
  template <class Visitor>
  void visit(std::uint64_t address, unsigned levelAbove, const Visitor& visitor) {
    if (!isWhole_) return;
    // Beyond the budget the node counts as missing, which ends both walks.
    const std::string bytes = ++nodes_ <= mostNodes ? readNode(address) : std::string();
    const Common::ByteView view(bytes.data(), bytes.size());
    const auto node = view.at<BtrfsNode>(0);
    // Levels must fall on the way down, so damaged links can't lead in a circle.
    isWhole_ = node && node->level < levelAbove;
    if (!isWhole_) return;
    for (std::uint64_t i = 0; i < node->count.value(); ++i) {
      if (node->level != 0) {
        const auto child = view.at<BtrfsChild>(sizeof(BtrfsNode) + i * sizeof(BtrfsChild));
        if (!child) return;
        // A changed node is written anew together with those above it. Once a root of generation
        // 500 is known, a child of generation 480 can't hold a later one. In the chunk tree
        // lastChange_ is still 0.
        if (child->generation.value() > lastChange_) visit(child->place.value(), node->level, visitor);
        continue;
      }
      const auto item = view.at<BtrfsItem>(sizeof(BtrfsNode) + i * sizeof(BtrfsItem));
      if (!item) return;
      // Item places count from the end of the 101-byte head: place 3000 is byte 3101 of the node.
      visitor(item->key, view.part(sizeof(BtrfsNode) + std::uint64_t{item->place.value()}, item->size.value()));
    }
  }

  Fdisk::SimpleDisk& disk_;
  const std::uint64_t start_;
  std::uint64_t nodeSize_ = 0, device_ = 0, lastUse_ = 0, lastChange_ = 0;
  bool hasKnownChecksums_ = false, isWhole_ = true;
  std::size_t nodes_ = 0;
  std::vector<Piece> pieces_;
};

}  // namespace

// In seconds since 1970; 0 where the time can't be told.
std::uint64_t readBtrfsLastUse(Fdisk::SimpleDisk& disk, std::uint64_t start) {
  return BtrfsReader(disk, start).readLastUse();
}

}  // namespace resizer
