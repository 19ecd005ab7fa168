// Feeds damaged files to the readers and repairs of a Linux's menus and fstab.

#include <algorithm>

#include "boot/grub_config/config.h"
#include "boot/linux_files/made_linux.h"
#include "boot/linux_files/text_file.h"
#include "boot/linux_mapping/device_names.h"
#include "boot/linux_menus/kernel_version.h"
#include "boot/linux_menus/loader_entries.h"
#include "boot/linux_menus/menu_references.h"
#include "fuzz/chosen_kind.h"

namespace {

// Takes an input as the text of one configuration file and tries it in several ways. Its bytes
// must survive loading and writing back, the editors must cope with it in memory, and for a kind
// with a path a made Linux is repaired with it, after which the number of lines must fit. The
// first two kinds also serve as sound company for those read with others, so their places in the
// table matter. The last kind has neither path nor sample and stops after the editors.
constexpr struct Kind {
  std::string_view name;
  const char *path, *sound;
  bool isReadWithOthers = false;  // with the first two
} kinds[] = {
    {"fstab", "etc/fstab",
     "/dev/sda5 / ext4 rw 0 1\nPARTUUID=00001001-06 /home ext4 rw # c\n/dev/disk/by-id/a-part7 none swap sw 0 0\n"
     "PARTLABEL=\"a\\040b\" /boot/efi vfat nofail 0 0\n/dev/mapper/a--b-c /var auto rw 0x1 2\nLABEL=x /usr xfs bind 0 "
     "0\n"},
    {"grub2", "boot/grub/grub.cfg",
     "set root=(md/0)\nmenuentry \"a'\" --id b {\n set root='hd0,msdos5'\n linux /k root=/dev/sda5 "
     "resume=/dev/sda7\n}\n"
     "menuentry 'c' {\nsearch -u --set=root 1\nlinux16 (/dev/sda,gpt5)/k root=\"UUID=1\" # }\ninitrd (lvm/a-b)/i\n}\n"},
    {"legacy", "boot/grub/menu.lst",
     "device (hd0) HD(1,800,fa0,0F7C1B0E-0000-4000-8000-000000000001)\nsplashimage=(hd0,4)/k\ngfxmenu (,4)/k\n"
     "# kopt=root=/dev/sda5 ro\n# groot=(hd0,4)\n"
     "title a\nroot (hd0,4)\nkernel /k root=/dev/sda5\n\ninitrd (hd0,4)/i\ntitle b\nkernel /x\nmodule /k "
     "root=LABEL=a\ntitle c\nrootnoverify (hd0,4)\nchainloader --force (hd0,4)+1\n"},
    {"elilo", "boot/grub/grub.conf",
     "root=/dev/sda5\nimage=k\n label=a\n append=\"resume=/dev/sda7 root=/dev/sda5\"\n\nimage = b\nroot='/dev/sda5'\n"},
    {"entry", "boot/loader/entries/a.conf",
     "title a\nlinux /k\ninitrd /i\n options 'root=/dev/sda5' ro\noptions\tresume=/dev/sda7 $kernelopts\n"
     "kernelopts=root=/dev/sda5 ro\n####"},
    {"crypttab", "etc/crypttab", "# a\nswap /dev/sda7 /dev/urandom swap\n\n b\t/dev/sda6 none luks\n"},
    {"devicemap", "boot/grub/device.map", "(hd0) /dev/sda\n", true},
    {"devicelist", "etc/Quorvex/fstab_devices.meta", "/dev/sda5: PARTUUID=\"1\" UUID=\"2\"\n", true},
    {"defaults", "etc/default/grub", "# root=/dev/sda5\nGRUB_CMDLINE_LINUX=\"ro resume=/dev/sda7\"\nA='root=/dev/sda5'",
     true},
    {"editors", nullptr, nullptr},  // any of these, without a system around it: many times faster
};
// Points into kinds, so that kinds can be told apart by address, and is null until
// LLVMFuzzerInitialize has run.
const Kind* chosen;

void checkThatEveryByteComesBack(const std::string& text) {
  Grub::ConfigPtr config;
  std::string plain, source;
  // Text that can't be loaded is no failure, but once loaded it must come back byte for byte from
  // toSource(). Of toText() only success is asked.
  if (Grub::Config::loadFromText(text, config).failed()) return;
  if (config->toText(plain).failed() || config->toSource(source).failed() || source != text) std::abort();
}

// The try spans the whole function: the first Common::Error skips all edits that are left, and
// that is a fine outcome.
void useEditors(std::string text) try {
  using namespace RestoreAnywhere;
  // Each editor gets a TextFile of its own, so the edits of one don't show in the others.
  const auto fstab = FstabConfig::create(TextFile::of(text));
  const auto menu = LinuxBoot::create(TextFile::of(text));
  const Location place{0, 9, 0, Location::bios};
  menu->setSplashImageLocation(menu->gfxmenuLocation());
  std::vector<std::unique_ptr<EditedFile>> files;
  files.push_back(TextFile::of(text));
  const auto separate = openLoaderEntries(std::move(files), TextFile::of(text));
  std::vector<BootEntryPtr> entries = kel::all(menu->bootEntries());
  for (const auto& more : {menu->otherEntries(), kel::all(separate->bootEntries())})
    entries.insert(entries.end(), more.begin(), more.end());
  for (const BootEntryPtr& entry : entries) {
    // The result isn't needed; joining the three only makes stranger names for the parser.
    parsePartitionName(entry->rootParameter() + entry->rootSearch() + entry->kernelPath());
    entry->setRootLocation(place);
    entry->setRootParameter("/dev/sda10");
    entry->setResumeParameter("/dev/sda11");
    // In the samples "r" is the beginning of ro, root and resume, but no parameter by itself.
    entry->removeParameter("r");
  }
  menu->save();
  for (std::uint32_t i = 0; i < fstab->entryCount(); ++i) {
    Location volume;
    // Has to come before setSpec(), which replaces the text that is parsed here.
    parseLvmLocation(fstab->entry(i).spec, volume);
    fstab->setSpec(i, parsePartitionName(fstab->entry(i).spec).disk);
  }
} catch (const Common::Error&) {
}

}  // namespace

