#include "operations/commit.h"

#include "engine/lu_api.h"
#include "operations/callback_controller.h"
#include "operations/operation_texts.h"
#include "resizer/errors.h"
#include "texts/engine_errors.h"

namespace LuProcessor {

Processor::InterfaceRef CommitImpl::queryInterface(std::uint32_t id) {
  return Processor::findInterface<LuProcessor::Commit, Processor::Progress>(this, id);
}

const Processor::MetaClass& CommitImpl::getMetaClass() const {
  return Processor::InterfaceMetaClass<LuProcessor::Commit>::instance();
}

bool CommitImpl::commit() {
  resetCommit();
  buildOperationTexts();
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
  startTime_ = lastSampleTime_ = Common::currentTimeMillis();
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
