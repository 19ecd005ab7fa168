// The trace log: one for the program, off until a sink is set.
#pragma once

#include <functional>

#include "common/error.h"
#include "common/text.h"

struct TraceEntry {
  int level;
  int module;
  int tag;
  Common::WString text;
};

/// The higher the level, the graver: 1 details, 2 steps, 3 warnings, 4 errors. Entries below the threshold are dropped
/// before their text is made.
void setTraceLog(int threshold, std::function<void(const TraceEntry&)> sink);
bool tracesLevel(int level);

void traceMessage(int level, int module, int tag, Common::WStringView text);
void traceMessageA(int level, int module, int tag, const char* text);
/// Formats at most two numbers into the text, printf style.
void traceMessageExA(int level, int module, int tag, const char* format, int first = 0, int second = 0);
void traceText(int level, const Common::Error& error);
void traceText(int level, const char* text);
