// What is said of a lost partition before it is known where it lies comes back with it.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/marked_partitions.h"
#include "resizer/fs_type.h"
#include "support/volume.h"

namespace {

namespace Do = EngineCommand;
namespace Ask = EngineQuery;

// The first partition covers 2048 to 22527, since 2048 + 20480 = 22528, so the lost one starts in
// the very next sector.
constexpr std::uint64_t lost = 22528;
// The lists put this behind the attributes, so that those are said while it is still open which
// volume they are for.
constexpr Commands::value_type place{Do::setStart, lost};

// Puts the start of a new partition in front of what is said, so the commands that follow speak of
// that partition and not of one that is selected.
Commands find(const Commands& said) {
  Commands commands = {{Do::createPartition, 0}, {Do::setPlacementMode, 1}};
  commands.insert(commands.end(), said.begin(), said.end());
  return commands;
}

// A command's argument is a plain number, so the text goes in as its address. A literal lives as
// long as the program, so the address holds however late the label is read.
const std::uint64_t label = reinterpret_cast<std::uint64_t>(u"AFTER");
// The order matters: AreShownAndGivenBack takes the first three as the settings that it saves, and
// the place has to stay last.
const Commands everything = {{Do::moveEntry, 3},           {Do::makeActive, 0},   {Do::setHidden, 1},
                             {Do::setPartitionType, 0x0E}, {Do::setLabel, label}, place};

/// One partition is there, in the first slot.
class ApiLostAttributes : public testing::TestWithParam<const char*> {
 protected:
  // The volume is written while its entry exists, and then the entry alone is deleted. What is
  // left at 22528 is a whole FAT volume labelled BEFORE that no table names.
  ApiLostAttributes() {
    disk.sfdisk(std::string("label: ") + GetParam() + "\n2048,20480\n22528,20480\n");
    disk.put(makeVolume("mkfs.fat -F 16 -s 4 -n BEFORE", 20480 * 512), lost);
    runTool("sfdisk -q --delete " + disk.path() + " 2");
  }

  /// "4 active hidden AFTER": slot, attributes and label of the partition that was lost.
  std::string describe() const {
    for (const MarkedPartition& p : listMarked(disk.path())) {
      if (p.first != lost) continue;
      // Without its first letter the word fits both "bootable" of an MBR and "LegacyBIOSBootable"
      // of a GPT.
      const bool isActive = p.rest.find("ootable") != std::string::npos;
      // An MBR hides by the type, so 0x0E turns into 0x1E, while a GPT keeps its type and sets
      // attribute 62.
      const bool isHidden = p.type == "1e" || p.rest.find("GUID:62") != std::string::npos;
      return std::to_string(p.number) + (isActive ? " active " : " ") + (isHidden ? "hidden " : "") +
             outputOf("blkid -p -s LABEL -o value -O " + std::to_string(lost * 512) + " " + disk.path());
    }
    // Reached when no entry starts at the lost sector, even though the volume itself is still
    // there.
    return "lost";
  }

  DiskImage disk{50 * 2048};
};
INSTANTIATE_TEST_SUITE_P(In, ApiLostAttributes, testing::Values("dos", "gpt"));

}  // namespace

TEST_P(ApiLostAttributes, AreQueuedUndoneDescribedAndWritten) {
  const Recovery recovery(disk.path());
  EXPECT_EQ(queueStep(find(everything)).describe(), u"");
  // One matcher serves before the undo and after the redo, so the redone step has to give the same
  // six lines in the same order.
  const auto isAfter =
      testing::ElementsAre(testing::StartsWith("135 "), testing::StartsWith("97 "), testing::StartsWith("102 "),
                           testing::StartsWith("2 "), testing::StartsWith("76 "), testing::StartsWith("80 "));
  EXPECT_THAT(Recovery::summary(), isAfter);
  EXPECT_TRUE(Recovery::takeBack().ok());
  EXPECT_THAT(Recovery::summary(), testing::IsEmpty());
  lu_api_undoRedo(true, true, 0);
  EXPECT_THAT(Recovery::summary(), isAfter);
  // All so far was planned. The disk has no entry for the volume until the commit.
  EXPECT_EQ(describe(), "lost");
  EXPECT_EQ(Recovery::commit().describe(), u"");
  // The argument of moveEntry counts from 0, so 3 gives slot 4. The line break comes from blkid.
  EXPECT_EQ(describe(), "4 active hidden AFTER\n");
  EXPECT_EQ(complaintsAbout(disk), "");
}

