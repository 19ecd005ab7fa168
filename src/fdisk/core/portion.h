// A piece of disk space that a driver reports: a whole disk, a partition, a free area or a dynamic volume.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <string>

#include "fdisk/object_bases.h"

namespace Fdisk {

class LocationVisitor;

/// Copies keep the id, and so a portion has the same one in every layer that it passes through.
class PSPortion : public IdObject {
 public:
  /// What a portion is known by when the disks were read anew and it has another id.
  struct Place {
    std::uint32_t diskId = 0;
    std::uint64_t start = 0;
    std::array<std::uint8_t, 16> guid{};
    std::string computer;  // whose disk group it is in: another one may have the same volume

    bool operator==(const Place&) const = default;
  };

  /// Where a portion lies. The kinds are in locations.h.
  class Location {
   public:
    virtual ~Location() = default;
    virtual void accept(LocationVisitor& visitor) = 0;
    virtual std::unique_ptr<Location> clone() const = 0;
    /// Its sector 0 is the portion's first one. Null for the free space of a disk group.
    virtual SimpleDisk* disk() const = 0;
    virtual Place place() const = 0;
    virtual bool firstVolumeFlag() const { return false; }
    virtual bool secondVolumeFlag() const { return false; }
  };

  /// Always throws, so that operator[] of a layer can't make up a portion for an unknown id.
  PSPortion();
  PSPortion(std::uint32_t owner, std::unique_ptr<Location> where, bool isFree,
            std::uint32_t mode = SimpleDiskRestricted::passThrough);
  PSPortion(const PSPortion& other);
  PSPortion& operator=(const PSPortion& other);

  Location& location() const { return *location_; }
  /// Null when the location is of another kind.
  template <class Kind>
  const Kind* locationAs() const {
    return dynamic_cast<const Kind*>(location_.get());
  }
  /// The portion's sectors, as far as its access mode allows.
  SimpleDiskRestricted& view() const { return *view_; }

  std::uint32_t ownerId;  // the driver that reported it and carries out its operations
  bool freeSpace;

 private:
  std::unique_ptr<Location> location_;
  std::unique_ptr<SimpleDiskRestricted> view_;
};

/// A layer: portions by their ids.
using PortionMap = std::map<std::uint32_t, PSPortion>;

/// Enters a copy, unless the layer has its id. Answers the id.
std::uint32_t addPortion(PortionMap& layer, const PSPortion& portion);

}  // namespace Fdisk
