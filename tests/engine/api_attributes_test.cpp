// Partitions that are removed, or get other entries in their table.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "common/guid.h"
#include "engine/api_support.h"
#include "engine/hooks.h"
#include "engine/model/computer.h"
#include "engine/model/holders.h"
#include "engine/model/model.h"
#include "engine/model/notify.h"
#include "engine/model/vol_handler.h"
#include "fdisk/gpt_types.h"
#include "resizer/fs_type.h"
#include "support/loop_device.h"
#include "support/volume.h"

namespace {

namespace Do = EngineCommand;
namespace Ask = EngineQuery;

// The partitions take sectors 2048 to 22527 and 22528 to 43007, then an extended one from 43008 to
// 104447 that holds two logical ones. Logical partitions are numbered from 5, so those at 45056
// and 67584 are listed as 5 and 6. Several tests below use these numbers as literals.
constexpr char mbrTable[] =
    "label: dos\n2048,20480,7,*\n22528,20480,83\n43008,61440,5\n45056,20480,83\n67584,20480,83\n";
constexpr char gptTable[] =
    "label: gpt\n2048,20480,EBD0A0A2-B9E5-4433-87C0-68B6B72699C7\n22528,20480,0FC63DAF-8483-4772-8E79-3D69D8477DE4\n";

/// An own line for each partition, without the name of the disk: "1 : start=2048, size=20480, type=7, bootable".
std::string listingOf(const DiskImage& image) {
  // The first sed keeps the lines that begin with the image's path and cuts that down to the
  // partition's number, one digit long. The second removes all blanks and the uuid, so the edit
  // scripts of the cases can match "^2:" or ",bootable" and the listings don't depend on generated
  // ids.
  return outputOf("sfdisk --dump " + image.path() + " | sed -n 's,^" + image.path() +
                  "p\\?\\([0-9]\\),\\1,p' | sed 's/ \\+//g; s/,uuid=[^,]*//'");
}

// With no disk selected, nextDisk goes to the first one, the test's image. The holder found at the
// sector is then read back and selected itself, so that the next command acts on it. A sector
// without a partition is allowed; the refusals below depend on that.
void selectAt(std::uint64_t sector) {
  lu_api_set(Do::selectDisk, 0);
  lu_api_set(Do::nextDisk, 0);
  lu_api_set(Do::selectHolderAtSector, sector);
  lu_api_set(Do::selectHolder, lu_api_get(Ask::holder));
}

struct Case {
  const char* what;
  const char* table;
  // This finds the partition through selectAt and not by its number, since some of the commands
  // change the number.
  std::uint64_t partition;  // its first sector
  std::uint32_t command;
  // A plain number or, for commands that take a structure or a text, its address as an integer.
  // What it points to has to outlive the calls in the test.
  std::uint64_t argument;
  const char* summary;  // of one operation
  // It is put between single quotes in a shell command, so it can contain double quotes but no
  // single ones.
  const char* change;   // a sed script that makes the new listing of the old one
};
// GoogleTest calls this to print the parameter, which would otherwise appear as raw bytes in its
// messages.
void PrintTo(const Case& c, std::ostream* out) { *out << c.what; }

// It has static storage because a case below keeps its address as a number. Just the address is
// taken there, so the value may be filled in before or after the cases are built.
const Common::Guid linuxHome = [] {
  Common::Guid type;
  Common::Guid::fromString(type, "933AC7E1-2EB4-4F13-B844-0E14E2AEF915");
  return type;
}();

class ApiAttributes : public testing::TestWithParam<Case> {};

}  // namespace

