// Hands out the blocks and inodes of an ext volume by their bitmaps, and keeps the groups' counts in step.
#pragma once

#include "fsdrivers/framework/block_ref.h"
#include "resizer/ext/group_descriptor.h"

namespace extfs {

namespace Ext = resizer::Ext;
class ExtfsDriver;

/// Goes on where it last found something, once round the volume.
class ExtfsObjectAllocator {
 public:
  struct Run {
    std::uint64_t first;
    std::uint32_t count;
  };

  virtual ~ExtfsObjectAllocator() = default;

  /// Throws FileDiskFull unless so many are free. Whoever asks first never has to undo half a change.
  void Require(std::uint64_t count) const;
  /// The next free one, and up to so many that follow it.
  Run AllocateRun(std::uint32_t most);
  /// One that is free already is FileCorrupt.
  void FreeRun(std::uint64_t first, std::uint64_t count);
  void FreeObject(std::uint64_t number) { FreeRun(number, 1); }

 protected:
  struct Numbers {
    std::uint32_t perGroup;
    std::uint64_t first, restart, end;  // of group 0, of the first that is handed out, and behind the last
  };

  ExtfsObjectAllocator(ExtfsDriver& driver, Numbers numbers)
      : driver_(driver), numbers_(numbers), cursor_(numbers.restart) {}

  virtual std::uint64_t GetFreeCount() const = 0;
  virtual std::uint32_t GetFreeCount(const Ext::GroupDescriptor& group) const = 0;
  /// Builds one that was never written.
  virtual BlockRef ReadGroupBitmap(std::uint32_t group) = 0;
  /// usedUpTo: the bit behind those that were just taken; 0 after freeing.
  virtual void UpdateGroupCounts(Ext::GroupDescriptor& group, std::uint32_t free, std::uint32_t usedUpTo) const = 0;
  virtual void CheckRun(const Run& /*run*/) {}

  bool IsUninitialised(std::uint32_t group, Ext::GroupDescriptor::Flag flag) const;

  ExtfsDriver& driver_;

 private:
  struct Position {
    std::uint32_t group, bit;
    std::uint32_t groupSize;
  };

  Position PositionOf(std::uint64_t number) const;
  void LoadGroupBitmap(const Position& position);
  void Mark(const Position& position, std::uint32_t count, bool isUsed);

  const Numbers numbers_;
  std::uint64_t cursor_;
  BlockRef bitmap_;
  std::uint32_t bitmapGroup_ = 0, bitmapFree_ = 0;
};

class ExtfsBlockAllocator final : public ExtfsObjectAllocator {
 public:
  explicit ExtfsBlockAllocator(ExtfsDriver& driver);
  std::uint64_t AllocateObject() { return AllocateRun(1).first; }

 private:
  std::uint64_t GetFreeCount() const override;
  std::uint32_t GetFreeCount(const Ext::GroupDescriptor& group) const override { return group.freeBlocks(); }
  BlockRef ReadGroupBitmap(std::uint32_t group) override;
  void UpdateGroupCounts(Ext::GroupDescriptor& group, std::uint32_t free, std::uint32_t usedUpTo) const override;
  void CheckRun(const Run& run) override;
  void BuildUninitBlockBitmap(std::uint32_t group, std::span<std::byte> bitmap);
};

class ExtfsInodeAllocator final : public ExtfsObjectAllocator {
 public:
  explicit ExtfsInodeAllocator(ExtfsDriver& driver);
  /// For an entry of that kind.
  std::uint32_t AllocateObject(std::uint32_t kind);
  void CountDirectory(std::uint32_t index, int change);

 private:
  std::uint64_t GetFreeCount() const override;
  std::uint32_t GetFreeCount(const Ext::GroupDescriptor& group) const override { return group.freeInodes(); }
  BlockRef ReadGroupBitmap(std::uint32_t group) override;
  void UpdateGroupCounts(Ext::GroupDescriptor& group, std::uint32_t free, std::uint32_t usedUpTo) const override;
};

}  // namespace extfs
