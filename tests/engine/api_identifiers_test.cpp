// Texts that name disks and partitions, and find them again.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/api_support.h"
#include "engine/odd_computer.h"
#include "support/volume.h"

namespace {

namespace Do = EngineCommand;
namespace Ask = EngineQuery;

// The engine answers with the address of a UTF-16 text, which is converted at once; null becomes
// an empty text.
std::string ask(std::uint32_t code) {
  const auto* text = reinterpret_cast<const char16_t*>(lu_api_get(code));
  return text ? Common::toUtf8(text) : "";
}

std::uint32_t select(std::uint32_t code, const std::string& identifier) {
  const Common::WString text = Common::fromUtf8(identifier);
  lu_api_set(code, reinterpret_cast<std::uint64_t>(text.c_str()));
  return lastError().code();
}

// Goes by the file name, since a disk's place depends on the order of the paths given to the
// engine. The slash makes the whole name match, not just its end. The walk also stops when there
// are no disks left.
void selectAt(const std::string& disk, std::uint64_t sector) {
  lu_api_set(Do::selectDisk, 0);
  do lu_api_set(Do::nextDisk, 0);
  while (lu_api_get(Ask::disk) && !disk.ends_with("/" + ask(Ask::diskDeviceName)));
  lu_api_set(Do::selectHolderAtSector, sector);
}

std::string fileName(const DiskImage& image) { return image.path().substr(image.path().rfind('/') + 1); }

std::string sha(const DiskImage& image) { return outputOf("sha256sum " + image.path()); }

class ApiIdentifiers : public testing::Test {
 protected:
  ApiIdentifiers() {
    mbr.sfdisk("label: dos\nlabel-id: 0x1A2B3C4D\n2048,20480,83\n22528,20480,c\n43008,2048,6\n");
    mbr.put(makeVolume("mkfs.ext2 -q -U 00112233-4455-6677-8899-aabbccddeeff", 20480 * 512), 2048);
    mbr.put(makeVolume("mkfs.fat -F 16 -i 0123ABCD", 20480 * 512), 22528);
    gpt.sfdisk(
        "label: gpt\nlabel-id: 00112233-4455-6677-8899-AABBCCDDEEFF\n"
        "start=2048,size=20480,type=L,uuid=FFEEDDCC-BBAA-9988-7766-554433221100\n");
    unsignedDisk.sfdisk("label: dos\n2048,20480,83\n");
    unsignedDisk.put(makeVolume("mkfs.fat -F 16 -i 89ABCDEF", 20480 * 512), 2048);
    // Bytes 440 to 443 of the first sector hold the disk signature. They are cleared after sfdisk
    // has run, so this disk has to be named by the serial number of its partition.
    std::vector<std::byte> sector = unsignedDisk.sector(0);
    std::fill_n(sector.begin() + 440, 4, std::byte{0});
    unsignedDisk.setSector(0, sector);
  }

  std::string disks() const { return mbr.path() + ":" + gpt.path() + ":" + unsignedDisk.path(); }

  DiskImage mbr{40 * 2048}, gpt{40 * 2048}, unsignedDisk{40 * 2048};
};

}  // namespace

