// The maker's boot loader in an image file: a small one of the tests' own, which real firmware starts.
#include <gmock/gmock.h>

#include <numeric>

#include "boot/engine_views/lu1_object_creator.h"
#include "boot/installed_disk.h"
#include "boot/lu_api_boot_restore.h"
#include "boot/maker_loader/activation_errors.h"
#include "boot/maker_loader/loader_activation.h"
#include "boot/maker_loader/loader_directory.h"
#include "boot/maker_loader/loader_mbr.h"
#include "boot/starting/loader_file.h"
#include "boot/views/finders.h"
#include "common/rounding.h"
#include "engine/backup_support.h"
#include "engine/marked_partitions.h"
#include "engine/model/model.h"
#include "support/machine.h"
#include "support/temporary_folder.h"
#include "support/volume.h"

namespace {

using namespace LoaderActivator;
namespace Do = EngineCommand;
using testing::HasSubstr;

std::string assemble(const std::string& program) {
  const TemporaryFolder folder;
  runTool("nasm -fbin -Werror " PROGRAMS + program + ".asm -o " + (folder / "code"));
  return folder.contents("code");
}

template <class T>
std::string bytesOf(const T& record) {
  return {reinterpret_cast<const char*>(&record), sizeof record};
}

/// An image as the loader's installer leaves it, without the sectors that only an activation knows and without a boot
/// sector. The directory is the area's first block. With two copies, all of it lies there for each copy of what it
/// leads to.
std::string makeImage(const std::map<std::string, std::string>& files, std::uint32_t blockSize, unsigned copies) {
  const auto padded = [&](std::string text) {
    text.resize((text.size() + blockSize - 1) / blockSize * blockSize);
    return text;
  };
  std::string directory, contents;
  for (const auto& [name, text] : files) {
    LoaderDirEntry entry{};
    std::ranges::copy(toShortName(name), entry.name.begin());
    entry.clusterLow = static_cast<std::uint16_t>(contents.size() / blockSize + 1 + 2);
    entry.size = static_cast<std::uint32_t>(text.size());
    directory += bytesOf(entry);
    contents += padded(text);
  }
  const std::string area = padded(directory) + contents, stage = assemble("stage");

  ActivatorHeader header;
  header.init();
  header.sectorSize = 512;
  header.blockSize = blockSize;
  header.fileAreaOffset = blockSize;
  header.fileAreaLength = static_cast<std::uint32_t>(area.size());
  header.stageAreaOffset = static_cast<std::uint32_t>(blockSize + copies * area.size());
  header.stageAreaLength = static_cast<std::uint32_t>(stage.size());
  const std::string sum = bytesOf(header);
  header.reserved = static_cast<std::uint8_t>(-std::accumulate(sum.begin(), sum.end(), 0));

  AreaDescriptor descriptor{};
  descriptor.magic = areaMagic;
  descriptor.sectorsPerBlock = static_cast<std::uint16_t>(blockSize / 512);
  descriptor.directoryBlocks = 1;
  const auto times = [](unsigned count, const std::string& text) {
    std::string all;
    while (count-- > 0) all += text;
    return all;
  };
  const unsigned maps = copies * copies, indexes = copies * maps;  // of one block, for so few files
  return padded(bytesOf(header)) + times(copies, area) + times(copies, padded(stage)) +
         std::string((maps + indexes) * blockSize, '\0') + times(copies * indexes, padded(bytesOf(descriptor)));
}

std::string makeGreeting() {
  std::string text;
  for (int line = 0; line < 300; ++line) text += "greeting " + std::to_string(line) + " of a loader that moved\n";
  return text + "the end\n";
}

/// With those of its causes.
std::string codesOf(const Common::Error& error) {
  return error.ok() ? "" : std::to_string(error.code()) + ' ' + codesOf(error.cause());
}

struct HostFileSystem {
  const char *name, *make, *type;
};
void PrintTo(const HostFileSystem& kind, std::ostream* out) { *out << kind.name; }

struct MakerLoaderInGuest : testing::TestWithParam<HostFileSystem> {
  /// Smaller than what a new loader would need to be put there.
  static constexpr std::uint64_t mebibyte = 2048, first = mebibyte, count = 280 * mebibyte, second = 500 * mebibyte;

  MakerLoaderInGuest() {
    const Volume volume(std::string(GetParam().make), count * 512, 512);
    disk.put(volume, first);
    std::vector<std::byte> sector = disk.sector(0);
    const std::string program = assemble("mbr");
    std::ranges::copy(std::as_bytes(std::span(program)), sector.begin());
    disk.setSector(0, sector);
  }

  static std::string tableOf(std::uint64_t start) {
    return "label: dos\nstart=" + std::to_string(start) + ",size=" + std::to_string(count) +
           ",type=" + GetParam().type + "\n";
  }

  static kel::PartitionPtr partition() {
    return kel::partitionsOf(*kel::makeEngineWorkspace()->getCurrentComputer()).at(0);
  }

