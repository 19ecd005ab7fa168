#include "resizer/refs/page_tree.h"

#include <boost/crc.hpp>

#include "fdisk/buffer.h"
#include "resizer/framework/checksums.h"

namespace resizer::Refs {

namespace {

/// A tree this deep has more rows than any disk.
constexpr unsigned deepest = 12;

/// The part of a page behind its header.
constexpr std::size_t nodePlace = 48;

struct PageHeader {
  u64 page;
  std::array<std::byte, 8> unused;
  u64 zero, objectId;
};

struct NodeHeader {
  u32 size;
  u32 rowsEnd;
  std::array<std::byte, 8> unused;
  u32 keyArray;  // a place of a row each
  u32 rowCount;
  u32 end;
};
static_assert(sizeof(NodeHeader) == 28);

struct RowHeader {
  static constexpr std::uint16_t isBranch = 2;

  u32 size;
  u16 keyPlace, keySize;
  u16 flags;
  u16 valuePlace;
  u32 valueSize;
};
static_assert(sizeof(RowHeader) == 16);

struct Row {
  Common::ByteView key, value;
  std::uint16_t flags;
};

/// What lies in [place, place + size) behind the row's header.
Common::ByteView partOf(Common::ByteView row, std::uint64_t place, std::uint64_t size) {
  const Common::ByteView part = row.part(place, size);
  if (place < sizeof(RowHeader) || part.size() != size) throw CorruptNode();
  return part;
}

/// All places count from the node's header.
std::vector<Row> readRows(Common::ByteView node) {
  const auto headerPlace = node.at<u32>(0);
  const Common::ByteView area = node.part(headerPlace->value());
  const auto header = area.at<NodeHeader>(0);
  if (!header || headerPlace->value() < 8) throw CorruptNode();
  const std::uint64_t rowsEnd = header->rowsEnd.value(), keyArray = header->keyArray.value();
  const std::uint64_t end = header->end.value(), count = header->rowCount.value();
  if (header->size.value() < sizeof *header || rowsEnd < header->size.value() || keyArray < rowsEnd || end < keyArray ||
      end > area.size() || count > (end - keyArray) / sizeof(u32)) {
    throw CorruptNode();
  }
  std::vector<Row> rows;
  for (std::uint64_t i = 0; i < count; ++i) {
    const std::uint64_t place = area.at<u32>(keyArray + i * sizeof(u32))->value();
    const auto row = area.part(0, rowsEnd).at<RowHeader>(place);
    if (!row || place < header->size.value() || row->size.value() > rowsEnd - place) throw CorruptNode();
    const Common::ByteView bytes = area.part(place, row->size.value());
    rows.push_back({partOf(bytes, row->keyPlace.value(), row->keySize.value()),
                    partOf(bytes, row->valuePlace.value(), row->valueSize.value()), row->flags.value()});
  }
  return rows;
}

}  // namespace

std::uint64_t HashBytes64(std::span<const std::byte> bytes) {
  boost::crc_optimal<64, 0xAD93D23594C93659, ~std::uint64_t{0}, ~std::uint64_t{0}, true, true> crc;
  crc.process_bytes(bytes.data(), bytes.size());
  return crc.checksum();
}

bool checkRefsPageReference(std::span<const std::byte, pageSize> page, const PageReference& reference) {
  return Common::ByteView(page).at<u64>(0)->value() == reference.page.value() &&
         reference.checksumKind.value() == PageReference::crc64 &&
         reference.checksumSize.value() == PageReference::crc64Size &&
         (!checksumsCount || HashBytes64(page) == reference.checksum.value());
}

std::vector<std::byte> TreeReader::readPage(std::uint64_t page) const {
  Fdisk::AlignedBuffer buffer(pageSize);
  volume_.ReadSectors(page * (pageSize / sectorSize_), pageSize / sectorSize_, buffer.data());
  return {buffer.data(), buffer.data() + pageSize};
}

bool TreeReader::isValid(const PageReference& reference) const {
  return reference.page.value() != 0 && reference.page.value() < pageCount_ &&
         reference.checksumKind.value() == PageReference::crc64 &&
         reference.checksumSize.value() == PageReference::crc64Size;
}

void TreeReader::Traverse(const PageReference& root, std::uint64_t objectId, const OnRow& onRow) const {
  Walk walk{objectId, onRow, {}};
  traverse(root, walk, 0);
}

bool TreeReader::traverse(const PageReference& reference, Walk& walk, unsigned depth) const {
  // A sum can be forged: pages that hold each other, or share a child, must not keep the search busy for ever.
  if (!isValid(reference) || depth == deepest || !walk.visited.insert(reference.page.value()).second) {
    throw CorruptNode();
  }
  const std::vector<std::byte> page = readPage(reference.page.value());
  const Common::ByteView view(page);
  const auto header = view.at<PageHeader>(0);
  if (!checkRefsPageReference(std::span(page).first<pageSize>(), reference) || header->zero.value() != 0 ||
      header->objectId.value() != walk.objectId) {
    throw CorruptNode();
  }
  const std::vector<Row> rows = readRows(view.part(nodePlace));
  const bool isBranch = !rows.empty() && rows.back().flags & RowHeader::isBranch;
  for (const Row& row : rows) {
    if (!isBranch) {
      if (walk.onRow(row.key, row.value)) return true;
      continue;
    }
    const auto child = row.value.at<PageReference>(0);
    if (!child || row.value.size() != sizeof *child) throw CorruptNode();
    if (traverse(*child, walk, depth + 1)) return true;
  }
  return false;
}

}  // namespace resizer::Refs
