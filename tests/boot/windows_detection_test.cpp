// Finding the systems of the Windows families, and the probes that it rests on.

#include "boot/detection/boot_sector_probe.h"
#include "boot/detection/windows_detectors.h"
#include "boot/files/executable_version.h"
#include "boot/files/ini_text.h"
#include "boot/files/texts.h"
#include "boot/made_views.h"
#include "boot/windows_files.h"
#include "platform/windows/winnt_dir.h"
#include "resizer/fs_type.h"
#include "support/temporary_folder.h"
#include "support/volume.h"

namespace {

using namespace kel;
using namespace std::string_literals;
using testing::ElementsAre;
namespace FSType = resizer::FSType;

std::string sectorWith(std::size_t place, const std::string& text) {
  return std::string(512, '\0').replace(place, text.size(), text);
}

struct WindowsDetection : testing::Test {
  /// "name type partition root" for each system.
  std::vector<std::string> found() const {
    std::vector<std::string> lines;
    for (const OsPtr& system : run.systems) {
      lines.push_back(Common::toUtf8(system->getName() + u", " + osTypeDisplayName(system->getType()) + u", " +
                                     system->getSystemRoot()) +
                      " at " + std::to_string(system->getSystemPartition()->getStartSector()));
    }
    return lines;
  }

