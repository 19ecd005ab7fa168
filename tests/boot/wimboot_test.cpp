// A Windows whose files lie in an archive that wimlib made, on another partition.
#include <gmock/gmock.h>

#include <random>

#include "boot/detection/os_iterator.h"
#include "boot/engine_views/lu1_object_creator.h"
#include "boot/files/copy_stream.h"
#include "boot/files/files.h"
#include "boot/installed_disk.h"
#include "boot/wim/wimboot_resolver.h"
#include "boot/windows_files.h"
#include "common/error_codes.h"
#include "engine/api_support.h"
#include "platform/windows/directory_requests.h"
#include "support/ntfs_3g.h"

namespace {

using namespace kel;
namespace Code = Common::ErrorCode;

constexpr std::uint64_t dataSource = 7;

void putAt(std::string& bytes, std::size_t place, const std::string& part) { bytes.replace(place, part.size(), part); }
std::string bytesOf(const Common::Guid& guid) { return {reinterpret_cast<const char*>(&guid), sizeof guid}; }

std::string overlayFor(const MadePartition& partition, std::u16string_view path = u"\\install.wim") {
  const bool isGpt = partition.disk->scheme == Scheme::gpt;
  std::string data = std::string(104, '\0') + wideBytes(path) + bytesOfNumber(0, 2);
  putAt(data, 8, bytesOfNumber(data.size()));
  putAt(data, 24, bytesOfNumber(data.size() - 20));
  putAt(data, 48, isGpt ? bytesOf(partition.guid) : bytesOfNumber(partition.start * 512, 8));
  putAt(data, 68, bytesOfNumber(!isGpt));
  putAt(data, 72, isGpt ? bytesOf(partition.disk->guid) : bytesOfNumber(partition.disk->signature));
  std::string table(64, '\0');
  putAt(table, 0, "WoCf");
  putAt(table, 12, bytesOfNumber(1));
  putAt(table, 24, bytesOfNumber(dataSource, 8) + bytesOfNumber(table.size()) + bytesOfNumber(data.size()));
  return table + data;
}

/// With one file, and the reparse data that leads to it.
struct Archive {
  explicit Archive(const std::string& contents, const std::string& options = "--wimboot --config=/dev/null") {
    const TemporaryFolder work;
    work.put("files/file", contents);
    std::istringstream numbers(runTool(
        "cd " + work.path() + " && wimcapture files packed " + options + " >/dev/null && wiminfo packed --blobs |" +
        " grep -A2 -m1 'Uncompressed size *= " + std::to_string(contents.size()) + " ' | grep -o '[0-9]*'"));
    bytes = work.contents("packed");
    pointer = bytesOfNumber(0x80000017) + bytesOfNumber(88) + bytesOfNumber(1) + bytesOfNumber(1) + bytesOfNumber(2) +
              bytesOfNumber(0) + bytesOfNumber(dataSource, 8) + std::string(40, '\0');
    for (std::uint64_t number; numbers >> number;) pointer += bytesOfNumber(number, 8);  // size, stored size, offset
  }
  std::string bytes, pointer;
};

/// Every file whose name begins with "p" is the pointer file.
struct PointingDir : rio_dir_delegate {
  PointingDir(std::shared_ptr<rio_dir> files, const std::string& data) : rio_dir_delegate(files), pointer(data) {}
  void control(ControlRequest& request) override {
    auto* reparse = requestAs<ReparseDataRequest>(request);
    if (!reparse || !reparse->name.starts_with(u"p")) return rio_dir_delegate::control(request);
    std::ranges::copy(std::as_bytes(std::span(pointer)), reparse->buffer.begin());
    reparse->length = static_cast<std::uint32_t>(pointer.size());
  }
  const std::string pointer;
};

void putFile(rio_dir& directory, const char16_t* name, const std::string& contents) {
  const auto source = makeBufferFile(contents.data(), contents.size());
  ASSERT_EQ(copyStreamAll(source.get(), directory.create(name).get(), 1000).code(), 0u);
}

class Wimboot : public testing::Test {
 protected:
  struct Setup {
    std::string overlay, archive, pointer;
  };
  Wimboot() { system->files->makeDir(u"System Volume Information"); }

  std::unique_ptr<rio_dir> open(const Setup& setup) {
    putFile(*system->files, Wim::overlayPath, setup.overlay);
    putFile(*images->files, u"install.wim", setup.archive);
    return std::make_unique<WimbootResolver>(std::make_shared<PointingDir>(system->files, setup.pointer), disk,
                                             std::make_shared<WimbootResolverImpl>());
  }

