/*
 * Makes NTFS volumes full of awkward files and judges what has become of them. A FilledNtfs is
 * formatted, mounted, filled by a Perl script with a fixed seed and then listed; with() keeps it
 * for the whole process, so tests copy it rather than change it. The list from ntfsFiles is the
 * measure: expectSoundNtfs compares a result with it once outside tools and the engine's own check
 * have no complaint. It then writes to the volume, so comparisons with the old contents have to
 * come before it.
 */
#include "resizing/ntfs_volumes.h"

#include <gtest/gtest.h>

#include <map>
#include <sstream>

#include "resizer/recognition.h"

// Written from its end backwards, no piece of a file goes on where the one before it ends.
static const std::string filling = R"(perl -e '
  use strict;
  my $cluster = shift;
  srand 1;
  my $noise = join "", map { pack "L", rand 2**32 } 1 .. 20000;
  my $serial = 0;
  sub data { my $n = shift; my $d = ""; $d .= pack("L", ++$serial) . substr($noise, $serial % 9973, 4000) while length $d < $n; substr $d, 0, $n }
  sub put { my ($name, $place, $data) = @_; open my $f, -e $name ? "+<" : ">", $name or return 0; sysseek $f, $place, 0; (syswrite($f, $data) // 0) == length $data }
  my $name = "many/a name that is so long that a block of the index holds only a dozen of its kind, with the number";
  put "$name $_", 0, data($_ % 20 ? 30 : 100 * $_) for 1 .. 400;
  put "ballast", 0, data(4 << 20);
  put "pieces", $_ * $cluster, data($cluster) for reverse 0 .. ($cluster > 4096 ? 40 : 1999);
  put "large", 0, data(17 << 20);
  put "sparse", $_, data(700) for 0, 9000, 70000, 1 << 20, (1 << 20) + 3 * $cluster;
  truncate "sparse", 3 << 20;
  put "sparse:stream", 0, data(5000);
  link "large", "many/link $_ " . "x" x 100 for 1 .. 8;
  symlink "large", "symbolic";
  put "packed/file", 0, join "", map { data($_ * $cluster) . "a" x ((16 - $_) * $cluster) } 0, 1, 7, 13, 14, 16 if $cluster <= 4096;
  put "packed/file", 200 * $cluster, "the end" x 999 if $cluster <= 4096;
  put "packed/long", 0, join "", map { "line $_ of a text that packs well\n" x 3 } 1 .. 20000 if $cluster <= 4096;
  put "spare $_", 0, "" for 0 .. 99;
  my $count = 0;
  ++$count while $count < 100 && put "spare $count", 0, data(300000);
  unlink "ballast", map({ "spare $_" } grep { $_ % 4 != 3 } 0 .. 99), map { "$name $_" } grep { $_ % 7 == 3 } 1 .. 400;
' )";

FilledNtfs::FilledNtfs(std::uint32_t clusterSize, std::uint32_t sectorSize) : volume(size, sectorSize) {
  volume.run(mkntfs + "-L Filled -s " + std::to_string(sectorSize) + " -c " + std::to_string(clusterSize));
  {
    const Ntfs3g mount(volume, "compression,efs_raw");
    mount.run("mkdir many packed");
    // Encrypted data takes whole sectors. The last two bytes say how much of it counts.
    mount.folder.put("secret", std::string(200 * 512, 's') + bytesOfNumber(24, 2));
    mount.setAttribute("secret", "user.ntfs.efsinfo", bytesOfNumber(100) + std::string(96, 'k'));
    constexpr std::uint32_t compressedFolder = 0x810;
    // NTFS compresses with clusters of up to 4 KiB, the same bound above which the script leaves
    // this folder empty. The attribute is set before the files are made, so that they take it
    // over.
    if (clusterSize <= 4096) mount.setAttribute("packed", "system.ntfs_attrib", bytesOfNumber(compressedFolder));
    // The text ends behind the script's closing quote, so the number added here becomes its
    // argument, the cluster size.
    mount.run(filling + std::to_string(clusterSize));
  }
  files = ntfsFiles(volume);
}

const FilledNtfs& FilledNtfs::with(std::uint32_t clusterSize, std::uint32_t sectorSize) {
  // The returned references stay valid as more volumes are added, since a std::map doesn't move
  // its elements. try_emplace builds a volume just for a pair of sizes that is new.
  static std::map<std::pair<std::uint32_t, std::uint32_t>, FilledNtfs> made;
  return made.try_emplace({clusterSize, sectorSize}, clusterSize, sectorSize).first->second;
}

std::string ntfsFiles(const Volume& volume) {
  // Files give checksum, length and path; folders and links give path and target, so an empty
  // volume lists as ". ". find doesn't see named streams, hence the extra one of sparse. A file
  // that can't be opened leaves no line.
  return Ntfs3g(volume, "ro,efs_raw")
      .run(
          "{ find . -type f -exec cksum {} + || true; cksum sparse:stream || true; "
          "find . ! -type f -printf '%p %l\\n'; } 2>/dev/null | LC_ALL=C sort");
}

std::string without(const std::string& files, const std::string& text) {
  std::istringstream lines(files);
  std::string kept;
  for (std::string line; std::getline(lines, line);) kept += line.find(text) == line.npos ? line + "\n" : "";
  return kept;
}

std::uint64_t firstClusterOf(const Volume& volume, const std::string& file) {
  const std::string said = volume.run("ntfsinfo -v -F '" + file + "' {} | grep -A1 Runlist | tail -1");
  // The first run's line begins with cluster 0x0 of the file, and the hexadecimal number after it
  // is its place on the volume. The file needs clusters of its own for that.
  return std::stoull(said.substr(said.find("0x0") + 3), nullptr, 16);
}

resizer::GenericPartitionInfo wholeNtfs(Fdisk::SimpleDisk& disk) {
  resizer::GenericPartitionInfo partition;
  partition.drive = &disk;
  partition.size = disk.lastSector() + 1;
  partition.type = resizer::FSType::ntfs;
  return partition;
}

std::string complaintsAboutNtfs(Volume& volume) {
  std::string said;
  const std::pair<std::string, std::string> judges[] = {{"ntfsresize -i -f -n -P", "Collecting resizing constraints"},
                                                        {"ntfsfix -n", "alternate boot sector... OK"}};
  for (const auto& [tool, verdict] : judges) {
    const std::string answer = outputOf(tool + " " + volume.path() + " 2>&1");
    // "rror" matches Error as well as error. An empty result means sound.
    if (answer.find(verdict) == answer.npos || answer.find("rror") != answer.npos) said += answer;
  }
  resizer::GenericPartitionInfo partition = wholeNtfs(volume);
  said += Common::toUtf8(resizer::CheckPartition(partition).describe());
  return partition.processorFlags ? said + "flags " + std::to_string(partition.processorFlags) : said;
}

void expectSoundNtfs(Volume& volume, const std::string& files) {
  ASSERT_EQ(complaintsAboutNtfs(volume), "");
  EXPECT_EQ(ntfsFiles(volume), files);
  // A volume of its least size has no cluster to spare.
  Ntfs3g(volume, "rw").run("rm -f large many/link*; seq 9999 > new; seq 9999 | cmp - new");
  // large gives its clusters back once its nine names are gone, which makes room for the new file.
  // The volume must still be sound after that write.
  EXPECT_EQ(complaintsAboutNtfs(volume), "");
}
