/*
 * Hands out object numbers, guards a disk behind an access mode and sends text to the trace log. A
 * restricted disk copies sector size, last sector and geometry once, when it is built, and asks
 * checkAccess before it passes a read or write on. The printf-style functions differ only in the
 * module number that they give to traceDetail.
 */
#include "fdisk/object_bases.h"

#include <atomic>
#include <cstdarg>
#include <cstdio>

#include "common/trace.h"

namespace Fdisk {

// The first number is 1, so 0 isn't handed out until the 32-bit counter wraps. The atomic
// increment gives threads different numbers.
std::uint32_t IdObject::nextId() {
  static std::atomic<std::uint32_t> last{0};
  return ++last;
}

SimpleDiskRestricted::SimpleDiskRestricted(SimpleDisk* disk, std::uint32_t mode) : disk_(disk), mode_(mode) {
  if (!disk) return;
  sectorSize_ = disk->sectorSize();
  lastSector_ = disk->lastSector();
  geometry_ = disk->geometry();
}

// Refusals by mode are returned as errors: mode 1 refuses only writes, mode 2 everything, and 3 or
// more counts as unsupported.
Common::Error SimpleDiskRestricted::checkAccess(IoOp operation) const {
  if (mode_ > refused) return coreError(Common::ErrorCode::operationNotSupported);
  if (mode_ == refused || (mode_ == readOnly && operation == IoOp::Write)) {
    return coreError(Common::ErrorCode::portionRefused);
  }
  // Thrown, not returned, and only after the mode has allowed the access. Callers may use disk_
  // once this has succeeded.
  if (!disk_) throw Error(Common::ErrorCode::noDisk);
  return {};
}

Common::Error SimpleDiskRestricted::io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) {
  const Common::Error refusal = checkAccess(operation);
  return refusal.failed() ? refusal : disk_->io(operation, first, buffer, count);
}

Common::Error SimpleDiskRestricted::readExactly(std::uint64_t first, void* buffer, std::uint64_t count) {
  const Common::Error refusal = checkAccess(IoOp::Read);
  return refusal.failed() ? refusal : disk_->readExactly(first, buffer, count);
}

enum TraceModule : int { coreModule = 16, mbrModule = 30, gptModule = 32 };

[[gnu::format(printf, 2, 0)]] static void traceDetail(TraceModule module, const char* format, std::va_list arguments) {
  char text[1024];
  std::vsnprintf(text, sizeof text, format, arguments);
  traceMessageA(1, module, 0, text);
}

void logPrintf(const char* format, ...) {
  std::va_list arguments;
  va_start(arguments, format);
  traceDetail(coreModule, format, arguments);
  va_end(arguments);
}

void mbrTrace(const char* format, ...) {
  std::va_list arguments;
  va_start(arguments, format);
  traceDetail(mbrModule, format, arguments);
  va_end(arguments);
}

void gptTrace(const char* format, ...) {
  std::va_list arguments;
  va_start(arguments, format);
  traceDetail(gptModule, format, arguments);
  va_end(arguments);
}

void logText(const char* text) { traceMessageA(1, coreModule, 0, text); }

}  // namespace Fdisk
