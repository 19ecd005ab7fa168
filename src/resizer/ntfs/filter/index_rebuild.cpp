#include "resizer/ntfs/filter/index_rebuild.h"

#include <map>

#include "fdisk/buffer.h"
#include "resizer/ntfs/filter/tree_builder.h"
#include "resizer/ntfs/ntfs_processor.h"

namespace resizer {

using namespace Ntfs;

namespace {

struct IndexKind {
  std::u16string_view name;
  /// The file that an entry stands for. Nothing when the entry is too short to say.
  std::optional<u64> (*referenceOf)(Common::ByteView entry);
};

std::optional<u64> fileOfName(Common::ByteView entry) { return entry.at<u64>(0); }

std::optional<u64> fileOfObjectId(Common::ByteView entry) {
  const std::size_t place = entry.at<u16>(0)->value(), size = entry.at<u16>(sizeof(u16))->value();
  const std::size_t keyEnd = sizeof(EntryHeader) + entry.at<EntryHeader>(0)->keySize.value();
  return place < keyEnd || place + size > entry.size() ? std::nullopt : entry.part(place, size).at<u64>(0);
}

std::optional<u64> fileOfReparsePoint(Common::ByteView entry) {
  return entry.part(sizeof(EntryHeader), entry.at<EntryHeader>(0)->keySize.value()).at<u64>(sizeof(u32));
}

std::span<const IndexKind> indexesOf(std::uint64_t file, const std::vector<std::uint64_t>& extendIndexes) {
  static constexpr IndexKind kinds[] = {
      {directoryIndex, fileOfName}, {u"$O", fileOfObjectId}, {u"$R", fileOfReparsePoint}};
  return std::span(kinds).first(std::ranges::count(extendIndexes, file) ? std::size(kinds) : 1);
}

}  // namespace

/// Keeps the tree, with only those entries that stay.
class NTFSProcessor::DeleteFromIndexTraverser : public Ntfs::IndexTraverser {
 public:
  using ReferenceOf = decltype(IndexKind::referenceOf);

  DeleteFromIndexTraverser(ReferenceOf referenceOf, const Bitmap& filter)
      : referenceOf_(referenceOf), filter_(filter) {}

  void OnEntry(std::uint64_t vcn, const IndexEntry& entry) override {
    Item& item = nodes_[vcn].emplace_back(Item{{}, entry.child});
    if (entry.isLast()) return;
    const std::optional<u64> reference = referenceOf_(entry.bytes);
    if (!reference) throw CorruptIndex();
    if (filter_.test(FileReference(reference->value()).record)) {
      append(item.entry, entry.bytes.bytes());
    } else {
      isChanged_ = true;
    }
  }

  bool isChanged() const { return isChanged_; }

  /// In the order of their keys. A node is given up when the walk enters it, so that none is entered twice.
  std::vector<Bytes> takeEntries() {
    std::vector<Bytes> entries;
    std::vector<Item> due;
    enter(noBlock, due);
    while (!due.empty()) {
      if (const std::uint64_t child = std::exchange(due.back().child, noBlock); child != noBlock) {
        enter(child, due);
        continue;
      }
      if (!due.back().entry.empty()) entries.push_back(std::move(due.back().entry));
      due.pop_back();
    }
    if (!nodes_.empty()) throw CorruptIndex();
    return entries;
  }

 private:
  struct Item {
    Bytes entry;  // empty: removed, or the node's end
    std::uint64_t child;
  };

  void enter(std::uint64_t vcn, std::vector<Item>& due) {
    auto node = nodes_.extract(vcn);
    if (!node) throw CorruptIndex();
    std::move(node.mapped().rbegin(), node.mapped().rend(), std::back_inserter(due));
  }

