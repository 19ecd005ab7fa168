// An ext inode in memory: its fields and links (ext_inode.cpp), and its data (ext_inode_data.cpp).
#pragma once

#include "fsdrivers/ext/block_summary.h"
#include "fsdrivers/ext/entry_kinds.h"
#include "fsdrivers/ext/location_processor.h"
#include "fsdrivers/framework/driver_objects.h"
#include "resizer/ext/attribute_block.h"

namespace extfs {

inline constexpr std::uint32_t rootIndex = Ext::Inode::rootFolder - 1;

struct NewInode {
  static constexpr std::uint32_t usualPermissions = 0xF000;

  std::uint32_t kind = EntryKind::file;
  std::uint32_t mode = usualPermissions;
  std::uint32_t major = 0, minor = 0;  // of a device
  std::uint32_t parentFlags = 0;
};

/// Each change goes straight into the cached block of the inode table, so nothing here waits to be written back.
/// Times are milliseconds since 1970.
class ExtfsInode {
 public:
  /// What GetLinkField says of a directory with more subdirectories than it can count.
  static constexpr std::uint16_t manyLinks = 0xFFFF;

  ExtfsInode(ExtfsDriver& driver, std::uint32_t index);
  /// Without links so far.
  ExtfsInode(ExtfsDriver& driver, std::uint32_t index, const NewInode& wanted);

  std::uint32_t index() const { return index_; }
  std::uint32_t GetKind() const { return kindOfInodeType(record_.type()); }
  bool IsDirectory() const { return record_.type() == Ext::Inode::folder; }
  std::uint16_t GetMode() const { return record_.mode.value(); }
  std::uint32_t GetFlags() const { return record_.flags.value(); }
  std::uint32_t GetOwnerUid() const;
  std::uint32_t GetOwnerGid() const;
  std::uint32_t GetDeviceMajorNumber() const;
  std::uint32_t GetDeviceMinorNumber() const;
  void ChangeMode(std::uint32_t permissions);
  void ChangeOwner(std::uint32_t uid, std::uint32_t gid);
  void ClearFlags(std::uint32_t mask);

  std::uint64_t GetModificationTimeMs() const;
  std::uint64_t GetChangeTimeMs() const;
  std::uint64_t GetAccessTimeMs() const;
  /// 0 where the inode has no room for it.
  std::uint64_t GetCreationTimeMs() const;
  void SetModificationTimeMs(std::uint64_t time);
  void SetAccessTimeMs(std::uint64_t time);
  void SetCreationTimeMs(std::uint64_t time);
  void SetTimes(const FileTimes& times);
  /// Its content was changed just now.
  void Touch();

  std::uint16_t GetLinkField() const;
  /// Throws FileCannotCreate where AddLink would.
  void RequireRoomForLink();
  void AddLink();
  /// Throws FileCorrupt where DropLink would.
  void RequireSpareLink() const;
  void DropLink();
  /// One of its names goes. With the last one, so do its blocks and the inode itself.
  void Unlink();

  std::uint64_t GetXattrBlock() const;
  /// Where extended attributes may lie.
  Common::ByteView GetInodeExtraArea() const;

  // ---- Data

  std::uint64_t ReadSizeField() const { return record_.size(); }
  void WriteSizeField(std::uint64_t size);
  /// Throws FileBadPosition unless the file can be that long.
  void RequireSize(std::uint64_t size);
  /// What is gained is a hole.
  void Resize(std::uint64_t size);
  /// Makes all between the end and a later place read as zeros, before that becomes part of the file.
  void ClearBeyondEnd(std::uint64_t upTo);

  /// With those of its map and of attributes.
  std::uint64_t GetBlockCount() const;
  bool HasDataBlocks() const { return GetBlockCount() > (GetXattrBlock() != 0 ? 1u : 0u); }
  std::uint64_t GetAllocatedBytes() const;
  std::uint64_t GetFirstDataSector() const;

  /// Unwritten blocks count as a hole.
  Mapping MapBlock(std::uint64_t logical);
  /// The place of up to count blocks, which may hold anything if they are new. Throws FileDiskFull.
  Mapping MapRangeForWrite(std::uint64_t logical, std::uint64_t count, bool isUnwritten = false);
  std::uint64_t MapBlockForWrite(std::uint64_t logical) { return *MapRangeForWrite(logical, 1).block; }
  /// A range that reaches the file's end takes along what lies behind that.
  void FreeBlockRange(std::uint64_t first, std::uint64_t count);
  void CompactMap();
  /// Of two plain files. Wherever the power fails, this one is whole, and no block is both's.
  void ExchangeData(ExtfsInode& other);
  /// Throws FileCorrupt when the map names a block twice.
  void CheckBlocksAreDistinct();
  /// Of bytes inside the file.
  void ReadData(std::span<std::byte> buffer, std::uint64_t offset, std::size_t& done);

  /// Empty unless it is a symbolic link.
  std::string GetSymlinkTarget();
  void SetSymlinkTarget(std::string_view target);
  /// Of a new link. Throws FileCannotCreate for a target that is too long.
  static std::uint64_t BlocksForSymlink(std::string_view target, std::uint32_t blockSize);

  // Kept here for all who use the inode
  std::weak_ptr<FileSystemDriver::FileObject> openFile;
  std::vector<std::optional<BlockSummary>> summaries;  // of a directory's first blocks

 private:
  using Seconds = Ext::u32 Ext::Inode::*;

  /// Applies a change to a copy of the record, which counts only if the change ends well.
  template <class Change>
  void Edit(Change change) {
    auto record = block_.load<Ext::Inode>(offset_);  // the driver may have changed its link to the next orphan
    change(record);
    block_.store(offset_, record, WritePhase::records);
    record_ = record;
  }

  std::uint32_t GetExtraSize() const;
  Ext::u32 GetExtraField(std::size_t place) const;
  void SetExtraField(std::size_t place, Ext::u32 value);
  void SetTime(Seconds seconds, std::size_t extraPlace, std::uint64_t time);
  void NoteChange();
  void SetLinks(std::uint16_t links);
  /// Throws FileCorrupt when the block that it names holds none.
  std::optional<Ext::AttributeBlockHeader> ReadXattrHeader() const;
  void ReleaseXattrBlock();

  InodeLocationProcessor& processor() const;
  std::uint64_t SizeInBlocks(std::uint64_t size) const;
  void SetBlockCount(Ext::Inode& record, std::uint64_t blocks) const;
  void LowerBlockCount(Ext::Inode& record, std::uint64_t blocks, std::uint64_t removed) const;
  void RemoveBlocks(std::uint64_t first, std::uint64_t count);
  void ClearRestOfBlock(std::uint64_t offset);

  ExtfsDriver& driver_;
  const std::uint32_t index_;
  BlockRef block_;
  std::uint32_t offset_ = 0;
  Ext::Inode record_{};
  MappingPathCache path_;
};

using InodePtr = std::shared_ptr<ExtfsInode>;

}  // namespace extfs
