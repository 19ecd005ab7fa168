/*
 * Makes disk images that can start a Linux, out of unpacked packages and the tools of the host.
 * File sets are built as maps from path to contents, joined with operator+, and written into a
 * partition by fillExt; a loader is then put in front by installGrub2, runGrubLegacy or putGrub2.
 * The tools work on the image file itself and find a partition by its byte offset, so the
 * partition table must exist first. The files of a loader must be in their partition before its
 * installer runs.
 */
#include "boot/grub/linux_disk.h"

#include "support/firmware_folder.h"
#include "support/foreign_files.h"
#include "support/temporary_folder.h"
#include "support/volume.h"

namespace {

namespace fs = std::filesystem;
using std::to_string;

// Takes the size first and reads that many bytes, so zeros are kept. A missing file throws in
// file_size.
std::string contentsOf(const fs::path& path) {
  std::ifstream file(path, std::ios::binary);
  std::string contents(fs::file_size(path), '\0');
  file.read(contents.data(), static_cast<std::streamsize>(contents.size()));
  return contents;
}

// Takes one level of the source folder and keeps just the file names: "stage1" becomes
// "boot/grub/stage1", or "/stage1" with an empty folder.
Files filesOf(const fs::path& source, const std::string& folder, bool (*isTaken)(const fs::path&)) {
  Files files;
  for (const fs::path& path : fs::directory_iterator(source)) {
    if (isTaken(path)) files[folder + '/' + path.filename().string()] = contentsOf(path);
  }
  return files;
}

// Whatever is not one of the two named platforms gets the 64-bit EFI package, so x86_64-efi ends
// in usr/lib/grub/x86_64-efi of that one.
fs::path modulesOf(const std::string& platform) {
  const char* package = platform == "i386-pc"    ? "grub-pc-bin"
                        : platform == "i386-efi" ? "grub-efi-ia32-bin"
                                                 : "grub-efi-amd64-bin";
  return unpackedPackage(package) / "usr/lib/grub" / platform;
}

// The first process of the test system. It mounts the root named on the kernel's command line,
// then tries each line of fstab: swap is switched on, other volumes are mounted and their file
// "who" must hold the mount point. A device is looked for up to 600 times, 0.1 seconds apart.
// insmod loads no dependencies, so fat comes before vfat. The first failure is printed and powers
// the machine off; the success line is reached only when everything has passed.
constexpr char init[] = R"sh(#!/bin/busybox sh
/bin/busybox --install -s /bin
mount -t proc proc /proc && mount -t sysfs sys /sys && mount -t devtmpfs dev /dev
for module in fat vfat nls_cp437 nls_ascii; do insmod /$module.ko; done
fail() { echo "Linux has failed at $1"; poweroff -f; }
# The kernel finds the partitions while we are running.
device() { for try in $(seq 600); do node=$(/findfs "$1") && [ -b "$node" ] && echo "$node" && break; sleep 0.1; done; }
mount -r "$(device "$(sed 's/.*root=\([^ ]*\).*/\1/' /proc/cmdline)")" /root || fail root=
while read -r name point type rest; do
  case $name in '' | \#*) continue ;; esac
  if [ "$type" = swap ]; then
    swapon "$(device "$name")" || fail swap
  else
    mount -r -t "$type" "$(device "$name")" /mnt && [ "$(cat /mnt/who)" = "$point" ] && umount /mnt || fail "$point"
  fi
  [ "$type" = swap ] || mkdir -p "$point"
done </root/etc/fstab
/findmnt --verify --tab-file /root/etc/fstab || fail "findmnt --verify"
dmesg | grep -o 'Secure boot .*'
echo Linux is up
poweroff -f
)sh";

}  // namespace

// Where both have a path, the contents of b win.
Files operator+(Files a, const Files& b) {
  for (const auto& [path, contents] : b) a[path] = contents;
  return a;
}  // namespace

std::string unpackedFile(const std::string& package, const std::string& path) {
  return contentsOf(unpackedPackage(package) / path);
}

void LinuxDisk::fillExt(unsigned number, const std::string& point, Files files, const std::string& kind) {
  const TemporaryFolder tree;
  // Set last, so it replaces a "who" among the given files.
  files["who"] = point;
  for (const auto& [path, contents] : files) tree.put(path, contents);
  // The size is given in blocks of 4096 bytes, which are 8 sectors: 32768 sectors make 4096
  // blocks. Without it mkfs would take the rest of the image and run over the partitions behind.
  runTool("mkfs." + kind + " -qF -b 4096 -d " + tree.path() + " -M " + point +
          " -E nodiscard,offset=" + byteOffsetOf(number) + " " + path() + " " + to_string(was(number).count / 8));
}