  const ReferenceOf referenceOf_;
  const Bitmap& filter_;
  std::map<std::uint64_t, std::vector<Item>> nodes_;
  bool isChanged_ = false;
};

bool Ntfs::PruneIndexRoot(Bytes& root, const MasterFileTable& table, const Bitmap& filter) {
  const RootNode old = CheckIndexRoot(Common::ByteView(root), table.geometry());
  if (hasChildren(old.entries)) return false;
  NodeBuilder node;
  bool isChanged = false;
  for (const IndexEntry& entry : old.entries) {
    if (entry.isLast()) {
      node.end(noBlock);
    } else if (filter.test(NamedEntry(entry, table).file.record)) {
      node.add(entry.bytes.bytes(), noBlock);
    } else {
      isChanged = true;
    }
  }
  if (isChanged) root = node.asRoot(old.header);
  return isChanged;
}

static void writeBlocks(TableWriter& writer, AttributeListReader& file, std::u16string_view name,
                        std::uint32_t blockSize, ByteSpan blocks) {
  const IndexBlocks old(file, name, blockSize);
  Bitmap inUse(old.inUse().size());
  if (blocks.size() / blockSize > inUse.size()) throw internalError("index buffers exceed index allocation size");
  inUse.SetRange(0, blocks.size() / blockSize, true);
  Fdisk::AlignedBuffer buffer(blocks.size());
  overwrite(buffer.bytes(), 0, blocks);
  writer.WriteRunlistSectors(old.runs(), 0, file.table().geometry().sectorsFor(blocks.size()), buffer.data());
  writer.WriteBitmapAttribute(inUse, std::byte{0}, file, AttributeType::Bitmap, name, fail<CorruptIndex>);
}

static void RebuildIndex(TableWriter& writer, AttributeListReader& file, const IndexKind& kind, const Bitmap& filter) {
  const Attribute* root = file.FindAttr(AttributeType::IndexRoot, 0, kind.name);
  if (!root) return;
  const RootNode old = CheckIndexRoot(*root, file.table().geometry());
  const RecordHeader& holder = file.holder().header();
  const std::size_t room = holder.allocatedSize.value() - holder.usedSize.value() + root->valueSize;
  NTFSProcessor::DeleteFromIndexTraverser traverser(kind.referenceOf, filter);
  TraverseIndex(file, kind.name, traverser);
  if (!traverser.isChanged()) return;

  IndexTree tree = buildIndexTree(traverser.takeEntries(), old.header, room);
  if (hasChildren(old.entries) || !tree.blocks.empty()) {
    writeBlocks(writer, file, kind.name, old.header.blockSize.value(), tree.blocks);
  }
  root = file.FindAttr(AttributeType::IndexRoot, 0, kind.name);
  writer.changeValue(file, *root, std::move(tree.root));
}

void Ntfs::RebuildIndexes(TableWriter& writer, Bitmap files, const std::vector<std::uint64_t>& extendIndexes,
                          const Bitmap& filter) {
  for (const std::uint64_t file : extendIndexes) files.SetRange(file, file + 1, true);
  for (std::uint64_t file = 0; (file = files.FindNthSet(file, 0, files.size())) != Bitmap::notFound; ++file) {
    for (const IndexKind& kind : indexesOf(file, extendIndexes)) {
      OpenFile open(writer.table(), file);
      RebuildIndex(writer, open.reader, kind, filter);
    }
  }
}

static std::uint64_t AccumulateIndexEstimate(AttributeListReader& file, std::u16string_view name) {
  constexpr std::uint64_t largestCluster = 128;
  const Geometry& geometry = file.table().geometry();
  const std::uint64_t recordSectors = geometry.sectorsFor(geometry.recordSize);
  const Attribute* root = file.FindAttr(AttributeType::IndexRoot, 0, name);
  if (!root) return 0;
  if (!hasChildren(CheckIndexRoot(*root, geometry).entries)) return name == directoryIndex ? 0 : recordSectors;
  const Attribute* blocks = file.FindAttr(AttributeType::IndexAllocation, 0, name);
  if (!blocks) throw CorruptIndex();
  const std::uint64_t sectors = recordSectors + geometry.sectorsFor(blocks->valueSize);
  const Attribute* bitmap = file.FindAttr(AttributeType::Bitmap, 0, name);
  if (!bitmap) throw CorruptIndex();
  if (bitmap->isResident) return sectors + recordSectors;
  return sectors + roundUp(geometry.sectorsFor(bitmap->extent().allocatedSize.value()), largestCluster);
}

std::uint64_t Ntfs::AccumulateIndexEstimates(AttributeListReader& file,
                                             const std::vector<std::uint64_t>& extendIndexes) {
  std::uint64_t sectors = 0;
  for (const IndexKind& kind : indexesOf(file.base().RecordNumber(), extendIndexes)) {
    sectors += AccumulateIndexEstimate(file, kind.name);
  }
  return sectors;
}

}  // namespace resizer
