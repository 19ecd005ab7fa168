/*
 * Keeps the extents of a fork that its catalog record has no room for, as B-tree records under
 * file, fork and first block. Reading starts from the extents the caller has and asks for the
 * record that begins where they end, until the fork has its blocks. Storing takes the whole list
 * and writes just the records from the last common one on.
 */
#include "fsdrivers/hfsplus/extents_overflow_file.h"

#include "fsdrivers/hfsplus/hfsplus_driver.h"

namespace hfsplus {

namespace {

ExtentKey ExtentsOverflowFileKey(std::uint32_t id, ForkType type, std::uint32_t startBlock) {
  // The stored length doesn't count its own two bytes: 10 for a key of 12.
  return {u16(sizeof(ExtentKey) - sizeof(u16)), type, 0, u32(id), u32(startBlock)};
}

}  // namespace

// Compares numbers, not bytes, so the records of a fork lie together in the order of their blocks.
// RemoveForkExtents relies on that.
std::strong_ordering ExtentsOverflowFile::compare(Common::ByteView first, Common::ByteView second) const {
  const auto orderOf = [](Common::ByteView bytes) {
    const auto key = load<ExtentKey>(bytes);
    return std::tuple(key.fileId.value(), key.fork, key.startBlock.value());
  };
  return orderOf(first) <=> orderOf(second);
}

void ExtentsOverflowFile::ReadForkExtents(std::uint32_t id, ForkType type, std::uint32_t blocks,
                                          ExtentsDescriptorArray& extents) {
  while (extents.totalBlocks() < blocks) {
    const std::uint32_t before = extents.totalBlocks();
    const Found record = Find(bytesOf(ExtentsOverflowFileKey(id, type, before)));
    // Another record may follow only where the ones before it are full.
    if (!record || extents.areas().size() % extents.inRecord != 0) throw FileCorrupt();
    extents.Append(load<ExtentRecord>(record->data()), driver_.header().totalBlocks.value());
    // A record without blocks would be looked up again and again.
    if (extents.totalBlocks() == before) throw FileCorrupt();
  }
}

bool ExtentsOverflowFile::makeRoomFor(const ExtentsDescriptorArray& added) {
  return makeRoom(added.recordCount() * (sizeof(ExtentKey) + sizeof(ExtentRecord)));
}

void ExtentsOverflowFile::StoreOverflowExtents(std::uint32_t id, ForkType type, const ExtentsDescriptorArray& extents,
                                               std::size_t oldRecords) {
  const std::size_t count = extents.recordCount(), common = std::min(count, oldRecords);
  if (count < oldRecords) RemoveForkExtents(id, type, extents.totalBlocks());
  // Record 0 is in the catalog. The last common record may have gained or lost extents and is
  // replaced: from 3 records to 5, record 2 is replaced, 3 and 4 are inserted.
  for (std::size_t record = std::max<std::size_t>(common, 2) - 1; record < count; ++record) {
    const ExtentKey key = ExtentsOverflowFileKey(id, type, extents.BlocksBeforeRecord(record));
    const ExtentRecord data = extents.GetRecord(record);
    record < common ? ReplaceRecord(bytesOf(key), bytesOf(data)) : InsertRecord(bytesOf(key), bytesOf(data));
  }
}

void ExtentsOverflowFile::RemoveForkExtents(std::uint32_t id, ForkType type, std::uint32_t from) {
  // Searches anew each time, as the record found is gone after the deletion.
  while (const Found record = FindFrom(bytesOf(ExtentsOverflowFileKey(id, type, from)))) {
    const auto key = load<ExtentKey>(record->key());
    if (key.fileId.value() != id || key.fork != type) return;
    DeleteRecord(bytesOf(key));
  }
}

}  // namespace hfsplus
