// Partitions that are copied and moved as sectors, and what is left of them when that ends halfway.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <set>
#include <sstream>

#include "engine/hooks.h"
#include "engine/marked_partitions.h"
#include "engine/model/holders.h"
#include "engine/model/notify.h"
#include "engine/model/stddisk.h"
#include "engine/user_operation.h"
#include "processor/error_format.h"
#include "resizer/errors.h"
#include "resizer/fs_type.h"
#include "support/volume.h"

namespace {

namespace Do = EngineCommand;
using testing::HasSubstr;

// The first image is disk 3 and the second disk 5 for the commands, while the faults count from 0
// and call the second "disk 1".
constexpr std::uint64_t ownDisk = 3, otherDisk = 5;
// The ids rise by two in the order of the marks, and an extended partition takes none of them.
// commitWith relies on this to get from an id to its mark.
constexpr std::uint64_t idOfA = 220, idOfB = 222, idOfC = 224, idOfD = 226;

// Their borders lie on multiples of 64 KiB, as new ones do on disks this small.
constexpr char primaries[] = "label: dos\n8192,4096,7,*\n20480,4096,da\n";
// The extended partition reaches from 8192 to 65535, with gaps between the logical ones. The table
// of C is at 20480, 2048 sectors in front of its contents.
constexpr char logicals[] = "label: dos\n2048,4096,83\n8192,57344,5\n10240,4096,83\n22528,4096,82\n40960,4096,83\n";
// B has just 2048 sectors here, so the 4096 of A need some of the gap behind it.
constexpr char shorter[] = "label: dos\n2048,4096,83\n8192,57344,5\n10240,2048,83\n22528,4096,82\n";
// Their tables lie right in front of them.
constexpr char narrow[] = "label: dos\n2048,4096,83\n8191,57345,5\n8256,2048,83\n15360,4096,83\n20480,4096,83\n";
// The marks follow the chain: C is at 40960 and D in front of it at 22528.
constexpr char outOfOrder[] = "label: dos\n2048,4096,83\n8192,57344,5\n10240,4096,83\n40960,4096,83\n22528,4096,83\n";
// No other sectors could hold the tables.
constexpr char dense[] =
    "label: dos\n4096,4096,83\n8192,57344,5\n8193,4480,83\n12674,3712,83\n16387,4096,83\n20484,4096,83\n";
// B, C and D come in the reverse of their order on the disk, and D starts two sectors behind the
// start of the extended partition.
constexpr char cramped[] = "label: dos\n4096,4096,83\n8192,57344,5\n40960,4096,83\n22528,4096,83\n8194,4096,83\n";
// The extended partition ends at 36864, in front of A, so A can become a logical one further back
// only if it grows.
constexpr char behind[] = "label: dos\n40960,4096,83\n8192,28672,5\n10240,8192,83\n";
// Names and attributes are given so that a move that rebuilds the entry and forgets one of them is
// noticed.
constexpr char named[] =
    "label: gpt\nstart=8192,size=4096,name=system,attrs=\"RequiredPartition,LegacyBIOSBootable,GUID:60\",type=U\n"
    "start=20480,size=4096,attrs=LegacyBIOSBootable\n";
constexpr char large[] = "label: dos\n8192,40960,83\n";  // more than the buffer of a copy holds

struct Move {
  const char* what;
  const char* table;
  // The first command has to select the partition by its id, since commitWith reads the id from
  // there.
  Commands commands;
  const char* result;     // both disks, as describeMarks has them
  bool overlaps = false;  // the first partition that the commands name, which a failure may cost
  char replaced = 0;      // so may this one
};
// GoogleTest finds this by its name and shows the words in place of the bytes of the struct.
void PrintTo(const Move& move, std::ostream* out) { *out << move.what; }

// Puts the selection and the kind of change in front of the place, as each command applies to what
// the ones before it have opened.
Commands moved(std::uint64_t id, Commands place) {
  place.insert(place.begin(), {{Do::selectHolderId, id}, {Do::changePartitionKeepType, 0}});
  return place;
}

// File system 0 asks for a copy sector by sector, whatever the partition contains.
Commands copied(std::uint64_t id, Commands place) {
  place.insert(place.begin(), {{Do::selectHolderId, id}, {Do::copyPartition, 0}, {Do::setFileSystem, 0}});
  return place;
}

struct Disks {
  explicit Disks(const Move& move) {
    first.sfdisk(move.table);
    // The second disk gets the same kind of table as the first, so an entry that goes there can
    // keep its GUID, name and attributes. The std::string makes this compare the characters and
    // not the pointers.
    second.sfdisk(move.table == std::string(named) ? "label: gpt\n2048,8192\n" : "label: dos\n2048,8192,83\n");
    markPartitions(first.path());
    // Starts at Z, so the partition that was there can't be taken for a copy from the first disk.
    markPartitions(second.path(), 'Z');
  }
  // Copies the files. The members come from their default initialisers, so the new object has
  // images of its own, and what a commit does to them leaves the other's alone.
  Disks(const Disks& other) {
    runTool("cp " + other.first.path() + " " + first.path() + " && cp " + other.second.path() + " " + second.path());
  }
  std::string paths() const { return first.path() + ":" + second.path(); }
  std::string marks() const { return describeMarks(first.path()) + " | " + describeMarks(second.path()); }

