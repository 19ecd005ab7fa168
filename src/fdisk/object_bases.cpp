#include "fdisk/object_bases.h"

#include <atomic>
#include <cstdarg>
#include <cstdio>

#include "common/trace.h"

namespace Fdisk {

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

Common::Error SimpleDiskRestricted::io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) {
  if (mode_ == refused) return Common::ErrorRecord::create(Common::ErrorCode::portionRefused);
  if (mode_ > refused) return Common::ErrorRecord::create(Common::ErrorCode::operationNotSupported);
  if (!disk_) throw Error(Common::ErrorCode::noDisk);
  return disk_->io(operation, first, buffer, count);
}

void logPrintf(const char* format, ...) {
  char text[1024];
  std::va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  traceMessageA(1, 16, 0, text);
}

void logText(const char* text) { traceMessageA(1, 16, 0, text); }

}  // namespace Fdisk
