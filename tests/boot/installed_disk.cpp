/*
 * Makes disk images with a partition table, file systems and the boot files of a Windows by
 * running command-line tools, and runs the recovery engine on such images. A constructor writes
 * the table and keeps a view of it in first_; the other methods look partitions up there, so their
 * places stay known after the table was deleted or wiped. File systems are made in a Volume of
 * their own and then copied to the partition's first sector. recover() goes from the search
 * through the queue and a survey to the commit; it selects disks in the engine, and later queries
 * refer to that selection.
 */
#include "boot/installed_disk.h"

#include <chrono>
#include <cstring>

#include "boot/windows_files.h"
#include "engine/api_support.h"
#include "engine/model/stddisk.h"
#include "resizer/boot_programs/boot_programs.h"
#include "support/machine.h"
#include "support/temporary_folder.h"
#include "support/volume.h"

namespace {

using std::to_string;

// With sectors of 512 bytes: the protective MBR, the header, and 128 entries of 128 bytes, which
// is 1 + 1 + 32.
constexpr std::uint64_t gptSectors = 34;

// The folder "tree" is made even for an empty list, because fillNtfs captures it in any case.
void putTree(const TemporaryFolder& folder, const Files& files) {
  std::filesystem::create_directory(folder / "tree");
  for (const auto& [path, contents] : files) folder.put("tree/" + path, contents);
}

// Changes sector 0 of the finished volume, so it has to run after mkfs and before the volume is
// put on the disk. An empty name leaves the sector as the tool made it.
void nameLoader(Volume& volume, const std::string& loader) {
  constexpr std::size_t amongMessages = 400;
  if (loader.empty()) return;
  std::vector<std::byte> sector = volume.sector(0);
  // The field has 11 bytes: "BOOTMGR" gets four blanks, and a longer name would be cut. It ends at
  // 400 + 11 = 411, well inside the sector.
  const std::string padded = (loader + "           ").substr(0, 11);
  std::memcpy(sector.data() + amongMessages, padded.data(), padded.size());
  volume.setSector(0, sector);
}

}  // namespace

// A mebibyte is 2048 sectors of 512 bytes, so the usual 48 make 98304 sectors.
InstalledDisk::InstalledDisk(const std::string& table, std::uint64_t mebibytes) : DiskImage(mebibytes * 2048) {
  sfdisk(table);
  // Has to follow sfdisk: this view is the memory of the first table that was(), digest() and
  // recover() rely on.
  first_ = views_.add()->add(*this);
  if (first_->scheme != kel::Scheme::mbr) return;
  // The sector is read back first because it holds the table that sfdisk has just written. The
  // copy covers only the program's own length, which therefore has to end before the disk
  // signature at byte 440.
  std::vector<std::byte> first = sector(0);
  std::ranges::copy(std::as_bytes(resizer::mbrBootProgram), first.begin());
  setSector(0, first);
}

// The number must be one of the first table, as the result of the search isn't checked here.
const MadePartition& InstalledDisk::was(unsigned number) const {
  return static_cast<const MadePartition&>(*first_->findPartitionByNumber(0, number));
}

// Reads the table anew at each call and searches by the old first sector, not by the number, since
// a partition can come back under another number.
const MadePartition& InstalledDisk::is(unsigned number) {
  const kel::PartitionPtr partition = views_.add()->add(*this)->findPartitionAt(was(number).start);
  if (!partition) throw std::runtime_error("partition " + to_string(number) + " isn't back");
  return static_cast<const MadePartition&>(*partition);
}

void InstalledDisk::fillFat(unsigned number, const Files& files, const std::string& loader) {
  // The hidden sectors (-h) are the partition's start, which boot code needs to find its volume on
  // the disk.
  Volume volume("mkfs.fat -a -h " + to_string(was(number).start), was(number).count * 512, 512);
  const TemporaryFolder folder;
  putTree(folder, files);
  // Without files the shell's pattern would match nothing, and mcopy would get it literally and
  // fail.
  if (!files.empty()) volume.run("mcopy -s -i {} " + (folder / "tree/*") + " ::");
  nameLoader(volume, loader);
  put(volume, was(number).start);
}

void InstalledDisk::fillNtfs(unsigned number, const Files& files, const std::string& loader) {
  Volume volume("mkntfs -q -F -Q -H 255 -S 63 -p " + to_string(was(number).start), was(number).count * 512, 512);
  const TemporaryFolder folder;
  putTree(folder, files);
  const std::string image = folder / "tree.wim";
  // The tree goes through a WIM archive because wimapply can write into an NTFS volume that isn't
  // mounted. The empty configuration keeps wimcapture from leaving out the files that it excludes
  // by default. The blank in "tree " separates the two arguments.
  volume.run("wimcapture --compress=none --config=/dev/null " + (folder / "tree ") + image + " && wimapply " + image);
  nameLoader(volume, loader);
  put(volume, was(number).start);
}

