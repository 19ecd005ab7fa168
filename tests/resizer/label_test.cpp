// Labels that are written without mounting the volume, as its own tools see them.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "analysis.h"
#include "resizer/driver.h"
#include "resizer/errors.h"

namespace {

constexpr std::uint64_t MiB = 1 << 20;

struct Case {
  const char* name;
  std::string command;
  std::uint64_t bytes;
  std::string check;  // ends with 0 for a sound volume
  std::uint32_t sectorSize = 512;
};
// GoogleTest finds this function by the type of its argument and would otherwise print the bytes
// of the struct.
void PrintTo(const Case& made, std::ostream* out) { *out << made.name; }

Common::Error setLabel(Volume& volume, const char16_t* label, bool checkAtNextStart = false) {
  auto partition = partitionOn(volume);
  resizer::DestinationOptions options;
  // The pointer becomes a flag: null asks to leave the label alone, while an empty text asks for
  // an empty label.
  options.labelPresent = label;
  if (label) std::u16string_view(label).copy(options.label.data(), options.label.size());
  options.checkAtNextStart = checkAtNextStart;
  bool changed = false;
  const Common::Error error = resizer::SetPartitionLabel(partition, options, changed);
  EXPECT_EQ(changed, false);
  // After a success the description passed in has to show the new label already, without being
  // read anew.
  EXPECT_TRUE(error.failed() || !label || labelOf(partition) == Common::toUtf8(label));
  return error;
}

/// An NTFS volume whose label shares its record of 1,024 bytes with so many others.
std::string withFullVolumeRecord(unsigned bytes) {
  // The start of the volume serves as filler and becomes a stream named pad in file record 3, that
  // of the volume itself. While the stream is small it stays within the record and takes room from
  // the label.
  return "f={}; mkntfs -q -Q -F -L old $f && head -c " + std::to_string(bytes) +
         " $f > $f.pad && ntfscp -f -i -N pad $f $f.pad 3 && rm $f.pad";
}
// Its 32 characters take 64 bytes in UTF-16. Beside 400 bytes of filler they still fit, beside 500
// they don't.
constexpr const char16_t* labelThatFillsIt = u"Long enough to fill the record..";

class Labels : public testing::TestWithParam<Case> {};
// With one sector per cluster, the 16 folders of 32 bytes each fill the 512 bytes of the root's
// cluster, so a label there needs another cluster.
INSTANTIATE_TEST_SUITE_P(
    , Labels,
    testing::Values(Case{"Fat12", "mkfs.fat", MiB, "fsck.fat -n"},
                    Case{"Fat16", "mkfs.fat -n OLD", 20 * MiB, "fsck.fat -n"},
                    Case{"Fat32", "mkfs.fat -F 32", 40 * MiB, "fsck.fat -n"},
                    Case{"Fat32On4KSectors", "mkfs.fat -F 32 -S 4096 -n OLD", 300 * MiB, "fsck.fat -n", 4096},
                    Case{"Fat32WithAFullRoot",
                         "env v={} sh -c 'mkfs.fat -F 32 -s 1 $v && for i in $(seq 16); do mmd -i $v ::$i; done'",
                         40 * MiB, "fsck.fat -n"},
                    Case{"Ext2", "mkfs.ext2 -q", 4 * MiB, "e2fsck -fn"},
                    Case{"Ext3", "mkfs.ext3 -q -L old", 20 * MiB, "e2fsck -fn"},
                    Case{"Ext4", "mkfs.ext4 -q", 20 * MiB, "e2fsck -fn"},
                    Case{"Ext4On4KSectors", "mkfs.ext4 -q -b 4096", 20 * MiB, "e2fsck -fn", 4096},
                    Case{"Ntfs", "mkntfs -q -Q -F -L OLD", 4 * MiB, "ntfsfix -n"},
                    Case{"NtfsOn4KSectors", "mkntfs -q -Q -F -s 4096", 4 * MiB, "ntfsfix -n", 4096},
                    Case{"Swap", "mkswap", MiB, "swaplabel"},
                    Case{"ReiserFs", "mkreiserfs -q -ff", 40 * MiB, "reiserfsck --check -y -q"}),
    [](const auto& c) { return std::string(c.param.name); });

TEST_P(Labels, AreThoseThatTheToolsRead) {
  const Case& c = GetParam();
  // For a command without a space, find gives npos and substr takes all of it.
  SKIP_WITHOUT(c.command.substr(0, c.command.find(' ')));
  Volume volume = makeVolume(c.command, c.bytes, c.sectorSize);
  // The UUID is compared after the last label, since a change of label must leave it as it was.
  const std::string id = blkid(volume, "UUID");
  // In the code page, the last begins with the mark that FAT gives deleted entries.
  for (const char16_t* label : {u"Photos 25", u"", u"\u00DCBER", u"\u03C3-1"}) {
    EXPECT_EQ(setLabel(volume, label).code(), 0u);
    // The volume is recognised anew, so that the label comes from what was written and not from
    // the description used for writing.
    auto now = partitionOn(volume);
    EXPECT_EQ(resizer::QuickCheckPartition(now).code(), 0u);
    EXPECT_EQ(labelOf(now), Common::toUtf8(label));
    // The FAT tools don't read letters beyond ASCII.
    if (*label > 127 && c.command.find("mkfs.fat") != std::string::npos) continue;
    EXPECT_NO_THROW(volume.run(c.check)) << Common::toUtf8(label);
    EXPECT_EQ(blkid(volume, "LABEL"), Common::toUtf8(label));
  }
  EXPECT_EQ(blkid(volume, "UUID"), id);
}

TEST(LabelsOfVolumes, GiveAnOldSwapAreaANewHeader) {
  // The old kind of swap area begins with a map of usable pages and has its signature in the last
  // ten bytes of the page, from 4086 on. The 32 bytes of ones stand for 256 pages of 4 KiB, the
  // whole MiB.
  const std::string area =
      "f={}; head -c 32 /dev/zero | tr '\\0' '\\377' | dd of=$f conv=notrunc; "
      "printf SWAP-SPACE | dd of=$f bs=1 seek=4086 conv=notrunc";
  Volume volume = makeVolume(area, MiB);
  EXPECT_EQ(setLabel(volume, u"pages").code(), 0u);
  EXPECT_EQ(blkid(volume, "LABEL"), "pages");
  auto now = partitionOn(volume);
  EXPECT_EQ(resizer::QuickCheckPartition(now).code(), 0u);
  EXPECT_EQ(now.fileSystemSize, MiB / 512);

  // The byte 376 at offset 5 clears bit 40 of the map, which marks that page as unusable. Such an
  // area gets no new header.
  Volume damaged = makeVolume(area + "; printf '\\377\\376' | dd of=$f bs=1 seek=4 conv=notrunc", MiB);
  EXPECT_EQ(setLabel(damaged, u"pages").code(), resizer::ErrorCode::unableToSetVolumeLabel);
}

TEST(LabelsOfVolumes, AreRefusedWhereNothingIsWritten) {
  struct Refused {
    std::string command;
    const char16_t* label;
    std::uint32_t error;
  };
  // They are refused for different reasons: a file system whose label isn't written, a hibernated
  // Windows, a record without room, characters that a FAT label can't hold, and an ext journal
  // that waits for its replay.
  const Refused cases[] = {
      {"mkfs.exfat", u"NEW", resizer::ErrorCode::unableToSetVolumeLabel},
      {"f={}; mkntfs -q -Q -F $f && printf hibr > $f.sys && ntfscp $f $f.sys hiberfil.sys && rm $f.sys", u"NEW",
       resizer::ErrorCode::unfinishedTransactions},
      {withFullVolumeRecord(500), labelThatFillsIt, resizer::ErrorCode::unableToSetVolumeLabel},
      {"mkfs.fat", u"A*B", resizer::ErrorCode::unableToSetVolumeLabel},
      {"mkfs.fat", u"\u6771\u4EAC", resizer::ErrorCode::unableToSetVolumeLabel},  // not in the code page
      {"f={}; mkfs.ext4 -q $f && debugfs -w -R 'feature needs_recovery' $f", u"NEW",
       resizer::ErrorCode::unfinishedTransactions},
  };
  for (const Refused& c : cases) {
    SCOPED_TRACE(c.command);
    Volume volume = makeVolume(c.command, 10 * MiB);
    // Making the volume may have been recorded too, and only the writes of the refused call count
    // below.
    volume.forgetWrites();
    EXPECT_EQ(setLabel(volume, c.label).code(), c.error);
    EXPECT_THAT(volume.writes(), testing::IsEmpty());
  }
}

TEST(LabelsOfVolumes, AreTheOldOrTheNewOnesAfterAPowerCut) {
  const std::string longLabel = "A label that takes two sectors..";
  // The second command is what would run at the next start, and its repairs may decide which label
  // remains. fsck.fat returns 1 when it has corrected something, which is accepted here. The NTFS
  // labels go from short to long, from long to long and from long to short.
  const struct {
    std::string command, atNextStart, before;
    std::u16string after;
  } cases[] = {
      {"mkfs.fat -F 16 -n OLD", "fsck.fat -a {} || [ $? = 1 ]", "OLD", u"NEW"},
      {"env v={} sh -c 'mkfs.fat -F 32 -s 1 $v && for i in $(seq 16); do mmd -i $v ::$i; done'",
       "fsck.fat -a {} || [ $? = 1 ]", "", u"NEW"},
      {"mkfs.ext4 -q -L old", "e2fsck -p", "old", u"new"},
      {"mkntfs -q -Q -F -L old", "ntfslabel", "old", u"new, and longer"},
      {"mkntfs -q -Q -F -L '" + longLabel + "'", "ntfslabel", longLabel, u"Another one that takes two, too"},
      {"mkntfs -q -Q -F -L '" + longLabel + "'", "ntfslabel", longLabel, u"short"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.command);
    Volume volume = makeVolume(c.command, 40 * MiB);
    ASSERT_TRUE(setLabel(volume, c.after.c_str()).ok());
    const std::size_t writes = volume.writes().size();
    // With n writes there are n + 1 states, from none of them done to all.
    for (std::size_t cut = 0; cut <= writes; ++cut) {
      SCOPED_TRACE(cut);
      volume.cutAfter(cut);
      // Each state is checked on a fresh copy, so that the repairs of one don't reach the next.
      const Volume started(40 * MiB);
      started.put(volume, 0);
      EXPECT_NO_THROW(started.run(c.atNextStart));
      const std::string label = blkid(started, "LABEL"), after = Common::toUtf8(c.after);
      // Once all writes are done only the new label will do. Before that either is right, but a
      // mixture or an empty label that wasn't there before is not.
      EXPECT_TRUE(cut == writes ? label == after : label == c.before || label == after) << label;
    }
  }
}

TEST(LabelsOfVolumes, OfNtfsMayFillTheirRecord) {
  Volume volume = makeVolume(withFullVolumeRecord(400), 4 * MiB);
  // The mark for the next check is set in the same call, and both have to find their place in the
  // nearly full record.
  EXPECT_EQ(setLabel(volume, labelThatFillsIt, true).code(), 0u);
  EXPECT_EQ(blkid(volume, "LABEL"), Common::toUtf8(labelThatFillsIt));
  EXPECT_NO_THROW(volume.run("ntfslabel -f"));
}

TEST(LabelsOfVolumes, AMarkForTheNextCheckStandsBesideThem) {
  Volume fat = makeVolume("mkfs.fat -F 32 -n KEPT", 40 * MiB), ext = makeVolume("mkfs.ext4 -q -L kept", 20 * MiB);
  // Null leaves the label out of the request, so only the mark is written.
  EXPECT_TRUE(setLabel(fat, nullptr, true).ok());
  EXPECT_TRUE(setLabel(ext, nullptr, true).ok());
  EXPECT_THAT(outputOf("fsck.fat -n " + fat.path()), testing::HasSubstr("Dirty bit is set"));
  // Without -f, e2fsck would pass over a clean volume, so the forced check shows that the mark was
  // understood.
  EXPECT_THAT(outputOf("e2fsck -n " + ext.path()), testing::HasSubstr("check forced"));
  EXPECT_EQ(blkid(fat, "LABEL"), "KEPT");
  EXPECT_EQ(blkid(ext, "LABEL"), "kept");
}

}  // namespace