TEST_F(ApiIdentifiers, FindAgainWhatTheyNameWhateverTheOrderOfDisks) {
  // Long serial numbers and GUIDs are written as four little-endian 32-bit numbers. The ext2 UUID
  // begins with the bytes 00 11 22 33 44 55 66 77, which gives 3322110077665544. The GPT disk's
  // GUID is stored as 33 22 11 00 55 44 77 66 and so begins 0011223366774455. The partition at
  // 43008 was given no file system and is named by type and number.
  const struct {
    const DiskImage& disk;
    std::uint64_t sector;
    std::string ofDisk, ofPartition;
  } cases[] = {
      {mbr, 2048, "\\local\\hd_sign(1A2B3C4D)", "\\part_sn(3322110077665544BBAA9988FFEEDDCC)start(2048)"},
      {mbr, 22528, "\\local\\hd_sign(1A2B3C4D)", "\\part_sn(0123ABCD)start(22528)"},
      {mbr, 43008, "\\local\\hd_sign(1A2B3C4D)", "\\part_type(06)num(1)"},
      {gpt, 2048, "\\local\\hd_gpt(0011223366774455BBAA9988FFEEDDCC)",
       "\\local\\hd_ev\\vol_guid(FFEEDDCC9988BBAA4455667700112233)"},
      {unsignedDisk, 2048, "\\local\\hd_partsn(89ABCDEF)", "\\part_sn(89ABCDEF)start(2048)"},
  };
  // The sums show that asking for identifiers writes nothing, not even a signature to the disk
  // without one.
  const std::string before = sha(mbr) + sha(gpt) + sha(unsignedDisk);
  std::vector<std::pair<std::string, std::string>> identifiers;
  {
    const Recovery recovery(disks());
    for (const auto& example : cases) {
      selectAt(example.disk.path(), example.sector);
      identifiers.emplace_back(ask(Ask::diskIdentifier), ask(Ask::partitionIdentifier));
      EXPECT_EQ(ask(Ask::displayName), ask(Ask::deviceName));
      EXPECT_EQ(identifiers.back().first, example.ofDisk);
      // The GPT partition's identifier stands alone; the others continue that of their disk.
      const bool isWhole = example.ofPartition.starts_with("\\local");
      EXPECT_EQ(identifiers.back().second, isWhole ? example.ofPartition : example.ofDisk + example.ofPartition);
    }
  }
  EXPECT_EQ(sha(mbr) + sha(gpt) + sha(unsignedDisk), before);

  // The same disks in reverse order, so a text that leaned on disk numbers would lead to the wrong
  // one.
  const Recovery recovery(unsignedDisk.path() + ":" + gpt.path() + ":" + mbr.path());
  for (std::size_t i = 0; i < std::size(cases); ++i) {
    const auto& [ofDisk, ofPartition] = identifiers[i];
    SCOPED_TRACE(ofPartition);
    for (const std::uint32_t command : {Do::selectDiskByIdentifier, Do::selectByIdentifier}) {
      lu_api_set(Do::selectDisk, 0);
      EXPECT_EQ(select(command, ofDisk), 0u);
      EXPECT_EQ(ask(Ask::diskDeviceName), fileName(cases[i].disk));
    }
    for (const std::uint32_t command : {Do::selectPartitionByIdentifier, Do::selectByIdentifier}) {
      lu_api_set(Do::selectHolderId, 0);
      EXPECT_EQ(select(command, ofPartition), 0u);
      EXPECT_EQ(lu_api_get(Ask::firstSector), cases[i].sector);
      EXPECT_EQ(ask(Ask::diskDeviceName), fileName(cases[i].disk));
    }
  }
}

TEST_F(ApiIdentifiers, CopiesOfADiskAreToldApart) {
  for (const DiskImage* original : {&mbr, &gpt}) {
    const DiskImage copy(40 * 2048);
    // With equal signatures, GUIDs and serial numbers the contents no longer tell the two disks
    // apart, so the identifiers fall back to the disk's number.
    copy.put(*original, 0);
    const Recovery recovery(original->path() + ":" + copy.path());
    for (const DiskImage* disk : {original, &copy}) {
      selectAt(disk->path(), 2048);
      const std::string identifier = ask(Ask::partitionIdentifier);
      EXPECT_THAT(identifier, testing::StartsWith("\\local\\hd_num("));
      // The numbers may have changed since: the caller learns of the doubt.
      EXPECT_EQ(select(Do::selectPartitionByIdentifier, identifier), EngineError::identifierUncertain);
      EXPECT_EQ(ask(Ask::diskDeviceName), fileName(*disk));
    }
  }
}

