/*
 * Checks files that live in memory: one that grows as it is written, and one that shows a given
 * range of bytes. Calls leave their failure in the file, where the first one stays until takeError
 * hands it out and clears it.
 */
#include "common/file_object.h"

#include <gtest/gtest.h>

#include "common/error_codes.h"

namespace {

namespace ErrorCode = Common::ErrorCode;

TEST(MemoryFile, GrowsAndKeepsItsFirstError) {
  const auto file = Common::MemoryFile::create();
  file->writeAll("hello", 5);
  // Going past the end is allowed: the byte written at 8 makes the size 9, and 5 to 7 read as
  // zeros.
  EXPECT_EQ(file->seek(8), 8U);
  file->writeAll("!", 1);
  EXPECT_EQ(file->getSize(), 9U);
  EXPECT_EQ(file->seekRelative(0), 9U);
  char text[9];
  file->rewind();
  file->readAll(text, 9);
  EXPECT_EQ(std::string(text, 9), std::string("hello\0\0\0!", 9));
  EXPECT_FALSE(file->hasError());

  file->readAll(text, 1);
  EXPECT_EQ(file->error().code(), ErrorCode::fileEnd);
  EXPECT_EQ(file->error().describe(), u"The file ended too early.");
  ControlRequest unknown{controlCode("????")};
  // This refusal leaves no trace while fileEnd is still kept; after takeError the same request
  // brings fileNotSupported.
  file->control(unknown);
  EXPECT_EQ(file->takeError().code(), ErrorCode::fileEnd);
  EXPECT_FALSE(file->hasError());
  file->control(unknown);
  EXPECT_EQ(file->takeError().code(), ErrorCode::fileNotSupported);

  file->setSize(2);
  EXPECT_EQ(file->seekFromEnd(-1), 1U);
  file->seekRelative(-2);
  EXPECT_EQ(file->takeError().code(), ErrorCode::filePosition);
}

TEST(MemoryFile, NeverClaimsToHoldALock) {
  const auto file = Common::MemoryFile::create();
  file->lockRangeShared(0, 1, false);
  EXPECT_EQ(file->takeError().code(), ErrorCode::fileNotSupported);
  file->lockRangeExclusive(0, 1, false);
  EXPECT_EQ(file->takeError().code(), ErrorCode::fileNotSupported);
  file->unlockRange(0, 1);
  EXPECT_EQ(file->takeError().code(), ErrorCode::fileNotSupported);
}

TEST(BufferFile, ReadsItsRangeOnly) {
  const auto file = makeBufferFile("abcdef", 3);
  char text[6];
  std::size_t done = 0;
  file->read(text, sizeof text, done);
  EXPECT_EQ(std::string(text, done), "abc");
  // From the highest position, adding the length to read would overflow, so an end check written
  // as a sum would fail here.
  file->seek(~std::uint64_t{0});
  file->read(text, sizeof text, done);
  EXPECT_EQ(done, 0U);
}

}  // namespace
