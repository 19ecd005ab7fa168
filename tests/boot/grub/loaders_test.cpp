// The loaders and their activators on made views, with the images that GRUB's own tools make.
#include "boot/detection/linux_names.h"
#include "boot/detection/os_iterator.h"
#include "boot/detection/partition_helper.h"
#include "boot/detection/partition_set.h"
#include "boot/grub/device_names.h"
#include "boot/grub/grub2/embedded_grub_activator.h"
#include "boot/grub/grub2/lzma.h"
#include "boot/grub/grub2/volume_names.h"
#include "boot/grub/grub_messages.h"
#include "boot/grub/legacy/legacy_activators.h"
#include "boot/grub/linux_disk.h"
#include "boot/grub/loader_detection.h"
#include "boot/grub/partition_root.h"
#include "boot/grub/uefi/grub2_uefi_image.h"
#include "boot/grub/uefi/linux_esp_fixers.h"
#include "boot/linux/retarget_computer.h"
#include "boot/made_commit.h"
#include "fdisk/gpt_types.h"
#include "fsdrivers/driver_factory.h"
#include "resizer/fs_type.h"
#include "support/memory_disk.h"
#include "support/temporary_folder.h"
#include "support/volume.h"

namespace {

using namespace kel;
namespace FSType = resizer::FSType;
using testing::ElementsAre;

// Checks on disks in memory how loaders are found and how activators make them follow a partition.
// The usual path is to put an image in the sectors and menus in the folders of the views, detect a
// loader or an activator through a fresh layout, activate a partition and compare the bytes. The
// fixture Loaders holds the disk and its two partitions, and the ones derived from it add an
// embedded GRUB 2 or the stages of GRUB legacy. Because the views share one sector store, tests
// count its writes to prove that a refusal came before the first change.
void put(MadePartition& partition, const Files& files) {
  for (const auto& [path, contents] : files) partition.files->put(path, contents);
}

// Returns the code of the error that the work throws, or 0 if it throws none. An error that is
// merely returned goes unseen, which is why callers drop the result with std::ignore. Other
// exceptions pass through.
template <class Work>
std::uint32_t codeThrownBy(Work work) {
  try {
    work();
  } catch (const Common::Error& error) {
    return error.code();
  }
  return 0;
}

/// A disk of two partitions behind a gap of 1 MiB.
struct Loaders : testing::Test, MadeCommit {
  // The disk gets just a pointer. A test that swaps in sectors of its own has to keep them alive
  // as long as it reads through the view.
  Loaders() { disk->sectors = &sectors; }
  // Made anew on each call, so it sees the partitions, BIOS numbers and sectors as the test has
  // left them.
  LayoutPtr layout() const { return GrubLayout::create(disk, disk->getSectorAccess()); }
  std::string bytesAt(std::uint64_t sector, std::uint64_t count = 1) {
    return readDiskExtents(*disk, {{sector, count}});
  }

