// A volume as the set of its plexes, which mirror each other.
#pragma once

#include <map>
#include <mutex>
#include <set>

#include "fdisk/mapper/plex.h"
#include "fdisk/mapper/sector_range_lock.h"

namespace Fdisk::DM {

class PlextorIO : public DeviceMapperIO {
 public:
  /// The first sectors of one plex onto others.
  [[nodiscard]] virtual Common::Error copyPlexes(std::uint32_t source, const std::set<std::uint32_t>& targets,
                                                 std::uint64_t count) = 0;
  /// Of the whole stripes among the first sectors of a plex. Ends at the first that fails.
  [[nodiscard]] virtual Common::Error recalculateParity(std::uint32_t plexId, std::uint64_t count) = 0;
};

/// Reads from the first plex that can, and writes to all. Any thread may call it.
class FastPlextorIO final : public PlextorIO {
 public:
  FastPlextorIO(const Plexes& plexes, VolumeStatus status) : plexes_(plexes), status_(status) {}

  /// A write that reaches only some plexes is an error, for nothing on the disks notes that the others are out of date.
  /// They are left out from then on, until what they missed was copied onto them.
  Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override;
  Common::Error copyPlexes(std::uint32_t source, const std::set<std::uint32_t>& targets, std::uint64_t count) override;
  Common::Error recalculateParity(std::uint32_t plexId, std::uint64_t count) override;
  VolumeStatus status() const { return status_.get(); }

 private:
  bool isOutOfDate(std::uint32_t plexId) const;
  bool isWhole(std::uint32_t plexId) const;
  void noteMissed(std::uint32_t plexId, std::uint64_t end);
  Common::Error transfer(std::uint32_t plexId, IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count);
  Common::Error read(std::uint64_t first, void* buffer, std::uint64_t count);
  Common::Error write(std::uint64_t first, void* buffer, std::uint64_t count);
  Common::Error resultOfWrite(std::size_t failed, std::size_t tried);

  const Plexes& plexes_;
  RisingStatus<VolumeStatus> status_;
  SectorRangeLock ranges_;
  mutable std::mutex outOfDateMutex_;
  std::map<std::uint32_t, std::uint64_t> outOfDate_;  // with the end of what they missed
  std::set<std::uint32_t> beingCopied_;
};

class Plextor : public IdObject {
 public:
  /// Takes "VolumeStatus".
  explicit Plextor(const NamedVars::VarContainer& properties)
      : io_(plexes_, properties.getOr(Keys::volumeStatus, VolumeStatus::healthy)) {}

  /// Answers its id.
  std::uint32_t addPlex(const NamedVars::VarContainer& properties, const SectorDisks& disks);
  /// Throws for an unknown id.
  Plex& getPlex(std::uint32_t plexId) const;
  const Plexes& plexes() const { return plexes_; }
  FastPlextorIO& plextorIo() { return io_; }

 private:
  Plexes plexes_;
  FastPlextorIO io_;
};

}  // namespace Fdisk::DM
