// Decides which disks of a group give how much room to a new volume. Where on a disk it lies is for the database's
// driver to choose.
#pragma once

#include <deque>
#include <map>
#include <memory>
#include <set>
#include <span>
#include <vector>

#include "common/error.h"
#include "engine/model/volume_extent.h"
#include "fdisk/ldm/driver/op_request.h"
#include "resizer/partition_descriptor.h"

class holder;
class stddisk;

namespace Fdisk::Old {

/// Room is given in these steps.
inline constexpr std::uint64_t volumeGranularity = 2048;
inline constexpr std::uint32_t noRoomForVolume = 0x100161;

/// Free sectors by disk.
using FreeSpace = std::map<std::uint32_t, std::uint64_t>;
using DiskSet = std::set<std::uint32_t>;

/// Is built once, then read.
class Request {
 public:
  Request(FreeSpace space, std::uint64_t size) : space_(std::move(space)), size_(size) {}
  virtual ~Request() = default;

  [[nodiscard]] virtual Common::Error build() = 0;
  virtual void setColumnCount(std::uint32_t) {}
  virtual std::uint32_t columnCount() const { return static_cast<std::uint32_t>(requests_.size()); }
  virtual std::uint32_t maxColumnCount() const { return static_cast<std::uint32_t>(space_.size()); }
  virtual std::uint32_t minColumnCount() const { return 1; }
  virtual std::uint64_t columnSize() const { return 0; }
  /// Of what the built requests make.
  virtual std::uint64_t volumeSize() const;
  virtual const std::deque<LdmOpRequest>& requests() const { return requests_; }

 protected:
  FreeSpace space_;
  std::uint64_t size_;
  std::deque<LdmOpRequest> requests_;
};

class SimpleRequest final : public Request {
 public:
  /// Without an exact size whatever is free will do, if the size isn't.
  SimpleRequest(FreeSpace space, std::uint64_t size, std::uint32_t preferredDisk, bool keepSizeExact)
      : Request(std::move(space), size), preferredDisk_(preferredDisk), keepSizeExact_(keepSizeExact) {}
  Common::Error build() override;
  std::uint64_t columnSize() const override;

 private:
  std::uint32_t preferredDisk_;
  bool keepSizeExact_;
};

class SpanedRequest final : public Request {
 public:
  SpanedRequest(FreeSpace space, std::uint64_t size, bool acceptPartial)
      : Request(std::move(space), size), acceptPartial_(acceptPartial) {}
  Common::Error build() override;

 private:
  bool acceptPartial_;
};

/// Columns of one size, each on a disk of its own.
class RaidRequest : public Request {
 public:
  RaidRequest(FreeSpace space, std::uint64_t size, DiskSet preferred, bool numberPlexes)
      : Request(std::move(space), size),
        preferred_(std::move(preferred)),
        columns_(static_cast<std::uint32_t>(preferred_.size())),
        numberPlexes_(numberPlexes) {}
  Common::Error build() override;
  void setColumnCount(std::uint32_t count) override { columns_ = count; }
  std::uint32_t columnCount() const override { return columns_; }
  std::uint32_t minColumnCount() const override { return 2; }

 private:
  DiskSet preferred_;
  std::uint32_t columns_;
  bool numberPlexes_;
};

class MirrorRequest final : public RaidRequest {
 public:
  MirrorRequest(FreeSpace space, std::uint64_t size, DiskSet preferred, bool keepSizeExact)
      : RaidRequest(std::move(space), size, std::move(preferred), true), keepSizeExact_(keepSizeExact) {}
  std::uint32_t maxColumnCount() const override { return columnCount(); }
  std::uint64_t columnSize() const override;
  std::uint64_t volumeSize() const override { return requests_.empty() ? 0 : requests_.front().size; }

 private:
  bool keepSizeExact_;
};

class StripeRequest final : public RaidRequest {
 public:
  StripeRequest(FreeSpace space, std::uint64_t size, DiskSet preferred)
      : RaidRequest(std::move(space), size, std::move(preferred), false) {}
  std::uint64_t columnSize() const override;
};

class Raid5Request final : public RaidRequest {
 public:
  Raid5Request(FreeSpace space, std::uint64_t size, DiskSet preferred)
      : RaidRequest(std::move(space), size, std::move(preferred), false) {}
  std::uint32_t minColumnCount() const override { return 3; }
  std::uint64_t columnSize() const override;
  std::uint64_t volumeSize() const override {
    return requests_.empty() ? 0 : requests_.front().size * (requests_.size() - 1);
  }
};

/// Looks for the number of columns, next to the wanted one, for which there is room.
class LayoutedRequest final : public Request {
 public:
  explicit LayoutedRequest(std::unique_ptr<RaidRequest> inner) : Request({}, 0), inner_(std::move(inner)) {}
  Common::Error build() override;
  void setColumnCount(std::uint32_t count) override { inner_->setColumnCount(count); }
  std::uint32_t columnCount() const override { return inner_->columnCount(); }
  std::uint32_t maxColumnCount() const override { return inner_->maxColumnCount(); }
  std::uint32_t minColumnCount() const override { return inner_->minColumnCount(); }
  std::uint64_t columnSize() const override { return inner_->columnSize(); }
  std::uint64_t volumeSize() const override { return inner_->volumeSize(); }
  const std::deque<LdmOpRequest>& requests() const override { return inner_->requests(); }

 private:
  std::unique_ptr<RaidRequest> inner_;
};

/// By the layout that the descriptor asks for, in the free space of one group. Null for an unknown layout.
std::unique_ptr<Request> makeRequest(const resizer::PartitionDescriptor& descriptor, const FreeSpace& space,
                                     std::uint64_t size, bool keepSizeExact, bool acceptPartial);
/// What the pseudo-disk of a group shows as free now: what queued volumes take is gone.
FreeSpace collectGroupFreeSpace(const stddisk& group);
DiskSet descriptorDisks(const resizer::PartitionDescriptor& descriptor);

/// Makes the descriptor one of a spanned volume over the holder's extents.
void describeHolderExtents(const holder& item, resizer::PartitionDescriptor& descriptor);
// The same volume with less redundancy: in one piece, or in pieces anywhere.
resizer::PartitionDescriptor reduceToSinglePlex(resizer::PartitionDescriptor source);
resizer::PartitionDescriptor fallBackToSpanned(resizer::PartitionDescriptor source);

std::vector<VolumeExtent> requestsToExtents(const std::deque<LdmOpRequest>& requests);
/// Whether each half of a mirror lies in one piece, so that systems can start from it. Fails without a holder.
[[nodiscard]] Common::Error isSingleMemberMirror(const holder* item, bool& answer);

}  // namespace Fdisk::Old