  // 8192 sectors are 4 MiB. The first partition covers 2048 to 4095, and the second reaches from
  // 4096 to the end of the disk.
  MemoryDisk sectors{8192};
  std::shared_ptr<MadeDisk> disk = now->add();
  Partition first = disk->add(2048, 2048, FSType::fat16), second = disk->add(4096, 4096, FSType::ext4);
};

TEST(GrubImages, HaveAPackedPartThatTellsItsOwnEnd) {
  const std::string part = "prefix" + std::string(100'000, ' ');
  std::string packed(part.size(), '\0'), unpacked = packed;
  ASSERT_TRUE(lzmaCompress(packed, part).ok());
  // In an image other bytes follow the packed part, and its length isn't known beforehand.
  const std::string image = packed + "more";
  std::string_view source = image;
  ASSERT_TRUE(lzmaDecompress(unpacked, source).ok());
  EXPECT_TRUE(unpacked == part);
  // Unpacking narrows the source to the bytes that it used, so "more" is no longer part of it.
  EXPECT_EQ(source, packed);
}

// Names

TEST(GrubNames, DevicesAreParsedAsTheyStand) {
  // Numbers come out as they are written, without counting from zero. A missing partition gives
  // grubNoNumber and a missing disk grubOwnDisk.
  const std::map<std::string, std::pair<std::uint64_t, std::uint64_t>> devices = {{"(hd0,1)", {0, 1}},
                                                                                  {"(hd2,msdos5)", {2, 5}},
                                                                                  {"(hd0,gpt12)", {0, 12}},
                                                                                  {"(hd1)", {1, grubNoNumber}},
                                                                                  {"(,gpt2)", {grubOwnDisk, 2}}};
  for (const auto& [text, numbers] : devices) {
    std::pair<std::uint64_t, std::uint64_t> parsed;
    EXPECT_TRUE(parseGrubDevice(text, parsed.first, parsed.second)) << text;
    EXPECT_EQ(parsed, numbers) << text;
  }
  // No disk number, a bracket missing at either end, another kind of device, no partition behind
  // the comma, text behind the bracket, a scheme without a number, and nothing at all.
  for (const char* text : {"(hd,1)", "(hd0", "hd0,1)", "(sd0,1)", "(hd0,)", "(hd0),1", "(hd0,msdos)", "()", ""}) {
    std::uint64_t disk = 7, partition = 7;
    // The two sevens show that a refused text leaves the results of the caller untouched.
    EXPECT_FALSE(parseGrubDevice(text, disk, partition) || disk != 7 || partition != 7) << text;
  }
}

TEST(GrubNames, VolumesHaveANameInGrubAndInLinux) {
  // An empty name means that the text isn't taken for a volume. In (my-vg-root) two dashes leave
  // open where the group's name ends.
  const std::pair<const char*, const char*> names[] = {{"(md/0)", "md0"},
                                                       {"(lvm/vg-root)", "mapper/vg-root"},
                                                       {"(vg-root)", "mapper/vg-root"},
                                                       {"(md0)", ""},
                                                       {"(my-vg-root)", ""},
                                                       {"(hd0,1)", ""}};
  for (const auto& [device, name] : names) EXPECT_EQ(Grub2::linuxNameFromGrubDevice(device), name) << device;
  EXPECT_EQ(Grub2::grubDeviceFromLinuxName("mapper/vg-root", 7), "(lvm/vg-root)");
  EXPECT_EQ(Grub2::grubDeviceFromLinuxName("md0", 3), "(md0)");
  // The name contains md1 but doesn't begin with it, so it is no RAID.
  EXPECT_EQ(Grub2::grubDeviceFromLinuxName("amd1", 7), "");
}

TEST_F(Loaders, UuidsAreSpelledAsBlkidDoes) {
  // The serials are the raw bytes of the volume. Ext keeps their order, while FAT, exFAT and NTFS
  // store a number with the lowest byte first: 12 34 AB CD is read backwards as CDAB-3412.
  const std::tuple<std::uint32_t, std::string, const char*> serials[] = {
      {FSType::ext4, "\x01\x23\x45\x67\x89\xAB\xCD\xEF\x01\x23\x45\x67\x89\xAB\xCD\xEF",
       "01234567-89ab-cdef-0123-456789abcdef"},
      {FSType::fat32, "\x12\x34\xAB\xCD", "CDAB-3412"},
      {FSType::exFat, "\x44\x60\xAF\x6B", "6BAF-6044"},
      {FSType::ntfs, "\xDA\x9E\xE8\x0A\xC0\x92\xBB\x18", "18BB92C00AE89EDA"}};
  for (const auto& [type, serial, uuid] : serials) {
    second->fileSystem = type;
    second->serial = serial;
    // A new set for each case, filled after the type and the serial have changed.
    PartitionSet set;
    set.addDisk(disk);
    EXPECT_EQ(set.findByUuid(uuid), second) << PartitionHelper(second).getUuid();
    // An empty UUID must find nothing rather than the first partition that has none.
    EXPECT_EQ(set.findByUuid(""), nullptr);
  }
}

TEST_F(Loaders, DisksWithoutANameAreCalledByTheirPlace) {
  struct Placed : MadeDisk {
    // The place of the disk comes from this value and not from its position in the list.
    std::uint8_t getEngineValue248() const override { return number; }
  };
  now->disks.clear();
  for (unsigned place = 0; place < 28; ++place) {
    const auto each = now->disks.emplace_back(std::make_shared<Placed>());
    // These disks don't come from now->add(), so the link to the computer is set by hand.
    each->computer = now.get();
    // The list runs backwards, from 27 down to 0, so counting along it would give the wrong names.
    each->number = 27 - place;
  }
  EXPECT_EQ(linuxDeviceName(now->disks.back()->add(1, 1)), "sda1");
  // 0 to 25 are a to z, 26 is aa and 27 is ab.
  EXPECT_EQ(linuxDiskName(now->disks.front()), "sdab");
}

TEST_F(Loaders, LinksAreFollowedWithinThePartitionAndCirclesEnd) {
  put(*second, {{"usr/lib/grub/menu", "found"}, {"etc/x", ""}});
  // An absolute target begins at the root of the partition that holds the link.
  second->files->createLink(u"lib", u"/usr/lib");
  // One step up from etc is the root already, and the further ones stay there.
  second->files->createLink(u"etc\\up", u"../../../lib/grub/./menu");
  second->files->createLink(u"circle", u"etc/../circle");
  for (const char* path : {"lib//grub/menu", "/etc/up", "../etc/../lib/grub/menu"})
    EXPECT_EQ(readPartitionPath(second, path), "found") << path;
  // A circle, a path through it, a folder, a file with a slash behind it and an empty path: none
  // of them is a file that can be read.
  for (const char* path : {"circle", "circle/x", "lib/grub", "lib/grub/menu/", ""})
    EXPECT_FALSE(holdsPath(second, path)) << path;

  MemoryDir& root = *second->files;
  // Relative paths begin at the given folder and absolute ones at the root, so "x" and "/etc/x"
  // are the same file here.
  const auto etc = root.openDir(u"etc");
  for (const char16_t* path : {u"x", u"up", u"../lib/grub/menu", u"/etc/x"})
    EXPECT_TRUE(resolvePath(root, etc.get(), path)) << Common::toUtf8(path);
  // There is no lib in etc, and a relative path without a folder has nowhere to begin.
  EXPECT_FALSE(resolvePath(root, etc.get(), u"lib/grub/menu") || resolvePath(root, nullptr, u"etc/x"));
}

// Layouts

TEST_F(Loaders, TheDiskThatStartsIsTheFirstWhateverTheBiosSaysNow) {
  // The stick isn't built in, so it must not be counted among the disks, whatever its place in the
  // list.
  const auto stick = now->add(), other = now->add();
  stick->builtIn = false;
  stick->biosNumber = 0;
  // The numbers that the BIOS gives now: none, the usual ones, swapped ones and some with a gap.
  // In each case 0x80 means the disk for which the layout was made and 0x81 the other one.
  for (const auto& [own, others] : {std::pair(0u, 0u), {0x80u, 0x81u}, {0x81u, 0x80u}, {0x82u, 0x80u}}) {
    disk->biosNumber = own;
    other->biosNumber = others;
    EXPECT_TRUE(samePartitionLocation(layout()->diskByBiosNumber(0x80), disk)) << own;
    EXPECT_TRUE(samePartitionLocation(layout()->diskByBiosNumber(0x81), other)) << own;
    // 0 stands for a disk without a BIOS number, as the stick has, and must not find it.
    EXPECT_EQ(layout()->diskByBiosNumber(0), nullptr);
  }
}

TEST_F(Loaders, ATransferIsSplitAtPartitionsAndNamesTheSectorThatFails) {
  sectors.sector(2048)[0] = std::byte{'A'};
  const DiskPtr view = layout()->diskOfPartition(first);
  // Sector 2047 fills the first 512 bytes, so the "A" of sector 2048 is at 512. The transfer is
  // split where the partition begins, into 2047 alone and 2048 with 2049, hence two reads.
  EXPECT_EQ(readDiskExtents(*view, {{2047, 3}})[512], 'A');
  EXPECT_EQ(sectors.reads, 2u);
  sectors.unreadable = {4096};
  EXPECT_EQ(codeThrownBy([&] { readDiskExtents(*view, {{4095, 2}}); }), GrubError::transferFailed);
  // A request of this size is refused with a code of its own, not with that of a failed transfer.
  EXPECT_EQ(codeThrownBy([&] { readDiskExtents(*view, {{0, 65537}}); }), GrubError::unusable);
}

TEST_F(Loaders, AMappedLayoutTakesOldNumbersAndSectors) {
  const Partition old = wasThere(second), source = wasRecovered(first);
  // The second partition is 2 now but was 5, and the start of the first was 100. The loaders still
  // speak of the old values.
  old->number = 5;
  source->start = 100;
  const auto mapping =
      RestoreAnywhere::LayoutMapping::build({{disk, formerOf(*disk)}}, {{first, source}, {second, old}});
  const LayoutPtr mapped = RestoreAnywhere::MappedLayout::create(mapping, disk, nullptr);
  // Indexes count from zero, so the old number 5 is index 4. Index 1 would be its present number,
  // which the mapped layout must not answer to.
  EXPECT_EQ(mapped->partitionByIndex(disk, 4), second);
  EXPECT_EQ(mapped->partitionByIndex(disk, 1), nullptr);
  EXPECT_EQ(mapped->partitionAtSector(disk, 100), first);
  EXPECT_TRUE(mapping.isOldPartition(source));
  EXPECT_FALSE(mapping.isOldPartition(second)) << "it has kept its place";
}

// GRUB 2 for a BIOS

TEST(BootInformation, TheOlderGenerationsKeepPrefixAndPartitionInFieldsOfTheirOwn) {
  // The bytes begin with a jump over the header, and its second byte tells the length: 0x5C is 92,
  // made of 3 + 89 bytes, and 0x20 is 32, made of 3 + 29.
  const auto first = Grub2::createBootInformation(std::string("\xEA\x5C\x82").append(89, '\0'));
  const auto second = Grub2::createBootInformation(std::string("\xEA\x20\x82").append(29, '\0'));
  // This generation keeps the prefix in the packed part, so there is no place for it until that
  // part is set.
  EXPECT_FALSE(second->setPrefix("/boot")) << "before it is unpacked";
  ASSERT_TRUE(second->setUncompressedPart(std::string(70, 'x')));
  // In the first generation the prefix begins at 28, which leaves 92 - 28 = 64 bytes, one of them
  // for the ending zero.
  for (const auto& [information, room] : {std::pair(first.get(), 63u), {second.get(), 64u}}) {
    EXPECT_TRUE(information->setPrefix(std::string(room, 'a')));
    EXPECT_FALSE(information->setPrefix(std::string(room + 1, 'b')));
    // The longer text that was refused has not touched the prefix set before.
    EXPECT_EQ(information->prefix(), std::string(room, 'a'));
    information->setInstallPartition(4);
    // Two numbers of four bytes, the lowest byte first: the partition, and FF FF FF FF for no
    // partition inside it.
    EXPECT_EQ(information->header().substr(20, 8), std::string("\4\0\0\0\xFF\xFF\xFF\xFF", 8));
  }
  // One byte short of the 92 that the jump promises.
  EXPECT_EQ(codeThrownBy([] { Grub2::createBootInformation(std::string("\xEA\x5C\x82").append(88, '\0')); }),
            GrubError::unusable);
}

struct EmbeddedGrub : Loaders {
  // Gives both partitions a menu and the same copy of the image, then puts the image into the
  // sectors. The writes are set to zero at the end, so a test counts those of the activator alone.
  void install(const std::string& prefix, const std::string& modules = {}, std::uint32_t at = 1) {
    core = makeGrub2Image("i386-pc", prefix, modules);
    for (const auto& partition : {first, second})
      put(*partition, {{"boot/grub/grub.cfg", ""}, {"boot/grub/i386-pc/core.img", core}});
    putGrub2(sectors, core, at);
    sectors.writes = 0;
  }
  // Follows the boot sector to the installed image and returns its contents unpacked, for
  // comparing with an image that GRUB's tool has made.
  std::string installedPart() {
    return readBootInformation(EmbeddedCoreImage::readFromDisk(bytesAt(0), disk))->uncompressedPart();
  }

  std::string core;
};

TEST_F(EmbeddedGrub, BecomesWhatGrubsOwnToolMakesForTheOtherPartition) {
  // The prefix outgrows its field, and the image the first track.
  const std::string modules = "lvm btrfs luks";
  install("(,msdos1)/boot/grub", modules);
  // The number 10 makes the prefix one character longer than the number 1 did.
  second->number = 10;
  const std::string bootSector = bytesAt(0);
  const ActivatorPtr activator = detectLegacyGrubActivator(layout());
  EXPECT_EQ(activator->configPartition(), first);

  ASSERT_TRUE(activator->activate(second).ok());
  const std::string expected = makeGrub2Image("i386-pc", "(,msdos10)/boot/grub", modules);
  EXPECT_TRUE(installedPart() == unpackCoreImage(expected, 512).information->uncompressedPart());
  EXPECT_EQ(activator->configPartition(), second);
  EXPECT_EQ(activator->configPath(), "boot/grub/grub.cfg");
  // The image stays at the same place of the same disk, so its boot sector needs no change.
  EXPECT_EQ(bytesAt(0), bootSector);

  // Activating what is active already must not write at all.
  sectors.writes = 0;
  EXPECT_TRUE(activator->activate(second).ok());
  EXPECT_EQ(sectors.writes, 0u);
}

TEST_F(EmbeddedGrub, NeedsNoSectorThatCantBeReadBehindIt) {
  install("(,msdos1)/boot/grub");
  struct Worn : MemoryDisk {
    using MemoryDisk::MemoryDisk;
    Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override {
      // Fails when the bad sector lies anywhere from first to first + count - 1.
      const bool fails = first <= bad && bad < first + count;
      return fails ? Common::ErrorRecord::create(GrubError::transferFailed)
                   : MemoryDisk::io(operation, first, buffer, count);
    }
    std::uint64_t bad = 0;
  } worn(8192);
  std::ranges::copy(sectors.bytes(), worn.bytes().begin());
  // A few sectors behind the end: an image of 30000 bytes fills the sectors 1 to 59, and the bad
  // one would be 58 + 8 = 66. Reading on in larger pieces than the image needs would hit it.
  worn.bad = core.size() / 512 + 8;
  disk->sectors = &worn;
  EXPECT_TRUE(detectLegacyGrubActivator(layout())->activate(second).ok());
}

TEST_F(EmbeddedGrub, OnAnotherDiskItChangesOnlyItsOwnBytesOfTheBootSector) {
  install("(,msdos1)/boot/grub");
  MemoryDisk otherSectors(4096);
  const auto other = now->add();
  other->sectors = &otherSectors;
  // Without BIOS numbers the disk that starts is 0x80 and the other one 0x81.
  other->biosNumber = disk->biosNumber = 0;
  const Partition target = other->add(2048, 2048);
  // The target lends the files of the second partition, so it has a menu and a copy of the image.
  target->files = second->files;
  const ActivatorPtr activator = detectLegacyGrubActivator(layout());
  // Byte 450 is the type in the first table entry, 446 + 4. It changes after the activator was
  // made, so writing back a boot sector that was read earlier would lose the entry.
  sectors.sector(0)[450] = std::byte{0x83};  // a partition comes back in the meantime
  std::string expected = bytesAt(0);
  // The drive of the image is the one byte that may differ, since the image now lies on the second
  // disk.
  expected[0x64] = '\x81';

  ASSERT_TRUE(activator->activate(target).ok());
  EXPECT_EQ(bytesAt(0), expected);
  // A fresh detection has to get from the boot sector of the first disk to the image on the other.
  EXPECT_EQ(detectLegacyGrubLoader(layout())->configPartition(), target);
}

TEST_F(EmbeddedGrub, WritesNothingWhereTheSectorsMayBeSomebodys) {
  // Each entry puts one obstacle in the way of an image that is larger than the installed one. The
  // expected outcome is the same each time: an error and no write.
  const std::map<std::string, std::function<void()>> obstacles = {
      {"a GPT without a BIOS boot partition", [&] { disk->scheme = Scheme::gpt; }},
      {"a partition right behind it", [&] { first->start = core.size() / 512 + 2; }},
      {"the table of an extended partition",
       [&] {
         // An entry of the type 5 is an extended partition, and its start is at 446 + 8 = 454. So
         // its table would be in sector 70, in the way of the larger image.
         sectors.sector(0)[450] = std::byte{5};
         sectors.sector(0)[454] = std::byte{70};
       }},
      {"bytes that we don't know", [&] { sectors.sector(70)[0] = std::byte{1}; }}};
  // One more module makes the image need sectors behind the installed one.
  const std::string larger = makeGrub2Image("i386-pc", "(,msdos1)/boot/grub", "btrfs");
  for (const auto& [what, arise] : obstacles) {
    // The obstacles change the disk that all cases share, so sectors, scheme and start go back to
    // their first state before the next one.
    std::ranges::fill(sectors.bytes(), std::byte{0});
    disk->scheme = Scheme::mbr;
    first->start = 2048;
    install("(,msdos1)/boot/grub");
    put(*second, {{"boot/grub/i386-pc/core.img", larger}});
    // Comes after install, which would overwrite the first sector again. It changes the memory
    // directly, so it doesn't count as a write.
    arise();
    const ActivatorPtr activator = detectLegacyGrubActivator(layout());
    EXPECT_EQ(codeThrownBy([&] { std::ignore = activator->activate(second); }), GrubError::unusable) << what;
    EXPECT_EQ(sectors.writes, 0u) << what;
  }
}

TEST_F(EmbeddedGrub, AnImageThatCantBeUnpackedIsNeverWritten) {
  install("(,msdos1)/boot/grub");
  // Spoils 64 bytes in the packed part of the copy on the second partition. The installed image
  // was put in place before and stays whole.
  put(*second, {{"boot/grub/i386-pc/core.img", core.replace(6000, 64, 64, 'x')}});
  EXPECT_EQ(codeThrownBy([&] { std::ignore = detectLegacyGrubActivator(layout())->activate(second); }),
            GrubError::unusable);
  EXPECT_EQ(sectors.writes, 0u);
}

TEST_F(EmbeddedGrub, TakesTheImageThatLiesBesideItsModules) {
  install("(,msdos1)/boot/grub2");
  // A decoy in the other folder, with another module. The installed prefix names /boot/grub2, so
  // the copy there is the one to take.
  put(*second, {{"boot/grub/i386-pc/core.img", makeGrub2Image("i386-pc", "/boot/grub", "fat")}});
  put(*second, {{"boot/grub2/grub.cfg", ""}, {"boot/grub2/i386-pc/core.img", core}});
  ASSERT_TRUE(detectLegacyGrubActivator(layout())->activate(second).ok());
  // Made without the module fat, so the comparison fails if the decoy was used.
  const std::string expected = makeGrub2Image("i386-pc", "(,msdos2)/boot/grub2");
  EXPECT_TRUE(installedPart() == unpackCoreImage(expected, 512).information->uncompressedPart());
}

TEST_F(EmbeddedGrub, AWriteThatFailsHalfwayLeavesTheOldImage) {
  install("(,msdos1)/boot/grub");
  const std::string before = bytesAt(0, 100);
  struct Worn : MemoryDisk {
    using MemoryDisk::MemoryDisk;
    Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override {
      // Writing works up to sector 39. A write of 60 sectors from 1 on puts 39 of them on the disk
      // and then fails, so the old image is already half gone.
      const bool fails = operation == IoOp::Write && first + count > 40;
      const Common::Error error = MemoryDisk::io(operation, first, buffer, fails ? 40 - first : count);
      return fails ? Common::ErrorRecord::create(GrubError::transferFailed) : error;
    }
  } worn(8192);
  worn.bytes() = sectors.bytes();
  disk->sectors = &worn;
  EXPECT_NE(codeThrownBy([&] { std::ignore = detectLegacyGrubActivator(layout())->activate(second); }), 0u);
  // The sectors that were overwritten must have got their old bytes back.
  EXPECT_TRUE(bytesAt(0, 100) == before);
}

// GRUB legacy

/// Its stages must lie in sectors, so an ext volume lends the second partition its files.
struct LegacyGrub : Loaders {
  LegacyGrub() {
    const TemporaryFolder tree;
    for (const auto& [path, contents] : files) tree.put(path, contents);
    // The files are copied into the volume here, so the folder may go afterwards. Blocks of 4096
    // bytes are 8 sectors, which the expected position of a stage relies on.
    volume.run("mkfs.ext2 -q -b 4096 -d " + tree.path());
    Common::Error why;
    driver = FileSystemDriverFactory::Probe({volume, 0, volume.sectors()}, why);
    // The view reads its files through the driver from the ext volume, while its sectors are still
    // those of the disk in memory.
    second->openRoot = [this] { return driver->OpenRootDirectory(); };
  }

  // Writes a stage 1 that loads the next stage from the given sector to the given segment: 0x800
  // for a stage 2, 0x200 for a stage 1.5. It starts from the unchanged file and replaces the whole
  // first sector, so anything that clears the disk has to come before it.
  void putStage1(std::uint32_t sector, std::uint16_t segment) {
    std::string stage1 = files.at("boot/grub/stage1");
    storeAt(stage1, StagePointer::offset, StagePointer{startingDrive, 0, {}, le32(sector), le16(segment)});
    writeDiskExtents(*disk, {{0, 1}}, stage1);
  }

  const Files files = grubLegacyFiles();
  // 2 MiB are 4096 sectors, the size of the second partition.
  Volume volume{2 << 20};
  DriverPtr driver;  // ends before its volume
};

TEST_F(LegacyGrub, Stage1FollowsAStage2ThatHasMovedWithItsPartition) {
  // Asks the file system in which block stage 2 begins, so the expected sector doesn't come from
  // the code under test.
  const std::uint64_t block = std::stoul(volume.run("debugfs -R 'bmap boot/grub/stage2 0' {} 2>&1 | tail -1"));
  MemoryDisk otherSectors{8192};
  const auto other = now->add();
  other->sectors = &otherSectors;
  const Partition old = wasThere(second);
  // First the partition has moved on its own disk, from sector 10000 to 4096, then to another disk
  // with the same start.
  for (const auto& [home, oldStart] : {std::pair(disk, std::uint64_t{10000}), {other, second->start}}) {
    // Takes the partition out of the list of its present disk before it joins the new one, so it
    // is never in both.
    std::erase(second->disk->partitions, second);
    home->partitions.push_back(second);
    second->disk = home.get();
    old->start = oldStart;
    // Any sector inside the old partition will do, since the pointer is recognised by the
    // partition it fell into.
    putStage1(oldStart + 100, 0x800);
    BootReport report;
    RepairRun run(context, now, lu_api_boot_restore::whole, report);

    ASSERT_TRUE(RestoreAnywhere::retargetComputer({{disk, formerOf(*disk)}}, {{second, old}}, run).ok());
    const auto pointer = pointerIn<StagePointer>(bytesAt(0));
    // If stage 2 began in block 50, it would be in sector 4096 + 8 * 50 = 4496.
    EXPECT_EQ(pointer.sector.value(), second->start + 8 * block);
    // On the same disk the pointer keeps meaning the disk that starts. On another one it needs
    // that disk's BIOS number.
    EXPECT_EQ(pointer.drive, home == disk ? startingDrive : other->biosNumber);
    EXPECT_EQ(report.changes.size(), 1u);
  }
  // Of a disk that was copied as a whole, the copy starts by itself.
  putStage1(old->start + 100, 0x800);
  // Both disks hold the same bytes now. The copy refers to itself already, so nothing may change
  // on either.
  otherSectors.bytes() = sectors.bytes();
  const std::string copied = bytesAt(0);
  BootReport report;
  RepairRun run(context, now, lu_api_boot_restore::whole, report);
  ASSERT_TRUE(RestoreAnywhere::retargetComputer({{other, formerOf(*disk)}}, {{second, old}}, run).ok());
  EXPECT_EQ(report.changes.size(), 0u);
  EXPECT_TRUE(otherSectors.bytes() == sectors.bytes() && bytesAt(0) == copied);

  EXPECT_TRUE(RestoreAnywhere::retargetComputer({}, {}, run).failed()) << "without a computer";
}

TEST_F(LegacyGrub, AStageBehindTheMbrIsWrittenOnlyOverItselfAndEmptySectors) {
  for (const std::string name : {"e2fs_stage1_5", "stage2"}) {
    std::ranges::fill(sectors.bytes(), std::byte{0});
    // Puts the stage at sector 10, a place where it can be found but not the one right behind the
    // MBR.
    StageImage installed = StageImage::placeInArea(disk, {10, 1000}, second, name);
    // The partition is given as an index from zero, so 1 is the second one.
    retargetStageImage(installed, 0x80, 0x80, 1, false);
    installed.save();
    // Comes last, because stage 1 needs the segment that the placed image has in its first block.
    putStage1(10, installed.blockList().front().segment.value());
    const ActivatorPtr activator = detectLegacyGrubActivator(layout());

    // Sector 9 is right in front of the installed stage and not part of it. Whatever is there
    // belongs to somebody else, so the activator has to give up.
    sectors.sector(9)[0] = std::byte{1};
    sectors.writes = 0;
    EXPECT_EQ(codeThrownBy([&] { std::ignore = activator->activate(second); }), GrubError::unusable) << name;
    EXPECT_EQ(sectors.writes, 0u) << name;
    sectors.sector(9)[0] = std::byte{0};
    // The second run meets the sectors that the first one has filled, and must know them as its
    // own.
    EXPECT_TRUE(activator->activate(second).ok() && activator->activate(second).ok()) << name;
  }
}

/// No machine starts this form here, for no driver of ours reads ReiserFS.
TEST_F(LegacyGrub, AStage1_5InTheBootAreaOfItsFileSystemIsInstalledThereAgain) {
  // Only the type says ReiserFS. The files still come from the ext volume.
  second->fileSystem = FSType::reiserFs;

  StageImage installed = StageImage::placeInBootArea(disk, second, "reiserfs_stage1_5");
  retargetStageImage(installed, 0x80, 0x80, 1, false);
  installed.save();
  // The second partition begins at 4096, and the stage 1.5 lies in the sector behind its first.
  putStage1(4097, 0x200);

  const ActivatorPtr activator = detectLegacyGrubActivator(layout());
  ASSERT_TRUE(std::dynamic_pointer_cast<FsBootBlockStage1_5Activator>(activator));
  second->number = 7;
  ASSERT_TRUE(activator->activate(second).ok());
  // Number 7 is index 6 in the stage, which counts from zero.
  EXPECT_EQ(stage2LocationOf(bytesAt(4097, 2)).partition, 6);
  // The sector behind the MBR is still empty, so the stage has not been moved there.
  EXPECT_EQ(bytesAt(1), std::string(512, '\0'));
  EXPECT_EQ(detectLegacyGrubLoader(layout())->configPath(), "boot/grub/menu.lst");
}

TEST_F(Loaders, AStage2KeepsTheSpellingOfItsMenusDevice) {
  // Each case has the old path, the new drive, whether the spelling is kept, and the result for
  // partition index 2. The disk in the text stays as written even when the drive changes, and a
  // path without a device gets one only if the spelling isn't kept.
  const std::tuple<const char*, std::uint8_t, bool, const char*> paths[] = {{"(hd0,0)/m", 0x81, true, "(hd0,2)/m"},
                                                                            {"(hd1,0)/m", 0x81, true, "(hd1,2)/m"},
                                                                            {"(,0)/m", 0x80, true, "(,2)/m"},
                                                                            {"/m", 0x80, true, "/m"},
                                                                            {"/m", 0x80, false, "(hd0,2)/m"}};
  std::string stage2 = grubLegacyFiles().at("boot/grub/stage2");
  for (const auto& [old, drive, keeps, expected] : paths) {
    // The same stage serves all cases, since each one sets its path anew.
    ASSERT_TRUE(setPathOfStage(stage2, old));
    StageImage image = StageImage::fromExtents(0x800, disk, {{1, 2}}, stage2);
    retargetStageImage(image, drive, 0x80, 2, keeps);
    EXPECT_EQ(configPathOf(image.load()), expected);
  }
}

// UEFI

TEST_F(Loaders, EachLoaderForUefiGetsTheFallbackThatStartsIt) {
  const std::string wide = makeGrub2Image("x86_64-efi", "/EFI/os"), narrow = makeGrub2Image("i386-efi", "/EFI/os");
  // The own files lie in the loader's folder, and those of the fallback are expected in EFI/Boot.
  // With a shim, the shim takes the name that the firmware starts, and GRUB lies beside it under
  // its own name.
  const struct {
    const char *folder, *menu;
    Files own, fallback;
  } cases[] = {
      {"os", "grub.cfg", {{"grubx64.efi", wide}}, {{"bootx64.efi", wide}}},
      {"os", "grub.cfg", {{"grubia32.efi", narrow}}, {{"bootia32.efi", narrow}}},
      {"os", "grub.cfg", {{"grubx64.efi", wide}, {"shimx64.efi", "s"}}, {{"bootx64.efi", "s"}, {"grubx64.efi", wide}}},
      {"redhat", "grub.conf", {{"grub.efi", "g"}}, {{"bootx64.efi", "g"}, {"bootx64.conf", "menu"}}},
      {"os",
       "elilo.conf",
       {{"elilo.efi", "e"}, {"vmlinuz", "k"}},
       {{"bootx64.efi", "e"}, {"elilo.efi", "e"}, {"elilo.conf", "menu"}, {"vmlinuz", "k"}}}};
  for (const auto& each : cases) {
    const std::string folder = std::string("EFI/") + each.folder + '/';
    // An empty file system for each case, so no fallback is left over from the one before.
    MemoryDir& files = *(first->files = std::make_shared<MemoryDir>());
    for (const auto& [name, contents] : each.own + Files{{each.menu, "menu"}}) files.put(folder + name, contents);
    const std::size_t entries = files.volume().entries.size();
    const auto directory = files.openDir(Common::fromUtf8(folder).c_str());

    EXPECT_EQ(detectUefiLoader(layout(), first, *directory)->configPath(), folder + each.menu);
    ASSERT_TRUE(detectUefiActivator(layout(), first, *directory)->activate(first).ok());
    // One entry for the new folder and one for each file of the fallback: with a shim 1 + 2 = 3.
    // This also catches a file that was copied needlessly.
    EXPECT_EQ(files.volume().entries.size(), entries + 1 + each.fallback.size());
    for (const auto& [name, contents] : each.fallback)
      EXPECT_TRUE(files.contents("EFI/Boot/" + name) == contents) << name;
    for (const auto& [name, contents] : each.own) EXPECT_TRUE(files.contents(folder + name) == contents) << name;
  }
  EXPECT_EQ(Grub2::Grub2EspFixer(first, u"\\EFI\\os\\grubx64.efi").bootEntryDescription(), u"os GRUB 2 Loader");
  // The folder's name gets into the description only if EFI is spelled in capitals.
  EXPECT_EQ(Grub2::Grub2EspFixer(first, u"\\efi\\os\\grubx64.efi").bootEntryDescription(), u"GRUB 2 Loader");
}

TEST_F(Loaders, AFolderThatCantBeReadToItsEndIsNoWholeFallback) {
  put(*first, {{"EFI/os/elilo.efi", "e"}, {"EFI/os/elilo.conf", "menu"}});
  Lilo::ELiloEspFixer fixer(first, u"\\EFI\\os\\elilo.conf");
  // Proves that the copy works as such, so the failure below comes from the listing.
  EXPECT_TRUE(fixer.copyLoaderFiles().ok());
  // The listing now ends with an error instead of its normal end. The files seen so far may not be
  // all, so the copy must not count as done.
  first->files->volume().endOfListing = Common::ErrorCode::fileReadFailed;
  EXPECT_EQ(fixer.copyLoaderFiles().code(), Common::ErrorCode::fileReadFailed);
}

TEST_F(Loaders, ASignedImageIsNeverChanged) {
  put(*first, {{"a.efi", unpackedFile("grub-efi-amd64-signed", "usr/lib/grub/x86_64-efi-signed/grubx64.efi.signed")}});
  // Putting the file may count as writing, so the count begins after it.
  first->files->volume().writes = 0;
  auto image = Grub2::Grub2UefiImage::create(first, u"a.efi");
  EXPECT_EQ(image.getPrefix(), "/EFI/debian");
  // 5 + 11 = 16 characters don't fit the room of the image, while the 15 of the next one do.
  EXPECT_FALSE(image.setPrefix("(,10)/EFI/debian"));
  EXPECT_TRUE(image.setPrefix("(,1)/EFI/debian"));
  // The prefix was changed in memory alone. Saving checks for the signature before it writes.
  EXPECT_EQ(codeThrownBy([&] { image.save(); }), GrubError::isSigned);
  EXPECT_EQ(first->files->volume().writes, 0u);
}

TEST_F(Loaders, AnOldImageForUefiHasItsPrefixBehindAJump) {
  std::string file = makeGrub2Image("x86_64-efi", "/EFI/os");
  const std::size_t code =
      Grub2::PEHeader::create(*makeBufferFile(file.data(), file.size())).findSection(".text").offset;
  // The jump EB 4E skips 0x4E = 78 bytes behind its own 2 and lands at 80, right behind a field of
  // 72 bytes that begins at 8. The prefix is filled up with zeros to that size.
  const auto withPrefix = [&](std::string prefix) {
    prefix.resize(72);
    return file.replace(code, 2, "\xEB\x4E").replace(code + 8, prefix.size(), prefix);
  };
  put(*first, {{"a.efi", withPrefix("(,gpt10)/boot/grub")}});
  auto image = Grub2::Grub2UefiImage::create(first, u"a.efi");
  EXPECT_EQ(image.getPrefix(), "(,gpt10)/boot/grub");
  // 72 characters would leave no room for the ending zero.
  EXPECT_FALSE(image.setPrefix(std::string(72, 'x')));
  EXPECT_TRUE(image.setPrefix("(,2)/grub"));
  image.save();
  // The new prefix is shorter than the old one, and the comparison of the whole file shows that no
  // rest of the old one stays behind it.
  EXPECT_TRUE(first->files->contents("a.efi") == withPrefix("(,2)/grub"));
}

// Detection

using Found = std::tuple<OsType, PartitionPtr, PartitionPtr>;

// Runs the iterator to its end and keeps the type, the partition with the loader's menu and the
// one with the system, in the order found.
std::vector<Found> systemsOf(const ComputerPtr& computer) {
  std::vector<Found> systems;
  for (const OsPtr& each : all(createOsIterator(computer)))
    systems.emplace_back(each->getType(), each->getBootPartition(), each->getSystemPartition());
  return systems;
}

TEST_F(EmbeddedGrub, ItsMenuTellsWhichSystemsThereAre) {
  install("(,msdos1)/boot/grub");
  const Partition third = disk->add(8000, 1, FSType::ext4);
  for (const auto& root : {second, third}) put(*root, rootFiles(""));
  second->label = u"mine";
  // The first two entries name the same root by its label and by its device, so it is found once.
  // The third names nothing that exists and adds no system.
  put(*first, {{"boot/grub/grub.cfg", linuxMenu("", "LABEL=mine") + linuxMenu("", "/dev/sda2") + linuxMenu("", "x")}});
  EXPECT_THAT(systemsOf(now), ElementsAre(Found(OsType::linuxmbr, first, second)));

  // If the menu names no root that is there, both partitions with a Linux on them are reported
  // instead.
  put(*first, {{"boot/grub/grub.cfg", linuxMenu("", "UUID=unknown")}});
  EXPECT_THAT(systemsOf(now),
              ElementsAre(Found(OsType::linuxmbr, first, second), Found(OsType::linuxmbr, first, third)));
}

TEST_F(Loaders, AMenuThatOnlySearchesIsFollowedAndADamagedLoaderHidesNoOther) {
  first->type = 0xEF;
  // The two letters are the bytes 41 and 42, which gives the UUID 4142 that the menus search for.
  second->serial = "AB";
  put(*first,
      {{"EFI/broken/grubx64.efi", "MZ"},
       {"EFI/os/grubx64.efi", makeGrub2Image("x86_64-efi", "/EFI/os")},
       {"EFI/os/grub.cfg", "search.fs_uuid 4142 root\nset prefix=($root)'/grub'\nconfigfile $prefix/grub.cfg"}});
  put(*second, {{"grub/grub.cfg", linuxMenu("", "UUID=4142")}});
  // The small menu on the EFI partition just hands over, so the boot partition is the second one,
  // where the menu with the entries lies.
  EXPECT_THAT(systemsOf(now), ElementsAre(Found(OsType::linuxuefi, second, second)));
}

TEST_F(Loaders, EsxIsKnownByItsLabelAndItsMenu) {
  first->isActive = true;
  put(*first, {{"syslinux.cfg", "default safeboot.c32\n"}, {"safeboot.c32", ""}});
  // The menu alone isn't enough, for without the label no system is reported.
  EXPECT_THAT(systemsOf(now), ElementsAre());
  first->label = u"ESXi";
  EXPECT_THAT(systemsOf(now), ElementsAre(Found(OsType::esx, first, first)));
}

}  // namespace
