#include "support/machine.h"

#include "support/firmware_folder.h"
#include "support/temporary_folder.h"
#include "support/volume.h"

static std::string start(const std::string& firmware, const DiskImage& disk, const std::string& lastLine) {
  const TemporaryFolder folder;
  const std::string said = folder / "said";
  // With room for a second processor, or qemu doesn't keep the order of memory accesses, and a disk's answer may be
  // missed.
  const std::string machine = "timeout 800 qemu-system-x86_64 " + firmware +
                              " -smp 1,maxcpus=2 -m 384 -nodefaults -display none -no-reboot -serial file:" + said +
                              " -drive file=" + disk.path() +
                              ",format=raw,if=none,id=d,snapshot=on -device nvme,drive=d,serial=1";
  // The other alternatives are messages of a failed start, which end the wait early instead of
  // after 800 seconds. The pattern stands in single quotes, so lastLine can't have any.
  const std::string ends = "'" + lastLine + "|grub rescue>|No bootable|not a bootable|EFI Interactive Shell'";
  // A busy machine moves the cursor in the middle of words.
  const std::string text = "sed 's/\\x1B\\[[?0-9;]*[A-Za-z]\\|\\r//g' " + said + " 2>/dev/null";
  // QEMU runs in the background while its cleaned output is searched every 0.05 seconds, until a
  // line matches or the process is gone. Then it is stopped and waited for, and the whole text is
  // printed once.
  return outputOf("{ " + machine + " 2>/dev/null & until " + text + " | grep -aqE " + ends +
                  " || ! kill -0 $! 2>/dev/null; do sleep 0.05; done; kill $!; wait; " + text + "; }");
}

std::string startByBios(const DiskImage& disk, const std::string& lastLine) {
  // Without graphics SeaBIOS writes its screen to the serial line, where start reads.
  return start("-M pc,graphics=off", disk, lastLine);
}

static const std::string ovmf = "/usr/share/OVMF/", emptyFlash = ovmf + "OVMF_VARS_4M.fd";

static const std::string flash = " -drive if=pflash,format=raw,file=";

static std::string startByOvmf(const std::string& variables, const DiskImage& disk, const std::string& lastLine) {
  // The code has to be the first flash drive and the variables the second.
  return start("-M q35" + flash + ovmf + "OVMF_CODE_4M.fd,readonly=on" + flash + variables + ",snapshot=on", disk,
               lastLine);
}

/// A global variable as OVMF keeps it. file: as efivarfs shows it, the attributes first.
static std::string makeVariableRecord(const std::string& name, const std::string& file) {
  const std::string added("\xAA\x55\x3F\0", 4), unauthenticated(28, '\0');
  // The GUID as it lies in memory, with its first three fields little-endian: 8be4df61 becomes 61
  // DF E4 8B.
  const std::string globalVariables("\x61\xDF\xE4\x8B\xCA\x93\xD2\x11\xAA\x0D\x00\xE0\x98\x03\x2B\x8C", 16);
  const std::string wideName = bytesOfText(std::u16string(name.begin(), name.end())), data = file.substr(4);
  std::string record = added + file.substr(0, 4) + unauthenticated + bytesOfValue<std::uint32_t>(wideName.size()) +
                       bytesOfValue<std::uint32_t>(data.size()) + globalVariables + wideName + data;
  // Records begin at multiples of four. 89 bytes are filled up to 92, and the lengths inside don't
  // count the filling.
  record.resize((record.size() + 3) / 4 * 4, '\xFF');
  return record;
}

std::string startByUefi(const DiskImage& disk, const std::string& lastLine) {
  return startByOvmf(emptyFlash, disk, lastLine);
}

std::string startByUefiWith(const FirmwareFolder& firmware, const DiskImage& disk, const std::string& lastLine) {
  constexpr std::size_t firstRecord = 72 + 28;  // behind the headers of the firmware volume and of its store
  std::string records;
  for (const auto& [name, file] : firmware.variables()) records += makeVariableRecord(name, file);
  const TemporaryFolder folder;
  std::filesystem::copy_file(emptyFlash, folder / "flash");
  // Overwrites as many bytes as it inserts, so what lies behind the records keeps its place.
  folder.put("flash", folder.contents("flash").replace(firstRecord, records.size(), records));
  return startByOvmf(folder / "flash", disk, lastLine);
}

std::string startWithSecureBoot(const DiskImage& disk, const std::string& lastLine) {
  // The secboot build of OVMF needs SMM, and flash that only SMM code can write.
  return start("-M q35,smm=on -global driver=cfi.pflash01,property=secure,value=on" + flash + ovmf +
                   "OVMF_CODE_4M.secboot.fd,readonly=on" + flash + ovmf + "OVMF_VARS_4M.ms.fd,snapshot=on",
               disk, lastLine);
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