// The operation is queued twice. The first time it is described and taken back, which must leave
// the disk as it was; the second time it is committed, and the real table is compared with the one
// that sed made of the old listing.
TEST_P(ApiAttributes, AreQueuedUndoneDescribedAndWritten) {
  const Case& c = GetParam();
  DiskImage image(160 * 2048);
  image.sfdisk(c.table);
  const std::string before = listingOf(image);
  // The listing already ends with a line break and printf adds another, so the script first
  // deletes the empty line that results.
  const std::string wanted = outputOf("printf '%s\\n' '" + before + "' | sed '/^$/d; " + c.change + "'");
  // An edit script that matches nothing would make the test pass without any change on the disk,
  // so it is ruled out first.
  ASSERT_NE(before, wanted);
  const Recovery recovery(image.path());

  // Value 0 opens the trial and 1 closes it. The selection comes after beginStep and right before
  // the command, which acts on what is selected.
  const auto queue = [&] {
    lu_api_set(Do::setTrialMode, 0);
    lu_api_set(Do::beginStep, 0);
    selectAt(c.partition);
    lu_api_set(c.command, c.argument);
    EXPECT_TRUE(lastError().ok()) << Common::toUtf8(lastError().describe());
    lu_api_set(Do::setTrialMode, 1);
  };
  queue();
  EXPECT_THAT(Recovery::summary(), testing::ElementsAre(testing::HasSubstr(c.summary)));
  EXPECT_TRUE(Recovery::takeBack().ok());
  EXPECT_THAT(Recovery::summary(), testing::IsEmpty());
  // The queue has been filled and emptied by now, and the image must still hold the old table.
  EXPECT_EQ(listingOf(image), before);

  queue();
  const Common::Error error = Recovery::commit();
  EXPECT_TRUE(error.ok()) << Common::toUtf8(error.describe());
  EXPECT_EQ(listingOf(image), wanted);
  EXPECT_EQ(complaintsAbout(image), "");
}

INSTANTIATE_TEST_SUITE_P(
    Mbr, ApiAttributes,
    testing::Values(Case{"delete primary", mbrTable, 22528, Do::deletePartition, 0, "18 ", "/^2:/d"},
                    Case{"delete logical", mbrTable, 45056, Do::deletePartition, 0, "18 ", "/^5:/d; s/^6:/5:/"},
                    Case{"active", mbrTable, 22528, Do::makeActive, 0, "2 ", "s/,bootable//; /^2:/s/$/,bootable/"},
                    Case{"hide", mbrTable, 2048, Do::setHidden, 1, "76 ", "/^1:/s/type=7/type=17/"},
                    Case{"type", mbrTable, 45056, Do::setPartitionType, 0x82, "97 ", "/^5:/s/type=83/type=82/"},
                    Case{"slot", mbrTable, 22528, Do::moveEntry, 3, "102 ", "/^2:/{s/2/4/;h;d}; /^3:/{G}"}));

// "type=.*" may replace the rest of the line because the uuid behind it has been cut already. The
// type byte 0x82 has to arrive as the GUID of Linux swap. moveEntry 6 gives number 7, and the
// entries between stay empty, so no line changes its place in the listing.
INSTANTIATE_TEST_SUITE_P(
    Gpt, ApiAttributes,
    testing::Values(Case{"delete", gptTable, 2048, Do::deletePartition, 0, "18 ", "/^1:/d"},
                    Case{"active", gptTable, 22528, Do::makeActive, 0, "2 ", "/^2:/s/$/,attrs=\"LegacyBIOSBootable\"/"},
                    Case{"hide", gptTable, 2048, Do::setHidden, 1, "76 ", "/^1:/s/$/,attrs=\"GUID:62\"/"},
                    Case{"type byte", gptTable, 22528, Do::setPartitionType, 0x82, "97 ",
                         "/^2:/s/type=.*/type=0657FD6D-A4AB-43C4-84E5-0933C84B4F4F/"},
                    Case{"type", gptTable, 22528, Do::setGptType, reinterpret_cast<std::uint64_t>(&linuxHome), "97 ",
                         "/^2:/s/type=.*/type=933AC7E1-2EB4-4F13-B844-0E14E2AEF915/"},
                    Case{"slot", gptTable, 22528, Do::moveEntry, 6, "102 ", "s/^2:/7:/"}));

