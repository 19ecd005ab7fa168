/*
 * Formats printf-style messages, indents them by a nesting depth that the whole file shares, and
 * hands them to the common trace. TraceScope raises the depth after its first line and lowers it
 * before its last, so the two line up and what comes between stands two spaces further in.
 */
#include "boot/views/trace.h"

#include <cstdarg>
#include <cstdio>

#include "common/trace.h"

namespace kel {

namespace {

constexpr int detailLevel = 1, stepLevel = 2, warningLevel = 3;
constexpr std::size_t longestLine = 1023, widestIndent = 512;

std::size_t depth = 0;

[[gnu::format(printf, 1, 0)]] std::string indentedLine(const char* format, std::va_list arguments) {
  char text[longestLine + 1];
  if (std::vsnprintf(text, sizeof text, format, arguments) < 0) text[0] = 0;
  // Depth 256 still gets its 512 spaces; from 257 on the indent is dropped, which leaves the text
  // room within the line.
  return std::string(2 * depth <= widestIndent ? 2 * depth : 0, ' ') + text;
}

void writeLine(const std::string& line) {
  // Cuts again, because the indent and the scope's suffix were added after the text was formatted.
  traceMessageA(detailLevel, traceModule, 0, line.substr(0, longestLine).c_str());
}

}  // namespace

void trace(const char* format, ...) {
  std::va_list arguments;
  va_start(arguments, format);
  writeLine(indentedLine(format, arguments));
  va_end(arguments);
}

void traceText(Common::WStringView text) { traceMessage(stepLevel, traceModule, 0, text); }

void traceFailure(const Common::Error& error) {
  // The leading :: is needed, as kel's own traceText would hide the common one.
  if (error.failed()) ::traceText(warningLevel, error);
}

TraceScope::TraceScope(const char* format, ...) {
  std::va_list arguments;
  va_start(arguments, format);
  text_ = indentedLine(format, arguments);
  va_end(arguments);
  writeLine(text_ + " begin");
  ++depth;
}

TraceScope::~TraceScope() {
  --depth;
  writeLine(text_ + " end");
}

std::string describeComputer(const ComputerPtr& computer) {
  if (computer->isLocal()) return "Computer - local";
  return computer->getEngineFlag7() ? "Computer - emulated" : "Computer - archive";
}

std::string describeDisk(const DiskPtr& disk) {
  std::string text = "Disk";
  if (const ComputerPtr computer = disk->getComputer(); computer && computer->getEngineValue209() == 0) {
    text += " BIOS num - " + std::to_string(disk->getBiosNumber());
  }
  if (const Common::Guid guid = disk->getDiskGuid(); !guid.isZero()) text += " GUID - " + guid.toString();
  // Written as signed: 0xFFFFFFFF appears as -1.
  return text + " NtSignature - " + std::to_string(static_cast<std::int32_t>(disk->getEngineValue261()));
}

std::string describePartition(const PartitionPtr& partition) {
  return "Partition num - " + std::to_string(partition->getNumber(0));
}

}  // namespace kel
