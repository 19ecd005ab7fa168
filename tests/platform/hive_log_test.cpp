// Hives that weren't closed, and the logs that finish them.

#include "support/hive_log.h"
#include "common/byte_view.h"
#include "platform/windows/hive/hive.h"
#include "platform/windows/hive/log.h"
#include "platform/windows/registry.h"
#include "platform/windows/winnt_dir.h"
#include "support/foreign_files.h"
#include "support/memory_dir.h"
#include "support/temporary_folder.h"
#include "support/volume.h"

namespace {

using Fdisk::HiveFormat::BaseBlock;
using Bytes = std::vector<std::byte>;

Bytes toBytes(const std::string& text) {
  const auto bytes = std::as_bytes(std::span(text));
  return {bytes.begin(), bytes.end()};
}
std::string toText(const Bytes& bytes) { return {reinterpret_cast<const char*>(bytes.data()), bytes.size()}; }

// The file comes in by value, so the caller's string stays as it was. The checksum is computed
// after the change and before the block is copied back, so that the changed field is all that a
// reader could object to.
std::string withBase(std::string file, const std::function<void(BaseBlock&)>& change) {
  BaseBlock base = *Common::ByteView(file.data(), file.size()).at<BaseBlock>(0);
  change(base);
  base.checksum = base.computeChecksum();
  std::memcpy(file.data(), &base, sizeof base);
  return file;
}

/// The names of the root's keys in a row.
std::string keysOf(i_dir& folder, bool readOnly) {
  const auto root = Fdisk::openHiveFile(folder, u"hive", readOnly);
  // A hive that can't be opened gives a word of its own, because an open one without keys gives an
  // empty string.
  if (!root) return "refused";
  std::string names;
  for (const auto keys = root->keyIterator(); keys->isValid(); keys->next())
    names += Common::toUtf8(keys->current()->name());
  return names;
}

/// A hive that gets the keys A, B, C and D, each with a value that makes it grow: its states, and the log of each step.
struct History {
  // Here before[i] is the hive ahead of step i, and logs[i] leads from it to the next state:
  // before[0] is empty, before[1] holds A, before[2] holds A and B. The last state, with all four
  // keys, is not kept in before, it only goes into logs[3].
  History() {
    MemoryDir folder;
    folder.put("hive", toText(Fdisk::Hive::makeEmpty()));
    for (const char16_t* name : {u"A", u"B", u"C", u"D"}) {
      before.push_back(folder.contents("hive"));
      const auto root = Fdisk::openHiveFile(folder, u"hive", false);
      const auto add = [&] {
        std::ignore = root->createKey(name)->value(u"v")->set({"BNR", std::vector<char>(5000, 'x')});
      };
      EXPECT_TRUE(root->writeTogether(add).ok());
      logs.push_back(makeHiveLog(before.back(), folder.contents("hive")));
    }
  }

  /// A further entry for a log.
  std::string entry(std::size_t step) const { return logs[step].substr(sizeof(BaseBlock)); }

  /// The step's log as Windows wrote them up to version 8, with all blocks.
  std::string oldLog(std::size_t step) const {
    const std::string& after = before[step + 1];
    const std::string bins = after.substr(4096);
    // One bit stands for 512 bytes of the bins, so each 4096 bytes of them take one byte 0xFF.
    // Filling up to 512 bytes afterwards keeps the bins at their fixed place.
    std::string bits = "DIRT" + std::string(bins.size() / 512 / 8, '\xFF');
    bits.resize(512);
    return withBase(after.substr(0, 512), [](BaseBlock& base) { base.fileType = 1; }) + bits + bins;
  }

