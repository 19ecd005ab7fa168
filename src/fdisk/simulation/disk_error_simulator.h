// A disk in front of another, which lets chosen sectors fail or damages them.
#pragma once

#include <memory>
#include <vector>

#include "fdisk/core/disk.h"
#include "fdisk/simulation/error_descriptions.h"

namespace Fdisk::ErrorSimulation {

struct ErrorRule {
  IoOp operation;
  std::uint64_t first;
  std::uint64_t count;
  std::unique_ptr<ErrorDescription> description;
};

class SimpleDiskErrorMapper : public SimpleDisk {
 public:
  explicit SimpleDiskErrorMapper(SimpleDisk& wrapped);

  /// Throws when the sectors aren't on the disk, or have a rule for this operation already.
  void addRule(IoOp operation, std::uint64_t first, std::uint64_t count, std::unique_ptr<ErrorDescription> description);
  /// A write goes as far as the first piece that fails.
  [[nodiscard]] Common::Error io(IoOp operation, std::uint64_t first, void* buffer, std::uint64_t count) override;
  [[nodiscard]] Common::Error sync() override { return wrapped_.sync(); }
  bool holdsVolume() override { return wrapped_.holdsVolume(); }

 private:
  std::vector<ErrorRule>::iterator firstRuleReaching(IoOp operation, std::uint64_t sector);

  SimpleDisk& wrapped_;
  std::vector<ErrorRule> rules_;  // by operation, then by sector
};

/// Has the id and the properties of the disk that it owns, and hands changes of them on.
class DiskErrorSimulator : public Disk {
 public:
  explicit DiskErrorSimulator(std::unique_ptr<Disk> wrapped);

  SimpleDiskErrorMapper& mapper() { return mapper_; }

  SimpleDisk& simpleDisk() override { return view_; }
  void accept(LocationVisitor& visitor) override { syncToWrapped().accept(visitor); }
  Common::Error lock() override { return syncToWrapped().lock(); }
  Common::Error unlock() override { return syncToWrapped().unlock(); }
  Common::Error checkUnused(std::uint64_t first, std::uint64_t count) override {
    return syncToWrapped().checkUnused(first, count);
  }
  Common::Error invalidate(const DiskMap& computerDisks) override { return syncToWrapped().invalidate(computerDisks); }

 private:
  Disk& syncToWrapped();

  std::unique_ptr<Disk> wrapped_;
  SimpleDiskErrorMapper mapper_;
  SimpleDiskRestricted view_;
};

}  // namespace Fdisk::ErrorSimulation