TEST_P(ApiLostAttributes, AreShownAndGivenBack) {
  const Recovery recovery(disk.path());
  const std::uint32_t codes[] = {Do::moveEntry, Do::makeActive, Do::setHidden};
  Commands said;
  // Each setting is saved before its new value is said, or the restore would bring back the new
  // value.
  for (const std::uint32_t code : codes) said.push_back({Do::saveSetting, code});
  said.insert(said.end(), everything.begin(), everything.begin() + 3);
  lu_api_set(Do::setTrialMode, 0);
  lu_api_set(Do::selectDisk, 3);
  // The place is not among these commands, so the answers below come from what was said alone.
  for (const auto& [code, argument] : find(said)) lu_api_set(code, argument);
  EXPECT_EQ(lu_api_get(Ask::entrySlot), 3u);
  EXPECT_EQ(lu_api_get(Ask::isActive), 1u);
  EXPECT_EQ(lu_api_get(Ask::hiddenValue), 1u);
  // One restore for each save. The loop variable merely counts them.
  for ([[maybe_unused]] const std::uint32_t code : codes) lu_api_set(Do::restoreSetting, 0);
  EXPECT_EQ(lu_api_get(Ask::isActive), 0u);
  EXPECT_EQ(lu_api_get(Ask::hiddenValue), 0u);
  lu_api_set(place.first, place.second);
  EXPECT_EQ(lastError().describe(), u"");
  EXPECT_EQ(Recovery::commit().describe(), u"");
  // With the three settings given back, the volume returns with its own label, in the first free
  // slot, neither active nor hidden.
  EXPECT_EQ(describe(), "2 BEFORE\n");
}

TEST_P(ApiLostAttributes, ThatCantBeHadAreRefusedBeforeTheCommit) {
  const Recovery recovery(disk.path());
  // Slot 0 belongs to the partition at 2048, so the wish fails when the place is named, and
  // nothing of the step stays queued.
  EXPECT_EQ(queueStep(find({{Do::makeActive, 0}, {Do::moveEntry, 0}, place})).code(), EngineError::tableNotChanged);
  EXPECT_THAT(Recovery::summary(), testing::IsEmpty());
  EXPECT_EQ(partitionAt(lost), 0u);
  // The same wish does no harm if a later command replaces it: 2 counts from 0 and means the free
  // third slot.
  EXPECT_EQ(queueStep(find({{Do::moveEntry, 0}, place, {Do::moveEntry, 2}})).describe(), u"") << "a free one";
  EXPECT_EQ(Recovery::commit().describe(), u"");
  EXPECT_EQ(describe(), "3 BEFORE\n");
}

TEST_P(ApiLostAttributes, OfAPartitionThatIsThereBringNothingBack) {
  const Recovery recovery(disk.path());
  const std::uint64_t there = partitionAt(2048);
  const Commands copy = {{Do::selectHolderId, there},
                         {Do::copyPartition, 0},
                         {Do::copyFromSource, 1},
                         {Do::convertToCopy, resizer::FSType::linuxSwap},
                         {Do::setPlacementMode, 1},
                         {Do::setLength, 0},
                         place};
  // Both lists end at the lost sector with length 0, but one speaks of a copy and the other of the
  // area of an existing partition. Neither may bring the lost volume back.
  for (const Commands& commands : {copy, find({{Do::setOperationArea, there}, {Do::setLength, 0}, place})}) {
    EXPECT_TRUE(queueStep(commands).failed());
    EXPECT_EQ(partitionAt(lost), 0u);
  }
}
