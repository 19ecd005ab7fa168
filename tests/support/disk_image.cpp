/*
 * Keeps a disk in a sparse temporary file that the code under test reaches through io, while
 * command-line tools work on the same file by its path. Writes through io are logged sector by
 * sector with the old and new contents, from which cutAfter rebuilds the state at an earlier
 * moment. The tools are run by outputOf, and their printed text is all that is judged, not their
 * exit codes. Listing uses sfdisk or parted depending on the sector size and brings both outputs
 * into one form.
 */
#include "support/disk_image.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <ostream>
#include <sstream>
#include <stdexcept>

#include "common/error_codes.h"
#include "fdisk/format/mbr.h"

DiskImage::DiskImage(std::uint64_t sectors, std::uint32_t sectorSize) {
  sectorSize_ = sectorSize;
  // There must be at least one sector: with 0 this would wrap round to the largest number.
  lastSector_ = sectors - 1;
  geometry_ = Fdisk::AdvancedLocus(63, 254, lastSector_);
  path_ = std::filesystem::temp_directory_path() / "salvadex-XXXXXX.disk";
  // Replaces the X's within path_ itself, so path_ holds the real name from then on. The 5 is the
  // length of ".disk", which follows them.
  file_ = mkostemps(path_.data(), 5, O_CLOEXEC);
  if (file_ < 0 || ftruncate(file_, static_cast<off_t>(sectors * sectorSize)) != 0) {
    throw std::runtime_error("can't make a disk image in the temporary folder");
  }
}

DiskImage::~DiskImage() {
  close(file_);
  unlink(path_.c_str());
}

Common::Error DiskImage::io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) {
  if (operation == IoOp::Invalidate) return {};
  // Subtracting instead of adding keeps a huge count from overflowing. On a disk of 100 sectors, a
  // start at 98 leaves room for 2, so a count of 3 is refused.
  if (first > lastSector_ || count > lastSector_ + 1 - first) {
    return Common::ErrorRecord::create(Common::ErrorCode::filePosition);
  }
  auto* bytes = static_cast<std::byte*>(buffer);
  if (operation == IoOp::Read) {
    const auto size = static_cast<ssize_t>(count * sectorSize_);
    // Fewer bytes than asked for count as an error too.
    if (pread(file_, bytes, count * sectorSize_, static_cast<off_t>(first * sectorSize_)) != size) {
      return Common::ErrorRecord::createSystemStatus(23);
    }
    return {};
  }
  for (std::uint64_t i = 0; i < count; ++i, bytes += sectorSize_) {
    // The old contents must be fetched before the write replaces them. A sector that wouldn't
    // change is neither written nor logged, so the log holds real changes only.
    Write write{first + i, sector(first + i), {bytes, bytes + sectorSize_}};
    if (write.before == write.after) continue;
    setSector(write.sector, write.after);
    writes_.push_back(std::move(write));
  }
  return {};
}

std::uint64_t DiskImage::nextWritten(std::uint64_t sector) {
  const off_t found = lseek(file_, static_cast<off_t>(sector * sectorSize_), SEEK_DATA);
  // ENXIO means that no data follows, and the answer is one past the last sector. After another
  // error the sector itself is given, so that nothing is wrongly passed over as empty.
  if (found < 0) return errno == ENXIO ? lastSector_ + 1 : sector;
  return std::max(sector, static_cast<std::uint64_t>(found) / sectorSize_);
}

void DiskImage::put(const DiskImage& volume, std::uint64_t at) const {
  const auto place = static_cast<off_t>(at * sectorSize_);
  std::vector<std::byte> bytes(1 << 20);
  // Goes from one stretch of data to the next, and ends when lseek finds no more. Moving the
  // file's offset does no harm, since reads and writes here name their own.
  for (off_t next = lseek(volume.file_, 0, SEEK_DATA); next >= 0; next = lseek(volume.file_, next, SEEK_DATA)) {
    // The end of the file counts as a hole, so the last stretch has an end as well.
    const off_t end = lseek(volume.file_, next, SEEK_HOLE);
    while (next < end) {
      const auto size = std::min(bytes.size(), static_cast<std::size_t>(end - next));
      const ssize_t got = pread(volume.file_, bytes.data(), size, next);
      if (got <= 0 || pwrite(file_, bytes.data(), static_cast<std::size_t>(got), place + next) != got) {
        throw std::runtime_error("can't copy a disk image");
      }
      // Advances by what was really read, so a short read is continued and not skipped.
      next += got;
    }
  }
}

std::vector<std::byte> DiskImage::sector(std::uint64_t number) const {
  std::vector<std::byte> bytes(sectorSize_);
  if (pread(file_, bytes.data(), bytes.size(), static_cast<off_t>(number * sectorSize_)) != ssize_t(sectorSize_)) {
    throw std::runtime_error("can't read a disk image");
  }
  return bytes;
}

// Bypasses the log: what a test changes this way isn't in writes(), and cutAfter doesn't know of
// it.
void DiskImage::setSector(std::uint64_t number, std::span<const std::byte> bytes) {
  if (pwrite(file_, bytes.data(), bytes.size(), static_cast<off_t>(number * sectorSize_)) != ssize_t(bytes.size())) {
    throw std::runtime_error("can't write a disk image");
  }
}

void DiskImage::cutAfter(std::size_t writes) {
  // Undone from last to first, since a sector may occur more than once. If it went from A to B to
  // C, this ends with A, while the other direction would leave B. The log stays whole, so another
  // cut can follow, earlier or later. The number given must not exceed that of the logged writes.
  for (std::size_t i = writes_.size(); i > 0; --i) setSector(writes_[i - 1].sector, writes_[i - 1].before);
  for (std::size_t i = 0; i < writes; ++i) setSector(writes_[i].sector, writes_[i].after);
}

