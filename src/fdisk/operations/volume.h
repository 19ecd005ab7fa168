// What the operations of a stage name a used portion by. It outlasts them, while the ids of portions don't.
#pragma once

#include "fdisk/core/computer.h"

namespace Fdisk {

/// Its properties are "PortionID" and "Size". It goes with its portion, and when the computer is refreshed.
class Volume : public IdObject, public PropertyObject {
 public:
  Volume(Computer& computer, const PSPortion& portion) : computer_(computer) { lieOn(portion); }

  std::uint32_t portionId() const { return properties.get(Keys::portionId); }
  const PSPortion::Place& place() const { return place_; }
  void lieOn(const PSPortion& portion);

  /// Comes before a change. Fails while the running system uses the volume.
  [[nodiscard]] Common::Error release() const;
  /// Its portion needs only be known to the driver that owns it.
  FormatTarget formatTarget() const;

 private:
  Computer& computer_;
  std::uint32_t ownerId_ = 0;
  PSPortion::Place place_;
};

/// Fails while the running system uses any of the portion's sectors, be it for a partition whose entry is gone.
[[nodiscard]] Common::Error checkUnused(const Computer& computer, const PSPortion& portion);

// These throw what they don't find.
Volume& findVolume(Computer& computer, std::uint32_t volumeId);
Volume& findVolume(std::uint32_t stageId, std::uint32_t computerId, std::uint32_t volumeId);
/// Of a used portion of the head layer. It is made when it is first asked for.
Volume& volumeOfPortion(Computer& computer, std::uint32_t portionId);

}  // namespace Fdisk
