// Feeds damaged files to the readers and repairs of what a Windows starts by.

#include "boot/detection/windows_detectors.h"
#include "boot/files/executable_version.h"
#include "boot/files/files.h"
#include "boot/files/windows_loader.h"
#include "boot/made_commit.h"
#include "boot/menus/boot_ini.h"
#include "boot/menus/menu_repair.h"
#include "boot/wimboot_files.h"
#include "boot/windows/registry_fixups.h"
#include "boot/windows/registry_repair.h"
#include "boot/windows_files.h"
#include "fuzz/chosen_kind.h"
#include "platform/uefi/load_options.h"
#include "platform/windows/hive/format.h"
#include "support/firmware_folder.h"
#include "support/hive_log.h"

namespace {

using namespace kel;
using Fdisk::HiveFormat::BaseBlock;

const std::string systemHive = "Windows/System32/config/SYSTEM";

/// A Windows that was put back on a disk with a new signature, so that all its files have to change.
struct Recovered : MadeCommit {
  // Runs after the members below are made. The disk has signature 2 now and had 1 before, the
  // number that soundHive() and soundBootIni() write into their files.
  Recovered() {
    disk->signature = 2;
    formerOf(*disk)->signature = 1;
    files.put("bootmgr", "");
    files.put("ntldr", "OS Loader V5.1");
    files.put("Windows/System32/ntoskrnl.exe", makeKernel(6, 1));
  }

