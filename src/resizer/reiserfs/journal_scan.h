// Reads the journal of ReiserFS for the blocks that have yet to go home.
#pragma once

#include "resizer/framework/fs_processor.h"
#include "resizer/reiserfs/geometry.h"

namespace resizer::Reiser {

struct JournalState {
  RemapTable replayMap;           // from home blocks to their newest copies
  JournalHeader flushedHeader{};  // as it is to be once they are home
};

/// Goes round the ring at most once to find its oldest transaction, and once to replay. A block whose home can't be is
/// UnfinishedTransactions.
JournalState scanJournal(const FSProcessor& volume, const Geometry& geometry);

}  // namespace resizer::Reiser