  MadeWorkspace workspace;
  const std::shared_ptr<MadeDisk> disk = workspace.add()->add();
  const std::shared_ptr<MadePartition> system = disk->add(2048, 2048), images = disk->add(4096, 2048);
  const std::string contents = std::string(10'000, 'a').append("end");
  const Archive archive{contents};
  const Setup sound{overlayFor(*images), archive.bytes, archive.pointer};
};

TEST_F(Wimboot, PointerFilesAreReadAndNeverWritten) {
  const auto root = open(sound);
  putFile(*root, u"own", "plain");
  putFile(*system->files, u"pointer", "");
  EXPECT_EQ(readWholeFile(*root, u"pointer"), contents);
  EXPECT_EQ(readWholeFile(*root, u"own"), "plain");
  EXPECT_EQ(root->openReadById(root->findByName(u"pointer")->identifier().get())->getSize(), contents.size());
  EXPECT_FALSE(root->openReadWrite(u"pointer"));
  EXPECT_EQ(root->error().code(), Code::fileWriteProtected);
  EXPECT_TRUE(root->openReadWrite(u"own"));
  EXPECT_FALSE(root->hasError());
}

TEST_F(Wimboot, SaysWhatIsMissingOnTheWayToTheArchive) {
  const auto with = [&](std::string Setup::*part, std::size_t place, const std::string& bytes) {
    Setup setup = sound;
    putAt(setup.*part, place, bytes);
    return setup;
  };
  const Archive lzx(contents, "--compress=lzx");
  const struct {
    Setup setup;
    std::uint32_t code, cause;
  } cases[] = {
      {with(&Setup::pointer, 24, "x"), WimError::notListed, Code::fileNotFound},
      {with(&Setup::overlay, 32, bytesOfNumber(60)), WimError::notListed, Code::fileCorrupt},
      {with(&Setup::overlay, 64 + 72, "disk"), WimError::partitionMissing, WimError::noDiskWithSignature},
      {with(&Setup::overlay, 64 + 49, "x"), WimError::partitionMissing, WimError::noPartitionAtStart},
      {with(&Setup::overlay, 64 + 68, bytesOfNumber(0)), WimError::partitionMissing, WimError::noPartitionWithGuid},
      {with(&Setup::overlay, 64 + 106, "x"), WimError::archiveNotOpened, Code::fileNotFound},
      {with(&Setup::archive, 40, "\2"), WimError::archiveNotOpened, Code::fileCorrupt},
      {{sound.overlay, lzx.bytes, lzx.pointer}, WimError::fileNotOpened, Code::fileNotSupported}};
  for (const auto& expected : cases) {
    const auto root = open(expected.setup);
    EXPECT_FALSE(root->openRead(u"pointer"));
    EXPECT_EQ(root->error().code(), expected.code);
    EXPECT_EQ(root->error().cause().code(), expected.cause);
  }
}

TEST_F(Wimboot, DamageAnywhereGivesAnErrorOrAFile) {
  std::minstd_rand random;
  for (int round = 0; round < 3000; ++round) {
    Setup setup = sound;
    std::string& part = *std::array{&setup.overlay, &setup.archive, &setup.pointer}[round % 3];
    part[4 + random() % std::min<std::size_t>(part.size() - 4, 500)] = static_cast<char>(random());
    const auto root = open(setup);
    const auto file = root->openRead(u"pointer");
    ASSERT_NE(file != nullptr, root->hasError());
    readWholeFile(*root, u"pointer");
  }
}

TEST(WimbootWindows, IsDetectedOnALostPartition) {
  SKIP_WITHOUT_NTFS_3G();
  BiosWindowsDisk disk;
  const Archive archive(makeKernel(6, 3) + std::string(20'000, '\0'));
  disk.fillNtfs(disk.data, {{"install.wim", archive.bytes}});
  const MadePartition& windows = disk.was(disk.windows);
  const Volume volume(mkntfs + "-p " + std::to_string(windows.start), windows.count * 512, 512);
  {
    const Ntfs3g mount(volume, "rw");
    mount.folder.put("System Volume Information/WimOverlay.dat", overlayFor(disk.was(disk.data)));
    mount.folder.put("Windows/System32/ntoskrnl.exe", "");
    mount.setAttribute("Windows/System32/ntoskrnl.exe", "system.ntfs_reparse_data", archive.pointer);
  }
  runTool("dd status=none conv=notrunc if=" + volume.path() + " of=" + disk.path() +
          " seek=" + std::to_string(windows.start));
  disk.deletePartitions("2");
  EXPECT_THAT(recover({&disk}, {.onlySurvey = true}).systems, testing::SizeIs(1));

  // The survey sees only the kernel's name. Its version lies in the archive.
  recover({&disk});
  const Recovery engine(disk.path());
  const auto systems = kel::createOsIterator(kel::makeEngineWorkspace()->getCurrentComputer(), {});
  EXPECT_TRUE(systems->isValid());
}

}  // namespace
