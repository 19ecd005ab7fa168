// The driver for ext2, ext3 and ext4: the superblock, the group descriptors, and the way to blocks and inodes.
//
// Inodes are known by their index, which is their number less one.
#pragma once

#include <set>

#include "fsdrivers/ext/allocators.h"
#include "fsdrivers/ext/dir_hash.h"
#include "fsdrivers/ext/extents_location_processor.h"
#include "fsdrivers/ext/inode_cache.h"
#include "fsdrivers/ext/legacy_location_processor.h"
#include "fsdrivers/framework/driver_objects.h"
#include "resizer/ext/metadata_areas.h"

namespace extfs {

class ExtfsDriver final : public FileSystemDriverPosix {
 public:
  static DriverPtr Probe(const VolumeSource& source, Common::Error& why) { return TryMount<ExtfsDriver>(source, why); }
  explicit ExtfsDriver(const VolumeSource& source);

  const char* GetFileSystemName() const override;
  VolumeSizes GetSizes() override;
  Common::WString GetLabel() override;
  DirectoryPtr OpenDirectoryById(std::uint64_t id) override;
  bool SupportsBackup() const override { return true; }
  bool CanSystemChange() override { return AreMarksWhole(); }

  // ---- The volume

  const Ext::Superblock& superblock() const { return super_; }
  const Ext::GroupTable& groups() const { return *groups_; }
  const Ext::Layout& layout() const { return groups_->layout(); }
  std::uint32_t sectorsPerBlock() const { return layout().blockSize / GetBlockSize(); }
  std::uint32_t GetIncompatFeatures() const { return super_.incompatibleFeatures.value(); }
  std::uint32_t GetRoCompatFeatures() const { return super_.readOnlyFeatures.value(); }
  bool Is64Bit() const { return super_.has(Ext::SixtyFourBit); }
  bool HasGroupChecksums() const { return super_.has(Ext::GroupChecksums); }
  /// Answers whether the volume has the feature now.
  bool EnableRoCompatFeature(Ext::ReadOnlyFeature feature);
  std::uint16_t GetMaxLinkCount() const;
  std::uint16_t GetNewInodeExtraSize() const;
  DirHashInfo GetHashParameters() const;

  /// A copy of a descriptor that takes the original's place when it goes.
  class ChangedDescriptor : public Ext::GroupDescriptor {
   public:
    ChangedDescriptor(ExtfsDriver& driver, std::uint32_t group)
        : Ext::GroupDescriptor(driver.GetGroupDescriptor(group)), driver_(driver), group_(group) {}
    ChangedDescriptor(const ChangedDescriptor&) = delete;
    ~ChangedDescriptor();

   private:
    ExtfsDriver& driver_;
    const std::uint32_t group_;
  };

  /// A group that the volume doesn't have is FileCorrupt.
  Ext::GroupDescriptor GetGroupDescriptor(std::uint32_t group) const;
  ChangedDescriptor GetGroupDescriptorForChange(std::uint32_t group);
  std::uint32_t GetDescriptorSize() const { return layout().descriptorSize; }
  std::uint64_t GetBlockBitmapLocation(std::uint32_t group) const { return GetGroupDescriptor(group).blockBitmap(); }
  std::uint64_t GetInodeBitmapLocation(std::uint32_t group) const { return GetGroupDescriptor(group).inodeBitmap(); }
  /// Without those that wait to be freed.
  std::uint64_t freeBlocks() const { return freeBlocks_; }
  std::uint64_t freeInodes() const { return freeInodes_; }

  // ---- Blocks of the file system. One that the volume doesn't have is FileCorrupt.

  BlockRef GetBlock(std::uint64_t block);
  /// For the walks of a map that the resizer has, too.
  Ext::ReadBlock GetBlockReader();
  /// Zeros, for a block whose old content is of no use.
  BlockRef NewBlock(std::uint64_t block);
  /// Bytes from an offset in a block on, through the blocks that follow it.
  void ReadBlockRange(std::uint64_t block, std::uint64_t offset, std::span<std::byte> buffer);

  // For what an inode's map leads to: a damaged one must not lead a change into the volume's own structures.
  const Ext::MetadataAreas& GetMetadataAreas();
  void CheckFileBlocks(std::uint64_t first, std::uint64_t count);
  std::span<std::byte> ChangeFileBlock(const BlockRef& block, WritePhase phase);
  /// The zeros follow the data.
  void WriteBlockRange(std::uint64_t block, std::uint64_t offset, std::span<const std::byte> data, std::uint64_t zeros);
  /// Whole blocks, from where they lie in memory.
  void WriteBlocksDirect(const void* buffer, std::uint64_t first, std::uint64_t count);
  void ZeroBlocks(std::uint64_t first, std::uint64_t count);

