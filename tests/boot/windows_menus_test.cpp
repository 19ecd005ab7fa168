// Reading and editing BCD stores and boot.ini.

#include "boot/boot_errors.h"
#include "boot/made_views.h"
#include "boot/menus/bcd_store.h"
#include "boot/menus/boot_ini.h"
#include "boot/windows_files.h"
#include "support/foreign_files.h"
#include "support/volume.h"

namespace {

using namespace kel;
using Location = nt_boot_device_location;
using testing::HasSubstr;

DeviceData toData(const std::string& bytes) { return {bytes.begin(), bytes.end()}; }

std::vector<MenuEntryPtr> entriesOf(nt_boot_parser& menu) {
  const auto entries = menu.entries();
  return {entries->begin(), entries->end()};
}

// The empty bootmgr has to be there, because a BIOS store is opened only beside its boot manager.
// Edits through the returned store can be read back from root.
MenuPtr openStore(MemoryDir& root, const std::string& store) {
  root.put("bootmgr", "");
  root.put("Boot/BCD", store);
  return openBcdParser(root, StoreBios, false);
}

TEST(BcdStores, OfWindowsAreUnderstood) {
  // This is a store that Windows wrote, so it checks the reader against something other than
  // makeStore. Without the sample the test is skipped.
  const auto sample = findSample("windows/BCD.xz");
  if (!sample) GTEST_SKIP() << "SALVADEX_SAMPLES has no store of Windows";
  MemoryDir root;
  const MenuPtr store = openStore(root, outputOf("xz -dc " + sample->string()));
  ASSERT_TRUE(store);
  const auto on = [](const char* partition) {
    return Location{.diskGuid = guidOf("0b2394a9-095e-487d-8d48-719ecd4d78ca"), .partitionGuid = guidOf(partition)};
  };
  const std::vector<MenuEntryPtr> entries = entriesOf(*store);
  EXPECT_EQ(entries.size(), 17u);
  EXPECT_EQ(std::ranges::count_if(entries, &nt_boot_entry::isWindowsLoader), 1);
  EXPECT_EQ(store->bootManagerEntry()->deviceLocation(ApplicationDevice), on("36be3955-63bf-4068-a6ab-00195cca3a22"));

  const MenuEntryPtr windows = store->defaultEntry();
  EXPECT_EQ(windows->description(), u"Windows 10");
  // The root comes without its leading backslash.
  EXPECT_EQ(windows->systemRoot(), u"Windows");
  EXPECT_EQ(windows->loaderKind(), LoaderEfi);
  EXPECT_EQ(windows->deviceLocation(OsDevice), on("8e0f2c38-e4ea-47ba-b7fc-9d8c74dccf0b"));

  const MenuEntryPtr recovery =
      dynamic_cast<vista_bmgr_parser_base&>(*store).findEntryByGuid(guidOf("733b62e6-f608-11eb-825c-c112f60133ab"));
  // The recovery system lies in an image file, so its device gives two answers: the partition that
  // holds the file, and the path of the file on it.
  EXPECT_EQ(recovery->deviceLocation(OsDevice), on("6cdfcd69-de75-4490-8f99-5a84bf264917"));
  EXPECT_EQ(recovery->wrappedFile(OsDevice), u"\\Recovery\\WindowsRE\\Winre.wim");
  EXPECT_EQ(root.volume().writes, 0u);
}

TEST(BcdStores, AreMissingOrUnusable) {
  const std::string whole = makeStore(bcdDeviceOfKind(5), {});
  // The boot manager's file has to fit the kind of store that is asked for. A missing manager or a
  // missing store is an ordinary case and leaves the reason at 0. Only a store that is there but
  // cut short or empty is reported as trouble.
  const struct {
    const char* manager;
    std::optional<std::string> store;
    BcdStoreKind kind;
    bool opens, isTrouble;
  } cases[] = {
      {"Boot/bootmgfw.efi", whole, StoreEfi, true, false},
      {"Boot/bootmgfw.efi", whole, StoreBios, false, false},
      {"bootmgr", whole, StoreEfi, false, false},
      {"bootmgr", std::nullopt, StoreBios, false, false},
      {"bootmgr", whole.substr(0, 5000), StoreBios, false, true},
      {"bootmgr", "", StoreBios, false, true},
  };
  for (const auto& c : cases) {
    MemoryDir root;
    root.put(c.manager, "");
    // Lower case here and Boot/BCD elsewhere are the same file to the reader.
    if (c.store) root.put("boot/bcd", *c.store);
    Common::Error reason;
    EXPECT_EQ(openBcdParser(root, c.kind, true, &reason) != nullptr, c.opens) << &c - cases;
    EXPECT_EQ(reason.code(), c.isTrouble ? BootError::storeNotOpened : 0) << &c - cases;
  }
}

TEST(BcdStores, TakeEditsAndGiveThemUpAgain) {
  SKIP_WITHOUT("reglookup");
  MemoryDir root;
  const std::string original = makeStore(bcdDeviceOfKind(5), {{u"Old", bcdDeviceOfKind(5)}});
  const MenuPtr store = openStore(root, original);
  // No earlier default has been set aside yet, so there is nothing to restore.
  EXPECT_FALSE(store->restoreDefaultEntry());
  MenuEntryPtr entry;
  ASSERT_TRUE(store->createEntry(u"New", entry).ok());
  EXPECT_TRUE(store->setDefaultEntryKeepingPrevious(*entry) && store->setTimeoutKeepingPrevious(5));
  EXPECT_TRUE(entry->isWindowsLoader() && entry->setLoaderKind(LoaderBios));

  const std::string old = Common::toUtf8(storeObjectName(0)), added = Common::toUtf8(entry->identifier());
  const std::string read = lookUp(root.contents("Boot/BCD"));
  // The previous default is kept in a value QuorvexElement beside the Element that it was taken
  // from. The new entry goes to the end of the display order, and the timeout of 5 is stored as
  // eight little-endian bytes.
  for (const std::string& line :
       {added + "/Description/Type,DWORD,0x10200003\n", added + "/Elements/12000004/Element,SZ,New\n",
        added + "/Elements/12000002/Element,SZ,\\Windows\\system32\\winload.exe\n", "23000003/Element,SZ," + added,
        "23000003/QuorvexElement,SZ," + old, "24000001/Element,MULTI_SZ," + old + '|' + added + '\n',
        std::string("25000004/Element,BINARY,%05%00%00%00%00%00%00%00\n")}) {
    EXPECT_THAT(read, HasSubstr(line));
  }
  // Undoing everything has to leave no trace, neither the values that were set aside nor the keys
  // of the entry. The && stops at the first step that fails, and the comparison below then fails
  // too.
  EXPECT_TRUE(store->restoreDefaultEntry() && store->restoreTimeout() && store->removeEntry(*entry).ok());
  EXPECT_EQ(lookUp(root.contents("Boot/BCD")), lookUp(original));

  // Booting once gets a list of its own, with just this entry in it.
  EXPECT_TRUE(store->setBootOnce(*store->defaultEntry()));
  EXPECT_THAT(lookUp(root.contents("Boot/BCD")), HasSubstr("24000002/Element,MULTI_SZ," + old + '\n'));
}

TEST(BcdDevices, TakeOnlyTheFieldsThatTheyHave) {
  const std::string gpt = bcdDeviceOfKind(6);
  std::string mbr = gpt, legacy = bcdDeviceOfKind(2), ofNoStyle = gpt;
  // Byte 52 is the partition style: 0 for GPT, 1 for MBR, and 2 for neither.
  mbr[52] = legacy[52] = 1;
  ofNoStyle[52] = 2;
  // A device of kind 8 with another device inside it: 32 bytes of head, 70 of filler and the 88 of
  // the inner one make 190. The inner device keeps its own first 16 bytes and starts at 102. The
  // length at 24 leaves out the first 16, so it is 174.
  std::string longLocate = bcdDeviceOfKind(8).substr(0, 32) + std::string(70, 'l') + gpt;
  longLocate[24] = static_cast<char>(190 - 16);
  const Location byGuids{.diskGuid = Common::Guid{1}, .partitionGuid = Common::Guid{2}};
  // The start needs more than 32 bits, so one that is cut down to 32 on the way wouldn't come back
  // equal.
  const Location byStart{.diskSignature = 7, .startSector = 0x123456789},
      byNumber{.partitionNumber = 3, .diskSignature = 7};
  // A location is taken only if the device has a field for each part of it. A GUID for an MBR
  // device or a start for a GPT one belongs to the other style, while a BIOS number fits neither.
  // The last device is one byte shorter than its own length says and counts as holding no place.
  const struct {
    std::string device;
    Location location;
    std::uint32_t error;
  } cases[] = {
      {gpt, byGuids, 0},
      {mbr, byStart, 0},
      {legacy, byNumber, 0},
      {longLocate, byGuids, 0},
      {wrapBcdDevice(mbr, u"\\a.wim"), byStart, 0},
      {gpt, byStart, BootError::fieldOfOtherStyle},
      {mbr, byGuids, BootError::fieldOfOtherStyle},
      {mbr, byNumber, BootError::fieldNotInDevice},
      {mbr, {.biosNumber = 0x80}, BootError::fieldNotInDevice},
      {legacy, byStart, BootError::fieldNotInDevice},
      {ofNoStyle, byGuids, BootError::deviceDamaged},
      {bcdDeviceOfKind(8), byGuids, BootError::deviceDamaged},
      {bcdDeviceOfKind(5), byGuids, BootError::deviceHoldsNoPlace},
      {gpt.substr(0, 87), byGuids, BootError::deviceHoldsNoPlace},
  };
  for (const auto& c : cases) {
    DeviceData data = toData(c.device);
    EXPECT_EQ(encodeDevice(data, c.location).code(), c.error) << &c - cases;
    // A refused change has to leave the bytes as they were, and an accepted one has to read back
    // as the same location.
    EXPECT_TRUE(c.error ? data == toData(c.device) : decodeDevice(data) == c.location) << &c - cases;
  }
}

// The comment gives no entry but the blank line does, so the four entries are WINNT, the blank
// line, WINDOWS and DOS. The last line has no line end, which the tests must add before they
// append anything.
constexpr std::string_view menuLines =
    "[operating systems]\r\n"
    "; a comment\r\n"
    "multi(0)disk(0)rdisk(1)partition(2)\\WINNT = \"Old \"one\"\" /fastdetect\r\n"
    "\r\n"
    "signature(8b4c2a13)disk(0)rdisk(0)partition(1)\\WINDOWS=\"New\"\r\n"
    "C:\\=\"DOS\"";

TEST(BootIni, IsRead) {
  MemoryDir root;
  EXPECT_FALSE(createBootIniParser(root));
  root.put("BOOT.INI", "[ Boot Loader ]\nDefault = c:\\ \n" + std::string(menuLines));
  const MenuPtr menu = createBootIniParser(root);
  const std::vector<MenuEntryPtr> entries = entriesOf(*menu);
  ASSERT_EQ(entries.size(), 4u);
  // rdisk counts from 0 and BIOS numbers of hard disks from 0x80, so rdisk(1) is 0x81.
  EXPECT_EQ(entries[0]->deviceLocation(OsDevice), (Location{.biosNumber = 0x81, .partitionNumber = 2}));
  EXPECT_EQ(entries[0]->systemRoot(), u"winnt");
  EXPECT_FALSE(entries[1]->isWindowsLoader() || entries[1]->isBootSectorEntry());
  EXPECT_TRUE(entries[2]->isWindowsLoader());
  EXPECT_EQ(entries[2]->deviceLocation(OsDevice).diskSignature, 0x8B4C2A13u);
  EXPECT_EQ(menu->defaultEntry()->description(), u"DOS");
  EXPECT_EQ(menu->defaultEntry()->bootSectorFile(), u"c:\\bootsect.dos");
  // An entry that starts a boot sector has no partition in its path that could be changed.
  EXPECT_EQ(entries[3]->setDeviceLocation(OsDevice, {.partitionNumber = 1}).code(), BootError::deviceNotUpdated);

  // How partitions are numbered follows from the version in the text of ntldr. A text without a
  // version gives a third answer of its own.
  for (const auto& [loader, numbering] :
       {std::pair("..os loader v3.51", 1u), {"OS Loader V5.2", 2u}, {"OS Loader V", 3u}}) {
    root.put("ntldr", loader);
    EXPECT_EQ(createBootIniParser(root)->partitionNumbering(), numbering) << loader;
  }
}

TEST(BootIni, IsEditedInPlace) {
  using Edit = std::function<bool(nt_boot_parser&)>;
  const Edit keepTimeout = [](nt_boot_parser& menu) { return menu.setTimeoutKeepingPrevious(5); };
  const Edit setTimeout = [](nt_boot_parser& menu) { return menu.setTimeout(5); };
  const Edit restoreTimeout = [](nt_boot_parser& menu) { return menu.restoreTimeout(); };
  // Only the value changes, while blanks, line ends and the order of lines stay. A line without =
  // gets one, and a commented key isn't a key, so that edit is refused. A value already set aside
  // is overwritten, not doubled: with 1 kept and 30 current, setting 5 keeps 30. If the last line
  // has no line end, CR LF is put before the new one.
  const struct {
    std::string before;
    Edit edit;
    std::string after;  // empty: refused
  } cases[] = {
      {" Timeout = 30 \r\nx=timeout\n", setTimeout, " Timeout = 5 \r\nx=timeout\n"},
      {"timeout=\r\n", setTimeout, "timeout=5\r\n"},
      {"timeout\r\ndefault=30\r\n", setTimeout, "timeout=5\r\ndefault=30\r\n"},
      {";timeout=1\n", setTimeout, ""},
      {"quorvextimeout=1\ntimeout=30\n", keepTimeout, "timeout=5\nquorvextimeout=30\n"},
      {"timeout=30", keepTimeout, "timeout=5\r\nquorvextimeout=30"},
      {"timeout=5\nquorvextimeout=30\n", restoreTimeout, "timeout=30\n"},
      {"timeout=5\n", restoreTimeout, ""},
      {"default=A\n", [](nt_boot_parser& menu) { return menu.setDefaultEntryKeepingPrevious(*entriesOf(menu)[3]); },
       "default=c:\\\nquorvexdefault=A\n"},
  };
  const std::string head = std::string(menuLines) + "\n[boot loader]\n";
  for (const auto& c : cases) {
    MemoryDir root;
    root.put("boot.ini", head + c.before);
    EXPECT_EQ(c.edit(*createBootIniParser(root)), !c.after.empty()) << c.before;
    EXPECT_EQ(root.contents("boot.ini"), head + (c.after.empty() ? c.before : c.after));
  }
}

TEST(BootIni, KeepsItsDefaultWhileTheNumbersShift) {
  const auto text = [](int first, int second, int standard) {
    const auto path = [](int number) { return "multi(0)disk(0)rdisk(0)partition(" + std::to_string(number) + ")\\w"; };
    return "[boot loader]\ndefault=" + path(standard) + "\n[operating systems]\n" + path(first) + "=\"A\" /x:\"y\"\n" +
           path(second) + " = B\n";
  };
  // With 9 the default is the first entry and with 10 the second. Once the first has moved from 9
  // to 10, both entries have the same path until the second moves to 11, so the default has to
  // follow its entry and can't be found again by its text.
  for (const int standard : {9, 10}) {
    MemoryDir root;
    root.put("Boot.ini", text(9, 10, standard));
    root.entry("boot.ini")->attributes = FileAttribute::readOnly | FileAttribute::hidden;
    const MenuPtr menu = createBootIniParser(root);
    const std::vector<MenuEntryPtr> entries = entriesOf(*menu);

    // With no writes left the change fails, and the file must still be whole.
    root.volume().writesLeft = 0;
    EXPECT_EQ(entries[0]->setDeviceLocation(OsDevice, {.partitionNumber = 1}).code(), BootError::deviceNotUpdated);
    EXPECT_EQ(root.contents("boot.ini"), text(9, 10, standard));
    root.volume().writesLeft = 10;
    const Common::Error written = menu->writeTogether([&] {
      EXPECT_TRUE(entries[0]->setDeviceLocation(OsDevice, {.partitionNumber = 10}).ok());
      EXPECT_TRUE(entries[1]->setDeviceLocation(OsDevice, {.partitionNumber = 11}).ok());
    });
    EXPECT_TRUE(written.ok());
    EXPECT_EQ(root.contents("boot.ini"), text(10, 11, standard + 1));
    // The file was read-only and hidden, and it has to keep that and the case of its name. No file
    // beside it may stay behind.
    EXPECT_EQ(root.entry("boot.ini")->name, u"Boot.ini");
    EXPECT_EQ(root.entry("boot.ini")->attributes, FileAttribute::readOnly | FileAttribute::hidden);
    EXPECT_FALSE(root.exists("boot.ini.salvadex"));
  }
}

}  // namespace
