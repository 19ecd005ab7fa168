// Where a portion lies, in the terms of each partition scheme, and the visitor that tells the kinds apart.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <span>
#include <string>

#include "common/guid.h"
#include "fdisk/core/contiguous_disk.h"
#include "fdisk/core/portion.h"

namespace Fdisk {

class DiskMissing;
enum class LdmVolType : std::uint32_t;

/// A whole disk.
class RawLocation final : public PSPortion::Location {
 public:
  /// What sector 0 suggests.
  enum SchemeCode : std::uint32_t { plain, dynamic, type44, type54, type55, protective, apple };
  /// Throws when the sector can't be read, and so does the constructor.
  static SchemeCode probeScheme(SimpleDisk& disk);

  RawLocation(std::uint32_t id, SimpleDisk& sectors) : diskId(id), schemeCode(probeScheme(sectors)), disk_(&sectors) {}
  void accept(LocationVisitor& visitor) override;
  std::unique_ptr<Location> clone() const override { return std::make_unique<RawLocation>(*this); }
  SimpleDisk* disk() const override { return disk_; }
  PSPortion::Place place() const override { return {diskId}; }

  std::uint32_t diskId;
  SchemeCode schemeCode;

 private:
  SimpleDisk* disk_;
};

/// A partition or a gap of an MBR disk. Its window stays where it was made, whatever becomes of the fields.
class MbrLocation final : public PSPortion::Location {
 public:
  MbrLocation(std::uint32_t id, std::uint64_t first, std::uint64_t sectors, SimpleDisk& wholeDisk);
  void accept(LocationVisitor& visitor) override;
  std::unique_ptr<Location> clone() const override { return std::make_unique<MbrLocation>(*this); }
  SimpleDisk* disk() const override { return window_.get(); }
  PSPortion::Place place() const override { return {diskId, start}; }

  std::uint32_t diskId;
  std::uint64_t start;
  std::uint64_t length;  // of the window
  std::uint64_t count;   // as the entry says it, which may be more than the disk has
  std::uint64_t relativeStart = 0;
  std::uint32_t type = 0;      // the partition's own
  std::uint8_t shownType = 0;  // its entry's: another when it is hidden
  bool inExtendedTable = false;
  bool active = false;
  std::array<std::uint32_t, 3> numbers{};  // those of MbrRecord

 private:
  std::shared_ptr<ContiguousDisk> window_;
};

/// A partition or a free area of a GPT disk; the GUIDs of the latter are zero. Its window stays, too.
class GptLocation final : public PSPortion::Location {
 public:
  GptLocation(std::uint32_t id, std::uint64_t first, std::uint64_t sectors, std::uint32_t position,
              const Common::Guid& partitionGuid, const Common::Guid& typeGuid, SimpleDisk& wholeDisk);
  void accept(LocationVisitor& visitor) override;
  std::unique_ptr<Location> clone() const override { return std::make_unique<GptLocation>(*this); }
  SimpleDisk* disk() const override { return window_.get(); }
  PSPortion::Place place() const override;

  const Common::Guid& getPartitionGuid() const { return partitionGuid_; }
  const Common::Guid& getTypeGuid() const { return typeGuid_; }

  std::uint32_t diskId;
  std::uint64_t start;
  std::uint64_t size;
  std::uint32_t index;  // so many partitions lie before it; not its slot

 private:
  Common::Guid partitionGuid_, typeGuid_;
  std::shared_ptr<ContiguousDisk> window_;
};

/// A piece of a dynamic volume.
struct LdmExtentEntry {
  // Of state: the disk has the newest database, an old one, or isn't there.
  static constexpr std::uint32_t dynamicDisk = 3, stalledDisk = 6, missingDisk = 5;
  static constexpr std::uint32_t waitsForCopy = 1;  // of status: its plex isn't in step with the others

  std::uint32_t diskId = 0;
  std::uint64_t start = 0;  // from the disk's sector 0
  std::uint64_t size = 0;
  std::uint64_t volumeOffset = 0;
  std::uint32_t plex = 0;
  std::uint32_t column = 0;
  std::uint32_t status = 0;
  std::uint32_t state = 0;  // of its disk
};

/// A dynamic volume, or the free space of a dynamic disk.
class LdmLocation final : public PSPortion::Location {
 public:
  using SubDisks = std::map<std::uint32_t, LdmExtentEntry>;
  using DatabaseGuid = std::array<std::uint8_t, 16>;  // in the order of its text

  LdmLocation(SubDisks pieces, std::shared_ptr<SimpleDisk> volumeDisk, bool firstFlag, bool secondFlag)
      : subDisks(std::move(pieces)), volumeDisk_(std::move(volumeDisk)), flags_{firstFlag, secondFlag} {}
  void accept(LocationVisitor& visitor) override;
  std::unique_ptr<Location> clone() const override { return std::make_unique<LdmLocation>(*this); }
  SimpleDisk* disk() const override { return volumeDisk_.get(); }
  PSPortion::Place place() const override { return {0, 0, volumeGuid, computerGuid}; }
  bool firstVolumeFlag() const override { return flags_[0]; }
  bool secondVolumeFlag() const override { return flags_[1]; }

  SubDisks subDisks;
  DatabaseGuid volumeGuid{};
  DatabaseGuid groupGuid{};
  std::string computerGuid;  // of the computer that the group was last used in
  std::uint64_t size = 0;
  LdmVolType volumeType{};
  std::uint32_t state = 0;
  std::uint64_t chunkSize = 0;
  std::shared_ptr<const Location> underlyingLocation;  // the MBR or GPT partition in the same place, if there is one
  std::string name;

 private:
  std::shared_ptr<SimpleDisk> volumeDisk_;
  std::array<bool, 2> flags_;
};

/// Lies nowhere, and throws when it is asked.
class DummyLocation final : public PSPortion::Location {
 public:
  void accept(LocationVisitor& visitor) override;
  std::unique_ptr<Location> clone() const override { return std::make_unique<DummyLocation>(); }
  SimpleDisk* disk() const override;
  PSPortion::Place place() const override { return {}; }
};

class LocationVisitor {
 public:
  virtual ~LocationVisitor() = default;
  virtual void visitMbr(MbrLocation&) {}
  virtual void visitGpt(GptLocation&) {}
  virtual void visitLdm(LdmLocation&) {}
  virtual void visitMissingDisk(DiskMissing&) {}
  virtual void visitRaw(RawLocation&) {}
  /// Pieces that are no portion.
  virtual void visitExtents(std::span<const LdmExtentEntry>) {}
};

/// For those who only want to know on which disks something lies. A disk comes once for each piece on it.
class DiskIdVisitor : public LocationVisitor {
 public:
  virtual void visitDiskId(std::uint32_t id) = 0;

  void visitMbr(MbrLocation& location) override { visitDiskId(location.diskId); }
  void visitGpt(GptLocation& location) override { visitDiskId(location.diskId); }
  void visitRaw(RawLocation& location) override { visitDiskId(location.diskId); }
  void visitLdm(LdmLocation& location) override;
  void visitMissingDisk(DiskMissing& disk) override;
  void visitExtents(std::span<const LdmExtentEntry> extents) override;
};

class GetRawLocationVisitor : public LocationVisitor {
 public:
  void visitRaw(RawLocation& location) override;

  std::uint64_t size = 0;  // in sectors
  std::uint32_t diskId = 0;
  bool found = false;
};

/// The portions of a layer that are whole disks, by the ids of the disks.
std::map<std::uint32_t, const PSPortion*> rawPortionsByDisk(const PortionMap& layer);

}  // namespace Fdisk
