#include "support/machine.h"

#include "support/temporary_folder.h"
#include "support/volume.h"

std::string startByBios(const DiskImage& disk, const std::string& lastLine) {
  const TemporaryFolder folder;
  const std::string said = folder / "said";
  const std::string machine =
      "timeout 200 qemu-system-x86_64 -M pc,graphics=off -m 384 -nodefaults -display none -no-reboot -serial file:" +
      said + " -drive file=" + disk.path() + ",format=raw,if=none,id=d,snapshot=on -device nvme,drive=d,serial=1";
  const std::string ends = "'" + lastLine + "|grub rescue>|No bootable'";
  return outputOf("{ " + machine + " 2>/dev/null & until grep -aqsE " + ends + " " + said +
                  " || ! kill -0 $!; do sleep 0.05; done; kill $!; wait; cat " + said + "; }");
}

void makeBootmgrStandIn(const std::string& path, std::size_t size) {
  runTool("nasm -fbin -DSIZE=" + std::to_string(size) + " " PROJECT_FOLDER "/tests/support/bootmgr.asm -o " + path);
}
