/*
 * A callback that passes what it is told or asked to a target, which can be exchanged at any time.
 * Each method first takes its own counted reference through target(), and calls it with the lock
 * released. Without a target, notices are dropped and most questions get the answer of the base
 * class. The three methods for operations turn to the text handlers of the operations instead.
 */
#include "operations/callback_delegator.h"

#include "operations/callback_controller.h"
#include "operations/operation_text_handler.h"

namespace LuProcessor {

// Concerns the one controller of the process: all handlers go, not just this delegator.
void CallbackDelegator::shutdownController() { CallbackController::instance().shutdown(); }

void CallbackDelegator::setTarget(Processor::CountedPtr<Callback> target) {
  const Common::ScopedLock guard(lock_);
  // The former target ends up in the parameter, which outlives the guard. It is thus let go after
  // unlocking, and its destructor may use the delegator.
  std::swap(target_, target);
}

Processor::CountedPtr<Callback> CallbackDelegator::getTarget() const { return target(); }

Processor::CountedPtr<Callback> CallbackDelegator::target() const {
  const Common::ScopedLock guard(lock_);
  // Copied under the lock, so that an exchange at the same moment can't release the target before
  // the caller has its reference.
  return target_;
}

std::uint32_t CallbackDelegator::query0() {
  // Held until the method returns: a call under way finishes on the old target even if setTarget()
  // puts in another meanwhile.
  const auto target = this->target();
  // Naming the base class bypasses virtual dispatch; a plain query0() would come back here without
  // end.
  return target ? target->query0() : Callback::query0();
}
std::uint32_t CallbackDelegator::query1() {
  const auto target = this->target();
  return target ? target->query1() : Callback::query1();
}
ErrorAnswer CallbackDelegator::onDiskIoError(std::uint32_t disk, std::uint32_t operation, std::uint64_t sector,
                                             std::uint32_t count, const Common::Error& error) {
  const auto target = this->target();
  return target ? target->onDiskIoError(disk, operation, sector, count, error)
                : Callback::onDiskIoError(disk, operation, sector, count, error);
}
VolumeLockAnswer CallbackDelegator::onVolumeLockFailed(std::uint32_t holderId, std::uint32_t flags,
                                                       const std::vector<OpenFiles>& files,
                                                       const Common::Error& error) {
  const auto target = this->target();
  return target ? target->onVolumeLockFailed(holderId, flags, files, error)
                : Callback::onVolumeLockFailed(holderId, flags, files, error);
}
DiskLockAnswer CallbackDelegator::onDiskLockFailed(std::uint32_t disk, Common::WStringView owner,
                                                   const Common::Error& error) {
  const auto target = this->target();
  return target ? target->onDiskLockFailed(disk, owner, error) : Callback::onDiskLockFailed(disk, owner, error);
}
Common::WString CallbackDelegator::getLockOwnerName() {
  const auto target = this->target();
  return target ? target->getLockOwnerName() : Callback::getLockOwnerName();
}
void CallbackDelegator::onLockProgress(std::uint32_t holderId, std::uint32_t current, std::uint32_t total,
                                       std::uint32_t kind) {
  // There is nothing to answer, so without a target the report simply ends here.
  if (const auto target = this->target()) target->onLockProgress(holderId, current, total, kind);
}
void CallbackDelegator::onProgress(std::uint32_t holderId, bool running, std::uint32_t current, std::uint32_t total) {
  if (const auto target = this->target()) target->onProgress(holderId, running, current, total);
}
void CallbackDelegator::onEvent(std::uint32_t kind) {
  if (const auto target = this->target()) target->onEvent(kind);
}
void CallbackDelegator::onError(std::uint32_t disk, std::uint32_t holderId, std::uint32_t kind,
                                const Common::Error& error, bool flag) {
  if (const auto target = this->target()) target->onError(disk, holderId, kind, error, flag);
}
void CallbackDelegator::onBytesProgress(std::uint32_t done, std::uint32_t total, std::uint64_t bytes,
                                        std::int64_t savedBytes) {
  if (const auto target = this->target()) target->onBytesProgress(done, total, bytes, savedBytes);
}
void CallbackDelegator::onSnapshotEvent(std::uint32_t id, void* snapshot, bool begins) {
  if (const auto target = this->target()) target->onSnapshotEvent(id, snapshot, begins);
}
void CallbackDelegator::onModelChanged() {
  if (const auto target = this->target()) target->onModelChanged();
}
bool CallbackDelegator::requestReboot() {
  const auto target = this->target();
  return target ? target->requestReboot() : Callback::requestReboot();
}

// A value's own handler is found by the value itself.

static OperationTextHandler* handlerOf(std::uint64_t value) {
  // Only the lower 32 bits choose the handler: 0x500000007 is looked up as 7.
  return findOperationTextHandler(static_cast<std::uint32_t>(value));
}

bool CallbackDelegator::confirmOperation(std::uint32_t serial, std::uint64_t current, std::uint64_t& wanted) {
  // With a target its answer is final, even when it is false; the text handler isn't asked as
  // well.
  if (const auto target = this->target()) return target->confirmOperation(serial, current, wanted);
  // Looked up by the wanted value, not the current one, and before the call, which may change it.
  // The serial plays no part in this way.
  OperationTextHandler* handler = handlerOf(wanted);
  // Without a handler for the value the operation isn't confirmed.
  return handler && handler->confirmOperation(current, wanted);
}
void CallbackDelegator::queryOperation(std::uint32_t serial, std::uint64_t& current, std::uint64_t& wanted,
                                       std::uint64_t& duration) {
  if (const auto target = this->target()) return target->queryOperation(serial, current, wanted, duration);
  // If no handler is found, all three values stay as the caller set them.
  if (OperationTextHandler* handler = handlerOf(wanted)) handler->queryOperation(current, wanted, duration);
}
void CallbackDelegator::releaseOperation(std::uint32_t serial) {
  if (const auto target = this->target()) return target->releaseOperation(serial);
  // No value comes with a release, so the handler is found by the serial, through a lookup of its
  // own.
  if (OperationTextHandler* handler = findOperationTextHandlerByKind(serial)) handler->releaseOperation();
}

}  // namespace LuProcessor
