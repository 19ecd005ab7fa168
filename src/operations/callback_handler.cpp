#include "operations/callback_handler.h"

#include "operations/callback_controller.h"
#include "processor/resource_string.h"
#include "processor/string.h"

namespace LuProcessor {

ErrorAnswer CallbackHandler::onDiskIoError(std::uint32_t, std::uint32_t, std::uint64_t, std::uint32_t,
                                           const Common::Error&) {
  return errorAbort;
}
VolumeLockAnswer CallbackHandler::onVolumeLockFailed(std::uint32_t, std::uint32_t, const std::vector<OpenFiles>&,
                                                     const Common::Error&) {
  return lockFails;
}
DiskLockAnswer CallbackHandler::onDiskLockFailed(std::uint32_t, Common::WStringView, const Common::Error&) {
  return diskLockCancels;
}
Common::WString CallbackHandler::getLockOwnerName() {
  return Processor::String(Processor::loadResourceString("product_name")).toWString();
}
bool CallbackHandler::confirmOperation(std::uint32_t, std::uint64_t, std::uint64_t&) { return false; }
void CallbackHandler::queryOperation(std::uint32_t, std::uint64_t&, std::uint64_t&, std::uint64_t&) {}

void CallbackHandler::onLockProgress(std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t) {}
void CallbackHandler::onProgress(std::uint32_t, bool, std::uint32_t, std::uint32_t) {}
void CallbackHandler::onEvent(std::uint32_t) {}
void CallbackHandler::onError(std::uint32_t, std::uint32_t, std::uint32_t, const Common::Error&, bool) {}
void CallbackHandler::onBytesProgress(std::uint32_t, std::uint32_t, std::uint64_t, std::int64_t) {}
void CallbackHandler::onSnapshotEvent(std::uint32_t, void*, bool) {}
void CallbackHandler::releaseOperation(std::uint32_t) {}
void CallbackHandler::onModelChanged() {}

void Callback::registerCallback() { CallbackController::instance().push(this); }
void Callback::unregisterCallback() { CallbackController::instance().remove(this); }
bool Callback::isRegistered() const { return CallbackController::instance().contains(this); }

}  // namespace LuProcessor
