// Reads the journal of ext3 and ext4 for the blocks that have yet to go home.
#pragma once

#include <functional>
#include <optional>

#include "resizer/ext/block_run_list.h"
#include "resizer/ext/journal.h"
#include "resizer/ext/layout.h"
#include "resizer/framework/remap_table.h"

namespace resizer::Ext {

struct JournalState {
  RemapTable replayMap;                     // from home blocks to their newest copies, in blocks of the volume
  std::optional<std::uint64_t> superblock;  // the journal's; nothing when its log is empty
  std::uint32_t nextSequence = 0;
  std::uint64_t lastCommit = 0;  // in seconds since 1970; 0: none of the waiting transactions tells
};

using ReadBlocks = std::function<void(std::uint64_t first, std::uint64_t count, std::byte* buffer)>;

/// journal: its blocks, without holes. Reads each at most once. Throws UnfinishedTransactions for a journal that is
/// damaged or has unknown features.
JournalState scanJournal(const BlockRunList& journal, const Layout& layout, const ReadBlocks& read);

std::uint32_t checksumOf(JournalSuperblock super);
/// Marks the log as empty.
void ResetJournalSuperblock(JournalSuperblock& super, std::uint32_t nextSequence);

}  // namespace resizer::Ext
