// What a disk says of itself, and the areas on it.
#include <algorithm>
#include <array>
#include <bit>
#include <chrono>

#include "common/error_codes.h"
#include "engine/model/align.h"
#include "engine/model/computer.h"
#include "engine/model/layout.h"
#include "engine/model/model.h"
#include "fdisk/buffer.h"
#include "fdisk/failed_sectors.h"
#include "resizer/errors.h"

using Common::Error;
using Common::ErrorRecord;

// Tells what kind of disk this is and whether it can be read, collects the extents around its
// partitions, and works on its sectors directly. The functions share no state but the disk and one
// static sector buffer, which grows with the largest sector size set so far. The setters keep
// dependent values in step: a new sector size makes that buffer hold two such sectors, and a
// geometry taken from elsewhere is fitted to this disk's own last sector. Wiping and speed
// measuring go piece by piece through an aligned buffer of their own.
std::uint32_t fixDuplicateDiskSignature(const stddisk& disk) { return disk.getSignature(); }

// One readable sector is enough: the middle one is tried, then the last, then sector 0, and the
// first success ends the search. A disk with only a damaged start still counts as readable.
bool isReadable(stddisk& disk) {
  Fdisk::AlignedBuffer sector(disk.sectorSize());
  const std::uint64_t last = disk.lastSector();
  return std::ranges::any_of(std::array{last / 2, last, std::uint64_t{0}}, [&](std::uint64_t place) {
    return disk.transfer(IoOp::Read, place, sector.data(), 1).ok();
  });
}

std::uint32_t getWholeDiskKind(const stddisk& disk) {
  constexpr std::uint32_t oneUnsupportedArea = 0x1008;
  return disk.wholeDisk || disk.getLayoutStyle() == layoutUnsupported ? oneUnsupportedArea : 0;
}

// A query that fails counts as no.
bool isComposite(stddisk& disk) {
  bool answer = false;
  return disk.isCompositeVolume(answer).ok() && answer;
}

// A count of sectors: 2048 of 512 bytes or 256 of 4096 make up the first MiB, and a smaller disk
// counts whole.
std::uint64_t reachOfBootRecords(const stddisk& disk) {
  return std::min<std::uint64_t>((1 << 20) / disk.sectorSize(), disk.lastSector() + 1);
}

// With allSectors the gaps around the holders are added whole, and onlyTables has no effect.
// Without it only their part below startArea counts. If the first partition starts at sector 4096
// of 512 bytes, the gap in front of it gives sectors 0 to 4095, or 0 to 2047, or with onlyTables
// just sector 0. Containers are added whole in each case.
std::vector<VolumeExtent> collectDiskExtents(stddisk& disk, bool allSectors, bool onlyTables) {
  std::vector<VolumeExtent> extents;
  const auto add = [&](std::uint64_t first, std::uint64_t end) {
    if (end > first) extents.push_back({disk.getNumber(), 0, first, end - first});
  };
  const std::uint64_t end = disk.lastSector() + 1, startArea = onlyTables ? 1 : reachOfBootRecords(disk);
  std::uint64_t next = 0;  // not looked at yet
  for (const holder* item = disk.holders.head; item; item = item->link.next) {
    if (item->isFreeSpace() || item->isRootTable() || item->count == 0) continue;
    // Both are raised to next, so a holder that overlaps an earlier one adds only its remainder,
    // and next never goes back.
    const std::uint64_t first = std::max(item->first, next), last = std::max(item->first + item->count, next);
    add(next, allSectors ? first : std::min(first, startArea));
    if (item->isContainer()) add(first, last);
    next = last;
  }
  add(next, allSectors ? end : std::min(end, startArea));
  return extents;
}

std::uint64_t sumDiskExtents(stddisk& disk, bool allSectors, bool onlyTables) {
  std::uint64_t sum = 0;
  for (const VolumeExtent& extent : collectDiskExtents(disk, allSectors, onlyTables)) sum += extent.count;
  return sum;
}

