/*
 * Passes log entries to one sink shared by the whole program. Narrow, formatted and error texts
 * are turned into wide text and end in traceMessage, which calls the sink under a lock. The
 * threshold is atomic and read without that lock, so a dropped entry costs little.
 */
#include "common/trace.h"

#include <atomic>
#include <cstdio>
#include <limits>
#include <mutex>

namespace {

constexpr int off = std::numeric_limits<int>::max();
std::atomic<int> threshold{off};
std::mutex sinkLock;
std::function<void(const TraceEntry&)> sink;

}  // namespace

void setTraceLog(int newThreshold, std::function<void(const TraceEntry&)> newSink) {
  const std::scoped_lock lock(sinkLock);
  threshold = newSink ? newThreshold : off;
  sink = std::move(newSink);
}

bool tracesLevel(int level) { return level >= threshold; }

void traceMessage(int level, int module, int tag, Common::WStringView text) {
  if (!tracesLevel(level)) return;
  const std::scoped_lock lock(sinkLock);
  // Tested again because setTraceLog may have removed the sink since the level was checked. The
  // lock is held during the call and isn't recursive, so the sink must not trace.
  if (sink) sink({level, module, tag, Common::WString(text)});
}

void traceMessageA(int level, int module, int tag, const char* text) {
  if (tracesLevel(level)) traceMessage(level, module, tag, Common::fromUtf8(text));
}

void traceMessageExA(int level, int module, int tag, const char* format, int first, int second) {
  if (!tracesLevel(level)) return;
  char text[1024];
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wformat-nonliteral"
  // Longer text is cut to 1023 characters.
  std::snprintf(text, sizeof text, format, first, second);
#pragma GCC diagnostic pop
  traceMessageA(level, module, tag, text);
}

void traceText(int level, const Common::Error& error) {
  if (!tracesLevel(level)) return;
  for (Common::Error record = error; record.failed(); record = record.cause()) {
    char code[16];
    std::snprintf(code, sizeof code, "0x%X ", record.code());
    traceMessage(level, 0, static_cast<int>(record.code()), Common::wideDup(code) + record.describe());
  }
}

void traceText(int level, const char* text) { traceMessageA(level, 0, 0, text); }