// Only builds the command; read() and digest() run it. The flags make skip and count bytes despite
// the large block: a start of 2048 gives skip=1048576.
std::string InstalledDisk::extract(const MadePartition& partition) const {
  return "dd status=none bs=1M iflag=skip_bytes,count_bytes if=" + path() +
         " skip=" + to_string(partition.start * 512) + " count=" + to_string(partition.count * 512);
}

std::string InstalledDisk::read(const MadePartition& partition, const std::string& file) const {
  const TemporaryFolder folder;
  // The name in a boot sector begins at byte 3, and that of NTFS is "NTFS". Whatever has no N
  // there is read as FAT.
  const bool isNtfs = sector(partition.start)[3] == std::byte{'N'};
  runTool("cd " + folder.path() + " && " + extract(partition) + " >volume && " +
          (isNtfs ? "ntfscat volume '" : "mtype -i volume '::") + file + "' >file");
  return folder.contents("file");
}

std::string InstalledDisk::table() const {
  // Keeps the lines that begin with "label", thus the disk's identifier too, and those of the
  // partitions. The image's path is cut off, so tables of different images can be compared.
  return runTool("sfdisk --dump " + path() + " | sed -n '/^label/p; s|^" + path() + "||p'");
}

// Takes the byte ranges from the first table, so digests before a loss and after the recovery
// cover the same sectors. Each command ends with a semicolon, which the shell needs before the
// closing brace.
std::string InstalledDisk::digest(unsigned number) const {
  std::string commands;
  for (const auto& partition : first_->partitions) {
    if (number == 0 || number == partition->number) commands += extract(*partition) + "; ";
  }
  return runTool("{ " + commands + "} | cksum");
}

void InstalledDisk::deletePartitions(const std::string& numbers) {
  runTool("sfdisk -q --delete " + path() + " " + numbers);
}

void InstalledDisk::wipeTables() {
  const std::vector<std::byte> zeros(sectorSize());
  // Runs inwards from both ends: sectors 0 to 33, and the last one down to lastSector() - 33.
  for (std::uint64_t i = 0; i < gptSectors; ++i) {
    setSector(i, zeros);
    setSector(lastSector() - i, zeros);
  }
}

std::vector<std::string> RecoveryOutcome::lines(const std::vector<Line>& lines) {
  std::vector<std::string> texts;
  for (const Line& line : lines) texts.push_back(Common::toUtf8(line.system + u": " + line.text));
  return texts;
}

RecoveryOutcome recover(const std::vector<InstalledDisk*>& disks, const RecoveryOptions& options) {
  std::string paths;
  for (const InstalledDisk* disk : disks) paths += (paths.empty() ? "" : ":") + disk->path();
  const Recovery engine(options.device.empty() ? paths : options.device, options.faults);
  for (const Find& find : Recovery::search()) {
    lu_api_set(EngineCommand::selectDisk, find.disk);
    // The query answers for the disk selected just before. System numbers count from 1, and at()
    // throws if there is no such disk.
    const InstalledDisk& disk = *disks.at(lu_api_get(EngineQuery::systemNumber) - 1);
    // The search may also find starts that were no partition of the first table; these aren't
    // queued.
    if (!disk.first_->findPartitionAt(find.start) || options.leftOut.contains(find.start)) continue;
    if (options.areInDoubt) {
      // Marks the find as doubted before it is queued, by an entry of one sector at its start.
      reinterpret_cast<stddisk*>(lu_api_get(EngineQuery::diskObject))
          ->lostVolumes.push_back({find.start, 1, LostVolume::doubted});
    }
    if (Recovery::queue(find).failed()) throw std::runtime_error("no room at " + to_string(find.start));
  }
  RecoveryOutcome outcome;
  const kel::Survey forSummary = kel::surveyQueuedPartitions();
  outcome.systems = forSummary.systems;
  outcome.stoppedByGpt = forSummary.stoppedByGpt;
  outcome.diskWithEmptyGpt = forSummary.diskWithEmptyGpt;
  if (options.onlySurvey) return outcome;

  const auto begin = std::chrono::steady_clock::now();
  // The survey is repeated inside the measured time, so bootSeconds doesn't depend on the one for
  // the summary.
  const kel::Survey survey = kel::surveyQueuedPartitions();
  lu_api_set(EngineCommand::prepareCommit, 1);
  // Assigns only the base part, so the names taken from the first survey stay in the outcome.
  static_cast<kel::BootReport&>(outcome) = lu_api_bootRestore(survey, options.leftOutVolumes);
  outcome.error = lastError();
  outcome.bootSeconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count();
  return outcome;
}

Files windowsFiles(const kel::partition_info& own, const std::map<Common::WString, std::string>& otherDrives) {
  std::map<Common::WString, std::string> drives = otherDrives;
  // Set last, so C: is the given partition even if otherDrives has a C: too.
  drives[u"\\DosDevices\\C:"] = mountedDeviceOf(own);
  return {{"Windows/System32/ntoskrnl.exe", makeKernel(10, 0)},
          {"Windows/System32/config/SYSTEM", makeSystemHive(drives)}};
}

