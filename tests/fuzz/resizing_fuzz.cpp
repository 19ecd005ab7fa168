// The full checks under libFuzzer, and the copies of what they accept. An input is the number of a sound volume, a byte
// that says what is to become of it, and damage to be done to it before.
#include "fuzz/mapped_volumes.h"
#include "resizer/driver.h"
#include "resizer/recognition.h"

namespace {

using resizer::GenericPartitionInfo;

// One byte chooses the copy. The top three bits count only if bit 16 is set: 88 is 64 + 16 + 8, so
// it asks for a copy to the other disk, from sector 67, with 1 << (88 >> 5) = 4 sectors per block.
struct Wish {
  explicit Wish(std::uint8_t bits)
      : isInPlace(bits & 1),
        isSmallest(bits & 2),
        keepsStart(bits & 4),
        offset(bits & 8 ? 67 : 0),
        sectorsPerBlock(bits & 16 ? 1u << (bits >> 5) : 0) {}

  bool isInPlace, isSmallest, keepsStart;
  std::uint64_t offset;
  std::uint32_t sectorsPerBlock;
};

GenericPartitionInfo placeOn(Fdisk::SimpleDisk& disk, std::uint64_t start = 0) {
  GenericPartitionInfo place;
  place.drive = &disk;
  place.start = start;
  place.size = disk.lastSector() + 1 - start;
  place.candidates = resizer::allTypes;
  return place;
}

void report(const std::string& what, const Common::Error& error) {
  throw std::logic_error(what + ", error " + std::to_string(error.code()) + ": " + Common::toUtf8(error.describe()));
}

// A refusal is a valid outcome as long as nothing was written; after the first write the copy has
// to succeed and pass the full check. This relies on target.writes being 0 on entry.
void copy(const GenericPartitionInfo& source, MappedDisk& target, const Wish& wish) {
  resizer::DestinationOptions options{
      .type = source.type, .sectorsPerBlock = wish.sectorsPerBlock, .keepStart = wish.keepsStart};
  GenericPartitionInfo destination = placeOn(target, wish.offset);
  if (wish.isSmallest) {
    // The minimum is worked out on a second description, so that destination keeps its room for
    // the real copy. With room for 1000 sectors and a planned size of 300 the copy gets 300, with
    // a planned size of 1200 it gets 1000.
    GenericPartitionInfo planned = destination;
    options.minimumSize = true;
    if (resizer::CalculateCopy(planned, source, options).failed()) return;
    options.minimumSize = false;
    destination.size = std::min(destination.size, std::max(planned.fileSystemSize, planned.bootSectorSize));
  }
  bool isChanged = false;
  if (const Common::Error error = resizer::CopyPartition(destination, source, options, isChanged); error.failed()) {
    if (target.writes != 0) report("refused after the first write", error);
    return;
  }
  destination.verified = false;
  if (const Common::Error error = resizer::CheckPartition(destination); error.failed())
    report("the copy is damaged", error);
}

SoundVolume soundForChecks(Fdisk::SimpleDisk& disk) {
  return {disk, ~std::uint64_t{0}, [](DamagedVolume& volume) {
            GenericPartitionInfo place = placeOn(volume);
            std::ignore = resizer::CheckPartition(place);
          }};
}

std::vector<SoundVolume> volumes;

}  // namespace

extern "C" int LLVMFuzzerInitialize(int*, char***) {
  // SoundVolume refers to its disk, so the disks have to stay where they are: they live in a
  // static std::list, whose elements don't move.
  for (MappedDisk& disk : mappedVolumes()) volumes.push_back(soundForChecks(disk));
  return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  if (size < 2 + sizeof(Damage)) return 0;
  const SoundVolume& sound = volumes.at(data[0] % volumes.size());
  // A copy writes megabytes, which DamagedVolume keeps too slowly.
  const std::filesystem::path& path = static_cast<const MappedDisk&>(sound.disk).path;
  // Both are mapped anew for each input, with copy on write, so that neither damage nor copies
  // carry over to the next one.
  MappedDisk volume(path), other(path);
  const DamagedVolume damaged(sound, std::as_bytes(std::span(data + 2, size - 2)));
  for (auto [sector, bytes] : damaged.changedSectors()) std::ignore = volume.io(IoOp::Write, sector, bytes.data(), 1);
  // The damage went through io() too. Without the reset it would pass for writes of the check or
  // of copy().
  volume.writes = 0;
  GenericPartitionInfo source = placeOn(volume);
  const bool isAccepted = resizer::CheckPartition(source).ok() && source.type != resizer::FSType::none;
  if (volume.writes != 0) throw std::logic_error("the check has written");
  const Wish wish(data[1]);
  if (isAccepted) copy(source, wish.isInPlace ? volume : other, wish);
  return 0;
}
