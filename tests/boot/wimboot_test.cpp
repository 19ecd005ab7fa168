// A Windows whose files lie in an archive that wimlib made, on another partition.
#include <gmock/gmock.h>

#include <random>

#include "boot/detection/os_iterator.h"
#include "boot/engine_views/lu1_object_creator.h"
#include "boot/files/copy_stream.h"
#include "boot/files/files.h"
#include "boot/installed_disk.h"
#include "boot/wimboot_files.h"
#include "boot/windows_files.h"
#include "common/error_codes.h"
#include "engine/api_support.h"
#include "support/ntfs_3g.h"

namespace {

using namespace kel;
namespace Code = Common::ErrorCode;

// Keeps the length of the string, so a damaged part differs only in these bytes.
void putAt(std::string& bytes, std::size_t place, const std::string& part) { bytes.replace(place, part.size(), part); }

void putFile(rio_dir& directory, const char16_t* name, const std::string& contents) {
  const auto source = makeBufferFile(contents.data(), contents.size());
  ASSERT_EQ(copyStreamAll(source.get(), directory.create(name).get(), 1000).code(), 0u);
}

// Each member needs the one before it, and the partitions come from the base class, which is set
// up earlier. The contents end differently from how they begin, so a read that stops short is
// noticed.
struct Wimboot : testing::Test, WimbootVolumes {
  const std::string contents = std::string(10'000, 'a').append("end");
  const Archive archive{contents};
  const Parts sound{overlayFor(*images), archive.bytes, archive.pointer};
};

TEST_F(Wimboot, PointerFilesAreReadAndNeverWritten) {
  const auto root = open(sound);
  putFile(*root, u"own", "plain");
  // The file itself is empty and is put on the volume directly. What is read through the root can
  // therefore only come from the archive.
  putFile(*system->files, u"pointer", "");
  EXPECT_EQ(readWholeFile(*root, u"pointer"), contents);
  EXPECT_EQ(readWholeFile(*root, u"own"), "plain");
  EXPECT_EQ(root->openReadById(root->findByName(u"pointer")->identifier().get())->getSize(), contents.size());
  EXPECT_FALSE(root->openReadWrite(u"pointer"));
  EXPECT_EQ(root->error().code(), Code::fileWriteProtected);
  EXPECT_TRUE(root->openReadWrite(u"own"));
  // The successful open must also clear the error that the refused one left.
  EXPECT_FALSE(root->hasError());
}

// Follows the way from the pointer to the file and breaks it at one place per case. The outer code
// tells which step failed, its cause tells why.
TEST_F(Wimboot, SaysWhatIsMissingOnTheWayToTheArchive) {
  // Changes a copy, so each case starts from sound parts.
  const auto with = [&](std::string Parts::*part, std::size_t place, const std::string& bytes) {
    Parts setup = sound;
    putAt(setup.*part, place, bytes);
    return setup;
  };
  const Archive lzx(contents, "--compress=lzx");
  const struct {
    Parts setup;
    // The overlay's data begins at 64, so 64 + 72 is the disk signature, 64 + 49 the second byte
    // of the start, and 64 + 106 the second letter of the path. Clearing the word at 64 + 68 makes
    // an MBR partition be looked for by GUID.
    std::uint32_t code, cause;
  } cases[] = {
      {with(&Parts::pointer, 24, "x"), WimError::notListed, Code::fileNotFound},
      {with(&Parts::overlay, 32, bytesOfNumber(60)), WimError::notListed, Code::fileCorrupt},
      {with(&Parts::overlay, 64 + 72, "disk"), WimError::partitionMissing, WimError::noDiskWithSignature},
      {with(&Parts::overlay, 64 + 49, "x"), WimError::partitionMissing, WimError::noPartitionAtStart},
      {with(&Parts::overlay, 64 + 68, bytesOfNumber(0)), WimError::partitionMissing, WimError::noPartitionWithGuid},
      {with(&Parts::overlay, 64 + 106, "x"), WimError::archiveNotOpened, Code::fileNotFound},
      {with(&Parts::archive, 40, "\2"), WimError::archiveNotOpened, Code::fileCorrupt},
      {{sound.overlay, lzx.bytes, lzx.pointer}, WimError::fileNotOpened, Code::fileNotSupported}};
  for (const auto& expected : cases) {
    const auto root = open(expected.setup);
    EXPECT_FALSE(root->openRead(u"pointer"));
    EXPECT_EQ(root->error().code(), expected.code);
    EXPECT_EQ(root->error().cause().code(), expected.cause);
  }
}

TEST_F(Wimboot, DamageAnywhereGivesAnErrorOrAFile) {
  // The default seed gives the same damage in each run, so a failure can be repeated.
  std::minstd_rand random;
  for (int round = 0; round < 3000; ++round) {
    Parts setup = sound;
    std::string& part = *std::array{&setup.overlay, &setup.archive, &setup.pointer}[round % 3];
    // The first four bytes are spared, and at most the 500 after them are hit. Larger parts are
    // thus damaged near their beginning.
    part[4 + random() % std::min<std::size_t>(part.size() - 4, 500)] = static_cast<char>(random());
    const auto root = open(setup);
    const auto file = root->openRead(u"pointer");
    // Exactly one of the two must be there: a file or an error.
    ASSERT_NE(file != nullptr, root->hasError());
    // The contents don't matter here, only that reading damaged data comes to an end.
    readWholeFile(*root, u"pointer");
  }
}

TEST(WimbootWindows, IsDetectedOnALostPartition) {
  SKIP_WITHOUT_NTFS_3G();
  BiosWindowsDisk disk;
  const Archive archive(makeKernel(6, 3) + std::string(20'000, '\0'));
  disk.fillNtfs(disk.data, {{"install.wim", archive.bytes}});
  const MadePartition& windows = disk.was(disk.windows);
  // The file system is made apart from the disk but told the sector at which it will lie, since it
  // is copied there below.
  const Volume volume(mkntfs + "-p " + std::to_string(windows.start), windows.count * 512, 512);
  {
    // The block ends the mount, so that the volume is complete before it is copied.
    const Ntfs3g mount(volume, "rw");
    mount.folder.put("System Volume Information/WimOverlay.dat", overlayFor(disk.was(disk.data)));
    mount.folder.put("Windows/System32/ntoskrnl.exe", "");
    mount.setAttribute("Windows/System32/ntoskrnl.exe", "system.ntfs_reparse_data", archive.pointer);
  }
  // notrunc keeps the rest of the disk image. dd counts in blocks of 512 bytes unless told
  // otherwise, so the start sector can serve as the offset.
  runTool("dd status=none conv=notrunc if=" + volume.path() + " of=" + disk.path() +
          " seek=" + std::to_string(windows.start));
  // Deleted only now, after its contents are in place, so the recovery has to find the file system
  // by itself.
  disk.deletePartitions("2");
  EXPECT_THAT(recover({&disk}, {.onlySurvey = true}).systems, testing::SizeIs(1));

  // The survey sees only the kernel's name. Its version lies in the archive.
  recover({&disk});
  const Recovery engine(disk.path());
  const auto systems = kel::createOsIterator(kel::makeEngineWorkspace()->getCurrentComputer(), {});
  // Valid means that the iterator stands on a system, so at least one was detected.
  EXPECT_TRUE(systems->isValid());
}

}  // namespace
