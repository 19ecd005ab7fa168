// One whole copy of a volume's data.
#pragma once

#include "fdisk/mapper/plex_io.h"
#include "fdisk/object_bases.h"

namespace Fdisk::DM {

class SimplePlex;

class PlexVisitor {
 public:
  virtual ~PlexVisitor() = default;
  virtual void visitSimplePlex(SimplePlex&) {}
};

class Plex : public IdObject {
 public:
  Plex(const Plex&) = delete;
  Plex& operator=(const Plex&) = delete;

  virtual void accept(PlexVisitor& visitor) = 0;
  /// By column.
  virtual const std::vector<ExtentRecord>& extents() const = 0;
  /// Null for a type that has none. Such a plex fails every request.
  PlexIO* plexIo() const { return io_.get(); }

 protected:
  /// Needs "PlexTypeName".
  explicit Plex(const NamedVars::VarContainer& properties);

  Columns columns_;

 private:
  std::unique_ptr<PlexIO> io_;
};

/// A plex of sub-disks. The disks and the listeners belong to the volume, and must outlive it.
class SimplePlex final : public Plex {
 public:
  SimplePlex(const NamedVars::VarContainer& properties, const SectorDisks& disks) : Plex(properties), disks_(disks) {}

  void accept(PlexVisitor& visitor) override { visitor.visitSimplePlex(*this); }
  const std::vector<ExtentRecord>& extents() const override { return extents_; }
  /// Goes behind those that the column has. All come before the first transfer.
  void addSubDisk(std::uint32_t column, std::uint64_t diskOffset, std::uint64_t length, std::uint32_t diskId,
                  const Listeners& listeners, bool present);

 private:
  std::vector<ExtentRecord> extents_;
  const SectorDisks& disks_;
};

/// By their ids, which is the order of their making.
using Plexes = std::map<std::uint32_t, std::unique_ptr<Plex>>;

}  // namespace Fdisk::DM
