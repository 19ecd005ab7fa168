#include "resizer/ntfs/index_node.h"

#include "resizer/errors.h"
#include "resizer/ntfs/update_sequence.h"

namespace resizer::Ntfs {

IndexNodeView ParseIndexNode(Common::ByteView node) {
  const auto header = node.at<NodeHeader>(0);
  if (!header || header->size.value() != node.size() || header->usedSize.value() > node.size() ||
      header->firstEntry.value() < sizeof *header) {
    throw CorruptIndex();
  }
  const bool hasChildren = header->flags.value() & NodeHeader::hasChildren;
  const std::size_t childSize = hasChildren ? sizeof(u64) : 0;
  IndexNodeView view;
  Common::ByteView rest = node.part(0, header->usedSize.value()).part(header->firstEntry.value());
  for (;;) {
    const auto entry = rest.at<EntryHeader>(0);
    if (!entry) throw CorruptIndex();
    const std::size_t size = entry->size.value();
    const bool hasChild = entry->flags.value() & EntryHeader::hasChild;
    if (hasChild != hasChildren || size > rest.size() || sizeof *entry + entry->keySize.value() + childSize > size) {
      throw CorruptIndex();
    }
    if (hasChild) view.children.push_back(rest.at<u64>(size - childSize)->value());
    if (entry->flags.value() & EntryHeader::isLast) {
      if (size != rest.size()) throw CorruptIndex();
      return view;
    }
    view.entries.push_back(rest.part(0, size - childSize));
    rest = rest.part(size);
  }
}

Common::ByteView UnpackIndexBlock(std::span<std::byte> block, std::uint64_t vcn) {
  const Common::ByteView view(block);
  const auto header = view.at<IndexBlock>(0);
  if (!header || std::string_view(header->magic.data(), 4) != "INDX" || header->vcn.value() != vcn ||
      !UnpatchRecord(block, sizeof *header + sizeof(NodeHeader))) {
    throw CorruptIndex();
  }
  return view.part(sizeof *header);
}

}  // namespace resizer::Ntfs