// Cancelling takes effect between pieces, and what was written by then stays written. An error
// that isRestWritten accepts doesn't stop the work; it goes to leftOut, which is returned after
// the last pass. Other errors end it at once.
Error wipeSectors(Fdisk::SimpleDisk& disk, std::uint64_t first, std::uint64_t count, std::uint32_t passes,
                  const std::function<void(std::uint32_t)>& report, const std::atomic<std::uint8_t>* cancel) {
  constexpr std::uint32_t pieceSize = 32 << 20;
  const std::uint64_t piece = pieceSize / disk.sectorSize();
  // No larger than the range needs; the 1 keeps the buffer from being empty when count is 0.
  Fdisk::AlignedBuffer zeros(std::min(piece, std::max<std::uint64_t>(count, 1)) * disk.sectorSize());
  std::ranges::fill(zeros.bytes(), std::byte{0});
  Error leftOut;
  for (std::uint32_t pass = 0; pass < passes; ++pass) {
    for (std::uint64_t done = 0; done < count;) {
      if (cancel && *cancel) return resizer::Canceled();
      const std::uint64_t now = std::min(piece, count - done);
      Error error = disk.io(IoOp::Write, first + done, zeros.data(), now);
      if (error.failed() && !Fdisk::isRestWritten(error)) return error;
      keepFirst(leftOut, std::move(error));
      done += now;
      // The percentage spans all passes: halfway through the second of two it is (100 + 50) / 2 =
      // 75. A count of 0 never gets here, so nothing is divided by it.
      if (report) report(static_cast<std::uint32_t>((pass * std::uint64_t{100} + done * 100 / count) / passes));
    }
  }
  return leftOut;
}

void measureDiskSpeed(stddisk& disk) {
  using namespace std::chrono;
  constexpr std::uint64_t pieceSize = 256 << 10, enoughSectors = 100;
  constexpr milliseconds shortest(550), longest(2000);
  const std::uint64_t all = disk.lastSector() + 1;
  const std::uint64_t piece = std::clamp<std::uint64_t>(pieceSize / disk.sectorSize(), 1, all);
  Fdisk::AlignedBuffer buffer(piece * disk.sectorSize());
  const auto start = steady_clock::now();
  std::uint64_t sectors = 0;
  milliseconds taken(0);
  // Runs for at least 550 ms, and up to 2000 ms while fewer than 100 sectors have been read. The
  // time taken is therefore never 0 in the division below. Failed reads cost time but add no
  // sectors.
  while (taken < (sectors < enoughSectors ? longest : shortest)) {
    std::uint64_t random = 0;
    Common::randomBytes(&random, sizeof random);
    // The modulus lets the last possible piece end exactly at the last sector. It is at least 1,
    // since piece was clamped to the size of the disk.
    if (disk.transfer(IoOp::Read, random % (all - piece + 1), buffer.data(), piece).ok()) sectors += piece;
    taken = duration_cast<milliseconds>(steady_clock::now() - start);
  }
  const std::uint64_t speed = sectors * disk.sectorSize() * 1000 / static_cast<std::uint64_t>(taken.count());
  // Even a disk on which no read succeeded gets a value above unmeasuredSpeed, so it doesn't pass
  // for one not measured yet.
  disk.speed = static_cast<std::uint32_t>(std::clamp<std::uint64_t>(speed, unmeasuredSpeed + 1, UINT32_MAX));
  disk.notifyStateChanged();
}

static constexpr std::uint32_t usualLargestSector = 4096;

static Fdisk::AlignedBuffer& sharedSectorBuffer() {
  static Fdisk::AlignedBuffer buffer(2 * usualLargestSector, getSharedSectorAlignment());
  return buffer;
}

// Fetch the pointer anew after setDiskSectorSize, which may allocate the buffer again.
std::byte* getSharedSectorBuffer() { return sharedSectorBuffer().data(); }
std::uint32_t getSharedSectorAlignment() { return usualLargestSector; }

