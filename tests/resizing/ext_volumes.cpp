/*
 * Makes ext volumes that are awkward to resize and judges what became of them. A volume is
 * formatted with a tree of files, then filled by debugfs in an order that scatters some of them,
 * and mended by e2fsck. Its contents are boiled down to one text, which a test takes before an
 * operation and compares with that of the result. The judge also writes a file of its own, so it
 * should be given a volume that is no longer needed unchanged.
 */
#include "resizing/ext_volumes.h"

#include <gtest/gtest.h>

#include "support/temporary_folder.h"

using std::to_string;

// Takes one command per line and opens the volume for writing.
std::string debugfs(const Volume& volume, const std::string& commands) {
  const TemporaryFolder folder;
  folder.put("commands", commands);
  return volume.run("debugfs -w -f " + folder / "commands");
}

// The name becomes part of a pattern for sed. A field that isn't there gives an empty text.
std::string fieldOfExt(const Volume& volume, const std::string& name) {
  return volume.run("dumpe2fs -h {} 2>/dev/null | sed -n 's/^" + name + ": *//p' | tr -d '\\n'");
}

std::unique_ptr<Volume> filledExt(const std::string& options, std::uint64_t bytes, std::uint32_t sectorSize) {
  const TemporaryFolder folder;
  for (int i = 0; i < 150; ++i) folder.put("tree/many/a rather long name " + to_string(i), to_string(i));
  folder.put("tree/deep/down/.hidden", std::string(9000, 'h'));
  // The 90 letters are too long for a link kept in its inode, so long takes a block, while short
  // takes none. The file sparse is a hole of 70 MiB with 4 bytes behind it.
  runTool("cd " + folder / "tree" + " && ln deep/down/.hidden hard && ln -s deep short && ln -s " +
          std::string(90, 'x') + " long && echo far | dd of=sparse bs=1M seek=70 status=none");
  auto volume = std::make_unique<Volume>(mke2fs + "-L old -d " + folder / "tree " + options, bytes, sectorSize);

  const std::uint64_t blockSize = std::stoull(fieldOfExt(*volume, "Block size"));
  const std::uint64_t free = std::stoull(fieldOfExt(*volume, "Free blocks"));
  const std::uint64_t pieces = std::min<std::uint64_t>(2000, free / 10);
  // For 20 MiB in blocks of 1024 bytes this is 7168 blocks, unless that is more than half of what
  // is free.
  const std::uint64_t large = std::min(bytes / blockSize * 7 / 20, free / 2);
  // Makes a random file at once but only returns the command for it, so the folder has to stay
  // until debugfs has run.
  const auto write = [&](const std::string& name, std::uint64_t blocks) {
    runTool("head -c " + to_string(blocks * blockSize) + " /dev/urandom >" + folder / name);
    return "write " + folder / name + " " + name + "\n";
  };
  std::string commands = "mknod fifo p\nmknod device c 300 7\nea_set hard user.large " + std::string(300, 'v') + "\n";
  // With 18,000 blocks free, comb takes 3600 and ballast 6670, which pushes large, with its 7168,
  // towards the end and leaves little room.
  commands += write("comb", 2 * pieces) +
              write("ballast", (free - 2 * pieces - large) * 19 / 20 - std::min<std::uint64_t>(200, free / 10));
  commands += write("large", large) + "mkdir late\ncd late\n" + write("last", 30) + "cd /\n";
  if (options.find("ext4") != std::string::npos) commands += "write /dev/null reserved\nfallocate reserved 0 19\n";
  // Every other block of comb is freed, as many as pieces needs. On the nearly full volume that
  // file has to go into these holes; comb and ballast are removed only after it.
  for (std::uint64_t i = 0; i < pieces; ++i)
    commands += "punch comb " + to_string(2 * i) + " " + to_string(2 * i) + "\n";
  debugfs(*volume, commands + write("pieces", pieces) + "rm comb\nrm ballast\n");
  // Corrects the counts that debugfs leaves wrong, which ends with status 1, and rebuilds the
  // directories.
  volume->run("e2fsck -fyD {} || [ $? = 1 ]");
  return volume;
}

std::string filesOfExt(const Volume& volume) {
  const TemporaryFolder folder;
  // debugfs would write the holes of a sparse file out.
  const std::string ends = volume.run("{ debugfs -R 'cat sparse' {} | tail -c 4; } 2>/dev/null");
  // The sixth field is the name, and lines with inode 0 are deleted entries.
  const std::string names = volume.run(
      "debugfs -R 'ls -p' {} 2>/dev/null | grep -v ^/0/ | cut -d/ -f6 | grep -vxE '[.]*|sparse|lost.found' | sort");
  std::string list = names;
  // The last line end becomes the space before the folder's path.
  std::ranges::replace(list, '\n', ' ');
  if (names.empty()) return ends;
  volume.run("debugfs -R 'rdump " + list + folder.path() + "'");
  // The names stand for themselves too, because rdump writes out no devices or fifos.
  return names + ends + volume.run("debugfs -R 'ea_get hard user.large' {} 2>/dev/null") +
         runTool("cd " + folder.path() + " && { find -type f -exec cksum {} +; find -printf '%p %m %l\\n'; } | sort");
}

// An empty answer means a sound volume.
std::string complaintsAboutExt(const Volume& volume) {
  // It ends with 0 in spite of wrong totals. A tree that could be smaller is no fault.
  return outputOf("{ e2fsck -fn " + volume.path() + " 2>&1 || echo failed; } | " +
                  "grep -vE '^(e2fsck 1|Pass |$)| files \\(|could be (narrower|shorter)' | head -20");
}

void expectSoundExt(const Volume& volume, const std::string& files) {
  ASSERT_EQ(complaintsAboutExt(volume), "");
  EXPECT_EQ(filesOfExt(volume), files);
  // A new file must find free blocks and an inode, which shows that the bitmaps can be worked with
  // and not just read.
  debugfs(volume, "write /etc/passwd new\n");
  EXPECT_EQ(volume.run("debugfs -R 'cat new' {} 2>/dev/null | cmp - /etc/passwd 2>&1; true"), "");
  EXPECT_EQ(complaintsAboutExt(volume), "");
}