TEST(ApiAttributeRefusals, LeaveTheDiskAlone) {
  DiskImage image(160 * 2048);
  image.sfdisk(mbrTable);
  std::vector<std::byte> sector = image.sector(0);
  // The fill covers bytes 0 to 439, and with them the 14 bytes from 426 where a note about hidden
  // partitions would go. The disk's signature at 440 and the table at 446 stay as sfdisk wrote
  // them.
  std::fill_n(sector.begin(), 440, std::byte{0x90});  // boot code
  image.setSector(0, sector);
  const std::string before = listingOf(image);
  const Recovery recovery(image.path());
  // No trial has been opened at this point, so even a deletion that is possible otherwise is
  // refused.
  selectAt(22528);
  lu_api_set(Do::deletePartition, 0);
  EXPECT_EQ(lastError().code(), EngineError::notInTrial);

  lu_api_set(Do::setTrialMode, 0);
  // Each case selects a place, gives one command and expects one error. Sector 130000 lies behind
  // the extended partition, which ends at 104447. moveEntry 0 means the slot of partition 1.
  const struct {
    std::uint64_t place;
    std::uint32_t command;
    std::uint64_t argument;
    std::uint32_t error;
  } cases[] = {
      {0, Do::deletePartition, 0, EngineError::noPartition},
      {130000, Do::deletePartition, 0, EngineError::noPartition},  // free
      {22528, Do::moveEntry, 0, EngineError::tableNotChanged},     // taken
      {22528, Do::setHidden, 1, EngineError::tableNotChanged},     // would have to be noted among the boot code
      {22528, Do::setPartitionType, 5, EngineError::tableNotChanged},
      {22528, Do::setPartitionType, 0xEE, EngineError::notSupported},  // it would be the whole disk's
      {22528, Do::setGptType, reinterpret_cast<std::uint64_t>(&Fdisk::GptType::ldmMetadata), EngineError::notSupported},
      {22528, Do::setLetter, 'D', EngineError::notSupported},
      {22528, Do::setLabel, reinterpret_cast<std::uint64_t>(u"Music"), EngineError::labelNotSet},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.command);
    selectAt(c.place);
    lu_api_set(c.command, c.argument);
    EXPECT_EQ(lastError().code(), c.error);
  }
  // Refused commands must leave nothing in the queue, so the commit succeeds without work.
  // Comparing sector 0 as a whole covers the boot code too, which the listing doesn't show.
  EXPECT_THAT(Recovery::summary(), testing::IsEmpty());
  EXPECT_TRUE(Recovery::commit().ok());
  EXPECT_EQ(listingOf(image), before);
  EXPECT_EQ(image.sector(0), sector);
}

TEST(ApiAttributeRefusals, HoldWhenTheReasonIsGoneByTheCommit) {
  struct AllowWriting : lu_api_boot_restore {
    // The commit calls this, so the disks become usable between the refusal and the moment when
    // queued operations are carried out. A deletion that had been queued in spite of its error
    // would now reach the disk.
    void begin() override { getLocalComputer()->disksUsable = true; }
    void end(Extent, const std::set<std::uint32_t>&) override {}
  } allowWriting;
  DiskImage image(160 * 2048);
  image.sfdisk(mbrTable);
  const std::string before = listingOf(image);
  const Recovery recovery(image.path());
  lu_api_set(Do::setTrialMode, 0);
  selectAt(22528);
  // This is set after the selection and before the deletion, so it is the deletion that meets the
  // unusable disk.
  getLocalComputer()->disksUsable = false;
  lu_api_set(Do::deletePartition, 0);
  EXPECT_EQ(lastError().code(), EngineError::notWritable);
  EXPECT_TRUE(Recovery::commit(&allowWriting).ok());
  EXPECT_EQ(listingOf(image), before);
}

