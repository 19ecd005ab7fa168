/*
 * Keeps security descriptors in a stream, and finds them by id or by hash through two indexes
 * whose data are copies of the headers in the stream. GetSecurityId() hashes a descriptor,
 * compares it with the stored ones of that hash, and calls add() only when none is equal. For the
 * first new descriptor, add() goes through the index by id to learn the next id and the end of the
 * stream's entries. It writes the stream before the indexes.
 */
#include "fsdrivers/ntfs/indexes/secure_file.h"

#include <bit>

#include "fsdrivers/ntfs/ntfs_driver.h"

namespace ntfs {

namespace {

using disk::SecurityHeader;

struct HashKey {
  u32 hash, id;
};

constexpr IndexKind idIndex{u"$SII", AttributeType::None, disk::Collation::Number, sizeof(u32)};
constexpr IndexKind hashIndex{u"$SDH", AttributeType::None, disk::Collation::SecurityHash, sizeof(HashKey)};

/// The stream is made of such blocks, each followed by its copy.
constexpr std::uint64_t block = 256 << 10;
constexpr std::uint64_t entryAlignment = 16;
constexpr std::uint32_t firstId = 256;

// Rotates the sum by 3 bits before it adds each 32-bit word: the words 1 and 2 give 8 + 2 = 10. Up
// to 3 bytes behind the last whole word don't count.
std::uint32_t hashOf(ByteSpan descriptor) {
  std::uint32_t hash = 0;
  for (std::size_t place = 0; place + sizeof(u32) <= descriptor.size(); place += sizeof(u32)) {
    hash = std::rotl(hash, 3) + load<u32>(descriptor, place).value();
  }
  return hash;
}

}  // namespace

SecureFile::SecureFile(NTFSDriver& driver)
    : record_(driver.records().Get(disk::SecurityFile)),
      stream_(record_->GetAttribute(AttributeType::Data, u"$SDS")),
      byId_(record_, idIndex),
      byHash_(record_, hashIndex) {}

Bytes SecureFile::read(const SecurityHeader& header) {
  const std::size_t size = header.size.value();
  // The first test keeps the subtraction from wrapping around. Together they limit what a damaged
  // size can allocate.
  if (size < sizeof header || size - sizeof header > largestDescriptor) throw FileCorrupt();
  Bytes entry(size);
  stream_->ReadExactly(header.place.value(), entry);
  if (!std::ranges::equal(partOf(entry, 0, sizeof header), bytesOf(header))) throw FileCorrupt();
  return joined({ByteSpan(entry).subspan(sizeof header)});
}

Bytes SecureFile::ReadDescriptor(std::uint32_t id) {
  const std::optional<IndexEntry> entry = byId_.Find(bytesOf(u32(id)));
  if (!entry) throw FileNotFound();
  return read(load<SecurityHeader>(entry->data()));
}

IndexIterator SecureFile::FindFirstSdhEntry(std::uint32_t hash) {
  IndexIterator first(byHash_);
  // Ids given out here start at 256, so a key with id 0 sorts before those of the same hash.
  first.Find(bytesOf(HashKey{u32(hash), u32(0)}));
  return first;
}

std::optional<std::uint32_t> SecureFile::findEqual(ByteSpan descriptor, std::uint32_t hash) {
  IndexIterator candidate = FindFirstSdhEntry(hash);
  while (candidate.MoveNext() && load<HashKey>(candidate.entry().key()).hash.value() == hash) {
    const auto header = load<SecurityHeader>(candidate.entry().data());
    // Different descriptors can share a hash, so the bytes decide. The size is compared first,
    // which spares reading those that can't be equal.
    if (header.size.value() == sizeof header + descriptor.size() && std::ranges::equal(read(header), descriptor)) {
      return header.id.value();
    }
  }
  return std::nullopt;
}

/// By id and by place. The stream's size doesn't tell: other systems keep room behind the last descriptor.
void SecureFile::FindLastSiiEntry() {
  // With no entries at all, the next id becomes 256.
  std::uint32_t lastId = firstId - 1;
  for (IndexIterator each(byId_); each.MoveNext();) {
    const auto header = load<SecurityHeader>(each.entry().data());
    const std::uint64_t place = header.place.value(), size = header.size.value();
    // An entry must lie whole in the first block of a pair, since the second one holds the copies.
    if (place > stream_->GetSize() || place % (2 * block) + size > block) throw FileCorrupt();
    lastId = std::max(lastId, load<u32>(each.entry().key()).value());
    end_ = std::max(end_, place + size);
  }
  nextId_ = lastId + 1;
  // The id 0xFFFFFFFF is taken. As 0 also means that nothing has been looked up yet, each later
  // add() comes here and fails again.
  if (nextId_ == 0) throw FileDiskFull();
}

std::uint32_t SecureFile::add(ByteSpan descriptor, std::uint32_t hash) {
  if (nextId_ == 0) FindLastSiiEntry();
  const std::size_t size = sizeof(SecurityHeader) + descriptor.size();
  std::uint64_t place = roundUp(end_, entryAlignment), gapEnd = place;
  // An entry of 300 bytes at 0x3FF00 would pass 0x40000, where the copy begins. It goes to 0x80000
  // instead, and the gap is written up to 0x40000.
  if (place % (2 * block) + size + sizeof(SecurityHeader) > block) {  // an empty header ends each block
    place = roundUp(place, 2 * block);
    gapEnd = place - block;
  }
  const SecurityHeader header{u32(hash), u32(nextId_), u64(place), u32(static_cast<std::uint32_t>(size))};
  const Bytes entry = joined({bytesOf(header), descriptor}), gap(gapEnd - end_);
  record_->Change([&] {
    stream_->SetSizeExactly(std::max(stream_->GetSize(), place + block + size));
    for (const std::uint64_t copy : {std::uint64_t{0}, block}) {
      stream_->WriteExactly(end_ + copy, gap);
      stream_->WriteExactly(place + copy, entry);
    }
  });

  // If an insertion fails, end_ and nextId_ stay as they are, and the next descriptor takes the
  // same place and id. That is why the entry by id has to go again when the one by hash can't be
  // made.
  byId_.Insert({bytesOf(header.id), bytesOf(header)});
  try {
    byHash_.Insert({bytesOf(HashKey{header.hash, header.id}), bytesOf(header)});
  } catch (const Common::Error&) {
    byId_.Erase({joined({bytesOf(header.id)})});
    throw;
  }
  end_ = place + size;
  return nextId_++;
}

std::uint32_t SecureFile::GetSecurityId(ByteSpan descriptor) {
  if (descriptor.empty()) return 0;
  if (descriptor.size() > largestDescriptor) throw FileCorrupt();
  const std::uint32_t hash = hashOf(descriptor);
  const std::optional<std::uint32_t> known = findEqual(descriptor, hash);
  return known ? *known : add(descriptor, hash);
}

}  // namespace ntfs
