/*
 * Turns errors with their causes into text for the user, through the fields of a message pattern
 * and through describeError and errorMessage. The tests build chains by hand and compare the whole
 * text, so the order of lines, the codes in brackets and the line breaks all count. A text may
 * come from the error itself, from its code, from a fallback set for the whole program, or from a
 * cause.
 */
#include "processor/error_format.h"

#include <gtest/gtest.h>

#include "processor/message_format.h"

namespace Processor {
namespace {

using Common::ErrorRecord;

std::string format(const char16_t* pattern, const Common::Error& error) {
  return formatMessageArg(pattern, error).toUtf8();
}

TEST(ErrorFormat, TellsTheWholeChain) {
  Common::Error error = ErrorRecord::createWide(0x100401, u"The disk can't be used.");
  // This error brings no text, so its line comes from its code. The errno adds a third line, and
  // the advice goes last although it was set on the cause.
  Common::Error cause = ErrorRecord::create(0x40011);
  cause.setField("path", std::string("/etc/fstab"));
  cause.setField("advice", Common::WString(u"Try again."));
  cause.addErrno(5);
  error.setCause(cause);

  EXPECT_EQ(format(u"{0}", error),
            "The disk can't be used. (0x100401)\n"
            "There is no such file or folder. (0x40011, /etc/fstab)\n"
            "Input/output error (0x80070017)\n"
            "Try again.");
  EXPECT_EQ(format(u"{0,error,message}", error), "The disk can't be used.");
  EXPECT_EQ(format(u"{0,error,description}", error),
            "The disk can't be used.\nThere is no such file or folder.\nInput/output error");
  EXPECT_EQ(format(u"{0,error,advice}", error), "Try again.");
  // An empty error fills its fields with nothing; it doesn't leave them standing.
  EXPECT_EQ(format(u"[{0}{0,error,message}{0,error,advice}]", {}), "[]");
}

TEST(ErrorFormat, DescribesTheFirstErrorThatSaysSomething) {
  // Status 5 is kept in its wrapped form, 0x80070000 + 5.
  const ErrorDescription wrapped = describeError(ErrorRecord::createSystemStatus(5));
  EXPECT_EQ(wrapped.code, 0x80070005);
  EXPECT_EQ(wrapped.message.toUtf8(), "Access was denied, or the file is in use.");

  const ErrorDescription silent = describeError(ErrorRecord::create(0x123456));
  EXPECT_EQ(silent.code, 0x123456U);
  EXPECT_EQ(silent.message.toUtf8(), "Something went wrong (error 0x123456).");

  EXPECT_EQ(describeError({}).message.toUtf8(), "");
}

TEST(ErrorFormat, AsksTheFallbackBeforeTheCause) {
  Common::Error error = ErrorRecord::create(0x70003);
  error.setCause(ErrorRecord::createWide(0x40001, u"cause"));
  EXPECT_EQ(errorMessage(error).toUtf8(), "cause");
  // Code 0x70003 has no text of its own, so the cause spoke for it until now. For other codes this
  // fallback gives an empty text, which must not hide the one they have.
  setErrorTextFallback([](const Common::Error& asked) { return String(asked.code() == 0x70003 ? u"fallback" : u""); });
  EXPECT_EQ(errorMessage(error).toUtf8(), "fallback");
  EXPECT_EQ(errorMessage(ErrorRecord::create(0x4000C)).toUtf8(), "The disk is write-protected.");
  // The fallback outlives the test unless it is taken off.
  setErrorTextFallback(nullptr);
}

}  // namespace
}  // namespace Processor
