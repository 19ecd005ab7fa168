// A change in the engine's queue that needs the partition for itself.
#pragma once

#include "common/error.h"
#include "engine/lu_api.h"

/// Makes the partition that begins at sector 2048 of the first disk one of NTFS. The error is the engine's.
inline Common::Error queueNewType() {
  namespace Do = EngineCommand;
  constexpr std::uint64_t firstSector = 2048, ntfsType = 7;
  lu_api_set(Do::selectDisk, 0);
  lu_api_set(Do::nextDisk, 0);
  const std::uint64_t disk = lu_api_get(EngineQuery::disk);
  lu_api_set(Do::setTrialMode, 0);
  lu_api_set(Do::beginStep, 0);
  lu_api_set(Do::selectDisk, disk);
  lu_api_set(Do::selectHolderAtSector, firstSector);
  lu_api_set(Do::setPartitionType, ntfsType);
  Common::Error error;
  lu_api_getLastError(error);
  lu_api_set(Do::setTrialMode, 1);
  return error;
}
