#include "fdisk/mapper/plextor.h"

#include <algorithm>

#include "fdisk/buffer.h"
#include "fdisk/core_errors.h"
#include "fdisk/mapper/raid_parity.h"

namespace Fdisk::DM {

bool FastPlextorIO::isOutOfDate(std::uint32_t plexId) const {
  const std::scoped_lock guard(outOfDateMutex_);
  return outOfDate_.contains(plexId);
}

void FastPlextorIO::noteMissed(std::uint32_t plexId, std::uint64_t end) {
  std::uint64_t& known = outOfDate_[plexId];
  known = std::max(known, end);
}

bool FastPlextorIO::isWhole(std::uint32_t plexId) const {
  const std::scoped_lock guard(outOfDateMutex_);
  return !outOfDate_.contains(plexId) && !beingCopied_.contains(plexId);
}

Common::Error FastPlextorIO::transfer(std::uint32_t plexId, IoOp operation, std::uint64_t first, void* buffer,
                                      std::uint64_t count) {
  PlexIO* plex = plexes_.at(plexId)->plexIo();
  return plex ? plex->io(operation, first, buffer, count) : coreError(ErrorCode::plexFailed);
}

Common::Error FastPlextorIO::read(std::uint64_t first, void* buffer, std::uint64_t count) {
  for (const auto& [id, plex] : plexes_) {
    if (isWhole(id) && transfer(id, IoOp::Read, first, buffer, count).ok()) return {};
  }
  status_.raise(VolumeStatus::failed);
  return coreError(ErrorCode::allPlexesFailed);
}

Common::Error FastPlextorIO::resultOfWrite(std::size_t failed, std::size_t tried) {
  if (failed == 0 && tried != 0) return {};
  status_.raise(failed == tried ? VolumeStatus::failed : VolumeStatus::degraded);
  return coreError(failed == tried ? ErrorCode::allPlexesFailed : ErrorCode::somePlexesFailed);
}

Common::Error FastPlextorIO::write(std::uint64_t first, void* buffer, std::uint64_t count) {
  std::set<std::uint32_t> missed;
  bool lacksColumn = false;
  for (const auto& [id, plex] : plexes_) {
    const Common::Error error =
        isOutOfDate(id) ? coreError(ErrorCode::plexFailed) : transfer(id, IoOp::Write, first, buffer, count);
    const bool canBeRead = error.ok() || error.code() == ErrorCode::somePlexesFailed;
    if (!canBeRead) missed.insert(id);
    lacksColumn |= canBeRead && error.failed();
  }
  if (missed.size() < plexes_.size()) {
    const std::scoped_lock guard(outOfDateMutex_);
    for (const std::uint32_t id : missed) noteMissed(id, first + count);
  }
  if (missed.empty() && lacksColumn) {
    status_.raise(VolumeStatus::degraded);
    return coreError(ErrorCode::somePlexesFailed);
  }
  return resultOfWrite(missed.size(), plexes_.size());
}

Common::Error FastPlextorIO::io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) {
  if (count == 0 || (operation != IoOp::Read && operation != IoOp::Write)) return {};
  const SectorRangeLock::Guard turn(ranges_, first, count);
  return operation == IoOp::Read ? read(first, buffer, count) : write(first, buffer, count);
}

Common::Error FastPlextorIO::copyPlexes(std::uint32_t source, const std::set<std::uint32_t>& targets,
                                        std::uint64_t count) {
  constexpr std::uint64_t sectorsAtOnce = 65536;
  const auto isKnown = [&](std::uint32_t id) { return plexes_.contains(id); };
  if (!isKnown(source) || targets.contains(source) || !std::ranges::all_of(targets, isKnown)) {
    return coreError(ErrorCode::noPlex);
  }
  if (!isWhole(source)) return coreError(ErrorCode::plexFailed);
  {
    // Writes that come meanwhile must reach them, and reads must not.
    const std::scoped_lock guard(outOfDateMutex_);
    std::erase_if(outOfDate_, [&](const auto& old) { return targets.contains(old.first) && old.second <= count; });
    beingCopied_.insert(targets.begin(), targets.end());
  }

  AlignedBuffer buffer(std::min(count, sectorsAtOnce) * sectorSize);
  Common::Error error;
  for (std::uint64_t first = 0; error.ok() && first < count; first += sectorsAtOnce) {
    const std::uint64_t piece = std::min(count - first, sectorsAtOnce);
    const SectorRangeLock::Guard turn(ranges_, first, piece);
    if (error = transfer(source, IoOp::Read, first, buffer.data(), piece); error.failed()) {
      status_.raise(VolumeStatus::failed);
      break;
    }
    const auto fails = [&](std::uint32_t id) {
      return transfer(id, IoOp::Write, first, buffer.data(), piece).failed();
    };
    error = resultOfWrite(static_cast<std::size_t>(std::ranges::count_if(targets, fails)), targets.size());
  }
  const std::scoped_lock guard(outOfDateMutex_);
  for (const std::uint32_t id : targets) beingCopied_.erase(id);
  if (error.failed()) {
    for (const std::uint32_t id : targets) noteMissed(id, count);
  }
  return error;
}

Common::Error FastPlextorIO::recalculateParity(std::uint32_t plexId, std::uint64_t count) {
  if (!plexes_.contains(plexId)) return coreError(ErrorCode::noPlex);
  PlexIO* plex = plexes_.at(plexId)->plexIo();
  RecommendedGranularity stripe(count);
  if (plex) plex->accept(stripe);
  if (!plex || (stripe.isSet && stripe.granularity == 0)) return coreError(ErrorCode::plexFailed);

  for (std::uint64_t first = 0; stripe.isSet && count - first >= stripe.granularity; first += stripe.granularity) {
    const SectorRangeLock::Guard turn(ranges_, first, stripe.granularity);
    RecalculaterParity parity(first);
    plex->accept(parity);
    if (parity.error.failed()) return parity.error;
  }
  return {};
}

std::uint32_t Plextor::addPlex(const NamedVars::VarContainer& properties, const SectorDisks& disks) {
  auto plex = std::make_unique<SimplePlex>(properties, disks);
  const std::uint32_t plexId = plex->id();
  plexes_[plexId] = std::move(plex);
  return plexId;
}

Plex& Plextor::getPlex(std::uint32_t plexId) const {
  if (!plexes_.contains(plexId)) throw Error(ErrorCode::noPlex);
  return *plexes_.at(plexId);
}

}  // namespace Fdisk::DM
