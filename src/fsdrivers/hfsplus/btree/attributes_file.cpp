#include "fsdrivers/hfsplus/btree/attributes_file.h"

#include "fsdrivers/hfsplus/hfsplus_driver.h"

namespace hfsplus {

using Common::ByteView;

namespace {

constexpr std::size_t longestName = 127, largestInlineValue = 32768;

std::span<const std::byte> unitsOf(ByteView key) {
  return key.part(sizeof(AttributeKeyStart), load<AttributeKeyStart>(key).nameLength.value() * sizeof(u16)).bytes();
}

bool belongsTo(const BTree::Found& record, std::uint32_t id) {
  return record && load<AttributeKeyStart>(record->key()).fileId.value() == id;
}

}  // namespace

AttributeFileKey AttributeFileKey::read(ByteView bytes) {
  const auto start = load<AttributeKeyStart>(bytes);
  return {start.fileId.value(), HFSPlusString::read(bytes, sizeof start, start.nameLength.value()),
          start.startBlock.value()};
}

Bytes AttributeFileKey::bytes() const {
  const auto length = static_cast<std::uint16_t>(name.units().size());
  if (length > longestName) throw FileNotSupported();
  const auto keyLength = static_cast<std::uint16_t>(sizeof(AttributeKeyStart) - sizeof(u16) + length * sizeof(u16));
  Bytes key;
  append(key, bytesOf(AttributeKeyStart{u16(keyLength), u16(0), u32(fileId), u32(startBlock), u16(length)}));
  name.appendTo(key);
  return key;
}

bool AttributesFile::isValidKey(ByteView key) const {
  const auto start = key.at<AttributeKeyStart>(0);
  return start && start->nameLength.value() <= longestName &&
         unitsOf(key).size() == start->nameLength.value() * sizeof(u16);
}

std::strong_ordering AttributesFile::compare(ByteView first, ByteView second) const {
  const auto ours = load<AttributeKeyStart>(first), theirs = load<AttributeKeyStart>(second);
  if (const auto order = ours.fileId.value() <=> theirs.fileId.value(); order != 0) return order;
  if (const auto order = compareExactly(unitsOf(first), unitsOf(second)); order != 0) return order;
  return ours.startBlock.value() <=> theirs.startBlock.value();
}

std::vector<AttributeNameAndTypePair> AttributesFile::ListAttributes(std::uint32_t id) {
  std::vector<AttributeNameAndTypePair> list;
  for (Found record = FindFrom(AttributeFileKey{id}.bytes()); belongsTo(record, id);
       record = NextPosition(record->key().bytes())) {
    const HFSPlusString name = AttributeFileKey::read(record->key()).name;
    if (list.empty() || list.back().name != name)
      list.push_back({load<AttributeRecordStart>(record->data()).type.value(), name});
  }
  return list;
}

Bytes AttributesFile::FindAttributeRecord(std::uint32_t id, const HFSPlusString& name, std::uint32_t startBlock,
                                          std::uint32_t type) {
  const Found record = Find(AttributeFileKey{id, name, startBlock}.bytes());
  if (!record && startBlock == 0) throw FileNotFound();
  if (!record || load<AttributeRecordStart>(record->data()).type.value() != type) throw FileCorrupt();
  const auto rest = record->data().part(sizeof(AttributeRecordStart)).bytes();
  return {rest.begin(), rest.end()};
}

Bytes AttributesFile::GetInlineAttributeData(std::uint32_t id, const HFSPlusString& name) {
  struct Start {
    u32 reserved, size;
  };
  const Bytes record = FindAttributeRecord(id, name, 0, AttributeRecordStart::inlineData);
  const std::size_t size = load<Start>(ByteView(record)).size.value();
  const auto value = ByteView(record).part(sizeof(Start), size).bytes();
  if (value.size() != size || size > largestInlineValue) throw FileCorrupt();
  return {value.begin(), value.end()};
}

ForkData AttributesFile::GetAttributeForkData(std::uint32_t id, const HFSPlusString& name) {
  return load<ForkData>(ByteView(FindAttributeRecord(id, name, 0, AttributeRecordStart::forkData)));
}

ExtentsDescriptorArray AttributesFile::ReadAttributeExtents(std::uint32_t id, const HFSPlusString& name) {
  const ForkData fork = GetAttributeForkData(id, name);
  const std::uint32_t volumeBlocks = driver_.GetVolumeHeader().totalBlocks.value();
  ExtentsDescriptorArray extents;
  extents.Append(fork.extents, volumeBlocks);
  while (extents.totalBlocks() < fork.totalBlocks.value()) {
    const std::uint32_t before = extents.totalBlocks();
    extents.Append(load<ExtentRecord>(ByteView(FindAttributeRecord(id, name, before, AttributeRecordStart::extents))),
                   volumeBlocks);
    if (extents.totalBlocks() == before) throw FileCorrupt();
  }
  if (extents.totalBlocks() != fork.totalBlocks.value()) throw FileCorrupt();
  return extents;
}

void AttributesFile::RemoveAttributes(std::uint32_t id, ExtentsDescriptorArray& freed) {
  for (const auto& [type, name] : ListAttributes(id)) {
    if (type == AttributeRecordStart::extents) throw FileCorrupt();  // of nothing
    if (type != AttributeRecordStart::inlineData) freed.AppendAll(ReadAttributeExtents(id, name));
  }
  const Bytes first = AttributeFileKey{id}.bytes();
  for (Found record = FindFrom(first); belongsTo(record, id); record = FindFrom(first))
    DeleteRecord(record->key().bytes());
}

}  // namespace hfsplus
