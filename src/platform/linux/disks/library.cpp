/*
 * Keeps the numbered lists of disks and volumes and opens disks on demand. The disks come from a
 * given list or from the machine. A number is the position in its list plus one, and the functions
 * here only append, so a disk that goes away leaves the numbers of the others alone. The members
 * expect the library's lock to be held, while acceptChanges() takes it itself.
 */
#include "platform/linux/disks/library.h"

#include <sys/stat.h>
#include <sys/sysmacros.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <filesystem>
#include <sstream>

#include "platform/linux/disks/disk_access.h"
#include "texts/drive_errors.h"

using Common::Error;

namespace vx {
namespace {

// The kernel keeps a link for each device number, such as 8:0, to the device's real folder. Empty
// when there is none.
std::string folderOf(std::uint64_t device) {
  std::error_code failed;
  const std::string link = "/sys/dev/block/" + std::to_string(major(device)) + ":" + std::to_string(minor(device));
  const std::filesystem::path folder = std::filesystem::canonical(link, failed);
  return failed ? std::string() : folder.string();
}

KnownDrive knownDevice(const std::string& path) {
  KnownDrive drive;
  drive.folder = folderOf(blockDeviceNumber(path));
  // Taken from the folder, not from the path given, so that a link such as one in /dev/disk/by-id
  // ends up as the kernel's own name.
  drive.path = devicePath(std::filesystem::path(drive.folder).filename().string());
  drive.sequence = readNumber(drive.folder + "/diskseq");
  return drive;
}

/// FILE or FILE,SECTORSIZE.
Error parseGivenDisk(const std::string& text, KnownDrive& drive) {
  std::string path = text;
  std::uint32_t sectorSize = 512;
  // The last comma counts: "a,b.img,512" is the file "a,b.img". A name with a comma therefore
  // needs its sector size.
  const std::size_t comma = text.rfind(',');
  if (comma != std::string::npos) {
    const char* end = text.data() + text.size();
    const bool isNumber = std::from_chars(text.data() + comma + 1, end, sectorSize).ptr == end;
    // A power of two has no bit in common with the number below it: 4096 & 4095 is 0, but 1536 &
    // 1535 is 1024.
    const bool isGood = isNumber && sectorSize >= 512 && sectorSize <= 4096 && (sectorSize & (sectorSize - 1)) == 0;
    if (!isGood) return failure(text, VxStatus::badValue, Text::badSectorSize);
    path.resize(comma);
  }
  struct stat status {};
  if (stat(path.c_str(), &status) != 0) return failure(path, errno);
  if (S_ISBLK(status.st_mode)) {
    if (comma != std::string::npos) return failure(text, VxStatus::badValue, Text::deviceHasOwnSectorSize);
    drive = knownDevice(path);
    // In /sys only partitions have this file.
    return readNumber(drive.folder + "/partition") ? failure(path, VxStatus::badValue, Text::partitionNamedAsDisk)
                                                   : Error();
  }
  if (!S_ISREG(status.st_mode)) return failure(path, VxStatus::badValue, Text::neitherDiskNorFile);
  if (static_cast<std::uint64_t>(status.st_size) < sectorSize)
    return failure(path, VxStatus::badValue, Text::diskFileTooShort);
  drive.path = path;
  drive.imageSectorSize = sectorSize;
  return {};
}

}  // namespace

// Stops at the first bad part; the disks before it stay in the list.
Error Library::useGivenDisks(const std::string& list, const std::vector<Fault>& faults) {
  std::istringstream parts(list);
  for (std::string part; std::getline(parts, part, ':');) {
    KnownDrive drive;
    if (Error error = parseGivenDisk(part, drive); error.failed()) return error;
    // The number this disk is about to get, so that "disk 2" in a fault means the second one
    // listed. The plan belongs to the entry, not to the open drive, so its counts go on when the
    // image is closed and opened again.
    drive.faults = std::make_shared<FaultPlan>(faults, static_cast<std::uint32_t>(drives.size() + 1));
    drives.push_back(std::move(drive));
  }
  return {};
}

void Library::findDrives() {
  if (hasGivenDisks) return;
  for (const std::string& name : listDisks()) {
    KnownDrive found = knownDevice(devicePath(name));
    const bool isKnown = std::any_of(drives.begin(), drives.end(), [&](const KnownDrive& drive) {
      // The same name with another sequence is another disk and gets a number of its own.
      return drive.path == found.path && drive.sequence == found.sequence;
    });
    if (!isKnown) drives.push_back(std::move(found));
  }
}

Error Library::openDrive(std::uint32_t number, VxDriveHandle& drive) {
  drive.reset();
  if (number == 0 || number > drives.size()) return failure(std::to_string(number), ENODEV);
  KnownDrive& known = drives[number - 1];
  // All who open a disk share one VxDrive, and with it the remembered data and the gate for
  // writes.
  if ((drive = known.open.lock())) return {};
  const bool isImage = known.imageSectorSize != 0;
  std::unique_ptr<DiskSource> source;
  VxDriveInfo info;
  const DiskAccess access(known.path);
  int error = isImage ? openDiskImage(known.path, known.imageSectorSize, known.faults, source)
                      : openBlockDevice(known.path, source);
  if (error == 0) error = source->describe(info);
  // Another disk may have the name by now.
  if (error == 0 && !isImage && readNumber(known.folder + "/diskseq") != known.sequence) error = ENODEV;
  if (error != 0) return failure(known.path, error);
  drive = std::make_shared<VxDrive>(number, std::move(source), info);
  // Held weakly: the drive closes when its last user lets go, and the next call opens it anew.
  known.open = drive;
  return {};
}

// The same drive and first sector give the same number again; only an unknown volume is added.
std::uint32_t Library::numberOf(const KnownVolume& volume) {
  const auto found = std::find(volumes.begin(), volumes.end(), volume);
  if (found != volumes.end()) return static_cast<std::uint32_t>(found - volumes.begin()) + 1;
  volumes.push_back(volume);
  return static_cast<std::uint32_t>(volumes.size());
}

Library& library() {
  // Never destroyed: the model ends the library, and may do so after all other static objects are gone.
  static Library& instance = *new Library;
  return instance;
}

void acceptChanges(const VxDrive& drive) {
  Library& state = library();
  std::unique_lock guard(state.lock);
  // A shared pointer of our own keeps the watch alive after the lock is released.
  const std::shared_ptr<DiskWatch> watch = state.watch;
  const std::string folder =
      drive.number <= state.drives.size() ? state.drives[drive.number - 1].folder : std::string();
  // accept() reads /sys and may have to wait for a look that is under way. Nobody should wait for
  // the library meanwhile.
  guard.unlock();
  // Images have no folder and are not watched.
  if (watch && !folder.empty()) watch->accept(folder);
}

}  // namespace vx