  // ---- Space. What is released can be allocated again once the disk knows that it is unused.

  ExtfsBlockAllocator& GetBlockAllocator();
  ExtfsInodeAllocator& GetInodeAllocator();
  /// Brings released space back if less than this is free. Only between changes of a map: it writes back.
  void GatherSpace(std::uint64_t blocks, std::uint64_t inodes = 0);
  void ReleaseBlocks(std::uint64_t first, std::uint64_t count);
  void ReleaseInode(std::uint32_t index, std::uint32_t kind);
  /// Linux lists the inodes that it has still to shorten or to free, and after a crash goes by that list.
  void RemoveFromOrphans(std::uint32_t index);

  // ---- Inodes

  struct InodePlace {
    BlockRef block;
    std::uint32_t offset;
  };
  InodePlace GetInodeBlock(std::uint32_t index);
  /// By the filter of an image that holds only some files.
  bool IsInodeExcluded(std::uint32_t index) const;
  InodePtr GetInode(std::uint32_t index) { return inodes_.GetCachedInode(index); }
  InodePtr CreateInode(const NewInode& wanted);
  /// A power cut can leave the name of such an inode. It stays listed, or nobody would miss the file. But it can be
  /// removed, and what is made under it takes its place.
  bool IsInodeGone(std::uint32_t index);

  // A power cut between an inode and its name leaves an inode that only a person can have cleared at the next boot. So
  // until its new name is on the disk, or its old one gone from there, the disk gets an empty file in its place, which
  // the check clears by itself. It gets nothing in the place of what is no plain file.
  /// What is new in a hidden directory is shown after it.
  void HideInode(std::uint32_t index, std::uint32_t directory = rootIndex);
  /// For changes that must find all names and contents on the disk: writes back unless they are there.
  void ShowInodes();
  /// Until all names are as they should be, the disk counts so many. With fewer than there are, who removes one would
  /// free what the others lead to.
  void KeepLinks(std::uint32_t index, std::uint32_t links);

  InodeLocationProcessor& GetLocationProcessor(std::uint32_t inodeFlags);
  /// The one object of that file.
  FilePtr OpenFileObject(InodePtr inode);

 private:
  enum class Kind { ext2, ext3, ext4 };
  /// An inode that the disk has in another form until all names are there.
  struct InterimInode {
    InodePlace place;
    std::uint16_t links = 1;  // at least
    bool isHidden = false;
    unsigned depth = 0;  // so many hidden directories lead to it
  };

  BlockRef GetSuperblockSectors();
  void ReadSuperblock();
  void RecoverJournal();
  void CheckFeatures();
  void CheckSuperblock() const;
  void LoadGroupDescriptors();
  void VerifyGroupDescriptorChecksums() const;
  std::uint64_t PositionOf(std::uint64_t block, std::uint64_t bytes) const;
  Kind GetKind() const;

  bool AreMarksWhole();
  void CheckWritable() override;
  bool SetCheckMark(bool marked) override;
  void FlushMetadata() override;
  void FreeNow(std::uint64_t first, std::uint64_t count) override;
  InterimInode& GetInterimInode(std::uint32_t index);
  void StoreInterimInodes();
  void WriteBack(std::uint64_t first, std::span<const std::byte> sectors) override;
  void WriteBackGroupDescriptors();
  void WriteBackSuperblock();

  const std::uint8_t* const inodeFilter_;
  const std::uint64_t inodeFilterLength_;
  Ext::Superblock super_{};
  std::optional<Ext::GroupTable> groups_;
  std::set<std::uint32_t> changedGroups_;
  std::optional<Ext::MetadataAreas> metadata_;  // from the first change on
  std::optional<bool> areMarksWhole_;           // as the volume was found
  std::uint64_t freeBlocks_ = 0, freeInodes_ = 0;
  std::uint64_t waitingInodes_ = 0;
  std::map<std::uint32_t, InterimInode> interimInodes_;

  LegacyLocationProcessor legacyMaps_{*this};
  ExtentsLocationProcessor extentMaps_{*this};
  std::optional<ExtfsBlockAllocator> blockAllocator_;
  std::optional<ExtfsInodeAllocator> inodeAllocator_;
  ExtfsInodeCache inodes_{*this};
};

}  // namespace extfs
