#include "boot/detection/windows_detectors.h"

#include <cinttypes>

#include "boot/boot_errors.h"
#include "boot/detection/boot_sector_probe.h"
#include "boot/files/executable_version.h"
#include "boot/files/files.h"
#include "boot/files/texts.h"
#include "boot/menus/bcd_store.h"
#include "boot/menus/boot_ini.h"
#include "boot/views/trace.h"
#include "boot/wim/wimboot_resolver.h"

namespace kel {
namespace {

using Common::Error;
using Common::WString;

constexpr std::size_t driveLength = 3;  // "C:\"

std::shared_ptr<rio_dir> openRoot(partition_info& partition) {
  auto root = partition.openRootDirectory();
  if (!root) trace("Root folder not mounted!");
  return root;
}

/// The first of the files that isn't empty, or null.
const char16_t* findFile(i_dir& root, std::initializer_list<const char16_t*> names) {
  const auto found = std::ranges::find_if(names, [&](const char16_t* name) { return getFileSize(root, name) != 0; });
  return found == names.end() ? nullptr : *found;
}

PartitionPtr findByLetter(const DetectionRun& run, char16_t letter, std::uint32_t letterSet) {
  PartitionPtr partition;
  std::ignore =
      run.computer->findPartitionByLetterInSet(run.diskFilter, static_cast<std::uint8_t>(letter), letterSet, partition);
  return partition;
}

OsType win9xTypeOf(std::string_view loader) {
  if (bufferContainsString(loader, "MSCM")) return OsType::winme;
  if (bufferContainsString(loader, "Windows 98")) return OsType::win98;
  return bufferContainsString(loader, "FAT32") ? OsType::win95osr2 : OsType::win95;
}

/// A boot sector that ntldr kept when it took the partition over may be that of a Windows 9x.
void readBootSectorEntry(DetectionRun& run, const PartitionPtr& menuPartition, const nt_boot_entry& entry,
                         std::uint32_t numbering) {
  constexpr std::size_t sectorSize = 512;
  const WString path = entry.bootSectorFile();
  const PartitionPtr partition = findByLetter(run, path.front(), numbering == 1 ? LetterSet::nt3 : LetterSet::nt4);
  const auto root = partition ? partition->openRootDirectory() : nullptr;
  const std::string sectors = root ? readWholeFile(*root, path.substr(driveLength).c_str()) : std::string();
  if (sectors.empty() || sectors.size() % sectorSize != 0) return;
  if (classifyBootCode(*partition, sectors) == BootSectorKind::msDos) detectWin9x(run, menuPartition);
}

void readWindowsEntry(DetectionRun& run, const DiskPtr& disk, const PartitionPtr& menuPartition,
                      const nt_boot_entry& entry, std::uint32_t numbering) {
  BootEntryDevice device = makeBootEntryDevice(run.knownSystemRoots);
  readBootEntryDevice(device, entry, numbering, OsDevice);
  const PartitionPtr partition = resolveSystemPartition(device, disk, menuPartition);
  if (!partition) return trace("System partition not defined!");
  if (device.systemRoot.empty()) return trace("System root not defined!");
  const auto root = openWindowsRootDirectory(partition);
  if (!root) return trace("System root folder not mounted!");
  const auto version = probeNtKernel(*root, device.systemRoot);
  const OsType type = version ? ntOsTypeFromVersion(version->major, version->minor) : OsType::none;
  if (type == OsType::none) return;

  const auto system = std::make_shared<os_info_impl>(type);
  if (const WString name = entry.description(); !name.empty()) system->setName(name);
  system->setBootPartition(menuPartition);
  system->setSystemPartition(partition);
  system->setSystemRoot(device.systemRoot);
  run.knownSystemRoots.push_back({partition, device.systemRoot});
  addOs(run, system);
}

void readStore(DetectionRun& run, const DiskPtr& disk, const PartitionPtr& partition, i_dir& directory,
               BcdStoreKind kind) {
  Error reason;
  if (const MenuPtr store = openBcdParser(directory, kind, true, &reason)) {
    readBootMenu(run, disk, partition, *store, directory);
  }
  if (reason.failed()) run.unreadableMenus.push_back({partition, reason});
}

void traceLines(std::string_view text) {
  const TraceScope scope("boot.ini file content");
  for (const std::string_view line : splitLines(text)) trace("%s", std::string(line).c_str());
}

}  // namespace

void detectWin9x(DetectionRun& run, const PartitionPtr& partition) {
  constexpr std::uint64_t smallestLoader = 100'000;  // that of plain MS-DOS is smaller
  const TraceScope scope("DetectWin9x");
  const auto root = openRoot(*partition);
  if (!root) return;
  const char16_t* loader = findFile(*root, {u"winboot.sys", u"io.sys"});
  if (!loader) return trace("io.sys is absent or empty");
  const std::uint64_t size = getFileSize(*root, loader);
  trace("io.sys size is %" PRIu64, size);
  if (size < smallestLoader) return;

  const char16_t* settings = findFile(*root, {u"winboot.ini", u"msdos.w40", u"msdos.sys"});
  if (!settings) return trace("msdos.sys is absent");
  const std::string folder = getIniValue(*root, settings, "Paths", "WinDir");
  if (folder.empty()) return trace("windir is absent");
  trace("windir is %s", folder.c_str());

  const OsType type = win9xTypeOf(readWholeFile(*root, loader));
  const PartitionPtr systemPartition = findByLetter(run, toWString(folder).front(), letterSetForOsType(type));
  if (!systemPartition) return trace("System partition not defined");
  const auto system = std::make_shared<os_info_impl>(type);
  system->setBootPartition(partition);
  system->setSystemPartition(systemPartition);
  system->setSystemRoot(widenBytes(folder.substr(std::min(driveLength, folder.size()))));
  addOs(run, system);
}

void detectNtLoader(DetectionRun& run, const DiskPtr& disk, const PartitionPtr& partition, i_dir& root) {
  if (getFileSize(root, u"ntldr") == 0) return trace("ntldr is absent or empty");
  const std::string text = readWholeFile(root, u"boot.ini");
  if (text.empty()) return trace("boot.ini is absent or empty");
  traceLines(text);
  if (const MenuPtr menu = createBootIniParser(root)) readBootMenu(run, disk, partition, *menu, root);
}

void detectBootManager(DetectionRun& run, const DiskPtr& disk, const PartitionPtr& partition, i_dir& root) {
  if (canOpenFile(root, u"bootmgr")) return readStore(run, disk, partition, root, StoreBios);
  trace("Bootmgr is absent. Try to detect ntldr");
  detectNtLoader(run, disk, partition, root);
}

void detectNtOnPartition(DetectionRun& run, const DiskPtr& disk, const PartitionPtr& partition) {
  if (const auto root = openRoot(*partition)) detectNtLoader(run, disk, partition, *root);
}

void detectBootManagerOnPartition(DetectionRun& run, const DiskPtr& disk, const PartitionPtr& partition) {
  if (const auto root = openRoot(*partition)) detectBootManager(run, disk, partition, *root);
}

void detectEfiBootManager(DetectionRun& run, const DiskPtr& disk, const PartitionPtr& esp, i_dir& efiDirectory) {
  if (const auto folder = openSubdirectory(efiDirectory, u"Microsoft")) readStore(run, disk, esp, *folder, StoreEfi);
}

void readBootMenu(DetectionRun& run, const DiskPtr& disk, const PartitionPtr& partition, nt_boot_parser& menu,
                  i_dir& directory) {
  const auto entries = menu.entries();
  const std::uint32_t numbering = menu.partitionNumbering();
  if (!entries || numbering >= numberingSchemes) return;
  for (const MenuEntryPtr& entry : *entries) {
    if (entry->isLegacyLoaderChain()) {
      detectNtLoader(run, disk, partition, directory);
    } else if (entry->isWindowsLoader()) {
      readWindowsEntry(run, disk, partition, *entry, numbering);
    } else if (!entry->bootSectorFile().empty()) {
      readBootSectorEntry(run, partition, *entry, numbering);
    }
  }
}

std::shared_ptr<rio_dir> openWindowsRootDirectory(const PartitionPtr& partition) {
  std::shared_ptr<rio_dir> root = partition->openRootDirectory();
  if (!root) return nullptr;
  const bool isWimboot = canOpenFile(*root, Wim::overlayPath);
  root->takeError();
  if (!isWimboot) return root;
  return std::make_shared<WimbootResolver>(root, partition->getDisk(), std::make_shared<WimbootResolverImpl>());
}

Error openSystemRootDirectory(const os_info& system, std::unique_ptr<rio_dir>& out) {
  const PartitionPtr partition = system.getSystemPartition();
  const auto root = partition ? partition->openRootDirectory() : nullptr;
  const Common::WString path = system.getSystemRoot();
  const char16_t* name = path.c_str() + path.starts_with(u'\\');
  const auto parent = root ? root->openParentDir(name) : nullptr;
  out = parent ? openSubdirectory(*parent, name) : nullptr;
  if (root) traceFailure(writeBack(*root));
  return out ? Error() : bootError(BootError::notOpened);
}

}  // namespace kel
