/*
 * Fills the fields of message patterns and writes numbers and sizes as the user reads them. Most
 * checks are rows of a table that go through the same call and are compared as UTF-8. A formatter
 * that can't do its work returns false and leaves the output text as it was, while a pattern's
 * unknown fields stay in the result as they are written.
 */
#include "processor/message_format.h"

#include <gtest/gtest.h>

#include "common/catalogue.h"
#include "processor/number_format.h"
#include "processor/size_format.h"

namespace Processor {
namespace {

std::string format(const char* pattern, std::initializer_list<Variant> arguments) {
  return formatMessage(Common::fromUtf8(pattern), arguments).toUtf8();
}

TEST(MessageFormat, FillsFields) {
  const Common::Error noSpace = Common::ErrorRecord::create(0x40004);
  // Each row has one argument, so {1} names none and stays. Inserted text isn't searched for
  // fields again, but the branches of a bool field are. Bars inside inner braces don't part the
  // branches: {0,bool,{0,bool,a|b}{x|}|c} with 1 takes "{0,bool,a|b}{x|}", which gives "a{x|}". An
  // empty text counts as false, and without a bar false gives nothing.
  const struct {
    const char* pattern;
    Variant value;
    const char* text;
  } cases[] = {
      {"no field", 1, "no field"},
      {"{0}", 1234567, "1,234,567"},
      {"{0}", -1234, "-1,234"},
      {"{0}", ~std::uint64_t{0}, "18,446,744,073,709,551,615"},
      {"{0,number}", 999U, "999"},
      {"{0,number,plain}", 1234567, "1234567"},
      {"0x{0,number,hex}", 0xFACEU, "0xFACE"},
      {"{0,number,hex}", 0, "0"},
      {"<{0}>", u"Bücher", "<Bücher>"},
      {"<{0,string}>", u"{0}{1,bool,a|b}", "<{0}{1,bool,a|b}>"},
      {"{0,size}", 512, "512 bytes"},
      {"{0,size}", 500107862016U, "465.76 GB"},
      {"{0,bool,yes|no}", true, "yes"},
      {"{0,bool,yes|no}", false, "no"},
      {"a{0,bool,, b}", false, "a"},
      {"a{0,bool,, b}", true, "a, b"},
      {"{0,bool,on {0}|off}", u"sda1", "on sda1"},
      {"{0,bool,on {0}|off}", u"", "off"},
      {"{0,bool,{0,bool,a|b}{x|}|c}|d", 1, "a{x|}|d"},
      {"{0,error,message}", noSpace, "There isn't enough free space."},
      {"{0,error,code}", noSpace, "0x40004"},
      // What isn't a field stays.
      {"{1} {} {a} {0x} { {-0} {0000}", 5, "{1} {} {a} {0x} { {-0} {0000}"},
      {"{0,fraction} {0,number,octal} {a {0}}", 5, "{0,fraction} {0,number,octal} {a 5}"},
      {"{0", 5, "{0"},
  };
  for (const auto& test : cases) EXPECT_EQ(format(test.pattern, {test.value}), test.text) << test.pattern;
}

TEST(MessageFormat, TakesManyArgumentsAndItsOwnResult) {
  // Argument 1 chooses the branch, which in turn uses arguments 0 and 2.
  EXPECT_EQ(format("{1,bool,from {0} to {2}|in {0}}; {3,number,plain}", {u"a", true, u"b", 1000}), "from a to b; 1000");

  String text = u"{0}/{0}";
  // The same string is pattern, argument and output, so the output must not be touched before the
  // others have been read.
  MessageFormat::create()->format(text, text, std::begin({Variant(text)}), 1);
  EXPECT_EQ(text.toUtf8(), "{0}/{0}/{0}/{0}");
}

TEST(MessageFormat, EveryTextOfTheCatalogueHasOnlyFieldsThatExist) {
  // 64 arguments serve every index up to 63. The value 1 adds no brace, so one that is left comes
  // from a field that wasn't understood.
  const std::vector<Variant> arguments(64, Variant(1));
  for (const auto& [id, pattern] : MessageCatalogue::entries()) {
    const std::string text = formatMessage(pattern, arguments.data(), arguments.size()).toUtf8();
    EXPECT_EQ(text.find_first_of("{}"), std::string::npos) << id << ": " << text;
  }
}

TEST(SizeFormat, ChoosesUnitsAndRounds) {
  const auto sizes = SizeFormat::create();
  // Precision -1 gives up to two places without closing zeros, while 3 keeps them all. The unit is
  // chosen before rounding: 1048575 bytes are 1023.999 KB and become "1,024 KB", not 1 MB. Lowest
  // unit 1 forces KB, so 1023 bytes round to "1 KB". TB is the largest unit, whatever the size.
  const struct {
    double bytes;
    unsigned lowest;
    int precision;
    const char* text;
  } cases[] = {
      {0, 0, -1, "0 bytes"},
      {1023, 0, -1, "1,023 bytes"},
      {1024, 0, -1, "1 KB"},
      {1023, 1, -1, "1 KB"},
      {1536, 0, -1, "1.5 KB"},
      {100 * 1048576.0, 0, -1, "100 MB"},
      {1048576.0 - 1, 0, -1, "1,024 KB"},
      {1000204886016, 0, -1, "931.51 GB"},
      {18000207937536, 0, -1, "16.37 TB"},
      {1e19, 0, -1, "9,094,947.02 TB"},
      {1536, 0, 0, "2 KB"},
      {1048576, 0, 3, "1.000 MB"},
  };
  for (const auto& test : cases) {
    String text;
    EXPECT_TRUE(sizes->format(text, test.bytes, sizes->chooseUnit(test.bytes, test.lowest), test.precision));
    EXPECT_EQ(text.toUtf8(), test.text);
  }
  String text = u"kept";
  // The units run from 0 for bytes to 4 for TB, so 5 is refused.
  EXPECT_FALSE(sizes->format(text, 1, 5));
  EXPECT_EQ(text.toUtf8(), "kept");
}

TEST(NumberFormat, FillsUpAndRefusesTexts) {
  String text;
  EXPECT_TRUE(NumberFormat::create(hexNumber)->format(text, 0xAB, 4));
  EXPECT_EQ(text.toUtf8(), "00AB");
  EXPECT_TRUE(NumberFormat::create(7)->format(text, 12345));
  EXPECT_EQ(text.toUtf8(), "12345");
  // Even a text made of digits isn't taken as a number.
  EXPECT_FALSE(NumberFormat::create(languageNumber)->format(text, u"12"));
  EXPECT_EQ(text.toUtf8(), "12345");
}

}  // namespace
}  // namespace Processor