  /// Other files take every second block between those of the image.
  void install(unsigned copies = 1) const {
    const Recovery engine(disk.path());
    const auto root = partition()->openRootDirectory();
    root->makeDir(u"Trellick");
    const std::uint32_t blockSize = partition()->getSectorsPerCluster() * 512;
    const std::string image = makeImage({{"greeting.txt", greeting}, {"qkv.dat", "x"}}, blockSize, copies);
    const auto file = root->create(u"Trellick\\qldr.bin"), other = root->create(u"other");
    for (std::size_t done = 0; done < image.size(); done += blockSize) {
      file->writeAll(&image[done], blockSize);
      other->writeAll(&image[done], blockSize);
    }
    file->flush();
    ASSERT_FALSE(file->hasError() || other->hasError() || root->hasError());
    file->seek(0);
    FileSectorsRequest run;
    file->control(run);
    ASSERT_LT(run.count, image.size() / 512) << "the image lies in one piece";
  }

  Common::Error activate() const {
    const Recovery engine(disk.path());
    const kel::ComputerPtr computer = kel::makeEngineWorkspace()->getCurrentComputer();
    EXPECT_FALSE(kel::isLoaderActive(computer));
    const Common::Error error = kel::recoverLoaderActivation(computer, partition(), kel::findLoaderFileOn(partition()));
    EXPECT_EQ(kel::isLoaderActive(computer), error.ok());
    return error;
  }

  /// By the engine, which then sees to what doesn't start any more.
  void moveFrom(std::uint64_t from, std::uint64_t to) const {
    const Recovery engine(disk.path());
    const Commands move = {{Do::selectHolderAtSector, from}, {Do::changePartitionKeepType, 0}, {Do::setStart, to}};
    EXPECT_EQ(queueStep(move).describe(), u"");
    const kel::BootReport report = lu_api_bootRestore();
    EXPECT_THAT(RecoveryOutcome::lines(report.changes), testing::Contains(HasSubstr("the boot loader on")));
    EXPECT_TRUE(report.troubles.empty());
  }

  void expectGreeting() const { EXPECT_THAT(startByBios(disk, "the end|missing"), HasSubstr(greeting)); }

