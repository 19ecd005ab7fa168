// Queues of random changes to file systems, several of them to the same one, judged by the file systems' own tools.
#include <gtest/gtest.h>

#include <map>
#include <random>
#include <set>

#include "engine/planned_partitions.h"
#include "engine/seeds.h"
#include "resizer/fs_type.h"
#include "support/volume.h"

namespace {

namespace Do = EngineCommand;
namespace FSType = resizer::FSType;

// Queues up to ten random steps on NTFS, FAT and ext3 volumes, commits them at once and has each
// file system's tools judge the result. Every volume starts with a file of numbers that begin at
// its first sector, so its content tells where it came from. changeAtRandom records in files, by
// partition id, which paths should hold which numbers, and updates that only for accepted steps.
// Without a fault checkVolume tests every planned partition; with one, the files that can still be
// read are counted.
constexpr std::uint64_t mebibyte = 2048, sectors = 160 * mebibyte;

/// The numbers from this one on.
std::string numbersFrom(std::uint64_t first) { return "seq " + std::to_string(first) + " 200000"; }

void putVolume(const DiskImage& disk, std::uint64_t first, const std::string& make, const std::string& store) {
  // 8 MiB are 16384 sectors, the size of the entries that these volumes are put into.
  const Volume volume = makeVolume(make, 8 << 20);
  // The store command finds the volume in $v and the file in $f; its failure becomes that of the
  // whole line.
  runTool("f=$(mktemp); " + numbersFrom(first) + " > $f; v=" + volume.path() + "; " + store + " && rm $f");
  disk.put(volume, first);
}

using Files = std::map<std::string, std::uint64_t>;  // by path, the first of its numbers

struct VolumeCopy : Volume {
  VolumeCopy(const DiskImage& disk, const ListedPartition& p) : Volume(p.count * 512) {
    // The tools work on a copy, so repairs don't reach the disk. Counting in bytes allows 64K
    // blocks although a partition may begin at sector 63, which is byte 32256.
    run("dd status=none conv=sparse,notrunc bs=64K iflag=skip_bytes,count_bytes skip=" + std::to_string(p.first * 512) +
        " count=" + std::to_string(p.count * 512) + " if=" + disk.path() + " of={}");
  }
};

void checkVolume(const DiskImage& disk, const Planned& p, const Files& files) {
  const VolumeCopy volume(disk, p);
  const bool isNtfs = p.type == FSType::ntfs, isExt = resizer::IsExtFamily(static_cast<std::uint32_t>(p.type));
  const char* const checkNtfs = "ntfsresize -f -i {} | grep 'Collecting resizing'";  // a full volume ends it after that
  EXPECT_NO_THROW(volume.run(isNtfs ? checkNtfs : isExt ? "e2fsck -fn" : "fsck.fat -n"));
  for (const auto& [path, first] : files) {
    const std::string read = isNtfs  ? "ntfscat -f {} " + path
                             : isExt ? "debugfs -R 'cat " + path + "' {} 2>/dev/null"
                                     : "mtype -i {} ::" + path;
    // The numbers are generated again instead of being kept, so the first one is enough to know a
    // file.
    EXPECT_EQ(volume.run(read + " | cksum"), outputOf(numbersFrom(first) + " | cksum")) << path;
  }
}

/// The checksum of the file in a volume's own folder, as each kind of tool reads it.
std::vector<std::string> sumsOfFile(const DiskImage& disk, const ListedPartition& p) {
  const VolumeCopy volume(disk, p);
  std::vector<std::string> sums;
  // The mark for a check stands in two places, and a fault may come between them.
  for (const char* read :
       {"debugfs -R 'cat file' {}", "mtype -i {} ::file", "v={}; ntfsfix $v >&2; ntfscat -f $v file"}) {
    // All three readers are tried, as the kind isn't known here. The status is that of cksum, so a
    // reader that fails just yields a sum that matches no file.
    sums.push_back(volume.run("(" + std::string(read) + ") 2>/dev/null | cksum"));
  }
  return sums;
}

void changeAtRandom(unsigned seed, bool isInterrupted) {
  std::mt19937_64 random(seed);
  const auto pick = [&](std::uint64_t least, std::uint64_t most) {
    return std::uniform_int_distribution<std::uint64_t>(least, most)(random);
  };
  DiskImage disks[] = {DiskImage(sectors), DiskImage(sectors)};
  disks[0].sfdisk("label: dos\n63,16384,7\n40960,,5\n43008,16384,6\n65599,16384,6\n122880,16384,83\n");
  disks[1].sfdisk(seed % 2 ? "label: gpt\n" : "label: dos\n");
  putVolume(disks[0], 63, "mkntfs -qQF", "ntfscp -q $v $f file");
  for (const std::uint64_t first : {43008, 65599}) putVolume(disks[0], first, "mkfs.fat -s 2", "mcopy -i $v $f ::file");
  putVolume(disks[0], 122880, "mkfs.ext3 -q", "debugfs -w -R \"write $f file\" $v");

  // The quotient is 1 only for 4, so the fault meets the second disk one time in four.
  const std::string fault = "disk " + std::to_string(pick(1, 4) / 4 + 1) + " write " + std::to_string(pick(1, 40)) +
                            (pick(0, 1) ? " gone" : " fails");
  const Recovery recovery(disks[0].path() + ":" + disks[1].path(), isInterrupted ? fault : "");
  std::map<std::uint64_t, Files> files;  // by id
  // Kept by id, because steps change places and disks.
  for (const Planned& p : listModel()) files[p.id] = {{"file", p.first}};
  std::string log = "seed " + std::to_string(seed);
  for (std::uint64_t step = 0, index = 0; step < 10; ++step) {
    const std::vector<Planned> before = listModel();
    // Half of the steps stay with the last index, so that changes pile up on the same volume.
    index = pick(0, 1) ? pick(0, before.size() - 1) : std::min(index, before.size() - 1);
    const Planned &chosen = before[index], &other = before[pick(0, 1) ? (index + 1) % before.size() : pick(0, index)];
    const std::string folder = "in" + std::to_string(step);
    // Has to outlive queueStep, which gets its address.
    const Common::WString wideFolder = Common::fromUtf8(folder);
    const std::uint64_t kind = pick(1, 12);
    // Values 4 and 5 merge only without a fault, since sumsOfFile looks for the file just in the
    // volume's own folder.
    const bool isCopy = kind <= 2, isFormat = kind == 3, isMerge = !isInterrupted && (kind == 4 || kind == 5);
    Commands commands = {{Do::selectHolderId, chosen.id}, {isCopy ? Do::copyPartition : Do::changePartition, 0}};
    if (isFormat) commands.push_back({Do::convertToCopy, pick(0, 1) ? FSType::ntfs : FSType::fat16});
    if (isMerge) commands.push_back({Do::linkSource, other.id});
    if (isMerge) commands.push_back({Do::setOperationText, reinterpret_cast<std::uint64_t>(wideFolder.c_str())});
    if (kind == 6)
      commands.push_back({Do::setFileSystem, chosen.type == FSType::fat16 ? FSType::fat32 : FSType::fat16});
    if (kind == 7) commands.push_back({Do::setSectorsPerBlock, 1 << pick(0, 4)});
    if (kind == 8) commands.push_back({Do::setFileSystem, 0});
    if (pick(1, 3) == 1) commands.push_back({Do::setAlignmentSectors, 1});
    if (pick(1, 5) == 1) commands.push_back({Do::setOperationDisk, diskNumbers[pick(0, 1)]});
    if (pick(1, 9) == 1) commands.push_back({Do::setOperationArea, other.id});
    if (pick(1, 5) == 1) commands.push_back({Do::setLabel, reinterpret_cast<std::uint64_t>(u"NAME")});
    // FAT32 needs at least 65525 clusters, which 70000 sectors can hold if a cluster is one
    // sector.
    if (kind == 6 || pick(0, 1)) commands.push_back({Do::setLength, kind == 6 ? 70000 : pick(1, 40000)});
    // Within 8000 sectors of the present start, but never below 1. The maximum comes before the
    // subtraction, which would wrap: from 63 the range is 1 to 8063.
    const std::uint64_t near = std::max<std::uint64_t>(chosen.first + pick(0, 16000), 8001) - 8000;
    if (pick(0, 2)) commands.push_back({Do::setStart, isCopy ? pick(0, sectors) : near});
    // Some accepted steps are taken back too. Either way the expected files stay as they were.
    if (queueStep(commands).failed() || pick(1, 8) == 1) {
      Recovery::takeBack();
      continue;
    }
    log += describeStep(commands);
    if (isFormat) files[chosen.id].clear();
    // The conditional yields a copy, so the loop isn't disturbed by what it adds. A file merged in
    // step 3 is expected as in3/file.
    for (const auto& [path, first] : isMerge ? files[other.id] : Files()) files[chosen.id][folder + "/" + path] = first;
    for (const Planned& p : listModel()) {
      // An id that wasn't there before is a copy, with the files that the chosen volume has after
      // this step.
      if (std::ranges::count(before, p.id, &Planned::id) == 0) files[p.id] = files[chosen.id];
    }
  }

  SCOPED_TRACE(log);
  const std::vector<Planned> planned = listModel();
  if (isInterrupted) {
    SCOPED_TRACE(fault);
    // Copies of a file share one checksum, so it counts as kept if any of them can be read.
    std::set<std::string> left;
    for (const Planned& p : planned) {
      for (const auto& [path, first] : files[p.id]) left.insert(outputOf(numbersFrom(first) + " | cksum"));
    }
    const std::string message = Common::toUtf8(Recovery::commit().describe());
    for (const DiskImage& disk : disks) {
      for (const ListedPartition& p : listPartitions(disk)) {
        for (const std::string& sum : sumsOfFile(disk, p)) left.erase(sum);
      }
    }
    // The comparison is with 0 or 1: one content may be missing, and only if the message speaks of
    // damage.
    EXPECT_LE(left.size(), message.find("damaged") != std::string::npos) << message;
    return;
  }
  ASSERT_EQ(Common::toUtf8(Recovery::commit().describe()), "");
  const std::vector<MarkedPartition> written[] = {listMarked(disks[0].path()), listMarked(disks[1].path())};
  EXPECT_EQ(written[0].size() + written[1].size(), planned.size());
  for (Planned p : planned) {
    SCOPED_TRACE(p.id);
    // A volume may begin less than a cluster later than it was planned to.
    const auto endsThere = [&](const MarkedPartition& entry) { return entry.first + entry.count == p.first + p.count; };
    const bool isSecond = p.disk == diskNumbers[1];
    const auto entry = std::ranges::find_if(written[isSecond], endsThere);
    ASSERT_NE(entry, written[isSecond].end());
    // Unsigned, so an entry that begins before its planned start wraps to a huge number and fails
    // too.
    EXPECT_LT(entry->first - p.first, 128u);
    // The tools must read the volume from where it was written, not from where it was planned.
    std::tie(p.first, p.count) = std::pair(entry->first, entry->count);
    checkVolume(disks[isSecond], p, files[p.id]);
  }
}

TEST(RandomChanges, LeaveEachVolumeSoundAndWithItsFiles) {
  forEachSeed([](unsigned seed) { changeAtRandom(seed, false); });
}
TEST(RandomChanges, LoseNoMoreThanTheVolumeThatAFaultMeets) {
  forEachSeed([](unsigned seed) { changeAtRandom(seed, true); });
}

}  // namespace
