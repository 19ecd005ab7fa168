// How a plex lays its sectors on its columns: end to end, or in stripes. Those with parity are in raid_parity.h.
#pragma once

#include <mutex>
#include <optional>

#include "fdisk/buffer.h"
#include "fdisk/mapper/sub_disk_union.h"

namespace Fdisk::DM {

class Raid0PlexIO;
class Raid4PlexIO;
class Raid5PlexIO;
class SimplePlexIO;

class PlexIoVisitor {
 public:
  virtual ~PlexIoVisitor() = default;
  virtual void visitRaid5(Raid5PlexIO&) {}
  virtual void visitRaid4(Raid4PlexIO&) {}
  virtual void visitRaid0(Raid0PlexIO&) {}
  virtual void visitSimple(SimplePlexIO&) {}
};

class PlexIO : public DeviceMapperIO {
 public:
  /// Takes "PlexStatus". The columns may still come.
  PlexIO(const NamedVars::VarContainer& properties, const Columns& columns)
      : columns_(columns), status_(properties.getOr(Keys::plexStatus, PlexStatus::healthy)) {}

  virtual void accept(PlexIoVisitor& visitor) = 0;
  virtual PlexType plexType() const = 0;
  /// The sectors of a chunk.
  virtual std::uint64_t stripeUnit() const = 0;
  PlexStatus status() const { return status_.get(); }

 protected:
  static constexpr unsigned defaultChunk = 128;

  /// Raises the status, and answers the one error of plexes.
  Common::Error fail(PlexStatus status, Common::Site site = {});
  /// False also for a column that isn't there.
  bool transfer(IoOp operation, std::uint32_t column, std::uint64_t first, void* buffer, std::uint64_t count) const;

  const Columns& columns_;
  RisingStatus<PlexStatus> status_;
};

class SimplePlexIO final : public PlexIO {
 public:
  using PlexIO::PlexIO;

  Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override;
  void accept(PlexIoVisitor& visitor) override { visitor.visitSimple(*this); }
  PlexType plexType() const override { return PlexType::simple; }
  std::uint64_t stripeUnit() const override { return 1; }
};

class Raid0PlexIO final : public PlexIO {
 public:
  /// Takes "ChunkSize", too.
  Raid0PlexIO(const NamedVars::VarContainer& properties, const Columns& columns)
      : PlexIO(properties, columns), chunk_(properties.getOr(Keys::chunkSize, defaultChunk)) {}

  Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override;
  void accept(PlexIoVisitor& visitor) override { visitor.visitRaid0(*this); }
  PlexType plexType() const override { return PlexType::striped; }
  std::uint64_t stripeUnit() const override { return chunk_; }

 private:
  std::uint64_t wholeStripes(std::uint64_t first, std::uint64_t count) const;
  bool transferStripes(IoOp operation, std::uint64_t first, std::byte* bytes, std::uint64_t count);

  std::uint64_t chunk_;
  std::optional<AlignedBuffer> ofColumn_;
  std::mutex mutex_;  // of the buffer
};

}  // namespace Fdisk::DM