  // The order of these members counts: computer is made from workspace and run from computer, and
  // members are initialised as declared.
  MadeWorkspace workspace;
  std::shared_ptr<MadeComputer> computer = workspace.add();
  DetectionRun run{computer};
};

// Each entry of the store tries one rule. The second names the same folder as the first in other
// case and isn't listed again. The image in a file and the partition without a kernel give no
// system, and the entry with an empty description is named after its type.
TEST_F(WindowsDetection, FollowsTheEntriesOfAStore) {
  const auto disk = computer->add(Scheme::gpt);
  disk->biosNumber = 0;
  const auto esp = disk->add(34, 100), ten = disk->add(200, 100), old = disk->add(400, 100),
             seven = disk->add(600, 100);
  const auto empty = disk->add(800, 100), other = computer->add()->add(63, 100);
  other->disk->biosNumber = 0;
  seven->number = 9;
  // Two partitions hold a folder Seven with a kernel, 5.1 at 400 and 6.1 at 600. The device of the
  // entry Located names neither, and 600 is expected.
  old->type = seven->type = 7;
  ten->files->put("Windows/System32/ntoskrnl.exe", makeKernel(10, 0));
  old->files->put("Seven/System32/ntoskrnl.exe", makeKernel(5, 1));
  seven->files->put("Seven/System32/ntoskrnl.exe", makeKernel(6, 1));
  other->files->put("Windows/System32/ntoskrnl.exe", makeKernel(6, 3, false));
  esp->files->put("EFI/Microsoft/Boot/bootmgfw.efi", "");
  esp->files->put("EFI/Microsoft/Boot/BCD",
                  makeStore(bcdDeviceOf(*esp), {{u"Ten", bcdDeviceOf(*ten)},
                                                {u"Ten again", bcdDeviceOf(*ten), StoreEntry().loader, u"\\WINDOWS"},
                                                {u"Recovery", wrapBcdDevice(bcdDeviceOf(*other), u"\\a.wim")},
                                                {u"Located", bcdDeviceOfKind(8), StoreEntry().loader, u"\\Seven"},
                                                {u"Without a kernel", bcdDeviceOf(*empty)},
                                                {u"", bcdDeviceOf(*other)}}));
  detectEfiBootManager(run, disk, esp, *esp->files->openDir(u"EFI"));
  EXPECT_THAT(found(), ElementsAre("Ten, Windows, Windows at 200", "Located, Windows 7, Seven at 600",
                                   "Windows 8.1, Windows 8.1, Windows at 63"));
  EXPECT_EQ(run.systems.at(0)->getBootPartition(), esp);
  EXPECT_EQ(esp->files->volume().writes, 0u);

  // The same run goes on, so a count of one also shows that the first pass reported nothing
  // unreadable.
  esp->files->put("EFI/Microsoft/Boot/BCD", "damaged");
  detectEfiBootManager(run, disk, esp, *esp->files->openDir(u"EFI"));
  EXPECT_EQ(run.unreadableMenus.size(), 1u);
}

TEST_F(WindowsDetection, GoesFromBootManagerToNtldrToWindows9x) {
  const auto disk = computer->add(), secondDisk = computer->add();
  const auto first = disk->add(63, 100, FSType::fat16), xp = disk->add(200, 100), nt = secondDisk->add(400, 100);
  secondDisk->signature = 0xAB;
  first->letters = {{LetterSet::nt4, 'C'}, {LetterSet::windows9x, 'C'}};
  MemoryDir& root = *first->files;
  root.put("ntldr", "OS Loader V5.1");
  // The first line finds its disk by number, the second by signature, where ab is hexadecimal for
  // 0xAB. ODD leads to a kernel 5.3, which gives no system. The name with %s%n has to come out as
  // it stands, so it can't be used as a format string.
  root.put("boot.ini",
           "[operating systems]\nmulti(0)disk(0)rdisk(0)partition(2)\\WINDOWS=\"XP %s%n\"\n"
           "signature(ab)disk(0)rdisk(0)partition(1)\\WINNT=\"NT\"\n"
           "multi(0)disk(0)rdisk(1)partition(1)\\ODD=\"Odd\"\nC:\\=\"DOS\"\n");
  root.put("bootsect.dos", sectorWith(400, "IO      SYSMSDOS   SYS"));
  root.put("io.sys", std::string(100'000, '.') + "FAT32 Windows 98");
  // The WinDir under [Options] must not count. The other loses its drive and blanks, which leaves
  // WIN98.
  root.put("msdos.sys", "[Options]\r\nWinDir=no\r\n[Paths]\r\nWinDir = C:\\WIN98 \r\n");
  xp->files->put("WINDOWS/system32/ntoskrnl.exe", makeKernel(5, 1, false));
  nt->files->put("WINNT/system32/ntoskrnl.exe", makeKernel(4, 0, false));
  nt->files->put("ODD/system32/ntoskrnl.exe", makeKernel(5, 3));

  detectBootManagerOnPartition(run, disk, first);
  const std::vector<std::string> withoutBootManager = found();
  EXPECT_THAT(withoutBootManager, ElementsAre("XP %s%n, Windows XP, windows at 200", "NT, Windows NT 4, winnt at 400",
                                              "Windows 98, Windows 98, WIN98 at 63"));
  // The store's one entry starts \ntldr, so the same systems are expected by this longer way. A
  // new run keeps those of the first pass out of the comparison.
  root.put("bootmgr", "");
  root.put("Boot/BCD", makeStore(bcdDeviceOfKind(5), {{u"Earlier", bcdDeviceOfKind(5), u"\\ntldr"}}));
  run = {computer};
  detectBootManagerOnPartition(run, disk, first);
  EXPECT_EQ(found(), withoutBootManager);

  // With a winboot.sys that holds no version text beside it, the unchanged io.sys no longer leads
  // to Windows 98.
  root.put("winboot.sys", std::string(99'999, '.'));
  run = {computer};
  detectWin9x(run, first);
  EXPECT_THAT(found(), testing::IsEmpty());
}

TEST(BootSectors, AreToldByTheLoaderThatTheyName) {
  using Kind = BootSectorKind;
  // Place and file system count as much as the text. At 71 a FAT32 sector has its label, so
  // BOOTMGR there says nothing, while 499 plus 11 characters ends at 510, just before the
  // signature. Texts with zero bytes need the suffix s, since a plain literal would end at the
  // first zero.
  const struct {
    std::uint32_t fileSystem;
    std::size_t place;
    std::string text;
    Kind kind;
  } cases[] = {
      {FSType::fat32, 90, "BOOTMGR    NTLDR      ", Kind::ntldr},
      {FSType::fat32, 71, "BOOTMGR    ", Kind::otherFat},  // a label
      {FSType::fat16, 499, "BOOTMGR    ", Kind::bootmgr},
      {FSType::fat16, 100, "IO      SYS", Kind::otherFat},
      {FSType::ntfs, 400, "BOOTMGR is compressed", Kind::bootmgr},
      {FSType::ntfs, 400, "$\0L\0D\0R\0$\0NTLDR"s, Kind::ntSetup},
      {FSType::ntfs, 400, "B\0O\0O\0T\0M\0G\0R\0"s, Kind::ownOrUnknown},
      {FSType::ext4, 400, "NTLDR      ", Kind::otherFileSystem},
      {FSType::ext4, 3, "TRELLICKSYS", Kind::ownOrUnknown},
  };
  DiskImage image(4, 4096);
  MadeWorkspace workspace;
  const auto disk = workspace.add()->add();
  disk->sectorSize = 4096;
  const auto partition = disk->add(1, 2, FSType::fat32);
  // No sectors are attached yet, and a boot sector that can't be read counts as unknown.
  EXPECT_EQ(probeBootSector(*partition), Kind::ownOrUnknown);
  disk->sectors = &image;
  for (const auto& c : cases) {
    const std::string sector = sectorWith(c.place, c.text) + std::string(4096 - 512, '\0');
    image.setSector(1, std::as_bytes(std::span(sector)));
    partition->fileSystem = c.fileSystem;
    EXPECT_EQ(probeBootSector(*partition), c.kind) << c.text;
  }
}

TEST(ExecutableVersions, AreThoseThatALinkerWrote) {
  SKIP_WITHOUT("llvm-rc-14");
  const TemporaryFolder folder;
  // The two RCDATA resources, one named and one numbered, give the resource tree other branches
  // than the version's. The two machines give one PE32 and one PE32+ image.
  folder.put("a.rc", "NAMED RCDATA { 1 }\n1 RCDATA { 2 }\n1 VERSIONINFO FILEVERSION 6,3,9600,1 { }\n");
  runTool("cd " + folder.path() +
          " && llvm-rc-14 -no-preprocess a.rc && for m in x86 x64; do "
          "lld-link /dll /noentry /machine:$m /out:$m.dll a.res; done");
  folder.put("newer.dll", makeKernel(10, 0));
  const auto directory = winnt_dir().openDir(Common::fromUtf8(folder.path()).c_str());
  EXPECT_EQ(probeExecutableImage(*directory, u"x86.dll"), (ExecutableVersion{6, 3}));
  EXPECT_EQ(compareExecutableVersions(*directory, u"x86.dll", *directory, u"x64.dll"), 0);
  EXPECT_EQ(compareExecutableVersions(*directory, u"x64.dll", *directory, u"newer.dll"), -1);
  EXPECT_EQ(compareExecutableVersions(*directory, u"x64.dll", *directory, u"a.res"), std::nullopt);
}

TEST(ExecutableVersions, NothingIsReadOutsideTheWindow) {
  const auto file = makeBufferFile("\1\2\3\4\5\6", 6);
  // The window covers the bytes 2 to 5 of the file, so two bytes at 2 are 4 and 5, which is 0x0504
  // in little-endian order.
  const ImageWindow window{*file, 1, 4};
  std::uint16_t half = 0;
  std::uint32_t whole = 0;
  EXPECT_TRUE(window.readImageU16(2, half) && window.readImageU32(0, whole));
  // At 3 only one byte is left, and ~0ull plus 2 would wrap round to 1. The comparison below also
  // shows that a refused read leaves its target alone.
  EXPECT_FALSE(window.readImageU16(3, half) || window.readImageU16(~0ull, half) || window.readImageU32(1, whole));
  EXPECT_EQ(std::pair(half, whole), std::pair(std::uint16_t{0x0504}, 0x05040302u));
}

TEST(OsTypes, AreFoundByNameAndVersion) {
  const auto number = [](OsType type) { return static_cast<int>(type); };
  for (const auto& [name, id] : {std::pair(u"NT2000", 19), {u"linux", 33}, {u"kernel", 55}, {u"vista", 57}}) {
    EXPECT_EQ(number(osTypeFromName(name)), id);
  }
  for (const auto& [major, minor, id] : {std::tuple(5, 2, 21), {5, 3, 57}, {6, 3, 25}, {6, 4, 26}, {2, 0, 26}}) {
    EXPECT_EQ(number(ntOsTypeFromVersion(major, minor)), id);
  }
  EXPECT_EQ(osTypeDisplayName(OsType::kernel), u"");
  // OsType::kernel is 55, which has no entry, and so its display name is empty.
  EXPECT_TRUE(osTypeEntry(54) && !osTypeEntry(55));
}

TEST(BootTexts, AreSearched) {
  // findText doesn't find a match that touches the end of the text, but findTextFrom does, and it
  // counts from the start of the text, not from where it began.
  EXPECT_EQ(findText("..abc", "ABC"), -1);
  EXPECT_EQ(findText("..abc.", "ABC"), 2);
  EXPECT_EQ(findTextFrom("abcabc", "ABC", 1), 3);
  MemoryDir root;
  root.put("menu", "# default 1\r\ndefault\r\n\tdefault  saved \r\n");
  EXPECT_EQ(getConfigValue(root, u"menu", "default"), "saved ");
  // 10 bytes and 999,991 line ends make 1,000,001 bytes, and a file of that size gives no value.
  root.put("menu", "default 1\n" + std::string(999'991, '\n'));
  EXPECT_EQ(getConfigValue(root, u"menu", "default"), "");
}

}  // namespace
