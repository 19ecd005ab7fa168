// Hive files: what stands in them, what a cut of the power leaves, and what damage does.

#include <random>

#include "common/error_codes.h"
#include "platform/windows/hive/hive.h"
#include "platform/windows/registry.h"
#include "platform/windows/winnt_dir.h"
#include "support/memory_dir.h"
#include "support/temporary_folder.h"
#include "support/volume.h"

namespace {

using Common::toUtf8;
using Common::WString;
using Fdisk::RegKey;
using Fdisk::NamedVars::Var;
namespace ErrorCode = Common::ErrorCode;

// The length is passed along because a hive contains zero bytes, and a string made from the
// pointer alone would end at the first.
std::string emptyHive() {
  const std::vector<std::byte> bytes = Fdisk::Hive::makeEmpty();
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

// Gives the type's name and the content, so that a listing shows both. Zeros within a text become
// bars: the eight characters of one\0two\0 read "MSZ one|two|". Of bytes only the number is shown,
// and a signed -1 comes out as the unsigned 18446744073709551615.
std::string describe(const Var& value) {
  if (value.holds<WString>()) {
    WString text = value.get<WString>();
    std::replace(text.begin(), text.end(), u'\0', u'|');
    return value.name() + ' ' + toUtf8(text);
  }
  if (value.holds<Fdisk::ULong>()) return value.name() + ' ' + std::to_string(value.get<Fdisk::ULong>());
  if (value.holds<std::uint64_t>()) return value.name() + ' ' + std::to_string(value.get<std::uint64_t>());
  if (value.holds<std::vector<char>>()) {
    return value.name() + " of " + std::to_string(value.get<std::vector<char>>().size());
  }
  return "none";
}

/// All keys and values below a key, a line each.
std::string list(RegKey& key, const std::string& path = "", int depth = 0) {
  std::string out;
  // The values of a key come before its subkeys, and each subkey is followed at once by all that
  // lies below it. The tests compare whole listings, so they depend on this order.
  for (const auto values = key.valueIterator(); values->isValid(); values->next()) {
    const auto value = values->current();
    out += path + "\\" + toUtf8(value->name()) + " = " + describe(value->get()) + '\n';
  }
  if (depth == 20) return out;  // damage can lead a key to itself
  for (const auto keys = key.keyIterator(); keys->isValid(); keys->next()) {
    const auto child = keys->current();
    const std::string childPath = path + "\\" + toUtf8(child->name());
    out += childPath + '\n' + list(*child, childPath, depth + 1);
  }
  return out;
}

// Opens the file anew each time, so it shows what has reached the file and not what an open root
// holds in memory.
std::string listHive(i_dir& directory, bool readOnly = true) {
  const auto root = Fdisk::openHiveFile(directory, u"hive", readOnly);
  return root ? list(*root) : "cannot be opened";
}

TEST(Hives, HoldWhatOtherToolsReadAndWrite) {
  SKIP_WITHOUT("reglookup");
  SKIP_WITHOUT("hivexsh");
  const TemporaryFolder folder;
  folder.put("hive", emptyHive());
  // The hive lies in a real folder here, because the other tools have to open the same file.
  const auto directory = winnt_dir().openDir(Common::fromUtf8(folder.path()).c_str());
  {
    const auto root = Fdisk::openHiveFile(*directory, u"hive", false);
    ASSERT_TRUE(root);
    const auto key = root->createKey(u"Select\\Deep");
    ASSERT_TRUE(key);
    EXPECT_TRUE(key->value(u"")->set({"SZ", WString(u"of the key")}));
    EXPECT_TRUE(key->value(u"Number")->set({"DW", Fdisk::ULong(0xFEDCBA98)}));
    EXPECT_TRUE(key->value(u"Bytes")->set({"BNR", std::vector<char>{'a', 0, 'b'}}));
    EXPECT_TRUE(key->value(u"Path")->set({"ESZ", WString(u"%X%\\y")}));
    EXPECT_TRUE(key->value(u"Texts")->set({"MSZ", WString(u"one\0two\0", 8)}));
    EXPECT_TRUE(key->value(u"Long")->set({"QW", std::int64_t{-1}}));
    // Names are found whatever their case, so this overwrites Number with 7 and leaves its
    // spelling. In the same way select\\DEEP leads to the key that is already there.
    EXPECT_TRUE(key->value(u"NUMBER")->set({"DW", Fdisk::ULong(7)}));
    EXPECT_TRUE(root->createKey(u"select\\DEEP\\Gone"));
    EXPECT_TRUE(key->value(u"Gone")->set({"SZ", WString(u"x")}));
    EXPECT_TRUE(key->deleteValue(u"gone"));
    EXPECT_TRUE(root->deleteKey(u"Select\\Deep\\Gone"));
    // Deep still lies below Select, and deleteKey takes only a key without subkeys.
    EXPECT_FALSE(root->deleteKey(u"Select"));
    EXPECT_EQ(root->lastError().code(), ErrorCode::fileIsDirectory);
  }
  // Its last column is the time.
  EXPECT_EQ(
      runTool("reglookup -H " + (folder / "hive") + " | sed 's/,[^,]*$//'"),
      "/,KEY,\n/Select,KEY,\n/Select/Deep,KEY,\n/Select/Deep/,SZ,of the key\n/Select/Deep/Number,DWORD,0x00000007\n"
      "/Select/Deep/Bytes,BINARY,a%00b\n/Select/Deep/Path,EXPAND_SZ,%25X%25\\y\n/Select/Deep/Texts,MULTI_SZ,one|two\n"
      "/Select/Deep/Long,QWORD,0xFFFFFFFFFFFFFFFF\n");

  // The other tool adds a key with an umlaut and two values: A is a text, and B has the type
  // 0x2748 with the bytes 61 and 62.
  runTool(
      "printf 'cd Select\\nadd Gr\\303\\274n\\ncd Gr\\303\\274n\\nsetval "
      "2\\nA\\nstring:text\\nB\\nhex:2748:61,62\\ncommit\\n' | hivexsh -w " +
      (folder / "hive"));
  // Opened only now, after the other tool has committed, so that its changes are read from the
  // file.
  const auto root = Fdisk::openHiveFile(*directory, u"hive", false);
  ASSERT_TRUE(root);
  EXPECT_EQ(list(*root),
            "\\Select\n\\Select\\Deep\n\\Select\\Deep\\ = SZ of the key\n\\Select\\Deep\\Number = DW 7\n"
            "\\Select\\Deep\\Bytes = BNR of 3\n\\Select\\Deep\\Path = ESZ %X%\\y\n"
            "\\Select\\Deep\\Texts = MSZ one|two|\n\\Select\\Deep\\Long = QW "
            "18446744073709551615\n\\Select\\Gr\xC3\xBCn\n\\Select\\Gr\xC3\xBCn\\A = SZ text\n"
            "\\Select\\Gr\xC3\xBCn\\B = BNR of 2\n");
  // A type that has no name of its own stays.
  EXPECT_TRUE(root->openKey(u"select\\GR\u00DCN")->value(u"b")->set({"BNR", std::vector<char>{'c'}}));
  // The value was set as b and keeps its name B, and its type is still unknown to the tool
  // although it was set as BNR. The text Yw== is base64 for the single byte c.
  EXPECT_THAT(runTool("hivexml " + (folder / "hive")),
              testing::HasSubstr("type=\"unknown\" encoding=\"base64\" key=\"B\" value=\"Yw==\""));
}

TEST(Hives, RefuseValuesThatTheyCannotHold) {
  MemoryDir folder;
  folder.put("hive", emptyHive());
  const auto root = Fdisk::openHiveFile(folder, u"hive", false);
  ASSERT_TRUE(root);
  EXPECT_EQ(root->value(u"missing")->get().name(), "");
  // A type name that isn't known makes set return false, while known types with the wrong content
  // throw, as the next step shows.
  EXPECT_FALSE(root->value(u"a")->set({"XY", Fdisk::ULong(1)}));
  try {
    // The call has to throw. If it returns at all, the line below reports a failure, whatever the
    // result was.
    EXPECT_FALSE(root->value(u"a")->set({"DW", WString(u"1")}));
    ADD_FAILURE() << "took a text for a number";
  } catch (const Common::Error& error) {
    EXPECT_EQ(error.code(), ErrorCode::valueWrongType);
  }
  // Windows expects longer data in several cells, which the library doesn't write.
  EXPECT_TRUE(root->value(u"a")->set({"BNR", std::vector<char>(16344)}));
  // 16344 bytes are the most that one value takes. The refused call leaves the earlier value in
  // place, as the listing below shows.
  EXPECT_FALSE(root->value(u"a")->set({"BNR", std::vector<char>(16345)}));
  EXPECT_TRUE(root->value(u"b")->set({"DW", Fdisk::ULong(1)}));
  EXPECT_FALSE(root->createKey(WString(256, u'k').c_str()));
  // A new key can't get this name, though one that another tool has made is found by it.
  EXPECT_FALSE(root->createKey(u"gr\u00FCn"));
  EXPECT_FALSE(root->openKey(u"missing"));
  // Only the two accepted values are in the file, so none of the refused calls left a trace.
  EXPECT_EQ(listHive(folder), "\\a = BNR of 16344\n\\b = DW 1\n");

  // A value from a listing follows later changes, also to no data at all.
  const auto listed = root->valueIterator()->current();
  // The iterator that gave the listed value is already gone, so the value has to find its data
  // without it.
  EXPECT_TRUE(root->value(u"a")->set({"BNR", std::vector<char>()}));
  EXPECT_EQ(describe(listed->get()), "BNR of 0");
}

TEST(Hives, AreAsBeforeOrAfterWhenThePowerGoes) {
  MemoryDir start;
  start.put("hive", emptyHive());
  {
    const auto root = Fdisk::openHiveFile(start, u"hive", false);
    for (const char16_t* name : {u"A\\B\\C", u"A\\D", u"E"}) {
      ASSERT_TRUE(root->createKey(name)->value(u"v")->set({"BNR", std::vector<char>(3000, 'x')}));
    }
  }
  const std::string before = start.contents("hive");

  struct Case {
    const char* what;
    std::function<bool(RegKey&)> change;
  };
  const Case cases[] = {
      {"a value",
       [](RegKey& root) {
         return root.openKey(u"A\\B")->value(u"n")->set({"DW", Fdisk::ULong(1)});
       }},
      {"a longer value",
       [](RegKey& root) {
         // The value grows from 3000 to 16000 bytes, which is still below the limit of 16344.
         return root.openKey(u"E")->value(u"v")->set({"BNR", std::vector<char>(16000, 'y')});
       }},
      {"new keys", [](RegKey& root) { return root.createKey(u"A\\new\\newer") != nullptr; }},
      {"removed keys", [](RegKey& root) { return root.deleteKeyTree(u"A"); }},
  };
  for (const Case& c : cases) {
    // Starts from the same hive each time, lets the given number of writes through, makes the
    // change and puts into then what the file holds afterwards. Returns whether the change itself
    // reported success.
    const auto changeWith = [&](std::uint64_t writes, std::string& then) {
      MemoryDir folder;
      folder.put("hive", before);
      folder.volume().writesLeft = writes;
      bool done;
      {
        const auto root = Fdisk::openHiveFile(folder, u"hive", false);
        done = c.change(*root);
        // The second attempt runs only if the first one failed. A root that has failed to write
        // must not accept the same change later.
        EXPECT_TRUE(done || !c.change(*root)) << c.what << " was taken after a failure";
      }
      // The power is back, so opening the hive for writing may now write if it has to.
      folder.volume().writesLeft = ~std::uint64_t{0};
      then = listHive(folder);
      // A hive must show the same to a reader and to a writer, and still the same to a reader
      // after the writer was there.
      EXPECT_EQ(listHive(folder, false), then) << c.what;
      EXPECT_EQ(listHive(folder), then) << c.what;
      return done;
    };
    std::string unchanged, changed, then;
    // Without a single write the file stays as it was, and without a limit the change is complete.
    // These two listings are the only results allowed below.
    changeWith(0, unchanged);
    ASSERT_TRUE(changeWith(~std::uint64_t{0}, changed)) << c.what;
    // If both were equal, the comparisons below would prove nothing.
    ASSERT_NE(changed, unchanged);
    std::uint64_t writes = 0;
    bool wasChanged = false;
    // Goes up by one write until the change succeeds. If five writes are needed, the power fails
    // after 0, 1, 2, 3 and 4 of them.
    for (; !changeWith(writes, then); ++writes) {
      // Passes if the result is one of the two states. Otherwise it is compared with the unchanged
      // one, so the message shows how they differ.
      EXPECT_EQ(then, then == changed ? changed : unchanged) << c.what << " after " << writes << " writes";
      // Once the new state is in the file, further writes must not bring the old one back.
      EXPECT_TRUE(!wasChanged || then == changed) << c.what << " after " << writes << " writes";
      wasChanged = then == changed;
    }
    // The number that was enough must be above one, or no cut between two writes was tried.
    EXPECT_GT(writes, 1u);
  }
}

TEST(Hives, ThatWindowsDidNotCloseAreOnlyRead) {
  MemoryDir folder;
  folder.put("hive", emptyHive());
  ASSERT_TRUE(Fdisk::openHiveFile(folder, u"hive", false)->createKey(u"A"));
  std::string bytes = folder.contents("hive");
  // The checksum joins the 32-bit words of the base block by exclusive or. Flipping the same bit
  // in the words at 4 and 508 therefore keeps it right, and the two numbers differ in a block that
  // is otherwise valid.
  bytes[4] ^= 1;    // the first of the two numbers
  bytes[508] ^= 1;  // the checksum
  folder.put("hive", bytes);
  // Neither an empty log nor one with meaningless content can finish the hive, so the result is
  // the same for both.
  for (const char* log : {"", "a log of Windows"}) {
    folder.put("hive.LOG1", log);
    Common::Error reason;
    EXPECT_FALSE(Fdisk::openHiveFile(folder, u"hive", false, &reason));
    EXPECT_EQ(reason.code(), ErrorCode::fileCorrupt);
    EXPECT_EQ(listHive(folder), "\\A\n");
    // The refused attempt to open it for writing must not change a byte.
    EXPECT_EQ(folder.contents("hive"), bytes);
  }
  const auto root = Fdisk::openHiveFile(folder, u"hive", true);
  EXPECT_FALSE(root->createKey(u"B"));
  EXPECT_EQ(root->lastError().code(), ErrorCode::fileWriteProtected);
  // This key exists already as A, so there is nothing to write and the call succeeds even on a
  // root that is only read.
  EXPECT_TRUE(root->createKey(u"a"));
}

TEST(Hives, SurviveAnyDamage) {
  MemoryDir folder;
  folder.put("hive", emptyHive());
  {
    const auto root = Fdisk::openHiveFile(folder, u"hive", false);
    // Makes eight keys with five subkeys each. For example 21 gives Key5\\Sub2, which is deleted
    // again below.
    for (int i = 0; i < 40; ++i) {
      const WString name = Common::fromUtf8("Key" + std::to_string(i % 8) + "\\Sub" + std::to_string(i / 8));
      ASSERT_TRUE(root->createKey(name.c_str())->value(u"text")->set({"SZ", WString(u"some text")}));
    }
  }
  const std::string whole = folder.contents("hive");
  // The fixed seed makes the generator give the same numbers in each run, so a failure can be
  // repeated.
  std::mt19937 random(1);
  // Gives a number from 0 to end - 1, so end must not be 0.
  const auto pick = [&](std::size_t end) { return std::uniform_int_distribution<std::size_t>(0, end - 1)(random); };
  int readable = 0, writable = 0;
  for (int round = 0; round < 600; ++round) {
    std::string bytes = whole;
    // Starting at 0 to 3 and ending before 4 gives one to four places of damage.
    for (std::size_t i = pick(4); i < 4; ++i) {
      // Places are taken behind the base block and only where a byte isn't zero, so the damage
      // hits data rather than empty space.
      std::size_t place = 4096 + pick(bytes.size() - 4096);
      while (bytes[place] == 0) place = 4096 + pick(bytes.size() - 4096);
      if (pick(2)) {
        bytes[place] = static_cast<char>(random());
      } else {
        // In two of three cases the number is a multiple of 8 below the file's size, which can
        // pass for the offset of a cell and lead to a wrong but existing place. Otherwise it is
        // any 32 bits.
        const std::uint32_t offset = static_cast<std::uint32_t>(pick(3) ? pick(bytes.size()) & ~7u : random());
        std::memcpy(bytes.data() + (place & ~std::size_t{3}), &offset, 4);
      }
    }
    // Twelve of the 600 rounds also cut the file, possibly within its base block or down to
    // nothing.
    if (round % 50 == 0) bytes.resize(pick(bytes.size()));
    folder.put("hive", bytes);
    readable += listHive(folder) != "cannot be opened";
    if (const auto root = Fdisk::openHiveFile(folder, u"hive", false)) {
      ++writable;
      // The results of these changes don't matter. They have to come to an end without a crash,
      // whatever the damage leads them to.
      const auto key = root->createKey(u"Key3\\new");
      if (key) std::ignore = key->value(u"text")->set({"SZ", WString(u"x")});
      std::ignore = root->deleteKeyTree(u"Key1");
      std::ignore = root->deleteKeyTree(u"Key5\\Sub2");
      listHive(folder);
    }
  }
  // Guards the test itself: enough damaged hives must get past opening for the steps above to mean
  // something. Some must also be readable but refused for writing.
  EXPECT_GT(readable, 100);
  EXPECT_GT(writable, 100);
  EXPECT_LT(writable, readable);
}

}  // namespace
