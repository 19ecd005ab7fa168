/*
 * Turns the tables of an MBR disk into a queue of records. expand() queues one table's entries and
 * at once reads the table behind each extended one, whose own entries follow when next() reaches
 * it. Unless noExpand is set, begin() and next() stop only at partitions or at the end.
 */
#include "fdisk/mbr/mbr_table_walker.h"

#include "fdisk/core_errors.h"

namespace Fdisk {

Common::Error MbrTableWalker::loadRoot() try {
  MbrRecord root = MbrRecord::makeRoot(disk_);
  root.readTable();
  queue_.push_back(root);
  expand(root);
  return {};
} catch (const Mbr::Error& error) {
  if (error.code() != ErrorCode::mbrTableUnsigned) return error;
  return coreError(ErrorCode::mbrMissing).setCause(error);
}

bool MbrTableWalker::mayFollow(const MbrRecord& link) const {
  const bool isInside = link.primary || link.start < extendedEnds_.at(link.extendedBase);
  return isInside && link.start != 0 && link.start <= disk_.lastSector() && tables_ < Format::maxExtendedTables;
}

void MbrTableWalker::expand(const MbrRecord& holder) {
  for (unsigned slot = 0; slot < holder.table->entries.size(); ++slot) {
    MbrRecord record = MbrRecord::fromEntry(disk_, *holder.table, slot);
    const bool leadsOn = Mbr::isExtendedType(record.type);
    const bool isEmpty = record.count() == 0 && (leadsOn || record.entry.start.value() == 0);
    if (record.type == 0 || isEmpty || holder.isGarbage[slot]) continue;

    record.primary = holder.start == 0;
    record.tableSector = holder.start;
    // The reverse of putEntry(): in the MBR both bases are 0.
    record.start = record.entry.start.value() + (leadsOn ? holder.extendedBase : holder.start);
    record.extendedBase = record.primary && leadsOn ? record.start : holder.extendedBase;
    // Starts already seen are refused, which ends a chain that leads back to an earlier table.
    if ((leadsOn && !mayFollow(record)) || !seen_.insert(record.start).second) {
      hasSkipped_ = true;
      continue;
    }
    if (leadsOn) {
      record.readTable();
      ++tables_;
      // Has to precede the at() below, and mayFollow() needs it for this table's links.
      if (record.primary) extendedEnds_[record.start] = record.end();
      record.markGarbage(extendedEnds_.at(record.extendedBase));
    }
    queue_.push_back(record);
  }
}

void MbrTableWalker::begin() {
  queue_.clear();
  seen_.clear();
  tables_ = 0;
  hasSkipped_ = false;
  if (Common::Error error = loadRoot(); error.failed()) throw Mbr::Error(std::move(error));
  if (!noExpand) next();
}

void MbrTableWalker::next() {
  if (!atEnd()) queue_.pop_front();
  while (!atEnd() && current().isExtended()) {
    // current() refers to the queue's front while expand() appends to the same queue. A deque's
    // push_back() keeps that reference valid; popping first would not.
    expand(current());
    if (noExpand) return;
    queue_.pop_front();
  }
}

bool MbrTableWalker::sameAs(const MbrTableWalker& other) const {
  return atEnd() || other.atEnd() ? atEnd() == other.atEnd() : current().start == other.current().start;
}

}  // namespace Fdisk
