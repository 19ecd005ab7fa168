// What the records, bitmaps and indexes of the NTFS driver offer beyond the needs of its files and directories.
#include <gmock/gmock.h>

#include "fsdrivers/ntfs/attributes/nonres_attribute.h"
#include "fsdrivers/ntfs/log_file.h"
#include "fsdrivers/ntfs/ntfs_directory.h"
#include "fsdrivers/ntfs/ntfs_driver.h"
#include "fsdrivers/ntfs_judges.h"

namespace {

using namespace ntfs;
using namespace Common::ErrorCode;
using testing::ElementsAre;
using testing::FieldsAre;

template <class Work>
std::uint32_t codeOf(Work work) {
  return NewHandlerGuard::run(work).code();
}

class NtfsRecords : public testing::Test {
 protected:
  NTFSDriver& driver() { return static_cast<NTFSDriver&>(*driver_); }
  NTFSDirectory& root() { return static_cast<NTFSDirectory&>(*driver_->GetDirectoryObject(0)); }
  NTFSFileObject newFile(const char16_t* name) { return {root(), name, false}; }

  void TearDown() override {
    driver_->Flush();
    EXPECT_EQ(ntfsJudges.complaints(volume), "");
  }

  Volume volume{mkntfs + "-c 512", 8 << 20, 512};

