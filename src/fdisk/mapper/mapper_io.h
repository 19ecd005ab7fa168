// The words of volumes that lie on several disks. A volume is a set of plexes, each a whole copy of its data; a plex
// has columns, and a column is sub-disks laid end to end.
#pragma once

#include <atomic>
#include <cstdint>
#include <map>

#include "fdisk/named_vars.h"
#include "fdisk/simple_disk.h"

namespace Fdisk::DM {

inline constexpr std::uint32_t sectorSize = 512;

enum class PlexType : std::uint32_t { striped = 0, simple = 1, raid4 = 4, raid5 = 5 };
/// How the parity of a RAID-5 plex rotates, by the names that Linux gives them.
enum class LayoutType : std::uint32_t { leftAsymmetric, leftSymmetric, rightAsymmetric, rightSymmetric };
enum class PlexStatus : std::uint32_t { healthy, degraded, failed };
enum class VolumeStatus : std::uint32_t { healthy, degraded, failed };

/// By disk id. Owns none.
using SectorDisks = std::map<std::uint32_t, SimpleDisk*>;

/// Gets only worse, from any thread.
template <class Status>
class RisingStatus {
 public:
  explicit RisingStatus(Status status) : status_(status) {}
  Status get() const { return status_; }
  void raise(Status status) {
    Status old = status_;
    while (old < status && !status_.compare_exchange_weak(old, status)) {
    }
  }

 private:
  std::atomic<Status> status_;
};

class DeviceMapperIO {
 public:
  virtual ~DeviceMapperIO() = default;
  [[nodiscard]] virtual Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) = 0;
};

}  // namespace Fdisk::DM

namespace Fdisk::Keys {

inline constexpr NamedVars::KeyOf<DM::VolumeStatus> volumeStatus{"VolumeStatus"};
inline constexpr NamedVars::KeyOf<DM::PlexType> plexTypeName{"PlexTypeName"};
inline constexpr NamedVars::KeyOf<DM::PlexStatus> plexStatus{"PlexStatus"};
inline constexpr NamedVars::KeyOf<DM::LayoutType> layoutName{"LayoutName"};
inline constexpr NamedVars::KeyOf<unsigned> chunkSize{"ChunkSize"};  // in sectors
inline constexpr NamedVars::KeyOf<bool> composite{"Composite"};      // builders leave such a plex out

}  // namespace Fdisk::Keys
