// The firmware's boot entries and their order, in a folder that efibootmgr reads too.

#include "platform/linux/host_firmware.h"
#include "platform/uefi/boot_entries.h"
#include "platform/uefi/boot_order.h"
#include "platform/uefi/nt_functions.h"
#include "platform/windows/layer.h"
#include "support/firmware_folder.h"
#include "support/volume.h"

namespace {

using testing::HasSubstr;
using namespace Uefi;

const Common::Guid esp{0x11223344, 0x5566, 0x7788, {1, 2, 3, 4, 5, 6, 7, 8}}, otherEsp{9};
const std::string onEsp = makeGptNode(esp, 1, 2048, 4096), loader = makeFileNode(u"\\EFI\\a.efi");

Common::Error parse(const std::string& bytes, LoadOptions& options) {
  Common::ByteView view(bytes.data(), bytes.size());
  return options.parse(view);
}

// A failed parse marks the test as failed but doesn't end it, so this is for nodes that must
// parse. Damaged bytes go through parse, which hands back the error.
LoadOptions optionsOf(const std::string& nodes, std::u16string_view description = u"Name") {
  LoadOptions options;
  EXPECT_TRUE(parse(makeBootEntry(description, nodes), options).ok());
  return options;
}

std::string bytesOf(const LoadOptions& options) {
  std::vector<std::byte> bytes;
  options.serialize(bytes);
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

// Takes whatever can be walked as BootEntryPtr: the enumerator, a boot order or the variants of
// one entry.
std::vector<int> numbersOf(const auto& entries) {
  std::vector<int> numbers;
  for (const BootEntryPtr& entry : entries) numbers.push_back(entry->number());
  return numbers;
}

TEST(LoadOptionBytes, ComeBackAsTheyWere) {
  const std::string pci = makeNode(1, 1, "ab");
  // The cases include a path of no nodes, nodes that go on behind an end of instance (0x7F, 1) and
  // even behind an end of path (0x7F, 0xFF), and a file name with filler after its end. None of it
  // may be dropped or tidied when the options are written again.
  for (const std::string& nodes : {onEsp + loader, pci + onEsp + makeFileNode(std::u16string(300, u'x')), std::string(),
                                   pci + makeNode(0x7F, 1) + pci, onEsp + loader + makeNode(0x7F, 0xFF) + pci,
                                   makeNode(4, 4, bytesOfText(u"a") + "filler")}) {
    EXPECT_EQ(bytesOf(optionsOf(nodes)), makeBootEntry(u"Name", nodes));
  }
}

TEST(LoadOptionBytes, AreRefusedWhenDamaged) {
  const std::string whole = makeBootEntry(u"Name", onEsp + loader);
  // A node starts with type, subtype and a length of two bytes, low byte first, that counts these
  // four bytes too. Lengths 0 and 3 are therefore impossible, and \11 is octal for 9, more than
  // the path holds. The zeros inside need the explicit size of 4.
  std::vector<std::string> cases = {makeBootEntry(u"Name", std::string("\1\1\0\0", 4)),  // a node of no length
                                    makeBootEntry(u"Name", std::string("\1\1\3\0", 4)),
                                    makeBootEntry(u"Name", std::string("\1\1\11\0", 4)),  // longer than the path
                                    makeBootEntry(u"Name", makeNode(4, 1, "short")),
                                    makeBootEntry(u"Name", makeNode(4, 4, "no end"))};
  // Adds each beginning of a good entry, from no bytes to all but the last. A field that is read
  // without checking how much is left would show here.
  for (std::size_t size = 0; size < whole.size(); ++size) cases.push_back(whole.substr(0, size));
  for (const std::string& bytes : cases) {
    LoadOptions options;
    EXPECT_EQ(parse(bytes, options).code(), ErrorCode::nodeMissing) << testing::PrintToString(bytes);
  }
}

TEST(LoadOptionNodes, KeepThePartitionBeforeItsFile) {
  const std::string moved = makeMbrNode(0xAABBCCDD, 2, 63, 100);
  for (const std::string& nodes : {onEsp + loader, loader}) {
    LoadOptions options = optionsOf(nodes);
    // A partition node that is there is replaced, and where there is none the new one goes in
    // front of the file. Both inputs thus end as the MBR node followed by the loader.
    ASSERT_TRUE(options.copyHardDrivePathFrom(optionsOf(moved)).ok());
    EXPECT_EQ(bytesOf(options), makeBootEntry(u"Name", moved + loader));
  }
}

TEST(LoadOptionNodes, AreCheckedBeforeAWrite) {
  std::string unsignedNode = onEsp;
  // The last byte of a hard drive node is the type of its signature, and 0 means that it has none.
  unsignedNode.back() = 0;
  EXPECT_TRUE(optionsOf(onEsp + loader).validate().ok());
  // A path needs neither a partition nor a file: a network node alone is valid too.
  EXPECT_TRUE(optionsOf(makeNode(3, 11, "network")).validate().ok());
  LoadOptions tooLong = optionsOf(onEsp);
  // The setter takes any length. 40000 characters are 80000 bytes, more than the two bytes of a
  // node's length can state, and it is validate that notices.
  tooLong.setFilePath(std::u16string(40000, u'x'));
  for (const LoadOptions& options : {optionsOf(onEsp + loader, u""), optionsOf(onEsp + makeFileNode(u"")), tooLong,
                                     optionsOf(makeGptNode({}, 1, 1, 1) + loader), optionsOf(unsignedNode + loader)}) {
    EXPECT_EQ(options.validate().code(), ErrorCode::invalidLoadOptions);
  }
}

TEST(LoadOptionNodes, TellTheSameLoader) {
  const std::string onMbr = makeMbrNode(7, 1, 63, 100);
  const struct {
    std::string existing, wanted;
    bool isEqual, matches;
  } cases[] = {
      {onEsp + loader, makeGptNode(esp, 5, 1, 1) + loader, true, true},
      {onEsp + loader, makeGptNode(otherEsp, 1, 2048, 4096) + loader, false, false},
      {onEsp + loader, onEsp + makeFileNode(u"\\EFI\\A.efi"), false, false},
      {onEsp + loader, onEsp, true, false},
      {onEsp + loader, loader, true, false},
      {onEsp + loader, "", false, false},
      {onMbr + loader, makeMbrNode(7, 1, 1, 1) + loader, true, true},
      {onMbr + loader, makeMbrNode(7, 2, 63, 100) + loader, false, false},
      {onMbr + loader, makeMbrNode(8, 1, 63, 100) + loader, false, false},
  };
  // Equal skips a partition or file that the wanted options leave out, as long as one of them is
  // given; matches wants both. Start and size don't count. The partition number counts only beside
  // an MBR signature: with the same GUID, partition 5 equals partition 1, but MBR 7 with partition
  // 2 isn't MBR 7 with partition 1. File names are compared with their case.
  for (const auto& c : cases) {
    EXPECT_EQ(loadOptionsEqual(optionsOf(c.existing), optionsOf(c.wanted)), c.isEqual) << &c - cases;
    EXPECT_EQ(loadOptionsMatch(optionsOf(c.existing), optionsOf(c.wanted)), c.matches) << &c - cases;
  }
}

TEST(BootEntries, AreAddedAndDeletedWithoutTouchingOthers) {
  SKIP_WITHOUT("efibootmgr");
  const FirmwareFolder firmware;
  firmware.put("Boot0000", makeBootEntry(u"Other", makeGptNode(otherEsp, 1, 1, 1) + loader, "its mark"));
  firmware.put("Boot0001", makeBootEntry(u"", makeNode(1, 1, "ab")));  // in no order, and we wouldn't write it
  firmware.setOrder({2, 0});                                           // 2 has no variable
  // Taken before anything of ours is added, and compared at the end, so every step in between has
  // to clean up after itself.
  const auto before = firmware.variables();

  std::shared_ptr<BootOrder> order;
  BootEntryPtr entry, found;
  LoadOptions options;
  options.setDescription(u"Ours");
  options.setFilePath(u"\\EFI\\a.efi");
  options.setGptSignature(esp);
  options.setPartitionNumber(3);
  options.setPartitionStart(0x800);
  options.setPartitionSize(0x123456789);
  // 0 and 1 have variables and 2 is still named in the order, so the new entry gets 3.
  ASSERT_TRUE(BootOrder::create(order).ok() && order->createEntry(entry).ok());
  ASSERT_TRUE(entry->setLoadOptions(options).ok() && entry->save().ok());
  // Inserting an entry that is already in the order moves it: 2,0 becomes 2,0,3 and then 2,3,0,
  // not a list with 3 in it twice.
  ASSERT_TRUE(order->insert(order->end(), entry).ok() && order->insert(std::next(order->begin()), entry).ok());
  EXPECT_THAT(firmware.listing(), HasSubstr("BootOrder: 0002,0003,0000\n"));
  EXPECT_THAT(firmware.listing(), HasSubstr("Boot0003* Ours\tHD(3,GPT,11223344-5566-7788-0102-030405060708,0x800,"
                                            "0x123456789)/File(\\EFI\\a.efi)\n"));

  // The number is free when the object is made but taken by the time it is saved. The save must
  // then fail and leave the other's variable as it is.
  BootEntry late(4);
  ASSERT_TRUE(late.setLoadOptions(options).ok());
  firmware.put("Boot0004", makeBootEntry(u"Somebody else's", loader));
  EXPECT_EQ(late.save().code(), ErrorCode::noNumber);
  EXPECT_THAT(firmware.listing(), HasSubstr("Boot0004* Somebody else's"));
  // Boot0004 isn't in the snapshot, so it has to go before the final comparison.
  ASSERT_TRUE(BootEntry(4).remove().ok());

  EXPECT_TRUE(findBootEntry(options, found).ok() && found->number() == 3);
  // A part of the data is enough: "mark" finds the entry that holds "its mark". The size of 4
  // leaves out the terminating zero of the literal.
  EXPECT_TRUE(findBootEntryByOptionalData(std::as_bytes(std::span("mark", 4)), found).ok() && found->number() == 0);
  EXPECT_TRUE(deleteBootEntry(*entry).ok());
  // Boot0000 has the same loader, but on a partition with another GUID, so it isn't taken for
  // ours.
  EXPECT_EQ(findBootEntry(options, found).code(), ErrorCode::notFound);
  // Saving all again must change no byte, neither of the entry without a description, which
  // validate would refuse, nor of the order that names the absent 2.
  EXPECT_TRUE(resaveBootEntries().ok());
  EXPECT_EQ(firmware.variables(), before);
}

TEST(BootEntries, KeepTheirNamesAttributesAndData) {
  const FirmwareFolder firmware;
  firmware.put("Boot000a", makeBootEntry(u"A long name", onEsp + loader, "data"), 3);
  firmware.put("Boot000B", makeBootEntry(u"Upper", loader));
  firmware.put("Boot000b", makeBootEntry(u"Lower", loader));
  firmware.put("Boot0002", "damaged");
  firmware.put("BootNext", "no");
  std::shared_ptr<BootEntriesEnumerator> entries;
  ASSERT_TRUE(BootEntriesEnumerator::create(entries).ok() && entries->refresh().ok());
  // Boot000B and Boot000b are one number and listed once. The damaged entry is listed as well,
  // since its name alone decides, while BootNext has no number in its name.
  EXPECT_THAT(numbersOf(*entries), testing::ElementsAre(2, 10, 11));
  // Variants are there only for a number that is spelled in more than one way: 11 has one, 10 has
  // none.
  EXPECT_THAT(numbersOf(BootEntry(11).variants()), testing::ElementsAre(11));
  EXPECT_THAT(BootEntry(10).variants(), testing::IsEmpty());

  BootEntry entry(10), copy(5), damaged(2);
  std::shared_ptr<LoadOptions> options;
  // The pointer leads to the entry's own options. Changing the description through it is enough
  // for the next save to write it.
  ASSERT_TRUE(entry.getLoadOptions(options).ok());
  options->setDescription(u"Short");
  EXPECT_TRUE(entry.save().ok() && entry.copyTo(copy).ok() && copy.save().ok());
  const std::string saved = makeBootEntry(u"Short", onEsp + loader, "data");
  // A variable's file starts with four bytes of attributes. The entry keeps the 3 it had, and the
  // copy, a new variable, gets the usual 7.
  EXPECT_EQ(firmware.variables().at("Boot000a"), bytesOfValue(3) + saved);
  EXPECT_EQ(firmware.variables().at("Boot0005"), bytesOfValue(7) + saved);
  // An entry whose stored bytes can't be parsed is neither overwritten by a copy nor saved.
  EXPECT_EQ(entry.copyTo(damaged).code(), ErrorCode::copyFailed);
  EXPECT_EQ(damaged.save().code(), ErrorCode::nodeMissing);
  EXPECT_EQ(BootEntry(7).save().code(), ErrorCode::invalidLoadOptions);
  EXPECT_EQ(BootEntry(7).remove().code(), ErrorCode::notFound);
}

TEST(BootOrders, ComeAndGoWithTheirEntries) {
  const FirmwareFolder firmware;
  std::shared_ptr<BootOrder> order;
  ASSERT_TRUE(BootOrder::create(order).ok());
  EXPECT_TRUE(order->insert(order->begin(), std::make_shared<BootEntry>(3)).ok());
  // Four bytes of attributes, then each number in two bytes, low byte first: 3 becomes \3\0.
  EXPECT_EQ(firmware.variables().at("BootOrder"), std::string("\7\0\0\0\3\0", 6));

  // The odd byte at the end is half a number and is ignored. The double 3 is kept when read.
  firmware.put("BootOrder", std::string("\3\0\1\0\3\0x", 7));
  ASSERT_TRUE(BootOrder::create(order).ok());
  EXPECT_THAT(numbersOf(*order), testing::ElementsAre(3, 1, 3));
  order->erase(std::next(order->begin()));
  // Erasing the 1 leaves 3,3. Removing entry 3 takes out both, and an order that is left empty is
  // deleted instead of being written with no numbers.
  EXPECT_TRUE(order->remove(BootEntry(3)).ok());
  EXPECT_THAT(firmware.variables(), testing::IsEmpty());
}

TEST(Firmware, IsAbsentWhileOnlyDisksAreGiven) {
  // The 0 at the end leaves a value alone that the environment already has.
  setenv("SALVADEX_DISKS", "", 0);
  const auto variable = Variable::create(globalVariables, u"BootOrder", usualAttributes);
  EXPECT_FALSE(isFirmwareBootOrderReadable());
  // No data was ever set, and that is reported before the missing firmware is.
  EXPECT_EQ(variable->write().code(), ErrorCode::valueNotHeld);
  EXPECT_EQ(variable->read().code(), ErrorCode::noVariables);
  EXPECT_EQ(variable->remove().code(), ErrorCode::noVariables);
  EXPECT_THAT(Windows::LayerNT::instance().GetSystemFirmwareTable(), testing::IsEmpty());
}

TEST(Firmware, SaysWhyItRefusesAWrite) {
  const FirmwareFolder firmware;
  const std::pair<const char*, std::uint32_t> cases[] = {{"/dev/full", ErrorCode::noRoom},

                                                         {"/", ErrorCode::callFailed}};
  for (const auto& [target, code] : cases) {
    // create_symlink fails on a name that exists, so the link of the round before goes first.
    // Writing through a link to /dev/full finds no room, and "/" is a folder, which can't be
    // opened for writing.
    std::filesystem::remove(firmware.pathOf("Boot0000"));
    std::filesystem::create_symlink(target, firmware.pathOf("Boot0000"));
    const auto variable = Variable::create(globalVariables, u"Boot0000", usualAttributes);
    EXPECT_EQ(variable->setData(std::as_bytes(std::span("x"))).code(), code) << target;
  }
}

TEST(Firmware, GivesItsTableBehindVersionAndLength) {
  const TemporaryFolder tables;
  tables.put("DMI", "table");
  // The letters c and l fill the places of checksum and length. The longer anchor _SM3_ moves the
  // version 3.2 from offset 6 to offset 7.
  for (const char* entryPoint : {"_SM_cl\3\2", "_SM3_cl\3\2"}) {
    tables.put("smbios_entry_point", entryPoint);
    const std::vector<std::byte> bytes = HostFirmware("", tables.path()).readSmbios();
    // The header is eight bytes: a zero, the version 3 and 2, another zero, and the table's length
    // 5 in four bytes, low byte first. With the table that makes 13.
    EXPECT_EQ(std::string(reinterpret_cast<const char*>(bytes.data()), bytes.size()),
              std::string("\0\3\2\0\5\0\0\0table", 13));
  }
}

TEST(FirmwareCalls, AreFoundByNameInTheModuleThatIsLoaded) {
  SetVariable* set = nullptr;
  EXPECT_TRUE(lookupNtFunction(u"ntdll.dll", "NtSetSystemEnvironmentValueEx", set).ok());
  EXPECT_NE(set, nullptr);
  EXPECT_EQ(lookupNtFunction(u"ntdll.dll", "NtSetNothing", set).code(), ErrorCode::functionMissing);
  EXPECT_EQ(lookupNtFunction(u"other.dll", "NtSetSystemEnvironmentValueEx", set).code(), ErrorCode::functionMissing);

  // The call would otherwise be given a length that has wrapped around.
  const std::u16string name(40000, u'x');
  UnicodeString counted;
  ASSERT_TRUE(initUnicodeString(counted, name).ok());
  // The lengths are bytes in 16 bits, and 80000 would wrap to 14464. The name is cut to 32766
  // characters, which are 65532 bytes, and with the terminator 65534.
  EXPECT_EQ(counted.view(), name.substr(0, 32766));
  EXPECT_EQ(counted.maximumLength, 65534);
}

}  // namespace