TEST(ApiAttributeLabels, ChangeWhileMounted) {
  SKIP_WITHOUT_LOOP_DEVICES();
  // The order of the declarations matters: the engine closes first, then the folder is unmounted,
  // and the loop device goes last.
  const LoopDevice device(64 << 20, "label: gpt\n2048,40960\n");
  runTool("mkfs.ext4 -q -L Before " + device.partition(1));
  const MountedFolder folder(device.partition(1));
  const auto label = [&] { return runTool("e2label " + device.partition(1)); };
  const Recovery recovery(device.path());
  lu_api_set(Do::setTrialMode, 0);
  selectAt(2048);
  lu_api_set(Do::setLabel, reinterpret_cast<std::uint64_t>(u"Music"));
  ASSERT_TRUE(lastError().ok()) << Common::toUtf8(lastError().describe());
  // The model shows the queued label at once, while e2label still reads the old one from the
  // device until the commit.
  EXPECT_EQ(std::u16string(reinterpret_cast<const char16_t*>(lu_api_get(Ask::label))), u"Music");
  EXPECT_THAT(Recovery::summary(), testing::ElementsAre(testing::HasSubstr("80 ")));
  EXPECT_EQ(label(), "Before\n");
  EXPECT_TRUE(Recovery::commit().ok());
  EXPECT_EQ(label(), "Music\n");

  selectAt(2048);
  const std::uint64_t free = lu_api_get(Ask::mountedFreeSectors), freeBefore = lu_api_get(Ask::freeSectors);
  runTool("dd if=/dev/urandom of=" + folder.path() + "/new bs=1M count=4 conv=fsync status=none");
  // 4 MiB are 8192 sectors of 512 bytes, and fsync makes dd wait until they are written. The file
  // system may use more for its own records, hence the comparison with "at most".
  EXPECT_LE(lu_api_get(Ask::mountedFreeSectors) + 8192, free);
  EXPECT_EQ(lu_api_get(Ask::freeSectors), freeBefore) << "as it was read";

  // After the file system is read again the label must be the one that the commit wrote.
  // setLabelNow then changes it without a queue or a commit.
  lu_api_set(Do::refreshVolumes, 0);
  EXPECT_EQ(std::u16string(reinterpret_cast<const char16_t*>(lu_api_get(Ask::label))), u"Music");
  lu_api_set(Do::setLabelNow, reinterpret_cast<std::uint64_t>(u"Films"));
  EXPECT_TRUE(lastError().ok());
  EXPECT_EQ(label(), "Films\n");
}

/// As of a driver that can't change the label of what it has mounted.
struct MountedVolume : vol_handler {
  // The object's own address serves as the handle, which is thus never null.
  void* getNativeHandle() const override { return const_cast<MountedVolume*>(this); }
  // The path is there while the volume counts as mounted and empty afterwards.
  Common::Error getPathName(Common::WString& path) override {
    path = isMounted ? u"/proc/" : u"";
    return {};
  }
  // Locking fails until dismountVolume has been called, which is what brings the engine to the
  // hook for failed locks.
  Common::Error lockVolumeMode1() override {
    return isMounted ? Common::ErrorRecord::createSystemStatus(5) : Common::Error();
  }
  Common::Error dismountVolume() override {
    isMounted = false;
    return {};
  }
  bool isMounted = true;
};

// The lock fails, the hook answers that the volume is dismounted, and the label is then written
// into the image itself. blkid reads it back there without the engine, at 2048 * 512 = 1048576
// bytes.
TEST(ApiAttributeLabels, ChangeAfterTheSystemHasLetGo) {
  DiskImage image(160 * 2048);
  image.sfdisk("label: dos\n2048,40960,7\n");
  image.put(makeVolume("mkntfs -qQF", 40960 * 512), 2048);
  const Recovery recovery(image.path());
  const VolHandlerPtr volume(new MountedVolume);
  findHolderById(220)->setVolumeHandler(volume.get());
  setVolumeLockFailedHook([](std::uint32_t, std::uint32_t, const std::vector<OpenFiles>&, const Common::Error&) {
    return std::uint32_t{volumeIsDismounted};
  });
  lu_api_set(Do::setTrialMode, 0);
  selectAt(2048);
  lu_api_set(Do::setLabelNow, reinterpret_cast<std::uint64_t>(u"Films"));
  // The hook is global, so it is removed before the checks and can't reach into later tests.
  setVolumeLockFailedHook(nullptr);
  EXPECT_EQ(lastError().describe(), u"");
  EXPECT_EQ(outputOf("blkid -p -s LABEL -o value -O 1048576 " + image.path()), "Films\n");
}

