/*
 * Carries the queue out in a fixed order: survey, prepare, write, then repair from that survey. It
 * ends early with an empty report when a partition stayed unlocked or the commit fails.
 */
#include "app/application/carry_out.h"

#include "boot/lu_api_boot_restore.h"
#include "engine/lu_api.h"
#include "resizer/errors.h"
#include "texts/commit.h"
#include "texts/common_errors.h"

using Processor::Messenger;
namespace Do = EngineCommand;

static void refuse(LuProcessor::CommitImpl& commit) {
  Processor::MessageRecord message;
  message.text = catalogueTexts[Text::partitionLeftInUse];
  message.flags = Messenger::warningKind | Messenger::okButton;
  commit.callHandler(message);
  commit.setError(
      Common::ErrorRecord::createWide(resizer::ErrorCode::canceled, catalogueTexts[Text::operationCanceled]));
}

kel::BootReport carryOutPending(LuProcessor::CommitImpl& commit, const std::vector<kel::LeftOutVolume>& leftOut) {
  lu_api_set(Do::keepVolumesLocked, 0);
  // Taken before anything is written, so that the repair knows the state from before the commit.
  const kel::Survey survey = kel::surveyQueuedPartitions();
  lu_api_set(Do::prepareCommit, 1);
  if (lu_api_get(EngineQuery::volumesLeftUnlocked)) {
    refuse(commit);
    return {};
  }
  // Read before commit() and set again behind it, so an early cancel holds whatever commit() does.
  const bool isCancelledInSurvey = commit.isCancelled();
  if (!commit.commit()) return {};
  if (isCancelledInSurvey) commit.cancel();
  kel::BootReport report = lu_api_bootRestore(survey, leftOut);
  commit.keepEngineError();
  return report;
}
