#include "platform/windows/thread_impersonation.h"

#include "common/trace.h"

namespace Windows {

static Common::Error traced(std::uint32_t code, std::uint32_t status, Common::Site site = {}) {
  Common::Error error = Common::ErrorRecord::create(code, site).addWin32Error(status);
  traceText(1, error);
  return error;
}

ThreadImpersonationScope::ThreadImpersonationScope(ThreadToken token) {
  LayerNT& layer = LayerNT::instance();
  if (const std::uint32_t status = layer.OpenThreadToken(saved_); status != 0) {
    saved_ = 0;
    if (status != noToken) throw traced(tokenUnreadable, status);
  }
  if (const std::uint32_t status = layer.RevertToSelf(); status != 0) {
    if (saved_) layer.CloseHandle(saved_);
    throw traced(revertFailed, status);
  }
  const std::uint32_t status = token ? layer.ImpersonateLoggedOnUser(token) : 0;
  if (status == 0) return;
  if (saved_) {
    if (const std::uint32_t second = layer.ImpersonateLoggedOnUser(saved_); second != 0) {
      traced(impersonationFailed, second);
    }
    layer.CloseHandle(saved_);
  }
  throw traced(impersonationFailed, status);
}

ThreadImpersonationScope::~ThreadImpersonationScope() {
  LayerNT& layer = LayerNT::instance();
  if (const std::uint32_t status = layer.RevertToSelf(); status != 0) traced(revertFailed, status);
  if (!saved_) return;
  if (const std::uint32_t status = layer.ImpersonateLoggedOnUser(saved_); status != 0) {
    traced(impersonationFailed, status);
  }
  layer.CloseHandle(saved_);
}

}  // namespace Windows