void LinuxDisk::fillSwap(unsigned number) { put(Volume("mkswap", was(number).count * 512, 512), was(number).start); }

std::string LinuxDisk::readExt(unsigned number, const std::string& file) const {
  const TemporaryFolder folder;
  // debugfs reads the file system inside the image without mounting it, so this needs no rights of
  // root.
  runTool("debugfs -R 'dump " + file + " " + (folder / "file") + "' '" + path() + "?offset=" + byteOffsetOf(number) +
          "'");
  return withoutMark(folder.contents("file"));
}

std::string withoutMark(std::string fstab) {
  const std::size_t mark = fstab.find("# Bootability restore: ");
  // Cuts from the mark through the end of its line: with the mark at 10 and the line break at 40,
  // 31 characters go. Only the first mark is removed.
  return mark == fstab.npos ? fstab : fstab.erase(mark, fstab.find('\n', mark) + 1 - mark);
}

std::string LinuxDisk::uuid(unsigned number) const {
  return runTool("blkid -p -s UUID -o value -O " + byteOffsetOf(number) + " " + path() + " | tr -d '\\n'");
}

// The folder must start with a slash, as it is appended to the mount point "root".
void LinuxDisk::installGrub2(unsigned number, const std::string& folder) {
  // The installer looks at the device under its folder, so that must be ours.
  const TemporaryFolder work;
  // One loop device shows the whole disk and one the partition, and the map tells the installer
  // that they are hd0 and hd1. The status is saved before the cleanup, which runs after a failure
  // too, so that neither a mount nor a loop device is left and the failure is still reported.
  runTool("cd " + work.path() + " && mkdir root && disk=$(losetup -f --show " + path() + ") && {" +
          " part=$(losetup -f --show -o " + byteOffsetOf(number) + " --sizelimit " +
          to_string(was(number).count * 512) + " " + path() +
          ") && mount -r $part root && printf '(hd0) %s\\n(hd1) %s\\n' $disk $part >map && " +
          (modulesOf("i386-pc") / "grub-bios-setup").string() + " -d root" + folder + "/i386-pc -m map '(hd0)';" +
          " status=$?; umount root; sync $disk; losetup -d $disk $part; exit $status; }");
}

void LinuxDisk::runGrubLegacy(const std::string& commands) {
  // A floppy of stage 1 and stage 2, whose menu is a list of sectors behind them.
  constexpr std::size_t configPathAt = 512 + 0x217, menuAt = 400 * 512, floppySize = 1440 << 10;
  const Files stages = grubLegacyFiles("");
  std::string floppy = stages.at("/stage1") + stages.at("/stage2");
  // sizeof counts the closing zero, which ends the path in the image. "400+1" means one sector
  // from 400 on, so the whole menu must fit into 512 bytes.
  floppy.replace(configPathAt, sizeof "(fd0)400+1", "(fd0)400+1", sizeof "(fd0)400+1");
  floppy.resize(menuAt);
  floppy += "timeout 0\ntitle Install\n" + commands + "\nreboot\n";
  // Pads with line breaks, so the rest of the menu's sector reads as empty lines.
  floppy.resize(floppySize, '\n');
  const TemporaryFolder folder;
  folder.put("floppy", floppy);
  // With -no-reboot, the closing "reboot" of the menu ends the emulator. The timeout ends a
  // machine that hangs.
  runTool("timeout 800 qemu-system-x86_64 -M pc,graphics=off -nodefaults -display none -no-reboot -serial stdio" +
          (" -boot a -drive if=floppy,format=raw,file=" + (folder / "floppy")) + " -drive format=raw,file=" + path() +
          " </dev/null");
}

// The first MiB is 2048 sectors, and tail starts at byte 513, counted from 1, which leaves out
// sector 0. It fits a first partition at 2048.
std::string LinuxDisk::digestOfGap() const { return runTool("head -c 1M " + path() + " | tail -c +513 | cksum"); }

void putGrub2(Fdisk::SimpleDisk& disk, std::string core, std::uint32_t first) {
  constexpr std::size_t codeSize = 440, firstSectorAt = 0x5C, blockListAt = 0x1F4;
  std::string sector(512, '\0');
  // Rounds up to whole sectors, as the disk takes nothing less: 1000 bytes become 1024.
  core.resize((core.size() + 511) / 512 * 512);
  // The first sector of the core loads the rest, so it needs the number of the sector behind
  // itself: 2 when first is 1.
  core.replace(blockListAt, 4, bytesOfValue(first + 1));
  // Sector 0 is read first because the bytes from 440 on, with the disk signature and the
  // partition table, must survive.
  if (disk.io(IoOp::Read, 0, sector.data(), 1).failed()) throw std::runtime_error("no sector 0");
  sector.replace(0, codeSize, contentsOf(modulesOf("i386-pc") / "boot.img"), 0, codeSize);
  // Comes after the boot code is copied, which would overwrite the number of the core's first
  // sector.
  sector.replace(firstSectorAt, 4, bytesOfValue(first)).replace(510, 2, "\x55\xAA");
  if (disk.io(IoOp::Write, 0, sector.data(), 1).failed() ||
      disk.io(IoOp::Write, first, core.data(), core.size() / 512).failed()) {
    throw std::runtime_error("no room for GRUB");
  }
}

