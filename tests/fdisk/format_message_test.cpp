/*
 * Feeds a table of patterns and arguments to FormatMessage and compares the texts that come out.
 * Arguments go in one at a time, in the order of their numbers, before the text is asked for. A
 * placeholder without its argument stays as it is written: {1}-{0} with a alone gives {1}-a.
 */
#include "fdisk/format_message.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

TEST(FormatMessage, FillsItsPlaceholders) {
  const struct {
    const char16_t* pattern;
    std::vector<Common::WString> arguments;
    const char16_t* result;
  } cases[] = {
      {u"HD({0},{1},{2},{3})", {u"1", u"2", u"3", u"4"}, u"HD(1,2,3,4)"},
      {u"{0}{0}", {u"x"}, u"xx"},
      {u"{1}-{0}", {u"a"}, u"{1}-a"},
      {u"{1}-{0}", {u"a", u"b"}, u"b-a"},
      {u"0x{0,number,hex}", {u"4294967296"}, u"0x100000000"},
      {u"{0, number }", {u"255"}, u"255"},
      {u"{0,bytesize,1}", {u"1536"}, u"1.5 KB"},
      {u"{0,bytesize,2}", {u"1023"}, u"1023.00 bytes"},
      {u"{0,bytesize,0}", {u"18446744073709551615"}, u"15 "},
      {u"{0,currency,2}", {u"3.14159"}, u"3.14"},
      {u"{0,currency,2}", {u"3"}, u"3"},
      {u"{0,choice,0#none|1#one|1<many}", {u"0"}, u"none"},
      {u"{0,choice,0#none|1#one|1<many}", {u"7"}, u"many"},
      {u"{0,choice,5>small|5#five}", {u"2"}, u"small"},
      {u"{0,choice,0#|0#zero}", {u"0"}, u"zero"},
      {u"{0,choice,none}", {u"0"}, u""},
      {u"{0,choice,7|1#seven}", {u"7"}, u"seven"},
      {u"{0,choice,1#\uF800a|b\uF800|1<more}", {u"1"}, u"a|b"},
      {u"{abc} {} {7}", {u"x"}, u"{abc} {} {7}"},
      {u"-{0,nosuchtype}-", {u"x"}, u"--"},
      {u"{0,number,hex,x}", {u"10"}, u"Ax}"},
      {u"{0} {1", {u"x", u"y"}, u"x {1"},
      {u"{0}", {u"{0}"}, u"{0}"},
  };
  for (const auto& [pattern, arguments, result] : cases) {
    // Arguments add up in a message, so each case needs a new one.
    Fdisk::FormatMessage message(pattern);
    for (const Common::WString& argument : arguments) message.arg(argument);
    // All cases fail at this one line, so the pattern has to tell which it was.
    EXPECT_EQ(message.text(), result) << Common::toUtf8(pattern);
  }
}

}  // namespace
