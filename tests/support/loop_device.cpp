#include "support/loop_device.h"

#include <unistd.h>

#include <cstdlib>
#include <filesystem>

#include "support/volume.h"

LoopDevice::Attachment::Attachment(const DiskImage& file)
    : path(runTool("losetup --find --show --partscan --sector-size " + std::to_string(file.sectorSize()) + " " +
                   file.path())) {
  path.erase(path.find_last_not_of('\n') + 1);
}

void LoopDevice::Attachment::detach() {
  if (!path.empty()) std::ignore = std::system(("losetup --detach " + path).c_str());
  path.clear();
}

LoopDevice::LoopDevice(std::uint64_t bytes, const std::string& table, std::uint32_t sectorSize)
    : file_(bytes / sectorSize, sectorSize), device_(file_) {
  if (table.empty()) return;
  runTool("printf '%b' '" + table + "' | sfdisk -q --no-reread --no-tell-kernel --wipe never " + path());
  runTool("partx --update " + path());  // not every kernel reads tables itself
}

bool LoopDevice::isPossible() { return geteuid() == 0 && std::filesystem::exists("/dev/loop-control"); }
