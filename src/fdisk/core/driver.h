// What the driver of a partition scheme does: it turns the layer below into its own, and changes its tables.
#pragma once

#include <cstdint>
#include <list>
#include <map>
#include <memory>

#include "fdisk/core/disk.h"
#include "fdisk/core/keys.h"
#include "fdisk/core/portion.h"

namespace Fdisk {

class DiskGroupDriver;
class PSGptDriver;
class PSMbrDriver;
class PSRawDriver;

class PSDriverVisitor {
 public:
  virtual ~PSDriverVisitor() = default;
  virtual void visitMbrDriver(PSMbrDriver&) {}
  virtual void visitLdmDriver(DiskGroupDriver&) {}
  virtual void visitGptDriver(PSGptDriver&) {}
  virtual void visitRawDriver(PSRawDriver&) {}
};

/// The id of what was made; 0 with an error.
struct Created {
  Common::Error error;
  std::uint32_t id = 0;
};

/// What a driver doesn't override answers "not supported". Changes stay in memory until Commit; whoever calls them past
/// the manager also commits, and does both inside Operation::changeDisks.
class PSDriver : public IdObject, public PropertyObject {
 public:
  /// Where the driver's own tables lie.
  class Location {
   public:
    using Sectors = std::map<std::uint32_t, std::list<std::uint64_t>>;

    virtual ~Location() = default;
    /// The raw portions of the disks on which it has tables.
    virtual PortionMap getStoreDisks() const = 0;
    /// By the ids of those portions. Sector 0 isn't listed.
    virtual Sectors getStoreSectors() const = 0;
  };

  /// By disk id.
  using Faults = std::map<std::uint32_t, Common::Error>;

  /// Throws where it isn't supported.
  virtual std::unique_ptr<PSDriver> Clone() const;
  virtual void Accept(PSDriverVisitor& visitor) = 0;

  // Reading. What a driver doesn't claim of the layer below passes into its own as it is.
  virtual Common::Error ProcessDisks(const PortionMap& rawLayer, const PortionMap& headLayer);
  virtual Common::Error ProcessRawDisks(const DiskMap& disks, const PortionMap& layer);
  virtual Common::Error ProcessLayers(const PortionMap& rawLayer, const PortionMap& headLayer);
  virtual Common::Error ReprocessLayer(const PortionMap& headLayer);
  virtual const PortionMap& GetLayer() const = 0;
  virtual const Location* GetLocation() { return nullptr; }
  /// Disks that the driver brings, and owns.
  virtual const DiskMap& GetOwnDisks() const { return ownDisks_; }
  /// What was wrong with tables of its scheme when it read them. Its layer shows them as far as they go, if at all.
  const Faults& GetFaults() const { return faults_; }
  /// Whether it has changed anything.
  virtual bool QueryState() const { return false; }
  /// Fails when what the driver has read from this disk is no longer there.
  [[nodiscard]] virtual Common::Error CheckUnchanged(std::uint32_t /*diskId*/) { return {}; }

  // Whole disks get the driver's scheme, or lose it. The portions are those on these disks.
  [[nodiscard]] virtual Common::Error InitDisks(PSDriverFactory* factory, const PortionMap& rawLayer,
                                                const PortionMap& portions, const Parameters& parameters);
  [[nodiscard]] virtual Common::Error ConvertDisks(PSDriverFactory* factory, const DiskMap& disks,
                                                   const PortionMap& portions, const Parameters& parameters);
  [[nodiscard]] virtual Common::Error ClearDisks(PSDriverFactory* factory, const PortionMap& rawLayer,
                                                 const PortionMap& portions, const Parameters& parameters);
  [[nodiscard]] virtual Common::Error RemoveDisks(PSDriverFactory* factory, const DiskMap& disks,
                                                  const PortionMap& portions, const Parameters& parameters);

  // One that fails changes nothing.
  [[nodiscard]] virtual Created CreatePortion(const Parameters& parameters) = 0;
  [[nodiscard]] virtual Common::Error DeletePortion(const Parameters& parameters) = 0;
  [[nodiscard]] virtual Common::Error ChangePortion(const Parameters& parameters) = 0;
  /// Fails when Commit couldn't bring the changes to the disks in an order that survives a power cut.
  [[nodiscard]] virtual Common::Error CheckCommit() const { return {}; }
  /// A write that fails may be thrown.
  [[nodiscard]] virtual Common::Error Commit() = 0;

 protected:
  DiskMap ownDisks_;
  Faults faults_;
};

/// What the core needs to know of the driver of dynamic disks: a change of a volume touches all disks of its group.
class DiskGroupDriver : public PSDriver {
 public:
  /// The ids of each group's disks.
  using DiskGroups = std::map<std::uint32_t, std::list<std::uint32_t>>;

  void Accept(PSDriverVisitor& visitor) override { visitor.visitLdmDriver(*this); }
  virtual DiskGroups GetDiskGroups() = 0;
};

/// What the work throws becomes the answer.
template <class Work>
Common::Error resultOf(Work&& work) {
  try {
    work();
    return {};
  } catch (const Common::Error& error) {
    return error;
  }
}

}  // namespace Fdisk
