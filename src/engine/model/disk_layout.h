// How a disk is partitioned: its table, the partitions in it, and what else its layout says.
#pragma once

#include <cstdint>
#include <memory>

#include "common/error.h"
#include "engine/model/table_holders.h"

/// Each disk has a current layout, with what is queued, and a saved one, as it was read. The third is the saved one
/// again, but the current one where none is saved.
constexpr unsigned currentLayout = 0, savedLayout = 1, layoutAsRead = 2;

enum LayoutStyle : std::uint32_t {
  layoutRaw = 1,  // one file system, no table
  layoutMbr = 2,
  layoutGpt = 8,
  layoutDynamic = 16,
  layoutComposite = 32,
  layoutCompositeOther = 64,
  layoutUnsupported = 0x8000
};

/// Whether the disk had a partition table when it was read.
enum class TableOrigin : std::uint8_t {
  disk,
  planned,  // it had none; the partitions that are put on it decide the kind of the new one
  written   // it had none; the new one has been written
};

/// What a layout says beside its holders.
struct LayoutState {
  std::uint32_t style = 0;
  /// 0 for every MBR and GPT; else the type that covers an unsupported disk, 0x1001 for a new one.
  std::uint32_t coveringType = 0;
  std::uint32_t baseType = 0;    // what lies under a dynamic disk: 0xEE for a GPT
  std::uint64_t groupStamp = 0;  // of a dynamic disk: every change of its group makes it another
  std::uint32_t signature = 0;
  Common::Error error;         // why the disk could not be read
  bool changed = false;        // differs from what the disk holds
  bool mayBeGpt = true;        // not without a table, when somebody's bytes lie where a GPT would
  std::uint32_t ruledOut = 0;  // styles that a disk without a table can't get for what was queued
  TableOrigin origin = TableOrigin::disk;
  bool isHeld = false;            // the system uses the disk as a whole, so none of it is free
  bool isStrayGpt = false;        // planned for a copy that may be older than what the disk holds
  bool isOfSmallerDisk = false;   // planned for a GPT that had its second copy in front of the disk's end
  std::uint64_t copyInFront = 0;  // the header of that one while it is good
  std::uint64_t roomInFront = 0;  // for the header of another one, in front of all partitions
  bool isEndFree = false;         // where that is told: nothing lies where the second copy usually does
  bool isAssumedGpt = false;      // planned for a copy that only its place shows to be the disk's last one
  bool namesGpt = false;          // it had none, but sector 0 says that it was a GPT
  bool isStartUnread = false;     // sector 0 can't be read, and counted as empty

  /// Whether it may have held the table, or the start of a volume that had the disk to itself.
  bool mayStartHidePartition() const { return isStartUnread && origin == TableOrigin::planned; }
};

struct DiskLayout {
  LayoutState state;
  std::unique_ptr<MbrTableHolder> mbrTable;
  std::unique_ptr<holder> main;  // in place of an MBR, or beside the protective one: GPT, raw or unsupported area

  holder* root() const { return main ? main.get() : mbrTable.get(); }
  GptTableHolder* gpt() const { return state.style == layoutGpt ? static_cast<GptTableHolder*>(main.get()) : nullptr; }
};
