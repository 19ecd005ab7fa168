/*
 * Reads and changes the chain of variable-length records that fills the blocks of an ext
 * directory. A position is a byte offset into the directory: divided by the block size it gives
 * the block, and the remainder is the place inside it. Inode numbers count from 1 on disk and from
 * 0 in memory. Lookups try a hinted block, then the hash index, then a scan helped by summaries
 * kept on the inode. Adding takes two steps: MakeRoom finds a position, and AddEntry must get it
 * before the directory changes again.
 */
#include "fsdrivers/ext/directory_entries.h"

#include "fsdrivers/ext/ext_driver.h"

namespace extfs {

using Common::ByteView;
using Ext::DirectoryEntry;

namespace {

/// Fills the place with an entry.
void writeEntry(const ExtfsDriver& driver, std::span<std::byte> place, std::string_view name, std::uint32_t inode,
                std::uint32_t kind) {
  // The record claims the whole place, not just what the name needs, so that the chain of records
  // still ends exactly at the block's end.
  DirectoryEntry record{};
  record.inode = inode + 1;
  record.setLength(static_cast<std::uint32_t>(place.size()));
  record.nameLength = static_cast<std::uint8_t>(name.size());
  if (driver.superblock().has(Ext::FileTypes)) record.type = namesOfKind(kind).entryType;
  std::ranges::fill(place.first(DirectoryEntry::sizeFor(name.size())), std::byte{0});
  std::memcpy(place.data(), &record, sizeof record);
  std::memcpy(place.data() + sizeof record, name.data(), name.size());
}

std::uint32_t usedSizeOf(const DirectoryEntry& record) {
  return record.inode.value() == 0 ? 0 : DirectoryEntry::sizeFor(record.nameLength);
}

}  // namespace

DirectoryEntries::DirectoryEntries(ExtfsDriver& driver, InodePtr inode) : driver_(driver), inode_(std::move(inode)) {
  const std::uint64_t size = inode_->ReadSizeField();
  if (!inode_->IsDirectory() || size == 0 || size % blockSize() || blockCount() >= driver.layout().blockCount) {
    throw FileCorrupt();
  }
  // Three blocks of a forged map make a directory of a hundred million entries.
  constexpr std::uint32_t harmlessBlocks = 256;
  if (blockCount() > harmlessBlocks) inode_->CheckBlocksAreDistinct();
}

std::uint32_t DirectoryEntries::blockSize() const { return driver_.layout().blockSize; }

std::uint32_t DirectoryEntries::blockCount() const {
  return static_cast<std::uint32_t>(inode_->ReadSizeField() / blockSize());
}

BlockRef DirectoryEntries::GetDirBlock(std::uint64_t logical) const {
  const std::optional<std::uint64_t> block = logical < blockCount() ? inode_->MapBlock(logical).block : std::nullopt;
  if (!block) throw FileCorrupt();
  return driver_.GetBlock(*block);
}

// ---- Reading

DirectoryEntry DirectoryEntries::RecordAt(ByteView block, std::uint32_t place) const {
  const std::optional<DirectoryEntry> record = DirectoryEntry::in(block, place);
  // The stored number is one above the index, so a value equal to inodeCount is the last inode.
  // Zero passes too: it marks an unused record.
  if (!record || record->inode.value() > driver_.layout().inodeCount) throw FileCorrupt();
  return *record;
}

/// Nothing for an entry that is unused, or whose file the image doesn't hold.
std::optional<Entry> DirectoryEntries::EntryAt(ByteView block, std::uint64_t position) const {
  const auto place = static_cast<std::uint32_t>(position % blockSize());
  const DirectoryEntry record = RecordAt(block, place);
  if (record.inode.value() == 0) return std::nullopt;
  Entry entry{position, record.inode.value() - 1,
              driver_.superblock().has(Ext::FileTypes) ? kindOfEntryType(record.type) : unknownKind,
              std::string(record.name(block, place))};
  if (!DirectoryEntry::isValidName(entry.name)) throw FileCorrupt();
  const bool isExcluded = driver_.IsInodeExcluded(entry.inode);
  // Without the feature some kernels leave in the type of "." and ".." whatever the block held before.
  const bool isNoFolder = driver_.superblock().has(Ext::FileTypes) && record.type != DirectoryEntry::unknown &&
                          record.type != DirectoryEntry::folder;
  if (isDotName(entry.name) && (isExcluded || (entry.name == "." && entry.inode != inode_->index()) || isNoFolder)) {
    throw FileCorrupt();
  }
  if (isExcluded) return std::nullopt;
  return entry;
}

// The position must be the start of a record. Lengths of 12, 12 and 4072 carry it to 4096, where
// the remainder is 0 and the next block is fetched.
std::optional<Entry> DirectoryEntries::FirstFrom(std::uint64_t position) const {
  while (position < inode_->ReadSizeField()) {
    const BlockRef block = GetDirBlock(position / blockSize());
    do {
      std::optional<Entry> entry = EntryAt(block.view(), position);
      if (entry && !isDotName(entry->name)) return entry;
      position += RecordAt(block.view(), position % blockSize()).length();
    } while (position % blockSize() != 0);
  }
  return std::nullopt;
}

// The length is read from the block again, so this also works for an entry cleared meanwhile, as
// in MakeRoom: Clear leaves the length standing.
std::optional<Entry> DirectoryEntries::After(const Entry& entry) const {
  const BlockRef block = GetDirBlock(entry.position / blockSize());
  return FirstFrom(entry.position + RecordAt(block.view(), entry.position % blockSize()).length());
}

// ---- Searching

std::optional<Entry> DirectoryEntries::FindInBlock(std::string_view name, std::uint64_t logical) const {
  const BlockRef block = GetDirBlock(logical);
  const ByteView bytes = block.view();
  for (std::uint32_t place = 0; place < bytes.size();) {
    const DirectoryEntry record = RecordAt(bytes, place);
    // A cleared record still carries its old name, so a match that yields no entry doesn't end the
    // search.
    if (record.name(bytes, place) == name) {
      if (std::optional<Entry> entry = EntryAt(bytes, logical * bytes.size() + place)) return entry;
    }
    place += record.length();
  }
  return std::nullopt;
}

BlockSummary DirectoryEntries::Summarise(std::uint64_t logical) const {
  const BlockRef block = GetDirBlock(logical);
  const ByteView bytes = block.view();
  BlockSummary summary;
  for (std::uint32_t place = 0; place < bytes.size();) {
    const DirectoryEntry record = RecordAt(bytes, place);
    if (record.inode.value() != 0) summary.add(BlockSummary::hashOf(record.name(bytes, place)));
    summary.lastPlace = place;
    summary.spare = record.length() - usedSizeOf(record);
    place += record.length();
  }
  return summary;
}

// Skips blocks whose summary rules out the hash, and notes the first block whose last record can
// spare what the name needs. The scan stops at a hit, so room may be missing although a later
// block has some.
DirectoryEntries::Search DirectoryEntries::FindEntry(std::string_view name) const {
  constexpr std::uint32_t mostSummaries = 4096;
  const std::uint32_t blocks = blockCount();
  inode_->summaries.resize(std::min(blocks, mostSummaries));
  const std::size_t hash = BlockSummary::hashOf(name);
  Search search;
  for (std::uint64_t logical = 0; logical < blocks && !search.found; ++logical) {
    std::optional<BlockSummary> passing;
    std::optional<BlockSummary>& summary = logical < mostSummaries ? inode_->summaries[logical] : passing;
    if (!summary) summary = Summarise(logical);
    if (summary->mayHold(hash)) search.found = FindInBlock(name, logical);
    if (!search.room && summary->spare >= DirectoryEntry::sizeFor(name.size())) {
      search.room = logical * blockSize() + summary->lastPlace;
    }
  }
  return search;
}

/// Adds the blocks below a table of the index that may hold names with this hash.
void DirectoryEntries::SelectBlocks(const BlockRef& node, std::uint32_t place, std::uint32_t hash,
                                    std::vector<std::uint32_t>& blocks) const {
  // The table's header lies over the hash of entry 0, so that hash isn't read: entry 0 stands for
  // what is below entry 1.
  const auto table = node.load<Ext::IndexTable>(place);
  const std::uint32_t count = table.count.value();
  const std::uint32_t checksumSlots = driver_.superblock().has(Ext::Checksums) ? 1 : 0;
  // The capacity must be exactly what fits: for a table at 32 in a block of 4096 bytes, 508
  // entries of 8 bytes, or 507 with a slot for the checksum.
  if (table.capacity.value() != (blockSize() - place) / sizeof(Ext::IndexEntry) - checksumSlots || count == 0 ||
      count > table.capacity.value()) {
    throw FileCorrupt();
  }
  const auto entry = [&](std::uint32_t i) { return node.load<Ext::IndexEntry>(place + i * sizeof(Ext::IndexEntry)); };
  // Finds the last entry whose hash isn't above the wanted one. A set low bit marks a block that
  // continues the hash of the one before: for 0x20 among 0x10, 0x20, 0x21 and 0x40, the blocks of
  // 0x20 and 0x21 are taken.
  std::uint32_t next = 1;
  while (next < count && entry(next).hash.value() <= hash) ++next;
  blocks.push_back(entry(next - 1).block.value());
  for (; next < count && entry(next).hash.value() == (hash | 1); ++next) blocks.push_back(entry(next).block.value());
  if (blocks.size() > blockCount()) throw FileCorrupt();
}

std::optional<Entry> DirectoryEntries::HashedLookup(std::string_view name) const {
  const BlockRef top = GetDirBlock(0);
  const auto root = top.load<Ext::IndexRoot>(Ext::IndexRoot::place);
  DirHashInfo info = driver_.GetHashParameters();
  SelectHashVersion(info.version, root.hashVersion);
  if (root.levels > 1) throw FileNotSupported();
  const std::uint32_t hash = DirHash(name, info).hash;

  std::vector<std::uint32_t> blocks;
  SelectBlocks(top, Ext::IndexRoot::place + root.size, hash, blocks);
  if (root.levels == 1) {
    for (const std::uint32_t block : std::exchange(blocks, {})) {
      const BlockRef node = GetDirBlock(block);
      const DirectoryEntry cover = RecordAt(node.view(), 0);
      // A lower table sits behind one unused record as long as the block, so a plain scan passes
      // over it.
      if (cover.inode.value() != 0 || cover.length() != blockSize() || cover.nameLength != 0) throw FileCorrupt();
      SelectBlocks(node, sizeof cover, hash, blocks);
    }
  }
  for (const std::uint32_t block : blocks) {
    if (std::optional<Entry> entry = FindInBlock(name, block)) return entry;
  }
  return std::nullopt;
}

std::optional<Entry> DirectoryEntries::LookupName(std::string_view name, std::optional<std::uint32_t> hint) const {
  if (hint && *hint < blockCount()) {
    if (std::optional<Entry> entry = FindInBlock(name, *hint)) return entry;
  }
  // "." and ".." stand in front of the index, not in it.
  if (inode_->GetFlags() & Ext::Inode::isIndexed && driver_.superblock().has(Ext::DirectoryIndex) && !isDotName(name)) {
    try {
      // A miss here is final; just a corrupt or unsupported index leads on to the scan.
      return HashedLookup(name);
    } catch (const FileCorrupt&) {
    } catch (const FileNotSupported&) {
    }
  }
  return FindEntry(name).found;
}

// ---- Changing

void DirectoryEntries::InitializeDirectoryBlock(ExtfsDriver& driver, ExtfsInode& directory, std::uint32_t parent) {
  constexpr std::uint32_t first = DirectoryEntry::sizeFor(1);
  const BlockRef block = driver.NewBlock(directory.MapBlockForWrite(0));
  const std::span<std::byte> bytes = block.change(WritePhase::data);
  writeEntry(driver, bytes.first(first), ".", directory.index(), EntryKind::directory);
  writeEntry(driver, bytes.subspan(first), "..", parent, EntryKind::directory);
  directory.WriteSizeField(bytes.size());
}

std::uint64_t DirectoryEntries::MakeRoom(std::string_view name) {
  if (!DirectoryEntry::isValidName(name) || isDotName(name)) throw FileCannotCreate();
  Search search = FindEntry(name);
  if (search.found) {
    // A damaged directory may hold the name often.
    for (std::optional<Entry> entry = search.found; entry; entry = After(*entry)) {
      if (entry->name != name) continue;
      if (!driver_.IsInodeGone(entry->inode)) throw FileExists();
      Clear(*entry, WritePhase::names);
    }
    // The first search stopped at the name, and clearing may have freed a last record, so room is
    // sought again.
    search = FindEntry(name);
  }
  // To the scan, index tables look like spare bytes, behind ".." in the first block or under a
  // lower table's unused record. The room found may lie on them, so lookups must stop using the
  // index.
  inode_->ClearFlags(Ext::Inode::isIndexed);
  if (search.room) return *search.room;

  // The new block is one unused record, and its position is the old size: 12288 after three blocks
  // of 4096. The size is written last, because blockCount() follows from it and must still give
  // the new block's number.
  const std::uint64_t end = inode_->ReadSizeField();
  DirectoryEntry unused{};
  unused.setLength(blockSize());
  const std::uint64_t block = inode_->MapBlockForWrite(blockCount());
  driver_.CheckFileBlocks(block, 1);
  driver_.NewBlock(block).store(0, unused, WritePhase::data);
  inode_->WriteSizeField(end + blockSize());
  return end;
}

std::span<std::byte> DirectoryEntries::Change(const BlockRef& block, std::uint64_t position, WritePhase phase) {
  // The summary describes the old bytes; kept, it could make FindEntry skip the block of a new
  // name.
  if (position / blockSize() < inode_->summaries.size()) inode_->summaries[position / blockSize()].reset();
  return driver_.ChangeFileBlock(block, phase).subspan(position % blockSize());
}

// Room must be the last record of its block, for the new entry takes the bytes up to the end. In a
// block of 4096, a five-letter name at 24 keeps 16 of its 4072 bytes, and the new record starts at
// 40 with 4056. An unused record keeps 0 and is overwritten.
void DirectoryEntries::AddEntry(std::uint64_t room, std::string_view name, std::uint32_t inode, std::uint32_t kind) {
  const BlockRef block = GetDirBlock(room / blockSize());
  const auto place = static_cast<std::uint32_t>(room % blockSize());
  DirectoryEntry last = RecordAt(block.view(), place);
  const std::span<std::byte> bytes = Change(block, room, WritePhase::names);
  const std::uint32_t kept = usedSizeOf(last);
  if (bytes.size() - kept < DirectoryEntry::sizeFor(name.size())) throw FileCorrupt();
  last.setLength(kept);
  std::memcpy(bytes.data(), &last, sizeof last);
  writeEntry(driver_, bytes.subspan(kept), name, inode, kind);
  inode_->Touch();
}

// Overwrites just the first field, so length, name and the positions held elsewhere stay valid.
// The number is the stored one, where 0 means unused.
void DirectoryEntries::SetInodeNumber(std::uint64_t position, std::uint32_t number, WritePhase phase) {
  const Ext::u32 field(number);
  const BlockRef block = GetDirBlock(position / blockSize());
  std::memcpy(Change(block, position, phase).data(), &field, sizeof field);
}

void DirectoryEntries::Redirect(const Entry& entry, std::uint32_t inode) {
  SetInodeNumber(entry.position, inode + 1, WritePhase::names);
}

void DirectoryEntries::Clear(const Entry& entry, WritePhase phase) { SetInodeNumber(entry.position, 0, phase); }

}  // namespace extfs
