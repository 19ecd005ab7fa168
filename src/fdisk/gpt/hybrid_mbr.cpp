/*
 * Keeps the entries of sector 0 that name a GPT partition in step with it: the constructor reads
 * the sector, follow edits it in memory, and commit writes it back if an entry has changed.
 */
#include "fdisk/gpt/hybrid_mbr.h"

#include "fdisk/core_errors.h"
#include "fdisk/mbr/mbr_record.h"

namespace Fdisk::Gpt {

using Format::MbrEntry;

HybridMbr::HybridMbr(SimpleDisk& disk) : disk_(&disk) {
  if (Common::Error error = Format::readTable(disk, 0, sector_); error.failed()) throw Error(std::move(error));
}

void HybridMbr::follow(Place before, Place after) {
  for (MbrEntry& entry : sector_.entries) {
    const std::uint64_t first = entry.start.value(), count = entry.count.value();
    if (entry.isFree() || entry.type == MbrEntry::protectiveType || count == 0) continue;
    if (before.count == 0 || first != before.first) {
      // An entry of 1000 to 1099 lets a place from 1100 pass and refuses one from 1050. A deleted
      // partition, with 0 and 0 afterwards, collides with none.
      if (first < after.first + after.count && after.first < first + count) throw Error(ErrorCode::placeTaken);
      continue;
    }
    if (after.first + after.count > UINT32_MAX) throw Error(ErrorCode::placeTaken);
    if (after.count == 0) {
      entry = {};
      loses_ = true;
    } else {
      entry.place(after.first, after.count, 0, disk_->geometry());
    }
    changed_ = true;
  }
}

void HybridMbr::commit() {
  if (changed_) writeTableSector(*disk_, 0, sector_);
  changed_ = loses_ = false;
}

}  // namespace Fdisk::Gpt
