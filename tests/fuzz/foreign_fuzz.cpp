// Feeds damaged disks to what keeps the search off foreign volumes and images of disks.
#include "fuzz/sparse_volume.h"
#include "resizer/foreign/foreign_notes.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  // Volumes at the end of a small disk are cut off.
  for (const std::uint64_t bytes : {8ull << 30, 3ull << 19}) {
    SparseVolume disk({data, size}, bytes);
    const std::uint64_t end = disk.lastSector() + 1;
    resizer::ForeignNotes notes;
    resizer::noteForeignVolumes(disk, 0, std::min<std::uint64_t>(end, 512), notes);
    notes.examineWholeDisk(disk, size % 2 != 0);
    notes.examineNextBoundary(disk, 1);
    for (const resizer::ForeignNotes::Volume& volume : notes.volumes) {
      require(volume.start < end && volume.length <= end - volume.start, "a volume leaves the disk");
      require(!volume.kind.empty(), "a volume without a kind");
    }
  }
  return 0;
}
