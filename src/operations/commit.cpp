#include "operations/commit.h"

#include "common/error_codes.h"
#include "common/steady_time.h"
#include "engine/lu_api.h"
#include "operations/callback_controller.h"
#include "operations/computer_check.h"
#include "processor/error_format.h"
#include "resizer/errors.h"
#include "texts/disks.h"
#include "texts/engine_errors.h"

using Processor::MessageRecord;
using Processor::Messenger;

namespace LuProcessor {

Processor::InterfaceRef CommitImpl::queryInterface(std::uint32_t id) {
  return Processor::findInterface<LuProcessor::Commit, Processor::Progress>(this, id);
}

const Processor::MetaClass& CommitImpl::getMetaClass() const {
  return Processor::InterfaceMetaClass<LuProcessor::Commit>::instance();
}

bool CommitImpl::commit(Review review) {
  if (const auto target = Processor::query<LuProcessor::Commit>(getTarget())) return target->commit(review);
  resetCommit();
  buildOperationTexts(0, review);
  if (operationTexts().lines().empty()) {
    setError(Common::ErrorRecord::createWide(EngineError::noOperation, catalogueTexts[Text::disksHaveChanged]));
    return false;
  }
  if (CallbackController::instance().isEmpty()) {
    registerCallback();
    registeredItself_ = true;
  }
  return true;
}

void CommitImpl::finish() {
  operationTexts().clearOperationTexts();
  if (registeredItself_) unregisterCallback();
  registeredItself_ = false;
}

void CommitImpl::cancel() {
  lu_api_set(EngineCommand::requestCancel, 1);
  Processor::CommitImpl::cancel();
}

bool CommitImpl::isCancelled() {
  return Processor::CommitImpl::isCancelled() || lu_api_get(EngineQuery::cancelRequested) != 0;
}

void CommitImpl::resetCommit() {
  const Common::ScopedLock guard(lock);
  clearCancelled();
  firstError_ = {};
  startTime_ = lastSampleTime_ = Common::steadyTimeMillis();
  lastBytesProcessed_ = 0;
}

Common::Error CommitImpl::getError() const {
  const Common::ScopedLock guard(lock);
  return firstError_;
}

void CommitImpl::setError(const Common::Error& error) {
  const Common::ScopedLock guard(lock);
  if (firstError_.ok()) firstError_ = error;
}

void CommitImpl::describeError(Processor::String& caption, Processor::String& text, const Common::Error& error) const {
  caption = error.failed() ? catalogueTexts[Text::computerErrorCaption] : u"";
  text = Processor::errorDescription(error);
}

bool CommitImpl::reportResult(const Common::Error& error, bool closes) {
  if (!lu_api_get(EngineQuery::computer) && error.ok()) return false;
  const std::optional<ComputerProblem> problem = findComputerProblem(error);
  if (!problem) return true;
  if (closes) lu_api_set(EngineCommand::closeComputer, 0);
  MessageRecord message;
  message.code = 0x101F4;
  message.caption = problem->caption;
  message.text = problem->text;
  const bool lacksRights = problem->error.find(Common::ErrorCode::noRightsToDisks).failed();
  message.flags =
      (lacksRights ? Messenger::informationKind : Messenger::errorKind | Messenger::writeToLog) | Messenger::okButton;
  callHandler(message);
  return false;
}

void CommitImpl::keepEngineError() {
  Common::Error error;
  lu_api_getLastError(error);
  setError(error);
}

std::uint32_t CommitImpl::getResultState() {
  const Common::Error error = getError();
  const bool hasFailed = error.failed() && error.find(resizer::ErrorCode::canceled).ok();
  if (hasFailed) return Processor::commitFailed;
  return isCancelled() || error.failed() ? Processor::commitCancelled : Processor::commitDone;
}

}  // namespace LuProcessor