TEST_F(ApiIdentifiers, AreReadAsTheyWereWrittenElsewhere) {
  const Recovery recovery(disks());
  const std::string disk = "\\local\\hd_sign(1A2B3C4D)";
  // Upper and lower case count as equal, and hd_partsn(33221100) matches the first eight digits of
  // the ext2 serial number. Type 0e finds the partition of type 06. A signature of zero finds
  // nothing although one disk has just that, and 99999999999999999999 does not fit into 64 bits.
  // identifierGoesOn is the answer when the text names more than the command selects.
  const struct {
    std::uint32_t command;
    std::string text;
    std::uint32_t error;
  } cases[] = {
      {Do::selectComputerByIdentifier, "\\LOCAL", 0},
      {Do::selectComputerByIdentifier, disk, EngineError::identifierGoesOn},
      {Do::selectComputerByIdentifier, "\\archpit(00)", EngineError::noComputer},
      {Do::selectComputerByIdentifier, "", EngineError::noComputer},
      {Do::selectDiskByIdentifier, "\\Local\\HD_SIGN(1a2b3c4d)", 0},
      {Do::selectDiskByIdentifier, disk + "\\part_type(06)num(1)", EngineError::identifierGoesOn},
      {Do::selectDiskByIdentifier, "\\local\\hd_partsn(33221100)", 0},
      {Do::selectDiskByIdentifier, "\\local\\hd_sign(00000000)", EngineError::noDisk},
      {Do::selectDiskByIdentifier, "\\local\\hd_sign(1A2B3C4D", EngineError::noDisk},
      {Do::selectDiskByIdentifier, "\\local\\hd_gpt(001122336677445599)", EngineError::noDisk},
      {Do::selectDiskByIdentifier, "\\local\\hd_num(99999999999999999999)", EngineError::noDisk},
      {Do::selectPartitionByIdentifier, disk + "\\part_sn(0123ABCD)", 0},
      {Do::selectPartitionByIdentifier, disk + "\\part_type(0e)num(1)", 0},
      {Do::selectPartitionByIdentifier, disk + "\\part_type(06)num(0)", EngineError::noPartition},
      {Do::selectPartitionByIdentifier, disk + "\\part_type(06)num(2)", EngineError::noPartition},
      {Do::selectPartitionByIdentifier, disk + "\\part_sn()start(2048)", EngineError::noPartition},
      {Do::selectPartitionByIdentifier, disk, EngineError::noPartition},
      {Do::selectByIdentifier, "\\local\\hd_sign(5)\\part_type(06)num(1)", EngineError::noDisk},
      {Do::selectByIdentifier, "\\comp_emu(none)\\hd_num(1)", EngineError::noComputer},
      {Do::selectByIdentifier, disk + "\\part_type(06)num(2)", EngineError::noPartition},
  };
  for (const auto& example : cases) {
    // Some cases ask for a computer that does not exist, so each one starts again from the local
    // computer.
    lu_api_set(Do::selectLocalComputer, 0);
    EXPECT_EQ(select(example.command, example.text), example.error) << example.command << " " << example.text;
  }
  // The disk part of the last text was found, so its disk is selected even though the partition
  // was not.
  EXPECT_EQ(ask(Ask::diskDeviceName), fileName(mbr)) << "where the last one would be";
}

TEST_F(ApiIdentifiers, TheQueueKeepsWhatTheyLedTo) {
  const Recovery recovery(disks());
  lu_api_set(Do::setTrialMode, 0);
  // The step is begun before the identifier is used, so the selection belongs to it. The summary
  // must then name the partition by its start and length, 22528 and 20480.
  lu_api_set(Do::beginStep, 0);
  EXPECT_EQ(select(Do::selectByIdentifier, "\\local\\hd_sign(1A2B3C4D)\\part_sn(0123ABCD)start(22528)"), 0u);
  lu_api_set(Do::wipePartition, 1);
  EXPECT_TRUE(lastError().ok());
  lu_api_set(Do::setTrialMode, 1);
  EXPECT_THAT(Recovery::summary(), testing::ElementsAre(testing::HasSubstr(" 22528 20480")));
}

TEST(ApiIdentifiersElsewhere, LeadToLogicalVolumesOfAnotherComputer) {
  const Recovery recovery("");
  openOddComputer();
  // Stops at the first disk of logical volumes or, without one, when the disks end.
  do lu_api_set(Do::nextDisk, 0);
  while (lu_api_get(Ask::disk) && !lu_api_get(Ask::isVolumeDisk));
  lu_api_set(Do::nextHolderOfDisk, 0);
  const std::uint64_t volume = lu_api_get(Ask::holderId);
  const std::string identifier = ask(Ask::partitionIdentifier);
  // Brackets enclose the values in an identifier, so those inside a name are written as %28 and
  // %29; here the name is "odd (1)".
  EXPECT_EQ(identifier, "\\comp_emu(odd %281%29)\\hd_ev\\vol_lvmuuid(volume)");
  // Moves away from that computer, so the identifier alone has to lead back to it and to the
  // volume.
  lu_api_set(Do::selectLocalComputer, 0);
  lu_api_set(Do::selectHolderId, 0);
  EXPECT_EQ(select(Do::selectByIdentifier, identifier), 0u);
  EXPECT_EQ(lu_api_get(Ask::holderId), volume);
}