  const std::string greeting = makeGreeting();
  InstalledDisk disk{tableOf(first), 950};
};

TEST_P(MakerLoaderInGuest, StartsAgainWhereverItsPartitionHasGot) {
  install();
  ASSERT_EQ(codesOf(activate()), "");
  expectGreeting();

  disk.deletePartitions("1");
  const RecoveryOutcome outcome = recover({&disk});
  EXPECT_EQ(disk.is(1).start, first);
  EXPECT_TRUE(outcome.changes.empty() && outcome.troubles.empty()) << "all its sectors are where they were";
  expectGreeting();

  // Past the program, as an imaging tool does it.
  runTool("dd status=none bs=1M conv=notrunc,sparse skip=1 count=280 seek=500 if=" + disk.path() +
          " of=" + disk.path() + " && fallocate -p -o 1M -l 280M " + disk.path());
  disk.sfdisk(tableOf(second));
  ASSERT_EQ(codesOf(activate()), "");
  expectGreeting();

  moveFrom(second, 2 * mebibyte);
  expectGreeting();
}

TEST_P(MakerLoaderInGuest, FindsItsFilesByEachCopyOfTheMapsOfARedundantImage) {
  install(2);
  ASSERT_EQ(codesOf(activate()), "");
  moveFrom(first, 2 * mebibyte);
  {
    const Recovery engine(disk.path());
    LoaderBootSector bootSector;
    bootSector.locate(kel::makeEngineWorkspace()->getCurrentComputer());
    EXPECT_TRUE(allPatchCopiesSet(bootSector.patchArea()));
    std::set<std::uint64_t> places[2];  // of the copies of the file
    for (unsigned position = 0; position < 16; ++position) {
      LoaderArea area;
      area.open(bootSector, position);
      const auto blocks = static_cast<std::uint32_t>(Common::divideUp(greeting.size(), area.blockSize()));
      std::string text(std::size_t{blocks} * area.blockSize(), '\0');
      ASSERT_TRUE(area.readBlocks(reinterpret_cast<std::byte*>(text.data()), 1, blocks).ok());
      EXPECT_EQ(text.substr(0, greeting.size()), greeting) << position;
      std::uint64_t place = 0;
      EXPECT_TRUE(area.mapBlock(1, place).ok());
      places[position / 8].insert(place);
    }
    EXPECT_EQ(places[0].size(), 1u);
    EXPECT_EQ(places[1].size(), 1u);
    EXPECT_NE(places[0], places[1]);
  }
  expectGreeting();
}

TEST_P(MakerLoaderInGuest, StartsWhereItWasRestoredToAndLeavesOtherDisksAlone) {
  install();
  ASSERT_EQ(codesOf(activate()), "");
  Backup backup;
  backUp(disk.path(), backup);
  DiskImage own(16 * mebibyte), copy(950 * mebibyte);
  own.sfdisk("label: dos\n,4M\n");
  const std::vector<std::byte> before = own.sector(0);
  for (const bool isFirst : {false, true}) {
    SCOPED_TRACE(isFirst);
    const Recovery engine(own.path() + ":" + copy.path());
    findDiskByNumber(isFirst ? 5 : 3)->detectedBios = {0x80, true};
    findDiskByNumber(isFirst ? 3 : 5)->detectedBios = {0x81, true};
    const std::uint64_t archived = openArchive(backup);
    EXPECT_EQ(queueStep({{Do::selectDisk, 5}, {Do::copyDiskAndSignature, archived}}).describe(), u"");
    const std::uint64_t restored = partitionAt(first, 5);
    const Commands move = {{Do::selectHolderId, restored}, {Do::changePartitionKeepType, 0}, {Do::setStart, second}};
    EXPECT_EQ(queueStep(move).describe(), u"");
    lu_api_set(Do::prepareCommit, 1);
    const kel::BootReport report = lu_api_bootRestore();
    EXPECT_EQ(lastError().describe(), u"");
    EXPECT_EQ(report.changes.size(), isFirst ? 1u : 0u);
    EXPECT_THAT(RecoveryOutcome::lines(report.troubles), testing::IsEmpty());
    EXPECT_TRUE(own.sector(0) == before) << "it starts another system";
  }
  EXPECT_THAT(startByBios(copy, "the end|missing"), HasSubstr(greeting));
}

TEST_P(MakerLoaderInGuest, IsReportedWhereItsPartitionHasGotToADiskWithoutItsProgram) {
  install();
  ASSERT_EQ(codesOf(activate()), "");
  DiskImage other(950 * mebibyte);
  other.sfdisk("label: gpt\n");
  const std::vector<std::byte> before = other.sector(0);
  const Recovery engine(disk.path() + ":" + other.path());
  const Commands move = {{Do::selectHolderId, partitionAt(first, 3)},
                         {Do::changePartitionKeepType, 0},
                         {Do::setOperationDisk, 5},
                         {Do::setStart, second}};
  EXPECT_EQ(queueStep(move).describe(), u"");
  const kel::BootReport report = lu_api_bootRestore();
  EXPECT_EQ(lastError().describe(), u"");
  EXPECT_THAT(RecoveryOutcome::lines(report.changes), testing::IsEmpty());
  EXPECT_THAT(RecoveryOutcome::lines(report.troubles), testing::ElementsAre(HasSubstr("couldn't be activated again")));
  EXPECT_TRUE(other.sector(0) == before);
}

INSTANTIATE_TEST_SUITE_P(, MakerLoaderInGuest,
                         testing::Values(HostFileSystem{"Fat32", "mkfs.fat -F 32 -s 8", "c"},
                                         HostFileSystem{"Ntfs", "mkntfs -qFQ -c 4096", "7"}),
                         [](const auto& kind) { return std::string(kind.param.name); });

TEST(LoaderImages, AreBuiltWhereAPartitionHasRoom) {
  constexpr std::uint64_t count = 500 * 2048;
  InstalledDisk disk("label: gpt\nstart=2048,size=1024000\n", 510);
  disk.put(Volume("mkfs.fat -F 32 -s 2", count * 512, 512), 2048);
  const Recovery engine(disk.path());
  ActivationTarget target(PlacementMode::uefi, u"trellick");
  target.bind(kel::makeEngineWorkspace()->getCurrentComputer(), nullptr);
  EXPECT_EQ(target.blockSize, 1024u);
  EXPECT_EQ(target.partStart, 2048u);
  const auto root = kel::partitionsOf(*target.computer).at(0)->openRootDirectory();
  EXPECT_EQ(root->findByName(u"trellick")->attributes() & 7, 7u);

  target.imageFile = target.folder->create(u"qldr.bin");
  ImageActivator activator;
  activator.begin(target, ImageActivator::redundantCopies);
  LoaderFileItem item;
  EXPECT_THROW(activator.addItem(item, target), Common::Error);
  const std::string source(1500, 's');
  for (const std::uint32_t kind : {ItemKind::kernel, ItemKind::bootSector, ItemKind::configuration}) {
    item.kind = kind;
    item.reset(makeBufferFile(source.data(), source.size()), nullptr);
    activator.addItem(item, target);
  }
  // Each takes two blocks, and all but the boot sector lie there twice.
  const auto items = activator.listItems();
  ASSERT_EQ(items.size(), 3u);
  EXPECT_EQ(items[2]->offset, 6 * target.blockSize);
  EXPECT_EQ(items[2]->length, 1500u);
  EXPECT_EQ(items[2]->firstBlock, 2u);
  EXPECT_EQ(items[2]->loaderFileName, "trellick.cfg");
  EXPECT_EQ(target.imageFile->getSize(), 10 * target.blockSize);
}

}  // namespace
