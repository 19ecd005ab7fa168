/*
 * Follows errors from their making to the trace log: causes chain up, copies stay apart, and
 * numbers of the system are carried along in one common form. The log stays set after the call
 * that sets it, so a test must take it away again.
 */
#include "common/error.h"

#include <gtest/gtest.h>

#include <cerrno>

#include "common/error_codes.h"
#include "common/trace.h"

namespace Common {
namespace {

TEST(Error, KeepsItsChainAndLeavesCopiesAlone) {
  EXPECT_TRUE(ErrorRecord::create(0).ok());
  EXPECT_TRUE(noErrorRecord.ok());

  Error error = ErrorRecord::createWide(0x10, u"outer");
  const Error before = error;
  error.setCause(ErrorRecord::createNarrow(0x20, "inner")).setField("path", std::string("/a"));
  error.setCause(ErrorRecord::create(0x30));  // goes behind the last
  EXPECT_EQ(error.cause().describe(), u"inner");
  EXPECT_EQ(error.cause().cause().code(), 0x30U);
  EXPECT_EQ(error.find(0x30).code(), 0x30U);
  EXPECT_TRUE(error.find(0x40).ok());
  EXPECT_EQ(std::get<std::string>(*error.field("path")), "/a");
  EXPECT_EQ(error.field("name"), nullptr);
  EXPECT_TRUE(before.cause().ok());
  EXPECT_EQ(before.field("path"), nullptr);

  Error empty;
  // An error without a code takes over the cause itself, so the code is 0x10 at once and not one
  // link further down.
  empty.setCause(error);
  EXPECT_EQ(empty.code(), 0x10U);
  EXPECT_NE(ErrorRecord::create(1).site(), ErrorRecord::create(1, Site("elsewhere.cpp", 7)).site());
}

TEST(Error, CarriesTheSystemsNumbers) {
  const auto systemCode = [](const Error& error) {
    return std::get<std::int64_t>(*error.find(ErrorCode::operatingSystem).field("code"));
  };
  // 0x80070000 marks a Win32 number, so 5 becomes 0x80070005, and EACCES comes to the same 5.
  EXPECT_EQ(systemCode(ErrorRecord::createSystemStatus(5)), 0x80070005);
  EXPECT_EQ(systemCode(ErrorRecord::create(1).addErrno(EACCES)), 0x80070005);
  EXPECT_EQ(systemCode(ErrorRecord::create(1).addHResult(static_cast<std::int32_t>(0x80042301))), 0x80042301);
  // The added bit 0x10000000 tells an NT status from other results: 0xC0000100 becomes 0xD0000100.
  EXPECT_EQ(systemCode(ErrorRecord::create(1).addNtStatus(0xC0000100)), 0xD0000100);
  EXPECT_EQ(win32ToFileError(errnoToWin32(ENOSPC), 0), ErrorCode::fileNoSpace);
  EXPECT_EQ(win32ToFileError(errnoToWin32(EIO), ErrorCode::fileReadFailed), ErrorCode::fileReadFailed);
}

TEST(Trace, TakesWhatReachesTheThreshold) {
  traceText(4, "off");
  std::vector<std::string> texts;
  setTraceLog(3, [&](const TraceEntry& entry) { texts.push_back(toUtf8(entry.text)); });
  traceText(2, "details");
  traceMessageExA(3, 1, 2, "%d of %d", 4, 5);
  // Each link of the chain makes an entry of its own; the cause has no text, so its entry ends in
  // the blank behind the number.
  traceText(4, ErrorRecord::createWide(0xAB, u"broken").setCause(ErrorRecord::create(0xCD)));
  // The log's function refers to texts, so it must go before texts does.
  setTraceLog(0, nullptr);
  traceText(4, "off");
  EXPECT_EQ(texts, (std::vector<std::string>{"4 of 5", "0xAB broken", "0xCD "}));
}

}  // namespace
}  // namespace Common