TEST(ApiAttributeLabels, ChangeWithoutMounting) {
  DiskImage image(160 * 2048);
  image.sfdisk("label: gpt\n2048,81920\n83968,40960\n124928,40960\n");
  const char* const commands[] = {"mkfs.fat -F 32 -n BEFORE", "mkfs.ext4 -q", "mkfs.exfat"};
  const std::vector<ListedPartition> partitions = listPartitions(image);
  for (unsigned i = 0; i < 3; ++i) image.put(makeVolume(commands[i], partitions[i].count * 512), partitions[i].first);
  // The number is an index from zero into the partitions as first listed. The label is read at the
  // old offset even after a move has been queued.
  const auto label = [&](unsigned number) {
    return outputOf("blkid -p -s LABEL -o value -O " + std::to_string(partitions[number].first * 512) + " " +
                    image.path());
  };
  const Recovery recovery(image.path());
  lu_api_set(Do::setTrialMode, 0);
  // This needs an open trial and returns the code of the last error, 0 for success.
  const auto change = [&](unsigned number, const char16_t* text) {
    selectAt(partitions[number].first);
    lu_api_set(Do::setLabel, reinterpret_cast<std::uint64_t>(text));
    return lastError().code();
  };
  image.forgetWrites();
  EXPECT_EQ(change(0, u"A/B"), EngineError::labelNotSet) << "the letter isn't allowed there";
  EXPECT_EQ(change(2, u"Music"), EngineError::labelNotSet) << "only the system can do that";
  EXPECT_EQ(change(0, u"Music and films"), 0u);
  // FAT has room for 11 characters, and "Music and f" is what fits of the text.
  EXPECT_EQ(std::u16string(reinterpret_cast<const char16_t*>(lu_api_get(Ask::label))), u"Music and f");
  lu_api_set(Do::requestCheck, 0);
  EXPECT_EQ(change(1, u"Photos"), 0u);
  EXPECT_EQ(label(0), "BEFORE\n");
  // The two new labels and the check make three. The two refused changes have added nothing.
  EXPECT_EQ(Recovery::summary().size(), 3u);
  EXPECT_TRUE(Recovery::commit().ok());
  EXPECT_EQ(label(0), "Music and f\n");
  EXPECT_EQ(label(1), "Photos\n");
  EXPECT_EQ(label(2), "");

  selectAt(partitions[1].first);
  lu_api_set(Do::setLabelNow, reinterpret_cast<std::uint64_t>(u"At once"));
  EXPECT_TRUE(lastError().ok());
  EXPECT_EQ(label(1), "At once\n");
  EXPECT_EQ(std::u16string(reinterpret_cast<const char16_t*>(lu_api_get(Ask::label))), u"At once");

  // What is queued doesn't lie there yet.
  const auto queue = [&](unsigned number, std::uint32_t command, std::uint64_t argument) {
    lu_api_set(Do::setTrialMode, 0);
    lu_api_set(Do::beginStep, 0);
    selectAt(partitions[number].first);
    lu_api_set(command, argument);
    EXPECT_EQ(lastError().describe(), u"");
    lu_api_set(Do::endOperation, 0);
    lu_api_set(Do::setTrialMode, 1);
  };
  // The last partition ends before 124928 + 40960 = 165888, and 204800 + 81920 = 286720 still lies
  // within the 327680 sectors, so the new place is free and large enough.
  constexpr std::uint64_t newPlace = 204800;
  queue(1, Do::convertToCopy, resizer::FSType::ext4);
  queue(0, Do::setStart, newPlace);
  // The model shows the result of a conversion that hasn't been carried out, so there is nothing
  // on the disk yet that could take this label at once.
  selectAt(partitions[1].first);
  lu_api_set(Do::setLabelNow, reinterpret_cast<std::uint64_t>(u"Wrong"));
  EXPECT_EQ(lastError().code(), EngineError::labelNotSet);
  EXPECT_EQ(label(1), "At once\n");
  // In the model the partition is at its new place and is found there, but its contents are still
  // at the old one. The label has to be written to the old place, where label(0) reads it.
  selectAt(newPlace);
  lu_api_set(Do::setLabelNow, reinterpret_cast<std::uint64_t>(u"On its way"));
  EXPECT_EQ(lastError().describe(), u"");
  EXPECT_EQ(label(0), "On its way\n");
}

