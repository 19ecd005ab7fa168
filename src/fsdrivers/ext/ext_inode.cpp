/*
 * Holds the fields of one inode: it loads or builds the record, and serves mode, owner, times,
 * links and the attribute block. Reads use record_, a copy of the first 128 bytes, while changes
 * go through Edit, which reloads the record from the cached block, stores it and renews the copy.
 * The fields behind those 128 bytes are read and written straight in the block. A new inode has 0
 * links until AddLink gives it the first. Unlink takes a name away and, with the last one, frees
 * data, attribute block and inode, in that order.
 */
#include "fsdrivers/ext/ext_inode.h"

#include "common/threads.h"
#include "fsdrivers/ext/ext_driver.h"
#include "resizer/ext/inode_fields.h"

namespace extfs {

using Ext::Inode;
using Ext::InodeExtra;
using Ext::u32;

namespace {

constexpr std::int64_t nanosecondsPerMillisecond = 1'000'000;

// The low 2 bits of extra extend the seconds beyond 32 bits, and the upper 30 hold nanoseconds.
struct StoredTime {
  u32 seconds, extra;
};

/// Times before 1970 travel as negative numbers.
std::uint64_t decode(const StoredTime& time) {
  const std::int64_t seconds =
      static_cast<std::int32_t>(time.seconds.value()) + (std::int64_t{time.extra.value() & 3} << 32);
  return static_cast<std::uint64_t>(seconds * 1000 + (time.extra.value() >> 2) / nanosecondsPerMillisecond);
}

// Rounds the seconds down, not towards zero, so that the rest is never negative: -1 ms becomes
// second -1 and 999 ms, which decode turns back into -1000 + 999.
StoredTime encode(std::uint64_t time) {
  const auto milliseconds = static_cast<std::int64_t>(time);
  const std::int64_t rest = (milliseconds % 1000 + 1000) % 1000;
  const std::int64_t seconds = milliseconds / 1000 - (milliseconds % 1000 < 0);
  // Makes up for the sign that decode gives the low 32 bits. Second 2^31 is stored as -2^31, so
  // the difference is 2^32 and periods is 1.
  const std::int64_t periods = (seconds - static_cast<std::int32_t>(seconds)) >> 32 & 3;
  return {u32(static_cast<std::uint32_t>(seconds)),
          u32(static_cast<std::uint32_t>(rest * nanosecondsPerMillisecond << 2 | periods))};
}

/// The flags that a directory hands down to what is made in it.
std::uint32_t inheritedFlags(std::uint32_t kind) {
  return kind == EntryKind::directory ? 0x1C4FF : kind == EntryKind::file ? 0xC4FF : 0xC0;
}

// Small numbers share one field: 8 and 1 give 0x801. Otherwise the second field takes the low 8
// bits of minor, then major, then the rest of minor from bit 20: 259 and 300 give 0x11032C.
void storeDeviceNumbers(Inode& record, std::uint32_t major, std::uint32_t minor) {
  if (major < 256 && minor < 256) {
    record.blocks[0] = major << 8 | minor;
  } else {
    record.blocks[1] = (minor & 0xFF) | major << 8 | minor >> 8 << 20;
  }
}

}  // namespace

ExtfsInode::ExtfsInode(ExtfsDriver& driver, std::uint32_t index) : driver_(driver), index_(index), path_(driver) {
  const ExtfsDriver::InodePlace place = driver.GetInodeBlock(index);
  block_ = place.block;
  offset_ = place.offset;
  record_ = block_.load<Inode>(offset_);
  // An inode without links counts as free, so a new one can't be opened this way before AddLink.
  if (record_.links.value() == 0) throw FileWrongKind();
}

ExtfsInode::ExtfsInode(ExtfsDriver& driver, std::uint32_t index, const NewInode& wanted)
    : driver_(driver), index_(index), path_(driver) {
  const ExtfsDriver::InodePlace place = driver.GetInodeBlock(index);
  block_ = place.block;
  offset_ = place.offset;
  // The whole place is cleared, not only the record, so nothing of an earlier inode is left in the
  // extra fields or the attributes behind them.
  std::ranges::fill(block_.change(WritePhase::records).subspan(offset_, driver.layout().inodeSize), std::byte{0});
  // Has to be stored before any time is set: while the size reads as 0, SetExtraField drops what
  // it is given.
  if (const std::uint16_t extraSize = driver.GetNewInodeExtraSize()) {
    block_.store(offset_ + sizeof(Inode), Ext::u16(extraSize), WritePhase::records);
  }
  Edit([&](Inode& record) {
    const KindNames& names = namesOfKind(wanted.kind);
    // The value usualPermissions stands for the default of the kind; the mask below cuts any other
    // mode to its permission bits.
    const std::uint32_t permissions = wanted.mode == NewInode::usualPermissions ? names.usualPermissions : wanted.mode;
    record.mode = static_cast<std::uint16_t>(names.inodeType | (permissions & Inode::permissionMask));
    const bool hasExtents = driver.superblock().has(Ext::Extents) &&
                            (wanted.kind == EntryKind::file || wanted.kind == EntryKind::directory);
    record.flags = (wanted.parentFlags & inheritedFlags(wanted.kind)) | (hasExtents ? Inode::hasExtents : 0u);
    // The flags choose the format of the map, so they must be set first. Device numbers come
    // afterwards, because they lie in the same fields as the map.
    driver.GetLocationProcessor(record.flags.value()).InitializeMap(record.map());
    if (isDevice(wanted.kind)) storeDeviceNumbers(record, wanted.major, wanted.minor);
  });
}

// ---- Owner, mode and devices

std::uint32_t ExtfsInode::GetOwnerUid() const { return record_.owner(); }
std::uint32_t ExtfsInode::GetOwnerGid() const { return record_.group(); }
std::uint32_t ExtfsInode::GetDeviceMajorNumber() const { return record_.deviceMajor(); }
std::uint32_t ExtfsInode::GetDeviceMinorNumber() const { return record_.deviceMinor(); }

// The type bits are taken from the record, so a caller can't turn one kind of inode into another.
void ExtfsInode::ChangeMode(std::uint32_t permissions) {
  Edit([&](Inode& record) {
    record.mode = static_cast<std::uint16_t>(record.type() | (permissions & Inode::permissionMask));
  });
  NoteChange();
  SetAccessTimeMs(Common::currentTimeMillis());
}

// Each id is split into two 16-bit halves: uid 70000 is stored as low 4464 and high 1.
void ExtfsInode::ChangeOwner(std::uint32_t uid, std::uint32_t gid) {
  Edit([&](Inode& record) {
    record.ownerLow = static_cast<std::uint16_t>(uid);
    record.ownerHigh = static_cast<std::uint16_t>(uid >> 16);
    record.groupLow = static_cast<std::uint16_t>(gid);
    record.groupHigh = static_cast<std::uint16_t>(gid >> 16);
  });
  NoteChange();
  SetAccessTimeMs(Common::currentTimeMillis());
}

void ExtfsInode::ClearFlags(std::uint32_t mask) {
  Edit([&](Inode& record) { record.flags = record.flags.value() & ~mask; });
  NoteChange();
  SetAccessTimeMs(Common::currentTimeMillis());
}

// ---- What follows the first 128 bytes

/// 0 where it claims more than the inode has.
std::uint32_t ExtfsInode::GetExtraSize() const {
  // An inode of 128 bytes has no room, and then the size field must not be read, since those bytes
  // are no longer its own.
  const std::uint32_t room = driver_.layout().inodeSize - sizeof(Inode);
  const std::uint32_t size = room == 0 ? 0 : block_.load<Ext::u16>(offset_ + sizeof(Inode)).value();
  return size <= room ? size : 0;
}

// The field must lie wholly within the extra size: one at place 16 needs a size of at least 20.
// Otherwise it reads as 0.
u32 ExtfsInode::GetExtraField(std::size_t place) const {
  return place + sizeof(u32) <= GetExtraSize() ? block_.load<u32>(offset_ + sizeof(Inode) + place) : u32(0);
}

// Without room the value is dropped silently. A time then keeps its 32 bits of seconds but loses
// its milliseconds and the extension.
void ExtfsInode::SetExtraField(std::size_t place, u32 value) {
  if (place + sizeof(u32) <= GetExtraSize()) block_.store(offset_ + sizeof(Inode) + place, value, WritePhase::records);
}

// Starts right behind the extra fields, and is empty when the inode has just 128 bytes.
Common::ByteView ExtfsInode::GetInodeExtraArea() const {
  return block_.view().part(offset_, driver_.layout().inodeSize).part(sizeof(Inode) + GetExtraSize());
}

// ---- Times

std::uint64_t ExtfsInode::GetModificationTimeMs() const {
  return decode({record_.modificationTime, GetExtraField(offsetof(InodeExtra, modificationTimeExtra))});
}

std::uint64_t ExtfsInode::GetChangeTimeMs() const {
  return decode({record_.changeTime, GetExtraField(offsetof(InodeExtra, changeTimeExtra))});
}

std::uint64_t ExtfsInode::GetAccessTimeMs() const {
  return decode({record_.accessTime, GetExtraField(offsetof(InodeExtra, accessTimeExtra))});
}

std::uint64_t ExtfsInode::GetCreationTimeMs() const {
  return decode(
      {GetExtraField(offsetof(InodeExtra, creationTime)), GetExtraField(offsetof(InodeExtra, creationTimeExtra))});
}

void ExtfsInode::SetTime(Seconds seconds, std::size_t extraPlace, std::uint64_t time) {
  const StoredTime stored = encode(time);
  Edit([&](Inode& record) { record.*seconds = stored.seconds; });
  SetExtraField(extraPlace, stored.extra);
}

void ExtfsInode::SetModificationTimeMs(std::uint64_t time) {
  SetTime(&Inode::modificationTime, offsetof(InodeExtra, modificationTimeExtra), time);
}

void ExtfsInode::SetAccessTimeMs(std::uint64_t time) {
  SetTime(&Inode::accessTime, offsetof(InodeExtra, accessTimeExtra), time);
}

// Both halves lie in the extra area, so an inode without room for them keeps no creation time at
// all.
void ExtfsInode::SetCreationTimeMs(std::uint64_t time) {
  SetExtraField(offsetof(InodeExtra, creationTime), encode(time).seconds);
  SetExtraField(offsetof(InodeExtra, creationTimeExtra), encode(time).extra);
}

void ExtfsInode::SetTimes(const FileTimes& times) {
  SetModificationTimeMs(times.modification);
  SetCreationTimeMs(times.creation);
  SetAccessTimeMs(times.access);
}

void ExtfsInode::Touch() {
  const std::uint64_t time = Common::currentTimeMillis();
  SetModificationTimeMs(time);
  SetAccessTimeMs(time);
}

void ExtfsInode::NoteChange() {
  SetTime(&Inode::changeTime, offsetof(InodeExtra, changeTimeExtra), Common::currentTimeMillis());
}

// ---- Links. A directory has one for its name, one for ".", and one for each subdirectory's ".."; or it says 1.

std::uint16_t ExtfsInode::GetLinkField() const {
  // A stored 1 in a directory means that counting has stopped, which is valid only with the
  // feature ManySubdirectories.
  if (!IsDirectory() || record_.links.value() != 1) return record_.links.value();
  if (!driver_.superblock().has(Ext::ManySubdirectories)) throw FileCorrupt();
  return manyLinks;
}

void ExtfsInode::SetLinks(std::uint16_t links) {
  Edit([&](Inode& record) { record.links = links; });
  NoteChange();
}

// A directory one short of the limit tries to turn on the feature, after which AddLink can stop
// counting. If that fails, it may still take the last link, and the next one is refused.
void ExtfsInode::RequireRoomForLink() {
  const std::uint16_t links = GetLinkField(), most = driver_.GetMaxLinkCount();
  if (IsDirectory() && links >= most - 1 && driver_.EnableRoCompatFeature(Ext::ManySubdirectories)) return;
  if (links >= most) throw FileCannotCreate();
}

void ExtfsInode::AddLink() {
  RequireRoomForLink();
  const std::uint16_t links = GetLinkField();
  // The first link completes a new inode: it gets its times here, and a directory starts with 2,
  // for its name and its ".".
  if (links == 0) {
    const std::uint64_t time = Common::currentTimeMillis();
    SetTimes({time, time, time});
    return SetLinks(IsDirectory() ? 2 : 1);
  }
  // Once it has stopped, GetLinkField gives manyLinks, which lands here again and keeps the stored
  // 1 instead of overflowing 16 bits.
  const bool stopsCounting =
      IsDirectory() && links >= driver_.GetMaxLinkCount() - 1 && driver_.superblock().has(Ext::ManySubdirectories);
  SetLinks(stopsCounting ? 1 : links + 1);
}

void ExtfsInode::RequireSpareLink() const {
  // A directory's last two go together, in Unlink.
  if (GetLinkField() <= (IsDirectory() ? 2 : 0)) throw FileCorrupt();
}

// A directory that has stopped counting stays at 1, because its true number of subdirectories is
// no longer known.
void ExtfsInode::DropLink() {
  RequireSpareLink();
  const std::uint16_t links = GetLinkField();
  SetLinks(IsDirectory() && links == manyLinks ? 1 : links - 1);
}

void ExtfsInode::Unlink() {
  const std::uint32_t kind = GetKind();
  const std::uint16_t links = GetLinkField();
  if (index_ == rootIndex) throw FileCorrupt();
  // After a power cut an empty one may still count the folders that were in it.
  if (IsDirectory() && links < 2) throw FileIsDirectory();
  if (!IsDirectory() && links > 1) {
    driver_.KeepLinks(index_, links);
    return DropLink();
  }

  ReadXattrHeader();  // or damage there would show only when the data is gone
  driver_.PrepareBlockWrite();
  driver_.RemoveFromOrphans(index_);
  // Also a file of no length may have blocks: those that were set aside for it.
  if (Ext::hasMap(record_, driver_.superblock())) RemoveBlocks(0, processor().GetMaxBlocks());
  ReleaseXattrBlock();
  driver_.HideInode(index_);
  // Must come before the edit below, which copies the access time set here as the time of
  // deletion.
  Touch();
  SetLinks(0);
  Edit([](Inode& record) {
    record.sizeLow = record.sizeHigh = u32(0);
    record.deletionTime = record.accessTime;
  });
  driver_.ReleaseInode(index_, kind);
}

// ---- Extended attributes

std::uint64_t ExtfsInode::GetXattrBlock() const {
  const std::uint64_t high = driver_.Is64Bit() ? record_.attributeBlockHigh.value() : 0;
  return high << 32 | record_.attributeBlockLow.value();
}

// The block number is checked before the block is read, as a damaged inode may name any number.
std::optional<Ext::AttributeBlockHeader> ExtfsInode::ReadXattrHeader() const {
  const std::uint64_t block = GetXattrBlock();
  if (block == 0) return std::nullopt;
  driver_.CheckFileBlocks(block, 1);
  const auto header = driver_.GetBlock(block).load<Ext::AttributeBlockHeader>(0);
  if (!header.isValid()) throw FileCorrupt();
  return header;
}

// Several inodes may share one attribute block, so it is released only with its last reference:
// from 3 the count goes to 2 and the block stays.
void ExtfsInode::ReleaseXattrBlock() {
  std::optional<Ext::AttributeBlockHeader> header = ReadXattrHeader();
  if (!header) return;
  header->references = header->references.value() - 1;
  if (header->references.value() == 0) {
    driver_.ReleaseBlocks(GetXattrBlock(), 1);
  } else {
    driver_.GetBlock(GetXattrBlock()).store(0, *header, WritePhase::removal);
  }
  Edit([&](Inode& record) {
    // Cleared before the count is set, because SetBlockCount refuses 0 while the record still
    // names an attribute block.
    record.attributeBlockLow = 0;
    record.attributeBlockHigh = 0;
    SetBlockCount(record, 0);
  });
}

}  // namespace extfs