  DiskImage first{81920}, second{65536};
};

/// Type, GUID, name and attributes by mark.
std::multimap<char, std::string> entriesOf(const Disks& disks) {
  std::multimap<char, std::string> entries;
  for (const DiskImage* disk : {&disks.first, &disks.second}) {
    for (const MarkedPartition& p : listMarked(disk->path())) entries.emplace(p.mark, p.type + p.rest);
  }
  return entries;
}

/// Keeps the reports of progress, and cancels at the first if it is to.
struct Reports {
  // Starts from an empty list, because the fields below outlive each object and would still hold
  // the reports of the test before.
  explicit Reports(bool cancelsAtOnce = false) {
    done.clear();
    cancels = cancelsAtOnce;
    Engine::setNotifyHook([](std::uint32_t share, std::uint32_t, std::uint64_t position, std::int64_t) {
      done.push_back(share);
      // Overwritten by each report, so in the end it holds the position of the last one.
      bytes = position;
      if (cancels) lu_api_set(Do::requestCancel, 1);
    });
  }
  // Takes the hook away even if a failed assertion leaves the test early.
  ~Reports() { Engine::setNotifyHook(nullptr); }

  // Static because the hook captures nothing and has no object at hand. So there can be just one
  // Reports at a time.
  static inline std::vector<std::uint32_t> done;
  static inline std::uint64_t bytes = 0;
  static inline bool cancels = false;
};

class ApiMoves : public testing::TestWithParam<Move> {};

TEST_P(ApiMoves, TakeContentsAndEntryAlong) {
  const Move& move = GetParam();
  const Disks disks(move);
  const std::string before = disks.marks();
  const auto entries = entriesOf(disks);
  const Recovery recovery(disks.paths());
  EXPECT_EQ(queueStep(move.commands).describe(), u"");
  // Undoing and redoing must give back the same plan, and up to here the disks must be as they
  // were.
  Recovery::takeBack();
  lu_api_undoRedo(true, true, 0);
  EXPECT_EQ(disks.marks(), before);

  const Reports reports;
  EXPECT_EQ(Recovery::commit().describe(), u"");
  EXPECT_EQ(disks.marks(), move.result);
  EXPECT_EQ(complaintsAbout(disks.first) + complaintsAbout(disks.second), "");
  for (const auto& [mark, entry] : entriesOf(disks)) {
    // Compares the beginning only, as a partition that replaces an active one gets that attribute
    // added behind its own.
    EXPECT_THAT(entry, testing::StartsWith(entries.find(mark)->second)) << mark;
  }
  const auto isActive = [](const auto& entry) { return entry.second.ends_with("bootable"); };
  if (move.replaced) {
    // Whatever is replaced, the number of active ones stays. When B is copied over A, which was
    // active, the new B is active in its stead and the old one isn't.
    EXPECT_EQ(std::ranges::count_if(entriesOf(disks), isActive), std::ranges::count_if(entries, isActive));
  }
  ASSERT_GE(Reports::done.size(), 2u);
  EXPECT_TRUE(std::ranges::is_sorted(Reports::done));
  // Progress is told in thousandths. It may stand still but not go back, and it has to arrive.
  EXPECT_EQ(Reports::done.back(), 1000u);
  // The contents alone are counted, 4096 or 40960 sectors, without the tables that are written as
  // well.
  EXPECT_EQ(Reports::bytes, (move.table == std::string(large) ? 40960u : 4096u) * 512);
}

/// Whether the first disk still has the contents, as they were described before.
bool isWhole(char mark, const std::string& before, const Disks& disks) {
  const std::size_t end = before.find(std::string("=") + mark);
  unsigned long long first = 0, count = 0;
  std::sscanf(before.c_str() + before.rfind(':', end), ":%llu,%llu", &first, &count);
  return markAt(disks.first.path(), first, count) == mark;
}

/// "2048,4096" for each partition of the first disk.
std::multiset<std::string> placesIn(const std::string& marks) {
  std::multiset<std::string> places;
  std::istringstream words(marks.substr(0, marks.find('|')));
  for (std::string word; words >> word;) {
    const std::size_t start = word.find(':') + 1;
    places.insert(word.substr(start, word.find('=') - start));
  }
  return places;
}

/// Answers how the commit ended. No partition has lost its contents or its entry but those that the move may cost.
Common::Error commitWith(const Move& move, const Disks disks, const std::string& before, const std::string& faults) {
  SCOPED_TRACE(faults);
  const Recovery recovery(disks.paths(), faults);
  EXPECT_EQ(queueStep(move.commands).describe(), u"");
  const Common::Error result = Recovery::commit();

  // For C, (224 - 220) / 2 = 2, the second letter after A.
  const char own = static_cast<char>('A' + (move.commands[0].second - idOfA) / 2);
  const std::string after = disks.marks(), message = Common::toUtf8(result.describe());
  for (const char mark : before) {
    // Goes through the description letter by letter. Capitals are marks, and the one that is to be
    // replaced may go.
    if (!std::isupper(mark) || mark == move.replaced) continue;
    // Found on either disk is enough, as the partition may already have arrived on the other.
    if (after.find(std::string("=") + mark) != std::string::npos) continue;
    // Where old and new place overlap, a move that stops halfway has spoilt one and not finished
    // the other. Anything else that is lost is a failure.
    EXPECT_TRUE(mark == own && move.overlaps) << mark << " is lost: " << after;
    // The commit isn't told that its writes are lost, so it can't be expected to report the
    // damage.
    if (faults.ends_with("lost")) continue;
    const std::string wanted = move.result;
    // Cuts the new start out of the wanted result: "6:19456,4096=C" gives "19456". The message has
    // to name it, so that the user knows which partition is meant.
    const std::size_t end = wanted.rfind(',', wanted.find(std::string("=") + own)), start = wanted.rfind(':', end) + 1;
    EXPECT_THAT(message, testing::AllOf(HasSubstr("damaged"), HasSubstr(wanted.substr(start, end - start))));
  }
  // One that is replaced has its entry until the other has got there.
  EXPECT_TRUE(!move.replaced || after == move.result || !isWhole(move.replaced, before, disks) ||
              std::ranges::count(after, '=') >= std::ranges::count(before, '='))
      << after;
  const bool hasSpareSectors = move.table != std::string(dense) && move.table != std::string(cramped);
  if (faults.ends_with("lost") && hasSpareSectors) {
    // Even when the writes stop anywhere, the tables describe the old places or the new ones, but
    // no mixture. The two tables left out have no spare sectors in which the new chain could be
    // prepared.
    EXPECT_THAT(placesIn(after), testing::AnyOf(placesIn(before), placesIn(move.result)));
  }
  // No one is to be told of damage where the original was never overwritten.
  EXPECT_TRUE(move.overlaps || message.find("damaged") == std::string::npos) << message;
  const bool isGpt = move.table == std::string(named);  // its two copies differ for a moment
  EXPECT_EQ(isGpt ? "" : complaintsAbout(disks.first), "");
  // Success may be reported only if the result is there, unless the disk dropped writes without a
  // word.
  EXPECT_TRUE(result.failed() || after == move.result || faults.ends_with("lost")) << after;
  return result;
}

// Repeats the move with the fault one write later each time, until none is left to hit. For the
// third write the faults are "write 3- lost", which drops it and all after it, and "write 3 gone".
TEST_P(ApiMoves, CostNoMoreThanTheyMustAtAnyWrite) {
  // The power is gone for both disks at once: one that loses no write may not have had its turn yet.
  const bool changesDisk = GetParam().what == std::string("to another disk");
  const Disks disks(GetParam());
  const std::string before = disks.marks();
  bool hasFailed = true;
  // Ends when the commit succeeds in spite of the fault, which means that the move has fewer
  // writes than this number. The run with lost writes can't tell, as it may succeed at any point.
  for (int write = 1; hasFailed; ++write) {
    const std::string fault = "write " + std::to_string(write);
    commitWith(GetParam(), disks, before, (changesDisk ? "disk 1 write 1- lost, " : "") + fault + "- lost");
    hasFailed = commitWith(GetParam(), disks, before, fault + " gone").failed();
  }
}

// 8064 is 128 sectors in front of 8192, so nearly all of the 40960 sectors overlap. Without a
// start a copy goes to the first free place: behind Z that is 2048 + 8192 = 10240. Naming a disk
// after an area gives the area up, so B ends behind A, at 8192 + 4096 = 12288, and A stays.
INSTANTIATE_TEST_SUITE_P(
    Primary, ApiMoves,
    testing::Values(Move{"past another", primaries, moved(idOfA, {{Do::setStart, 30720}}),
                         "1:30720,4096=A 2:20480,4096=B | 1:2048,8192=Z"},
                    Move{"a little to the front", large, moved(idOfA, {{Do::setStart, 8064}}),
                         "1:8064,40960=A | 1:2048,8192=Z", true},
                    Move{"a little to the back", large, moved(idOfA, {{Do::setStart, 8320}}),
                         "1:8320,40960=A | 1:2048,8192=Z", true},
                    Move{"copied beside itself", primaries, copied(idOfB, {{Do::setStart, 24576}}),
                         "1:8192,4096=A 2:20480,4096=B 3:24576,4096=B | 1:2048,8192=Z"},
                    Move{"copied to another disk", large, copied(idOfA, {{Do::setOperationDisk, otherDisk}}),
                         "1:8192,40960=A | 1:2048,8192=Z 2:10240,40960=A"},
                    Move{"copied with its attributes", primaries,
                         copied(idOfA, {{Do::setOperationDisk, otherDisk}, {Do::copyFromSource, 1}}),
                         "1:8192,4096=A 2:20480,4096=B | 1:2048,8192=Z 2:10240,4096=A"},
                    Move{"copied over another", primaries, copied(idOfB, {{Do::setOperationArea, idOfA}}),
                         "1:8192,4096=B 2:20480,4096=B | 1:2048,8192=Z", false, 'A'},
                    Move{"moved over another", primaries, moved(idOfA, {{Do::setOperationArea, idOfB}}),
                         "1:20480,4096=A | 1:2048,8192=Z", false, 'B'},
                    Move{"not over another after all", primaries,
                         moved(idOfB, {{Do::setOperationArea, idOfA}, {Do::setOperationDisk, ownDisk}}),
                         "1:8192,4096=A 2:12288,4096=B | 1:2048,8192=Z"},
                    Move{"in a GPT", named, moved(idOfA, {{Do::setStart, 30720}}),
                         "1:30720,4096=A 2:20480,4096=B | 1:2048,8192=Z"},
                    Move{"to another disk", named, moved(idOfA, {{Do::setOperationDisk, otherDisk}}),
                         "2:20480,4096=B | 1:2048,8192=Z 2:10240,4096=A"}));

// Start and length of a logical partition include its table, which takes 128 sectors: 18304 + 128
// = 18432, and 4224 - 128 = 4096. That C ends at 22528, where the old one starts, so they don't
// overlap, though the old table at 20480 lies under it. From 19456 it would end at 23552, and a
// failure may cost it. Most results are renumbered, as the chain is put in the order of the disk.
INSTANTIATE_TEST_SUITE_P(
    Logical, ApiMoves,
    testing::Values(
        Move{"over its own table", logicals, moved(idOfC, {{Do::setStart, 18304}, {Do::setLength, 4224}}),
             "1:2048,4096=A 5:10240,4096=B 6:18432,4096=C 7:40960,4096=D | 1:2048,8192=Z"},
        Move{"over its table and itself", logicals, moved(idOfC, {{Do::setStart, 19328}, {Do::setLength, 4224}}),
             "1:2048,4096=A 5:10240,4096=B 6:19456,4096=C 7:40960,4096=D | 1:2048,8192=Z", true},
        Move{"with its table into itself", logicals, moved(idOfC, {{Do::setStart, 23552}, {Do::setLength, 4224}}),
             "1:2048,4096=A 5:10240,4096=B 6:23680,4096=C 7:40960,4096=D | 1:2048,8192=Z", true},
        Move{"right behind itself", logicals, moved(idOfC, {{Do::setStart, 26496}, {Do::setLength, 4224}}),
             "1:2048,4096=A 5:10240,4096=B 6:26624,4096=C 7:40960,4096=D | 1:2048,8192=Z"},
        Move{"the first behind all", logicals, moved(idOfB, {{Do::setStart, 51200}, {Do::setLength, 4224}}),
             "1:2048,4096=A 5:22528,4096=C 6:40960,4096=D 7:51328,4096=B | 1:2048,8192=Z"},
        Move{"the last further to the front", logicals, moved(idOfD, {{Do::setStart, 14336}, {Do::setLength, 4224}}),
             "1:2048,4096=A 5:10240,4096=B 6:14464,4096=D 7:22528,4096=C | 1:2048,8192=Z"},
        Move{"over the next one", logicals,
             moved(idOfC, {{Do::setOperationArea, idOfD}, {Do::setStart, 36864}, {Do::setLength, 6272}}),
             "1:2048,4096=A 5:10240,4096=B 6:36992,6144=C | 1:2048,8192=Z", false, 'D'},
        Move{"over the one before and its own table", logicals,
             moved(idOfD, {{Do::setOperationArea, idOfC}, {Do::setLength, 20480}}),
             "1:2048,4096=A 5:10240,4096=B 6:22528,18432=D | 1:2048,8192=Z", false, 'C'},
        Move{"out of the MBR over a shorter one", shorter,
             moved(idOfA, {{Do::setOperationArea, idOfB}, {Do::setLength, 4224}}),
             "5:10240,4096=A 6:22528,4096=C | 1:2048,8192=Z", false, 'B'},
        Move{"over another, past the one between", narrow,
             moved(idOfD, {{Do::setAlignmentSectors, 1}, {Do::setOperationArea, idOfB}, {Do::setLength, 4096}}),
             "1:2048,4096=A 5:8256,4096=D 6:15360,4096=C | 1:2048,8192=Z", false, 'B'},
        Move{"out of the MBR into a chain that isn't in disk order", outOfOrder,
             moved(idOfA, {{Do::setOperationArea, idOfC}}),
             "5:10240,4096=B 6:22528,4096=D 7:40960,4096=A | 1:2048,8192=Z", false, 'C'},
        Move{"over another where no sector is left for other tables", dense,
             moved(idOfD, {{Do::setAlignmentSectors, 1},
                           {Do::setOperationArea, idOfB},
                           {Do::setStart, 8400},
                           {Do::setLength, 4096}}),
             "1:4096,4096=A 5:8448,4096=D 6:12674,3712=C 7:20484,4096=E | 1:2048,8192=Z", false, 'B'},
        Move{"out of the MBR, with its table from the middle to the end", cramped,
             moved(idOfA, {{Do::setOperationArea, idOfC}}),
             "5:40960,4096=B 6:8194,4096=D 7:22528,4096=A | 1:2048,8192=Z", false, 'C'},
        Move{"over the table of the next one alone", logicals,
             moved(idOfC, {{Do::setOperationArea, idOfD}, {Do::setStart, 35712}, {Do::setLength, 4224}}),
             "1:2048,4096=A 5:10240,4096=B 6:35840,4096=C | 1:2048,8192=Z", false, 'D'},
        Move{"out of the extended partition", logicals,
             moved(idOfC, {{Do::setPrimary, 1}, {Do::setStart, 71680}, {Do::setLength, 4096}}),
             "1:2048,4096=A 3:71680,4096=C 5:10240,4096=B 6:40960,4096=D | 1:2048,8192=Z"},
        Move{"into the extended partition", logicals, moved(idOfA, {{Do::setPrimary, 0}, {Do::setStart, 51200}}),
             "5:10240,4096=B 6:22528,4096=C 7:40960,4096=D 8:51328,4096=A | 1:2048,8192=Z"},
        Move{"to where the extended partition has to grow for it", behind,
             moved(idOfA, {{Do::setPrimary, 0}, {Do::setStart, 49152}}),
             "5:10240,8192=B 6:49280,4096=A | 1:2048,8192=Z"}));

TEST(ApiMovesToTheFront, StopAtTheNeighbourThoughTheyKeepTheirEnd) {
  const Disks disks(Move{"", primaries, {}, ""});
  const Recovery recovery(disks.paths());
  // The end stays at 4096 + 20480 = 24576, but A is in the way up to 12287. So B starts at 12288
  // and is shorter than asked for, rather than refused.
  EXPECT_EQ(queueStep(moved(idOfB, {{Do::setStart, 4096}, {Do::setLength, 20480}})).describe(), u"");
  EXPECT_EQ(Recovery::commit().describe(), u"");
  EXPECT_EQ(disks.marks(), "1:8192,4096=A 2:12288,12288=B | 1:2048,8192=Z");
}

TEST(ApiMovesOfHiddenPartitions, ShowThoseWhoseNewTypeCantBeHidden) {
  // The same partition hidden in both ways: type 17 is the hidden form of 07, and the GPT has
  // attribute 62. Type 82 has no hidden form to change into.
  for (const char* table :
       {"label: dos\n2048,10240,17\n",
        "label: gpt\nstart=2048,size=10240,type=EBD0A0A2-B9E5-4433-87C0-68B6B72699C7,attrs=GUID:62\n"}) {
    SCOPED_TRACE(table);
    DiskImage disk(65536);
    disk.sfdisk(table);
    // Boot code lies where an MBR would note the type.
    runTool("yes | dd of=" + disk.path() + " bs=440 count=1 iflag=fullblock conv=notrunc status=none");
    markPartitions(disk.path());
    const Recovery recovery(disk.path());
    // 2048 sectors further is less than the length of 10240, so the contents are moved over
    // themselves while the type changes.
    EXPECT_EQ(queueStep(moved(idOfA, {{Do::setPartitionType, 0x82}, {Do::setStart, 4096}})).describe(), u"");
    EXPECT_EQ(Recovery::commit().describe(), u"");
    EXPECT_EQ(describeMarks(disk.path()), "1:4096,10240=A");
  }
}

TEST(ApiMovesInAGpt, AreFollowedByAHybridMbr) {
  const Disks disks(Move{"", named, {}, ""});
  // Makes sfdisk work on the MBR of a disk that it would otherwise treat as GPT.
  const std::string mbr = "sfdisk -q --label-nested dos " + disks.first.path();
  // Besides the protective entry the MBR now lists both partitions, with types of its own that the
  // GPT doesn't know and that must survive.
  runTool("printf '1,2047,ee\\n8192,4096,c,*\\n20480,4096,7\\n' | " + mbr + " --force --wipe never");
  const Recovery recovery(disks.paths());
  EXPECT_EQ(queueStep({{Do::selectHolderId, idOfB}, {Do::deletePartition, 0}}).describe(), u"");
  EXPECT_EQ(queueStep(moved(idOfA, {{Do::setStart, 30720}})).describe(), u"");
  EXPECT_EQ(Recovery::commit().describe(), u"");
  EXPECT_EQ(disks.marks(), "1:30720,4096=A | 1:2048,8192=Z");
  // B has left the MBR as well, and A has its new start there but the type and the flag from
  // before. The protective entry is unchanged.
  EXPECT_EQ(outputOf(mbr + " --dump | sed -n 's/ //g; s/.*:start=//p'"),
            "1,size=2047,type=ee\n30720,size=4096,type=c,bootable\n");
}

TEST(ApiMovesInAChain, ThatIsNotInDiskOrderShowTheNumberThatStays) {
  // The chain runs from the back to the front, so the partitions at 40960, 22528 and 10240 are 5,
  // 6 and 7.
  const Disks disks(Move{"", "label: dos\n8192,57344,5\n40960,4096,83\n22528,4096,83\n10240,4096,83\n", {}, ""});
  const Recovery recovery(disks.paths());
  const std::uint64_t id = partitionAt(22528);
  // Over its own table.
  EXPECT_EQ(queueStep(moved(id, {{Do::setStart, 19456}, {Do::setLength, 4096}})).describe(), u"");
  lu_api_set(Do::selectHolderId, id);
  // Asked before the commit. In the order of the disk it would be the second of three as well, but
  // its neighbours would change numbers, and the commit below shows that they don't.
  EXPECT_EQ(lu_api_get(EngineQuery::partitionNumber), 6u);
  EXPECT_EQ(Recovery::commit().describe(), u"");
  EXPECT_EQ(disks.marks(), "5:40960,4096=A 6:19584,4096=B 7:10240,4096=C | 1:2048,8192=Z");
}

// This is the move "over another, past the one between" from above, and it must succeed without
// the sectors in the gap.
TEST(ApiMovesInAChain, GoOnWhereASectorThatTheyWouldBorrowIsDamaged) {
  const Move move{"",
                  narrow,
                  moved(idOfD, {{Do::setAlignmentSectors, 1}, {Do::setOperationArea, idOfB}, {Do::setLength, 4096}}),
                  "1:2048,4096=A 5:8256,4096=D 6:15360,4096=C | 1:2048,8192=Z",
                  false,
                  'B'};
  const Disks disks(move);
  // The new D ends at 12352, and the table of C is at 15359. The fault takes what lies between
  // except for 12352 itself, so a plan that insists on other sectors there would fail.
  EXPECT_EQ(commitWith(move, disks, disks.marks(), "write at 12353-15358 fails").describe(), u"");
}

TEST(ApiMovesInAChain, PutNoTableIntoAForeignVolume) {
  const Disks disks(Move{"", "label: dos\n8192,57344,5\n10240,8192,83\n40960,4096,83\n", {}, ""});
  const Recovery recovery(disks.paths());
  const std::uint64_t id = partitionAt(40960);
  // Put straight into the model, as if a search had found a volume from 20480 to 32767 that isn't
  // the engine's to overwrite.
  findHolderById(static_cast<std::uint32_t>(id))->getDisk()->lostVolumes = {{20480, 12288, LostVolume::foreign}};
  // The table would come to 26624, in the middle of that volume, so the step has to be refused.
  EXPECT_NE(queueStep(moved(id, {{Do::setStart, 26624}, {Do::setLength, 20480}})).describe(), u"");
}

TEST(ApiMovesInTurn, LeaveThePartitionThatLostOnlyItsTypeWhereItWas) {
  const Disks disks(Move{"", logicals, {}, ""});
  // Type 0 marks an entry as unused, but its start and length are still there, and so are the
  // contents at 40960.
  runTool("sfdisk -q --part-type " + disks.first.path() + " 7 0");
  const Recovery recovery(disks.paths());
  // The two in front of it go, so the chain has to be linked anew around the entry without a type.
  for (const std::uint64_t start : {10240, 22528}) {
    EXPECT_EQ(queueStep({{Do::selectHolderAtSector, start}, {Do::deletePartition, 0}}).describe(), u"");
  }
  EXPECT_EQ(Recovery::commit().describe(), u"");
  // Left are A, the extended partition and the one without a type, still at 40960.
  EXPECT_EQ(outputOf("partx -gbo START " + disks.first.path() + " | xargs"), "2048 8192 40960\n");
}

TEST(ApiMovesInTurn, AreNotMadeOfAPartitionThatGoesAnyway) {
  const Disks disks(Move{"", primaries, {}, ""});
  const Recovery recovery(disks.paths());
  Commands commands = moved(idOfA, {{Do::setOperationDisk, otherDisk}});
  // Belongs to the same step as the move, so it is already known that the contents won't be
  // needed.
  commands.push_back({Do::deletePartition, 0});
  EXPECT_EQ(queueStep(commands).describe(), u"");
  // The deletion alone is left in the queue. The contents are not carried to the other disk first.
  EXPECT_THAT(Recovery::summary(), testing::ElementsAre(testing::StartsWith("18 ")));
  EXPECT_EQ(Recovery::commit().describe(), u"");
  EXPECT_EQ(disks.marks(), "2:20480,4096=B | 1:2048,8192=Z");
}

TEST(ApiMovesInTurn, AreTakenBackOneByOneAndCommittedTogether) {
  const Disks disks(Move{"", primaries, {}, ""});
  const Recovery recovery(disks.paths());
  EXPECT_EQ(queueStep(moved(idOfA, {{Do::setStart, 30720}})).describe(), u"");
  EXPECT_EQ(queueStep(moved(idOfA, {{Do::setStart, 32768}})).describe(), u"");
  EXPECT_EQ(queueStep(moved(idOfA, {{Do::setStart, 61440}})).describe(), u"");
  // Takes back the last step alone, so A is planned at 32768 and not at 61440 or 30720.
  Recovery::takeBack();
  // Copies A from where it will be by then, though on the disk it hasn't moved yet.
  EXPECT_EQ(queueStep(copied(idOfA, {{Do::setOperationDisk, otherDisk}})).describe(), u"");
  // The old place of A is free in the plan, so B may have it. The commit must move A away before
  // it writes there.
  EXPECT_EQ(queueStep(moved(idOfB, {{Do::setStart, 8192}})).describe(), u"");
  EXPECT_EQ(Recovery::commit().describe(), u"");
  EXPECT_EQ(disks.marks(), "1:32768,4096=A 2:8192,4096=B | 1:2048,8192=Z 2:10240,4096=A");
}

TEST(ApiMovesInTurn, AreNotPutOffUntilTheirDiskIsEmpty) {
  const Disks disks(Move{"", primaries, {}, ""});
  const Recovery recovery(disks.paths());
  // The first disk is cleaned in the middle of the step that copies from it. The copy has to be
  // made before that, or it would find nothing to read.
  queueStep(copied(
      idOfA, {{Do::setOperationDisk, otherDisk}, {Do::selectDisk, 3}, {Do::cleanDisk, 0}, {Do::setStart, 20480}}));
  EXPECT_EQ(Recovery::commit().describe(), u"");
  // Nothing stands in front of the bar, as the first disk has no partition left.
  EXPECT_EQ(disks.marks(), " | 1:2048,8192=Z 2:10240,4096=A");
}

TEST(ApiSwap, IsFormattedCopiedAndResized) {
  DiskImage disk(81920);
  disk.sfdisk("label: dos\n2048,2048,83\n");
  // Opens the disk anew for each change, so every step has to work from what the one before really
  // wrote.
  const auto commit = [&](const Commands& commands) {
    const Recovery recovery(disk.path());
    EXPECT_EQ(queueStep(commands).describe(), u"");
    EXPECT_EQ(Recovery::commit().describe(), u"");
  };
  commit({{Do::createPartition, 0},
          {Do::setFileSystem, resizer::FSType::linuxSwap},
          {Do::setLength, 4096},
          {Do::setStart, 8192},
          {Do::setLabel, reinterpret_cast<std::uint64_t>(u"spare")}});
  commit({{Do::selectHolderAtSector, 8192}, {Do::copyPartition, 0}, {Do::setLength, 8192}, {Do::setStart, 40960}});
  // Grows from 4096 to 16384 sectors in its place, up to 24576, well before the copy at 40960.
  commit({{Do::selectHolderAtSector, 8192}, {Do::changePartition, 0}, {Do::setLength, 16384}});

  const std::vector<ListedPartition> expected = {{1, 2048, 2048}, {2, 8192, 16384}, {3, 40960, 8192}};
  ASSERT_EQ(listPartitions(disk), expected);
  for (const ListedPartition& swap : {expected[1], expected[2]}) {
    const std::string at = std::to_string(swap.first * 512);
    EXPECT_EQ(outputOf("blkid -p -o value -s LABEL -s TYPE -O " + at + " " + disk.path()), "spare\nswap\n");
    const std::string lastPage = outputOf("od -An -tu4 -N4 -j $((" + at + " + 1028)) " + disk.path());
    // The header notes the last page, counted from 0, and a page has 8 sectors: 16384 / 8 = 2048
    // pages, so it says 2047. A header that was merely copied would still have the old size.
    EXPECT_EQ(std::stoull(lastPage) + 1, swap.count / 8);
  }
}

/// The first read of the source's contents takes long enough for the cancel to come before the first write.
TEST(ApiMovesThatEnd, ByACancelOnlyApartFromTheirSource) {
  // The first start leads to 18432, which ends where the source begins, and the second to 19456,
  // which overlaps it.
  for (const std::uint64_t start : {18304, 19328}) {
    const Move move{"", logicals, moved(idOfC, {{Do::setStart, start}, {Do::setLength, 4224}}), ""};
    const Disks disks(move);
    const std::string before = disks.marks();
    const std::vector<std::byte> table = disks.first.sector(20480);
    // Sector 26000 belongs to the contents of C, which are at 22528 to 26623.
    const Recovery recovery(disks.paths(), "disk 1 read at 26000-26000 takes 1");
    EXPECT_TRUE(queueStep(move.commands).ok());
    const Reports reports(true);
    const bool overlaps = start == 19328;
    // Stopping a move that overlaps would leave neither place whole, so the cancel is passed over
    // and the move is finished.
    EXPECT_EQ(Recovery::commit().code(), overlaps ? 0 : resizer::ErrorCode::canceled);
    EXPECT_THAT(disks.marks(), HasSubstr(overlaps ? "6:19456,4096=C" : before));
    EXPECT_TRUE(overlaps || disks.first.sector(20480) == table) << "its table is back in its place";
  }
}

TEST(ApiMovesThatEnd, LeaveNoHalfCopyThatLooksWhole) {
  const Move move{"", large, copied(idOfA, {{Do::setOperationDisk, otherDisk}}), ""};
  const Disks disks(move);
  const std::string before = disks.marks();
  // Sector 40000 is near the end of the source, which runs to 49151, so much of it has been read
  // when this fails.
  const Recovery recovery(disks.paths(), "disk 1 read at 40000-40000 fails");
  EXPECT_TRUE(queueStep(move.commands).ok());
  EXPECT_TRUE(Recovery::commit().find(resizer::ErrorCode::readFailed).failed());
  EXPECT_EQ(disks.marks(), before);
  // A partition that was given up must not be found again as a file system, so its first sector
  // holds nothing.
  EXPECT_EQ(disks.second.sector(10240), std::vector<std::byte>(512));
}

// Stands for an operation of the caller, of which the queue can't know what it will overwrite. Its
// commit fails the test if it is run at all.
struct Unwanted : UserOperation {
  void apply() override {}
  std::uint64_t describe(Common::WString&) override { return 0; }
  void undo() override {}
  void commit() override { ADD_FAILURE() << "it may cost the original"; }
  void discard() override {}
};

/// What the zeros stand for may have been the file system's own, so it isn't called whole. All else is done, but
/// nothing that costs the only original.
TEST(ApiMovesThatEnd, GoOnWithZerosIfTheUserSaysSo) {
  // This one is healthy and is queued between the other two, to show that the queue goes on behind
  // a damaged volume.
  const Commands moveOfB = moved(idOfB, {{Do::setStart, 40960}});
  const Commands moveOfA = moved(idOfA, {{Do::setStart, 30720}});
  const Commands copyOfA = copied(idOfA, {{Do::setOperationDisk, otherDisk}});
  const struct {
    // The first step copies or moves A with a gap in it, and the last would overwrite what A still
    // has in its old place.
    Commands first, last;
    const char* result;  // with "?" for what lacks a sector
  } cases[] = {
      {moveOfA, {}, "1:30720,4096=? 2:40960,4096=B | 1:2048,8192=Z"},
      {moveOfA, moved(idOfB, {{Do::setStart, 10240}}), "1:30720,4096=? 2:40960,4096=B | 1:2048,8192=Z"},
      {moveOfA, {{Do::selectDisk, ownDisk}, {Do::cleanDisk, 0}}, "1:30720,4096=? 2:40960,4096=B | 1:2048,8192=Z"},
      {copyOfA, {}, "1:8192,4096=A 2:40960,4096=B | 1:2048,8192=Z 2:10240,4096=?"},
      {copyOfA,
       {{Do::selectHolderId, idOfA}, {Do::deletePartition, 0}},
       "1:8192,4096=A 2:40960,4096=B | 1:2048,8192=Z 2:10240,4096=?"},
      {copyOfA,
       {{Do::selectHolderId, idOfA}, {Do::wipePartition, 1}},
       "1:8192,4096=A 2:40960,4096=B | 1:2048,8192=Z 2:10240,4096=?"},
      {copyOfA,
       {{Do::selectHolderId, idOfA}, {Do::convertToCopy, resizer::FSType::linuxSwap}},
       "1:8192,4096=A 2:40960,4096=B | 1:2048,8192=Z 2:10240,4096=?"},
      {copyOfA,
       {{Do::selectDisk, ownDisk}, {Do::cleanDisk, 0}},
       "1:8192,4096=A 2:40960,4096=B | 1:2048,8192=Z 2:10240,4096=?"},
      {copyOfA,
       {{Do::runUserOperation, reinterpret_cast<std::uint64_t>(new Unwanted)}},
       "1:8192,4096=A 2:40960,4096=B | 1:2048,8192=Z 2:10240,4096=?"},
  };
  // The position in the array serves as the trace and later tells the moves from the copies, so
  // the three moves must stay in front.
  for (const auto& each : cases) {
    SCOPED_TRACE(&each - cases);
    const Disks disks(Move{"", primaries, {}, ""});
    // The neighbour of the bad sector, read before the commit, to show later that no more than one
    // sector was replaced by zeros.
    const std::vector<std::byte> next = disks.first.sector(10001);
    const Recovery recovery(disks.paths(), "disk 1 read at 10000-10000 fails");
    // All three are accepted, as the fault comes to light only when the contents are read.
    for (const Commands& step : {each.first, moveOfB, each.last}) EXPECT_EQ(queueStep(step).describe(), u"");
    // Answers every question with "ignore", as a user would who wants what can be had.
    setErrorCallBackHook([](std::uint32_t, std::uint32_t, std::uint64_t, std::uint32_t,
                            const Common::Error&) -> std::uint32_t { return errorIgnore; });
    // Static since the hook can't capture it, and so emptied for each case.
    static std::vector<std::string> told;
    told.clear();
    Engine::setErrorHook([](std::uint32_t, std::uint32_t, std::uint32_t, Common::Error error, std::uint8_t) {
      told.push_back(Common::toUtf8(error.describe()));
    });
    const Common::Error end = Recovery::commit();
    // Both hooks go before the checks, because ASSERT_EQ may leave the test and the next one would
    // still be calling them.
    Engine::setErrorHook(nullptr);
    setErrorCallBackHook(nullptr);
    EXPECT_EQ(disks.marks(), each.result);
    // Although the user chose to go on, the end still reports the failed read and doesn't pass for
    // success.
    EXPECT_TRUE(end.find(resizer::ErrorCode::readFailed).failed());
    EXPECT_THAT(Common::toUtf8(Processor::describeError(end).advice.toWString()), HasSubstr("be read: 10000"));
    // One message for the volume with the gap, and one more if a last step was left out because of
    // it.
    ASSERT_EQ(told.size(), each.last.empty() ? 1u : 2u);
    EXPECT_THAT(told.front(), HasSubstr(each.last.empty() ? "Have its file system" : "isn't whole"));
    EXPECT_THAT(told.back(), HasSubstr("Have its file system checked"));
    // The moves end at 30720 on the first disk, the copies at 10240 on the second.
    const bool isMoved = &each - cases < 3;
    const DiskImage& disk = isMoved ? disks.first : disks.second;
    const std::uint64_t start = isMoved ? 30720 : 10240;
    // The bad sector is 10000 - 8192 = 1808 sectors into the volume, so after the move it is at
    // 32528 and in the copy at 12048.
    EXPECT_EQ(disk.sector(start + 10000 - 8192), std::vector<std::byte>(512));
    EXPECT_EQ(disk.sector(start + 10001 - 8192), next);
  }
}

/// What the old place still has may be all that is left of what was lost.
TEST(ApiMovesThatEnd, EndTheQueueOnADiskThatLosesWhatIsWritten) {
  // Runs the same two moves with other faults each time, and returns how the commit ended and, in
  // marks, what it left.
  const auto commitWith = [](const std::string& faults, std::string& marks) {
    const Disks disks(Move{"", primaries, {}, ""});
    const Recovery recovery(disks.paths(), faults);
    // 10240 is 2048 sectors behind the old start, so A overlaps itself and the sectors from 8192
    // to 10239 become free.
    for (const Commands& step : {moved(idOfA, {{Do::setStart, 10240}}), moved(idOfB, {{Do::setStart, 40960}})}) {
      EXPECT_EQ(queueStep(step).describe(), u"");
    }
    const std::string end = Common::toUtf8(Recovery::commit().describe());
    marks = disks.marks();
    // Fits exactly into those freed sectors, which may be the last copy of something that the disk
    // has lost.
    const Commands intoOldPlace = {{Do::createPartition, 0}, {Do::setLength, 2048}, {Do::setStart, 8192}};
    if (end.find("not all went as expected") != std::string::npos) {
      // It can be queued, but the commit refuses it and changes nothing.
      EXPECT_EQ(queueStep(intoOldPlace).describe(), u"");
      EXPECT_THAT(Common::toUtf8(Recovery::commit().describe()), HasSubstr("may still be needed"));
      EXPECT_EQ(disks.marks(), marks);
      // Wherever the volume goes, it may need them, unlike another one in its place.
      EXPECT_EQ(queueStep(moved(partitionAt(10240), {{Do::setStart, 12288}})).describe(), u"");
      EXPECT_EQ(Recovery::commit().describe(), u"");
      // The volume is at 12288 now, and the sectors are still kept, from a new partition as well
      // as from the volume itself.
      for (const Commands& step : {intoOldPlace, moved(partitionAt(12288), {{Do::setStart, 8192}})}) {
        EXPECT_EQ(queueStep(step).describe(), u"");
        EXPECT_THAT(Common::toUtf8(Recovery::commit().describe()), HasSubstr("may still be needed"));
      }
      // Once the volume is formatted, nothing needs its old contents, and the same new partition
      // is let in.
      const Commands formatted = {{Do::selectHolderId, partitionAt(12288)},
                                  {Do::convertToCopy, resizer::FSType::linuxSwap}};
      for (const Commands& step : {formatted, intoOldPlace}) {
        EXPECT_EQ(queueStep(step).describe(), u"");
        EXPECT_EQ(Recovery::commit().describe(), u"");
      }
    }
    return end;
  };
  std::string end, marks;
  int lost = 0;
  // Lets one sync after the other fail, until the number is past the last one and the commit ends
  // without an error. The first round needs its own condition, as the text is still empty.
  for (int sync = 1; sync == 1 || !end.empty(); ++sync) {
    SCOPED_TRACE(sync);
    end = commitWith("disk 1 sync " + std::to_string(sync) + " fails", marks);
    // Not every sync is one after which old contents may be needed. Failures at the others end in
    // a different way and are passed over.
    if (end.find("not all went as expected") == std::string::npos) continue;
    // Keeps the last number that had this effect, for the second fault below.
    lost = sync;
    EXPECT_EQ(marks, "1:10240,4096=A 2:20480,4096=B | 1:2048,8192=Z");
  }
  // Without this the loop could pass even though the case in question never came up.
  ASSERT_NE(lost, 0);
  // Sector 0 holds the table. If it can't be written either, the entry can't be made to fit the
  // place where the contents went.
  end = commitWith("disk 1 sync " + std::to_string(lost) + " fails,disk 1 write at 0 fails", marks);
  EXPECT_THAT(end, HasSubstr("The partition is damaged")) << "neither place has all of it for sure";
}

}  // namespace