std::string outputOf(const std::string& command) {
  // The C locale keeps messages in English, which the searches for words in them depend on. The
  // added folders are where sfdisk and fdisk often live.
  FILE* pipe = popen(("export LC_ALL=C PATH=$PATH:/usr/sbin:/sbin; " + command + " 2>&1").c_str(), "re");
  if (!pipe) throw std::runtime_error("can't start a shell");
  std::string output;
  // An int is needed to tell the byte 0xFF from the end of the output.
  for (int c; (c = fgetc(pipe)) != EOF;) output += static_cast<char>(c);
  pclose(pipe);
  return output;
}

void DiskImage::sfdisk(const std::string& script) {
  // The quotes around END keep the shell from expanding anything in the script.
  const std::string output = outputOf("sfdisk --quiet --no-reread " + path_ + " <<'END'\n" + script + "\nEND\n");
  if (!output.empty()) throw std::runtime_error("sfdisk: " + output);
}

void DiskImage::parted(const std::string& commands) {
  // An image can't tell its sector size, so parted learns it from the environment. Without
  // alignment partitions begin exactly where the commands say.
  const std::string command =
      "PARTED_SECTOR_SIZE=" + std::to_string(sectorSize_) + " parted -sa none " + path_ + " unit s " + commands;
  const auto hasCrashed = [](const std::string& said) { return said.find("found a bug in GNU Parted") != said.npos; };
  std::string output = outputOf(command);
  // With large sectors it crashes now and then. What begins with a new table can be done again.
  for (int tries = 0; tries < 20 && hasCrashed(output) && commands.starts_with("mklabel"); ++tries) {
    output = outputOf(command);
  }
  if (hasCrashed(output) || output.find("Error") != output.npos) throw std::runtime_error("parted: " + output);
}

std::ostream& operator<<(std::ostream& out, const ListedPartition& partition) {
  return out << partition.number << ": " << partition.first << " +" << partition.count;
}

namespace {

struct Line {
  ListedPartition partition;
  bool isExtended;
};

std::vector<Line> readDump(const DiskImage& disk) {
  std::vector<Line> found;
  std::istringstream lines(outputOf("sfdisk --dump " + disk.path()));
  for (std::string line; std::getline(lines, line);) {
    if (!line.starts_with(disk.path())) continue;
    unsigned number;
    unsigned long long first, count;
    char type[40];
    // The path ends in a letter, so the number follows it directly: "1 : start= 2048, size= 4096,
    // type=83" gives partition 1 with 4096 sectors from 2048. The 39 leaves room for the closing
    // zero in type.
    if (std::sscanf(line.c_str() + disk.path().size(), "%u : start= %llu, size= %llu, type=%39[^,]", &number, &first,
                    &count, type) == 4) {
      const std::string_view name(type);
      // The three types of extended partitions in an MBR. The types of a GPT are GUIDs and match
      // none of them.
      found.push_back({{number, first, count}, name == "5" || name == "f" || name == "85"});
    }
  }
  return found;
}

// parted doesn't say which partition is the extended one.
std::vector<Line> readPrint(const DiskImage& disk) {
  Fdisk::Format::MbrSector mbr;
  std::memcpy(&mbr, disk.sector(0).data(), sizeof mbr);
  std::vector<Line> found;
  std::istringstream lines(outputOf("PARTED_SECTOR_SIZE=" + std::to_string(disk.sectorSize()) + " parted -sm " +
                                    disk.path() + " unit s print"));
  for (std::string line; std::getline(lines, line);) {
    unsigned number;
    unsigned long long first, last, count;
    // A line such as "1:2048s:4095s:2048s:" fits, and the lines about the disk don't. The last
    // sector is read only to get to the count.
    if (std::sscanf(line.c_str(), "%u:%llus:%llus:%llus:", &number, &first, &last, &count) == 4) {
      // Only the numbers 1 to 4 have an entry in the MBR; the check comes first because logical
      // partitions start at 5.
      found.push_back({{number, first, count}, number <= 4 && mbr.entries[number - 1].isLink()});
    }
  }
  return found;
}

std::vector<ListedPartition> list(const DiskImage& disk, bool withExtended) {
  std::vector<ListedPartition> partitions;
  for (const Line& line : disk.sectorSize() == 512 ? readDump(disk) : readPrint(disk)) {
    if (withExtended || !line.isExtended) partitions.push_back(line.partition);
  }
  // Sorts by number, the first member that the defaulted comparison looks at.
  std::sort(partitions.begin(), partitions.end());
  return partitions;
}

}  // namespace

std::vector<ListedPartition> listPartitions(const DiskImage& disk) { return list(disk, true); }
std::vector<ListedPartition> listDataPartitions(const DiskImage& disk) { return list(disk, false); }

std::string complaintsAbout(const DiskImage& disk) {
  std::string output =
      outputOf("printf 'v\\nq\\n' | fdisk -b " + std::to_string(disk.sectorSize()) + " " + disk.path());
  bool content = output.find("No errors detected") != output.npos;
  // The good message alone isn't enough: on a disk without a table fdisk creates an empty one in
  // memory and finds no errors in that.
  for (const char* bad : {"corrupt", "mismatch", "Created a new"}) content = content && output.find(bad) == output.npos;
  return content ? std::string() : output;
}
