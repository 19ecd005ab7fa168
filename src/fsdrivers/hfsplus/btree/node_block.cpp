/*
 * Reads and builds the bytes of a node, where records grow up from the descriptor and their
 * offsets grow down from the end. There is one offset more than records, and it tells where the
 * last record ends. A node from the disk has its offsets checked once, on construction, and the
 * methods that slice records rely on that. The length of a key lies within its record and is
 * checked at each use.
 */
#include "fsdrivers/hfsplus/btree/node_block.h"

namespace hfsplus {

using Common::ByteView;

NodeBlock::NodeBlock(Bytes bytes) : bytes_(std::move(bytes)) {
  const std::size_t count = GetNumRecords(), table = (count + 1) * sizeof(u16);
  if (table > bytes_.size() - sizeof(NodeDescriptor)) throw FileCorrupt();
  // The closing offset is checked too, hence i <= count. Even and rising offsets give each record
  // at least two bytes, enough for the length of a key. With 3 records in 4096 bytes the table
  // takes 8, so no offset may exceed 4088.
  for (std::size_t i = 0, least = sizeof(NodeDescriptor); i <= count; least = offsetOf(i++) + 1) {
    if (offsetOf(i) < least || offsetOf(i) % 2 != 0 || offsetOf(i) > bytes_.size() - table) throw FileCorrupt();
  }
}

NodeBlock::NodeBlock(std::size_t size, NodeDescriptor descriptor, std::span<const Record> records) : bytes_(size) {
  descriptor.recordCount = static_cast<std::uint16_t>(records.size());
  std::ranges::copy(bytesOf(descriptor), bytes_.begin());
  std::size_t offset = sizeof descriptor, entry = size;
  const auto noteOffset = [&] {
    entry -= sizeof(u16);
    std::ranges::copy(bytesOf(u16(static_cast<std::uint16_t>(offset))), &bytes_[entry]);
  };
  for (const Record record : records) {
    noteOffset();
    // The cost includes the next offset, so the closing one still has room after the last record.
    // In 512 bytes the first offset goes to 510; a record of 20 bytes then ends at 34, which is
    // noted at 508.
    if (offset + costOf(record) > entry) throw FileCorrupt();
    std::memcpy(&bytes_[offset], record.data(), record.size());
    offset += record.size();
  }
  noteOffset();
}

std::size_t NodeBlock::offsetOf(std::size_t index) const {
  return load<u16>(ByteView(bytes_), bytes_.size() - (index + 1) * sizeof(u16)).value();
}

// A record reaches to the start of the next one, so it includes any filling.
NodeBlock::Record NodeBlock::GetRecord(std::size_t index) const {
  if (index >= GetNumRecords()) throw FileCorrupt();
  return Record(bytes_).first(offsetOf(index + 1)).subspan(offsetOf(index));
}

std::vector<NodeBlock::Record> NodeBlock::records() const {
  std::vector<Record> all(GetNumRecords());
  for (std::size_t i = 0; i < all.size(); ++i) all[i] = GetRecord(i);
  return all;
}

ByteView NodeBlock::keyOf(Record record) {
  const std::size_t size = sizeof(u16) + load<u16>(ByteView(record)).value();
  if (size > record.size()) throw FileCorrupt();
  return ByteView(record.first(size));
}

// Skips the filling behind an odd key: one of 7 bytes, its length field included, has its data at
// 8.
ByteView NodeBlock::GetRecordData(Record record) { return ByteView(record).part((keyOf(record).size() + 1) / 2 * 2); }

// The length in the key does not count the filling, so GetRecordData must round in the same way.
// Filling up the data keeps the next record's offset even.
Bytes NodeBlock::BuildRecord(std::span<const std::byte> key, std::span<const std::byte> data) {
  Bytes record;
  for (const auto part : {key, data}) {
    append(record, part);
    record.resize((record.size() + 1) / 2 * 2);
  }
  return record;
}

// A link without a value stays as it is, while 0 is written.
void NodeBlock::setLinks(std::optional<std::uint32_t> backward, std::optional<std::uint32_t> forward) {
  NodeDescriptor descriptor = GetDescriptor();
  if (backward) descriptor.backwardLink = *backward;
  if (forward) descriptor.forwardLink = *forward;
  std::ranges::copy(bytesOf(descriptor), bytes_.begin());
}

// GetRecord gives a view for reading only, so the same stretch is taken from the node's own bytes.
// Its size is fixed.
std::span<std::byte> NodeBlock::changeRecord(std::size_t index) {
  const Record record = GetRecord(index);
  return std::span(bytes_).subspan(static_cast<std::size_t>(record.data() - bytes_.data()), record.size());
}

}  // namespace hfsplus