TEST(ApiAttributeLabels, NameTheirPartitionWhenTheyCantBeChanged) {
  DiskImage image(50 * 2048);
  image.sfdisk("label: dos\n2048,20480,6\n");
  image.put(makeVolume("mkfs.fat", 20480 * 512), 2048);
  // It is static so that the hook can reach it without a capture.
  static std::vector<std::uint32_t> reported;
  Engine::setErrorHook([](std::uint32_t, std::uint32_t partition, std::uint32_t kind, Common::Error, std::uint8_t) {
    if (kind == Do::setLabel) reported.push_back(partition);
  });
  // The first write and those after it fail, so neither the immediate change nor the commit gets
  // anything onto the disk.
  const Recovery recovery(image.path(), "write 1- fails");
  selectAt(2048);
  const auto id = static_cast<std::uint32_t>(lu_api_get(Ask::holderId));
  lu_api_set(Do::setLabelNow, reinterpret_cast<std::uint64_t>(u"At once"));
  lu_api_set(Do::setTrialMode, 0);
  selectAt(2048);
  lu_api_set(Do::requestCheck, 0);
  EXPECT_TRUE(Recovery::commit().failed());
  Engine::setErrorHook(nullptr);
  // Over both attempts there are two reports about a label, and both name the id that was read
  // before the first one.
  EXPECT_EQ(reported, std::vector({id, id}));
}

// The note is 14 bytes at 426: the loader's sector, four types, its drive, two modes, a checksum, the length.
TEST(ApiBootNote, LeadsNowhereOnceItsLoaderIsOverwritten) {
  // The wiped partition covers 22528 to 43007. The cases are its first and last sector and the
  // neighbours on either side.
  const struct {
    std::uint32_t loader;
    bool isOverwritten;
  } cases[] = {{22527, false}, {22528, true}, {43007, true}, {43008, false}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.loader);
    DiskImage image(160 * 2048);
    image.sfdisk(mbrTable);
    std::vector<std::byte> sector = image.sector(0);
    std::fill_n(sector.begin(), 426, std::byte{0x90});
    const auto put = [&](std::uint32_t loader, std::uint8_t drive) {
      std::uint8_t note[14] = {std::uint8_t(loader), std::uint8_t(loader >> 8), std::uint8_t(loader >> 16)};
      note[8] = drive;
      note[12] = 14;
      // The checksum makes the sum of the bytes a multiple of 256. For loader 22527, or 0x57FF,
      // the sum is 0xFF + 0x57 + 0x80 + 0x0E = 0x1E4, so it becomes 0x1C. Bytes left out here are
      // zero.
      for (const std::uint8_t byte : {note[0], note[1], note[2], drive, note[12]}) note[11] -= byte;
      std::memcpy(&sector[426], note, sizeof note);
    };
    put(c.loader, 0x80);
    image.setSector(0, sector);

    const Recovery recovery(image.path());
    lu_api_set(Do::setTrialMode, 0);
    selectAt(22528);
    lu_api_set(Do::wipePartition, 1);
    EXPECT_TRUE(Recovery::commit().ok());
    // This changes just the expected copy, as setSector isn't called again. A note without loader
    // and drive keeps its length and needs a new checksum, and the rest of the sector must be
    // untouched.
    if (c.isOverwritten) put(0, 0);
    EXPECT_EQ(image.sector(0), sector);
  }
}
