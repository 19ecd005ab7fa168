/*
 * Lends image files to the kernel as loop devices and mounts file systems from them, through the
 * system's own tools. The image is made before its device is attached and outlives it, as members
 * are destroyed in reverse order.
 */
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
  // An empty path keeps the destructor from detaching a device that has taken over the name.
  path.clear();
}

LoopDevice::LoopDevice(std::uint64_t bytes, const std::string& table, std::uint32_t sectorSize)
    : file_(bytes / sectorSize, sectorSize), device_(file_) {
  if (table.empty()) return;
  // printf turns the "\n" in the table into line breaks. The kernel isn't told here; readTable
  // does that afterwards.
  runTool("printf '%b' '" + table + "' | sfdisk -q --no-reread --no-tell-kernel --wipe never " + path());
  readTable();
}

// Not every kernel reads tables itself, and partx's own update leaves out partitions behind a gap in the numbers.
void LoopDevice::readTable() const { runTool("partx --delete " + path() + "; partx --add " + path()); }

bool LoopDevice::isPossible() { return geteuid() == 0 && std::filesystem::exists("/dev/loop-control"); }

MountedFolder::MountedFolder(const std::string& device)
    : path_(std::filesystem::temp_directory_path() / "salvadex-mounted-XXXXXX") {
  if (!mkdtemp(path_.data())) throw std::runtime_error("cannot make " + path_);
  try {
    runTool("mount -t ext4 " + device + " " + path_);
  } catch (...) {
    // The destructor doesn't run when the constructor throws, so the folder has to go here.
    rmdir(path_.c_str());
    throw;
  }
}

MountedFolder::~MountedFolder() {
  // The test may have unmounted it itself.
  std::ignore = std::system(("umount " + path_ + " 2>/dev/null").c_str());
  rmdir(path_.c_str());
}