extern "C" int LLVMFuzzerInitialize(int* count, char*** arguments) {
  chosen = chooseKind(kinds);
  for (const Kind& kind : kinds) {
    // A kind with a sample gets just its own as a seed. The one without gets all the others'.
    if (kind.sound && (&kind == chosen || !chosen->sound)) addSeed(*count, *arguments, kind.name, kind.sound);
  }
  return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const std::string text(data, data + size);
  checkThatEveryByteComesBack(text);
  try {
    // Has its own try, so that a text refused as a kernel still reaches the editors.
    RestoreAnywhere::isOldKernel(RestoreAnywhere::readKernelVersion(*makeBufferFile(text.data(), size), ""));
  } catch (const Common::Error&) {
  }
  useEditors(text);
  if (!chosen->path) return 0;

  MadeLinux system("05fat 56root 67/home 78swap");
  MemoryDir& files = *system.root->files;
  files.put("k", "");
  if (chosen->isReadWithOthers) {
    // These files must be in place before the repair, which reads the input together with them.
    for (const Kind& reader : {kinds[0], kinds[1]}) files.put(reader.path, reader.sound);
  }
  files.put(chosen->path, text);
  system.repair();
  // No line comes or goes but the comment that marks a corrected fstab.
  const auto added = std::ranges::count(files.contents(chosen->path), '\n') - std::ranges::count(text, '\n');
  const bool isFstab = std::string(chosen->name) == "fstab";
  if (added != 0 && !(isFstab && added == 1)) std::abort();
  return 0;
}