Files rootFiles(const std::string& fstab, const std::string& name) {
  return {{"etc/fstab", fstab},
          {"etc/issue", name},
          {"etc/os-release", "PRETTY_NAME=\"" + name + "\"\n"},
          {"bin/sh", "shell"}};
}

Files kernelFiles() {
  const std::string kernel = unpackedPackage("linux-image-cloud-amd64");
  const std::string busybox = unpackedPackage("busybox-static") / "bin/busybox";
  const TemporaryFolder folder;
  folder.put("tree/init", init);
  // The programs are copied before ldd is asked for their libraries, and --parents keeps the paths
  // under which the loader looks for them. The modules go flat into the top folder, where init
  // loads them. The initrd is written outside the tree, so that find does not pick it up.
  runTool(
      "cd " + (folder / "tree") + " && chmod +x init && mkdir bin dev proc sys root mnt && cp " + busybox +
      " bin && cp /sbin/findfs /bin/findmnt . && cp -L --parents $(ldd findfs findmnt | grep -o '/lib[^ ]*') . && cp " +
      kernel + "/lib/modules/*/kernel/fs/fat/*fat.ko " + kernel +
      "/lib/modules/*/kernel/fs/nls/nls_[ac][sp][c4][i3]*.ko ." +
      " && find . | bin/busybox cpio -o -H newc >../initrd && cp " + kernel + "/boot/vmlinuz-* ../kernel");
  return {{"boot/vmlinuz", contentsOf(folder / "kernel")}, {"boot/initrd.img", contentsOf(folder / "initrd")}};
}

std::string makeGrub2Image(const std::string& platform, const std::string& prefix, const std::string& options) {
  const TemporaryFolder folder;
  // Only the BIOS image gets a disk driver, as EFI offers its own disk access. It also lacks
  // "normal", so it needs the modules in the folder of the prefix to show a menu.
  runTool((unpackedPackage("grub-common") / "usr/bin/grub-mkimage").string() + " -O " + platform + " -d " +
          modulesOf(platform).string() + " -o " + (folder / "image") + " -p '" + prefix +
          "' part_msdos part_gpt ext2 " + (platform == "i386-pc" ? "biosdisk " : "normal echo halt ") + options);
  return contentsOf(folder / "image");
}

Files grub2Files(const std::string& prefix, const std::string& menu) {
  // "(hd0,msdos1)/boot/grub" gives "boot/grub". Without a slash, find gives npos, npos + 1 is 0,
  // and the whole prefix is taken.
  const std::string folder = prefix.substr(prefix.find('/') + 1);
  const auto isNeeded = [](const fs::path& path) {
    return path.extension() == ".mod" || path.extension() == ".lst" || path.filename() == "boot.img";
  };
  return filesOf(modulesOf("i386-pc"), folder + "/i386-pc", isNeeded) +
         Files{{folder + "/i386-pc/core.img", makeGrub2Image("i386-pc", prefix)}, {folder + "/grub.cfg", menu}};
}

// A machine that a busy one emulates may miss the ticks by which its kernel tests the timer.
std::string linuxMenu(const std::string& place, const std::string& root) {
  // With an empty place there is no "set root" line, and GRUB keeps the root it has. The serial
  // console is what carries the messages of init out of the machine.
  return "set timeout=0\nmenuentry 'Debian' {\n\t" + (place.empty() ? "" : "set root='" + place + "'\n\t") +
         "linux /boot/vmlinuz root=" + root + " console=ttyS0 quiet no_timer_check\n\tinitrd /boot/initrd.img\n}\n";
}

std::string sayingMenu(const std::string& text) { return "echo " + text + "\nhalt\n"; }

Files grubLegacyFiles(const std::string& folder) {
  // With an empty folder the keys start with a slash, "/stage1", and runGrubLegacy looks them up
  // in that form.
  return filesOf(unpackedPackage("grub-legacy") / "usr/lib/grub/x86_64-pc", folder,
                 [](const fs::path&) { return true; }) +
         Files{{folder + "/menu.lst", "timeout 0\ntitle Say\npause " + menuIsReached + "\n"}};
}