 private:
  Common::Error why_;
  const DriverPtr driver_ = NTFSDriver::Probe({volume, 0, volume.sectors()}, why_);
};

TEST_F(NtfsRecords, ThePiecesOfAFileAreThoseOfItsList) {
  const NTFSFileObject file = newFile(u"file");
  BaseFileRecord& record = file.record();
  const AttributeRef first = record.CreateAttribute(AttributeType::Data, u"a", false);
  const AttributeRef second = record.CreateAttribute(AttributeType::Data, u"A", false);
  for (unsigned clusters = 1; clusters <= 400; ++clusters) {
    first->SetSizeExactly(clusters * 512);
    second->SetSizeExactly(clusters * 512);
  }
  auto list = AttributeListMap::Parse(record.GetAttribute(AttributeType::AttributeList)->ReadAll(4096));
  const AttributeListMap::Entry listed = *list.Find(AttributeType::Data, u"a", 0);
  EXPECT_LT(list.Find(AttributeType::Data, u"A", 0), list.FindById(AttributeType::Data, listed.record, listed.id));
  for (const Piece* piece = nullptr; (piece = record.NextAttribute(piece));) {
    const StoredAttribute& attribute = *piece->attribute;
    EXPECT_EQ(list.Erase(list.Find(attribute.type, attribute.name, piece->firstVcn)),
              attribute.type != AttributeType::AttributeList);
  }
  EXPECT_EQ(list.GetSerializedSize(), 0u);

  std::vector<std::uint64_t> ends;
  const auto& spread = dynamic_cast<NonresAttribute&>(*first);
  for (const Piece* piece = nullptr; (piece = spread.NextExtent(piece));) ends.push_back(piece->endVcn);
  EXPECT_THAT(ends, ElementsAre(testing::Lt(400u), 400u));
}

TEST_F(NtfsRecords, AnAttributeStaysWhereItIsToldTo) {
  const NTFSFileObject file = newFile(u"file");
  BaseFileRecord& record = file.record();
  AttributeRef stream = record.CreateAttribute(AttributeType::Data, u"stream");
  EXPECT_EQ(stream->SetSize(500, false), 500u);
  for (const std::uint64_t size : {800u, 5000u}) EXPECT_EQ(codeOf([&] { stream->SetSize(size, false); }), fileNoSpace);
  EXPECT_EQ(stream->GetSize(), 500u);

  EXPECT_TRUE(record.RemoveAttribute(record.GetAttribute(AttributeType::Data, u"stream"), true));
  EXPECT_FALSE(record.RemoveAttribute(std::move(stream), true));
  EXPECT_FALSE(record.FindAttribute(AttributeType::Data, u"stream"));
  const AttributeRef name = record.GetAttribute(AttributeType::FileName);
  EXPECT_EQ(codeOf([&] { record.RemoveFileName(record.GetFileNames().front()); }), fileNameHeld);
}

/// A copy of a failing disk has zeros for what couldn't be read.
TEST(NtfsClusters, AreNotTakenFromAFileThoughTheirPartOfTheBitmapIsLost) {
  for (const unsigned others : {0, 1100}) {  // the MFT is asked at once only while it is small
    Volume volume(mkntfs + "-c 512", 12 << 20, 512);
    const std::string contents = noise(4 << 20), more = noise(100'000, 2);
    std::uint64_t bitmap = 0;
    {
      Common::Error why;
      const DriverPtr driver = NTFSDriver::Probe({volume, 0, volume.sectors()}, why);
      MountedVolume files(driver->OpenRootDirectory());
      for (unsigned i = 0; i < others; ++i) ASSERT_EQ(files.put("/" + std::to_string(i), ""), 0u);
      ASSERT_EQ(files.put("/file", contents), 0u);
      const FileRecordRef file = static_cast<NTFSDriver&>(*driver).records().Get(disk::BitmapFile);
      bitmap = file->GetAttribute(AttributeType::Data)->GetFirstSector();
    }
    unsigned refused = 0;
    constexpr unsigned sectors = (12 << 20) / 512 / 8 / 512;
    for (unsigned lost = 0; lost < sectors; ++lost) {
      SCOPED_TRACE(std::to_string(others) + " others, sector " + std::to_string(lost));
      const std::vector<std::byte> before = volume.sector(bitmap + lost);
      volume.setSector(bitmap + lost, std::vector<std::byte>(512));
      const std::uint32_t code = MountedVolume(volume).put("/more", more);
      EXPECT_THAT(code, testing::AnyOf(0u, fileNoSpace));
      refused += code != 0;
      EXPECT_TRUE(MountedVolume(volume).get("/file") == contents);
      EXPECT_TRUE(code || MountedVolume(volume).get("/more") == more);
      ASSERT_EQ(MountedVolume(volume).rm("/more"), 0u);
      volume.setSector(bitmap + lost, before);
    }
    EXPECT_LE(refused, 1u);
  }
}

/// A power cut between the writes of a block in two places would cost all its names.
TEST(NtfsClusters, OfAnIndexLieTogetherThoughOnlyAnEmptyPartOfTheBitmapHasRoomForThat) {
  constexpr std::uint64_t clusters = (24 << 20) / 512, clustersOfSector = 8 * 512;
  Volume volume(mkntfs + "-c 512", 24 << 20, 512);
  const auto withDriver = [&](auto work) {
    Common::Error why;
    const DriverPtr driver = NTFSDriver::Probe({volume, 0, volume.sectors()}, why);
    work(static_cast<NTFSDriver&>(*driver));
    driver->Flush();
  };
  {
    MountedVolume files(volume);
    constexpr unsigned soManyThatTheMftIsNotAskedAtOnce = 1100;
    for (unsigned i = 0; i < soManyThatTheMftIsNotAskedAtOnce; ++i)
      ASSERT_EQ(files.put("/" + std::to_string(i), ""), 0u);
  }
  constexpr std::uint64_t shortPiece = 5 * clustersOfSector;
  using IsFree = bool (*)(std::uint64_t);
  // What else is free is one piece that is too short, or many.
  for (const IsFree isFree : {IsFree([](std::uint64_t each) { return each >= shortPiece && each < shortPiece + 5; }),
                              IsFree([](std::uint64_t each) { return each % 2 != 0; })}) {
    withDriver([&](NTFSDriver& driver) {
      for (const auto& run : driver.AllocateClusters(clusters, {})) {
        for (std::uint64_t each = run.cluster; each < run.cluster + run.length; ++each) {
          if (isFree(each) || each / clustersOfSector == 3) driver.FreeLater(each, 1);
        }
      }
    });
    withDriver([](NTFSDriver& driver) {
      const RunList runs = driver.AllocateClusters(8, {}, true);
      EXPECT_EQ(std::distance(runs.begin(), runs.end()), 1);
      for (const auto& run : runs) driver.FreeLater(run.cluster, run.length);
    });
  }
}

TEST_F(NtfsRecords, ABitmapGrowsOnlyWhenAskedAndTellsItsFreeRuns) {
  struct Watched : Bitmap {
    using Bitmap::Bitmap;
    void OnFreeRun(std::uint64_t first, std::uint64_t count) override { runs.push_back({first, count}); }
    std::vector<BitRun> runs;
  };
  const NTFSFileObject file = newFile(u"file");
  Watched bitmap(file.record().GetAttribute(AttributeType::Data), 100);
  EXPECT_THAT(bitmap.Allocate(3), ElementsAre());
  EXPECT_THAT(bitmap.Allocate(90, {.grow = true}), ElementsAre(FieldsAre(0, 90)));
  bitmap.FreeRuns({{2, 1}, {60, 10}});
  EXPECT_EQ(bitmap.GetFreeCount(), 21u);
  EXPECT_THAT(bitmap.runs, ElementsAre(FieldsAre(2, 1), FieldsAre(60, 10), FieldsAre(90, 10)));
  EXPECT_THAT(bitmap.Allocate(50, {.grow = true}), ElementsAre(FieldsAre(2, 1), FieldsAre(60, 10), FieldsAre(90, 10)));
}

TEST_F(NtfsRecords, AnEntryLeavesItsIndexAndComesBack) {
  newFile(u"a"), newFile(u"b");
  const IndexEntry entry = root().LookupName(u"a");
  root().RemoveEntry(makeFileName({}, u"A"));
  EXPECT_EQ(codeOf([&] { root().LookupName(u"a"); }), fileNotFound);
  IndexIterator place(root().index());
  place.Insert(entry);
  ASSERT_TRUE(place.MoveNext());
  EXPECT_EQ(Common::toUtf8(nameOf(place.entry().key())), "b");
  EXPECT_EQ(codeOf([&] { root().record().MarkIndex(u"$I30", AttributeType::Data); }), fileCorrupt);
}

/// A power cut leaves no such thing, though it may leave two nodes that lead to one.
TEST(NtfsIndex, AFolderWhoseIndexLeadsInACircleDoesNotPassForAnEmptyOne) {
  Volume volume(mkntfs, 4 << 20, 512);
  {
    Common::Error why;
    const DriverPtr driver = NTFSDriver::Probe({volume, 0, volume.sectors()}, why);
    MountedVolume files(driver->OpenRootDirectory());
    ASSERT_EQ(files.mkdir("/folder"), 0u);
    for (unsigned i = 0; i < 10; ++i)
      ASSERT_EQ(files.put("/folder/" + std::to_string(i) + std::string(99, 'n'), ""), 0u);
    ASSERT_EQ(files.sync(), 0u);
    const std::uint64_t folder = static_cast<std::uint32_t>(files.root().findByName(u"folder")->fileId());
    const FileRecordRef record = static_cast<NTFSDriver&>(*driver).records().Get(folder);
    IndexNode circle;
    circle.children = {0};
    volume.setSector(record->GetAttribute(AttributeType::IndexAllocation, u"$I30")->GetFirstSector(),
                     circle.PackBlock(0, 4096));
  }
  volume.run("ntfsfix {}");
  ASSERT_TRUE(ntfsJudges.isMarked(volume));
  EXPECT_EQ(MountedVolume(volume).rmdir("/folder"), fileCorrupt);
}

TEST_F(NtfsRecords, AFolderWithoutItsStandardInformationStillTakesFiles) {
  BaseFileRecord& folder = root().record();
  AttributeRef information = folder.GetAttribute(AttributeType::StandardInformation);
  const Bytes bytes = information->ReadAll(100);
  folder.RemoveAttribute(std::move(information));
  EXPECT_EQ(newFile(u"file").GetSecurityId(), 0u);
  folder.CreateAttribute(AttributeType::StandardInformation)->Assign(bytes);
}

TEST_F(NtfsRecords, TheLogKeepsItsFirstFailure) {
  LogFile log(driver());
  std::uint32_t word = 0;
  log.seekFromEnd(-4);
  log.readAll(&word, sizeof word);
  EXPECT_EQ(word, 0xFFFFFFFF);
  const std::uint64_t beyond = log.seekRelative(1);
  log.readAll(&word, sizeof word);
  EXPECT_EQ(log.seek(0), beyond);
  EXPECT_EQ(log.error().code(), fileEnd);
}

TEST_F(NtfsRecords, TheLogTakesNoPageThatWindowsCouldNotRead) {
  LogFile log(driver());
  const auto write = [&](std::string bytes, std::uint64_t position) {
    bytes.resize(512);
    const auto page = std::as_bytes(std::span(bytes));
    return log.writeRestartPage({position, {page.begin(), page.end()}});
  };
  const std::string claimsToBeWhole = "CHKD" + std::string(13, '\0') + '\2';
  EXPECT_FALSE(write("RSTR", 512) || write("CHKD", 100) || write(claimsToBeWhole, 512));
  EXPECT_TRUE(write("CHKD", 512));  // all that a check by Windows leaves of a page that it didn't understand
  std::string start(512, '\0');
  log.seek(512);
  log.readAll(start.data(), start.size());
  EXPECT_TRUE(start.starts_with("CHKD"));
  log.seek(512);
  start.assign(512, '\xFF');
  log.writeAll(start.data(), start.size());
}

TEST(NtfsRunList, NumbersTakeAsManyBytesAsTheyNeed) {
  const RunList start = RunList().WithRun({1000, 1});
  const struct {
    disk::Run run;
    std::size_t size;
  } cases[] = {{{1001, 5}, 0}, {{872, 0x7F}, 3}, {{871, 0x7F}, 4}, {{872, 0x80}, 4}, {{disk::Run::hole, 1}, 2}};
  for (const auto& each : cases) {
    const RunList runs = start.WithRun(each.run);
    EXPECT_EQ(runs.EncodedSize(0, runs.EndVcn()), 5 + each.size) << each.run.cluster;
  }
}

}  // namespace
