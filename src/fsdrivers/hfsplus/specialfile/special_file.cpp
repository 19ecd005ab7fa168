/*
 * Opens the fork of a file from the header's data for it, and maps positions to sectors within the
 * size that the header gives.
 */
#include "fsdrivers/hfsplus/specialfile/special_file.h"

#include "fsdrivers/hfsplus/hfsplus_driver.h"

namespace hfsplus {

SpecialFile::SpecialFile(HFSPlusDriver& driver, std::uint32_t id, ForkData& forkData)
    : driver_(driver), id_(id), forkData_(forkData), fork_(driver.openFork(id, ForkType::data, forkData)) {}

SectorRun SpecialFile::GetBlockArea(std::uint64_t position) const {
  // The allocated blocks may reach past the size, so the fork alone wouldn't refuse these
  // positions.
  if (position >= GetSize() || position % driver_.GetBlockSize() != 0) throw FileCorrupt();
  return fork_.GetBlockArea(position);
}

}  // namespace hfsplus
