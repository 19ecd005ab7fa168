/*
 * Gives bounds-checked access to the rows of a node, whether it fills a page or a row's value. The
 * constructor checks the layout once, and each access then checks the one row it returns. Rows are
 * views into the caller's bytes, so those have to outlive them.
 */
#include "resizer/refs/node.h"

#include "resizer/errors.h"

namespace resizer::Refs {

namespace {

Common::ByteView fromHeaderOn(Common::ByteView bytes) {
  const auto place = bytes.at<u32>(0);
  if (!place || place->value() < 8 || bytes.part(place->value()).size() < sizeof(NodeHeader)) throw CorruptNode();
  return bytes.part(place->value());
}

/// What lies in [place, place + size) behind the row's header.
Common::ByteView partOf(Common::ByteView row, std::uint64_t place, std::uint64_t size) {
  // The fields come from 16 and 32 bits, so the 64-bit sum can't wrap.
  if (place < sizeof(RowHeader) || place + size > row.size()) throw CorruptNode();
  return row.part(place, size);
}

}  // namespace

PageReference Row::child() const {
  if (value.size() != sizeof(PageReference)) throw CorruptNode();
  return *value.at<PageReference>(0);
}

Node::Node(Common::ByteView bytes) : area_(fromHeaderOn(bytes)), header_(*area_.at<NodeHeader>(0)) {
  const std::uint64_t start = header_.rowsStart.value(), rowsEnd = header_.rowsEnd.value();
  const std::uint64_t keyArray = header_.keyArray.value(), end = header_.end.value();
  // Header, rows and key array must follow in this order within the area. With keyArray 200 and
  // end 240 there is room for 40 / 4 = 10 rows.
  if (start < sizeof header_ || rowsEnd < start || keyArray < rowsEnd || end < keyArray || end > area_.size() ||
      size() > (end - keyArray) / sizeof(u32)) {
    throw CorruptNode();
  }
}

Row Node::operator[](std::size_t index) const {
  if (index >= size()) throw CorruptNode();
  const std::uint64_t place = area_.at<u32>(header_.keyArray.value() + index * sizeof(u32))->value();
  // Cut at rowsEnd, so that no row reaches into the key array.
  const Common::ByteView rest = area_.part(0, header_.rowsEnd.value()).part(place);
  const auto row = rest.at<RowHeader>(0);
  if (!row || place < header_.rowsStart.value() || row->size.value() > rest.size()) throw CorruptNode();
  const Common::ByteView bytes = rest.part(0, row->size.value());
  return {partOf(bytes, row->keyPlace.value(), row->keySize.value()),
          partOf(bytes, row->valuePlace.value(), row->valueSize.value()), row->flags.value()};
}

}  // namespace resizer::Refs