  std::vector<std::string> before, logs;
};

TEST(HiveLogs, AreReplayedWhenTheyContinueTheHive) {
  const History h;
  // One flipped bit is enough to make the entry for C count as torn.
  std::string torn = h.entry(2);
  torn[100] ^= 1;
  const std::string oldStale = withBase(h.oldLog(1), [](BaseBlock& base) { base.written = 1; });
  // The hive on the disk holds A, so logs[0] is behind it and logs[1] is the first that continues
  // it. With logs[2] in .LOG1 and logs[1] in .LOG2, B is replayed before C whatever the file names
  // say. A torn entry at the very end just ends the replay, but if logs[3] follows in the other
  // file, a step in between is lost and the hive is refused for writing.
  const struct {
    const char* what;
    std::string first, second, only, keys;  // .LOG1, .LOG2, .LOG; no keys: it can only be read, as it is
  } cases[] = {
      {"one entry", h.logs[1], "", "", "AB"},
      {"two logs", h.logs[1] + h.entry(2), h.logs[3], "", "ABCD"},
      {"the second log first", h.logs[2], h.logs[1], "", "ABC"},
      {"beside an old log", h.logs[0], h.logs[1], "", "AB"},
      {"an entry of an earlier use", h.logs[1] + h.entry(0), "", "", "AB"},
      {"a torn last entry", h.logs[1] + torn, "", "", "AB"},
      {"a torn entry in between", h.logs[1] + torn, h.logs[3], "", ""},
      {"only an old log", h.logs[0], "", "", ""},
      {"of Windows 7", h.oldLog(1), "", "", "AB"},
      {"of Windows XP", "", "", h.oldLog(1), "AB"},
      {"of Windows XP, cut short", "", "", h.oldLog(1).substr(0, 2048), ""},
      {"of Windows XP, out of date", "", "", oldStale, ""},
  };
  for (const auto& c : cases) {
    MemoryDir folder;
    folder.put("hive", leaveHiveOpen(h.before[1]));
    folder.put("hive.LOG1", c.first);
    folder.put("hive.LOG2", c.second);
    folder.put("hive.LOG", c.only);
    // Where the logs don't help, reading still shows the hive as it stands, with A alone, while
    // opening it for writing is refused.
    EXPECT_EQ(keysOf(folder, true), c.keys.empty() ? "A" : c.keys) << c.what;
    EXPECT_EQ(keysOf(folder, false), c.keys.empty() ? "refused" : c.keys) << c.what;
    // Opening replays the logs in memory only, also when the hive is opened for writing.
    EXPECT_EQ(folder.volume().writes, 0u) << c.what;
  }
}

TEST(HiveLogs, LoseNothingWhenThePowerGoesDuringTheNextChanges) {
  const History h;
  bool isDone = false;
  // Each round lets one more write through than the last, until the whole change succeeds. That
  // cuts the power once at every point between two writes.
  for (std::uint64_t writes = 0; !isDone; ++writes) {
    MemoryDir folder;
    folder.put("hive", leaveHiveOpen(h.before[1]));
    folder.put("hive.LOG1", h.logs[1]);
    folder.put("hive.LOG2", h.logs[2]);
    folder.volume().writesLeft = writes;
    {
      const auto root = Fdisk::openHiveFile(folder, u"hive", false);
      isDone = root->writeTogether([&] { std::ignore = root->createKey(u"X") && root->createKey(u"Y"); }).ok();
    }
    // The limit still holds here, so opening again has to do without further writes. X without Y
    // is as wrong as a lost B or C, because both keys are made in one writeTogether.
    EXPECT_THAT(keysOf(folder, false), testing::AnyOf(isDone ? "ABCXY" : "ABC", "ABCXY")) << writes;
    // Ends the loop if the change never succeeds.
    ASSERT_LT(writes, 100u);
  }
}

TEST(HiveChanges, ThatEndInAnExceptionAreNotWritten) {
  MemoryDir folder;
  folder.put("hive", toText(Fdisk::Hive::makeEmpty()));
  const auto root = Fdisk::openHiveFile(folder, u"hive", false);
  const auto fail = [&] {
    root->createKey(u"A");
    throw std::runtime_error("half done");
  };
  // The exception reaches the caller, and A is gone from the open hive too, not just kept from the
  // file.
  EXPECT_THROW(std::ignore = root->writeTogether(fail), std::runtime_error);
  EXPECT_FALSE(root->openKey(u"A"));
  EXPECT_EQ(folder.volume().writes, 0u);
}

TEST(HiveLogs, OfWindowsGiveWhatItWouldHaveWritten) {
  SKIP_WITHOUT("reglookup");
  const auto sample = findSample("windows/SYSTEM_B.xz");
  if (!sample) GTEST_SKIP() << "SALVADEX_SAMPLES has no hive of Windows";
  const TemporaryFolder folder;
  for (const std::string suffix : {"", ".LOG1", ".LOG2"}) {
    runTool("xz -dc " + sample->parent_path().string() + "/SYSTEM_B" + suffix + ".xz >" + (folder / "hive") + suffix);
  }
  Bytes hive = toBytes(folder.contents("hive"));
  const Bytes logs[] = {toBytes(folder.contents("hive.LOG1")), toBytes(folder.contents("hive.LOG2"))};
  ASSERT_TRUE(Fdisk::applyHiveLogs(logs, hive));
  // The first 4096 bytes, with the base block, are left out, so only the bins are compared.
  folder.put("bins", toText(hive).substr(4096));
  EXPECT_THAT(runTool("sha256sum " + (folder / "bins")),
              testing::StartsWith("b6e091176b3d00b7b97efdeaeef519b1adfbaa5f6d8118d5c44fa2dcfeb5029a"));

  // The logs were applied to a copy so far. The file itself is still unfinished, and this opens it
  // with its logs beside it.
  const auto directory = winnt_dir().openDir(Common::fromUtf8(folder.path()).c_str());
  const auto root = Fdisk::openHiveFile(*directory, u"hive", false);
  ASSERT_TRUE(root);
  // A change is needed to get the replayed state into the file, since opening alone writes
  // nothing.
  ASSERT_TRUE(root->createKey(u"OneMore"));
  // The tool reads no logs. Windows left 35,595 keys and 78,901 values.
  EXPECT_EQ(runTool("reglookup -H " + (folder / "hive") +
                    " 2>/dev/null | awk -F, '{n[$2==\"KEY\"]++} END {print n[1], n[0]}'"),
            "35596 78901\n");
}

}  // namespace