  // The order counts, as members are initialised in the order they are declared: windows needs
  // disk, former needs windows, and files refers to the folder of windows.
  std::shared_ptr<MadeDisk> disk = now->add();
  Partition windows = disk->add(1, 2), former = wasRecovered(windows);
  MemoryDir& files = *windows->files;
};

// Damage to the base block spoils its checksum, and a reader that tests it would go no further. So
// it is computed again after the damage. Input too short for a base block comes back as it was.
std::string withChecksum(std::string file) {
  if (auto base = Common::ByteView(file.data(), file.size()).at<BaseBlock>(0)) {
    base->checksum = base->computeChecksum();
    std::memcpy(file.data(), &*base, sizeof *base);
  }
  return file;
}

// Results are dropped, since a damaged menu may refuse anything; what counts is that no step
// crashes. Each restore runs only if the change before it has succeeded.
void useMenu(Recovered& recovered, const MenuPtr& menu) {
  if (!menu) return;
  DetectionRun run{recovered.now};
  readBootMenu(run, recovered.disk, recovered.windows, *menu, recovered.files);
  const auto entries = menu->entries();
  for (const MenuEntryPtr& entry : *entries) {
    entry->identityText();
    entry->wrappedFile(ExtraDevice);
  }
  try {
    MenuEntryPtr entry = menu->defaultEntry();
    if (entry) std::ignore = menu->setDefaultEntryKeepingPrevious(*entry) && menu->restoreDefaultEntry();
    std::ignore = menu->setTimeoutKeepingPrevious(1) && menu->restoreTimeout();
    if (entry) std::ignore = menu->removeEntry(*entry);
    std::ignore = menu->createEntry(u"New", entry);
  } catch (const Common::Error&) {  // a list that holds no text
  }
}

std::string soundStore() {
  const std::string device = bcdDeviceOf(*Recovered().former);
  return makeStore(device, {{u"A", device}, {u"B", wrapBcdDevice(device, u"\\a.wim")}, {u"C", bcdDeviceOfKind(8)}});
}

void useStore(const std::string& input) {
  Recovered recovered;
  recovered.files.put("Boot/BCD", withChecksum(input));
  useMenu(recovered, openBcdParser(recovered.files, StoreBios, true));
  repairBcdStore(recovered.context, recovered.windows, StoreBios);
  useMenu(recovered, openBcdParser(recovered.files, StoreBios, false));
}

std::string soundHive() {
  return makeHive([](Fdisk::RegKey& root) {
    const Common::WString set = u"ControlSet001\\";
    // Current names the control set in use: 1 stands for ControlSet001, so it has to agree with
    // set.
    std::ignore = root.createKey(u"Select")->value(u"Current")->set({"DW", Fdisk::ULong(1)});
    // Windows keeps an MBR partition here as the disk's signature and a byte offset of 64 bits. As
    // three ints that is signature 1, then 512 with an upper half of 0. The instance path below
    // names the same place in hex: Offset200 is 512.
    setBinary(root, u"MountedDevices", u"\\DosDevices\\C:", bytesOfValue(std::array{1, 512, 0}));
    setBinary(root, u"MountedDevices", u"\\??\\Volume{11111111-2222-3333-4444-555555555555}",
              "DMIO:ID:0123456789abcdef");
    setBinary(root, set + volumeInstancesPath + u"\\1&0&Signature1Offset200Length400", u"Class", "volume");
    setBinary(root, set + volumeClassPath + u"\\0000", u"Inf", "volume.inf");
  });
}

// The repair stands outside the try block: listing the partitions may throw on a damaged hive, but
// an exception from the repair ends the run.
void useRegistry(Recovered& recovered) {
  os_info_impl system(OsType::ntxp);
  system.setSystemPartition(recovered.windows);
  system.setSystemRoot(u"Windows");
  try {
    system.getMountedPartitions();
  } catch (const Common::Error&) {  // an unreadable hive
  }
  repairSystemRegistry(recovered.context, system);
}

void useHive(const std::string& input) {
  Recovered recovered;
  recovered.files.put(systemHive, withChecksum(input));
  useRegistry(recovered);
}

/// The first log is one of entries, the second one of blocks.
constexpr std::string_view betweenLogs = "next log";

// The first log carries the step from soundHive() to the hive with one key more. The second is put
// together by hand: a header, DIRT and a bitmap with one bit for each 512 bytes behind the hive's
// own header of 4096. Its byte 1 marks the first such block, and just that block follows at 1024.
std::string soundLogs() {
  MemoryDir folder;
  folder.put("hive", soundHive());
  Fdisk::openHiveFile(folder, u"hive", false)->createKey(u"New");
  const std::string log = makeHiveLog(soundHive(), folder.contents("hive"));
  std::string old = log.substr(0, sizeof(BaseBlock)) + "DIRT\1";
  old[offsetof(BaseBlock, fileType)] = 1;
  old.resize(1024);
  return log + std::string(betweenLogs) + old + folder.contents("hive").substr(4096, 512);
}

void useLogs(const std::string& input) {
  static const std::string leftOpen = [] {
    std::string hive = soundHive();
    // A primary sequence number ahead of the secondary one marks a hive whose last write wasn't
    // finished, which is what logs are for. replace() swaps 8 bytes for 8, so that all offsets
    // stay, and the checksum comes last because it covers both changes.
    ++hive[offsetof(BaseBlock, primarySequence)];
    hive.replace(offsetof(BaseBlock, written), 8, 8, '\0');
    return withChecksum(hive);
  }();
  Recovered recovered;
  // Without the separator, find() gives npos: the first log gets the whole input and the second
  // stays empty. With it at 60, the first has bytes 0 to 59 and the second starts at 68. The
  // limits to input.size() keep substr() from throwing.
  const std::size_t middle = std::min(input.find(betweenLogs), input.size());
  recovered.files.put(systemHive, leftOpen);
  recovered.files.put(systemHive + ".LOG1", withChecksum(input.substr(0, middle)));
  recovered.files.put(systemHive + ".LOG2",
                      withChecksum(input.substr(std::min(middle + betweenLogs.size(), input.size()))));
  useRegistry(recovered);
}

std::string soundBootIni() {
  const std::string path = "signature(1)disk(0)rdisk(0)partition(1)\\Windows";
  return "[boot loader]\r\ntimeout=3\r\ndefault=" + path + "\r\n[operating systems]\r\n" + path +
         "=\"A\" /x\r\nmulti(0)disk(0)rdisk(1)partition(2)\\B=B\r\nC:\\=\"C\"";
}

void useBootIni(const std::string& input) {
  Recovered recovered;
  recovered.files.put("boot.ini", input);
  repairBootIni(recovered.context, recovered.windows);
  useMenu(recovered, createBootIniParser(recovered.files));
}

std::string soundLoadOptions() {
  return makeBootEntry(u"A", makeNode(1, 1, "ab") + makeGptNode({1}, 1, 2, 3) + makeFileNode(u"\\a.efi"), "data");
}

// Input may be refused, but what validates has to survive being written and read again. parse()
// moves rest past what it has read, so bytes left after the second parse mean that serialize()
// wrote more than parse() takes back.
void useLoadOptions(const std::string& input) {
  Uefi::LoadOptions options, again;
  Common::ByteView rest(input.data(), input.size());
  if (options.parse(rest).failed()) return;
  Uefi::loadOptionsMatch(options, options);
  options.setMbrSignature(1);
  if (options.validate().failed()) return;
  std::vector<std::byte> bytes;
  options.serialize(bytes);
  rest = Common::ByteView(bytes);
  if (again.parse(rest).failed() || rest.size() != 0) std::abort();  // we would write what we can't read
}

void useExecutable(const std::string& input) {
  MemoryDir folder;
  folder.put("ntldr", input);
  probeExecutableImage(folder, u"ntldr");
  ntldrVersionChar(folder);
  std::ignore = checkEfiLoader(folder, u"ntldr");
}

/// The pointer file's data comes first, then the overlay file, then the archive.
constexpr std::size_t pointerSize = 96;
constexpr std::string_view beforeArchive = "the archive";

std::string soundWimboot() {
  const Archive archive(makeKernel(6, 3) + std::string(9000, 'a'));
  return archive.pointer + overlayFor(*WimbootVolumes().images) + std::string(beforeArchive) + archive.bytes;
}

void useWimboot(const std::string& input) {
  // The search starts behind the pointer, so middle is at least 96 and the overlay's length can't
  // wrap around. With the separator at 400, the overlay is bytes 96 to 399 and the archive starts
  // at 411.
  const std::size_t middle = input.find(beforeArchive, pointerSize);
  if (middle == input.npos) return;
  WimbootVolumes volumes;
  const auto root = volumes.open({input.substr(pointerSize, middle - pointerSize),
                                  input.substr(middle + beforeArchive.size()), input.substr(0, pointerSize)});
  probeExecutableImage(*root, u"pointer");
  readWholeFile(*root, u"pointer");
}

// sound and use have to agree on the layout of an input, such as the separators in logs and
// wimboot.
struct Kind {
  std::string_view name;
  std::string (*sound)();
  void (*use)(const std::string& input);
};
constexpr Kind kinds[] = {{"store", soundStore, useStore},
                          {"hive", soundHive, useHive},
                          {"logs", soundLogs, useLogs},
                          {"bootini", soundBootIni, useBootIni},
                          {"loadoptions", soundLoadOptions, useLoadOptions},
                          {"executable", [] { return makeKernel(6, 1); }, useExecutable},
                          {"wimboot", soundWimboot, useWimboot}};
// Set by LLVMFuzzerInitialize, which libFuzzer calls once, before the first input.
const Kind* chosen;

}  // namespace

extern "C" int LLVMFuzzerInitialize(int* count, char*** arguments) {
  chosen = chooseKind(kinds);
  addSeed(*count, *arguments, "sound", chosen->sound());
  return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  chosen->use(std::string(data, data + size));
  return 0;
}
