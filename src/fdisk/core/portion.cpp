/*
 * Ties a portion to its location and to a restricted view of that location's disk; a copy gets a
 * clone of the location and a view made anew on the clone's disk.
 */
#include "fdisk/core/portion.h"

#include "fdisk/core/locations.h"

namespace Fdisk {

PSPortion::PSPortion() : PSPortion(0, std::make_unique<DummyLocation>(), true, SimpleDiskRestricted::refused) {}

// The view's initializer reads location_, which therefore has to stay declared before view_.
PSPortion::PSPortion(std::uint32_t owner, std::unique_ptr<Location> where, bool isFree, std::uint32_t mode)
    : ownerId(owner),
      freeSpace(isFree),
      location_(std::move(where)),
      view_(std::make_unique<SimpleDiskRestricted>(location_->disk(), mode)) {}

PSPortion::PSPortion(const PSPortion& other) : IdObject(other) { *this = other; }

PSPortion& PSPortion::operator=(const PSPortion& other) {
  // Cloning first makes self-assignment harmless, and a throw here or in the next line leaves the
  // portion unchanged.
  std::unique_ptr<Location> where = other.location_->clone();
  view_ = std::make_unique<SimpleDiskRestricted>(where->disk(), other.view_->mode());
  location_ = std::move(where);
  setId(other.id());
  ownerId = other.ownerId;
  freeSpace = other.freeSpace;
  return *this;
}

std::uint32_t addPortion(PortionMap& layer, const PSPortion& portion) {
  return layer.try_emplace(portion.id(), portion).first->first;
}

}  // namespace Fdisk
