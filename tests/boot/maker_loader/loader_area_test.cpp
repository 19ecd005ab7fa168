// The loader's records and its file area, on a disk that the tests lay out by hand.
#include <gmock/gmock.h>

#include <cstring>

#include "boot/maker_loader/activation_errors.h"
#include "boot/maker_loader/area_disk.h"
#include "boot/maker_loader/loader_activation.h"
#include "boot/maker_loader/loader_directory.h"
#include "boot/maker_loader/loader_mbr.h"
#include "boot/maker_loader/recovery_loader.h"
#include "common/error_codes.h"
#include "resizer/fs_type.h"
#include "support/memory_disk.h"

namespace {

using namespace LoaderActivator;
namespace ErrorCode = Common::ErrorCode;

template <class Work>
std::uint32_t codeOf(Work work) {
  try {
    work();
    return 0;
  } catch (const Common::Error& error) {
    return error.code();
  }
}

TEST(LoaderNames, AreThoseOfShortDirectoryEntries) {
  const std::pair<const char*, const char*> names[] = {{"kernel.dat", "KERNEL  DAT"},
                                                       {"trellick.cfg", "TRELLICKCFG"},
                                                       {"a.b.c", "A       B.C"},
                                                       {"readme", "README     "},
                                                       {".cfg", ""},
                                                       {"a.", ""}};
  for (const auto& [name, field] : names) EXPECT_EQ(toShortName(name), field);
  EXPECT_EQ(fromShortName("KERNEL  DAT"), "KERNEL.DAT");
  EXPECT_EQ(fromShortName("A B     TXT"), "AB.TXT");
}

TEST(LoaderBootSectors, GiveTheirFieldsOnlyWhereTheJumpLeavesRoomForThem) {
  std::vector<std::byte> sector(bootSectorSize);
  EXPECT_EQ(bootSectorTemplate(sector.data()), 187u);
  EXPECT_EQ(patchAreaIn(sector).data() - sector.data(), 115);
  EXPECT_EQ(bootSectorTemplate(nullptr, 90), 75u);
  for (const int jump : {0, 16, 89})
    EXPECT_EQ(codeOf([&] { bootSectorTemplate(nullptr, static_cast<std::uint8_t>(jump)); }),
              ActivationError::invalidBootSector);
}

TEST(LoaderFiles, AreListedAndFoundUnderTheirFourNamesForTheRoot) {
  AreaDisk disk;
  LoaderDirImpl directory(disk.computer);
  const auto entry = directory.list();
  ASSERT_TRUE(entry);
  EXPECT_EQ(Common::WString(entry->name()), u"A.TXT");
  EXPECT_EQ(entry->size(), 600u);
  EXPECT_TRUE(directory.openReadAt(entry.get()) && directory.openReadById(entry->identifier().get()));
  entry->next();
  EXPECT_EQ(entry->error().code(), ErrorCode::fileEnd);
  for (const char16_t* root : {u".", u"\\", u"z:", u"Z:\\"}) EXPECT_TRUE(directory.openDir(root));
  EXPECT_FALSE(directory.openDir(u"Z:\\a"));
  EXPECT_EQ(directory.error().code(), ErrorCode::fileNotFound);
  EXPECT_FALSE(directory.openSavedMbr());
}

TEST(LoaderFiles, AreAsBeforeOrAfterAWriteToBothCopiesAtEveryCut) {
  const std::string before(600, 'o'), after = std::string(500, 'o') + std::string(524, 'n');
  bool isWritten = false;
  std::set<std::string> seen;
  for (std::uint64_t writes = 0; !isWritten; ++writes) {
    AreaDisk disk;
    {
      LoaderDirImpl directory(disk.computer);
      const auto file = directory.openReadWrite(u"A.TXT");
      ASSERT_TRUE(file);
      disk.sectors.writesLeft = writes;
      file->seek(500);
      std::size_t done = 0;
      file->write(std::string(2000, 'n').data(), 2000, done);
      isWritten = file->error().code() == ErrorCode::fileNoSpace;  // it has two blocks, and gets no more
      EXPECT_EQ(done, isWritten ? 524u : 0u);
    }
    disk.sectors.writesLeft = ~std::uint64_t{0};
    seen.insert(disk.read());
    if (!isWritten) continue;
    for (const std::uint32_t copy : AreaDisk::copies)
      EXPECT_EQ(disk.sectors.sector(AreaDisk::partitionStart + copy + 5)[100], std::byte{'n'});
  }
  EXPECT_THAT(seen, testing::UnorderedElementsAre(before, after));
}

TEST(LoaderFiles, DoNotGrowOverOthersByAWriteBehindTheirBlocks) {
  AreaDisk disk;
  {
    LoaderDirImpl directory(disk.computer);
    const auto file = directory.openReadWrite(u"A.TXT");
    ASSERT_TRUE(file);
    file->seek(5000);
    std::size_t done = 1;
    file->write("n", 1, done);
    EXPECT_EQ(file->error().code(), ErrorCode::fileNoSpace);
    EXPECT_EQ(done, 0u);
  }
  EXPECT_EQ(disk.read(), std::string(600, 'o'));
}

TEST(LoaderFiles, OfADamagedAreaAreErrorsAndNothingWorse) {
  const struct {
    const char* what;
    void (*harm)(AreaDisk& disk, AreaDescriptor& descriptor);
  } cases[] = {
      {"no sectors in a block", [](AreaDisk&, AreaDescriptor& area) { area.sectorsPerBlock = 0; }},
      {"another magic", [](AreaDisk&, AreaDescriptor& area) { area.magic = {}; }},
      {"a directory without end",
       [](AreaDisk&, AreaDescriptor& area) {
         area.sectorsPerBlock = 128;
         area.directoryBlocks = 0xFFFF;
       }},
      {"blocks before the partition", [](AreaDisk&, AreaDescriptor& area) { area.dataStart = 0; }},
      {"a map behind its end", [](AreaDisk&, AreaDescriptor& area) { area.mapIndex[0] = 0xFFFFFFFF; }},
      {"a file that begins nowhere",
       [](AreaDisk& disk, AreaDescriptor&) {
         std::byte* const cluster = disk.sectors.sector(AreaDisk::partitionStart + 4).data() + 26;
         cluster[0] = std::byte{0};
       }},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(each.what);
    AreaDisk disk;
    AreaDescriptor descriptor;
    std::memcpy(&descriptor, disk.sectors.sector(AreaDisk::partitionStart + 1).data(), sizeof descriptor);
    each.harm(disk, descriptor);
    disk.put(1, descriptor);
    EXPECT_THAT(disk.read(), testing::StartsWith("error"));
  }
}

TEST(LoaderActivation, RefusesAnImageWithoutASoundHeaderAndWritesNothing) {
  ActivatorHeader sound;
  sound.init();
  sound.counted = 0xBC;
  ActivatorHeader unsound = sound;
  unsound.reserved = 1;
  const auto bytesOf = [](const ActivatorHeader& header) {
    return std::string(reinterpret_cast<const char*>(&header), sizeof header);
  };
  const std::pair<std::string, std::uint32_t> images[] = {
      {bytesOf(sound).substr(0, 20), ActivationError::fileFailed},
      {bytesOf(unsound), ActivationError::notRecovered},
      {bytesOf(sound), ActivationError::noTarget},  // its folder lies on no disk
  };
  for (const auto& [image, code] : images) {
    AreaDisk disk;
    MemoryDir folder;
    folder.put("qldr.bin", image);
    const std::uint64_t writes = folder.volume().writes;
    EXPECT_EQ(RecoverActivation(disk.computer, folder, folder.openReadWrite(u"qldr.bin"), nullptr, 0, false).code(),
              code);
    EXPECT_EQ(folder.volume().writes + disk.sectors.writes, writes);
  }
}

TEST(RecoveryLoader, IsKnownByItsSideFileOnTheEfiSystemPartition) {
  MadeWorkspace workspace;
  const auto computer = workspace.add();
  const auto esp = computer->add(kel::Scheme::gpt)->add(64, 100, resizer::FSType::fat32);
  esp->typeGuid = guidOf("C12A7328-F81F-11D2-BA4B-00A0C93EC93B");
  esp->files->put("EFI/Boot/bootx64.efi", "");
  EXPECT_FALSE(isRecoveryLoaderPresentUefi(computer));
  esp->files->put("EFI/Boot/bootx64.xml", "");
  EXPECT_TRUE(isRecoveryLoaderPresentUefi(computer));

  Common::WString name = u"\\EFI\\a.b.efi";
  EXPECT_TRUE(sideFileName(name).ok());
  EXPECT_EQ(name, u"a.b.xml");
  EXPECT_TRUE(sideFileName(name = u"none").failed());
}

}  // namespace
