/*
 * Keeps the extents of a fork that go beyond its first record, which StoreOverflowExtents leaves
 * out. Each record is found by the number of blocks that come before it in the fork, so reading
 * goes from one record to the next by adding up blocks. Storing touches only the records from the
 * changed end on, since those before it keep their keys.
 */
#include "fsdrivers/hfsplus/btree/extents_overflow_file.h"

#include "fsdrivers/hfsplus/hfsplus_driver.h"

namespace hfsplus {

namespace {

// The length does not count its own field.
ExtentsOverflowFileKey keyOf(std::uint32_t id, ForkType type, std::uint32_t startBlock) {
  return {u16(sizeof(ExtentsOverflowFileKey) - sizeof(u16)), type, 0, u32(id), u32(startBlock)};
}

}  // namespace

// The key holds the fork before the id, so comparing its bytes would sort wrongly. With the id
// first, then the fork and the start block, a fork's records stand side by side in the order of
// its blocks.
std::strong_ordering ExtentsOverflowFile::compare(Common::ByteView first, Common::ByteView second) const {
  const auto orderOf = [](Common::ByteView bytes) {
    const auto key = load<ExtentsOverflowFileKey>(bytes);
    return std::tuple(key.fileId.value(), key.fork, key.startBlock.value());
  };
  return orderOf(first) <=> orderOf(second);
}

void ExtentsOverflowFile::ReadForkExtents(std::uint32_t id, ForkType type, std::uint32_t blocks,
                                          ExtentsDescriptorArray& extents) {
  while (extents.totalBlocks() < blocks) {
    const std::uint32_t before = extents.totalBlocks();
    const Found record = Find(bytesOf(keyOf(id, type, before)));
    // After eight extents with 100 blocks in all, the next record must have start block 100. None
    // may follow a record that is not full.
    if (!record || extents.areas().size() % extents.inRecord != 0) throw FileCorrupt();
    extents.Append(load<ExtentRecord>(record->data()), driver_.GetVolumeHeader().totalBlocks.value());
    // A record without blocks would lead to the same key again, and the loop would not end.
    if (extents.totalBlocks() == before) throw FileCorrupt();
  }
}

bool ExtentsOverflowFile::makeRoomFor(const ExtentsDescriptorArray& added) {
  return makeRoom(added.recordCount() * (sizeof(ExtentsOverflowFileKey) + sizeof(ExtentRecord)));
}

void ExtentsOverflowFile::StoreOverflowExtents(std::uint32_t id, ForkType type, const ExtentsDescriptorArray& extents,
                                               std::size_t oldRecords) {
  const std::size_t count = extents.recordCount(), common = std::min(count, oldRecords);
  // The surplus records start at the new total or after it. The last one that stays may have been
  // cut short, and the loop replaces it.
  if (count < oldRecords) RemoveForkExtents(id, type, extents.totalBlocks());
  // Begins with the last record that old and new have in common, as its free places may have been
  // filled, but not with record 0. From 2 records to 4, record 1 is replaced and 2 and 3 are
  // inserted; from 1 to 2, record 1 is inserted.
  for (std::size_t record = std::max<std::size_t>(common, 2) - 1; record < count; ++record) {
    const std::uint32_t startBlock = extents.BlocksBeforeRecord(record);
    const ExtentRecord data = extents.GetRecord(record);
    record < common ? ReplaceRecord(bytesOf(keyOf(id, type, startBlock)), bytesOf(data))
                    : InsertExtentRecord(id, type, startBlock, data);
  }
}

void ExtentsOverflowFile::InsertExtentRecord(std::uint32_t id, ForkType type, std::uint32_t startBlock,
                                             const ExtentRecord& extents) {
  if (id == NodeId::extentsFile) throw FileNotSupported();  // its own all stand in the volume header
  InsertRecord(bytesOf(keyOf(id, type, startBlock)), bytesOf(extents));
}

// The search may end at a record of another fork or file, which counts as none.
BTree::Found ExtentsOverflowFile::FindFirstExtentRecord(std::uint32_t id, ForkType type, std::uint32_t from) {
  const Found record = FindFrom(bytesOf(keyOf(id, type, from)));
  if (!record) return record;
  const auto key = load<ExtentsOverflowFileKey>(record->key());
  return key.fileId.value() == id && key.fork == type ? record : std::nullopt;
}

// Searches anew after each deletion, so no place in the tree has to outlast a change.
void ExtentsOverflowFile::RemoveForkExtents(std::uint32_t id, ForkType type, std::uint32_t from) {
  while (const Found record = FindFirstExtentRecord(id, type, from)) DeleteRecord(record->key().bytes());
}

}  // namespace hfsplus
