// What the wizard's pages and its last window say. All is mark-up, and empty when there is nothing to say.
#pragma once

#include "app/wizard/commit_runner.h"
#include "app/wizard/recovery_plan.h"
#include "app/wizard/wizard_search.h"
#include "common/catalogue.h"
#include "processor/message_format.h"

namespace LuProcessor {
class Computer;
}

template <class... Values>
Common::WString fillText(TextId pattern, const Values&... values) {
  return Processor::formatMessage(catalogueTexts[pattern], {values...}).toWString();
}
/// Those that aren't empty, with an empty line between them.
Common::WString paragraphs(std::initializer_list<Common::WString> parts);

// The search
/// Milliseconds: how long it has run, and how long nothing has moved.
Common::WString describeProgress(double share, std::uint64_t elapsed, std::uint64_t stalled);
/// What it didn't see.
Common::WString describeGaps(const SearchNews& news);
/// The certain finds that exclude one another.
Common::WString describeConflicts(const std::vector<FoundPartition>& finds);
/// Below the list of finds, where they can't be ticked: what a reserved partition of Windows lies over, and what to do.
Common::WString describeCoveredFinds(const std::vector<FoundPartition>& finds);
/// What comes back with a lost GPT, besides the queued finds.
Common::WString describeOldEntries(const SearchNews& news);
/// All that may still be lost after the queued finds are back: what is left out, and what wasn't searched. The disks
/// come as lines with their reasons.
Common::WString describeOmissions(const SearchNews& news, const Common::WString& leftOutDisks);
/// Where nothing comes back, below the omissions: what they don't advise already.
Common::WString adviseOnNewPartitions(const SearchNews& news);
/// After a quick search: large areas that stay unallocated on the disks as they will be.
Common::WString describeUnexplainedSpace(const SearchNews& news, const LuProcessor::Computer& computer);

// The commit
Common::WString describeRenamings(const std::vector<Renaming>& renamings);
/// What the user must know before Proceed, beyond the list of operations.
Common::WString describeRisks(const RecoveryPlan& plan, const std::vector<FoundPartition>& finds);
Common::WString describePlan(const RecoveryPlan& plan);
/// Asked after Proceed.
Common::WString askAboutForeignBytes(const RecoveryPlan& plan);
/// Where nothing was written.
Common::WString describeObstacle(const CommitResult& result);
/// The renamings are those that took place.
Common::WString describeOutcome(const CommitResult& result, const std::vector<Renaming>& renamings);
