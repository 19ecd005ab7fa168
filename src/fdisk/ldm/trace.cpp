/*
 * Writes trace lines and supplies times and random GUIDs. The functions for GUIDs and dumps build
 * their whole text first and hand it to ldmTrace, so its switches and its limit on length hold for
 * them too.
 */
#include "fdisk/ldm/trace.h"

#include <chrono>
#include <cstdarg>
#include <cstdio>
#include <string>

#include "common/guid.h"
#include "common/trace.h"

namespace Fdisk::Ldm {

namespace {

constexpr int traceLevel = 1, traceModule = 12;

void appendHex(std::string& text, std::uint8_t byte) {
  constexpr char digits[] = "0123456789ABCDEF";
  text += {digits[byte >> 4], digits[byte & 15]};
}

}  // namespace

void ldmTrace(const char* format, ...) {
  if (!ldmTraceEnabled || !tracesLevel(traceLevel)) return;
  char line[1024];
  std::va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(line, sizeof line, format, arguments);
  va_end(arguments);
  traceMessageA(traceLevel, traceModule, 0, line);
}

void ldmTraceGuid(const char* caption, const RecordGuid& guid) {
  std::string text;
  for (std::size_t i = 0; i < guid.size(); ++i) {
    if (i != 0 && i % 4 == 0) text += '-';
    appendHex(text, guid[i]);
  }
  ldmTrace("%s%s", caption, text.c_str());
}

void ldmTraceDump(const char* caption, std::span<const std::byte> bytes) {
  if (!ldmDumpEnabled) return;
  std::string text;
  for (std::size_t i = 0; i < bytes.size(); ++i) {
    appendHex(text, std::to_integer<std::uint8_t>(bytes[i]));
    // A row of 16 bytes takes 49 characters, so ldmTrace's limit leaves about 20 rows of a long
    // dump.
    text += i % 16 == 15 ? " \n" : " ";
  }
  ldmTrace("%s\n%s", caption, text.c_str());
}

std::uint64_t ldmNow() {
  using Steps = std::chrono::duration<std::uint64_t, std::ratio<1, 10'000'000>>;
  // The system clock counts from 1970. Its zero becomes 116,444,736,000,000,000 steps here.
  constexpr std::chrono::seconds before1970(11'644'473'600);
  return (std::chrono::duration_cast<Steps>(std::chrono::system_clock::now().time_since_epoch()) + before1970).count();
}

RecordGuid makeRandomGuid() {
  RecordGuid guid;
  Common::randomBytes(guid.data(), guid.size());
  guid[6] = (guid[6] & 0x0F) | 0x40;  // version 4
  // The top two bits become binary 10, the variant that belongs with the version: 0xFF turns into
  // 0xBF.
  guid[8] = (guid[8] & 0x3F) | 0x80;
  return guid;
}

}  // namespace Fdisk::Ldm