// Takes powers of two up to 1 MiB; 520 is refused, and a refusal leaves disk and buffer as they
// were. The buffer starts with 8192 bytes, so only sizes above 4096 make it grow.
Error setDiskSectorSize(stddisk& disk, std::uint32_t size) {
  constexpr std::uint32_t largest = 1 << 20;
  if (size == 0) return ErrorRecord::create(Common::ErrorCode::badSectorSizeZero);
  if (!std::has_single_bit(size) || size > largest) return ErrorRecord::create(Common::ErrorCode::badSectorSizePower);
  if (sharedSectorBuffer().size() < 2 * size) sharedSectorBuffer().allocate(2 * size, getSharedSectorAlignment());
  disk.sectorSize_ = size;
  return {};
}

// Leading and trailing blanks go, and runs between words become one space: "  AB   C " gives "AB
// C". The text must not be a view of disk.modelText, which is cleared first.
void setDiskModelText(stddisk& disk, std::string_view text) {
  disk.modelText.clear();
  bool isApart = false;
  for (const char c : text) {
    const bool isBlank = static_cast<unsigned char>(c) < 33;
    if (isBlank) {
      isApart = !disk.modelText.empty();
      continue;
    }
    if (isApart) disk.modelText += ' ';
    isApart = false;
    disk.modelText += c;
  }
}

void setDiskInterface(stddisk& disk, std::uint32_t type, std::uint32_t host, std::uint32_t bus, std::uint32_t target) {
  constexpr std::uint32_t knownTypes = 13;
  disk.interface = {type < knownTypes ? type : 0, host, bus, target};
}

void takeOverGeometry(stddisk& disk, const Geometry& other) {
  disk.geometry_ = Fdisk::AdvancedLocus(other.sectorsPerTrack, other.lastHead, disk.lastSector());
}

void clearDiskGeometryOverrides(bool refresh) {
  for (lu_computer* computer = nextComputer(nullptr); computer; computer = nextComputer(computer)) {
    bool cleared = false;
    for (stddisk* disk = computer->firstDisk; disk; disk = disk->next) {
      // Noted before the reset, so that only computers that lost an override are scanned again,
      // once for all their disks.
      cleared |= disk->overridePhysical || disk->usesOverrideBios;
      disk->overridePhysical.reset();
      disk->usesOverrideBios = false;
    }
    if (cleared && refresh) rescanAllDisks(*computer);
  }
}

bool checkBiosGeometry(stddisk& disk) {
  Geometry& geometry = disk.geometry_;
  if (geometry.sectorsPerTrack == 0) return false;
  disk.biosLimit = chsToLba({geometry.sectorsPerTrack, geometry.lastHead, geometry.cylinders}, geometry);
  return true;
}

// A size of 0 keeps the handler's last sector, and a null disk keeps its sector size and geometry.
// The cylinders come last because they are computed from both the geometry and the last sector.
void placeVolumeHandler(vol_handler& handler, const stddisk* disk, std::uint64_t first, std::uint64_t size) {
  handler.first = first;
  handler.diskId = disk ? disk->getNumber() : 0;
  if (disk) {
    handler.sectorSize_ = disk->sectorSize();
    handler.geometry_ = disk->geometry();
  }
  if (size) handler.lastSector_ = size - 1;
  handler.geometry_.cylinders = lbaToChs(handler.lastSector_, handler.geometry_).cylinder;
}

void placeVolumeHandlerWhole(vol_handler& handler, const stddisk* disk, bool whole) {
  placeVolumeHandler(handler, disk, whole ? 0 : handler.first, 0);
}

void initDiskExtent(PartitionParameters& parameters, stddisk* disk, std::uint64_t first, std::uint64_t count) {
  parameters.drive = disk;
  parameters.sectorSize = disk ? disk->sectorSize() : 0;
  parameters.start = first;
  parameters.size = count;
}
