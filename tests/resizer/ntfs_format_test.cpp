// The pure functions over NTFS's bytes.
#include <gmock/gmock.h>

#include "resizer/errors.h"
#include "resizer/ntfs/lznt1.h"
#include "resizer/ntfs/runlist.h"
#include "resizer/ntfs/update_sequence.h"

namespace {

using namespace resizer::Ntfs;
using namespace std::string_literals;

// Zeroes inside the text survive only if the caller passes a std::string, as the suffix s makes
// one. A plain literal would end at its first zero.
std::vector<std::byte> bytesOf(std::string_view text) {
  const auto bytes = std::as_bytes(std::span(text));
  return {bytes.begin(), bytes.end()};
}

TEST(Lznt1, DecodesWhatIsSoundAndZeroesTheRest) {
  // `sixteen` is two groups of a zero flag byte and eight literals. Behind 16 bytes a copy word
  // still has 4 bits of distance, so 0xF000 means 16 back, 3 long. Behind 17 it has 5, so 0x8000
  // means 17 back, 3 long. Both repeat "abc".
  const std::string page(4096, 'p'), sixteen = "\0abcdefgh\0ijklmnop"s;
  const struct {
    const char* what;
    std::string input, output;
  } cases[] = {
      {"nothing", "\xFF\x3F", ""},
      {"the end mark", "\0\0\xFF\x3F"s + page, ""},
      {"a stored chunk", "\xFF\x3F" + page, page},
      {"a stored chunk that is too short", "\xFE\x3F" + page, ""},
      {"a copy of itself",
       "\x03\xB0\x02"
       "a\x07\x00"s,
       std::string(11, 'a')},
      {"a copy from before the start",
       "\x04\xB0\x02"
       "a\x00\x10"
       "b"s,
       "a"},
      {"4 bits of distance after 16 bytes", "\x14\xB0" + sixteen + "\x01\x00\xF0"s, "abcdefghijklmnopabc"},
      {"5 bits after 17", "\x15\xB0" + sixteen + "\x02q\x00\x80"s, "abcdefghijklmnopqabc"},
      {"a short chunk before another", "\x01\xB0\0a\x01\xB0\0b"s, "a" + std::string(4095, '\0') + "b"},
  };
  for (const auto& each : cases) {
    // 0xEE betrays bytes that the decoder left alone. There is room for two chunks, as the second
    // starts at 4096 even if the first gave one byte.
    std::vector<std::byte> output(8192, std::byte{0xEE}), expected = bytesOf(each.output);
    expected.resize(output.size());
    resizer::Lznt1Decompress(output, bytesOf(each.input));
    EXPECT_TRUE(output == expected) << each.what;
  }
}

// Numbers are signed, so a length of 0x80 takes two bytes and 0x80000000 takes five. The hole has
// no offset and doesn't move the base: the third run counts -0x80 from the first and fits one
// byte, the fourth counts -0x81 from the third and needs two.
TEST(RunlistWriter, TakesTheFewestBytesAndCountsFromTheLastRealRun) {
  std::vector<std::byte> bytes;
  RunlistWriter writer(bytes);
  constexpr auto hole = resizer::Ntfs::Run::hole;
  for (const auto& run : {resizer::Ntfs::Run{0x80000000, 0x80}, {hole, 1}, {0x7FFFFF80, 0x7F}, {0x7FFFFEFF, 1}}) {
    writer.Add(run);
  }
  writer.Finish();
  EXPECT_EQ(bytes, bytesOf("\x52\x80\0\0\0\0\x80\0"
                           "\x01\x01"
                           "\x11\x7F\x80"
                           "\x21\x01\x7F\xFF"
                           "\0"s));
}

// The record's number is 0xFFFF. The next would be 0, which is skipped, so 1 goes to the end of
// both sectors. A 2 there means that a sector comes from another write. Unpatching puts the saved
// bytes back.
TEST(UpdateSequence, SkipsZeroAndTellsATornWrite) {
  std::vector<std::byte> record = bytesOf("FILE\x08\0\x03\0\xFF\xFF"s + std::string(1014, 'x'));
  ASSERT_TRUE(PatchRecord(record));
  EXPECT_EQ(Common::ByteView(record).at<u16>(1022)->value(), 1);
  std::vector<std::byte> torn = record;
  torn[1022] = std::byte{2};
  EXPECT_FALSE(UnpatchRecord(torn, sizeof(MultiSectorHeader)));
  ASSERT_TRUE(UnpatchRecord(record, sizeof(MultiSectorHeader)));
  EXPECT_EQ(record[1022], std::byte{'x'});
}

}  // namespace
