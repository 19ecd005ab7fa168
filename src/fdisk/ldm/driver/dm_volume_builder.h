// Puts the plexes and sub-disks of a volume together, one by one.
#pragma once

#include <memory>

#include "fdisk/mapper/plextor.h"

namespace Fdisk {

/// A volume that lies in pieces on several disks. It looks into itself, and so never moves.
struct CompositeVolumeSpec {
  CompositeVolumeSpec(const NamedVars::VarContainer& properties, const DM::SectorDisks& members)
      : disks(members), plextor(properties) {}

  /// All that was written would survive a power cut then.
  [[nodiscard]] Common::Error syncMembers() const;

  DM::Listeners observers;  // hear of sub-disks that fail
  DM::SectorDisks disks;
  DM::Plextor plextor;
};

namespace DM {

/// Adds a sub-disk to the plexes that it visits.
class BuildSubDisk final : public PlexVisitor {
 public:
  BuildSubDisk(const ExtentRecord& extent, const Listeners& listeners) : extent_(extent), listeners_(listeners) {}
  void visitSimplePlex(SimplePlex& plex) override {
    plex.addSubDisk(extent_.column, extent_.diskOffset, extent_.length, extent_.diskId, listeners_, !extent_.failed);
  }

 private:
  ExtentRecord extent_;
  const Listeners& listeners_;
};

}  // namespace DM

class DmVolumeBuilder {
 public:
  /// Takes "VolumeStatus".
  DmVolumeBuilder(const NamedVars::VarContainer& volumeProperties, const DM::SectorDisks& disks)
      : spec_(std::make_unique<CompositeVolumeSpec>(volumeProperties, disks)) {}

  /// Answers its id; 0, and adds none, when "Composite" says that another volume serves as the plex.
  std::uint32_t addPlexFromProperties(const NamedVars::VarContainer& properties) {
    if (properties.getOr(Keys::composite, false)) return 0;
    return spec_->plextor.addPlex(properties, spec_->disks);
  }
  /// Throws for an unknown plex. Whoever knows that a sub-disk is missing or out of date marks it as failed.
  void buildSubDisk(std::uint32_t plexId, const DM::ExtentRecord& extent) {
    DM::BuildSubDisk visitor(extent, spec_->observers);
    spec_->plextor.getPlex(plexId).accept(visitor);
  }
  /// Nothing can be built afterwards.
  std::unique_ptr<CompositeVolumeSpec> release() { return std::move(spec_); }

  DM::Plextor& plextor() { return spec_->plextor; }
  const DM::SectorDisks& disks() const { return spec_->disks; }

 private:
  std::unique_ptr<CompositeVolumeSpec> spec_;
};

}  // namespace Fdisk
