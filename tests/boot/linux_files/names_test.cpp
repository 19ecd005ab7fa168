// The ways in which Linux and GRUB spell partitions, and the editor of fstab.
#include <gmock/gmock.h>

#include "boot/linux_files/fs_spec_helper.h"
#include "boot/linux_files/fstab_config.h"
#include "boot/linux_files/fstab_device_list.h"
#include "boot/linux_files/partition_name.h"
#include "boot/linux_mapping/device_names.h"
#include "boot/linux_mapping/partition_info.h"
#include "boot/linux_menus/kernel_version.h"
#include "boot/linux_menus/location_parser.h"
#include "boot/made_views.h"
#include "resizer/fs_type.h"
#include "text_file.h"

using namespace RestoreAnywhere;
using Spec = FSSpecHelper;

namespace {

// A tag or folder counts only in its exact spelling and with a name behind it. The colon in
// LABEL=a:b or in a bus path doesn't make a network share, and quotes around a value are dropped.
TEST(LinuxNames, KindsOfSpec) {
  const std::tuple<const char*, Spec::Kind, const char*> cases[] = {
      {"", Spec::unknown, ""},
      {"a=b=c", Spec::unknown, ""},
      {"/home/x", Spec::unknown, ""},
      {"/dev/disk/by-uuid", Spec::unknown, ""},
      {"label=x", Spec::other, ""},
      {"/dev/mapper/vg0-root", Spec::devicePath, ""},
      {"LABEL=a:b", Spec::labelTag, "a:b"},
      {"UUID=\"0a1b\"", Spec::uuidTag, "0a1b"},
      {"/dev/disk/by-path/pci-0:1", Spec::busPath, "pci-0:1"},
      {"/dev/disk/by-partuuid/x", Spec::partUuidPath, "x"},
      {"server:/export", Spec::network, "/export"},
  };
  for (const auto& [text, kind, value] : cases) {
    EXPECT_EQ(Spec(text).kind, kind) << text;
    EXPECT_EQ(Spec(text).value, value) << text;
  }
  EXPECT_THROW(Spec("LABEL=x").uuid(), Common::Error);
  // Octal and hexadecimal escapes are both read. A backslash that starts neither, as in \c, stays
  // as it is.
  EXPECT_EQ(unescapeName("my\\040disk\\x20b\\c"), "my disk b\\c");
}

// Each form takes the new number 10 in its own way: decimal behind a device name, with a p where
// the disk's name ends in a digit, and as hexadecimal 0a behind the signature in a PARTUUID.
// PARTLABEL can't keep its form here and turns into a PARTUUID.
TEST(LinuxNames, ASpecKeepsItsFormAndItsDisk) {
  MadeWorkspace workspace;
  const auto disk = workspace.add()->add();
  disk->signature = 0xABCD;
  const auto partition = disk->add(1, 1);
  partition->number = 10;
  const std::pair<const char*, const char*> renamed[] = {
      {"/dev/vdb9", "/dev/vdb10"},
      {"/dev/nvme0n1p9", "/dev/nvme0n1p10"},
      {"/dev/disk/by-id/ata-X_1-part9", "/dev/disk/by-id/ata-X_1-part10"},
      {"PARTUUID=\"12345678-09\"", "PARTUUID=\"0000abcd-0a\""},
      {"/dev/disk/by-partuuid/0f7c1b0e-0000-4000-8000-000000000001", "/dev/disk/by-partuuid/0000abcd-0a"},
      {"PARTLABEL=root", "PARTUUID=0000abcd-0a"},
  };
  for (const auto& [spec, now] : renamed) EXPECT_EQ(renameSpec(spec, *partition), now);
  // These must come back letter for letter. The first already names the partition, only in
  // capitals. In others a digit at the end belongs to a whole disk, an array, a loop device or a
  // volume, and must not be taken for a partition number.
  for (const char* spec :
       {"PARTUUID=0000ABCD-0A", "/dev/md0", "/dev/sr0", "/dev/nvme0n1", "/dev/mmcblk0", "/dev/sda", "/dev/vg/lv1",
        "/dev/sdvg/lv1", "/dev/loop1", "/dev/disk/by-id/wwn-5", "UUID=1", "host:/d1"}) {
    EXPECT_EQ(renameSpec(spec, *partition), spec);
  }
}

// Written raw, the line break would start a second line in fstab, and the tab would end the field.
// As octal escapes (\012, \011, and \134 for the backslash itself) the label stays one field, and
// unescapeName gets it back.
TEST(LinuxNames, ALabelIsOneFieldOfFstabWhateverItHolds) {
  MadeWorkspace workspace;
  const auto partition = workspace.add()->add()->add(1, 1, resizer::FSType::linuxSwap);
  partition->label = u"my\\swap\n/dev/sda1\t/";
  const std::string spec = makeFstabSpec(PartitionInfoImpl(partition, {}, LinuxRole::Swap), {}, false);
  EXPECT_EQ(spec, "LABEL=my\\134swap\\012/dev/sda1\\011/");
  EXPECT_EQ(unescapeName(spec), "LABEL=" + Common::toUtf8(partition->label));
}

// In a mapper name a single hyphen parts group and volume, and a doubled one stands for a hyphen
// within a name. So group a-b with volume c becomes a--b-c, while vg-root-extra is cut after its
// second part.
TEST(LinuxNames, LogicalVolumes) {
  const std::pair<const char*, const char*> cases[] = {{"/dev/vg0/root", "(lvm/vg0-root)"},
                                                       {"/dev/mapper/my--vg-lv--a", "(lvm/my--vg-lv--a)"},
                                                       {"a-b/c", "(lvm/a--b-c)"},
                                                       {"vg-root-extra", "(lvm/vg-root)"},
                                                       {"/dev/sda1", ""},
                                                       {"/root", ""},
                                                       {"/dev/mapper/", ""},
                                                       {"vg-", ""}};
  for (const auto& [path, device] : cases) {
    Location location;
    EXPECT_EQ(parseLvmLocation(path, location) ? locationGrubDeviceText(location) : "", device) << path;
  }
}

// The map gives /dev/sdb to both hd1 and hd2, and the first wins. /dev/sda isn't in it, so its
// disk stays open: with a partition that is still a location, without one it is nothing.
TEST(LinuxNames, GrubsDevices) {
  const std::string map = "# disks\n(hd1)\t/dev/sdb\n(hd2) /dev/sdb\n";
  const ParserPtr parser = GrubLocationParser::create(makeBufferFile(map.data(), map.size()));
  const std::pair<const char*, const char*> cases[] = {
      {"hd0,msdos1", "(hd0,1)"},     {"(hd1)", "(hd1,65534)"},       {"(md/0)", "(md/0)"}, {"lvm/a-b", "(lvm/a-b)"},
      {"(/dev/sda,msdos1)", "(,1)"}, {"(/dev/sdb,gpt3)", "(hd1,3)"}, {"(/dev/sda)", ""},   {"(fd0)", ""},
      {"(hd0,4294967297)", ""}};
  for (const auto& [text, device] : cases) {
    Location location;
    EXPECT_EQ(parser->parse(text, location) ? locationGrubDeviceText(location) : "", device) << text;
  }
}

TEST(LinuxNames, UefiNodesNameADiskByAnyOfItsPartitions) {
  const std::string guid = "0F7C1B0E-0000-4000-8000-000000000001";
  UefiLocationParameters a, b{2}, c{3};
  // A node needs exactly four fields: three are refused here, and five below. The numbers are
  // hexadecimal, and formatting pads them with zeros to full width.
  EXPECT_FALSE(parseUefiLocation("HD(1,800,fa0)", a));
  EXPECT_FALSE(parseUefiLocation("HD(1,800,fa0," + guid + ",5)", a));
  ASSERT_TRUE(parseUefiLocation("hd(1,800,fa0," + guid + ")", a));
  EXPECT_EQ(formatUefiLocation(a), "HD(00000001,0000000000000800,0000000000000FA0," + guid + ")");

  const auto on = [](std::set<UefiLocationParameters> nodes, std::uint32_t partition) {
    return Location{
        .partition = partition, .kind = Location::uefiNode, .uefi = std::make_shared<decltype(nodes)>(nodes)};
  };
  // Two locations are on one disk when their sets share a node, here b, and then the partition
  // decides: 0 comes before 1. Without a shared node the nodes decide first, so partition 5 on a
  // comes before partition 1 on c.
  EXPECT_TRUE(on({a, b}, 1) == on({b, c}, 1));
  EXPECT_TRUE(on({b, c}, 0) < on({a, b}, 1));
  EXPECT_TRUE(on({a}, 5) < on({c}, 1));
}

TEST(KernelVersion, ComesFromTheHeaderOrFromTheNameOfAXenKernel) {
  std::string image(2048, '\0');
  // The image is taken by reference and wrapped anew at each call, so every change to it below is
  // seen.
  const auto read = [&](const char* name = "") {
    return readKernelVersion(*makeBufferFile(image.data(), image.size()), name);
  };
  EXPECT_EQ(read(), "");
  EXPECT_EQ(read("/vmlinuz-2.6.18-8.el5xen"), "2.6.18-8.el5xen");
  image.replace(0x1FE, 10, "\x55\xAA..HdrS\x0F\x02");
  // The header's field at 0x20E now holds 0x0200. It counts from 0x200, so the version text is
  // looked for at 0x400, where there are still zeros: hence "Unknown". Once text stands there, it
  // is read up to the first space.
  image[0x20F] = 2;
  EXPECT_EQ(read(), "Unknown");
  image.replace(0x400, 12, "2.6.9-89 (x)");
  EXPECT_EQ(read(), "2.6.9-89");
  // The header still fits into 529 bytes, but the text at 0x400 lies beyond the end.
  image.resize(529);
  EXPECT_THROW(read(), Common::Error);

  // The border runs between 2.6.17 and 2.6.18. Whatever doesn't read as a version, such as 2.6a.2,
  // counts as not old.
  for (const char* old : {"2.6.9-89.EL", "2.4.37", "2.6.17xen"}) EXPECT_TRUE(isOldKernel(old)) << old;
  for (const char* other : {"2.6.18-92.el5", "3.10.0", "7.0", "Memtest86+", "Unknown", "", "2.6a.2"}) {
    EXPECT_FALSE(isOldKernel(other)) << other;
  }
}

TEST(Fstab, ItsEditorChangesOnlyWhatItIsTold) {
  std::string text =
      "# /dev/sda1 / ext4 defaults 0 1\r\n\t/dev/sda5   /mnt/my\\040disk\text4 rw 0x10 2 # data\r\n"
      "a b c d 0 0 seven\n/dev/sda6 none swap\nbad /x ext4 rw 0 x";
  // TextFile keeps a reference, so save() writes into the text itself; the comparison needs this
  // copy from before.
  const std::string read = text;
  const auto fstab = FstabConfig::create(TextFile::of(text));
  // The comment and the line with a seventh field are no entries. The last line counts as one
  // although its pass number is bad, and throws only when it is read.
  ASSERT_EQ(fstab->entryCount(), 3u);
  EXPECT_EQ(fstab->entry(0), (FstabEntry{"/dev/sda5", "/mnt/my disk", "ext4", "rw", 16, 2}));
  EXPECT_EQ(fstab->entry(1), (FstabEntry{"/dev/sda6", "none", "swap", "defaults"}));
  EXPECT_THROW(fstab->entry(2), FstabInvalidFileFormatError);
  fstab->setSpec(0, "/dev/sda10");
  fstab->save();
  EXPECT_EQ(text, replaced(read, "sda5", "sda10"));
}

TEST(Fstab, WholeLinesAreWrittenInTheNormalForm) {
  std::string text = "# head\nproc  /proc proc defaults 0 0 # why";
  const auto fstab = FstabConfig::create(TextFile::of(text));
  EXPECT_EQ(fstab->changeId(), "");
  fstab->setChangeId("first");
  // The copy must be saved before setEntry writes the line anew, since that drops the spacing and
  // the comment behind it. The copy is itself a comment, so the entry keeps index 0.
  fstab->autoSaveLine(0);
  fstab->setEntry(0, fstab->entry(0));
  // The spec is handed over already escaped and written as it is, while the mount point is plain
  // and gets its \040 on writing.
  fstab->addEntry({"LABEL=a\\040b", "/a b", "ext4", "rw", 0, 2});
  // The second mark takes the place of the first, so the result holds only one.
  fstab->setChangeId("second");
  fstab->save();
  EXPECT_EQ(fstab->changeId(), "second");
  EXPECT_EQ(text,
            "# head\n# Bootability restore: Change id = second\n"
            "# proc  /proc proc defaults 0 0 # why # [auto saved line]\nproc /proc proc defaults 0 0 \n"
            "LABEL=a\\040b /a\\040b ext4 rw 0 2 \n");
}

// Only a line of its own is a mark to be replaced. Here the new mark goes above, because replacing
// the line would lose the entry for the root.
TEST(Fstab, AnEntryWithTheMarkBehindItIsNotReplacedByIt) {
  const std::string entry = "/dev/sda1 / ext4 rw 0 1 # Bootability restore: Change id = first\n";
  std::string text = entry;
  const auto fstab = FstabConfig::create(TextFile::of(text));
  fstab->setChangeId("second");
  fstab->save();
  EXPECT_EQ(text, "# Bootability restore: Change id = second\n" + entry);
}

// Only the first line is taken, and its UUID must not be mistaken for the PARTUUID before it. The
// others have no UUID, a space in front, an empty value, an open quote, or no colon behind the
// name.
TEST(Fstab, TheDeviceListIsWhatBlkidPrints) {
  const std::string text =
      "/dev/sda1: PARTUUID=\"p\" UUID=\"1234-ABCD\" TYPE=\"vfat\"\n/dev/sda2: TYPE=\"swap\"\n"
      " /dev/sda3: UUID=\"x\"\n/dev/sda4: UUID=\"\"\n/dev/sda5: UUID=\"open\n/dev/sda6 UUID=\"y\":\n";
  FstabDeviceList devices;
  readFstabDevicesMeta(*makeBufferFile(text.data(), text.size()), devices);
  EXPECT_EQ(devices, (FstabDeviceList{{"/dev/sda1", "1234-ABCD"}}));
}

}  // namespace
