#include "support/machine.h"

#include "support/temporary_folder.h"
#include "support/volume.h"

static std::string start(const std::string& firmware, const DiskImage& disk, const std::string& lastLine) {
  const TemporaryFolder folder;
  const std::string said = folder / "said";
  const std::string machine = "timeout 200 qemu-system-x86_64 " + firmware +
                              " -m 384 -nodefaults -display none -no-reboot -serial file:" + said +
                              " -drive file=" + disk.path() +
                              ",format=raw,if=none,id=d,snapshot=on -device nvme,drive=d,serial=1";
  const std::string ends = "'" + lastLine + "|grub rescue>|No bootable|not a bootable|EFI Interactive Shell'";
  return outputOf("{ " + machine + " 2>/dev/null & until grep -aqsE " + ends + " " + said +
                  " || ! kill -0 $! 2>/dev/null; do sleep 0.05; done; kill $!; wait; cat " + said + "; }");
}

std::string startByBios(const DiskImage& disk, const std::string& lastLine) {
  return start("-M pc,graphics=off", disk, lastLine);
}

std::string startByUefi(const DiskImage& disk, const std::string& lastLine) {
  const std::string flash = " -drive if=pflash,format=raw,file=/usr/share/OVMF/";
  return start("-M q35" + flash + "OVMF_CODE_4M.fd,readonly=on" + flash + "OVMF_VARS_4M.fd,snapshot=on", disk,
               lastLine);
}

std::string makeEfiStandIn() {
  const TemporaryFolder folder;
  runTool("cd " + folder.path() + " && nasm -fwin64 " PROJECT_FOLDER "/tests/support/bootmgfw.asm -o code &&" +
          " lld-link /subsystem:efi_application /entry:start /out:program code");
  return folder.contents("program");
}

void makeBootmgrStandIn(const std::string& path, std::size_t size) {
  runTool("nasm -fbin -DSIZE=" + std::to_string(size) + " " PROJECT_FOLDER "/tests/support/bootmgr.asm -o " + path);
}