Files efiBootFiles(const std::string& store) {
  return {{"EFI/Microsoft/Boot/bootmgfw.efi", makeKernel(10, 0)},
          {"EFI/Boot/bootx64.efi", makeKernel(10, 0)},
          {"EFI/Microsoft/Boot/BCD", store}};
}

Files biosBootFiles(const std::string& store) { return {{"bootmgr", biosLoader}, {"Boot/BCD", store}}; }

// The lines of the script have to stay in the order of esp, windows, recovery and data, since
// sfdisk numbers them as they come. The table must exist before the files are made, because the
// store and the hive name partitions by what was() returns.
UefiWindowsDisk::UefiWindowsDisk()
    : InstalledDisk(
          "label: gpt\n,4M,U\n,8M,EBD0A0A2-B9E5-4433-87C0-68B6B72699C7\n"
          "size=4M,type=DE94BBA4-06D1-4D40-A16A-BFD50179D6AC,attrs=\"RequiredPartition 63\"\n"
          ",4M,EBD0A0A2-B9E5-4433-87C0-68B6B72699C7\n") {
  const std::string image = wrapBcdDevice(bcdDeviceOf(was(recovery)), u"\\Recovery\\WindowsRE\\Winre.wim");
  fillFat(esp, efiBootFiles(makeStore(bcdDeviceOf(was(esp)),
                                      {{u"Windows 10", bcdDeviceOf(was(windows))}, {u"Recovery", image}})));
  fillNtfs(windows, windowsFiles(was(windows)));
  fillNtfs(recovery, {{"Recovery/WindowsRE/Winre.wim", "MSWIM"}});
  // The same path as a loader of the EFI system partition, but with other contents.
  fillFat(data, {{"EFI/Boot/bootx64.efi", "of a stick that was copied here"}});
}

BiosWindowsDisk::BiosWindowsDisk() : InstalledDisk("label: dos\n,4M,7,*\n,8M,7\n,4M,7\n") {
  const StoreEntry entry = {u"Windows 7", bcdDeviceOf(was(windows)), u"\\Windows\\system32\\winload.exe"};
  fillNtfs(boot, biosBootFiles(makeStore(bcdDeviceOf(was(boot)), {entry})), "BOOTMGR");
  fillNtfs(windows, windowsFiles(was(windows), {{u"\\DosDevices\\D:", mountedDeviceOf(was(data))}}), "BOOTMGR");
  fillNtfs(data, {{"letter.txt", "Dear"}}, "BOOTMGR");
}

StartingWindowsDisk::StartingWindowsDisk(bool isUefi)
    : InstalledDisk(isUefi ? "label: gpt\n,4M,U\n,8M,EBD0A0A2-B9E5-4433-87C0-68B6B72699C7"
                           : "label: dos\n,4M,7,*\n,8M,7") {
  const TemporaryFolder folder;
  makeBootmgrStandIn(folder / "bootmgr", 64 << 10);
  const std::string bootmgr = folder.contents("bootmgr"), bootmgfw = makeEfiStandIn();
  // Partition 2 gets the same boot managers under Windows/Boot that partition 1 starts with.
  Files windows = windowsFiles(was(2));
  windows["Windows/Boot/PCAT/bootmgr"] = bootmgr;
  windows["Windows/Boot/PCAT/en-US/bootmgr.exe.mui"] = "texts";
  windows["Windows/Boot/EFI/bootmgfw.efi"] = bootmgfw;
  fillNtfs(2, windows);
  const StoreEntry entry = {u"Mine", bcdDeviceOf(was(2)),
                            isUefi ? u"\\Windows\\system32\\winload.efi" : u"\\Windows\\system32\\winload.exe"};
  const std::string store = makeStore(bcdDeviceOf(was(1)), {entry});
  if (isUefi) {
    fillFat(1, {{"EFI/Microsoft/Boot/bootmgfw.efi", bootmgfw}, {"EFI/Microsoft/Boot/BCD", store}});
    return;
  }
  fillNtfs(1, {{"bootmgr", bootmgr}, {"Boot/BCD", store}});
  // Eight sectors of 512 bytes. They are read before the boot image is put in, because the first
  // one also holds the description of the volume that mkntfs wrote.
  std::vector<std::byte> area(4096);
  if (io(IoOp::Read, was(1).start, area.data(), 8).failed()) throw std::runtime_error("can't read the boot code");
  resizer::putBootImage(resizer::ntfsBootImage, area);
  if (io(IoOp::Write, was(1).start, area.data(), 8).failed()) throw std::runtime_error("can't write the boot code");
}

// The shell gets key and name in single quotes, so backslashes arrive unchanged, but neither may
// contain such a quote.
std::string hiveValue(const std::string& hive, const std::string& key, const std::string& name) {
  const TemporaryFolder folder;
  folder.put("hive", hive);
  runTool("cd " + folder.path() + " && hivexget hive '" + key + "' '" + name + "' >value");
  return folder.contents("value");
}
